import { catalogue } from "../../common/catalogue";
import { type Offer, offerTo, genreTitles as ofGenre } from "../../common/titles/recs";
import { isLive } from "../../js/lib/itemrules";
import { liveKeyOf, vodKeyOf } from "../../js/lib/names";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { kids } from "../profiles";

/* What the home may show. */

export const find = (id: ItemId): CatalogItem | undefined => catalogue.shown(id);

/** The items of some ids, in the same order, each once. */
export const shown = (ids: readonly ItemId[]): CatalogItem[] => [
  ...new Set(ids.flatMap((id) => find(id) ?? [])),
];

/** The same for all versions of a channel or title: lists may show each, the home shows one. */
export const versionsOf = (c: CatalogItem): string => (isLive(c) ? liveKeyOf(c) : vodKeyOf(c)) || c.id;

/** The first items that pass a test, each in one version. */
export function first(
  items: Iterable<CatalogItem>,
  most = Number.POSITIVE_INFINITY,
  test: (c: CatalogItem) => unknown = () => true,
): CatalogItem[] {
  const found = new Map<string, CatalogItem>();
  for (const c of items) {
    if (!test(c)) continue;
    const key = versionsOf(c);
    if (!found.has(key)) found.set(key, c);
    if (found.size === most) break;
  }
  return [...found.values()];
}

export const isTitle = (c: CatalogItem): boolean => !isLive(c);

export const offer = (): Offer => offerTo(kids());

/** Titles of a genre among some items: those that are popular first. */
export function genreTitles(genre: string, items: readonly CatalogItem[]): Promise<CatalogItem[]> {
  const among = new Set(items);
  const { find, ...now } = offer();
  return ofGenre(genre, {
    ...now,
    film: items.filter((c) => c.type === "film"),
    serie: items.filter((c) => c.type === "serie"),
    find(id) {
      const c = find(id);
      return c && among.has(c) ? c : undefined;
    },
  });
}
