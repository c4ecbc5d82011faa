/** One line of the table: what was measured, and what it may cost. */
export interface Row {
  what: string;
  value: number;
  unit: "ms" | "s" | "MB" | "×" | "";
  /** The limit that the product promises; "×" is a floor, everything else a ceiling. */
  limit?: number;
  note?: string;
}

export type Bench = (add: (row: Row) => void) => void | Promise<void>;

/**
 * Some machines look over their memory twice a second, and all that runs meanwhile takes several times as long. The same
 * is done so often, and the best time counts.
 */
export const LAPS = 3;

export const best = (laps: number[][]): number[] =>
  laps[0]!.map((_, i) => Math.min(...laps.map((lap) => lap[i]!)));

/** The best times of a way that ends where it began. */
export async function inLaps(lap: () => Promise<number[]>): Promise<number[]> {
  const laps: number[][] = [];
  while (laps.length < LAPS) laps.push(await lap());
  return best(laps);
}

export const mean = (list: readonly number[]): number => list.reduce((sum, n) => sum + n, 0) / list.length;

export const median = (list: number[]): number =>
  list.slice().sort((a, b) => a - b)[Math.floor(list.length / 2)] ?? Number.NaN;

export const quantile = (list: number[], p: number): number =>
  list.slice().sort((a, b) => a - b)[Math.min(list.length - 1, Math.floor(list.length * p))] ?? Number.NaN;

/** Time of one call, ms. */
export async function time(f: () => unknown): Promise<number> {
  const t0 = performance.now();
  await f();
  return performance.now() - t0;
}

const floor = (unit: Row["unit"]): boolean => unit === "×";

export const kept = (r: Row): boolean =>
  r.limit === undefined || (floor(r.unit) ? r.value >= r.limit : r.value <= r.limit);

export function line(r: Row): string {
  const digits = r.value < 10 ? 1 : 0;
  const value = `${r.value.toFixed(digits)} ${r.unit}`.padStart(12);
  const limit = r.limit === undefined ? "" : `${floor(r.unit) ? "≥" : "≤"} ${r.limit} ${r.unit}`;
  return `${kept(r) ? "  " : "✗ "}${r.what.padEnd(64)}${value}  ${limit.padEnd(12)} ${r.note ?? ""}`.trimEnd();
}
