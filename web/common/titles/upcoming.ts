import { today } from "../../js/lib/kids";
import { titleInfo } from "../../js/lib/title";
import { refresh, type UpcomingEpisode, upcoming } from "../../js/lib/upcoming";
import { opt, S, setOpt } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { hasKey } from "./tmdb";
import { getJson } from "./webservices";

export { dayLabel, type UpcomingEpisode } from "../../js/lib/upcoming";

let running = false;

/**
 * Looks up what is due of the series that the user follows, and says so when that changed the rows of the home. Without
 * a key for TMDB nothing happens.
 */
export async function upcomingRefresh(series: readonly CatalogItem[]): Promise<void> {
  if (!hasKey() || running) return;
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
