import { records } from "../../common/sources/hidden";
import { tell, timesTold } from "../changes";
import {
  channelKeyOf,
  isHd,
  isSd,
  qualityCap,
  type Standing,
  standing,
  versionGroups,
  versionOrder,
} from "../lib/dupes";
import { isAdultName, isRadioGroup, isSep, vodKeyOf } from "../lib/names";
import { maySee } from "../lib/sight";
import { sourceId } from "../lib/sources";
import { portableKey } from "../lib/synckeys";
import { type Trace, traceOf } from "../lib/trace";
import { DAY } from "../lib/units";
import { inTurns, nextTurn } from "../pacing";
import { opt, S, type State, saveCh, srcOf } from "../store";
import type { CatalogIndex, CatalogItem, ItemId, ItemType } from "../types/catalog";
import { later } from "./ctx";
import { renaming } from "./renames";
import { isLive, st } from "./state";

// The index

/** So many keys worked out anew are worth storing: the next start then finds them on the items. */
const KEYS_WORTH_SAVING = 500;
/** Items between two looks at the clock, and the time, ms, after which others have their turn. */
const STEP = 100;
const SLICE = 8;

/** What an index was made from. */
interface Made {
  items: readonly CatalogItem[];
  names: State["grenK"];
  settings: string;
}
let index: CatalogIndex | undefined;
let madeFrom: Made | undefined;
/** The index of a catalogue that is not in place yet. */
let ahead: { from: Made; finish(): CatalogIndex } | undefined;

/** Everything but the items and the names of their categories that an index depends on. */
const settings = (): string =>
  JSON.stringify([
    st.chRev,
    opt("merge"),
    opt("mergeVod"),
    opt("prefQuality"),
    opt("audioLang"),
    S.lockAuto,
    S.lock,
    S.srcs.map((s) => s.on !== false && s.id),
  ]);

const madeOf = (items: readonly CatalogItem[]): Made => ({ items, names: S.grenK, settings: settings() });
const same = (a: Made | undefined, b: Made): boolean =>
  a?.items === b.items && a.names === b.names && a.settings === b.settings;

/** A build that can be done in parts, and finished at once when someone needs it. */
function job(items: readonly CatalogItem[]): { done(): boolean; step(): void; finish(): CatalogIndex } {
  const work = build(items);
  let last = work.next();
  const step = () => {
    last = work.next();
  };
  return {
    done: () => !!last.done,
    step,
    finish() {
      while (!last.done) step();
      return last.value;
    },
  };
}

/** The index of the catalogue. It is made again when what it was made from has changed. */
export function ensureIdx(): CatalogIndex {
  const rev = timesTold("catalogue");
  if (index?.rev === rev) return index;
  const from = madeOf(S.ch);
  if (!index || !same(madeFrom, from)) {
    // They hold the old one.
    forKids = asked = undefined;
    index = (ahead && same(ahead.from, from) ? ahead : job(S.ch)).finish();
    if (ahead?.from.items === S.ch) ahead = undefined;
    madeFrom = from;
  }
  index.rev = rev;
  return index;
}

/**
 * Indexes a catalogue that is about to become `S.ch`, in short slices. Put in place right after, the very same array
 * costs its first reader nothing. Nothing comes back when another one took its place meanwhile.
 */
export async function indexAhead(items: CatalogItem[]): Promise<CatalogIndex | undefined> {
  let names: State["grenK"];
  do {
    names = S.grenK;
    await inTurns(renaming(items));
  } while (names !== S.grenK);
  const work = job(items);
  const mine = { from: madeOf(items), finish: work.finish };
  ahead = mine;
  while (!work.done()) {
    if (ahead !== mine) return;
    const until = performance.now() + SLICE;
    while (!work.done() && performance.now() < until) work.step();
    await nextTurn();
  }
  return work.finish();
}

function* build(items: readonly CatalogItem[]): Generator<void, CatalogIndex> {
  const i: CatalogIndex = {
    rev: -1,
    off: new Set(S.srcs.filter((s) => s.on === false).map((s) => s.id)),
    live: [],
    radio: [],
    film: [],
    serie: [],
    radioN: 0,
    dup: new Map(),
    dupOf: new Map(),
    vdupOf: new Map(),
    sd: new Set(),
    numMap: new Map(),
    byNum: new Map(),
    lockSet: new Set(S.lock),
    types: new Map(),
  };
  const hasHidden = S.hidK.length > 0;
  const vod = opt("mergeVod");
  let newKeys = 0;
  const keyed = (c: CatalogItem, keyOf: (c: CatalogItem) => string): string => {
    const before = c._dkn;
    const key = keyOf(c);
    if (c._dkn !== before) newKeys++;
    return key;
  };

  const radios = new Map<string, boolean>();
  let group: string | undefined;
  let radio = false;
  let types = new Set<ItemType>();
  let n = 0;
  for (const c of items) {
    if (++n % STEP === 0) yield;
    if (c.group !== group) {
      group = c.group;
      let known = i.types.get(group);
      if (!known) {
        i.types.set(group, (known = new Set()));
        radios.set(group, isRadioGroup(group));
        if (S.lockAuto && isAdultName(group)) i.lockSet.add(group);
      }
      types = known;
      radio = radios.get(group)!;
    }
    // A new name doesn't open a category that the provider calls adult.
    if (c._og && S.lockAuto && isAdultName(c._og)) i.lockSet.add(c.group);
    const type = c.type || "live";
    types.add(type);
    if (i.off.size && i.off.has(sourceId(c))) continue;
    if (hasHidden) itemKey(c);
    if (type !== "live") {
      if (vod) keyed(c, vodKeyOf);
      i[type]?.push(c);
      continue;
    }
    i.live.push(c);
    if (c._r !== radio) c._r = radio;
    if (radio) i.radio.push(c);
    const key = keyed(c, channelKeyOf);
    if (!key) continue;
    const same = i.dup.get(key);
    if (same) same.push(c);
    else i.dup.set(key, [c]);
  }
  i.radioN = i.radio.length;
  if (newKeys > KEYS_WORTH_SAVING) saveCh(undefined, 8000);

  yield* findVersions(i);
  yield* number(i);
  return i;
}

/** Finds what is the same channel or title, the version to propose first, and the SD ones that exist in better. */
function* findVersions(i: CatalogIndex): Generator<void> {
  const maxRank = qualityCap(opt("prefQuality"));
  const best = versionOrder(maxRank);
  let n = 0;
  for (const versions of i.dup.values()) {
    if (versions.length < 2) continue;
    if (++n % STEP === 0) yield;
    versions.sort(best);
    const hd = versions.some(isHd);
    for (const c of versions) {
      i.dupOf.set(c, versions);
      if (hd && isSd(c)) i.sd.add(c);
    }
  }
  if (opt("mergeVod")) {
    const titles = [...i.film, ...i.serie];
    yield;
    for (const versions of yield* versionGroups(titles, { lang: opt("audioLang"), maxRank })) {
      if (++n % STEP === 0) yield;
      for (const c of versions) i.vdupOf.set(c, versions);
    }
  }
}

/** Gives the channels their numbers: the provider's when most have one, else their places. The first come keeps it. */
function* number(i: CatalogIndex): Generator<void> {
  const one = opt("merge") === "hide";
  const channels = i.live.filter((c) => !c._r && !isSep(c) && (!one || (i.dupOf.get(c)?.[0] ?? c) === c));
  yield;
  const given = channels.filter((c) => Number(c.num) > 0).length * 2 >= channels.length;
  for (const [at, c] of channels.entries()) {
    if (at % STEP === 0) yield;
    const no = given ? Number(c.num) || 0 : at + 1;
    if (no <= 0 || i.byNum.has(no)) continue;
    i.byNum.set(no, c);
    i.numMap.set(c.id, no);
  }
}

let counted = { rev: -1, n: { live: 0, film: 0, serie: 0 } };

/** How many items of each kind there are, hidden ones too. */
export function counts(): Record<ItemType, number> {
  const rev = timesTold("catalogue");
  if (counted.rev !== rev) {
    counted = { rev, n: { live: 0, film: 0, serie: 0 } };
    for (const c of S.ch) counted.n[c.type ?? "live"]++;
  }
  return counted.n;
}

export function numOf(c: CatalogItem): number {
  const { numMap, dupOf } = ensureIdx();
  const own = numMap.get(c.id);
  if (own || opt("merge") !== "hide" || !isLive(c)) return own ?? 0;
  // What stands in the lists for a channel has its number.
  const [first] = dupOf.get(c) ?? [];
  return (first && !lesser()(c) && numMap.get(first.id)) || 0;
}

export function isRadio(c: CatalogItem): boolean {
  ensureIdx();
  return isLive(c) && !!c._r;
}

/** The versions of an item, the proposed one first. Empty when it is the only one. */
export function versions(c: CatalogItem): readonly CatalogItem[] {
  const i = ensureIdx();
  return (isLive(c) ? i.dupOf : i.vdupOf).get(c) ?? [];
}

export function isNew(c: CatalogItem): boolean {
  return !!c.added && Date.now() - c.added < opt("newDays") * DAY && opt("newBadge");
}

// What is shown

/** What names an item on every device; worked out once. */
export const itemKey = (c: CatalogItem): string => (c._k ??= portableKey(c, srcOf(c)));

let hidden: { of?: string[]; keys: ReadonlySet<string> } = { keys: new Set() };

/** The keys of the items hidden one by one. */
export function hiddenKeys(): ReadonlySet<string> {
  if (hidden.of !== S.hidK) hidden = { of: S.hidK, keys: new Set(S.hidK) };
  return hidden.keys;
}

let away: { of?: string[]; types: Map<string, ReadonlySet<string>> } = { types: new Map() };

/** Names of the hidden categories of a type. */
export function hiddenGroups(type: string): ReadonlySet<string> {
  if (away.of !== S.hg) away = { of: S.hg, types: new Map() };
  let names = away.types.get(type);
  if (!names) {
    const from = `${type}|`;
    names = new Set(S.hg.filter((k) => k.startsWith(from)).map((k) => k.slice(from.length)));
    away.types.set(type, names);
  }
  return names;
}

const hiddenByType = (): Record<ItemType, ReadonlySet<string>> => ({
  live: hiddenGroups("live"),
  film: hiddenGroups("film"),
  serie: hiddenGroups("serie"),
});

type Test = (c: CatalogItem) => boolean;

let asked: { isOf: Trace; test: Test } | undefined;

/**
 * Tells which items give way to another version, as things are now. A version stands in for others only where it is
 * shown itself: not from a hidden or locked category, nor when it was set aside.
 */
export function lesser(): Test {
  const index = ensureIdx();
  const locks = later.lockActive();
  const of = [index, index.rev, S.hidK, S.hg, S.prof, later.kids(), locks];
  if (asked?.isOf(...of)) return asked.test;

  const { sd, dupOf, vdupOf } = index;
  const one = opt("merge") === "hide";
  const poor = opt("sdHide");
  const keys = hiddenKeys();
  const hidden = hiddenByType();
  const isShut: Test = (c) => locks && hiddenByLock(c);
  const isKept: Test = (c) => !setAside(c.id) && !hidden[c.type || "live"].has(c.group);
  const isHidden: Test = (c) => keys.size > 0 && keys.has(itemKey(c));
  /** Behind the lock, things are as they will be once it is open. */
  const behind = new Map<readonly CatalogItem[], Standing>();
  const known = new Map<readonly CatalogItem[], Standing>();
  function stands(all: readonly CatalogItem[], shut: boolean): Standing {
    const made = (shut ? behind : known).get(all);
    if (made) return made;
    const open: Test = (v) => !setAside(v.id) && (shut || !isShut(v));
    const listed: Test = (v) => isKept(v) && open(v);
    const now = standing(all, poor && isLive(all[0]!), [listed, open], isHidden);
    (shut ? behind : known).set(all, now);
    return now;
  }
  const test: Test = (c) => {
    const live = isLive(c);
    const all = (live ? dupOf : vdupOf).get(c);
    if (!all || (live && !one && !sd.has(c))) return false;
    const shut = isShut(c);
    if (live && !one) return stands(all, shut).noSd;
    // Mostly nothing is said against the best one.
    const best = all[0]!;
    const isFirst = isKept(best) && !isHidden(best) && !(poor && sd.has(best)) && (shut || !isShut(best));
    return (isFirst ? best : stands(all, shut).first) !== c;
  };
  asked = { isOf: traceOf(...of), test };
  return test;
}

/** The same for what is listed: while the user edits, every version shows. */
export const hiddenDups = (): Test => (st.edit ? () => false : lesser());

/**
 * Other versions of a channel or a film used to stay away behind a hidden one, and would come back. With an account,
 * its televisions show them already.
 */
export function hideVersions(): void {
  for (const d of records()) {
    if (!d.hidK?.length || d.hidAt) continue;
    const keys = new Set(d.hidK);
    const alone = opt("merge") !== "hide";
    for (const c of S.ch)
      if (keys.has(itemKey(c)) && !(alone && isLive(c)) && versions(c)[0] === c)
        for (const v of versions(c)) keys.add(itemKey(v));
    d.hidK = [...keys];
  }
  tell("hide");
}

/** Whether a child may see an item by itself, also one that the catalogue doesn't hold. */
export const childSees = (): Test =>
  maySee({
    group: (name) => ensureIdx().lockSet.has(name),
    adult: S.lockAuto,
    grown: opt("kidsMode"),
  });

let forKids: { of: CatalogIndex; only: boolean; groups: Set<string>; sees: Test } | undefined;

/** The same for the whole catalogue, worked out once, with the categories of which a child sees something. */
function childView(): NonNullable<typeof forKids> {
  const of = ensureIdx();
  const only = opt("kidsMode");
  if (forKids?.of === of && forKids.only === only) return forKids;
  const groups = new Set<string>();
  // Few items are made for children, and few for adults.
  const few = new Set<CatalogItem>();
  const sees = childSees();
  for (const c of S.ch) {
    const open = sees(c);
    if (open) groups.add(c.group);
    if (open === only) few.add(c);
  }
  forKids = { of, only, groups, sees: (c) => few.has(c) === only };
  return forKids;
}

/** True for a category behind the PIN. What isn't a category, such as all of them together, never is. */
export function lockedGroup(group: string): boolean {
  const { lockSet, types } = ensureIdx();
  if (!types.has(group)) return lockSet.has(group) || (S.lockAuto && isAdultName(group));
  return lockSet.has(group) || (later.kids() && !childView().groups.has(group));
}

export function hiddenByLock(c: CatalogItem): boolean {
  if (!later.lockActive()) return false;
  return later.kids() ? !childView().sees(c) : ensureIdx().lockSet.has(c.group);
}

const setAside = (id: ItemId): boolean => !!S.bad && Object.hasOwn(S.bad, id);

/**
 * `visible` for thousands of items at once, as things are now. What the user marked himself is shown in the version that
 * he marked.
 */
export function visibles(marked = false): Test {
  const { off } = ensureIdx();
  const keys = hiddenKeys();
  const locks = later.lockActive();
  const isDup = marked ? () => false : hiddenDups();
  return (c) =>
    !(off.size && off.has(sourceId(c))) &&
    !(locks && hiddenByLock(c)) &&
    !isDup(c) &&
    !setAside(c.id) &&
    !(keys.size && keys.has(itemKey(c)));
}

/** The same for lists that nobody searched or put together: what hidden categories hold is not in them. */
export function listed(): Test {
  const isVisible = visibles();
  const hidden = hiddenByType();
  return (c) => !hidden[c.type || "live"].has(c.group) && isVisible(c);
}

/** True when an item is shown anywhere: in the lists, at home, in the search and the guide. */
export const visible: Test = (c) => visibles()(c);

/** An item, or the version that is shown in its place. Nothing when it is gone, hidden or locked. */
export function shownAs(id: ItemId): CatalogItem | undefined {
  const c = st.byId.get(id);
  if (!c || visible(c)) return c;
  const { dupOf, vdupOf } = ensureIdx();
  return (dupOf.get(c) ?? vdupOf.get(c))?.find(visible);
}

/** The same for what the user marked himself: the version that he marked, where that may be shown. */
export function markedAs(id: ItemId): CatalogItem | undefined {
  const c = st.byId.get(id);
  return c && visibles(true)(c) ? c : shownAs(id);
}
