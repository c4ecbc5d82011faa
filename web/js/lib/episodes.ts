import type { Episode } from "../types/series";

/* How account servers tell the episodes of a series. */

type Row = Record<string, unknown>;
const isRow = (v: unknown): v is Row => typeof v === "object" && v !== null && !Array.isArray(v);
const rowsOf = (v: unknown): Row[] => Object.values(v ?? {}).filter(isRow);
const text = (v: unknown): string => (typeof v === "string" || typeof v === "number" ? String(v) : "");

/** The episodes of each season, in order. Servers list them by season, or in plain lists. */
export function episodeRows(answer: unknown): [season: number, episodes: Row[]][] {
  const listed = (answer as { episodes?: unknown } | null)?.episodes;
  const seasons = new Map<number, Row[]>();
  const add = (season: unknown, e: Row) => {
    if (!text(e["id"])) return;
    const n = Number(season) || 0;
    seasons.set(n, [...(seasons.get(n) ?? []), e]);
  };
  if (Array.isArray(listed)) {
    for (const x of listed)
      for (const e of Array.isArray(x) ? rowsOf(x) : [x].filter(isRow)) add(e["season"] ?? 1, e);
  } else
    for (const [season, list] of Object.entries(listed ?? {})) for (const e of rowsOf(list)) add(season, e);
  return [...seasons].sort(([a], [b]) => a - b);
}

/** What a server tells of an episode, but for its numbers. `base` is where the account's episodes are. */
export function readEpisode(e: Row, base: string): Omit<Episode, "s" | "n"> {
  const about = isRow(e["info"]) ? e["info"] : {};
  const id = text(e["id"]);
  return {
    id,
    title: text(e["title"]),
    url: `${base}/${encodeURIComponent(id)}.${text(e["container_extension"]) || "mp4"}`,
    plot: text(about["plot"]),
    dur: Number(about["duration_secs"]) || 0,
    img: text(about["movie_image"]),
  };
}
