import { channelKeyOf } from "../../js/lib/dupes";
import { isLive } from "../../js/lib/itemrules";
import { vodKeyOf } from "../../js/lib/names";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { catalogue } from "../catalogue";

/* What a home may show. */

export const isTitle = (c: CatalogItem): boolean => !isLive(c);
export const isSeries = (c: CatalogItem): boolean => c.type === "serie";

/** The items of some ids that may be shown, in the same order, each once. */
export function shown(ids: Iterable<ItemId>, test: (c: CatalogItem) => boolean = isTitle): CatalogItem[] {
  const found = new Set<CatalogItem>();
  for (const id of ids) {
    const c = catalogue.shown(id);
    if (c && test(c)) found.add(c);
  }
  return [...found];
}

/** The same for all versions of a channel or title: lists may show each, the home shows one. */
const versionsOf = (c: CatalogItem): string => (isLive(c) ? channelKeyOf(c) : vodKeyOf(c)) || c.id;

/** The first items, each in one version. */
export function first(items: Iterable<CatalogItem>, most: number): CatalogItem[] {
  const found = new Map<string, CatalogItem>();
  for (const c of items) {
    const key = versionsOf(c);
    if (!found.has(key)) found.set(key, c);
    if (found.size === most) break;
  }
  return [...found.values()];
}

/** Tells whether an id is that of one of these items, in whatever version. */
export function among(ids: readonly ItemId[]): (id: ItemId) => boolean {
  const keyOf = (id: ItemId) => {
    const c = catalogue.get(id);
    return c && versionsOf(c);
  };
  const keys = new Set(ids.map(keyOf));
  return (id) => {
    const key = keyOf(id);
    return !!key && keys.has(key);
  };
}
