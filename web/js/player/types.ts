import type { ItemId } from "../types/catalog";
import type { PlaybackFailure, PlayItem, ProbeInfo, Reason } from "../types/playback";

/**
 * How a title is read: by the HLS or the MPEG-TS player, by the media element alone, or through the host's engine,
 * which serves a whole title ("tx") or a live stream with its sound converted ("txts").
 */
export type Mode = "hls" | "ts" | "native" | "tx" | "txts";
export type PlayerState = "idle" | "loading" | "playing" | "buffering" | "reconnecting" | "error";

/** What the player tells, by event. */
export interface PlayerSignals {
  state: { s: PlayerState; msg: string };
  meta: undefined;
  time: undefined;
  tracks: undefined;
  levels: undefined;
  mode: undefined;
  /** A film or episode reached its end. */
  ended: undefined;
  /** A notice for the user. */
  warn: string;
  /** The last picture, to show while the stream is away. */
  freeze: HTMLCanvasElement;
  /** A recovery begins; its reason. */
  recover: Reason;
  fail: PlaybackFailure;
  /** The provider has this channel out of service. */
  dead: ItemId;
  /** The channel's sound needs the host's engine: remember it. */
  afx: ItemId;
}

/** A title in the host's engine. It outlives seeks and reloads. */
export interface EngineSession {
  url: string;
  info: ProbeInfo;
  /** The second of the title that was asked for last, and where the engine's present stream begins. */
  t: number;
  off: number;
  ai: number;
  /** 1 when the picture is converted too. */
  vt: 0 | 1;
}

/** A stretch of a live stream that can be watched again, in the media element's time. */
export interface LiveWindow {
  start: number;
  end: number;
  cur: number;
}

export interface AudioTrackEntry {
  i: number;
  lang: string;
  label: string;
  on: boolean;
}

export interface PlayerStats {
  mode: string;
  res: string;
  dropped: number;
  total: number;
  buffer: string;
  bw: string;
  level: string;
  fails: number;
  state: PlayerState;
  alt: number;
  urls: number;
  audioBytes: number | "–";
}

/** The player's own copy of an item, with what it learns about it. */
export interface LoadedItem extends PlayItem {
  /** Only the host's engine plays this title. */
  forceTx?: boolean;
  hevc?: boolean;
  /** A seek was already tried twice. */
  sk?: boolean;
  /** Filed as a film, it is a channel: its list lets go of what has passed, and no place in it can be kept. */
  endless?: boolean;
}

interface ElementTrack {
  language: string;
  label: string;
  enabled: boolean;
}
/** What some web views offer on a video element beyond the standard. */
export type Video = HTMLVideoElement & {
  audioTracks?: ArrayLike<ElementTrack>;
  webkitDecodedFrameCount?: number;
  webkitAudioDecodedByteCount?: number;
  mozHasAudio?: boolean;
};
