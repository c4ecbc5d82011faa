import type { RowId } from "../../../js/lib/homeplan";
import {
  matchRecs,
  mergeRecs,
  type RecSource,
  type TitleSet,
  titleSet,
  versionKey,
} from "../../../js/lib/recmatch";
import { DAY } from "../../../js/lib/units";
import type { CatalogItem, ItemId } from "../../../js/types/catalog";
import type { ResumePoint } from "../../../js/types/playback";
import { knownRecs } from "./ask";
import { liked, likeOf } from "./likes";
import { among, type Offer, titles } from "./offer";

/** A film or series that the user watched, or put among his favourites. */
export interface WatchedEntry {
  it: CatalogItem;
  /** When; a favourite that wasn't watched counts as a month old. */
  at: number;
  p?: ResumePoint | null | undefined;
}

export interface HomeRecs {
  /** Up to two rows, each with the title that it is there for. */
  because: { it: CatalogItem; items: CatalogItem[] }[];
  forYou: CatalogItem[];
  /** What the user knows already, in any version. */
  known: Pick<TitleSet, "has">;
}

/** Titles that are asked for, rows that come of them, and the least that is a row. */
const BASES = 8;
const ROWS = 2;
const LEAST = 4;
const MOST_LIKED = 6;
/** So many of a row are in sight. */
const IN_SIGHT = 6;

/** Ten minutes, or two fifths of it: who left earlier didn't like it. */
const watched = ({ p }: WatchedEntry): boolean =>
  !p || !(p.t >= 0) || p.t >= 600 || (p.d > 0 && p.t >= 0.4 * p.d);

/** The titles that suggestions start from: those liked, then those watched last. */
function basesOf(list: readonly WatchedEntry[], { find }: Offer): WatchedEntry[] {
  const found = new Map<string, WatchedEntry>();
  const add = (entry: WatchedEntry) => {
    // The rows name their titles: one that may not be seen is no reason either.
    const it = find(entry.it.id);
    const key = it && versionKey(it);
    if (key && !found.has(key)) found.set(key, { ...entry, it });
  };
  for (const it of liked()) if (found.size < MOST_LIKED) add({ it, at: Date.now() });
  for (const entry of list) if (watched(entry) && likeOf(entry.it) >= 0) add(entry);
  return [...found.values()].slice(0, BASES);
}

/**
 * What to watch next, from what was watched: `list` has the latest first. Nothing of that list is suggested, nothing
 * disliked, and no title stands in both rows. What isn't known yet comes later, and the homes hear of it.
 */
export function homeRecs(list: readonly WatchedEntry[], offer: Offer): HomeRecs {
  const all = list.map(({ it }) => it);
  const known = titleSet(all);
  const because: HomeRecs["because"] = [];
  const bases = basesOf(list, offer).map((base) => ({ ...base, recs: knownRecs(base.it) }));
  const index = bases.some(({ recs }) => recs.length) && titles();
  if (!index) return { because, forYou: [], known };

  const options = among(offer, index, (c) => likeOf(c) >= 0);
  const [seen, inSight] = [titleSet(all), titleSet(all)];
  const sources: RecSource[] = [];
  for (const { it, at, recs } of bases) {
    const age = Math.max(0, (Date.now() - at) / DAY);
    sources.push({ recs, w: 1 / (1 + age / 14) });
    const items = because.length < ROWS ? matchRecs(recs, { ...options, seen }) : [];
    if (items.length < LEAST) continue;
    because.push({ it, items });
    for (const c of items) seen.add(c);
    for (const c of items.slice(0, IN_SIGHT)) inSight.add(c);
  }
  return { because, forYou: mergeRecs(sources, { ...options, seen: inSight }), known };
}

const SUGGESTED = new Set<RowId>(["because", "top10", "foryou", "newf", "news", "because2"]);
const FULL = 8;

/** Whether a row may go on showing what it shows: nobody misses better suggestions while he looks at these. */
export const stillGood = (row: RowId, cards: readonly { c: CatalogItem }[], { find }: Offer): boolean =>
  SUGGESTED.has(row) && cards.length >= FULL && cards.every(({ c }) => find(c.id) === c && likeOf(c) >= 0);

/**
 * A title to surprise the user with: the better it stands among the suggestions, the likelier. `others` help out when
 * these are few. None of `offered` comes again.
 */
export function surprise(
  { because, forYou, known }: HomeRecs,
  others: readonly CatalogItem[],
  offered: ReadonlySet<ItemId>,
  random = Math.random,
): CatalogItem | undefined {
  const pool = new Map<ItemId, { c: CatalogItem; w: number }>();
  const add = (items: readonly CatalogItem[], most: number, slope: number) => {
    for (const [i, c] of items.entries())
      if (!pool.has(c.id) && !offered.has(c.id) && !known.has(c) && likeOf(c) >= 0)
        pool.set(c.id, { c, w: most / (1 + i / slope) });
  };
  add(forYou, 3, 6);
  for (const { items } of because) add(items, 2, 6);
  if (pool.size < 6) add(others, 1, 10);
  const all = [...pool.values()];
  let left = random() * all.reduce((sum, { w }) => sum + w, 0);
  return (all.find(({ w }) => (left -= w) <= 0) ?? all.at(-1))?.c;
}

export const NO_SURPRISE = "Rien à proposer pour le moment : regardez quelques films ou séries";

/** The same, and noted among those offered. Once everything was, it begins again. */
export function nextSurprise(
  recs: HomeRecs,
  others: readonly CatalogItem[],
  offered: Set<ItemId>,
): CatalogItem | undefined {
  let c = surprise(recs, others, offered);
  if (!c && offered.size) {
    offered.clear();
    c = surprise(recs, others, offered);
  }
  if (c) offered.add(c.id);
  return c;
}
