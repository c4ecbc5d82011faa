import type { ItemId } from "./catalog";

/* What a television's own home screen, search and screensaver are given. Texts are empty when there is nothing to say. */

/** A title to go on with. Times in ms. */
export interface NextCard {
  id: ItemId;
  title: string;
  /** An episode of a series, which `sub` names. */
  ep: boolean;
  sub: string;
  poster: string;
  pos: number;
  dur: number;
  at: number;
}

/** A favourite channel: what is on, and what is on this evening. */
export interface ChannelCard {
  id: ItemId;
  name: string;
  sub: string;
  soir: string;
  logo: string;
}

export interface SaverPoster {
  img: string;
  t: string;
  s: string;
}

export interface IndexedTitle {
  id: ItemId;
  t: string;
  k: "film" | "serie";
  y?: string;
  img?: string;
}
