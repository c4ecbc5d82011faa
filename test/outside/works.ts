import { titleKey } from "../../web/js/lib/title";
import { dice, ENGLISH, titleOf, yearOf } from "../provider/catalogue";
import { PEOPLE, parts, SHORT } from "../provider/words";
import { plotOf } from "./texts";

/*
 * What the outside services know: the films and series of the sample catalogue, each with the same facts at every
 * service. Titles of more than two parts, which only large catalogues have, are known to none.
 */

export interface Person {
  id: number;
  name: string;
}

export interface Role extends Person {
  role: string;
}

export interface Genre {
  id: number;
  name: string;
  en: string;
}

export interface Saga {
  id: number;
  name: string;
  parts: Work[];
}

export interface Work {
  /** Its title's number in the sample catalogue. */
  n: number;
  /** Its own number, the same at every service and in the names of its pictures. */
  id: number;
  serie: boolean;
  /** In French, and in the language that it was made in. */
  title: string;
  original: string;
  language: "fr" | "en";
  year: number;
  date: string;
  plot: { fr: string; en: string };
  genres: Genre[];
  rating: number;
  cast: Role[];
  director: Person;
  seasons: number;
}

const cut = (s: string) => s.split(",");

/** The two parts of French titles, as they were called abroad. */
const NOUNS = cut(
  "The Lighthouse,The Night,The Forgotten,The Clockmaker,The Crossing,The Silence,The Guardians,The Last Letter," +
    "The Garden,The Shadow,The Heirs,The House,The Traveller,The Children,The Memory,The Secret,The Thunderstorm," +
    "The Road,The Lovers,The Oath,The Key,The Ball,The Mists,The Escape,The Promise,The Kingdom,The Sentinels," +
    "The Valley,The Ghost,The Summer,The Anger,The Smile,The Seasons,The Legend,The Pact,The Echo,The Missing Girl," +
    "The Circle,The Shores,The Mountain",
);
const OF = cut(
  "of Cicadas,of Valmont,of the North,of Ice,at Midnight,of the Captain,of the Aubrac Sisters,of Ostreval,of Wolves," +
    "of the Black Lake,of Ashes,of the Tides,of Last Winter,of a Stranger,of a Thousand Suns,of Glass,of the Violinist," +
    "of the High Plains,of Mirande,of the Old Port,of the Stars,of Ivory,of the Archivist,of Contrary Winds,of the Tsar," +
    "of Salt,of Haze,of the Gardener,of Elonne,of Three Rivers,of Widow Morel,of Donkey Bridge,of the Absent," +
    "of Velvet,of the Colonel,of Almond Trees,of October,of the Trapeze Artist,of Promises,of Stone",
);

export const GENRES: Genre[] = [
  { id: 18, name: "Drame", en: "Drama" },
  { id: 53, name: "Thriller", en: "Thriller" },
  { id: 35, name: "Comédie", en: "Comedy" },
  { id: 12, name: "Aventure", en: "Adventure" },
  { id: 9648, name: "Mystère", en: "Mystery" },
  { id: 10749, name: "Romance", en: "Romance" },
  { id: 878, name: "Science-Fiction", en: "Science Fiction" },
];
const ROLES = cut(
  "Lise Morvan,Le commissaire Aubert,Hélène,Marius,Le docteur Sarrault,Jeanne,Tomas,La voisine,Le capitaine,Anouk," +
    "Le maire,L'inconnu",
);

const KNOWN = [...Array(SHORT).keys(), ...Array.from({ length: 144 }, (_, i) => ENGLISH + i)];
/** Films and series are numbered apart. */
const FIRST = { film: 1000, serie: 5000 };
const FIRST_SAGA = 300;
const person = (k: number): Person => ({
  id: 500 + (k % PEOPLE.length),
  name: PEOPLE[k % PEOPLE.length] as string,
});
export const people: Person[] = PEOPLE.map((_, k) => person(k));
/** One of them has never been photographed. */
export const hasPhoto = ({ id }: Person): boolean => id !== 505;

export function work(n: number, serie: boolean): Work {
  const [noun, of] = parts(n);
  const abroad = n < ENGLISH && n % 3 === 1;
  const title = titleOf(n);
  const year = yearOf(n);
  // The provider counts its series from the other end of the titles.
  const first = (serie ? SHORT - 1 - n : n) % 9;
  return {
    n,
    id: FIRST[serie ? "serie" : "film"] + KNOWN.indexOf(n),
    serie,
    title,
    original: abroad ? `${NOUNS[noun]} ${OF[of]}` : title,
    language: abroad || n >= ENGLISH ? "en" : "fr",
    year,
    date: `${year}-0${1 + (n % 9)}-${10 + (n % 19)}`,
    plot: plotOf(n),
    genres: [n, n + 2].map((k) => GENRES[k % GENRES.length] as Genre),
    rating: 5 + dice(n, 40) / 10,
    cast: Array.from({ length: 9 }, (_, k) => ({
      ...person(first + k),
      role: ROLES[(n + k) % ROLES.length] as string,
    })),
    director: person(n + 7),
    seasons: 1 + dice(SHORT - 1 - n, 4),
  };
}

/** Simplified titles, French and original, of everything known. */
let names: [key: string, n: number][] | undefined;
const index = () =>
  (names ??= KNOWN.flatMap((n) => {
    const { title, original } = work(n, false);
    return [...new Set([titleKey(title), titleKey(original)])].map((key): [string, number] => [key, n]);
  }));

export function byId(id: number, serie: boolean): Work | undefined {
  const n = KNOWN[id - FIRST[serie ? "serie" : "film"]];
  return n === undefined ? undefined : work(n, serie);
}

/** What a search for these words finds: the title itself and others like it, or the nearest when there is none. */
export function search(words: string, serie: boolean, year = 0): Work[] {
  const wanted = titleKey(words);
  const like = (beginning: string) => index().flatMap(([key, n]) => (key.startsWith(beginning) ? [n] : []));
  if (!wanted) return [];
  const found = like(wanted);
  const near = like(`${wanted.split(" ").slice(0, 2).join(" ")} `);
  return [...new Set([...found, ...(found.length ? near : near.slice(0, 1))])]
    .filter((n) => !year || yearOf(n) === year)
    .slice(0, 4)
    .map((n) => work(n, serie));
}

/** The title that a question begins with, such as "Le Bal du tsar film 1999 synopsis". */
export function named(question: string, serie: boolean): Work | undefined {
  const words = `${titleKey(question)} `;
  const fits = index().filter(([key]) => words.startsWith(`${key} `));
  const [longest] = fits.sort((a, b) => b[0].length - a[0].length);
  return longest && work(longest[1], serie);
}

/** The films that a film belongs to: every fourth beginning of a title has its saga. */
export function sagaOf({ id, n, serie }: Work): Saga | undefined {
  const [noun] = parts(n);
  if (serie || noun % 4 || n >= ENGLISH) return;
  const saga = sagaAt(FIRST_SAGA + noun);
  return saga?.parts.some((w) => w.id === id) ? saga : undefined;
}

export function sagaAt(id: number): Saga | undefined {
  const members = KNOWN.filter((n) => n < ENGLISH && parts(n)[0] === id - FIRST_SAGA).slice(0, 4);
  if (!members.length) return;
  const films = members.map((n) => work(n, false));
  const name = films[0]?.title.split(" ").slice(0, 2).join(" ") ?? "";
  return { id, name: `${name} - Saga`, parts: films };
}
