/*
 * Runs the shared genre lookup on an offer narrowed to the given items: its film list, its series
 * list and its lookup by id.
 */
import { type Offer, offerTo, genreTitles as ofGenre } from "../../common/titles/recs";
import type { CatalogItem } from "../../js/types/catalog";
import { kids } from "../profiles";

/** Titles of a genre among some items: those that are popular first. */
export function genreTitles(genre: string, items: readonly CatalogItem[]): Promise<CatalogItem[]> {
  const among = new Set(items);
  const { find, ...now }: Offer = offerTo(kids());
  return ofGenre(genre, {
    ...now,
    film: items.filter((c) => c.type === "film"),
    serie: items.filter((c) => c.type === "serie"),
    // Compares by reference: an equal copy of an item is refused too.
    find(id) {
      const c = find(id);
      return c && among.has(c) ? c : undefined;
    },
  });
}
