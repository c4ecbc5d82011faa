import { tell } from "../changes";
import { hold } from "../lib/bag";
import {
  decodeShort,
  guideNames,
  guideOffset,
  guideTime,
  hasAny,
  isMisled,
  epgKey as keyOf,
  listAt,
  shiftList,
  shiftP,
} from "../lib/epg";
import { isOver, nowNext, placeAt, tidy } from "../lib/epgtidy";
import { isSep } from "../lib/names";
import { asIs } from "../lib/translate";
import { MINUTE } from "../lib/units";
import { xtBase } from "../lib/xtream";
import { nextPicture } from "../slices";
import { opt, S } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { GuideMaps, GuideOffset, Programme } from "../types/guide";
import { timeFr } from "../util";
import { apiGet, xid, xtOf } from "./accounts";
import { ensureIdx, listed, versions } from "./catalog";
import { catLabel } from "./categories";
import { isLive } from "./state";

let maps: GuideMaps = { E: {}, N: {}, I: {} };
/** Guide ids by the channels' names. */
const found = new Map<string, string>();
/** Programmes on now that came from elsewhere than the channel's own list. */
const borrowed = new Map<ItemId, { at: number; p: Programme | null }>();
/** The provider's latest short guides, in exact time. */
const shorts = new Map<ItemId, { at: number; list: Programme[] }>();

/** The guide in memory. */
export const guideMaps = (): GuideMaps => maps;

/** Replaces the guide in memory, and forgets what was worked out from the one before. */
export function holdGuide(next: GuideMaps): void {
  maps = next;
  found.clear();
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

export const epgKey = (c: CatalogItem): string =>
  keyOf(c, { E: maps.E, N: maps.N, links: S.epgMap, byName: opt("epgMatch"), found });

/** The short guide is exact, and the offset corrects the guide's file only: moved back, it reads as guide time. */
const shortList = (c: CatalogItem): Programme[] => shiftList(shorts.get(c.id)?.list ?? [], eo(), guideTime);

/** A check found its link to the guide wrong. One made by hand stands. */
function isWrong(c: CatalogItem): boolean {
  if (!isMisled(S.o, c.id, Date.now())) return false;
  const chosen = S.epgMap && Object.hasOwn(S.epgMap, c.id) ? S.epgMap[c.id] : "";
  return !chosen || epgKey(c) !== chosen;
}

/** The channel's programmes in guide time. All versions of a channel may share one list: don't write to it. */
export function rawEpg(c: CatalogItem): Programme[] {
  const short = shortList(c);
  if (isWrong(c)) {
    if (isOver(short, guideNow())) ensureShort(c, true);
    if (short.length) return short;
  }
  return listAt(maps.E, epgKey(c)) ?? short;
}

/** Whether that list holds anything. Thousands of channels are asked, and the lists of a few are read. */
export const hasEpg = (c: CatalogItem): boolean =>
  hasAny(maps.E, epgKey(c)) || (shorts.has(c.id) && rawEpg(c).length > 0);

const onAt = (list: readonly Programme[] | undefined, t: number): Programme | null =>
  list ? nowNext(list, t).now : null;

/** What another list says is on: that of another version of the channel, of its name, or the provider's own. */
function nowFallback(c: CatalogItem, t: number): Programme | null {
  for (const v of versions(c)) {
    const p = v !== c && onAt(rawEpg(v), t);
    if (p) return p;
  }
  for (const n of guideNames(c.name)) {
    const p = Object.hasOwn(maps.N, n) && onAt(listAt(maps.E, maps.N[n]!), t);
    if (p) return p;
  }
  const short = shortList(c);
  if (isOver(short, t)) ensureShort(c, true);
  return onAt(short, t);
}

/** The channel's programmes, shown times. */
export const epgOf = (c: CatalogItem): Programme[] => shiftList(rawEpg(c), eo());

export function nowOf(c: CatalogItem): Programme | null {
  const t = guideNow();
  const own = onAt(rawEpg(c), t);
  if (own || !isLive(c) || isSep(c)) return shiftP(own, eo());
  let known = borrowed.get(c.id);
  if (!known || Date.now() - known.at > MINUTE) {
    known = { at: Date.now(), p: nowFallback(c, t) };
    borrowed.set(c.id, known);
  }
  return known.p && known.p.e > t ? shiftP(known.p, eo()) : null;
}

export const nextOf = (c: CatalogItem): Programme | null => shiftP(nowNext(rawEpg(c), guideNow()).next, eo());

/** The first programme that starts after now: what to announce when nothing is on. */
export function nextUp(c: CatalogItem): Programme | null {
  const t = guideNow();
  const list = rawEpg(c);
  let i = placeAt(list, t);
  while (i < list.length && list[i]!.s <= t) i++;
  return shiftP(list[i] ?? null, eo());
}

/** The line under a channel's name. */
export function subOf(c: CatalogItem, now: Programme | null): string {
  if (now) return now.t;
  const next = isLive(c) ? nextUp(c) : null;
  return next ? `À suivre ${timeFr(next.s)} · ${asIs(next.t)}` : asIs(catLabel(c.group));
}

// The provider's short guide, on demand

const FRESH = 15 * MINUTE;
const AT_ONCE = 3;
const SHORTS = 1000;
let asking = 0;
const waiting = new Map<ItemId, ReturnType<typeof setTimeout>>();

/** The provider's short guide of a channel, in exact time. It fails when the provider does. */
export async function askShort(c: CatalogItem): Promise<Programme[]> {
  const address = `${xtBase(xtOf(c)!)}&action=get_short_epg&stream_id=${xid(c)}&limit=10`;
  return decodeShort(await apiGet(address, "j"));
}

/** Whether the provider has a short guide of the channel at all. */
export const canAsk = (c: CatalogItem): boolean => isLive(c) && !!xtOf(c) && !!xid(c);

function needsShort(c: CatalogItem, gap: boolean): boolean {
  if (gap || isWrong(c)) return true;
  return opt("epgShort") && !Object.hasOwn(maps.E, epgKey(c));
}

/** Asks the provider's short guide when the channel needs it. `gap`: the guide has nothing on now. */
export function ensureShort(c: CatalogItem, gap = false): void {
  if (performance.now() - (globalThis.__scrollAt ?? Number.NEGATIVE_INFINITY) < 350) {
    clearTimeout(waiting.get(c.id));
    waiting.set(c.id, setTimeout(ensureShort, 450, c, gap));
    return;
  }
  waiting.delete(c.id);
  if (!isLive(c) || !needsShort(c, gap) || !canAsk(c)) return;
  const known = shorts.get(c.id);
  if (asking >= AT_ONCE || (known && Date.now() - known.at < FRESH)) return;
  hold(shorts, c.id, { at: Date.now(), list: known?.list ?? [] }, SHORTS);
  asking++;
  // A list that is being drawn asks of its channels: it comes first.
  nextPicture()
    .then(() => askShort(c))
    .then((programmes) => {
      const list = tidy(programmes);
      hold(shorts, c.id, { at: Date.now(), list }, SHORTS);
      if (!list.length) return;
      forgetNow(c.id);
      tell("epgsync");
    })
    // The entry keeps the channel from asking again for a while.
    .catch(() => {})
    .finally(() => asking--);
}

/** The channels that a guide is for, as far as the lists hold them. */
export function guideChannels(): CatalogItem[] {
  const isShown = listed();
  return ensureIdx().live.filter((c) => !c._r && !isSep(c) && isShown(c));
}

/** How many of them have programmes. */
export const epgCount = (): number => guideChannels().filter(hasEpg).length;
