import type { CatalogItem, ItemId } from "../types/catalog";
import { DAY } from "./units";

const MARKED_FOR = 14 * DAY;

type Marks = Readonly<Record<ItemId, number>>;

/** Whether new episodes of a series were noticed in the last 14 days. */
export const isMarked = (marks: Marks, id: ItemId, now = Date.now()): boolean =>
  Object.hasOwn(marks, id) && now - marks[id]! < MARKED_FOR;

/** The series of which that is so, the latest first. */
export const newlyMarked = (marks: Marks, now = Date.now()): ItemId[] =>
  Object.entries(marks)
    .filter(([id]) => isMarked(marks, id, now))
    .sort((a, b) => b[1] - a[1])
    .map(([id]) => id);

export interface EpisodeCheck {
  /** Episodes at the last pass. */
  counts: Readonly<Record<ItemId, number>>;
  /** How many there are now. It asks the provider anew, and may fail. */
  count(series: CatalogItem): Promise<number>;
  /** The provider isn't asked for one series right after the other. */
  pause(): Promise<unknown>;
  /** `more` episodes came since the last pass. The first pass only counts. */
  found(series: CatalogItem, more: number): void;
}

/** Looks for new episodes of some series, one after the other. Gives the counts for the next pass. */
export async function checkEpisodes(
  series: readonly CatalogItem[],
  { counts, count, pause, found }: EpisodeCheck,
): Promise<Record<ItemId, number>> {
  const next = { ...counts };
  for (const c of series) {
    const before = next[c.id];
    // A provider that fails often answers with an empty series: the next good answer would be all new.
    const now = await count(c).catch(() => 0);
    if (now || !before) next[c.id] = now;
    if (before && now > before) found(c, now - before);
    await pause();
  }
  return next;
}
