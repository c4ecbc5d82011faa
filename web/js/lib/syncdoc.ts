import type { FavList } from "../types/catalog";
import type { Profile } from "../types/state";
import type { ProfileData, Profiles, SyncDoc } from "../types/sync";
import { dateOf, isAhead, isPast, without } from "./gestures";
import { type Bag, bare, isBag } from "./objects";
import { packDoc, unpackDoc } from "./packkeys";
import { entryText } from "./profile";
import { isText, soundList, soundProfiles } from "./soundrecords";
import { finish } from "./steps";
import { tells } from "./synckeys";
import { adds } from "./syncmerge";
import { DAY } from "./units";

/*
 * The document through which all devices of an account agree: how it is read, what makes it worth writing again, and
 * how it stays small. It holds addresses with passwords: no part of it may reach a log or a report.
 */

/** From this length on, in characters, old removals go; beyond the second, nothing is written. */
const LONG = 900_000;
const TOO_LONG = 8_000_000;
/**
 * Longer than the `KEPT` of a merge: who makes the document smaller goes through everybody's records, also those of people
 * whose devices have been off for months.
 */
const HALF_YEAR = 182 * DAY;

const LISTS = ["fav", "lists", "hist", "hg"] as const;
const MAPS = "favAt favDel hidAt shwAt lm li pos posDel histDel renK grenK ks".split(" ");
/** What the values of some maps have to be. Dates are read as such everywhere. */
const VALUES: Record<string, (v: unknown) => boolean> = {
  li: Array.isArray,
  renK: Array.isArray,
  grenK: Array.isArray,
  lm: isBag,
  ks: isText,
  pos: (p) => isBag(p) && typeof p["t"] === "number" && (!p["m"] || isText(Object(p["m"]).id ?? "")),
};

/** A profile's record without what a device would stumble over. */
function sound(d: Bag): ProfileData {
  const out: Bag = { ...d };
  for (const f of LISTS) {
    if (Array.isArray(out[f])) out[f] = soundList(f, out[f]);
    else delete out[f];
  }
  for (const f of MAPS) {
    if (!(f in out)) continue;
    const map = out[f];
    if (!isBag(map)) delete out[f];
    else if (VALUES[f]) out[f] = without(map, (_, v) => !VALUES[f]!(v));
  }
  if (!isText(Object(out["last"]).id)) delete out["last"];
  const lists = out["lists"] as FavList[] | undefined;
  if (lists) out["lists"] = lists.map((l) => ({ ...l, ids: soundList("fav", l.ids) }));
  return out;
}

export interface ReadDoc {
  /** What is in the document: also of one that isn't accepted, `shared`, `devs`, `seen`, `cache` and `reps` count. */
  doc: Partial<SyncDoc>;
  /** The document when profiles and their records may be taken from it. */
  accepted: SyncDoc | null;
}

/** Reads the account's document. An empty or damaged text gives an empty one. */
export function readDoc(text: string | null | undefined): ReadDoc {
  let doc: unknown;
  try {
    doc = JSON.parse(text || "null");
  } catch {}
  if (!isBag(doc)) return { doc: {}, accepted: null };
  if (doc["v"] !== 1 || !isBag(doc["data"])) return { doc, accepted: null };
  unpackDoc(doc);
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(doc["data"])) if (isBag(d)) data[id] = sound(d);
  const accepted = { ...(doc as unknown as SyncDoc), profiles: soundProfiles(doc["profiles"]), data };
  return { doc: accepted, accepted };
}

/**
 * The document with `now` in place of each date that is still to come, of its own and of its devices: a clock was wrong,
 * and all would seem to be there just now until that day. It is the same object when there is none.
 */
export function mendDates<D extends Partial<SyncDoc>>(doc: D, now: number): D {
  const isWrong = (e: unknown) => isBag(e) && isAhead(e["at"], now);
  const out: Partial<SyncDoc> = { ...(isWrong(doc) && { at: now }) };
  for (const f of ["devs", "seen"] as const) {
    const map: Bag = isBag(doc[f]) ? doc[f] : {};
    const wrong = Object.entries(map).filter(([, e]) => isWrong(e));
    if (wrong.length) {
      const mended = wrong.map(([id, e]) => [id, { ...(e as Bag), at: now }]);
      Object.assign(out, { [f]: Object.assign(bare(map), Object.fromEntries(mended)) });
    }
  }
  return Object.keys(out).length ? { ...doc, ...out } : doc;
}

/** The document's text. Throws when there is too much to write. `doc` is changed. */
export const docText = (doc: SyncDoc, now = Date.now()): string => finish(writing(doc, now));

/** The same, with a stop after each profile. */
export function* writing(doc: SyncDoc, now = Date.now()): Generator<void, string> {
  let text = yield* draft(doc);
  if (text.length > LONG) {
    compactDoc(doc, now);
    text = yield* draft(doc);
  }
  if (text.length > TOO_LONG) throw new Error(`données trop volumineuses (${bigParts(doc)})`);
  return text;
}

function* draft(doc: SyncDoc): Generator<void, string> {
  const pair = (k: string, text: string) => `${JSON.stringify(k)}:${text}`;
  const data: string[] = [];
  for (const [id, d] of Object.entries(doc.data)) {
    data.push(pair(id, JSON.stringify(packDoc(d))));
    yield;
  }
  const fields = Object.entries(doc).filter(([, v]) => v !== undefined);
  return `{${fields.map(([k, v]) => pair(k, k === "data" ? `{${data.join()}}` : JSON.stringify(v))).join()}}`;
}

/** Takes removals of more than half a year out of a document, and what only old versions read. */
export function compactDoc<D extends Partial<SyncDoc>>(doc: D, now = Date.now()): D {
  for (const d of Object.values(doc.data ?? {})) {
    for (const marks of [d.favDel, d.posDel, d.histDel])
      for (const key in marks) if (isPast(marks[key], now, HALF_YEAR)) delete marks[key];
    // It may be packed already.
    if (d.hidAt || "hidAtZ" in d) delete d.hg;
  }
  return doc;
}

/** The three largest parts of a document, for whoever has to make it smaller. */
export function bigParts({ data }: Partial<SyncDoc>): string {
  const parts = Object.entries(data ?? {}).flatMap(([id, d]) =>
    Object.entries(d).map(([f, v]) => ({ name: `${id}.${f}`, size: JSON.stringify(v)?.length ?? 0 })),
  );
  parts.sort((a, b) => b.size - a.size);
  return parts
    .slice(0, 3)
    .map(({ name, size }) => `${name} ${Math.round(size / 1024)} Ko`)
    .join(", ");
}

/**
 * Whether the document that was read lacks something of what this device would write, as when two devices wrote at
 * once. Both are in the document's ids; another order is no lack.
 */
export function lacks(file: Profiles, mine: Profiles): boolean {
  const entry = (p?: Profile) => p && `${entryText(p)} ${!!p.kids} ${[p.kidsAt, p.del, p.back].map(dateOf)}`;
  return (
    mine.profiles.some((p) => entry(p) !== entry(file.profiles.find((q) => q.id === p.id))) ||
    Object.entries(mine.data).some(([id, d]) => adds(d, file.data[id] ?? {}) || tells(d, file.data[id] ?? {}))
  );
}
