import type { CatalogItem } from "../types/catalog";
import { versionKey } from "./recmatch";
import { titleKey } from "./title";

/** A genre of films and series: name, label, TMDB's numbers for films and for series, words that mean it. */
export interface VodGenre {
  name: string;
  label: string;
  movie: number;
  tv: number;
  words: readonly string[];
}

/** Name, label, TMDB's number among films and among series, words. Series of some genres TMDB has none. */
const TABLE: readonly (readonly [string, string, number, number, string])[] = [
  ["action", "Action", 28, 10759, "action"],
  ["aventure", "Aventure", 12, 10759, "aventure,adventure"],
  ["animation", "Animation", 16, 16, "animation,anime,dessin anime,dessins animes,manga"],
  ["comedie", "Comédie", 35, 35, "comedie,comedy,humour"],
  ["policier", "Policier", 80, 80, "policier,polar,crime,criminel"],
  ["documentaire", "Documentaire", 99, 99, "documentaire,docu,documentary"],
  ["drame", "Drame", 18, 18, "drame,drama"],
  ["famille", "Famille", 10751, 10751, "famille,family,jeunesse,enfant,enfants,kids"],
  ["fantastique", "Fantastique", 14, 10765, "fantastique,fantasy"],
  ["histoire", "Histoire", 36, 36, "histoire,historique,history"],
  ["horreur", "Horreur", 27, 9648, "horreur,horror,epouvante"],
  ["musique", "Musique", 10402, 10402, "musique,musical,music"],
  ["romance", "Romance", 10749, 10749, "romance,romantique,romantic"],
  ["science-fiction", "Science-fiction", 878, 10765, "science fiction,sciencefiction,sf,scifi,sci fi"],
  ["thriller", "Thriller", 53, 80, "thriller,suspense"],
  ["guerre", "Guerre", 10752, 10768, "guerre,war"],
  ["western", "Western", 37, 37, "western"],
];
const GENRES: readonly VodGenre[] = TABLE.map(([name, label, movie, tv, words]) => ({
  name,
  label,
  movie,
  tv,
  words: words.split(","),
}));

/** The genre that a search names: "Comédies", "sci-fi". Nothing for any longer text. */
export function genreOf(text: string): VodGenre | undefined {
  const asked = titleKey(text);
  return GENRES.find(({ words }) => words.includes(asked) || words.includes(asked.replace(/s$/, "")));
}

export interface GenreOptions {
  max?: number;
  /** Titles with better reasons to be there: they lead. */
  first?: readonly CatalogItem[];
  /** The item to show, or nothing. */
  keep?(c: CatalogItem): CatalogItem | null | undefined;
}

/** The items of the categories that carry a genre in their names, each title once. */
export function ofGenre(
  text: string,
  items: Iterable<CatalogItem>,
  { max = 80, first = [], keep = (c) => c }: GenreOptions = {},
): CatalogItem[] {
  const genre = genreOf(text);
  if (!genre) return [];
  // So short a word begins too many others.
  const words = genre.words
    .map((w) => w.replaceAll(" ", "[^a-z]*") + (w.length < 4 ? "(?![a-z])" : ""))
    .join("|");
  const named = new RegExp(`(?:^|[^a-z])(?:${words})`);
  const found = new Map(first.map((c) => [versionKey(c), c]));
  const fits = new Map<string, boolean>();
  let group: string | undefined;
  let fit = false;
  for (const c of items) {
    if (found.size >= max) break;
    // Catalogues come category by category.
    if (c.group !== group) {
      group = c.group;
      fit = fits.get(group) ?? named.test(titleKey(group));
      fits.set(group, fit);
    }
    const item = fit && keep(c);
    if (item && !found.has(versionKey(item))) found.set(versionKey(item), item);
  }
  return [...found.values()];
}
