import { tell } from "../../../js/changes";
import { kidsContent } from "../../../js/lib/kids";
import { type MatchOptions, type Propose, type TitleIndex, titleIndex } from "../../../js/lib/recmatch";
import { titleOnce } from "../../../js/lib/title";
import { upToDate } from "../../../js/pacing";
import { S } from "../../../js/store";
import type { CatalogItem, ItemId } from "../../../js/types/catalog";
import { catalogue } from "../../catalogue";

/** What may be proposed to who watches now. */
export interface Offer {
  /** In catalogue order. A type whose list is empty isn't proposed. */
  film: readonly CatalogItem[];
  serie: readonly CatalogItem[];
  /**
   * The item with an id, or the version that is shown in its place. Nothing when it is gone, hidden, locked, or not for
   * children who watch. Asked of few items only.
   */
  find(id: ItemId): CatalogItem | null | undefined;
  /** Another text whenever `find` may answer otherwise. */
  rev: string;
  /** Children watch. */
  kids?: boolean;
}

/** Each face says what isn't proposed even while its lock is open. A child gets what is made for children. */
export const offerTo = (kids: boolean): Offer => ({
  film: catalogue.list("film"),
  serie: catalogue.list("serie"),
  find(id) {
    const c = catalogue.shown(id);
    return c && !catalogue.locked(c) && (!kids || kidsContent(c)) ? c : undefined;
  },
  rev: `${catalogue.rev} ${kids}`,
  kids,
});

export function* both({ film, serie }: Offer): Generator<CatalogItem> {
  yield* film;
  yield* serie;
}

export const homeChanged = (): void => tell("home");

const indexOf = upToDate(
  (items: readonly CatalogItem[]) => titleIndex(items, (name) => titleOnce(name).title),
  homeChanged,
);

/** The catalogue by title; while a new one is indexed, the one before. */
export const titles = (): TitleIndex | undefined => indexOf(S.ch);

/** The same for somebody who waits for it. */
export async function titlesReady(): Promise<TitleIndex> {
  for (;;) {
    const index = titles();
    if (index) return index;
    await indexOf.settled();
  }
}

/** How titles that TMDB names are found in the catalogue, among what is offered. */
export function among(
  offer: Offer,
  index: TitleIndex,
  also: (c: CatalogItem) => boolean = () => true,
): MatchOptions {
  const propose: Propose = (id, kind) => {
    const type = kind === "tv" ? "serie" : "film";
    const c = offer[type].length ? offer.find(id) : null;
    return c?.type === type && also(c) ? c : null;
  };
  return { index, propose };
}
