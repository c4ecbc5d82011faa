import { guide } from "../../common/guide/programmes";
import { hear, tell, timesTold } from "../../js/changes";
import { mergeLiveSteps, mergeVersionSteps, qualityCap } from "../../js/lib/dupes";
import { nameKey } from "../../js/lib/epg";
import { TYPES, UNSORTED } from "../../js/lib/itemrules";
import { isSep } from "../../js/lib/names";
import { movedBeside } from "../../js/lib/order";
import { maySee, soundsAdult } from "../../js/lib/sight";
import { type Counts, countItem, itemKey as keyOf, sourceId } from "../../js/lib/sources";
import { finish } from "../../js/lib/steps";
import { TextMap } from "../../js/lib/textmap";
import { inTurns } from "../../js/pacing";
import { opt, S, saveCh, saveNow } from "../../js/store";
import type { CatalogItem, ItemMap, ItemType, Source } from "../../js/types/catalog";
import type { Change } from "../../js/types/changes";
import type { GuideMaps } from "../../js/types/guide";
import type { PortableKey } from "../../js/types/sync";
import { whenIdle } from "../ui";

export { opt };

/** A category with its items; the empty name of the provider reads "Sans catégorie". */
export interface Category {
  name: string;
  items: CatalogItem[];
}
type ByType<T> = Record<ItemType, T>;

/**
 * The catalogue as the television shows it. A change replaces every list and map whole: who kept one sees by its
 * identity that the catalogue has changed.
 */
export interface TvIndex extends ByType<CatalogItem[]>, GuideMaps {
  /** What can be seen: channels, films, series. */
  all: CatalogItem[];
  /** What sources, lock and children's mode let through, also what the user hid or a better version replaces. */
  full: CatalogItem[];
  /** The whole catalogue, whatever the lock says. */
  byId: ItemMap;
  /** How many items each source has of it. */
  counts: Counts;
  /** Films by address, their other versions too. */
  byUrl: ItemMap;
  /** `all` and the versions behind them, by their ids. */
  vis: ItemMap;
  /** What stands in the lists for such a version, by its id. */
  front: ItemMap;
  /** The first channels of each comparable name: what one has on is asked of the others. */
  named: Map<string, CatalogItem[]>;
  groupsAll: ByType<Category[]>;
  /** Without the hidden categories. */
  groups: ByType<Category[]>;

  ready: boolean;
  /** The first screen stands on a short list. `loadFull` has the whole one read, and `fullP` ends with it. */
  quick: boolean;
  loadFull?: () => Promise<void>;
  fullP: Promise<void>;
  /** The guide kept on the device has been read. */
  epgReady: Promise<unknown>;
  /** True while a video plays. */
  hold?: () => boolean;
}

const byType = <T>(make: (type: ItemType) => T): ByType<T> => ({
  live: make("live"),
  film: make("film"),
  serie: make("serie"),
});

/** The guide in memory itself, with the catalogue beside its maps. */
export const D: TvIndex = Object.assign(guide, {
  ...byType(() => []),
  all: [],
  full: [],
  byId: new Map(),
  counts: new Map(),
  byUrl: new Map(),
  vis: new Map(),
  front: new Map(),
  named: new Map(),
  groupsAll: byType(() => []),
  groups: byType(() => []),
  ready: false,
  quick: false,
  fullP: Promise.resolve(),
  epgReady: Promise.resolve(),
});

/** What the television adds to the stored state, and what it no longer keeps there. */
function prepare(): void {
  const old = S.o as unknown as Record<string, unknown>;
  delete old["ambi"];
  delete old["halo"];
  const list = <T>(v: T[] | undefined): T[] => (Array.isArray(v) ? v : []);
  S.tvh = list(S.tvh);
  S.tvHidK = list(S.tvHidK);
  S.tvHid = byType((type) => list(S.tvHid?.[type]));
  if (typeof S.sp !== "object" || !S.sp || Array.isArray(S.sp)) S.sp = {};
}
prepare();

export const typeOf = (c: CatalogItem): ItemType => c.type ?? "live";
export const groupOf = (c: CatalogItem): string => c.group || UNSORTED;

/**
 * The parental lock, once there is one. `active`: what is protected is hidden now; `pin`: there is a code, or a child
 * watches; `child`: a child watches.
 */
export const lockHook = { active: () => false, pin: () => false, child: () => false };

// Writing

let waiting = false;

/** Stores the catalogue once the remote rests: the write stops the page for a moment. */
export function saveLists(): void {
  if (waiting) return;
  waiting = true;
  void whenIdle(2500).then(write);
}

function write(): void {
  if (waiting) saveCh();
  waiting = false;
}

// The user leaves: what was loaded last would be missing at the next start.
addEventListener("pagehide", write);
hear("hidden", write);
document.addEventListener("visibilitychange", () => document.hidden && write());

// The index

export const idsOn = (sources: readonly Source[]): string[] =>
  sources.filter((s) => s.on !== false).map((s) => s.id);

/** Whether locks and the children's mode let an item be seen: now, or while the lock is `active`. */
function unlocked(active = lockHook.active()): (c: CatalogItem) => boolean {
  const pin = lockHook.pin();
  const locked = pin && active;
  const adult = pin ? locked && S.lockAuto !== false : !opt("tvAdult");
  const closed = new Set(locked ? S.lock : []);

  const groups = new Map<string, boolean>();
  const group = (name: string): boolean => {
    let answer = groups.get(name);
    if (answer === undefined) {
      answer = closed.has(name || UNSORTED) || (adult && soundsAdult(name));
      groups.set(name, answer);
    }
    return answer;
  };
  return maySee({ group, adult, grown: opt("kidsMode") });
}

/** Whether an item may be seen on this television now, whatever the screens still show. */
export const mayShow = (c: CatalogItem): boolean => idsOn(S.srcs).includes(sourceId(c)) && unlocked()(c);

let behind: { at: number; isOpen: (c: CatalogItem) => boolean } | undefined;

/** True for adult categories that the lock hides when it is closed. Whatever else it hides is open to who has opened it. */
export function isLocked(c: CatalogItem): boolean {
  if (!soundsAdult(c.group)) return false;
  const at = timesTold("index");
  if (behind?.at !== at) behind = { at, isOpen: unlocked(true) };
  return !behind.isOpen(c);
}

/** True for what a closed lock hides: it isn't to be named anywhere. */
export const hiddenByLock = (c: CatalogItem): boolean => lockHook.active() && !unlocked()(c);

/** Puts categories in the user's order; those without a place follow in the provider's. */
function orderGroups(groups: Category[]): Category[] {
  if (!S.ord.length) return groups;
  const place = new Map<string, number>();
  for (const [i, name] of S.ord.entries()) if (!place.has(name)) place.set(name, i);
  const at = (g: Category) => place.get(g.name) ?? S.ord.length;
  return groups.sort((a, b) => at(a) - at(b));
}

const lowMem = (): boolean => !!globalThis.android?.env().lowMem;

/** The channels to list, and the versions that stand behind them. */
function* bestLive(channels: CatalogItem[]): Generator<void, { list: CatalogItem[]; hidden: CatalogItem[] }> {
  const merge = opt("merge");
  if (merge === "off") {
    for (const c of channels) if (c._dups) c._dups = undefined;
    return { list: channels, hidden: [] };
  }
  const maxRank = qualityCap(opt("prefQuality"), lowMem());
  return yield* mergeLiveSteps(channels, merge !== "show", maxRank, opt("sdHide"));
}

function* bestVod(titles: CatalogItem[]): Generator<void, CatalogItem[]> {
  if (opt("mergeVod"))
    return yield* mergeVersionSteps(titles, {
      lang: opt("audioLang"),
      maxRank: qualityCap(opt("prefQuality")),
    });
  for (const c of titles) if (c._alts) c._alts = undefined;
  return titles;
}

/** Items between two stops. */
const STEP = 200;

/** What there is to list, before the user's categories: the part of the index that takes long. */
interface Sifted {
  full: CatalogItem[];
  byId: TvIndex["byId"];
  counts: Counts;
  /** Without those of hidden categories, which stand in for nothing. */
  items: ByType<CatalogItem[]>;
  /** Versions that stand behind channels. */
  hidden: CatalogItem[];
  /** All categories, in the provider's order, and the names of the hidden ones. */
  groups: ByType<Category[]>;
  closed: ByType<ReadonlySet<string>>;
}

function* sift(all: readonly CatalogItem[], sources: readonly Source[]): Generator<void, Sifted> {
  const on = new Set(idsOn(sources));
  const isOpen = unlocked();
  const keys = new Set(S.tvHidK);
  const closed = byType((type) => new Set(hiddenGroups(type)));
  const byId = new TextMap<CatalogItem>([], all.length);
  const counts: Counts = new Map();
  const full: CatalogItem[] = [];
  const items = byType((): CatalogItem[] => []);
  let n = 0;
  let channels = 0;
  for (const c of all) {
    if (++n % STEP === 0) yield;
    byId.set(c.id, c);
    countItem(counts, c);
    if (!on.has(sourceId(c))) continue;
    const type = typeOf(c);
    const isHeading = type === "live" && isSep(c);
    // Before anything is hidden or locked: that must not renumber the other channels.
    if (type === "live" && !isHeading) {
      channels++;
      c._n = Number(c.num) > 0 ? Number(c.num) : channels;
    }
    if (!isOpen(c)) continue;
    full.push(c);
    if (!isHeading) items[type].push(c);
    // It notes the key on the item, as `_k`.
    if (keys.size) keyOf(c, sources);
  }
  yield;
  if (keys.size) for (const type of TYPES) items[type] = items[type].filter((c) => !keys.has(c._k!));

  const groups = byType((): Category[] => []);
  let hidden: CatalogItem[] = [];
  for (const type of TYPES) {
    const named = new Map<string, Category>();
    const open: CatalogItem[] = [];
    for (const c of items[type]) {
      if (++n % STEP === 0) yield;
      const name = groupOf(c);
      let group = named.get(name);
      if (!group) named.set(name, (group = { name, items: [] }));
      (closed[type].has(name) ? group.items : open).push(c);
    }
    if (type === "live") ({ list: items.live, hidden } = yield* bestLive(open));
    else items[type] = yield* bestVod(open);
    for (const c of items[type]) {
      if (++n % STEP === 0) yield;
      named.get(groupOf(c))!.items.push(c);
    }
    groups[type] = [...named.values()].filter((g) => g.items.length);
  }
  return { full, byId, counts, items, hidden, groups, closed };
}

type Lists = Pick<
  TvIndex,
  ItemType | "all" | "full" | "byId" | "counts" | "byUrl" | "vis" | "front" | "named" | "groupsAll" | "groups"
>;

/** So many channels of one name are asked for what they have on. */
const NAMESAKES = 13;

function addName(named: TvIndex["named"], c: CatalogItem): void {
  const name = nameKey(c.name);
  const same = name && named.get(name);
  if (same) same.length < NAMESAKES && same.push(c);
  else if (name) named.set(name, [c]);
}

/** The lists as the user arranged them. All are new: who kept one sees that something changed. */
function* arrange({ full, byId, counts, items, hidden, groups, closed }: Sifted): Generator<void, Lists> {
  const vis = new TextMap<CatalogItem>([], full.length);
  const byUrl = new TextMap<CatalogItem>([], items.film.length);
  const front = new TextMap<CatalogItem>();
  const named: TvIndex["named"] = new Map();
  const shown = byType((type) => [...items[type]]);
  const groupsAll = byType((type) => orderGroups(groups[type].map((g) => ({ ...g, items: [...g.items] }))));
  const groupsShown = byType((type) =>
    closed[type].size ? groupsAll[type].filter((g) => !closed[type].has(g.name)) : groupsAll[type],
  );
  let n = 0;
  const behind = new Set(hidden);
  for (const c of hidden) {
    if (++n % STEP === 0) yield;
    vis.set(c.id, c);
    const first = c._dups?.find((v) => !behind.has(v));
    if (first) front.set(c.id, first);
  }
  for (const type of TYPES) {
    yield;
    for (const c of shown[type]) {
      if (++n % STEP === 0) yield;
      vis.set(c.id, c);
      if (type === "live") addName(named, c);
      for (const other of c._alts ?? []) {
        vis.set(other.id, other);
        front.set(other.id, c);
      }
      if (type !== "film") continue;
      if (c.url) byUrl.set(c.url, c);
      for (const { url } of c._alts ?? []) if (url) byUrl.set(url, c);
    }
  }
  yield;
  const all = [...shown.live, ...shown.film, ...shown.serie];
  return {
    ...shown,
    all,
    full: [...full],
    byId,
    counts,
    byUrl,
    vis,
    front,
    named,
    groupsAll,
    groups: groupsShown,
  };
}

/** An index, and all that it was made from. */
interface Made {
  of: readonly CatalogItem[];
  n: number;
  sieve: string;
  order: string;
  sifted: Sifted;
  lists: Lists;
}

/** Everything but the items that decides what is sifted out. */
const sieveOf = (sources: readonly Source[]): string =>
  JSON.stringify([
    idsOn(sources).sort(),
    [lockHook.pin(), lockHook.active(), S.lockAuto, S.lock, opt("tvAdult"), opt("kidsMode")],
    [S.tvHid, S.tvHidK],
    [opt("merge"), opt("mergeVod"), opt("sdHide"), opt("prefQuality"), opt("audioLang"), lowMem()],
  ]);
const orderNow = (): string => JSON.stringify(S.ord);

const isSifted = (made: Made | undefined, of: readonly CatalogItem[], sieve: string): made is Made =>
  made?.of === of && made.n === of.length && made.sieve === sieve;
const isNow = (
  made: Made | undefined,
  of: readonly CatalogItem[],
  sources: readonly Source[],
): made is Made => isSifted(made, of, sieveOf(sources)) && made.order === orderNow();

/** What `last` has sifted is only arranged anew, as far as it still holds. */
function* build(of: readonly CatalogItem[], sources: readonly Source[], last?: Made): Generator<void, Made> {
  const sieve = sieveOf(sources);
  const order = orderNow();
  const n = of.length;
  const sifted = isSifted(last, of, sieve) ? last.sifted : yield* sift(of, sources);
  return { of, n, sieve, order, sifted, lists: yield* arrange(sifted) };
}

let inPlace: Made | undefined;
/** The index of a catalogue that is about to be put in place. */
let ahead: Made | undefined;

/**
 * Indexes, in short turns, a catalogue that is about to become `S.ch`, with the `sources` that there will be then. What
 * the user changes meanwhile counts. Put in place right after, it costs `buildIndex` nothing. `anew`: what was sifted
 * before doesn't count.
 */
export async function indexAhead(
  of: readonly CatalogItem[],
  sources: () => readonly Source[] = () => S.srcs,
  anew = false,
): Promise<void> {
  let made = anew ? undefined : inPlace;
  do made = await inTurns(build(of, sources(), made));
  while (!isNow(made, of, sources()));
  ahead = made;
}

/** Brings `D` up to date at once. Only what no index holds yet takes long: other items, other sources, another lock. */
export function buildIndex(): void {
  inPlace = isNow(ahead, S.ch, S.srcs) ? ahead : finish(build(S.ch, S.srcs, inPlace));
  if (ahead?.of === S.ch) ahead = undefined;
  Object.assign(D, inPlace.lists);
  tell("index");
}

/** What makes the index old. */
export const INDEXED: readonly Change[] = ["catalogue", "profile"];
// First of all who hear it, because this module loads before them: they find what is new.
hear(INDEXED, buildIndex);

/** Says that the catalogue, the sources, or what is hidden or locked has changed. `D` holds it at once. */
export const reindex = (): void => tell("catalogue");

const numbers = new WeakMap<readonly CatalogItem[], Map<number, CatalogItem>>();

/** The channel with a number, as the user sees it. */
export function byNumber(n: number): CatalogItem | null {
  let by = numbers.get(D.live);
  if (!by) {
    by = new Map();
    for (const c of D.live) if (c._n && !by.has(c._n)) by.set(c._n, c);
    numbers.set(D.live, by);
  }
  return by.get(n) ?? null;
}

/** What stands in the lists for a channel: itself, or the one that it is a version of. */
export const listed = (c: CatalogItem): CatalogItem =>
  D.front.get(c.id) ?? (D.vis.has(c.id) ? c : (D.live.find((v) => v._dups?.includes(c)) ?? c));

/** What the user zaps through from a channel: its category, with it in its place, else `others`. */
export function zapFrom(c: CatalogItem, others: readonly CatalogItem[] = D.live): readonly CatalogItem[] {
  const one = listed(c);
  const items = D.groups.live.find((g) => g.name === groupOf(one))?.items;
  return (one === c ? items : items?.map((v) => (v === one ? c : v))) ?? others;
}

// What the user hides and moves

function arranged(): void {
  reindex();
  tell("hide");
}

let sifting: Promise<void> | undefined;

/** What is hidden decides which versions are listed: the catalogue is sifted anew, once for all that is hidden meanwhile. */
function hid(): Promise<void> {
  saveNow();
  sifting ??= indexAhead(S.ch).then(() => {
    sifting = undefined;
    arranged();
  });
  return sifting;
}

const changed = <T>(list: readonly T[], some: readonly T[], add: boolean): T[] => {
  const set = new Set(list);
  for (const x of some) add ? set.add(x) : set.delete(x);
  return [...set];
};

export const hiddenGroups = (type: ItemType): readonly string[] => S.tvHid?.[type] ?? [];

/** The lists follow soon; it settles when they have. */
export function setHidden(type: ItemType, names: readonly string[], hide: boolean): Promise<void> {
  S.tvHid = { ...S.tvHid, [type]: changed(hiddenGroups(type), names, hide) };
  return hid();
}

/** What names an item on every device of the account. */
export const itemKey = (c: CatalogItem): PortableKey => keyOf(c, S.srcs);

export function setHiddenItems(items: readonly CatalogItem[], hide: boolean): Promise<void> {
  S.tvHidK = changed(S.tvHidK ?? [], items.map(itemKey), hide);
  return hid();
}

export function hiddenItems(): CatalogItem[] {
  const keys = new Set(S.tvHidK);
  return keys.size ? D.full.filter((c) => keys.has(itemKey(c))) : [];
}

/**
 * Moves a category up (-1) or down (1) past the next one that is shown, or to an end. What is locked or switched off now
 * keeps its place. False when it stood there already.
 */
export function moveGroup(type: ItemType, name: string, d: -1 | 1 | "first" | "last"): boolean {
  const order = new Set(S.ord);
  for (const c of S.ch) if (typeOf(c) === type) order.add(groupOf(c));
  if (!order.has(name)) return false;
  const shown = D.groups[type].map((g) => g.name);
  const after = d === 1 || d === "last";
  const other = typeof d === "number" ? shown[shown.indexOf(name) + d] : [...order].at(after ? -1 : 0);
  if (!other || other === name) return false;
  S.ord = movedBeside(order, name, other, after);
  saveNow();
  arranged();
  return shown.at(after ? -1 : 0) !== name;
}
