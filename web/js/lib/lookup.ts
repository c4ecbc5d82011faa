import type { CatalogItem, ItemType } from "../types/catalog";
import { makeMatcher, type Title } from "./names";

export interface LookupWays {
  /** The most results of each type. */
  max: Readonly<Record<ItemType, number>>;
  /** Fewer results than this, and the user probably mistyped: for so many ms close names count too. */
  few: number;
  typoMs: number;
  /** The comparable name of an item. */
  title(c: CatalogItem): Title;
  /** Whether the user may see an item. Only what fits is asked about. */
  shown?(c: CatalogItem): boolean;
}

export interface Hits {
  found: Record<ItemType, CatalogItem[]>;
  /** How close each name came: see `makeMatcher`. */
  levels: Map<CatalogItem, number>;
}

/**
 * Looks a comparable text up in the names of a catalogue: of each type what comes first. The search for mistyped
 * names takes its time, and stops now and then.
 */
export function* lookUp(
  items: readonly CatalogItem[],
  text: string,
  { max, few, typoMs, title, shown = () => true }: LookupWays,
): Generator<void, Hits> {
  const hits: Hits = { found: { live: [], film: [], serie: [] }, levels: new Map() };
  const { found, levels } = hits;
  if (!text) return hits;
  const match = makeMatcher(text);
  let room = max.live + max.film + max.serie;
  const look = (c: CatalogItem, typo: boolean) => {
    const type = c.type ?? "live";
    if (found[type].length >= max[type] || levels.has(c)) return;
    const level = match(title(c), typo);
    if (level < 0 || !shown(c)) return;
    levels.set(c, level);
    found[type].push(c);
    room--;
  };

  for (const c of items) {
    if (!room) return hits;
    look(c, false);
  }
  if (levels.size >= few) return hits;
  const end = performance.now() + typoMs;
  for (let i = 0; i < items.length && room; i++) {
    if (i % 512 === 511) {
      if (performance.now() > end) break;
      yield;
    }
    look(items[i]!, true);
  }
  return hits;
}
