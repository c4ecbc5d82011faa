import { hear } from "../../js/changes";
import { asShown } from "../../js/i18n";
import { add, cancel } from "../../js/lib/perf";
import { onAirInfo } from "../../js/lib/playerinfo";
import { robAdd } from "../../js/lib/robday";
import { MINUTE } from "../../js/lib/units";
import { decPw, getPos, opt, setOpt } from "../../js/store";
import type { Source } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { Picture, PlayerEvent, PlayerRequest, PlayerStateMsg } from "../../js/types/playback";
import { hours, timeFr } from "../../js/util";

/*
 * The host's own player, which shows the picture on phones and televisions: what it is told with every title, and what
 * it tells that means the same wherever the user started it.
 */

/** The user's choices, sent with every title. */
export const playerOptions = () =>
  ({
    skip: opt("skip"),
    audioLang: opt("audioLang"),
    stability: opt("stability"),
    tshift: opt("tshift"),
    normalize: opt("normalize"),
    avOffset: Number(opt("avOffset")) || 0,
    audioDesc: opt("audioDesc"),
    subSize: opt("subSize"),
    introSkip: opt("introSkip"),
    autoNext: opt("autoNext"),
    showNum: opt("showNum"),
    osKey: decPw(opt("osKey")).trim(),
  }) satisfies Partial<PlayerRequest>;

declare global {
  /** Whether the next channel may be prepared now. The player asks before it does. */
  var __andZapAhead: (() => boolean) | undefined;
  /** Connections that the subscription has left beside what plays; nothing when nobody knows. */
  var __andLeft: (() => number | undefined) | undefined;
}

/**
 * Whether a second connection may prepare the next channel: by choice, or where the subscription allows three besides
 * those of the recordings.
 */
export function zapAhead(source: Source | null | undefined, recordings: number): boolean {
  const choice = opt("zapFast");
  return choice === "on" || (choice === "auto" && (source?.info?.maxc ?? 0) - recordings >= 3);
}

/** So many places of a film, each within a minute of the one before, are told regularly. */
const REGULAR = 5;
/** What the player says itself of a pause; how many places of the film it told in a row, and when the last one. */
let paused: boolean | undefined;
let lastPlaces = { n: 0, at: 0 };
let picture: Picture = "open";
hear("playing", () => {
  paused = undefined;
  lastPlaces = { n: 0, at: 0 };
  picture = "open";
});

/**
 * The viewer has paused what the host's player shows. Of a player that doesn't say so, a film is taken for paused when
 * its place was told regularly, and then not for a minute: one that tells it rarely may be playing.
 */
export const isPaused = (): boolean =>
  paused ?? (lastPlaces.n >= REGULAR && Date.now() - lastPlaces.at > MINUTE);

/** How the picture of the host's player does. */
export const hostPicture = (): Picture => picture;

type Handlers = { [T in PlayerEvent["t"]]?: (e: Extract<PlayerEvent, { t: T }>) => unknown };

export interface Listener extends Omit<Handlers, "pos" | "ended"> {
  /** Remembers where a film or episode is, in seconds; at its end that is its length. */
  keep(url: string, t: number, d: number): void;
  ended(): void;
}

const lengthOf = (url: string): number => getPos(url)?.d || 0;

/** What becomes of the player's events. Those that mean the same everywhere are dealt with here. */
export function onPlayer({ keep, ended, ...own }: Listener): (event: PlayerEvent) => void {
  const shared: Handlers = {
    robust: ({ id }) => robAdd(id),
    stat({ kbps = 0, picture: seen = kbps > 0 ? "plays" : "open", ...said }) {
      paused = said.paused;
      picture = seen;
      globalThis.__vynPlState = { kbps, at: Date.now() };
    },
    perf({ k, ms }) {
      cancel(k);
      add(k, ms);
    },
    opt({ k, v }) {
      if (k === "normalize" || k === "subSize") void setOpt(k, v as never);
    },
    pos({ url, pos, dur }) {
      const at = Date.now();
      lastPlaces = { n: at - lastPlaces.at > MINUTE ? 1 : lastPlaces.n + 1, at };
      if (pos > 5) keep(url, pos, dur || lengthOf(url));
    },
    ended({ url }) {
      const d = lengthOf(url);
      if (d) keep(url, d, d);
      ended();
    },
  };
  return (event) => {
    for (const handlers of [shared, own as Handlers])
      (handlers[event.t] as ((e: PlayerEvent) => unknown) | undefined)?.(event);
  };
}

/** Shows something over the picture: the state of the buttons, or a note. */
export function tellPlayer(message: PlayerStateMsg): void {
  try {
    globalThis.VynAndroid?.playerState?.(JSON.stringify({ ...message, msg: asShown(message.msg) }));
  } catch {}
}

/** What the player's banner shows of a channel, but for the line of the present programme. */
export const bannerOf = (now?: Programme | null, next?: Programme | null) => ({
  next: next ? `${hours(next)} · ${next.t}` : "",
  ...onAirInfo(now, next),
  xs: next ? timeFr(next.s) : "",
});
