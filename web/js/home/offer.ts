import { catalogue } from "../../common/catalogue";
import { type Offer, offerTo } from "../../common/titles/recs";
import { kidsContent } from "../lib/kids";
import type { CatalogItem, ItemId } from "../types/catalog";
import { shell } from "./shell";

/* What the home may show. */

export const isTitle = (c: CatalogItem): boolean => c.type === "film" || c.type === "serie";

export const kids = (): boolean => !!shell.kids();
/** A child's home is about what is made for children. Whatever else he has begun goes on all the same. */
export const fits = (c: CatalogItem): boolean => !kids() || kidsContent(c);
export const find = (id: ItemId): CatalogItem | undefined => catalogue.shown(id);
export const offer = (): Offer => offerTo(kids());

/** The items of some ids that may be shown, in the same order, each once. */
export function shown(ids: Iterable<ItemId>, test: (c: CatalogItem) => boolean = isTitle): CatalogItem[] {
  const found = new Set<CatalogItem>();
  for (const id of ids) {
    const c = find(id);
    if (c && test(c)) found.add(c);
  }
  return [...found];
}

/** The same channels in the versions that the user chose, where these may be shown. */
export function chosen(ids: Iterable<ItemId>, test: (c: CatalogItem) => boolean): CatalogItem[] {
  const isVisible = shell.visibles(true);
  const found = new Map<CatalogItem, CatalogItem>();
  for (const id of ids) {
    const front = find(id);
    const own = catalogue.get(id);
    if (!front || found.has(front)) continue;
    const c = [own, front].find((v) => v && isVisible(v) && test(v));
    if (c) found.set(front, c);
  }
  return [...found.values()];
}

/** Tells whether an id is that of one of these items, in whatever version. */
export function among(ids: readonly ItemId[]): (id: ItemId) => boolean {
  const items = new Set(ids.map(find));
  return (id) => {
    const c = find(id);
    return !!c && items.has(c);
  };
}
