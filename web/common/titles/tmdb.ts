import { pickLogo } from "../../js/lib/fiche";
import { together } from "../../js/lib/pending";
import { type Asked, type KnownTitle, readings, tmdbBest } from "../../js/lib/title";
import { asText, isRow, type Row, rowsOf } from "../../js/lib/told";
import { S } from "../../js/store";
import type { DialogSlice } from "../../js/types/ctx";
import { getJson } from "./webservices";

/* What TMDB tells to those who have a key of their own. Without one, nothing here asks anything. */

export interface Actor {
  name: string;
  role: string;
  photo: string;
}

/** What is told of a title. Texts that aren't known are empty. */
export interface TmdbInfo {
  plot: string;
  /** Out of 10; 0 when nobody voted. */
  rating: number;
  genres: string;
  year: string;
  poster: string;
  cast: string;
  backdrop: string;
  logo: string;
  castP: Actor[];
  /** The collection that the film belongs to. */
  coll: { id: string; name: string } | null;
}

/** A title to look up. */
export interface Sought extends Asked {
  serie?: boolean;
}

const REFUSED = "clé API refusée";

let toast: DialogSlice["toast"] = () => {};
/** A key that TMDB refused isn't tried again. */
let refusedKey = "";

/** Before it is called nothing is announced, and all the rest works. */
export function init(shell: Pick<DialogSlice, "toast">): void {
  toast = shell.toast;
}

export const keyRefused = (): boolean => !!S.tmdb && refusedKey === S.tmdb;

/** True when there is a key that TMDB takes, as far as is known. */
export const hasKey = (): boolean => !!S.tmdb && !keyRefused();

/** The user's key doesn't work: he is told once. */
function refuse(): void {
  if (!hasKey()) return;
  refusedKey = S.tmdb;
  toast(`TMDB : ${REFUSED}`, "err");
}

/** Asks with the user's key, or with one that he only tries. */
async function ask(path: string, language = "fr-FR", tried = ""): Promise<Row> {
  const key = tried || S.tmdb;
  const mark = path.includes("?") ? "&" : "?";
  const address = `https://api.themoviedb.org/3${path}${mark}api_key=${encodeURIComponent(key)}`;
  try {
    const answer = await getJson(`${address}&language=${language}`);
    if (isRow(answer)) return answer;
  } catch (e) {
    if ((e as Error).message !== "HTTP 401") throw e;
    if (!tried) refuse();
    throw new Error(REFUSED);
  }
  throw new Error("réponse inattendue");
}

/** The rows of an answer that is a list. */
export async function list(path: string): Promise<Row[]> {
  const { results } = await ask(path);
  if (!Array.isArray(results)) throw new Error("réponse inattendue");
  return rowsOf(results);
}

/** True when TMDB takes this key. It fails with the reason when not. */
export async function test(key: string): Promise<true> {
  await ask("/configuration", undefined, key);
  if (key === refusedKey) refusedKey = "";
  return true;
}

const picture = (width: number, file: unknown): string =>
  asText(file) && `https://image.tmdb.org/t/p/w${width}${asText(file)}`;
const yearOf = (row: Row): string => asText(row["release_date"] || row["first_air_date"]).slice(0, 4);
const namesOf = (rows: readonly Row[], most: number): string =>
  rows
    .slice(0, most)
    .map((row) => asText(row["name"]))
    .join(", ");

async function details(kind: string, id: string): Promise<TmdbInfo> {
  const path = `/${kind}/${id}`;
  const more = `append_to_response=credits,images&include_image_language=${encodeURIComponent("fr,en,null")}`;
  const all = await ask(`${path}?${more}`);
  const { credits, images, belongs_to_collection: coll } = all;
  const cast = isRow(credits) ? rowsOf(credits["cast"]) : [];
  const english = () => ask(path, "en-US").then((answer) => asText(answer["overview"]));
  return {
    plot: asText(all["overview"]) || (await english().catch(() => "")),
    rating: Math.round((Number(all["vote_average"]) || 0) * 10) / 10,
    genres: namesOf(rowsOf(all["genres"]), 3),
    year: yearOf(all),
    poster: picture(342, all["poster_path"]),
    cast: namesOf(cast, 6),
    logo: isRow(images) ? pickLogo(images["logos"]) : "",
    backdrop: picture(1280, all["backdrop_path"]),
    coll: isRow(coll) && asText(coll["id"]) ? { id: asText(coll["id"]), name: asText(coll["name"]) } : null,
    castP: cast.slice(0, 10).map((p) => ({
      name: asText(p["name"]),
      role: asText(p["character"]),
      photo: picture(185, p["profile_path"]),
    })),
  };
}

/** The numbers that a title may have at TMDB, the likeliest first. */
async function* numbers({ title, variants, year = "", serie }: Sought): AsyncGenerator<string> {
  const kind = serie ? "tv" : "movie";
  const titles = variants.length ? variants : [title];
  for (const query of titles.slice(0, 3))
    for (const when of year ? [`&${serie ? "first_air_date_year" : "year"}=${year}`, ""] : [""]) {
      const rows = await list(`/search/${kind}?query=${encodeURIComponent(query)}${when}`);
      const hits = rows.map((row) => ({
        kind,
        id: asText(row["id"]),
        name: asText(row["title"] || row["name"]),
        slug: asText(row["original_title"] || row["original_name"]),
        year: Number(yearOf(row)),
      }));
      const hit = tmdbBest(hits, kind, titles, Number(year) || 0);
      if (hit) yield hit.id;
    }
}

/** TMDB's number of a title; empty when it has none of that name and year. */
export async function numberOf(sought: Sought): Promise<string> {
  for (const one of readings(sought)) for await (const id of numbers(one)) return id;
  return "";
}

async function find(sought: Sought): Promise<TmdbInfo | null> {
  let best: TmdbInfo | null = null;
  for await (const id of numbers(sought)) {
    const info = await details(sought.serie ? "tv" : "movie", id);
    if (!best || info.plot) best = info;
    if (best.plot) return best;
  }
  return best;
}

const lookups = together<TmdbInfo | null>(500);

/** All that TMDB tells of a title; null when it has none of that name and year, or when there is no usable key. */
export async function lookup(sought: Sought): Promise<TmdbInfo | null> {
  if (!hasKey() || !sought.title) return null;
  try {
    for (const one of readings(sought)) {
      const found = await lookups(`${one.serie ? "t" : "m"}:${one.title}|${one.year ?? ""}`, () => find(one));
      if (found) return found;
    }
  } catch (e) {
    if ((e as Error).message !== REFUSED) throw e;
  }
  return null;
}

const collections = together<KnownTitle[]>(100);

/** The films of a collection, each under its French and its original title. */
export async function collectionParts(id: string | number): Promise<KnownTitle[]> {
  if (!hasKey() || !id) return [];
  return collections(String(id), async () => {
    const { parts } = await ask(`/collection/${encodeURIComponent(id)}`);
    return rowsOf(parts).flatMap((film) =>
      [film["title"], film["original_title"]]
        .map(asText)
        .filter(Boolean)
        .map((t) => ({ t, y: yearOf(film), serie: false })),
    );
  });
}
