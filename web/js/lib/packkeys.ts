import type { DatedMarks } from "../types/state";
import { type Bag, bare, isBag } from "./objects";

/*
 * Who hides whole categories has tens of thousands of hidden keys. Most begin alike and were hidden at the same
 * instant, so they are kept grouped: a fifth of the size, in the stored state and in the account's document.
 */

export interface PackedList {
  __pk: 1;
  /** Ends of the keys, joined by commas, by common beginning. */
  g: Record<string, string>;
  /** Keys that can't be grouped. */
  r: string[];
}

export interface PackedMap {
  __pk: 1;
  /** Keys by the date that they carry. */
  t: Record<string, string[] | PackedList>;
}

const FEW = 200;
const BAR = 124;
const SLASH = 47;
const COMMA = 44;

function group(keys: readonly unknown[]): PackedList {
  const ends = new Map<string, string[]>();
  const whole: string[] = [];
  // Neighbours mostly begin alike.
  let start = "";
  let held: string[] | undefined;
  for (const k of keys) {
    const key = String(k);
    let cut = key.length;
    let comma = false;
    for (let c: number; cut && (c = key.charCodeAt(cut - 1)) !== BAR && c !== SLASH; cut--)
      comma ||= c === COMMA;
    if (comma || cut === key.length) {
      whole.push(key);
      continue;
    }
    if (!held || cut !== start.length || key.slice(0, cut) !== start) {
      start = key.slice(0, cut);
      held = ends.get(start);
      if (!held) ends.set(start, (held = []));
    }
    held.push(key.slice(cut));
  }
  const g: Record<string, string> = {};
  for (const [prefix, list] of ends) g[prefix] = list.join(",");
  return { __pk: 1, g, r: whole };
}

/** A list of 200 keys or more in its compact form; anything else as it is. */
export function packList<T>(list: T): T | PackedList {
  return Array.isArray(list) && list.length >= FEW ? group(list) : list;
}

/** The keys of a compact or plain list. They come back grouped by their beginning. */
export function unpackList(v: unknown): string[] {
  if (Array.isArray(v)) return v;
  if (!isBag(v) || !v.__pk) return [];
  const keys: string[] = [];
  for (const [start, ends] of Object.entries(isBag(v.g) ? v.g : {})) {
    for (const end of String(ends).split(",")) keys.push(start + end);
  }
  if (Array.isArray(v.r)) for (const key of v.r) keys.push(String(key));
  return keys;
}

/** Dated marks of 200 keys or more in their compact form; anything else as it is. */
export function packMap<T>(marks: T): T | PackedMap {
  if (!isBag(marks) || marks.__pk) return marks;
  const keys = Object.keys(marks);
  if (keys.length < FEW) return marks;
  const dates = new Map<number, string[]>();
  // Neighbours mostly have the same date.
  let last: number | undefined;
  let held: string[] | undefined;
  for (const key of keys) {
    const date = Number(marks[key]) || 0;
    if (!held || date !== last) {
      last = date;
      held = dates.get(date);
      if (!held) dates.set(date, (held = []));
    }
    held.push(key);
  }
  const t: PackedMap["t"] = {};
  for (const [date, list] of dates) t[date] = packList(list);
  return { __pk: 1, t };
}

export function unpackMap(v: unknown): DatedMarks {
  if (!isBag(v)) return {};
  if (!v.__pk) return v as DatedMarks;
  const marks: DatedMarks = bare();
  for (const [date, keys] of Object.entries(isBag(v.t) ? v.t : {})) {
    const at = Number(date) || 0;
    for (const key of unpackList(keys)) marks[key] = at;
  }
  return marks;
}

/** How the hidden keys of a record are packed. The store puts its own in, which remembers. */
export interface Packers {
  list(v: unknown): unknown;
  map(v: unknown): unknown;
}

/** Where a state has hidden keys, and dates of them. The television has the dates among its options. */
const KEYS = ["hidK", "tvHidK"] as const;
const DATES = ["hidAt", "shwAt", "gHidAt", "gShwAt"] as const;

/** Gives the hidden keys of the state, or of a parked profile, another form, in place. */
function convert(bag: Bag, { list, map }: Packers): void {
  for (const k of KEYS) if (bag[k]) bag[k] = list(bag[k]);
  for (const k of DATES) if (bag[k]) bag[k] = map(bag[k]);
}

/** A copy of the state, or of a parked profile, with its hidden keys compact. */
export function packState<T>(o: T, pack: Packers = { list: packList, map: packMap }): T {
  if (!isBag(o)) return o;
  const copy: Bag = { ...o };
  convert(copy, pack);
  if (isBag(copy.o)) copy.o = packState(copy.o, pack);
  // The television's parked profiles.
  if (isBag(copy.tvPd)) copy.tvPd = bare(copy.tvPd);
  for (const id in copy.tvPd as Bag) (copy.tvPd as Bag)[id] = packState((copy.tvPd as Bag)[id], pack);
  return copy as T;
}

/** Gives the hidden keys of the state, or of a parked profile, back their plain form, in place. */
export function unpackState<T>(o: T): T {
  if (!isBag(o)) return o;
  convert(o, { list: unpackList, map: unpackMap });
  unpackState(o["o"]);
  if (isBag(o["tvPd"])) for (const d of Object.values(o["tvPd"])) unpackState(d);
  return o;
}

/** The records of an account's document that hold marks: itself and each profile. */
function* records(doc: unknown): Generator<Bag> {
  if (!isBag(doc)) return;
  yield doc;
  if (isBag(doc.data)) for (const d of Object.values(doc.data)) if (isBag(d)) yield d;
}

const FIELDS = ["hidAt", "shwAt"] as const;

/**
 * Packs an account's document that is about to be written, in place. Compact marks take other names there, so that
 * older devices keep their own instead of misreading them.
 */
export function packDoc<T>(doc: T): T {
  for (const d of records(doc)) {
    for (const f of FIELDS) {
      const packed = packMap(d[f]);
      if (packed === d[f]) continue;
      d[`${f}Z`] = packed;
      delete d[f];
    }
  }
  return doc;
}

/** Unpacks a document that was just read, in place. Where it holds both forms, the later date of each key stays. */
export function unpackDoc<T>(doc: T): T {
  for (const d of records(doc)) {
    for (const f of FIELDS) {
      const packed = d[`${f}Z`];
      if (!packed) continue;
      const marks = bare(unpackMap(packed));
      for (const [key, at] of Object.entries(unpackMap(d[f]))) {
        const date = Number(at) || 0;
        if (!(marks[key]! >= date)) marks[key] = date;
      }
      d[f] = marks;
      delete d[`${f}Z`];
    }
  }
  return doc;
}
