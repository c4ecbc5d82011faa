import { type TmdbPageHit, tmdbPageHits } from "../lib/title";
import { getText } from "../outside";

/* TMDB's public pages. Error pages and rebuilt sites also answer 200: they must not pass for "nothing found". */

const SITE = "https://www.themoviedb.org";
export const UNEXPECTED = "page inattendue";

/** The films and series that a search finds, in the page's order. */
export async function searchSite(query: string): Promise<TmdbPageHit[]> {
  const page = await getText(`${SITE}/search?language=fr-FR&query=${encodeURIComponent(query)}`);
  const hits = tmdbPageHits(page);
  if (!hits.length && !page.includes("search_results")) throw new Error(UNEXPECTED);
  return hits;
}

/** A page of the title with this number: its own, or one of those below it. */
export async function titlePage(
  serie: boolean,
  id: string,
  below = "",
  query = "language=fr-FR",
): Promise<string> {
  const path = `/${serie ? "tv" : "movie"}/${id}`;
  const page = await getText(`${SITE}${path}${below}?${query}`);
  // Each links to the others.
  if (!page.includes(path)) throw new Error(UNEXPECTED);
  return page;
}

export const collectionPage = (id: string): Promise<string> =>
  getText(`${SITE}/collection/${id}?language=fr-FR`);
