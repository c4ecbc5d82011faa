import type { ItemId } from "./catalog";

export interface Episode {
  id: string;
  /** Number within its season, and the season. */
  n: number;
  s: number;
  title: string;
  url: string;
  plot?: string;
  /** Seconds. */
  dur?: number;
  img?: string;
}

export interface Season {
  n: number;
  eps: Episode[];
}

/** What a provider tells of a series. */
export interface SeriesInfo {
  info: Record<string, unknown>;
  seasons: Season[];
}

/** The episode of a series that is being watched. Records of other devices may lack some of it. */
export interface SeriesProgress {
  ep: Pick<Episode, "id" | "url"> & Partial<Pick<Episode, "s" | "n" | "title">>;
  at: number;
}

/** By series. */
export type SeriesMarks = Record<ItemId, SeriesProgress>;
