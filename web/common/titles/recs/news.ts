import { type NewRules, newTitles as newOf } from "../../../js/lib/pnew";
import { popularRanks, type RecEntry, type TitleIndex } from "../../../js/lib/recmatch";
import { TextMap } from "../../../js/lib/textmap";
import { top10 } from "../../../js/lib/top10";
import { DAY } from "../../../js/lib/units";
import { upToDate } from "../../../js/pacing";
import type { CatalogItem } from "../../../js/types/catalog";
import { popular } from "./ask";
import { among, both, homeChanged, type Offer, titles } from "./offer";

export type { NewRules };

/** What came lately: films and series with the provider's category for them, if he has one, and the best of all. */
export interface News {
  film: { group: string; items: CatalogItem[] };
  serie: { group: string; items: CatalogItem[] };
  top: CatalogItem[];
}

const RECENT = 60 * DAY;

/** The place of recently added items among the titles that are popular now. */
export function popRanks(offer: Offer, entries = popular(), index = titles()): TextMap<number> {
  if (!entries.length || !index) return new TextMap();
  const since = Date.now() - RECENT;
  return popularRanks(
    entries,
    among(offer, index, (c) => (c.added ?? 0) >= since),
  );
}

/** What is asked with right now. It is new each time: `rev` tells whether it means something else. */
let asked: { offer: Offer; rules: NewRules } | undefined;

const latest = upToDate(function* (
  _film: Offer["film"],
  _serie: Offer["serie"],
  _rev: Offer["rev"],
  entries: readonly RecEntry[],
  index: TitleIndex | undefined,
): Generator<void, News> {
  const { offer, rules } = asked!;
  const keep = (c: CatalogItem) => offer.find(c.id);
  const ranks = popRanks(offer, entries, index);
  return {
    film: yield* newOf(offer.film, keep, rules, offer.kids),
    serie: yield* newOf(offer.serie, keep, rules, offer.kids),
    top: yield* top10(both(offer), { ranks, keep }),
  };
}, homeChanged);

const NOTHING: News = { film: { group: "", items: [] }, serie: { group: "", items: [] }, top: [] };

/**
 * What is new, worked out once for each state of the catalogue. While that takes, it is what was new before, as far as
 * it is still there.
 */
export function newTitles(offer: Offer, rules: NewRules): News {
  const entries = popular();
  const index = entries.length ? titles() : undefined;
  asked = { offer, rules };
  const { film, serie, top } = latest(offer.film, offer.serie, offer.rev, entries, index) ?? NOTHING;
  asked = undefined;
  const present = (items: CatalogItem[]) => items.flatMap((c) => offer.find(c.id) ?? []);
  return {
    film: { ...film, items: present(film.items) },
    serie: { ...serie, items: present(serie.items) },
    top: present(top),
  };
}
