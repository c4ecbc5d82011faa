import type { CatalogItem, ItemId } from "../types/catalog";
import { keepNewest } from "./cachegc";
import { dayMonth, shortDayName } from "./locale";
import type { TitleInfo } from "./title";
import { asText, isRow, type Row, rowsOf } from "./told";
import { HOUR } from "./units";

/** What is known of a followed series' next episode. */
export interface Upcoming {
  /** TMDB's number of the series, 0 when it has none of that name. */
  tid: number;
  /** Date as "YYYY-MM-DD", season, episode and title. */
  next: { d: string; s: number; e: number; t: string } | null;
  ended?: boolean;
  /** When this was looked up. */
  at: number;
}
export type UpcomingCache = Readonly<Record<ItemId, Upcoming>>;

/** The episode that a series has next. */
export interface UpcomingEpisode {
  c: CatalogItem;
  next: NonNullable<Upcoming["next"]>;
}

/** It rejects whenever the answer is not a good one: what was known then stays. */
type GetJson = (url: string) => Promise<unknown>;

const API = "https://api.themoviedb.org/3";
const FRESH = 20 * HOUR;
/** Series looked up at a time, and remembered: nobody follows more than a few dozen. */
const MOST = 12;
const KEPT = 200;

export async function refreshOne(
  getJson: GetJson,
  key: string,
  { title, year }: Pick<TitleInfo, "title" | "year">,
  before: Upcoming | undefined,
  now = Date.now(),
): Promise<Upcoming> {
  const ask = async (path: string, query = {}): Promise<Row> => {
    const keys = new URLSearchParams({ api_key: key, language: "fr-FR", ...query });
    const answer = await getJson(`${API}${path}?${keys}`);
    return isRow(answer) ? answer : {};
  };
  let tid = before?.tid || 0;
  if (!tid) {
    const when = year ? { first_air_date_year: year } : {};
    const [found] = rowsOf((await ask("/search/tv", { query: title, ...when }))["results"]);
    tid = Number(found?.["id"]) || 0;
    if (!tid) return { tid, next: null, at: now };
  }
  const series = await ask(`/tv/${tid}`);
  const episode = series["next_episode_to_air"];
  const [d] = (isRow(episode) && /^\d{4}-\d\d-\d\d$/.exec(asText(episode["air_date"]))) || [];
  const next =
    isRow(episode) && d
      ? {
          d,
          s: Number(episode["season_number"]) || 0,
          e: Number(episode["episode_number"]) || 0,
          t: asText(episode["name"]),
        }
      : null;
  return { tid, next, ended: /ended|canceled/i.test(asText(series["status"])), at: now };
}

/**
 * A copy of the cache with what was due looked up: a few series at a time, those first that have waited longest. One that
 * can't be looked up keeps what was known of it, and waits behind the others.
 */
export async function refresh(
  getJson: GetJson,
  key: string,
  series: readonly CatalogItem[],
  cache: UpcomingCache,
  titleOf: (name: string) => Pick<TitleInfo, "title" | "year">,
  now = Date.now(),
): Promise<UpcomingCache> {
  const copy = { ...cache };
  const at = ({ id }: CatalogItem) => copy[id]?.at ?? 0;
  const due = series.filter((c) => !(Math.abs(now - at(c)) < FRESH)).sort((a, b) => at(a) - at(b));
  for (const c of due.slice(0, MOST)) {
    try {
      copy[c.id] = await refreshOne(getJson, key, titleOf(c.name), copy[c.id], now);
    } catch {
      copy[c.id] = { tid: 0, next: null, ...copy[c.id], at: now - FRESH };
    }
  }
  keepNewest(copy, KEPT, ({ at }) => at);
  return copy;
}

/** The series with an episode to come, the nearest first; one that is there in several versions stands once. */
export function upcoming(
  series: readonly CatalogItem[],
  cache: UpcomingCache,
  today = new Date().toISOString().slice(0, 10),
): UpcomingEpisode[] {
  const found = new Map<number, UpcomingEpisode>();
  for (const c of series) {
    const { tid, next } = (Object.hasOwn(cache, c.id) && cache[c.id]) || {};
    if (tid && next && next.d >= today && !found.has(tid)) found.set(tid, { c, next });
  }
  return [...found.values()].sort((a, b) => (a.next.d < b.next.d ? -1 : a.next.d > b.next.d ? 1 : 0));
}

/** A day as people say it: "aujourd'hui", "demain", "jeu. 24 déc.". */
export function dayLabel(day: string, today = new Date()): string {
  const noon = new Date(`${day}T12:00`).getTime();
  const midnight = new Date(today.getFullYear(), today.getMonth(), today.getDate());
  const days = Math.floor((noon - midnight.getTime()) / (24 * HOUR));
  if (days < 1) return "aujourd'hui";
  if (days === 1) return "demain";
  return `${shortDayName(noon)} ${dayMonth(noon)}`;
}
