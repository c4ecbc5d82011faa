import { tmdbPersonId } from "../../../js/lib/recmatch";
import { type TmdbPageHit, tmdbPageHits } from "../../../js/lib/title";
import { getText } from "../webservices";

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

/** What TMDB recommends to those who liked a title: a part of a page, where an error is a whole one. */
export async function alikePanel(serie: boolean, id: string): Promise<string> {
  const path = `/${serie ? "tv" : "movie"}/${id}/remote/recommendations`;
  const panel = await getText(`${SITE}${path}?language=fr-FR&version=1`);
  if (/<html/i.test(panel)) throw new Error(UNEXPECTED);
  return panel;
}

/** The films or series that are popular now, in one genre when it is given by its number. */
export async function popularPage(serie: boolean, genre?: number): Promise<string> {
  const only = genre ? `&with_genres=${genre}` : "";
  const page = await getText(`${SITE}/${serie ? "tv" : "movie"}?language=fr-FR${only}`);
  if (!tmdbPageHits(page).length) throw new Error(UNEXPECTED);
  return page;
}

/** The page of the person with this name; empty when nobody has it. */
export async function personPage(name: string): Promise<string> {
  const found = await getText(`${SITE}/search/person?language=fr-FR&query=${encodeURIComponent(name)}`);
  const id = tmdbPersonId(found);
  if (!id && !found.includes("search_results")) throw new Error(UNEXPECTED);
  const page = id && (await getText(`${SITE}/person/${id}?language=fr-FR`));
  if (page && !page.includes(`/person/${id}`)) throw new Error(UNEXPECTED);
  return page;
}

/** The page of a saga: it has films, or it isn't one. */
export async function collectionPage(id: string): Promise<string> {
  const page = await getText(`${SITE}/collection/${id}?language=fr-FR`);
  if (!tmdbPageHits(page).length) throw new Error(UNEXPECTED);
  return page;
}
