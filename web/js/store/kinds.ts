import type { Change } from "../types/changes";

/** One option: what it may hold and what else is to know of it. */
export interface Row<T> {
  /** What `opt` answers while nothing, or nothing of use, is stored. */
  readonly def: T;
  /** The stored value in the form that `opt` answers; nothing for one that this row doesn't allow. */
  read(stored: unknown): T | undefined;
  /** The host keeps it too: its value is taken at the start, or sent on every change, or both. */
  readonly host?: "from" | "to" | "both";
  /** Rests wrapped, as passwords do. */
  readonly secret?: true;
  /** The same on every device of the account. */
  readonly shared?: true;
  /** What its change means, besides "option". */
  readonly tells?: readonly Change[];
}

type More = Omit<Row<unknown>, "def" | "read">;

export const flag = (def: boolean, more?: More): Row<boolean> => ({
  ...more,
  def,
  read: (v) => (typeof v === "boolean" ? v : undefined),
});

/** One of a few words. */
export const choice = <const V extends string>(
  def: NoInfer<V>,
  among: readonly V[],
  more?: More,
): Row<V> => ({
  ...more,
  def,
  read: (v) => among.find((x) => x === v),
});

/** A number within bounds. Selection lists of options without a stored value leave it as a text. */
export const number = (def: number, min: number, max: number, more?: More): Row<number> => ({
  ...more,
  def,
  read(v) {
    const n = typeof v === "string" && v.trim() ? Number(v) : v;
    return typeof n === "number" && n >= min && n <= max ? n : undefined;
  },
});

/** A moment or a count that a feature notes for itself; 0 is none. */
export const tally = (): Row<number> => number(0, 0, Number.MAX_SAFE_INTEGER);

export const text = (def = "", more?: More): Row<string> => ({
  ...more,
  def,
  read: (v) => (typeof v === "string" ? v : undefined),
});

export const list = <T>(more?: More): Row<readonly T[]> => ({
  ...more,
  def: Object.freeze([]),
  read: (v) => (Array.isArray(v) ? (v as T[]) : undefined),
});

/** Keys that come from outside, each with what is known of it. */
export const map = <T>(more?: More): Row<Readonly<Record<string, T>>> => ({
  ...more,
  def: Object.freeze(Object.create(null)),
  read: (v) => (typeof v === "object" && v && !Array.isArray(v) ? (v as Record<string, T>) : undefined),
});

/** A record with a form of its own, absent until a feature writes it. */
export const record = <T extends object>(more?: More): Row<T | undefined> => ({
  ...more,
  def: undefined,
  read: (v) => (typeof v === "object" && v && !Array.isArray(v) ? (v as T) : undefined),
});

/** Done once and never again. */
export const mark = (): Row<0 | 1> => ({ def: 0, read: (v) => (v ? 1 : undefined) });
