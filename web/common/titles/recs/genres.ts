import { matchRecs, type RecEntry, tmdbPersonCredits } from "../../../js/lib/recmatch";
import { DAY } from "../../../js/lib/units";
import { genreOf, ofGenre, type VodGenre } from "../../../js/lib/vodgenre";
import { S } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import { sleep } from "../../../js/util";
import { cachedInfo } from "../infocache";
import { personPage } from "../synopsis";
import { cacheOf, keep, younger } from "../titlecache";
import { askPopular } from "./ask";
import { among, both, type Offer, titles, titlesReady } from "./offer";

/* Titles of the catalogue by who plays in them, and by genre. */

const MOST_CREDITS = 200;
const MOST_PLAYED = 60;
const MOST_POPULAR = 40;
const MOST_GENRES = 20;
/** The categories are there at once: nobody waits longer for TMDB, ms. */
const PATIENCE = 4000;

/** What TMDB says that somebody plays in. Null for somebody unknown. */
const creditsOf = (name: string): Promise<RecEntry[] | null> =>
  cachedInfo("a", name.toLowerCase(), async () => {
    const page = await personPage(name);
    return page ? tmdbPersonCredits(page).slice(0, MOST_CREDITS) : null;
  });

/** What an actor plays in, of what there is to watch. Nobody needs a key for it; when nobody can tell, it is empty. */
export async function actorTitles(name: string, offer: Offer): Promise<CatalogItem[]> {
  const wanted = name.trim();
  const credits = wanted ? await creditsOf(wanted).catch(() => null) : null;
  const index = credits?.length && (await titlesReady());
  return index ? matchRecs(credits!, { ...among(offer, index), max: MOST_PLAYED }) : [];
}

// Older versions kept all of this in the state, which is written every few seconds.
delete (S as typeof S & { act?: unknown }).act;

interface Kept {
  at: number;
  L: RecEntry[];
}

async function popularOf(genre: VodGenre): Promise<RecEntry[]> {
  const known = cacheOf<Kept>("gpop")[genre.name];
  if (known && younger(known.at, 2 * DAY)) return known.L;
  const ask = async () => {
    const L = (await askPopular(genre)).flatMap((list) => list.slice(0, MOST_POPULAR));
    keep(cacheOf("gpop"), genre.name, { at: Date.now(), L }, MOST_GENRES);
    return L;
  };
  const before = known?.L ?? [];
  return Promise.race([ask().catch(() => before), sleep(PATIENCE).then(() => before)]);
}

/**
 * Titles of a genre that the user typed or spoke: those that are popular, then those whose category is called so.
 * Nothing for a text that names no genre.
 */
export async function genreTitles(text: string, offer: Offer): Promise<CatalogItem[]> {
  const genre = genreOf(text);
  if (!genre) return [];
  const entries = await popularOf(genre);
  const index = entries.length ? titles() : undefined;
  const first = index ? matchRecs(entries, { ...among(offer, index), max: MOST_POPULAR }) : [];
  return ofGenre(text, both(offer), { first, keep: (c) => offer.find(c.id) });
}
