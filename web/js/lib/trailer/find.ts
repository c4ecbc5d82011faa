import type { VideoHit, VideoSearch } from "../../types/host";
import { redact } from "../redact";
import { asText, rowsOf } from "../told";
import { isLatin, isVF, norm, type RankedVideo, rankLoose, rankYoutube, unique, ytQueries } from "./rank";
import {
  bestHit,
  type GetJson,
  originalOf,
  type ProviderHints,
  recordOf,
  type TrailerEntry,
  tmdbApi,
  tmdbOrigTitle,
  tmdbPlayTrailer,
  tmdbSearchHits,
  tmdbVideos,
  trailersIn,
} from "./tmdb";

/** Trailers, the best first, with the original title when the search has learned it. */
export type TrailerList = TrailerEntry[] & { orig?: string };

export interface TrailerSearch {
  title: string;
  /** Empty when unknown. */
  year: string;
  serie: boolean;
  /** The user's own key for TMDB. Without one, its public pages are read. */
  key?: string;
  getText?: (url: string) => Promise<string>;
  getJson?: GetJson;
  /** The host's search on the trailers' site. */
  yt?: (search: VideoSearch) => Promise<VideoHit[]>;
  hint?: ProviderHints | null;
}

/** How a search went, for the diagnostics. */
interface LogEntry {
  at: number;
  title: string;
  year: string;
  orig: string;
  /** What was to be asked on the trailers' site; how many videos came, and how many were good. */
  q: string[];
  n: number;
  kept: number;
  /** How many trailers TMDB had, and why none. */
  tmdb: number;
  why: string;
}

/** The last 20 searches, the newest first. */
export const LOG: LogEntry[] = [];

function note(o: TrailerSearch, found: Found, about: Pick<LogEntry, "q" | "n" | "kept">): void {
  const { title, year } = o;
  const tmdb = found.list.length;
  LOG.unshift({ at: Date.now(), title, year, orig: found.orig, ...about, tmdb, why: found.why });
  LOG.length = Math.min(LOG.length, 20);
}

/** What a search has found so far. */
interface Found {
  list: TrailerEntry[];
  orig: string;
  why: string;
}

type Videos = readonly Pick<TrailerEntry, "id" | "title">[];

function add(
  found: Found,
  videos: Videos,
  lang: TrailerEntry["lang"],
  src: TrailerEntry["src"] = "tmdb",
): void {
  found.list = unique([...found.list, ...videos.map(({ id, title }) => ({ id, title, lang, src }))]);
}

/** Takes the first name that says more than the title sought. */
function learn(o: TrailerSearch, found: Found, name = ""): void {
  if (!found.orig && name && isLatin(name) && norm(name) !== norm(o.title)) found.orig = name;
}

/** French trailers: dubbed, then unmarked, then with subtitles; of each, the official ones first. */
function frenchOrder(videos: Videos): Videos {
  const rank = (v: Videos[number]) =>
    (isVF(v) ? 0 : /vost|sous-titr/i.test(v.title) ? 4 : 2) + (/officiel/i.test(v.title) ? 0 : 1);
  return [...videos].sort((a, b) => rank(a) - rank(b));
}

/** TMDB by its interface. It answers the title's number. */
async function askTmdb(o: TrailerSearch, found: Found, kind: string): Promise<string> {
  if (!o.key || !o.getJson) return "";
  const ask = tmdbApi(o.getJson, o.key);
  const records = await ask(`/search/${kind}`, { language: "fr-FR", query: o.title });
  const record = recordOf(records, o.title, o.year);
  if (!record) return "";
  const id = encodeURIComponent(String(record["id"]));
  learn(o, found, originalOf(record));
  const videos = (language: string) => ask(`/${kind}/${id}/videos`, { language }).then(trailersIn, () => []);
  const [french, english] = await Promise.all([videos("fr-FR"), videos("en-US")]);
  add(found, frenchOrder(french), "fr");
  add(found, english, "en");
  const spoken = String(record["original_language"] ?? "");
  if (!found.list.length && spoken && !/^(?:fr|en)$/.test(spoken)) add(found, await videos(spoken), "vo");
  return id;
}

const SITE = "https://www.themoviedb.org";
const AGAIN = 900;

/** TMDB by its public pages. `id` is the title's number, if known. */
async function readTmdb(o: TrailerSearch, found: Found, kind: "movie" | "tv", id: string): Promise<void> {
  const { getText } = o;
  if (!getText) return;
  const read = (path: string, query: Record<string, string>) =>
    getText(`${SITE}${path}?${new URLSearchParams(query)}`).catch(() => "");

  async function search(): Promise<string> {
    const ask = (query: string) => read(`/search/${kind}`, { language: "fr-FR", query });
    let page = await ask(o.title);
    if (!page) {
      await new Promise((done) => setTimeout(done, AGAIN));
      page = await ask(o.title);
    }
    let hits = tmdbSearchHits(page, kind);
    const simple = norm(o.title);
    if (!hits.length && simple && simple !== o.title.toLowerCase()) {
      page = await ask(simple);
      hits = tmdbSearchHits(page, kind);
    }
    const hit = bestHit(hits, o.title, o.year);
    if (hit) learn(o, found, hit.orig);
    else if (hits.length) found.why = `TMDB : ${hits.length} fiches, aucune pour ce titre`;
    else found.why = page ? `TMDB : page sans résultat (${page.length} o)` : "TMDB injoignable";
    return hit?.id ?? "";
  }

  const own = id || o.hint?.tmdbId || (await search());
  if (!own) return;
  const videos = async (tab: string, language: string) =>
    tmdbVideos(await read(`/${kind}/${own}/videos`, { active_nav_item: tab, language }));
  const [french, english] = await Promise.all([videos("Trailers", "fr-FR"), videos("Trailers", "en-US")]);
  add(found, frenchOrder(french.length ? french : await videos("Teasers", "fr-FR")), "fr");
  add(found, english.length ? english : await videos("Teasers", "en-US"), "en");
  if (found.list.length && found.orig) return;
  const page = await read(`/${kind}/${own}`, { language: "fr-FR" });
  const trailer = tmdbPlayTrailer(page);
  if (trailer && !found.list.length) add(found, [trailer], "vo");
  learn(o, found, tmdbOrigTitle(page));
}

/** How many queries are asked at once: each costs the host a page of megabytes. */
const BATCH = 3;

/** Completes what TMDB has with the trailers' site, the French ones first. */
async function askYoutube(
  o: TrailerSearch,
  found: Found,
  yt: NonNullable<TrailerSearch["yt"]>,
): Promise<void> {
  const year = Number(o.year) || 0;
  const { orig } = found;
  const queries = ytQueries(o.title, o.year, o.serie, orig);
  const ask = async (qs: VideoSearch["qs"]): Promise<VideoHit[]> =>
    rowsOf(await yt({ tt: o.title, yr: o.year, qs }))
      .map(({ id, title }) => ({ id: asText(id), title: asText(title) }))
      .filter(({ id }) => id);
  const rank = (hits: VideoHit[]): RankedVideo[] =>
    unique([o.title, orig].filter(Boolean).flatMap((title) => rankYoutube(hits, title, year, o.serie)));

  let hits: VideoHit[];
  try {
    hits = await ask(queries.slice(0, BATCH));
  } catch {
    return;
  }
  let good = rank(hits);
  if (!good.length) {
    hits = [...hits, ...(await ask(queries.slice(BATCH)).catch(() => []))];
    good = rank(hits);
  }
  // A doubtful trailer is better than none.
  if (!good.length && !found.list.length) good = rankLoose(hits, [orig, o.title].filter(Boolean), year);
  note(o, found, { q: queries.map(({ q }) => q), n: hits.length, kept: good.length });

  const isFrench = (t: Pick<TrailerEntry, "lang">) => t.lang === "fr";
  const videos = (is: (v: RankedVideo) => boolean): TrailerEntry[] =>
    good.filter(is).map(({ id, title, lang }) => ({ id, title, lang, src: "yt" }));
  found.list = unique([
    ...videos((v) => v.vf),
    ...found.list.filter(isFrench),
    ...videos((v) => isFrench(v) && !v.vf),
    ...found.list.filter((t) => !isFrench(t)),
    ...videos((v) => !isFrench(v)),
  ]);
}

const MOST = 8;

/** The trailers of a title, at most 8, from all who may know one. It never rejects. */
export async function findTrailers(o: TrailerSearch): Promise<TrailerList> {
  const found: Found = { list: [], orig: "", why: "" };
  const kind = o.serie ? "tv" : "movie";
  try {
    const id = await askTmdb(o, found, kind);
    if (!found.list.length) await readTmdb(o, found, kind, id);
  } catch (e) {
    // An address in the message would hold the user's key.
    found.why = `TMDB : ${redact((e as Error).message).slice(0, 60)}`;
  }
  learn(o, found, o.hint?.orig);

  const dubbed = found.list.some((t) => t.lang === "fr" && isVF(t));
  if (!o.yt) note(o, found, { q: [], n: 0, kept: 0 });
  else if (!dubbed) await askYoutube(o, found, o.yt);
  if (o.hint?.ytId) add(found, [{ id: o.hint.ytId, title: "Bande-annonce" }], "vo", "prov");
  return Object.assign(found.list.slice(0, MOST), { orig: found.orig });
}
