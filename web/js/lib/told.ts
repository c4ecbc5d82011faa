/* Reading what outside answers tell, whatever they really hold: numbers as text, lists as objects, nulls. */

export type Row = Record<string, unknown>;

export const isRow = (v: unknown): v is Row => typeof v === "object" && v !== null && !Array.isArray(v);

/** The records of a list, or of an object that stands for one. */
export const rowsOf = (v: unknown): Row[] => Object.values(v ?? {}).filter(isRow);

/** A text or number as text; empty for all the rest. */
export const told = (v: unknown): string =>
  typeof v === "string" || typeof v === "number" ? String(v).trim() : "";
