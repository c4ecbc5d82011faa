import { attr, scan } from "../scan";
import { htmlText, tmdbPageHits } from "../title";
import { asText, type Row, rowsOf } from "../told";
import { isLatin, titleScore, unique } from "./rank";

/* What TMDB and providers tell of a title's trailers. */

export interface TrailerEntry {
  /** The video's number on the trailers' site. */
  id: string;
  title: string;
  /** French (dubbed or not), English, or the original language. */
  lang: "fr" | "en" | "vo";
  /** TMDB, the trailers' site, or the provider. */
  src: "tmdb" | "yt" | "prov";
}

/** What a provider's sheet says that helps to find the trailer; empty texts when nothing. */
export interface ProviderHints {
  ytId: string;
  tmdbId: string;
  orig: string;
}

type Video = Pick<TrailerEntry, "id" | "title">;

export function provHints(info?: Row | null): ProviderHints {
  const first = (...fields: string[]) => fields.map((f) => asText(info?.[f])).find(Boolean) ?? "";
  const video = first("youtube_trailer", "trailer");
  const tmdbId = first("tmdb_id", "tmdb");
  const orig = first("o_name", "original_name", "originalTitle");
  return {
    ytId: /(?:^|v=|embed\/|youtu\.be\/)([\w-]{11})(?=[?&#]|$)/.exec(video)?.[1] ?? "",
    tmdbId: /^[1-9]\d{0,8}$/.test(tmdbId) ? tmdbId : "",
    orig: orig.length > 1 && orig.length < 120 ? orig : "",
  };
}

/** A film or series in a search, by one of its names. */
export interface Hit {
  id: string;
  title: string;
  /** Empty when unknown. */
  year: string;
}

/** By how many years a hit may be wrong, and what that is worth. */
const YEARS_OFF = [8, 5, 1];

/** The hit that is the title sought, if any. `year` is empty when unknown. */
export function bestHit<H extends Hit>(hits: readonly H[], title: string, year: string): H | null {
  let best: H | null = null;
  let top = 0;
  for (const [i, hit] of hits.entries()) {
    const much = titleScore(hit.title, title);
    if (titleScore(title, hit.title) < 0.99 || much < 0.6) continue;
    const off = year && hit.year ? (YEARS_OFF[Math.abs(Number(year) - Number(hit.year))] ?? -8) : 0;
    const score = 10 + 4 * much - 0.3 * i + off;
    if (score > top) [best, top] = [hit, score];
  }
  return best;
}

// The interface, for users who have a key

export type GetJson = (url: string) => Promise<unknown>;

export function tmdbApi(getJson: GetJson, key: string) {
  return async (path: string, query: Record<string, string>): Promise<Row[]> => {
    const keys = new URLSearchParams({ api_key: key, ...query });
    return rowsOf(
      ((await getJson(`https://api.themoviedb.org/3${path}?${keys}`)) as Row | null)?.["results"],
    );
  };
}

export const originalOf = (record: Row): string =>
  asText(record["original_title"]) || asText(record["original_name"]);

/** The record of a title among the answers to its search. */
export function recordOf(records: readonly Row[], title: string, year: string): Row | undefined {
  const hits = (name: (r: Row) => string) =>
    records.map((record) => ({
      record,
      id: asText(record["id"]),
      title: name(record),
      year: (asText(record["release_date"]) || asText(record["first_air_date"])).slice(0, 4),
    }));
  const shown = hits((r) => asText(r["title"]) || asText(r["name"]));
  return (bestHit(shown, title, year) ?? bestHit(hits(originalOf), title, year))?.record;
}

/** The trailers and teasers in a list of videos, trailers first. */
export function trailersIn(videos: readonly Row[]): Video[] {
  const good = videos.filter((v) => v["site"] === "YouTube" && /Trailer|Teaser/.test(asText(v["type"])));
  return [...good.filter((v) => v["type"] === "Trailer"), ...good.filter((v) => v["type"] !== "Trailer")]
    .map((v) => ({ id: asText(v["key"]), title: asText(v["name"]) }))
    .filter(({ id }) => id);
}

// The public pages, for all others

const VIDEO_ID = /^[\w-]{11}$/;

/** The video that a link opens. */
function videoOf(tag: string): Video | undefined {
  const id = attr(tag, "data-id");
  if (!VIDEO_ID.test(id) || attr(tag, "data-site") !== "YouTube") return;
  return { id, title: htmlText(attr(tag, "data-title")) };
}

/** The videos that a page of TMDB links to. */
export function tmdbVideos(html?: string | null): Video[] {
  const page = scan(html ?? "");
  const found: Video[] = [];
  for (let tag = page.to(/\sdata-site=/); tag; tag = page.to(/\sdata-site=/)) {
    const video = videoOf(tag);
    if (video?.title) found.push(video);
  }
  return unique(found);
}

/** The trailer behind the button of a title's page. */
export function tmdbPlayTrailer(html?: string | null): Video | null {
  const page = scan(html ?? "");
  for (let tag = page.to(/\sdata-site=/); tag; tag = page.to(/\sdata-site=/)) {
    const video = /\bplay_trailer\b/.test(attr(tag, "class")) && videoOf(tag);
    if (video) return { ...video, title: video.title || "Bande-annonce" };
  }
  // Older pages have a sign in its place.
  const [, tag] = /(<[a-z][^<>]*>)\s*<span[^<>]*\sclass="glyphicons play\b/i.exec(html ?? "") ?? [];
  const video = tag ? videoOf(tag) : undefined;
  return video?.title ? video : null;
}

/** The original title that a title's page tells. */
export const tmdbOrigTitle = (html?: string | null): string =>
  htmlText(
    /(?:(?:titre|nom) d.{1,8}origine|original (?:title|name))\s*(?:<\/(?:bdi|strong|b)>\s*)+([^<]*)/i.exec(
      html ?? "",
    )?.[1],
  );

export interface SearchHit extends Hit {
  orig: string;
}

/** The results of one kind on a search page. */
export const tmdbSearchHits = (html: string | null | undefined, kind: "movie" | "tv"): SearchHit[] =>
  tmdbPageHits(html)
    .filter((hit) => hit.kind === kind && hit.name)
    .map(({ id, name, slug, orig, year }) => ({
      id,
      title: name,
      year: year ? String(year) : "",
      orig: orig && isLatin(orig) ? orig : slug,
    }));
