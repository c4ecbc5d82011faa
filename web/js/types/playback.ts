import type { ItemId } from "./catalog";
import type { QualitySample } from "./telemetry";

/** Where a film or episode stopped. `m` names the series it belongs to. */
export interface ResumePoint {
  t: number;
  d: number;
  at: number;
  m?: { id?: ItemId; n?: string; logo?: string; k?: string } & Record<string, unknown>;
  sid?: ItemId;
}

export interface HistoryEntry {
  id: ItemId;
  at: number;
  /** The name on the device where it was watched, and the item's portable key. */
  n?: string;
  k?: string;
}

/** Remembered languages and sound delay of a channel, film or series. */
export interface TrackChoice {
  a?: string;
  s?: string;
  d?: number;
  at?: number;
}

/** Query of the online subtitle search. */
export interface SubtitleQuery {
  query: string;
  season?: number;
  episode?: number;
  year?: string | number;
}

/** What is played, in the page's engine and in the host's player. */
export interface PlayItem {
  id: ItemId;
  name: string;
  url: string;
  alt?: string | null;
  alts?: string[];
  altNames?: string[];
  type?: "live" | "film" | "serie" | "replay";
  live: boolean;
  logo?: string;
  group?: string;
  tvg?: string;
  afx?: boolean;
  robust?: boolean;
  aLang?: string;
  ad?: number;
  radio?: boolean;
  key?: string;
  relay?: boolean;
  dur?: number;
  num?: string;
  osq?: SubtitleQuery;
  vost?: boolean;
}

/** A channel in the host's multiview. `alt` and `logo` are empty when there is none. */
export interface MvItem {
  id: ItemId;
  name: string;
  url: string;
  alt: string;
  live: true;
  logo: string;
}

/** What a detached player's window is opened for; `pos` in whole seconds, 0 for a live channel. */
export interface PopoutItem {
  id: ItemId;
  name: string;
  url: string;
  live: boolean;
  pos: number;
  /** When it was detached. */
  at: number;
  /** Whose connection the provider's address takes: see `accountOf`. */
  of?: string;
  /** The provider's address, for when the recording ends from which the channel is watched. */
  own?: string;
}

/** One line of the list that the user zaps through in the host's player. */
export type ZapEntry = Pick<PlayItem, "id" | "name" | "url"> & Partial<PlayItem>;

/** Play request to the host's native player, one per title. */
export interface PlayerRequest {
  item: PlayItem;
  pos: number;
  list: ZapEntry[];
  hasNext?: boolean;
  /** The episode that follows by itself, to be announced while the credits run. */
  next?: Pick<PlayItem, "name" | "logo">;
  skip: number;
  audioLang: string;
  stability: string;
  zapPre?: boolean;
  tshift: boolean;
  normalize: string;
  avOffset: number;
  audioDesc?: boolean;
  subSize: number;
  introSkip: number;
  autoNext: boolean;
  showNum?: boolean;
  osKey: string;
  osLang: string;
  orient?: string;
  decoder?: string;
  /** The screen follows the frame rate of what plays; `afrFix`: it always has this one, Hz. */
  afr?: boolean;
  afrFix?: number;
  backPrev?: boolean;
  vostFr?: boolean;
}

/** How what is watched does: "cut" when its stream was taken away, "open" while that doesn't show. */
export type Picture = "plays" | "cut" | "open";

/** What the host's player reports through `__andPl`. */
export type PlayerEvent =
  | { t: "robust"; id: ItemId }
  /** Every few seconds. Not every player tells whether the viewer has paused it, and how its picture does. */
  | { t: "stat"; kbps?: number; paused?: boolean; picture?: Picture }
  | { t: "perf"; k: string; ms: number }
  | ({ t: "q" } & Partial<QualitySample>)
  | { t: "ok"; id: ItemId }
  | { t: "dead"; id: ItemId }
  | { t: "cut"; why?: string; id?: ItemId }
  | { t: "opt"; k: string; v: unknown }
  | { t: "pos"; url: string; pos: number; dur: number }
  /** What was taken for a film is a channel: there is no place in it to come back to. */
  | { t: "endless"; url: string }
  | { t: "zap"; id: ItemId }
  | { t: "num"; n: number | string }
  | { t: "next" }
  /** The provider no longer has the title under its address, and the viewer asks for the source's list again. */
  | { t: "renew" }
  | { t: "ended"; url: string }
  /** `back`: the viewer took one step back, and didn't leave everything. */
  | { t: "closed"; back?: boolean };

/** Answer of `__andInfo`: what the player's banner shows. */
export interface PlayerInfo {
  now: string;
  next: string;
  pct?: number;
  nt: string;
  ns: number;
  ne: number;
  nd: string;
  ncat: string;
  xt: string;
  xs: string;
  id?: ItemId;
  rec?: boolean;
  fav?: boolean;
  canRec?: boolean;
}

/** Buttons of the host's player, or a note shown over the picture. */
export type PlayerStateMsg =
  | { id: ItemId; rec: boolean; fav: boolean; canRec: boolean; msg: string }
  | { note: true; msg: string; long?: boolean };

/** A small native video placed over a rectangle of the page. */
export interface PreviewRequest {
  id: ItemId;
  name: string;
  url: string;
  alt: string;
  x: number;
  y: number;
  w: number;
  h: number;
  r: number;
  bg: string;
  vw: number;
  vol: number;
  dec: string;
  /** Another device may need the only connection: what breaks off or is refused isn't asked for again. */
  once: boolean;
}

/** One track of a title, as the host's engine describes it. */
export interface ProbeTrack {
  lang: string;
  codec: string;
  title: string;
  /** Channel layout, such as "stereo"; subtitles have none. */
  ch?: string;
  forced?: boolean;
}

/** What the host's engine knows of a title before it plays. */
export interface ProbeInfo {
  ok: boolean;
  /** The cause, when nobody answered. */
  why?: string;
  /** The HTTP status by which the provider refused it. */
  status?: number;
  /** Seconds, 0 when unknown. */
  dur: number;
  video?: { codec: string; w: number } | null;
  audio: ProbeTrack[];
  subs: ProbeTrack[];
  hdr: boolean;
}

/** One subtitle line, times in seconds. */
export interface Cue {
  s: number;
  e: number;
  t: string;
}

/** Why a stream has to be brought back. */
export type Reason =
  /** A channel ended, or the stream player couldn't start. */
  | "eof"
  | "start"
  /** The HLS player, the MPEG-TS player or the video element gave up. */
  | "media"
  | "network"
  | "ts"
  | "video"
  /** A seek led nowhere. */
  | "seek"
  /** The device is on the network again. */
  | "online"
  /** Too little data, none at all, the same passage again, or a picture that stands still. */
  | "starve"
  | "stall"
  | "loop"
  | "freeze";

/** Why the in-page player failed: payload of its `fail` event. */
export interface PlaybackFailure {
  id: ItemId;
  live: boolean;
  /** "saturé": the provider has no connection left. "veille": after a standby, which is nobody's fault. */
  reason: Reason | "saturé" | "veille";
  /** Last HTTP status, 0 when none. */
  code: number;
  mode: string;
  fmt: "ts" | "m3u8" | "";
}
