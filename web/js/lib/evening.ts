import type { CatalogItem, ItemId } from "../types/catalog";

/*
 * The evening queue: what to watch tonight, one after the other. Each face keeps its own, and has its own way to go on:
 * on PC and phone the end of any film leads to it, on a television that of a film which it has started.
 */

/** The queue with a title at its end, or without it when it was there. */
export const toggleQueued = (queue: readonly ItemId[], id: ItemId): ItemId[] =>
  queue.includes(id) ? queue.filter((other) => other !== id) : [...queue, id];

/** The next title that can be watched, and the queue without it. Those before it wait: a hidden title may come back. */
export function takeNext(
  queue: readonly ItemId[],
  find: (id: ItemId) => CatalogItem | null | undefined,
): { c: CatalogItem; rest: ItemId[] } | undefined {
  for (const [i, id] of queue.entries()) {
    const c = find(id);
    if (c) return { c, rest: queue.filter((_, at) => at !== i) };
  }
}
