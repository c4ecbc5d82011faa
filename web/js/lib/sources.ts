import type { CatalogItem, ItemType, RemovedSource, Source, SourceKind } from "../types/catalog";
import type { PortableKey } from "../types/sync";
import { playlistName, portalName } from "./locale";
import { portableKey } from "./synckeys";
import { TextMap } from "./textmap";
import { DAY, HOUR } from "./units";

const MONTH = 30 * 24 * HOUR;

// What a source is

/** The source's name, else what tells it apart, in the language of the page: nothing is kept or found by it. */
export function srcLabel({ name, kind, h = "", url = "" }: Source): string {
  if (name) return name;
  if (kind === "xt") return serverName(h);
  return kind === "stk" ? portalName(serverName(url)) : playlistName();
}

/** The server of an address, with its port: without what opens it, also where that was typed before the name. */
export const serverName = (address: string): string =>
  address
    .replace(/^\w+:\/\//, "")
    // First: a password may hold any other sign.
    .replace(/^.*@/s, "")
    .replace(/[/?#].*$/s, "");

/** How many items of each type every source has. */
export type Counts = Map<string, Record<ItemType, number>>;

/** Counts one more item. */
export function countItem(counts: Counts, c: CatalogItem): void {
  const id = sourceId(c);
  let n = counts.get(id);
  if (!n) counts.set(id, (n = { live: 0, film: 0, serie: 0 }));
  n[c.type ?? "live"]++;
}

export function countItems(items: readonly CatalogItem[]): Counts {
  const counts: Counts = new Map();
  for (const c of items) countItem(counts, c);
  return counts;
}

/** False for a playlist that came from a file: there is nothing to load it from again. */
export const canReload = ({ kind, url }: Source): boolean => kind !== "m3u" || !!url;

/** The playlists from files whose items are nowhere: a backup doesn't hold them. `items` are those of all sources. */
export function lostLists(sources: readonly Source[], items: readonly CatalogItem[]): Source[] {
  const files = sources.filter((s) => !canReload(s));
  if (!files.length) return files;
  const there = new Set<string>();
  for (const c of items) there.add(sourceId(c));
  return files.filter((s) => !there.has(s.id));
}

/** Which lists the last load didn't bring. Of one that hasn't come for a day, and never had, the provider has none. */
export const lacking = ({ warn }: Source, now = Date.now()): Source["warn"] =>
  warn?.kept === false && Math.abs(now - warn.at) >= DAY ? null : warn;

/** Which lists the last load didn't bring, as a sentence; empty when there are no others. */
export function lostText(source: Source): string {
  const warn = lacking(source);
  if (!warn) return "";
  const names = warn.msg.replace(" sans réponse", "");
  return `« ${srcLabel(source)} » : ${names} sans réponse du serveur — ${warn.kept === false ? "actualisez la source dans un moment" : "liste précédente gardée"}`;
}

/**
 * True when the source's lists are older than `age` and can be loaded again. One that failed within the hour, at
 * `tried`, waits, so that it holds up no other; with age 0 none waits. A clock that was set back counts as age.
 */
export function isDue(source: Source, age: number, tried = source.err?.at ?? 0, now = Date.now()): boolean {
  // A list that has never come is asked for again soon.
  const most = lacking(source, now)?.kept === false ? Math.min(age, HOUR) : age;
  if (source.on === false || !canReload(source) || Math.abs(now - source.at) < most) return false;
  return !age || Math.abs(now - tried) >= HOUR;
}

/** The source that an item came from. */
export const sourceId = (c: Pick<CatalogItem, "s">): string => c.s || "a";

/** What names the item on every device of an account. Kept on the item, for it is asked of the whole catalogue. */
export function itemKey(c: CatalogItem, sources: readonly Source[]): PortableKey {
  if (c._k === undefined) {
    const id = sourceId(c);
    c._k = portableKey(
      c,
      sources.find((s) => s.id === id),
    );
  }
  return c._k;
}

// The catalogue

export interface Merging {
  /** Ids of the sources, in the order in which they stand: channels are numbered by it. One without a place is last. */
  order?: readonly string[];
  /** The user has deleted this item. */
  deleted?(c: CatalogItem): boolean;
  /** Told of every item that is there already. */
  again?(c: CatalogItem, old: CatalogItem): void;
  /** Told of every other one. */
  anew?(c: CatalogItem): void;
  /** What an item keeps where a new address gives it another id: it then has the old one. */
  mark?(c: CatalogItem): string;
  /**
   * What an item is called, ever less exactly. Where the mark is another too, it is known by what nobody else is called:
   * its address may be new with each load.
   */
  names?: readonly ((c: CatalogItem) => string)[];
  /** What names the stream of an item, for those that have another name too. Only where the provider is the same. */
  stream?(c: CatalogItem): string;
  /** Whether names pair items before streams do, whatever lasts. */
  byName?: boolean;
  /** Items that the source had once and that may come back. */
  former?: readonly CatalogItem[];
  /** Told of every old or former item that didn't come, where there is a `mark`. */
  lost?(old: CatalogItem): void;
}

/**
 * The catalogue with the items of source `id` replaced by `list`. An item keeps the date at which it first appeared. A
 * new one has the provider's date, else now; on a source's first load, none. It stops now and then: hundreds of
 * thousands of items take longer than a page may.
 */
export function* mergeSteps(
  catalogue: readonly CatalogItem[],
  list: CatalogItem[],
  id: string,
  now: number,
  { order = [], deleted, again, anew, mark, names = [], stream, byName, former = [], lost }: Merging = {},
): Generator<void, CatalogItem[]> {
  const bySource = new Map<string, CatalogItem[]>(order.map((s) => [s, []]));
  const itemsOf = (s: string): CatalogItem[] => {
    let items = bySource.get(s);
    if (!items) bySource.set(s, (items = []));
    return items;
  };
  const before: (CatalogItem | undefined)[] = [];
  const places = new TextMap<number>([], catalogue.length);
  let n = 0;
  for (const c of catalogue) {
    if (++n % 1000 === 0) yield;
    if (sourceId(c) === id) places.set(c.id, before.push(c) - 1);
    else itemsOf(sourceId(c)).push(c);
  }
  const mine = itemsOf(id);
  const all = () => ([] as CatalogItem[]).concat(...bySource.values());
  const added = before.length ? now : 0;
  for (const c of former) if (!places.has(c.id)) places.set(c.id, before.push(c) - 1);
  // Some tell a date that is still to come, and would be new for ever.
  const past = (at = 0) => (at <= now + DAY ? at : 0);
  const take = (c: CatalogItem, old?: CatalogItem) => {
    c.added = old ? past(old.added) || past(c.added) : past(c.added) || added;
    if (!old) return anew?.(c);
    keepKeys(c, old);
    again?.(c, old);
  };
  const news: CatalogItem[] = [];
  for (const c of list) {
    if (++n % 1000 === 0) yield;
    if (id !== "a") c.s = id;
    if (deleted?.(c)) continue;
    mine.push(c);
    const at = places.get(c.id);
    if (at === undefined && mark) news.push(c);
    else take(c, at === undefined ? at : before[at]);
    if (at !== undefined && mark) before[at] = undefined;
  }
  if (!mark) return all();
  const went = before.filter((c) => !!c);
  let [came, gone] = yield* rejoin(news, went, mark, take);
  const ago = new Set(former);
  const called = names.at(-1);
  const rounds = names.map((name) => () => recall(came, gone, name, ago, take));
  if (called) rounds.push(() => follow(came, gone, names[0]!, ago, take));
  const turn = stream && called ? yield* turnOf(came, gone, called, stream, byName) : "first";
  if (stream && turn !== "never") {
    const mineBefore = catalogue.filter((c) => sourceId(c) === id);
    const readdressed = () => readdress(came, gone, [list, mineBefore], stream, take);
    if (byName || turn === "last") rounds.push(readdressed);
    else rounds.unshift(readdressed);
  }
  for (const round of rounds) [came, gone] = yield* round();
  for (const c of came) {
    if (++n % 1000 === 0) yield;
    take(c);
  }
  for (const c of lost ? gone : []) {
    if (++n % 1000 === 0) yield;
    lost!(c);
  }
  return all();
}

/**
 * Whether streams pair items before names do, or what names leave. First where more of what came has a new name where
 * something was than another place under its old name: so it is with channels that are called as what they show tonight.
 * Never where entries take each other's places, for many playlists number them anew: a few are enough where they go by their
 * names. A place that nobody had tells nothing of the others.
 */
function* turnOf(
  came: readonly CatalogItem[],
  went: readonly CatalogItem[],
  name: (c: CatalogItem) => string,
  stream: (c: CatalogItem) => string,
  byName = false,
): Generator<void, "first" | "last" | "never"> {
  if (!came.length || !went.length) return "never";
  const streams = new TextMap<true>([], went.length);
  /** Streams by name; empty for several. */
  const places = new TextMap<string>([], went.length);
  let n = 0;
  for (const c of went) {
    if (++n % 1000 === 0) yield;
    const [key, at] = [name(c), stream(c)];
    streams.set(at, true);
    places.set(key, places.has(key) ? "" : at);
  }
  let [renamed, moved, taken] = [0, 0, 0];
  for (const c of came) {
    if (++n % 1000 === 0) yield;
    const [place, at] = [places.get(name(c)), stream(c)];
    const isTaken = Number(streams.has(at));
    if (place === undefined) renamed += isTaken;
    else if (place && place !== at) {
      moved++;
      taken += isTaken;
    }
  }
  if (moved <= renamed) return "first";
  return taken < renamed && !(byName && taken) ? "last" : "never";
}

/**
 * Tells `take` of what came and has the stream of one that went, where nobody else has it. `all` are the whole lists, now
 * and before. Answers what is left of both.
 */
function* readdress(
  came: CatalogItem[],
  went: CatalogItem[],
  all: readonly [now: readonly CatalogItem[], before: readonly CatalogItem[]],
  stream: (c: CatalogItem) => string,
  take: (c: CatalogItem, old?: CatalogItem) => void,
): Generator<void, [came: CatalogItem[], went: CatalogItem[]]> {
  if (!came.length || !went.length) return [came, went];
  const [now, before] = [yield* alone(came, all[0], stream), yield* alone(went, all[1], stream)];
  const left: CatalogItem[] = [];
  const back = new Set<CatalogItem>();
  let n = 0;
  for (const c of came) {
    if (++n % 1000 === 0) yield;
    const key = stream(c);
    const old = now.get(key) && before.get(key);
    if (old) {
      back.add(old);
      c.id = old.id;
      take(c, old);
    } else left.push(c);
  }
  return [left, went.filter((c) => !back.has(c))];
}

/**
 * Tells `take` of what came and is called as one that went, where no other of either is. One that was there until now
 * goes before those of `former`, which left long ago. Answers what is left of both.
 */
function* recall(
  came: CatalogItem[],
  went: CatalogItem[],
  name: (c: CatalogItem) => string,
  former: ReadonlySet<CatalogItem>,
  take: (c: CatalogItem, old?: CatalogItem) => void,
): Generator<void, [came: CatalogItem[], went: CatalogItem[]]> {
  if (!came.length || !went.length) return [came, went];
  let n = 0;
  // Places in `came`, from 1; 0 for several.
  const places = new TextMap<number>([], came.length);
  for (const c of came) {
    if (++n % 1000 === 0) yield;
    const key = name(c);
    places.set(key, places.has(key) ? 0 : n);
  }
  /** For each that came, the place in `went` of its old self, from 1; -1 for several. */
  const olds = new Int32Array(came.length);
  for (const [i, c] of went.entries()) {
    if (i % 1000 === 0) yield;
    const at = (places.get(name(c)) ?? 0) - 1;
    const held = olds[at];
    if (held === undefined) continue;
    // The former ones stand at the end.
    if (!held) olds[at] = i + 1;
    else if (held < 0 || !former.has(c) || former.has(went[held - 1]!)) olds[at] = -1;
  }
  const left: CatalogItem[] = [];
  const found = new Uint8Array(went.length);
  for (const [i, c] of came.entries()) {
    if (i % 1000 === 0) yield;
    const at = olds[i]! - 1;
    const old = went[at];
    if (old) {
      found[at] = 1;
      c.id = old.id;
      take(c, old);
    } else left.push(c);
  }
  return [left, went.filter((_, i) => !found[i])];
}

/**
 * Tells `take` of several that came and are called as several that went, in their order. Where fewer came, nobody knows which:
 * what was hidden of them would hide the one that is left. Answers what is left of both.
 */
function* follow(
  came: CatalogItem[],
  went: CatalogItem[],
  name: (c: CatalogItem) => string,
  former: ReadonlySet<CatalogItem>,
  take: (c: CatalogItem, old?: CatalogItem) => void,
): Generator<void, [came: CatalogItem[], went: CatalogItem[]]> {
  if (!came.length || !went.length) return [came, went];
  const more = new TextMap<number>([], came.length);
  let n = 0;
  for (const [all, step] of [
    [came, 1],
    [went, -1],
  ] as const)
    for (const c of all) {
      if (++n % 1000 === 0) yield;
      if (!former.has(c)) more.set(name(c), (more.get(name(c)) ?? 0) + step);
    }
  return yield* rejoin(came, went, (c) => (Number(more.get(name(c))) < 0 ? c.id : name(c)), take);
}

/** Those of `some` whose stream no other item of `all` has, by that. One may be listed twice, at the same address. */
function* alone(
  some: readonly CatalogItem[],
  all: readonly CatalogItem[],
  stream: (c: CatalogItem) => string,
): Generator<void, TextMap<CatalogItem | undefined>> {
  const found = new TextMap<CatalogItem | undefined>([], some.length);
  let n = 0;
  for (const c of some) {
    if (++n % 1000 === 0) yield;
    const key = stream(c);
    found.set(key, key && !found.has(key) ? c : undefined);
  }
  for (const c of all) {
    if (++n % 1000 === 0) yield;
    const key = stream(c);
    const one = found.get(key);
    if (one && one.url !== c.url) found.set(key, undefined);
  }
  return found;
}

/**
 * Tells `take` of what came and is the same item as one that went. Equal ones follow in their order. Answers what is
 * left of both.
 */
function* rejoin(
  came: readonly CatalogItem[],
  went: readonly CatalogItem[],
  mark: (c: CatalogItem) => string,
  take: (c: CatalogItem, old?: CatalogItem) => void,
): Generator<void, [came: CatalogItem[], went: CatalogItem[]]> {
  const left: CatalogItem[] = [];
  const found = new Uint8Array(went.length);
  // Places in `went`, from 1: the first of each mark, and the next of the same.
  const first = new TextMap<number>([], went.length);
  const next = new Int32Array(went.length);
  for (let i = came.length && went.length; i--; ) {
    if (i % 1000 === 0) yield;
    const key = mark(went[i]!);
    next[i] = first.get(key) ?? 0;
    first.set(key, i + 1);
  }
  let n = 0;
  for (const c of came) {
    if (++n % 1000 === 0) yield;
    const key = went.length ? mark(c) : "";
    const at = first.get(key) ?? 0;
    const old = went[at - 1];
    if (old) {
      first.set(key, next[at - 1]!);
      found[at - 1] = 1;
      c.id = old.id;
      take(c, old);
    } else left.push(c);
  }
  return [left, went.filter((_, i) => !found[i])];
}

/**
 * Leaves items whose categories didn't come in those they were in: a locked or hidden category would lie open until the
 * next load. That is all of these types, and what landed in `none`, the category of those without one. A portal marks
 * whole categories as being for adults.
 */
export function* keepGroups(
  items: readonly CatalogItem[],
  before: readonly CatalogItem[],
  types: ReadonlySet<ItemType | undefined>,
  none?: string,
): Generator<void, void> {
  const open: CatalogItem[] = [];
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    if (types.has(c.type) || c.group === none) open.push(c);
  }
  const known = new TextMap<CatalogItem | undefined>([], open.length);
  for (const c of open) {
    if (++n % 1000 === 0) yield;
    known.set(c.id, undefined);
  }
  for (const c of open.length ? before : []) {
    if (++n % 1000 === 0) yield;
    if (known.has(c.id)) known.set(c.id, c);
  }
  for (const c of open) {
    if (++n % 1000 === 0) yield;
    const old = known.get(c.id);
    if (!old) continue;
    c.group = old._og ?? old.group;
    if (old.adult) c.adult = 1;
  }
}

/** The keys worked out from a name hold while the name does. They take seconds for a large catalogue. */
function keepKeys(c: CatalogItem, old: CatalogItem): void {
  if (c === old || c.name !== old.name) return;
  if (old._dkn !== undefined) {
    c._dk = old._dk;
    c._dkn = old._dkn;
  }
  if (old._sp !== undefined) c._sp = old._sp;
}

// Removed sources

/** The memory of removed sources once `source` is in it: ten at most, for 30 days. No password is kept. */
export function forget(
  gone: readonly RemovedSource[] | undefined,
  { id, kind, h = "", u = "", url = "", name }: Source,
  now: number = Date.now(),
): RemovedSource[] {
  const kept = (gone ?? []).filter((g) => g.id !== id && now - g.at < MONTH);
  // Nothing else tells one file from another.
  const file = kind === "m3u" && !url && { name };
  return [...kept, { id, kind, h, u, url, at: now, ...file }].slice(-10);
}

/** A playlist's link without the password: the provider may give another one. */
export const openLink = (url: string): string => url.replace(/([?&])password=[^&#]*&?/i, "$1");

/** The server's name in an address, without port and account. */
export const hostName = (address = ""): string =>
  /^(?:[a-z][\w+.-]*:\/\/)?(?:[^/?#@]*@)?(\[[^\]]*\]|[^/:?#]*)/i.exec(address.trim())![1]!.toLowerCase();

/**
 * The memory of the same subscription or link. With its id a new source brings back favourites and resume points.
 * The record is to leave the memory only once the source is loaded: a mistyped password would lose it.
 */
export function removedTwin(
  gone: readonly RemovedSource[] = [],
  sources: readonly Source[],
  wanted: { kind: SourceKind; h?: string; u?: string; url?: string; name?: string },
  now: number = Date.now(),
): RemovedSource | undefined {
  const { kind, h, u, url = "", name = "" } = wanted;
  const host = hostName(kind === "stk" ? url : h);
  const isFree = (g: RemovedSource) => now - g.at < MONTH && !sources.some((s) => s.id === g.id);
  if (kind === "m3u" && !url) {
    const files = gone.filter((g) => g.kind === kind && !g.url && isFree(g));
    // The user may have renamed the only one.
    return files.find((g) => g.name === name) ?? (files.length > 1 ? undefined : files[0]);
  }
  const same = gone.find((g) => {
    if (g.kind !== kind || !isFree(g)) return false;
    if (kind === "m3u") return openLink(g.url) === openLink(url);
    return !!host && hostName(kind === "stk" ? g.url : g.h) === host && (!u || g.u === u);
  });
  if (same || kind !== "xt" || !host || !u) return same;
  // Providers move. A login that only one account ever had here is that account's.
  const [one, other] = [...gone, ...sources].filter((s) => s.kind === kind && s.u === u);
  return other ? undefined : gone.find((g) => g === one && isFree(g));
}

// What people type and paste

/**
 * A server as sources keep it: scheme, host, port and folder, without what panels and portals add. Empty when there
 * is no host in the text.
 */
export function normHost(text: string): string {
  const [, scheme = "http", rest = ""] = /^(?:(https?):\/\/)?(.*)$/i.exec(text.replace(/\s+/g, "")) ?? [];
  const [, host, path = ""] = /^([^/?#]+)([^?#]*)/.exec(rest) ?? [];
  if (!host) return "";
  const folder = path.replace(/\/+(?:(?:player_api|get)\.php.*|c\/*)$/i, "").replace(/\/+$/, "");
  return `${scheme.toLowerCase()}://${host}${folder}`;
}

/** The same for every spelling of a server: "http://TV.example:80" is "tv.example". */
export const serverKey = (text: string): string => parse(normHost(text))?.href ?? "";

export interface Account {
  h: string;
  u: string;
  p: string;
}

function parse(link: string): URL | undefined {
  try {
    return new URL(link);
  } catch {}
}

/** What a server field holds: the server, and user and password when a full link was pasted; else they are empty. */
export function readServer(text: string): Account {
  const typed = text.replace(/\s+/g, "");
  const link = parse(/^https?:\/\//i.test(typed) ? typed : `http://${typed}`)?.searchParams;
  const u = link?.get("username") ?? "";
  return { h: normHost(typed), u, p: (u && link?.get("password")) || "" };
}

/** The account in the playlist link of an Xtream panel; null for any other link. */
export function parseXtreamLink(link: string): Account | null {
  const url = parse(link.trim());
  const u = url?.searchParams.get("username");
  const p = url?.searchParams.get("password");
  const [, folder] = /^(.*?)\/+(?:get|player_api)\.php/i.exec(url?.pathname ?? "") ?? [];
  return url && u && p && folder !== undefined ? { h: url.origin + folder, u, p } : null;
}

/**
 * A typed address with its scheme, empty when it is no http address. `bare` says which texts get "http://" in front:
 * none, those that begin like a domain name, or any.
 */
export function httpLink(text: string, bare: "none" | "domain" | "any"): string {
  const typed = text.trim();
  if (/^https?:\/\/./i.test(typed)) return typed;
  // No server has a space in its name.
  if (bare === "none" || !typed || /^[^/]*\s/.test(typed) || /^[a-z][\w+.-]*:\/\//i.test(typed)) return "";
  return bare === "any" || /^[\w.-]+\.[a-z]{2,}/i.test(typed) ? `http://${typed}` : "";
}
