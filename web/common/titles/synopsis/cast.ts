import { together } from "../../../js/lib/pending";
import {
  type Portrait,
  personKey,
  readings,
  tmdbBest,
  tmdbCastPhotos,
  wikiPhotos,
} from "../../../js/lib/title";
import { DAY, HOUR, MINUTE } from "../../../js/lib/units";
import { type About, cacheOf, keep, type Title, titleOf, younger } from "../titlecache";
import { getJson, tmdbIdle, tmdbState } from "../webservices";
import { searchSite, titlePage } from "./site";

/* Photos of actors, from the title's cast page at TMDB and from the encyclopedias in which the actors stand. */

interface Kept {
  L: Portrait[];
  at: number;
  /** The search knew the provider's names. */
  nm: boolean;
  /** Nothing was refused, and the first names all have a photo. */
  ok: boolean;
}

const MOST = 300;
const MOST_IDS = 600;
const goodFor = ({ L, ok }: Kept): number => (!L.length ? 2 * HOUR : ok ? 30 * DAY : 3 * HOUR);

function note(text: string): void {
  const line = `[fiche] photos des acteurs : ${text}`;
  const log = globalThis.appx?.log;
  if (log) log([line]);
  else console.info(line);
}

/** Lists one after the other, each person once. */
function merge(...lists: readonly Portrait[][]): Portrait[] {
  const all = new Map<string, Portrait>();
  for (const one of lists.flat()) {
    const key = personKey(one.name);
    if (one.photo && !all.has(key)) all.set(key, one);
  }
  return [...all.values()];
}

const without = (names: readonly string[], found: readonly Portrait[]): string[] => {
  const keys = new Set(found.map((p) => personKey(p.name)));
  return names.filter((name) => !keys.has(personKey(name)));
};

/** Writes down what failed, and why. */
type Missed = (what: string, e: unknown) => void;

/** The cast page of the first search result on which one of the wanted actors stands. */
async function fromTmdb(title: Title, names: readonly string[], missed: Missed): Promise<Portrait[]> {
  const { serie } = title;
  const ids = cacheOf<string>("tid");
  const key = keyOf(title);
  const fits = (found: Portrait[]) => !names.length || without(names, found).length < names.length;
  const castOf = async (id: string): Promise<Portrait[]> => {
    try {
      return tmdbCastPhotos(await titlePage(serie, id, "/cast"));
    } catch (e) {
      missed("page distribution TMDB", e);
      return [];
    }
  };

  const known = ids[key];
  if (known) {
    const found = await castOf(known);
    if (found.length && fits(found)) return found;
    if (found.length) delete ids[key];
  }
  const all = readings(title).flatMap((one) => one.variants.slice(0, 2).map((name) => ({ ...one, name })));
  for (const { name, variants, year } of all)
    for (const query of year ? [`${name} y:${year}`, name] : [name]) {
      const hits = await searchSite(query).catch((e) => {
        missed("recherche TMDB", e);
        return [];
      });
      const kind = serie ? "tv" : "movie";
      // Where no names tell the title from its namesakes, its own name and year do.
      const best = tmdbBest(hits, kind, variants, Number(year) || 0);
      const same = names.length ? hits.filter((hit) => hit.kind === kind).slice(0, 2) : best ? [best] : [];
      for (const { id } of same) {
        const found = await castOf(id);
        if (!found.length || !fits(found)) continue;
        ids[key] = id;
        for (const old of Object.keys(ids).slice(0, -MOST_IDS)) delete ids[old];
        return found;
      }
      // The title is there and has no photos: another search would not change it.
      if (same.length) break;
    }
  return [];
}

async function fromWiki(names: readonly string[], missed: Missed): Promise<Portrait[]> {
  const ask = async (language: string, wanted: readonly string[]): Promise<Portrait[]> => {
    if (!wanted.length) return [];
    const query = new URLSearchParams({
      action: "query",
      format: "json",
      formatversion: "1",
      origin: "*",
      redirects: "1",
      prop: "pageimages|description",
      piprop: "thumbnail",
      pithumbsize: "200",
      titles: wanted.join("|"),
    });
    try {
      return wikiPhotos(await getJson(`https://${language}.wikipedia.org/w/api.php?${query}`), wanted);
    } catch (e) {
      missed(`Wikipédia ${language}`, e);
      return [];
    }
  };
  const french = await ask("fr", names);
  const english = await ask("en", without(names, french));
  const left = without(names, [...french, ...english]);
  const others = await Promise.all(["pt", "es", "it", "de"].map((language) => ask(language, left)));
  return merge(french, english, ...others);
}

async function search(
  title: Title,
  names: readonly string[],
  before: readonly Portrait[],
): Promise<Portrait[]> {
  const missed: Missed = (what, e) => note(`${what} impossible (${(e as Error).message})`);
  const refusals = tmdbState().n429;
  let hindered = false;
  const [tmdb, wiki] = await Promise.all([
    fromTmdb(title, names, (what, e) => {
      hindered = true;
      missed(what, e);
    }),
    fromWiki(names, missed),
  ]);
  hindered ||= tmdbState().n429 > refusals;
  const L = merge(tmdb, wiki, [...before]);
  if (!L.length) note(`aucune photo pour « ${title.title}${title.year && ` (${title.year})`} »`);
  const ok = !hindered && !without(names.slice(0, 8), L).length;
  const entry: Kept = { L, nm: names.length > 0, ok, at: Date.now() };
  // What TMDB could not tell now is worth another try soon.
  if (hindered) entry.at -= goodFor(entry) - 10 * MINUTE;
  keep(cacheOf("cph"), keyOf(title), entry, MOST);
  return L;
}

const keyOf = (title: Title): string => `v4|${title.key}`;
const once = together<Portrait[]>();

/**
 * Photos of a title's actors. `names` are those that the provider tells. It never fails, and while others wait for
 * TMDB's pages it answers what was found before.
 */
export async function castPhotos(
  raw: string,
  { names = [], ...about }: About & { names?: readonly string[] } = {},
): Promise<Portrait[]> {
  const title = titleOf(raw, about);
  const key = keyOf(title);
  const wanted = names.filter(Boolean).slice(0, 12);
  const known = cacheOf<Kept>("cph")[key];
  const before = Array.isArray(known?.L) ? known.L : [];
  if (known && younger(known.at, goodFor(known)) && (known.nm || !wanted.length)) return before;
  return once(key, async () => (tmdbIdle() ? search(title, wanted, before) : before));
}
