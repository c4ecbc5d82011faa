import { tell } from "../../../js/changes";
import { hold } from "../../../js/lib/bag";
import {
  decodeShort,
  guideOffset,
  guideTime,
  isMisled,
  epgKey as keyOf,
  listAt,
  nameKey,
  searchGuide,
  shiftList,
  shiftP,
  shownTime,
} from "../../../js/lib/epg";
import { type Candidate, candidates } from "../../../js/lib/epgassoc";
import { isOver, nowNext, placeAt, tidy } from "../../../js/lib/epgtidy";
import { isLive } from "../../../js/lib/itemrules";
import { normName } from "../../../js/lib/names";
import { finish } from "../../../js/lib/steps";
import { DAY, MINUTE } from "../../../js/lib/units";
import { xtBase } from "../../../js/lib/xtream";
import { S, srcOf } from "../../../js/store";
import type { CatalogItem, ItemId } from "../../../js/types/catalog";
import type { ChannelProgramme, GuideMaps, GuideOffset, Programme } from "../../../js/types/guide";
import { D } from "../catalog";
import { get } from "../request";

/** Guide ids by the channels' names. */
const found = new Map<string, string>();
/** The provider's latest short guides, in exact time. */
const shorts = new Map<ItemId, { at: number; list: Programme[] }>();

/** Replaces the guide in memory. */
export function holdGuide({ E, N, I }: GuideMaps): void {
  Object.assign(D, { E, N, I });
  found.clear();
}

/** What lies between guide time and shown time. */
export const off = (): GuideOffset => guideOffset(S.o);

/** The present moment in guide time. */
const guideNow = (): number => guideTime(Date.now(), off());

export const epgKey = (c: CatalogItem): string =>
  keyOf(c, { E: D.E, N: D.N, links: S.epgMap, byName: true, found });

/** The guide's own list of a channel; nothing when it doesn't know it. */
export const guideList = (c: CatalogItem): Programme[] | undefined => listAt(D.E, epgKey(c));

/** The short guide is exact, and the offset corrects the guide's file only: moved back, it reads as guide time. */
const shortList = (c: CatalogItem): Programme[] => shiftList(shorts.get(c.id)?.list ?? [], off(), guideTime);

/** A check found its link to the guide wrong. One made by hand stands. */
const misled = (c: CatalogItem): boolean =>
  isMisled(S.o, c.id, Date.now()) && (!epgMapOf(c) || epgKey(c) !== epgMapOf(c));

/** The channel's programmes in guide time. Don't write to the list: it may be that of other channels too. */
export function rawEpg(c: CatalogItem): Programme[] {
  const short = shortList(c);
  if (misled(c)) {
    if (isOver(short, guideNow())) ensureShort(c, () => tell("epgsync"));
    if (short.length) return short;
  }
  const list = guideList(c);
  if (!list) return short;
  return isOver(short, guideNow()) || nowNext(list, guideNow()).now ? list : short;
}

/** What another channel of the same name has on. */
function nowFallback(c: CatalogItem, t: number): Programme | null {
  for (const v of D.named.get(nameKey(c.name)) ?? []) {
    const p = v.id !== c.id && nowNext(rawEpg(v), t).now;
    if (p) return p;
  }
  return null;
}

// What is on. All of these answer in shown time.

export function nowOf(c: CatalogItem): Programme | null {
  const t = guideNow();
  return shiftP(nowNext(rawEpg(c), t).now ?? (isLive(c) ? nowFallback(c, t) : null), off());
}

export const nextOf = (c: CatalogItem): Programme | null =>
  shiftP(nowNext(rawEpg(c), guideNow()).next, off());

const shown = (list: readonly Programme[]): Programme[] => list.map((p) => shiftP(p, off()));

/** Up to `n` programmes, from the current one on. */
export function epgOf(c: CatalogItem, n = 8): Programme[] {
  const list = rawEpg(c);
  const from = placeAt(list, guideNow());
  return shown(list.slice(from, from + n));
}

/** The programmes that have a part between two moments. */
export function epgRange(c: CatalogItem, from: number, to: number): Programme[] {
  const list = rawEpg(c);
  const [start, until] = [guideTime(from, off()), guideTime(to, off())];
  const first = placeAt(list, start);
  let end = first;
  while (end < list.length && list[end]!.s < until) end++;
  return shown(list.slice(first, end)).filter((p) => p.e > from);
}

/** What was on and can be seen again, the oldest first. */
export function pastOf(c: CatalogItem): Programme[] {
  if (!c.arch || !(c.cu || xtOf(c))) return [];
  const now = guideNow();
  const since = now - Math.min(5, c.ad || 3) * DAY;
  // The provider's short guide, which fills gaps elsewhere, has no past.
  const list = misled(c) ? rawEpg(c) : (guideList(c) ?? []);
  return shown(list.filter((p) => p.e <= now && p.s >= since));
}

/** When the channel's known programmes end; 0 without any. */
export function epgEndOf(c: CatalogItem): number {
  const list = rawEpg(c);
  return list.length ? shownTime(list[list.length - 1]!.e, off()) : 0;
}

/** Programmes of the next 7 days by their title, soonest first. */
export const epgSearch = (q: string, max = 40): ChannelProgramme[] =>
  finish(searchGuide(D.live, q, { listOf: rawEpg, now: guideNow(), off: off(), max }));

// Links made by hand

/** Guide channels that may be the one typed, with what they have on. */
export const epgCandidates = (q: string): Candidate[] => candidates(D.E, D.N, q, normName, guideNow());

/** The guide channel chosen for a channel; empty when none was. */
export const epgMapOf = (c: CatalogItem): string =>
  (S.epgMap && Object.hasOwn(S.epgMap, c.id) && S.epgMap[c.id]) || "";

// The provider's short guide, on demand

const FRESH = 15 * MINUTE;
const AT_ONCE = 3;
const SHORTS = 1000;
let asking = 0;

const xtOf = (c: CatalogItem) => {
  const src = srcOf(c);
  return src?.kind === "xt" ? src : undefined;
};

/** Whether the provider has a short guide of the channel at all. */
export const canAsk = (c: CatalogItem): boolean => isLive(c) && !!xtOf(c) && !!c.x;

async function askShort(c: CatalogItem, limit: number): Promise<Programme[]> {
  const address = `${xtBase(xtOf(c)!)}&action=get_short_epg&stream_id=${c.x}&limit=${limit}`;
  return decodeShort(await get(address, "j", 15_000), true);
}

/** What the provider says is on, in exact time. It fails when the provider does. */
export const shortOf = async (c: CatalogItem): Promise<Programme[]> =>
  (await askShort(c, 10)).filter((p) => p.t);

/** Asks the provider what is on when the guide can't tell. `then` runs when programmes have come. */
export function ensureShort(c: CatalogItem, then?: () => void): void {
  if (!canAsk(c) || asking >= AT_ONCE) return;
  const known = shorts.get(c.id);
  if (known && Date.now() - known.at < FRESH) return;
  if (!misled(c) && guideList(c) && nowNext(rawEpg(c), guideNow()).now) return;
  hold(shorts, c.id, { at: Date.now(), list: known?.list ?? [] }, SHORTS);
  asking++;
  askShort(c, 12)
    .then((programmes) => {
      const list = tidy(programmes);
      hold(shorts, c.id, { at: Date.now(), list }, SHORTS);
      if (list.length) then?.();
    })
    // The entry keeps the channel from asking again for a while.
    .catch(() => {})
    .finally(() => asking--);
}
