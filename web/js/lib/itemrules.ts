import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import type { Programme } from "../types/guide";

/** The category of what its provider has in none. */
export const UNSORTED = "Sans catégorie";

export const TYPES: readonly ItemType[] = ["live", "film", "serie"];

/** An item without a type is a channel. */
export const isLive = (c: Pick<CatalogItem, "type">): boolean => !c.type || c.type === "live";

/** Some providers mark everything as being for adults: where most items of a list are marked, the marks say nothing. */
export function trustMarks(items: CatalogItem[]): CatalogItem[] {
  const marked = items.filter((c) => c.adult);
  if (marked.length * 2 > items.length) for (const c of marked) delete c.adult;
  return items;
}

/** Minutes until a programme ends, never less than one. */
export const minutesLeft = (p: Programme, now = Date.now()): number =>
  Math.max(1, Math.round((p.e - now) / 60_000));

/** How much of a programme is over, in whole percent. */
export const elapsed = (p: Programme, now = Date.now()): number =>
  Math.max(0, Math.min(100, Math.round(((now - p.s) / Math.max(1, p.e - p.s)) * 100)));

/** True when the channel's past can be played and its programme has been on for a minute. */
export const canStartOver = (c: CatalogItem, p: Programme | null, now = Date.now()): p is Programme =>
  !!p && (!!c.arch || !!c.cu) && now - p.s > 60_000;

export type Move = "up" | "down" | "first" | "last";

/**
 * The favourites after one of them was moved among those shown now. The others keep their places. Nothing when it
 * already stands there.
 */
export function moveFav(
  fav: readonly ItemId[],
  shown: readonly ItemId[],
  id: ItemId,
  to: Move,
): ItemId[] | null {
  const among = new Set(fav);
  const list = shown.filter((x) => among.has(x));
  const from = list.indexOf(id);
  const last = list.length - 1;
  const at = { up: Math.max(0, from - 1), down: Math.min(last, from + 1), first: 0, last }[to];
  const target = list[at];
  if (from < 0 || at === from || !target) return null;
  const rest = fav.filter((x) => x !== id);
  rest.splice(rest.indexOf(target) + (at > from ? 1 : 0), 0, id);
  return rest;
}
