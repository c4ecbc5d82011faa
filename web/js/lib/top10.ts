import type { CatalogItem, ItemId } from "../types/catalog";
import { best } from "./best";
import { vodKeyOf } from "./names";
import { DAY } from "./units";

const NO_RANK = Number.POSITIVE_INFINITY;
/** Fewer are no top. */
const LEAST = 5;
/** Items between two stops. */
const STEP = 200;

/** The same for every version of a title, and for its remakes. */
const titleOf = (c: CatalogItem): string => `${c.type}|${(vodKeyOf(c) || c.name).split("|")[0]}`;

export interface TopOptions {
  /** Place of an item among the popular titles. */
  ranks: Pick<ReadonlyMap<ItemId, number>, "get" | "has">;
  /** The item to show, or nothing. */
  keep?: (c: CatalogItem) => CatalogItem | null | undefined;
  days?: number;
  max?: number;
  now?: number;
}

/**
 * The best of what came lately: the titles that are popular now, then the best rated. Providers give a full mark to
 * everything new, so that marks alone say little. It stops now and then.
 */
export function* top10(
  items: Iterable<CatalogItem>,
  { ranks, keep = (c) => c, days = 60, max = 10, now = Date.now() }: TopOptions,
): Generator<void, CatalogItem[]> {
  const since = now - days * DAY;
  const rank = (c: CatalogItem) => ranks.get(c.id) ?? NO_RANK;
  const order = (a: CatalogItem, b: CatalogItem) =>
    (rank(a) === rank(b) ? 0 : rank(a) - rank(b)) ||
    (b.rating ?? 0) - (a.rating ?? 0) ||
    (b.added ?? 0) - (a.added ?? 0);
  const top = best(max, order, titleOf);
  let n = 0;
  for (const c of items) {
    if (++n % STEP === 0) yield;
    if ((c.added ?? 0) >= since && (Number(c.rating) > 0 || ranks.has(c.id))) top.add(c, keep);
  }
  const found = top.items();
  return found.length < LEAST ? [] : found;
}
