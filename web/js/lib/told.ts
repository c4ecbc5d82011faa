import { type Bag, isBag } from "./objects";

/* Reading what outside answers tell, whatever they really hold: numbers as text, lists as objects, nulls. */

export { type Bag as Row, isBag as isRow };

/** The records of a list, or of an object that stands for one. */
export const rowsOf = (v: unknown): Bag[] => Object.values(v ?? {}).filter(isBag);

/** A text or number as text; empty for all the rest. */
export const asText = (v: unknown): string =>
  typeof v === "string" || typeof v === "number" ? String(v).trim() : "";

/** The longest name that a list may give. One of a megabyte would stop every page that shows it. */
export const LONGEST = 300;

export const cutName = (name: string): string =>
  // Half of a surrogate pair is no character, and later steps throw on it.
  name.length > LONGEST ? name.slice(0, LONGEST).replace(/[\ud800-\udbff]$/, "") : name;
