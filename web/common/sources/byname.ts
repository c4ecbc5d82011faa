import { accountOf, isList, streamOf } from "../../js/lib/deleted";
import { hash, mix, wideHash } from "../../js/lib/hash";
import { isLive } from "../../js/lib/itemrules";
import { bare, isBag } from "../../js/lib/objects";
import { hostName, itemKey, sourceId } from "../../js/lib/sources";
import { isAfter, placesIn, SEP } from "../../js/lib/synckeys";
import { inTurns } from "../../js/pacing";
import { S, save, saveCh } from "../../js/store";
import type { CatalogItem, ItemId, Source } from "../../js/types/catalog";
import type { PortableKey, Profiles } from "../../js/types/sync";
import { told } from "./cited";

/*
 * Between devices a playlist's entry goes by its guide id, or else by its address. Many playlists have other addresses with
 * each load. Once any device of an account sees that, the entries go by what they are called on all of them: their key is
 * "W|", a hash of the playlist, "|" and one of the name. A device that was there before has its records follow, once. Of
 * two marks with one date the greater one holds: "W" comes after the "U" of addresses.
 */

const isPlaylist = (source: Source): boolean => isList(accountOf(source));

/** How the keys of a playlist's entries begin: what was said of one provider's "TF1" isn't meant for another's. */
function startsOf(source: Source): (c: CatalogItem) => string {
  const start = source.url && `W|${hash(accountOf(source))}|`;
  return ({ url }) => start || `W|${hash(hostName(url))}|`;
}

// Whether addresses last

/** Where some entries of a playlist are, by what they are called, both as hashes. No address where several are called so. */
type Sample = Map<number, string>;
/** So many tell enough. */
const SOME = 16;

/** The entries whose names have the lowest hashes: so each device looks at the same ones. */
function* sampled(source: Source, items: readonly CatalogItem[]): Generator<void, Sample> {
  const sample: Sample = new Map();
  let last = Number.POSITIVE_INFINITY;
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    if (sourceId(c) !== source.id || (c.tvg && isLive(c))) continue;
    const name = mix(c.name, mix(c.type ?? "live")) >>> 0;
    if (name > last) continue;
    sample.set(name, sample.has(name) ? "" : hash(streamOf(c.url)));
    if (sample.size > SOME) sample.delete(last);
    if (sample.size === SOME) last = Math.max(...sample.keys());
  }
  return sample;
}

/** Whether more than a few entries are elsewhere: every list has some that move. */
function isOther(a: Sample, b: Sample): boolean {
  const both = [...a].filter(([name, at]) => at && b.get(name));
  return both.filter(([name, at]) => b.get(name) !== at).length > both.length / 4;
}

/** Whether a playlist's entries have other addresses than before. */
export function* moves(
  source: Source,
  before: readonly CatalogItem[],
  items: readonly CatalogItem[],
): Generator<void, boolean> {
  return isPlaylist(source) && isOther(yield* sampled(source, before), yield* sampled(source, items));
}

// Keys in the records

/** Where the key of a playlist's entry begins in a text of the records; -1 in all others. */
function keyAt(text: string): number {
  const at = text.startsWith("C|") ? 2 : text.startsWith("~") ? 1 : text.indexOf(SEP) + 1;
  return text.startsWith("U|", at) || text.startsWith("W|", at) ? at : -1;
}

type Rename = (key: PortableKey) => PortableKey;

/**
 * Records with other keys for entries. What stands under a key, or is listed by it, stays there too: the catalogue is
 * written later than the records, and may not be.
 */
function renamed(v: unknown, to: Rename): unknown {
  if (typeof v === "string") {
    const at = keyAt(v);
    return at < 0 ? v : v.slice(0, at) + to(v.slice(at));
  }
  if (Array.isArray(v)) {
    const next = v.flatMap((one) => {
      const now = renamed(one, to);
      return now !== one && keyAt(String(one)) === 0 ? [one, now] : [now];
    });
    return next.some((one, i) => one !== v[i]) ? next : v;
  }
  if (!isBag(v)) return v;
  let out = v;
  for (const mark in v) {
    const now = renamed(v[mark], to);
    const also = String(renamed(mark, to));
    if (now === v[mark] && also === mark) continue;
    if (out === v) out = bare(v);
    out[mark] = now;
    if (also !== mark && (!(also in v) || isAfter(now as number, v[also] as number))) out[also] = now;
  }
  return out;
}

function renameAll(to: Rename): void {
  for (const [field, v] of told()) {
    const next = renamed(v, to);
    if (next === v) continue;
    if (field === "o") Object.assign(S.o, next);
    else Object.assign(S, { [field]: next });
  }
}

/** Tells what entries are called. Many categories say how much is in them. */
function callers(): (c: CatalogItem) => number {
  const categories = new Map<string, string>();
  return ({ type, group, _og = group, name }) => {
    let category = categories.get(_og);
    if (category === undefined) categories.set(_og, (category = _og.replace(/\d+/g, "")));
    return wideHash(`${type ?? "live"}\n${category}\n${name}`);
  };
}

/**
 * Works out by what keys the `items` of a playlist go whose addresses don't last; who has such a key keeps it. What it ends
 * with gives them these, and has the records follow for those that were there `before`.
 */
export function* naming(
  source: Source,
  before: readonly CatalogItem[],
  items: readonly CatalogItem[],
): Generator<void, () => void> {
  const marks = new Set<PortableKey>();
  renameAll((key) => {
    marks.add(key);
    return key;
  });
  let n = 0;
  /** Keys that the records have for entries, by their ids. */
  const former = new Map<ItemId, PortableKey>();
  for (const c of marks.size ? before : []) {
    if (++n % 1000 === 0) yield;
    if (sourceId(c) !== source.id) continue;
    const key = itemKey(c, [source]);
    if (marks.has(key)) former.set(c.id, key);
  }
  const [startOf, nameOf] = [startsOf(source), callers()];
  const cited: CatalogItem[] = [];
  const open: CatalogItem[] = [];
  /** How many are called the same: each has a number. */
  const counts = new Map<number, number>();
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    if (sourceId(c) !== source.id) continue;
    if (former.has(c.id)) cited.push(c);
    const key = itemKey(c, [source]);
    if (key.startsWith(startOf(c))) {
      const [name, count] = key.slice(startOf(c).length).split(".").map(Number);
      counts.set(name!, Math.max(counts.get(name!) ?? 0, count ?? 1));
    } else if (keyAt(key) === 0) open.push(c);
  }
  const keys: PortableKey[] = [];
  for (const c of open) {
    if (++n % 1000 === 0) yield;
    const name = nameOf(c);
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    keys.push(startOf(c) + name + (count > 1 ? `.${count}` : ""));
  }
  return () => {
    for (const [i, c] of open.entries()) c._k = keys[i]!;
    const now = new Map(cited.map((c) => [former.get(c.id)!, c._k!]));
    if ([...now].some(([was, is]) => was !== is)) renameAll((key) => now.get(key) ?? key);
  };
}

// Among devices

/**
 * What this device tells others of its playlists, in the way of renamed channels: that names tell, or where some entries
 * are. By that, who has just got the playlist knows whether addresses last.
 */
export function* listsIn(items: readonly CatalogItem[]): Generator<void, Record<string, string>> {
  const out = bare<string>();
  for (const source of S.srcs.filter(isPlaylist)) {
    const one = items.find((c) => sourceId(c) === source.id);
    if (!one) continue;
    const start = startsOf(source)(one);
    if (source.byName) out[`@${start}`] = "@";
    else
      out[`@at|${start}`] =
        `@${Array.from(yield* sampled(source, items), ([name, at]) => `${name}:${at}`).join()}`;
  }
  return out;
}

const sampleIn = (text: string): Sample =>
  new Map(Array.from(text.matchAll(/(\d+):(\w+)/g), ([, name, at]) => [Number(name), at!]));

let turns = 0;
/** Another number whenever items got other keys where they stand. */
export const renamings = (): number => turns;

/** Has the entries of playlists go by their names here too, once the account tells that addresses don't last. */
export async function heedLists({ data }: Profiles): Promise<void> {
  const theirs = new Map(Object.values(data).flatMap(placesIn));
  for (const source of S.srcs) {
    while (!source.byName && isPlaylist(source) && S.srcs.includes(source)) {
      const { ch } = S;
      const one = ch.find((c) => sourceId(c) === source.id);
      const start = one && startsOf(source)(one);
      const sample = sampleIn(theirs.get(`@at|${start}`) ?? "");
      const isTold = theirs.has(`@${start}`);
      if (!isTold && !(sample.size && isOther(sample, await inTurns(sampled(source, ch))))) break;
      const name = await inTurns(naming(source, ch, ch));
      if (S.ch !== ch) continue;
      name();
      source.byName = true;
      turns++;
      saveCh();
      save();
    }
  }
}
