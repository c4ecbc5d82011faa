import { tell } from "../../js/changes";
import {
  decodeShort,
  guideNames,
  guideOffset,
  guideTime,
  hasAny,
  isMisled,
  epgKey as keyOf,
  listAt,
  type SearchWays,
  searchGuide,
  shiftList,
  shiftP,
} from "../../js/lib/epg";
import { type Candidate, candidates, MOST } from "../../js/lib/epgassoc";
import { isOver, nowNext, tidy } from "../../js/lib/epgtidy";
import { isLive } from "../../js/lib/itemrules";
import { isSep, normName } from "../../js/lib/names";
import { hold } from "../../js/lib/objects";
import { MINUTE } from "../../js/lib/units";
import { xtBase } from "../../js/lib/xtream";
import { nextPicture } from "../../js/pacing";
import { boot, S, saveNow } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { GuideMaps, GuideOffset, Programme } from "../../js/types/guide";
import { catalogue } from "../catalogue";
import { ask, json, xid, xtOf } from "../sources";

/*
 * The guide in memory: which of its lists is a channel's, what is on, and what the provider itself says where the guide
 * can't tell. Lists are in guide time, single programmes in shown time.
 */

/** What the faces of the program do each in their own way. */
export interface Face {
  /** Whether channels without a known id are looked up by their name. */
  byName(): boolean;
  /** Channels that have the same on. The channel itself may be among them. */
  alike(c: CatalogItem): readonly CatalogItem[];
  /**
   * Every list looks further for its channels with nothing on: under their names, which are dear to compare, and at the
   * provider, whose answer tells what is on now. Otherwise only who shows one channel asks there, and the answer stands in
   * for the channel's list as long as that has a gap.
   */
  eager: boolean;
  /** Gives the user more than a breath, between two steps of heavy work. */
  rest?(): Promise<void>;
}

export const face = {} as Face;

/** Before anything is looked up. */
export const fillGuide = (its: Face): unknown => Object.assign(face, its);

/** The guide in memory. Only `holdGuide` replaces its parts. */
export const guide: GuideMaps = { E: {}, N: {}, I: {} };

/** Guide ids by the channels' names. */
const found = new Map<string, string>();
/** Those of channels that the guide has, as long as what they depend on is the same: thousands are asked at once. */
let known = { links: S.epgMap, byName: false, keys: new WeakMap<CatalogItem, string>() };
/** Programmes on now that came from elsewhere than the channel's own list. */
const borrowed = new Map<ItemId, { at: number; p: Programme | null }>();
/** The provider's latest short guides, in exact time. */
const shorts = new Map<ItemId, { at: number; list: Programme[] }>();

/** Replaces the guide in memory, and forgets what was worked out from the one before. */
export function holdGuide({ E, N, I }: GuideMaps): void {
  Object.assign(guide, { E, N, I });
  found.clear();
  known.keys = new WeakMap();
  borrowed.clear();
}

export const forgetShorts = (): void => shorts.clear();

/** Programmes on now are looked up anew, for one channel or for all. */
export const forgetNow = (id?: ItemId): unknown =>
  id === undefined ? borrowed.clear() : borrowed.delete(id);

/** What lies between guide time and shown time. */
export const eo = (): GuideOffset => guideOffset(S.o);

/** The present moment in guide time. */
export const guideNow = (): number => guideTime(Date.now(), eo());

// The list of a channel

export function epgKey(c: CatalogItem): string {
  const { E, N } = guide;
  const links = S.epgMap;
  const byName = face.byName();
  if (known.links !== links || known.byName !== byName) known = { links, byName, keys: new WeakMap() };
  const last = known.keys.get(c);
  if (last !== undefined) return last;
  const key = keyOf(c, { E, N, links, byName, found });
  if (Object.hasOwn(E, key)) known.keys.set(c, key);
  return key;
}

/** The guide's own list of a channel; nothing when it doesn't know it. */
export const guideList = (c: CatalogItem): Programme[] | undefined => listAt(guide.E, epgKey(c));

/** Every list that a channel may have. */
function* guideLists(): Generator<readonly Programme[]> {
  for (const key of Object.keys(guide.E)) yield listAt(guide.E, key) ?? [];
  for (const { list } of shorts.values()) yield list;
}

/** The short guide is exact, and the offset corrects the guide's file only: moved back, it reads as guide time. */
const shortList = (c: CatalogItem): Programme[] => shiftList(shorts.get(c.id)?.list ?? [], eo(), guideTime);

/** A check found its link to the guide wrong. One made by hand stands. */
export const misled = (c: CatalogItem): boolean =>
  isMisled(S.o, c.id, Date.now()) && (!epgMapOf(c) || epgKey(c) !== epgMapOf(c));

const onAt = (list: readonly Programme[] | undefined, t: number): Programme | null =>
  list ? nowNext(list, t).now : null;

/** The channel's programmes in guide time. Don't write to the list: it may be that of other channels too. */
export function rawEpg(c: CatalogItem): Programme[] {
  const short = shortList(c);
  if (misled(c)) {
    if (isOver(short, guideNow())) ensureShort(c);
    if (short.length) return short;
  }
  const list = guideList(c);
  if (!list) return short;
  return face.eager || isOver(short, guideNow()) || onAt(list, guideNow()) ? list : short;
}

/** Programmes of the next 7 days by their title, soonest first, in shown time. Nothing under 3 letters. */
export const findProgrammes = (
  channels: Iterable<CatalogItem>,
  text: string,
  how: Pick<SearchWays, "shown" | "max" | "enough" | "once">,
): ReturnType<typeof searchGuide> =>
  searchGuide(channels, text, { ...how, listOf: rawEpg, lists: guideLists(), now: guideNow(), off: eo() });

/** Whether that list holds anything. Thousands of channels are asked, and the lists of a few are read. */
export const hasEpg = (c: CatalogItem): boolean =>
  hasAny(guide.E, epgKey(c)) || (shorts.has(c.id) && rawEpg(c).length > 0);

// What is on, in shown time

/** What another list says is on: that of a channel alike, of the channel's name, or the provider's own. */
function nowFallback(c: CatalogItem, t: number): Programme | null {
  for (const v of face.alike(c)) {
    const p = v.id !== c.id && onAt(rawEpg(v), t);
    if (p) return p;
  }
  // Where the provider was asked, its answer already is the channel's list.
  if (!face.eager) return null;
  for (const n of guideNames(c.name)) {
    const p = Object.hasOwn(guide.N, n) && onAt(listAt(guide.E, guide.N[n]!), t);
    if (p) return p;
  }
  const short = shortList(c);
  if (isOver(short, t)) ensureShort(c);
  return onAt(short, t);
}

export function nowOf(c: CatalogItem): Programme | null {
  const t = guideNow();
  const own = onAt(rawEpg(c), t);
  if (own || !isLive(c) || isSep(c)) return shiftP(own, eo());
  let known = borrowed.get(c.id);
  if (!known || (known.p && known.p.e <= t) || Math.abs(Date.now() - known.at) > MINUTE) {
    known = { at: Date.now(), p: nowFallback(c, t) };
    borrowed.set(c.id, known);
  }
  return shiftP(known.p, eo());
}

export const nextOf = (c: CatalogItem): Programme | null => shiftP(nowNext(rawEpg(c), guideNow()).next, eo());

// Links made by hand

/** Guide channels that may be the one typed, with what they have on. The closed lock names none of those that it hides. */
export function epgCandidates(text: string): Candidate[] {
  const closed = catalogue.lock.closed();
  const all = candidates(guide.E, guide.N, text, normName, guideNow(), closed ? Infinity : MOST);
  if (!closed) return all;
  const keys = new Set(all.map(({ key }) => key));
  const [open, shut] = [new Set<string>(), new Set<string>()];
  for (const c of S.ch) {
    const own = isLive(c) ? [epgKey(c)] : [];
    // One that is tied to another name still has its own.
    if (epgMapOf(c)) own.push(keyOf(c, { ...guide, byName: face.byName(), found }));
    for (const key of own) if (keys.has(key)) (catalogue.lock.hides(c) ? shut : open).add(key);
  }
  // Whose the others are, only the whole list can tell.
  return all.filter(({ key }) => open.has(key) || !(boot.partial || shut.has(key))).slice(0, MOST);
}

/** The guide channel chosen for a channel; empty when none was. */
export const epgMapOf = (c: CatalogItem): string =>
  (S.epgMap && Object.hasOwn(S.epgMap, c.id) && S.epgMap[c.id]) || "";

/**
 * Ties a channel to a channel of the guide, or with an empty key no longer. True when the guide must be loaded again:
 * it knows that channel by name only, because nobody wanted its programmes.
 */
export function tieToGuide(c: CatalogItem, key: string): boolean {
  // A new object: what was worked out from the old one is stale.
  const { [c.id]: _, ...others } = S.epgMap ?? {};
  S.epgMap = key ? { ...others, [c.id]: key } : others;
  forgetNow(c.id);
  saveNow();
  tell("guide");
  return !!key && !hasAny(guide.E, key);
}

// The provider's short guide, on demand

const FRESH = 15 * MINUTE;
const AT_ONCE = 3;
const SHORTS = 1000;
let asking = 0;
const waiting = new Map<ItemId, ReturnType<typeof setTimeout>>();

/** Whether the provider has a short guide of the channel at all. */
export const canAsk = (c: CatalogItem): boolean => isLive(c) && !!xtOf(c) && !!xid(c);

/** What the provider says is on, in exact time. It fails when the provider does. */
export async function shortOf(c: CatalogItem): Promise<Programme[]> {
  const address = `${xtBase(xtOf(c)!)}&action=get_short_epg&stream_id=${xid(c)}&limit=12`;
  return decodeShort(await ask(address, json, { ms: 15_000, tries: 2 })).filter((p) => p.t);
}

/** Asks the provider what is on when the guide can't tell. `then` runs when programmes have come. */
export function ensureShort(c: CatalogItem, then?: () => void): void {
  const known = shorts.get(c.id);
  if (!canAsk(c) || (known && Math.abs(Date.now() - known.at) < FRESH)) return;
  clearTimeout(waiting.get(c.id));
  waiting.delete(c.id);
  if (performance.now() - (globalThis.__scrollAt ?? Number.NEGATIVE_INFINITY) < 350) {
    waiting.set(c.id, setTimeout(ensureShort, 450, c, then));
    return;
  }
  if (asking >= AT_ONCE || (!misled(c) && guideList(c) && onAt(rawEpg(c), guideNow()))) return;
  hold(shorts, c.id, { at: Date.now(), list: known?.list ?? [] }, SHORTS);
  asking++;
  // A list that is being drawn asks of its channels: it comes first.
  nextPicture()
    .then(() => shortOf(c))
    .then((programmes) => {
      const list = tidy(programmes);
      hold(shorts, c.id, { at: Date.now(), list }, SHORTS);
      if (!list.length) return;
      forgetNow(c.id);
      tell("epgsync");
      then?.();
    })
    // The entry keeps the channel from asking again for a while.
    .catch(() => {})
    .finally(() => asking--);
}
