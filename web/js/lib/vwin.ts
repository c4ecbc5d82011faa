/** Where the items of a long list stand, in pixels from the top of the first. */
export type Geometry =
  /** `off[i]` is the top of item i, `off[n]` the whole height. */
  | { n: number; off: Float64Array }
  /** `rowStep` goes from the top of one row of tiles to the top of the next. */
  | { n: number; cols: number; rowStep: number };

export type Range = [from: number, to: number];

const clamp = (v: number, max: number): number => Math.max(0, Math.min(v, max));

/** Tops of the items of a list in which separator lines have a height of their own. */
export function listOffsets(
  n: number,
  sep: (i: number) => boolean,
  rowStep: number,
  sepStep: number,
): Float64Array {
  const off = new Float64Array(n + 1);
  for (let i = 0; i < n; i++) off[i + 1] = off[i]! + (sep(i) ? sepStep : rowStep);
  return off;
}

/** The item at height `y`: the first above the list, the last below it. */
export function indexAt(off: Float64Array, y: number): number {
  let low = 0;
  let high = off.length - 2;
  while (low < high) {
    const mid = (low + high + 1) >> 1;
    if (off[mid]! <= y) low = mid;
    else high = mid - 1;
  }
  return low;
}

/** The items that meet the band from `top` to `bottom`, widened by `margin`; in a grid, whole rows. */
export function rangeFor(g: Geometry, top: number, bottom: number, margin: number): Range {
  if (!g.n) return [0, 0];
  if ("off" in g) return [indexAt(g.off, top - margin), indexAt(g.off, bottom + margin) + 1];
  const last = Math.ceil(g.n / g.cols) - 1;
  const row = (y: number) => clamp(Math.floor(y / g.rowStep), last);
  return [row(top - margin) * g.cols, Math.min(g.n, (row(bottom + margin) + 1) * g.cols)];
}

export const topOf = (g: Geometry, i: number): number =>
  "off" in g ? g.off[Math.min(i, g.n)]! : Math.floor(i / g.cols) * g.rowStep;

export const heightOf = (g: Geometry): number =>
  "off" in g ? g.off[g.n]! : Math.ceil(g.n / g.cols) * g.rowStep;

/** True when the shown range [a, b) still holds the needed one. */
export const covers = (a: number, b: number, na: number, nb: number): boolean => a <= na && b >= nb;
