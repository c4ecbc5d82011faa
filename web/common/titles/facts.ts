import { castNames } from "../../js/lib/actor";
import { outOfTen, yearTold } from "../../js/lib/fiche";
import { decimal } from "../../js/lib/locale";
import { ratingOf } from "../../js/lib/names";
import { type Portrait, personKey, titleInfo } from "../../js/lib/title";
import { asText, type Row } from "../../js/lib/told";
import type { CatalogItem } from "../../js/types/catalog";
import { niceDur, sleep } from "../../js/util";
import { castPhotos, type Synopsis } from "./synopsis";
import type { About } from "./titlecache";

/* What a title's sheet says, from what its provider and the public sources tell. */

/** What providers write where there is no rating. */
const UNRATED = /^(?:0(?:\.0+)?|n\/?a|none|null|undefined)$/i;
const ratingIn = (v: unknown): string => asText(v).replace(UNRATED, "");

export type Facts = ReturnType<typeof factsIn>;

/**
 * Others have a say where the provider and the catalogue are silent. `first`: their rating goes before. What nobody
 * knows is empty.
 */
export function factsIn(c: CatalogItem, info: Row, found?: Synopsis, first = false) {
  const year = yearTold(info) || c.year || titleInfo(c.name).year || found?.year || "";
  const own = ratingIn(info["rating"]) || ratingIn(c.rating) || ratingOf(c.name);
  const others = ratingIn(found?.rating);
  const cast = castNames(asText(info["cast"]) || asText(info["actors"]));
  return {
    /** A day or a year, as somebody wrote it. */
    date: asText(info["releasedate"]) || asText(info["release_date"]) || asText(info["releaseDate"]) || year,
    year,
    genres: (asText(info["genre"]) || found?.genres || "")
      .split(/\s*[,،、，/|]\s*/)
      .filter(Boolean)
      .slice(0, 3),
    /** A number of any scale, or a word. */
    rating: (first && others) || own || others,
    length: niceDur(asText(info["duration"]), Number(info["duration_secs"]) || 0),
    plot: asText(info["plot"]) || asText(info["description"]) || asText(c.plot),
    director: asText(info["director"]),
    cast: cast.length ? cast : castNames(found?.cast ?? ""),
  };
}

/** A rating that is a number, as people read it. */
export function stars(rating: string): string {
  const n = Number(rating.replace(",", "."));
  return n > 0 ? `★ ${decimal(outOfTen(n))}` : "";
}

export interface Person {
  name: string;
  photo?: string;
}

/**
 * These actors with their photos, as far as these are found; without names, those that the title's own pages list.
 * `known`: what TMDB's service told already.
 */
export async function portraits(
  name: string,
  about: About,
  names: readonly string[],
  known: readonly Portrait[] = [],
): Promise<Person[]> {
  const pictured = known.filter((p) => p.photo);
  const found = pictured.length ? pictured : await castPhotos(name, { ...about, names });
  const photos = new Map(found.map((p) => [personKey(p.name), p.photo]));
  return names.length ? names.map((name) => ({ name, photo: photos.get(personKey(name)) })) : found;
}

/** Before each try, ms: photos aren't asked for while the rest of the sheet still is. */
const PAUSES = [900, 2000, 4000];

/**
 * The actors of an open sheet once `ask`, which is `portraits`, finds photos: it finds none while others wait for TMDB's
 * pages. Nothing when there are none, or when the sheet has closed.
 */
export async function withPhotos(
  ask: () => Promise<Person[]>,
  isOpen: () => boolean,
): Promise<Person[] | undefined> {
  for (const ms of PAUSES) {
    await sleep(ms);
    if (!isOpen()) return;
    const found = await ask();
    if (!isOpen()) return;
    if (found.some((p) => p.photo)) return found;
  }
}
