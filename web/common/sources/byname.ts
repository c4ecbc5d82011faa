import { accountOf, isList, streamOf, whereOf } from "../../js/lib/deleted";
import { hash, mix, wideHash } from "../../js/lib/hash";
import { isLive } from "../../js/lib/itemrules";
import { bare, isBag } from "../../js/lib/objects";
import { hostName, itemKey, sourceId } from "../../js/lib/sources";
import { isHidden } from "../../js/lib/synchide";
import { hasMoved, isAfter, keyStart, MOVED, placesIn, spotOf } from "../../js/lib/synckeys";
import { TextMap } from "../../js/lib/textmap";
import { DAY } from "../../js/lib/units";
import { inTurns } from "../../js/pacing";
import { S, save, saveCh } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import type { PortableKey, Profiles } from "../../js/types/sync";
import { userRecords } from "./cited";
import { records } from "./hidden";

/*
 * Between devices a playlist's entry goes by its guide id, or else by its address. Many playlists have other addresses with
 * each load. Once any device of an account sees that, the entries go by what they are called on all of them: their key is
 * "W|", a hash of the provider, "|" and one of the name. Records that knew them by addresses follow, once. Of two marks with
 * one date the greater one holds: "W" comes after the "U" of addresses.
 *
 * Where addresses last, some entries move all the same. What is hidden goes on by the address that it had (`hidden.ts`), and
 * devices tell each other where it is.
 */

const isPlaylist = (source: Source): boolean => isList(accountOf(source));

const itemsOf = (source: Source, all: readonly CatalogItem[]): CatalogItem[] =>
  all.filter((c) => sourceId(c) === source.id);

/**
 * How the keys of a playlist's entries begin: what was said of one provider's "TF1" isn't meant for another's. Where users sign
 * in, a server has the same entries for all. Elsewhere it may have many playlists.
 */
function startOf(source: Source, c?: CatalogItem): string {
  const account = accountOf(source);
  const { host, user } = whereOf(account);
  return `W|${hash(user ? host : host ? account : hostName(c?.url))}|`;
}

/** Tells of a key whether it is made of an address, or of the link that the playlist had before. */
function olderKeys(source: Source): (key: PortableKey) => boolean {
  const start = source.url ? startOf(source) : "W|";
  return (key) => key.startsWith("U|") || (key.startsWith("W|") && !key.startsWith(start));
}

/** Whether entries went by their names while the playlist had another link. */
export function hadOtherLink(source: Source, items: readonly CatalogItem[]): boolean {
  const isOld = olderKeys(source);
  return items.some(({ _k = "" }) => _k.startsWith("W|") && isOld(_k));
}

/** Tells what entries are called, as hashes. Many categories say how much is in them. */
function naming(): (c: CatalogItem) => number {
  const categories = new Map<string, string>();
  return ({ type, group, _og = group, name }) => {
    let category = categories.get(_og);
    if (category === undefined) categories.set(_og, (category = _og.replace(/\d+/g, "")));
    return wideHash(`${type ?? "live"}\n${category}\n${name}`);
  };
}

type Keyed = [c: CatalogItem, key: PortableKey];

/**
 * Works out such keys for the entries of a playlist that have none. Of those that are called the same, each has a
 * number, but what is listed twice, at one address, has one key.
 */
function* keysFor(source: Source, items: readonly CatalogItem[]): Generator<void, Keyed[]> {
  const nameOf = naming();
  const isOld = olderKeys(source);
  const open: CatalogItem[] = [];
  const counts = new Map<number, number>();
  let start = "";
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    if (sourceId(c) !== source.id) continue;
    const key = itemKey(c, [source]);
    if (isOld(key)) open.push(c);
    else if (key.startsWith("W|")) {
      const [name, count] = key
        .slice(key.indexOf("|", 2) + 1)
        .split(".")
        .map(Number);
      counts.set(name!, Math.max(counts.get(name!) ?? 0, count ?? 1));
    }
  }
  const places = new Map<number, PortableKey>();
  const all: Keyed[] = [];
  for (const c of open) {
    if (++n % 1000 === 0) yield;
    const place = wideHash(`${c.url}\n${c.name}`);
    let key = places.get(place);
    if (!key) {
      if (!start || !source.url) start = startOf(source, c);
      const name = nameOf(c);
      const count = (counts.get(name) ?? 0) + 1;
      counts.set(name, count);
      key = start + name + (count > 1 ? `.${count}` : "");
      places.set(place, key);
    }
    all.push([c, key]);
  }
  return all;
}

/** Gives entries of a playlist such keys that no record knows yet. */
export function* nameEntries(source: Source, items: readonly CatalogItem[]): Generator<void, void> {
  for (const [c, key] of yield* keysFor(source, items)) c._k = key;
}

/** The same, or the other way round, as the records of a backup have it that `source` came with. */
export function* keyedAsIn(source: Source, items: readonly CatalogItem[]): Generator<void, void> {
  if (source.byName) return yield* nameEntries(source, items);
  for (const c of items) if (c._k?.startsWith("W|")) c._k = undefined;
}

/** Whether the records or the account know the entries of a playlist by names that is loaded for the first time. */
export function isKnownByNames(source: Source, [first]: readonly CatalogItem[]): boolean {
  const start = startOf(source, first);
  const keys = [
    ...Object.values(S.ks ?? {}),
    ...records().flatMap((d) => [...(d.hidK ?? []), ...(d.tvHidK ?? [])]),
  ];
  return told.has(`@${start}`) || keys.some((key) => key.startsWith(start));
}

// Whether addresses last

/** Where some entries of a playlist are, by what they are called, both as hashes. No address where several are called so. */
type Sample = Map<number, string>;
/** So many tell enough. */
const SOME = 16;

const SPAN = 2 ** 32;
/** A small hash of a name's end, where those of a series differ. To read whole names takes a while where they are many. */
function rough(name: string): number {
  const h = mix(name, name.length, Math.max(0, name.length - 6));
  // Else "Sport 1" and "Sport 2" were neighbours, and the sample of one kind.
  return Math.imul(h ^ (h >>> 15), 0x9e3779b1) >>> 12;
}

/**
 * What tells where entries are: what an address says of the stream, whatever format the playlist's link asks for, or all of it
 * where most streams lie at one path.
 */
const WAYS = {
  at: (url: string) => hash(streamOf(url).replace(/^\/live(?=\/)|\.\w+$/g, "")),
  url: hash,
};
type Way = keyof typeof WAYS;

function wayFor(sample: Sample): Way {
  const places = [...sample.values()].filter(Boolean).map(WAYS.at);
  return new Set(places).size < places.length / 2 ? "url" : "at";
}

/** The entries whose names have the lowest hashes: so each device looks at the same ones. */
function* sampled(items: readonly CatalogItem[], way?: Way): Generator<void, { way: Way; places: Sample }> {
  const sample: Sample = new Map();
  let last = Number.POSITIVE_INFINITY;
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const first = rough(c.name) * SPAN;
    if (first > last || (c.tvg && isLive(c))) continue;
    const name = first + (mix(c.name, mix(c.type ?? "live")) >>> 0);
    if (name > last) continue;
    sample.set(name, sample.has(name) ? "" : (c.url ?? ""));
    if (sample.size > SOME) sample.delete(last);
    if (sample.size === SOME) last = Math.max(...sample.keys());
  }
  way ??= wayFor(sample);
  for (const [name, url] of sample) sample.set(name, url && WAYS[way](url));
  return { way, places: sample };
}

/**
 * Whether most entries have other addresses than before: every list has some that move. Where most names are new, addresses
 * are what lasts: such channels are called as what they show tonight.
 */
function haveMoved(now: Sample, before: Sample): boolean {
  const both = [...now].filter(([name, at]) => at && before.get(name));
  const moved = both.filter(([name, at]) => before.get(name) !== at);
  return both.length > now.size / 2 && moved.length > both.length / 2;
}

/** The same of a whole playlist, as it came and as it was before. */
export function* isMoved(
  now: readonly CatalogItem[],
  before: readonly CatalogItem[],
): Generator<void, boolean> {
  if (!before.length) return false;
  const { way, places } = yield* sampled(now);
  return haveMoved(places, (yield* sampled(before, way)).places);
}

// From addresses to names

type Rename = (key: PortableKey) => PortableKey;

/** Records with other keys for the entries that go by their addresses. */
function renamed(v: unknown, to: Rename): unknown {
  if (typeof v === "string") {
    const at = keyStart(v);
    return v.startsWith("U|", at) || v.startsWith("W|", at) ? v.slice(0, at) + to(v.slice(at)) : v;
  }
  if (Array.isArray(v)) {
    const next = v.map((one) => renamed(one, to));
    if (next.every((one, i) => one === v[i])) return v;
    // Of two values without a date, that of the account would hold.
    return Array.isArray(v[0]) && typeof v[1] === "number" ? [next[0], v[1] + 1] : [...new Set(next)];
  }
  if (!isBag(v)) return v;
  const moved: [from: string, to: string, value: unknown][] = [];
  for (const mark in v) {
    const [name, value] = [renamed(mark, to) as string, renamed(v[mark], to)];
    if (name !== mark || value !== v[mark]) moved.push([mark, name, value]);
  }
  if (!moved.length) return v;
  const out = bare(v);
  for (const [mark] of moved) delete out[mark];
  for (const [, name, value] of moved)
    if (!(name in out) || isAfter(value as number, out[name] as number)) out[name] = value;
  return out;
}

/** Entries that the records know, and in the same places what has become of them. */
interface Known {
  olds: readonly CatalogItem[];
  news: readonly CatalogItem[];
}

/**
 * Works out how all entries of a playlist go by their names. The answer makes it so, at once, and the records follow. `gone`
 * are those that may come back.
 */
export function* toNames(
  source: Source,
  items: readonly CatalogItem[],
  gone: readonly CatalogItem[],
  { olds, news }: Known,
): Generator<void, () => void> {
  const keys = yield* keysFor(source, [...items, ...gone]);
  const isOld = olderKeys(source);
  const now = new TextMap<CatalogItem>([], olds.length);
  let n = 0;
  for (const [from, to] of [
    [gone, gone],
    [olds, news],
  ] as const)
    for (const [i, old] of from.entries()) {
      if (++n % 1000 === 0) yield;
      const key = sourceId(old) === source.id ? itemKey(old, [source]) : "";
      if (isOld(key)) now.set(key, to[i]!);
    }
  return () => {
    source.byName = true;
    rekey(keys, (key) => now.get(key)?._k ?? key);
  };
}

/** Gives entries other keys, and has the records follow. */
function rekey(keys: readonly Keyed[], to: Rename): void {
  for (const [c, key] of keys) c._k = key;
  for (const [field, v] of [...userRecords(), ["ks", S.ks] as const]) {
    const next = renamed(v, to);
    if (next === v) continue;
    if (field === "o") Object.assign(S.o, next);
    else Object.assign(S, { [field]: next });
  }
  turns++;
  saveCh();
  save();
}

let turns = 0;
/** Another number whenever items got other keys where they stand. */
export const renamings = (): number => turns;

// Among devices

/** So many entries that have moved are told of: the account's document has to stay small. */
const PLACES = 200;

/**
 * What this device tells others of its playlists, as "@" lines in a record's `ks`: that names tell, or where some entries
 * are, and those that have moved. By that, who has just got the playlist knows whether addresses last.
 */
export function* playlistsIn(items: readonly CatalogItem[]): Generator<void, Record<string, string>> {
  const out = bare<string>();
  for (const source of S.srcs.filter(isPlaylist)) {
    const mine = itemsOf(source, items);
    if (!mine.length) continue;
    const start = startOf(source, mine[0]);
    if (source.byName) out[`@${start}`] = "@";
    else {
      const { way, places } = yield* sampled(mine);
      const pairs = Array.from(places, ([name, at]) => `${name}:${at}`);
      out[sampleOf(source, start, way)] = `@${today()}|${pairs.join()}`;
      let more = PLACES;
      for (const [i, c] of mine.entries()) {
        if (i % 1000 === 0) yield;
        if (more && hasMoved(c) && more--) out[`@at|${spotOf(c)}`] = `@${c._k}`;
      }
    }
  }
  return out;
}

const today = (): number => Math.floor(Date.now() / DAY);
/** Each month some addresses change also where they last: what was told long ago says nothing. */
const FRESH = 45;

/** The line that tells where some entries of a playlist are: two links of a user may have others. */
const sampleOf = (source: Source, start: string, way: Way): string =>
  `@at|${way === "url" ? "url|" : ""}${start}${hash(source.url ? accountOf(source) : "")}`;

function sampleIn(text = ""): Sample {
  const [day, pairs = ""] = text.slice(1).split("|");
  const sample = Math.abs(today() - Number(day)) < FRESH ? pairs.split(",") : [];
  return new Map(
    sample.map((pair) => {
      const [name, at = ""] = pair.split(":");
      return [Number(name), at];
    }),
  );
}

/** What the account told last of playlists, some of which may be on their way here. */
let told: ReadonlyMap<string, string> = new Map();

/**
 * Works out which entries the account knows by an address where they were before, and where nobody else is here. The answer,
 * if there are any, makes it so.
 */
function* asTold(source: Source, items: readonly CatalogItem[]): Generator<void, (() => void) | undefined> {
  const lines = [...told].filter(([id]) => id.startsWith(MOVED));
  if (!lines.length) return;
  const names = new Set(lines.map(([id]) => Number.parseInt(id.slice(MOVED.length), 36)));
  const moved: Keyed[] = [];
  for (const [i, c] of items.entries()) {
    if (i % 1000 === 0) yield;
    const key = names.has(mix(c.name) >>> 0) && told.get(`@at|${spotOf(c)}`)?.slice(1);
    if (key && itemKey(c, [source]).startsWith("U|") && !hasMoved(c)) moved.push([c, key]);
  }
  const free = new Set(moved.map(([, key]) => key));
  for (const [i, c] of free.size ? items.entries() : []) {
    if (i % 1000 === 0) yield;
    free.delete(itemKey(c, [source]));
  }
  const news = moved.filter(([, key]) => free.has(key));
  if (!news.length) return;
  const now = new Map(news.map(([c, key]) => [c._k, key]));
  return () => {
    rekey(news, (key) => now.get(key) ?? key);
    for (const d of records()) {
      const { hidAt = d.o?.gHidAt, shwAt = d.o?.gShwAt } = d;
      // What was shown here after it had been hidden elsewhere: its marks the other way round.
      const stays = (key: PortableKey) => !free.has(key) || !isHidden(`C|${key}`, shwAt, hidAt);
      if (d.hidK) d.hidK = d.hidK.filter(stays);
      if (d.tvHidK) d.tvHidK = d.tvHidK.filter(stays);
    }
    // Another list: who has sifted the old one by what is hidden does so anew.
    S.ch = [...S.ch];
  };
}

/**
 * Has the entries of playlists go by their names here too, once the account tells that addresses don't last, and else those
 * that have moved by the keys that it has for them; true when any do so now. The `trash` may give some back.
 */
export async function heedPlaylists(
  { data }: Profiles,
  trash: readonly CatalogItem[] = [],
): Promise<boolean> {
  told = new Map(Object.values(data).flatMap(placesIn));
  const before = turns;
  for (const source of S.srcs.filter(isPlaylist)) {
    while (S.srcs.includes(source)) {
      const { ch } = S;
      const mine = itemsOf(source, ch);
      const one = mine.find((c) => !(c.tvg && isLive(c)));
      if (!one || !itemKey(one, [source]).startsWith("U|")) break;
      if (source.byName) {
        // The page was closed before the catalogue was written.
        await inTurns(nameEntries(source, ch));
        turns++;
        break;
      }
      const start = startOf(source, mine[0]);
      const { way, places } = await inTurns(sampled(mine));
      const sample = sampleIn(told.get(sampleOf(source, start, way)));
      const isNamed = told.has(`@${start}`) || haveMoved(places, sample);
      const go = await inTurns(
        isNamed ? toNames(source, mine, trash, { olds: mine, news: mine }) : asTold(source, mine),
      );
      if (!go) break;
      if (S.ch === ch && S.srcs.includes(source)) go();
    }
  }
  return turns !== before;
}
