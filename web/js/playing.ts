import type { Player } from "./player";
import type { CatalogItem } from "./types/catalog";
import type { EpisodeContext } from "./types/ctx";
import type { PlayItem } from "./types/playback";

/* What plays, and the connections to providers. `app/offer` fills both before anything is drawn. */

interface Playing {
  /** The page's own. On some devices the host's player shows the picture in its place. */
  readonly player: Player;
  /** The channel or film, or the last channel. */
  readonly cur: CatalogItem | null;
  readonly epCtx: EpisodeContext | null;
  /** Something plays, wherever this device shows it. */
  now(): boolean;
  /** The address that the page's player has. */
  url(): string | undefined;
  /** It comes from a provider, and not from what this device has recorded, also while he sends nothing. */
  reads(): boolean;
  /** What a player is given for an entry: a channel that is being recorded comes from the recording. */
  itemFor(c: CatalogItem): PlayItem;
  /** Durations as the provider gives them, by address, in seconds. */
  readonly lengths: Map<string, number>;
  /** It is to stop with the title. */
  endsWithTitle(): boolean;
  /** Digits of a channel number are being typed. */
  awaitsNumber(): boolean;
}

interface Connections {
  /** Those that this device holds now, that of its player included: all, or those to the subscription of an entry. */
  held(c?: CatalogItem): number;
  /** What the account allows, that of what plays before any other; 0 when nobody knows. */
  most(): number;
  /** What the subscription of an entry itself allows; 0 when nobody knows. */
  limitOf(c?: CatalogItem | null): number;
  /** Another one is allowed, as far as anybody knows. */
  free(): boolean;
  /** For what nobody asked for: the entry's subscription has one for it, and one more for other devices. */
  spare(c: CatalogItem): boolean;
  /** Whether the subscription surely allows a second one to what plays. */
  second(): boolean;
}

export const playing = {} as Playing;
export const connections = {} as Connections;
