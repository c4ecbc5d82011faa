import type { CatalogItem, ItemId, Source } from "../types/catalog";
import type { HistoryEntry } from "../types/playback";
import type { DatedMarks, ListItems, RenameMarks } from "../types/state";
import type { PortableKey, ProfileData } from "../types/sync";
import { hash, wideHash } from "./hash";
import { isLive } from "./itemrules";
import { bare } from "./objects";
import { finish } from "./steps";
import { TextMap } from "./textmap";

/*
 * The id of an item depends on the order in which a device's sources were added. Between devices an item is named
 * by its key, which depends on the provider only.
 */

/** A server's address without scheme and final slashes, in lower case. */
export const hostOf = (h?: string | null): string =>
  String(h ?? "")
    .trim()
    .replace(/^[a-z]+:\/\//i, "")
    .replace(/\/+$/, "")
    .toLowerCase();

const CREDENTIALS = /^([a-z]+:\/\/[^/]+\/(?:live|movie|series|timeshift)\/)[^/]+\/[^/]+\//i;

/** What a query says of the stream itself: many panels serve all of them at one path. */
export const streamIn = (url = ""): string =>
  (url.match(/[?&](?:stream(?:_?id)?|id|ch(?:annel)?)=[^&#]*/gi) ?? []).join("");

/** A key made of an address, without what changes with each load, as a token does. */
const lasting = (key: PortableKey): PortableKey => {
  const query = key.startsWith("U|") ? key.indexOf("?") : -1;
  return query < 0 ? key : key.slice(0, query) + streamIn(key);
};

const addressKey = (url: string): PortableKey => `U|${url.replace(CREDENTIALS, "$1")}`;

/** The key of an entry at an address by whose key another one goes: that one was there first. */
export const besideKey = (c: CatalogItem): PortableKey =>
  `U|${hash(c.name)}|${addressKey(c.url ?? "").slice(2)}`;

/** What an entry is called and where it is, without what changes with each load. */
export const spotOf = (c: CatalogItem): string => lasting(besideKey(c));

/** Whether an entry goes by an address where it was before. */
export function hasMoved(c: CatalogItem): boolean {
  const { _k = "", url = "" } = c;
  if (!_k.startsWith("U|") || _k === `U|${url}`) return false;
  const now = addressKey(url);
  if (_k === now) return false;
  const key = lasting(_k);
  // Some keys have the headers that were cut from the address.
  return !`${key}|`.startsWith(`${lasting(now)}|`) && key !== spotOf(c);
}

const given = (n: unknown): boolean => n !== undefined && n !== null && n !== "";

/** What names an item on every device, the same whoever's account it comes from. Empty when nothing does. */
export function portableKey(c?: CatalogItem | null, s?: Pick<Source, "kind" | "h"> | null): PortableKey {
  if (!c) return "";
  const live = isLive(c);
  const host = s?.kind === "xt" ? hostOf(s.h) : "";
  if (host) {
    const [letter, number] = live ? ["L", c.x] : c.type === "film" ? ["F", c.vid] : ["S", c.sid];
    if (given(number)) return `${letter}|${host}|${number}`;
  }
  if (live && c.tvg) return `T|${c.tvg.toLowerCase()}|${(c.name ?? "").trim().toLowerCase()}`;
  return c.url ? addressKey(c.url) : "";
}

/** How many others have the key of one of these, such as the same channel twice in a playlist: hidden, they go along. */
export function twins<T>(chosen: readonly T[], all: readonly T[], keyOf: (c: T) => PortableKey): number {
  const keys = new Set(chosen.map(keyOf));
  keys.delete("");
  const own = new Set(chosen);
  return all.filter((c) => !own.has(c) && keys.has(keyOf(c))).length;
}

/**
 * The id of an item that this device never had: "~" and its key. So it can't be taken for another provider's item
 * with the sender's id.
 */
const away = (key: PortableKey): ItemId => `~${key}`;
const awayKey = (id: ItemId): PortableKey => (id.startsWith("~") ? id.slice(1) : "");
/** What lies in the trash has one id too, whatever its tokens elsewhere. */
const awayAs = (key: PortableKey, idx: KeyIndex): ItemId => away(idx.here(key) || key);

/** Among marks, a text with a bar is a key; all others are ids. */
const isKey = (mark: string): boolean => mark.includes("|") && !mark.startsWith("~");

/** Stands for an address, without what changes with each load. */
type Place = number;

export interface KeyIndex {
  /** The key of a local id, or an empty text. */
  k(id: ItemId): PortableKey;
  /** The first local id that has the key, or the only one that has it with another token; else an empty text. */
  id(key: PortableKey): ItemId;
  /** The key that an item with this one has here: each device may get other tokens. Empty when it isn't here. */
  here(key: PortableKey): PortableKey;
  /** Whether the catalogue has the item, with or without a key. */
  has(id: ItemId): boolean;
  readonly size: number;
  /** The key of the only channel with a name in its key that is at a place; else an empty text. */
  at(place: Place): PortableKey;
  /**
   * The channels that have another name, or guide id, than in their key, which has the first that was seen here: where they
   * are, and the key that they would have `now`.
   */
  readonly renamed: ReadonlyMap<PortableKey, { place: Place; now: PortableKey }>;
  /** What devices tell each other of the playlists here, as "@" lines in a record's `ks`. */
  readonly playlists?: Readonly<Record<string, string>>;
}

type SourceOf = (c: CatalogItem) => Pick<Source, "kind" | "h"> | null | undefined;

export const keyIndex = (items: readonly CatalogItem[], srcOf: SourceOf): KeyIndex =>
  finish(indexing(items, srcOf));

/** The same for whoever has other things to do: it stops now and then. */
export function* indexing(items: readonly CatalogItem[], srcOf: SourceOf): Generator<void, KeyIndex> {
  const keys = new Map<ItemId, PortableKey>();
  const ids = new Map<PortableKey, ItemId>();
  /** Items whose address has a query, by what lasts of it; an empty text for several. */
  const tokens = new TextMap<ItemId>();
  /** Keys by place; an empty text for several. */
  const places = new Map<Place, PortableKey>();
  const renamed = new Map<PortableKey, { place: Place; now: PortableKey }>();
  /** Keys of channels at different places. */
  const spread = new Set<PortableKey>();
  let size = 0;
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const key = (c._k ??= portableKey(c, srcOf(c)));
    if (key && !keys.get(c.id)) size++;
    keys.set(c.id, key);
    if (c.url && key.startsWith("T|")) {
      const place = wideHash(lasting(addressKey(c.url)));
      const held = places.get(place);
      if (held !== key && ids.has(key)) spread.add(key);
      places.set(place, (held ?? key) === key ? key : "");
      const now = portableKey(c, srcOf(c));
      if (now !== key) renamed.set(key, { place, now });
    }
    if (key && !ids.has(key)) ids.set(key, c.id);
    const last = lasting(key);
    if (last !== key) tokens.set(last, tokens.has(last) && tokens.get(last) !== c.id ? "" : c.id);
  }
  const at = (place: Place): PortableKey => {
    const key = places.get(place) ?? "";
    return spread.has(key) ? "" : key;
  };
  for (const [key, { place }] of renamed) if (at(place) !== key) renamed.delete(key);
  const alone = (key: PortableKey): ItemId => {
    const [one, other] = [tokens.get(key), ids.get(key)];
    return (one === undefined || other === undefined ? (one ?? other) : "") ?? "";
  };
  const idOf = (key: PortableKey): ItemId =>
    ids.get(key) ?? (key.startsWith("U|") ? alone(lasting(key)) : "");
  return {
    k: (id) => keys.get(id) ?? awayKey(id),
    id: idOf,
    here: (key) => (ids.has(key) ? key : (keys.get(idOf(key)) ?? "")),
    has: (id) => keys.has(id),
    ...{ size, at, renamed },
  };
}

/** The index with the items that the catalogue had once, and that the device's records still cite: see `keysOf`. */
export function remembering(idx: KeyIndex, ks: Readonly<Record<ItemId, PortableKey>> = {}): KeyIndex {
  const gone = new Map<ItemId, PortableKey>();
  // What came back into the trash may have another token.
  for (const [id, key] of Object.entries(ks)) if (key && !idx.has(id)) gone.set(id, idx.here(key) || key);
  if (!gone.size) return idx;
  const ids = new Map([...gone].reverse().map(([id, key]) => [key, id]));
  /** By what lasts of their keys; an empty text for several. */
  const tokens = new Map<PortableKey, ItemId>();
  for (const [key, id] of ids) {
    const last = lasting(key);
    if (last !== key) tokens.set(last, tokens.has(last) ? "" : id);
  }
  const idOf = (key: PortableKey): ItemId =>
    ids.get(key) ?? (key.startsWith("U|") ? (tokens.get(lasting(key)) ?? "") : "");
  return {
    ...idx,
    k: (id) => gone.get(id) ?? idx.k(id),
    id: (key) => idx.id(key) || idOf(key),
    here: (key) => idx.here(key) || (gone.get(idOf(key)) ?? ""),
  };
}

/** The keys of the items that a device's records cite. Kept with them, they outlast the items. */
export function keysOf(ids: Iterable<ItemId>, idx: KeyIndex): Record<ItemId, PortableKey> {
  const ks = bare<PortableKey>();
  for (const id of ids) {
    const key = awayKey(id) ? "" : idx.k(id);
    if (key) ks[id] = key;
  }
  return ks;
}

/** The present id of an item that a record cites: it may have come since, or have come back under another one. */
export const presentId = (id: ItemId, idx: KeyIndex, key: PortableKey = idx.k(id)): ItemId =>
  idx.has(id) ? id : idx.id(key) || (awayKey(id) ? awayAs(key, idx) : id);

/** Ids as other devices understand them. An item without a key keeps its own. */
export const sentIds = (ids: readonly ItemId[], idx: KeyIndex): ItemId[] =>
  ids.map((id) => (idx.k(id) ? away(idx.k(id)) : id));

/** Such ids as they are here. The bare id of another device says nothing where a different item has it. */
export const receivedIds = (ids: readonly ItemId[], idx: KeyIndex): ItemId[] => [
  ...new Set(ids.filter((id) => awayKey(id) || !idx.k(id)).map((id) => presentId(id, idx))),
];

/** Names given to items, by their present ids. */
export function presentNames(ren: Readonly<Record<ItemId, string>>, idx: KeyIndex): Record<ItemId, string> {
  const out = bare<string>();
  for (const [id, name] of Object.entries(ren)) {
    const now = presentId(id, idx);
    // An item may have been named anew since it came back.
    if (now === id || !ren[now]) out[now] = name;
  }
  return out;
}

// Keys with a token

/** What records hold by the keys of items: a mark has something before the key, or is the key. */
export interface KeyMarks {
  hidAt?: DatedMarks;
  shwAt?: DatedMarks;
  histDel?: DatedMarks;
  li?: ListItems;
  renK?: RenameMarks;
}
/** Between a list and the key of an item in it. */
export const SEP = "\u0001";
const BY_KEY = ["hidAt", "shwAt", "histDel", "li", "renK"] as const satisfies readonly (keyof KeyMarks)[];

/** Where the key of an item begins in a mark, or in the id of one that isn't here. */
export const keyStart = (text: string): number =>
  text.startsWith("C|") ? 2 : text.startsWith("~") ? 1 : text.indexOf(SEP) + 1;

/** Keys that may be others on each device: those made of an address may have a token, the others have the first name seen. */
type Form = "U|" | "T|";

/** Where the key of an item begins in a mark, if it has this form. */
function keyAt(mark: string, form: Form): number {
  const at = mark.startsWith("C|") ? 2 : mark.indexOf(SEP) + 1;
  return mark.startsWith(form, at) ? at : -1;
}

type Held = number | readonly [value: string | number, at: number, ...unknown[]];

/** Whether a mark was made after another. Of two with one date every device takes the greater value. */
export function isAfter(a: Held, b: Held): boolean {
  // A damaged document may hold anything.
  const read = (mark: Held) => (Array.isArray(mark) ? mark : [0, mark]) as readonly [string | number, number];
  const [[x, at], [y, since]] = [read(a), read(b)];
  return Number(at) === Number(since) ? x > y : Number(at) > Number(since);
}

/** Maps without a key of that form. With tens of thousands of marks, each is looked through once. */
const lacking = { "U|": new WeakSet<object>(), "T|": new WeakSet<object>() };

/** The marks with other keys; the later one holds where two become one. It is the same map when all stay. */
function rekeyed<T extends Held>(
  marks: Record<string, T>,
  to: (key: PortableKey) => string,
  form: Form,
): Record<string, T> {
  const moved: [from: string, to: string][] = [];
  let lacks = true;
  for (const mark in marks) {
    const at = keyAt(mark, form);
    if (at < 0) continue;
    lacks = false;
    const key = mark.slice(at);
    const next = to(key) || key;
    if (next !== key) moved.push([mark, mark.slice(0, at) + next]);
  }
  if (lacks) lacking[form].add(marks);
  if (!moved.length) return marks;
  const out = bare(marks);
  for (const [from] of moved) delete out[from];
  for (const [from, next] of moved)
    if (!(next in out) || isAfter(marks[from]!, out[next]!)) out[next] = marks[from]!;
  return out;
}

/** The same record with its marks under other keys. */
function markedBy<D extends KeyMarks>(d: D, to: (key: PortableKey) => string, form: Form = "U|"): D {
  const news: KeyMarks = {};
  for (const f of BY_KEY) {
    const marks = d[f] as Record<string, Held> | undefined;
    // Of these maps, this one alone is added to in place.
    if (!marks || (f !== "histDel" && lacking[form].has(marks))) continue;
    const next = rekeyed(marks, to, form);
    if (next !== marks) Object.assign(news, { [f]: next });
  }
  return Object.keys(news).length ? { ...d, ...news } : d;
}

/**
 * The record with its marks under the keys that the items have here. Another device got other tokens for them: compared
 * letter by letter, its marks would look like something taken back.
 */
export const keysHere = <D extends KeyMarks>(d: D, idx: KeyIndex): D => markedBy(d, idx.here);

/** The keys of such items in a document, by those that they have here. */
function keysThere(d: ProfileData, idx: KeyIndex): Map<PortableKey, PortableKey> {
  const there = new Map<PortableKey, PortableKey>();
  const see = (key: PortableKey) => {
    const here = key.startsWith("U|") && idx.here(key);
    if (here && here !== key) there.set(here, key);
    return key;
  };
  markedBy<KeyMarks>(d, see);
  for (const key of Object.values(d.ks ?? {})) see(key);
  return there;
}

const own = <T>(o: Record<string, T> | undefined, k: string): T | undefined =>
  o && Object.hasOwn(o, k) ? o[k] : undefined;
const changed = <T, U>(o: Record<string, T>, f: (v: T) => U): Record<string, U> => {
  const out = bare<U>();
  for (const [k, v] of Object.entries(o)) out[k] = f(v);
  return out;
};

/** Dated marks with their ids replaced; the later date holds where two become one. */
function marksBy(marks: DatedMarks, to: (id: ItemId) => string): DatedMarks {
  const out = bare<number>();
  for (const [id, at] of Object.entries(marks)) {
    const k = isKey(id) ? id : to(id);
    if (!(k in out) || (Number(at) || 0) > (Number(out[k]) || 0)) out[k] = at;
  }
  return out;
}

/** The same record with every id replaced by what `rule` makes of it and of its key. */
function translate(d: ProfileData, rule: (id: ItemId, key: PortableKey) => ItemId): ProfileData {
  const to = (id: ItemId, k?: PortableKey) => rule(id, k || own(d.ks, id) || "");
  const ids = (list: readonly ItemId[]) => [...new Set(list.map((id) => to(id)))];
  const out = { ...d };
  if (d.fav) out.fav = ids(d.fav);
  for (const f of ["favAt", "favDel", "histDel"] as const) if (d[f]) out[f] = marksBy(d[f], to);
  if (d.lists) out.lists = d.lists.map((l) => ({ ...l, ids: ids(l.ids ?? []) }));
  if (d.hist) out.hist = d.hist.map((h) => ({ ...h, id: to(h.id, h.k) }));
  if (d.last?.id) out.last = { ...d.last, id: to(d.last.id, d.last.k) };
  if (d.pos) {
    out.pos = changed(d.pos, (p) => (p?.m?.id ? { ...p, m: { ...p.m, id: to(p.m.id, p.m.k) } } : p));
  }
  if (d.ks) {
    out.ks = bare();
    for (const [id, key] of Object.entries(d.ks)) out.ks[isPlace(id) ? id : rule(id, key)] = key;
  }
  return out;
}

// Renamed channels

/*
 * A device goes on calling a channel by the first name that it saw, and one that comes later knows the new name alone. So
 * a record says where the renamed channels are that it cites: its `ks` has "@" and the place for an id there, and "@" and
 * the key for a key, which older versions take for an item that they lack and leave as it is.
 */

const isPlace = (id: ItemId): boolean => id.startsWith("@");

/** Begins a line that tells where an entry is that goes by an address where it was before. */
export const MOVED = "@at|U|";
/** So many of them are kept, the last ones. Several devices may each have another list for a while. */
const KEPT = 1000;

export function latestPlaces(ks: Record<string, string>): Record<string, string> {
  const places = Object.keys(ks).filter((id) => id.startsWith(MOVED));
  for (const id of places.slice(0, -KEPT)) delete ks[id];
  return ks;
}

/** What a record says of places. The account goes on calling a channel by the key that it was told first. */
export const placesIn = ({ ks }: ProfileData): [id: string, key: string][] =>
  Object.entries(ks ?? {}).filter(([id]) => isPlace(id));

/** Whether a record knows where a channel is that another one doesn't know to be renamed. */
export const tells = (mine: ProfileData, theirs: ProfileData): boolean =>
  placesIn(mine).some(([id]) => !theirs.ks?.[id]);

/** Tells of a key whether the record has anything under it. */
function citing({ ks, lm, li, hidAt, shwAt, renK }: ProfileData): (key: PortableKey) => boolean {
  const keys = new Set(Object.values(ks ?? {}));
  const lists = Object.keys(lm ?? {});
  return (key) =>
    keys.has(key) ||
    [hidAt?.[`C|${key}`], shwAt?.[`C|${key}`], renK?.[key]].some(Boolean) ||
    lists.some((list) => li?.[list + SEP + key]);
}

type Keys = ReadonlyMap<PortableKey, PortableKey>;

/**
 * The keys that a record has for channels with another one here, and the other way round. Several devices may have called a
 * channel each by another key: the first one told is the account's, and the others' places say it after a space.
 */
function otherNames(d: ProfileData, idx: KeyIndex): { here: Keys; there: Keys } {
  const here = new Map<PortableKey, PortableKey>();
  const there = new Map<PortableKey, PortableKey>();
  const add = (theirs: PortableKey, key: PortableKey) => {
    if (!key || here.has(theirs)) return;
    here.set(theirs, key);
    if (!there.has(key)) there.set(key, theirs);
  };
  for (const [id, told] of placesIn(d)) add(told.slice(1), idx.at(Number.parseInt(id.slice(1), 10)));
  // Who came after the renaming may have said something of the channel first.
  const isCited = citing(d);
  for (const [key, { now }] of idx.renamed) if (!there.has(key) && isCited(now)) add(now, key);
  // A key that another channel has here, and keeps, is that one's.
  const keeps = (key: PortableKey) => idx.here(key) && (there.get(key) ?? key) === key;
  for (let n = -1; n !== here.size; ) {
    n = here.size;
    for (const [theirs, key] of here) {
      if (theirs === key || !keeps(theirs)) continue;
      here.delete(theirs);
      if (there.get(key) === theirs) there.delete(key);
    }
  }
  for (const [key, theirs] of there) if (key === theirs) there.delete(key);
  for (const [theirs, key] of here) if (key === theirs) here.delete(key);
  return { here, there };
}

/** Those keys that this device took for items that it lacks, before anybody told that the channels were renamed. */
const lateNames = (d: ProfileData, idx: KeyIndex): Keys =>
  new Map([...otherNames(d, idx).here].filter(([theirs]) => !idx.here(theirs)));

/** Whether this device's record has such a key, as the account's tells. */
export function hasLate(mine: ProfileData, theirs: ProfileData, idx: KeyIndex): boolean {
  const late = [...lateNames(theirs, idx).keys()];
  return late.length > 0 && late.some(citing(mine));
}

/** The record with other keys for renamed channels. */
function calling(d: ProfileData, keys: Keys): ProfileData {
  if (!keys.size) return d;
  const to = (key: PortableKey) => keys.get(key) ?? key;
  const named = <T extends { k?: PortableKey }>(e: T): T => (e.k ? { ...e, k: to(e.k) } : e);
  return {
    ...markedBy(d, to, "T|"),
    ...(d.hist && { hist: d.hist.map(named) }),
    ...(d.last && { last: named(d.last) }),
    ...(d.ks && { ks: changed(d.ks, to) }),
  };
}

/**
 * A received record in this device's ids. An item that this device lacks goes by its key; one without a key keeps the
 * sender's id.
 */
export function localize(d: ProfileData | null | undefined, idx?: KeyIndex | null): ProfileData {
  if (!d) return {};
  if (!idx) return d;
  const out = translate(calling(d, otherNames(d, idx).here), (id, sent) => {
    const key = sent || awayKey(id);
    return key ? idx.id(key) || awayAs(key, idx) : id;
  });
  const named = <T extends { k?: PortableKey }>(e: T): T => {
    const k = e.k && idx.here(e.k);
    return k && k !== e.k ? { ...e, k } : e;
  };
  if (out.hist) out.hist = out.hist.map(named);
  if (out.last) out.last = named(out.last);
  return keysHere(out, idx);
}

/** This device's own record, with every id brought up to date. */
export function settle(d: ProfileData, idx: KeyIndex): ProfileData {
  const out = translate(calling(d, lateNames(d, idx)), (id, key) => presentId(id, idx, key || undefined));
  if (out.histDel) {
    const histDel = marksBy(out.histDel, (id) => idx.k(id) || id);
    Object.assign(out, keysHere({ histDel }, idx));
  }
  // Met under its new address on another device, a channel was there twice until it had that here too.
  const seen = new Set<ItemId>();
  const isGone = ({ id, at }: HistoryEntry) => Number(out.histDel?.[idx.k(id) || id]) >= at;
  if (out.hist) out.hist = out.hist.filter((h) => !isGone(h) && !seen.has(h.id) && seen.add(h.id));
  if (out.last && isGone(out.last)) out.last = out.hist?.[0] ?? null;
  if (!out.fav) return out;
  // A playlist may hold one channel twice: to the account it is one favourite.
  const [added, removed] = (["favAt", "favDel"] as const).map((f) => {
    const dates = marksBy(out[f] ?? {}, (id) => idx.k(id) || id);
    return (id: ItemId) => Number(dates[idx.k(id) || id]) || 0;
  });
  out.fav = out.fav.filter((id) => removed!(id) <= added!(id));
  return out;
}

/**
 * The record in the ids and keys of another one, for who has no catalogue: two documents of an account may know an item
 * by different tokens.
 */
export function inTermsOf(d: ProfileData, other: ProfileData): ProfileData {
  const cited = bare(other.ks);
  markedBy<KeyMarks>(other, (key) => (cited[away(key)] = key));
  const idx = remembering(
    keyIndex([], () => null),
    cited,
  );
  return delocalize(keysHere(d, idx), idx, other);
}

/**
 * A record about to be written, in the ids and keys that the file's record `rp` uses already: devices of versions without
 * keys, and such as lack the items, so keep finding theirs.
 */
export function delocalize<D extends ProfileData | null | undefined>(
  d: D,
  idx: KeyIndex | null | undefined,
  rp: ProfileData | null | undefined,
): D {
  if (!d || !rp) return d;
  const { here, there } = idx ? otherNames(rp, idx) : {};
  if (!here?.size) return inFile(d, idx, rp) as D;
  const out = calling(inFile(d, idx, calling(rp, here)), there!);
  for (const [id, key] of placesIn(out))
    out.ks![id] = rp.ks?.[id] ?? `@${there!.get(key.slice(1)) ?? key.slice(1)}`;
  // What the record has under this device's own key is of the same channel: only this device knows.
  const isCited = citing(rp);
  for (const [id] of placesIn(rp)) {
    const key = idx!.at(Number(id.slice(1)));
    if (there!.has(key) && !here.has(key) && isCited(key)) out.ks![`${id} ${key}`] = `@${key}`;
  }
  return out as D;
}

/** The same for a record that calls the channels as this device does. */
function inFile(d: ProfileData, idx: KeyIndex | null | undefined, rp: ProfileData): ProfileData {
  const there = idx ? keysThere(rp, idx) : new Map<PortableKey, PortableKey>();
  const here = (key: PortableKey) => idx?.here(key) || key;
  const said = (key: PortableKey) => there.get(here(key)) ?? key;
  const out: ProfileData = there.size
    ? { ...markedBy(d, said), ...(d.ks && { ks: changed(d.ks, said) }) }
    : d;
  const ids = new Map<PortableKey, ItemId>();
  for (const [id, key] of Object.entries(rp.ks ?? {})) if (key && !ids.has(here(key))) ids.set(here(key), id);
  if (!ids.size) return out;
  const taken = new Set(ids.values());
  return translate(out, (id, sent) => {
    const key = sent || idx?.k(id) || "";
    // The file may name another item so.
    return ids.get(here(key)) ?? (key && taken.has(id) ? away(key) : id);
  });
}

/** The record with the keys of the ids that it cites, as far as this device knows them. */
export function withKeys<D extends ProfileData | null | undefined>(d: D, idx?: KeyIndex | null): D {
  if (!d || !idx) return d;
  const ks = bare(d.ks);
  const cite = (id?: ItemId) => {
    const key = id && !(id in ks) ? idx.k(id) : "";
    if (id && key) ks[id] = key;
  };
  const keyed = <T extends { id?: ItemId; k?: PortableKey }>(e: T): T => {
    cite(e.id);
    const k = e.k || (e.id && idx.k(e.id));
    return k ? { ...e, k } : e;
  };
  d.fav?.forEach(cite);
  for (const id of Object.keys({ ...d.favAt, ...d.favDel })) if (!isKey(id)) cite(id);
  for (const l of d.lists ?? []) l.ids?.forEach(cite);
  const out: ProfileData = { ...d, ks };
  if (d.hist) out.hist = d.hist.map(keyed);
  if (d.last) out.last = keyed(d.last);
  if (d.pos) out.pos = changed(d.pos, (p) => (p?.m ? { ...p, m: keyed(p.m) } : p));
  // An id would strike whatever channel has it elsewhere.
  if (d.histDel) out.histDel = marksBy(d.histDel, (id) => idx.k(id) || id);
  const isCited = citing(out);
  for (const [key, { place }] of idx.renamed) if (isCited(key)) ks[`@${place}`] = `@${key}`;
  // Each profile would tell anew of all that others have hidden.
  for (const [id, at] of Object.entries(idx.playlists ?? {}))
    if (!id.startsWith(MOVED) || isCited(at.slice(1))) ks[id] = at;
  return out as D;
}
