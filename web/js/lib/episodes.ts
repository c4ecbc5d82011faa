import type { ResumePoint } from "../types/playback";
import type { Episode, Season, SeriesProgress } from "../types/series";
import { epPlace } from "./fiche";
import { asText, cutName, isRow, type Row, rowsOf } from "./told";

/* How account servers tell the episodes of a series. */

/** Episodes with their season. Servers list them by season, or in plain lists. */
function listed(answer: unknown): [season: unknown, e: Row][] {
  const found = (answer as { episodes?: unknown } | null)?.episodes;
  if (!Array.isArray(found))
    return Object.entries(found ?? {}).flatMap(([season, list]) =>
      rowsOf(list).map((e) => [season, e] as [unknown, Row]),
    );
  return rowsOf(found.flat()).map((e) => [e["season"] ?? 1, e]);
}

/**
 * The seasons in an answer, in order: the extras, season 0, come last. `base` is where the account's episodes are. `complete` fills in what a server
 * left out, a number of 0 or an empty title, of the episode at place `i` of its season.
 */
export function readSeasons(
  answer: unknown,
  base: string,
  complete: (e: Episode, i: number) => Episode,
): Season[] {
  const seasons = new Map<number, Episode[]>();
  for (const [season, e] of listed(answer)) {
    const id = asText(e["id"]);
    if (!id) continue;
    const about = isRow(e["info"]) ? e["info"] : {};
    const s = Number(season) || 0;
    const eps = seasons.get(s) ?? [];
    seasons.set(s, eps);
    const episode = {
      id,
      s,
      n: Number(e["episode_num"]) || 0,
      title: cutName(asText(e["title"])),
      url: `${base}/${encodeURIComponent(id)}.${asText(e["container_extension"]) || "mp4"}`,
      plot: asText(about["plot"]),
      dur: Number(about["duration_secs"]) || 0,
      img: asText(about["movie_image"]),
    };
    eps.push(complete(episode, eps.length));
  }
  return [...seasons]
    .sort(([a], [b]) => Number(!a) - Number(!b) || a - b)
    .map(([n, eps]) => ({ n, eps: eps.sort((a, b) => a.n - b.n) }));
}

/** Between two episodes the series ends: nobody is led from the story into its extras. */
export const endsAt = (e: Pick<Episode, "s">, next: Pick<Episode, "s">): boolean => !!e.s && !next.s;

/** The episode after another one. */
export function episodeAfter(list: readonly Episode[], e: Episode): Episode | undefined {
  const next = list[list.indexOf(e) + 1];
  return next && !endsAt(e, next) ? next : undefined;
}

export interface WayOn {
  e: Episode;
  /** Seconds to start from. */
  t: number;
  /** It begins the series or a season, was left there, follows the one watched last, or was the last one. */
  how: "first" | "on" | "next" | "over";
}

/** Where a series goes on after the episode watched `last`, which was left at `p`. `isOver`: it was seen to its end. */
export function wayOn(
  list: readonly Episode[],
  last: SeriesProgress["ep"] | undefined,
  p: ResumePoint | null,
  isOver: (p: ResumePoint | null) => boolean,
): WayOn | undefined {
  const [first] = list;
  if (!first || !last) return first && { e: first, t: 0, how: "first" };
  const place = epPlace(last);
  const e =
    list.find(({ id }) => String(id) === String(last.id)) ??
    // A file that the provider replaced has another id, in the same place.
    list.find((one) => place && epPlace(one) === place);
  // It is gone: its season begins anew. Its position says nothing of another episode.
  if (!e) return { e: list.find(({ s }) => s === last.s) ?? first, t: 0, how: "first" };
  if (!isOver(p)) return { e, t: p?.t ?? 0, how: "on" };
  const next = episodeAfter(list, e);
  return next ? { e: next, t: 0, how: "next" } : { e, t: 0, how: "over" };
}

/** How many episodes an answer lists. */
export const countEpisodes = (answer: unknown): number =>
  readSeasons(answer, "", (e) => e).reduce((n, { eps }) => n + eps.length, 0);
