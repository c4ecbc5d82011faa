import { today } from "./lib/kids";
import { titleInfo } from "./lib/title";
import { refresh, type UpcomingEpisode, upcoming } from "./lib/upcoming";
import { getJson } from "./outside";
import { opt, S, setOpt } from "./store";
import type { CatalogItem } from "./types/catalog";

export { dayLabel, type UpcomingEpisode } from "./lib/upcoming";

let running = false;

/**
 * Looks up what is due of the series that the user follows, and says so when that changed the rows of the home. Without
 * a key for TMDB nothing happens.
 */
export async function upcomingRefresh(series: readonly CatalogItem[]): Promise<void> {
  if (!S.tmdb || running) return;
  running = true;
  try {
    const cache = await refresh(getJson, S.tmdb, series, opt("upc"), titleInfo);
    void setOpt("upc", cache);
  } finally {
    running = false;
  }
}

/** The followed series with an episode to come, the nearest first. */
export const upcomingList = (series: readonly CatalogItem[]): UpcomingEpisode[] =>
  upcoming(series, opt("upc"), today());
