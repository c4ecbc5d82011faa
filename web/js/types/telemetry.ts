import type { NetInfo } from "./host";
import type { InstallOutcome } from "./updates";

/* What devices tell the maker's panel, for those who agreed and gave its address, and what it may ask of them. */

/**
 * Picture quality of what is being watched, counted from its start. `drop`: pictures lost; `jank`: seconds that lost several;
 * `frz`: seconds without a new one. `und`, `slow` and `modes` are for the host's player alone to tell.
 */
export interface QualitySample {
  drop: number;
  jank: number;
  frz: number;
  und: number;
  slow: number;
  hz: number;
  fps: number;
  h: number;
  dec: string;
  modes?: string;
  /** When the player started, ms. It may have been long before. */
  t0?: number;
}

export interface Watching {
  kind: "live" | "ep" | "film" | "rec";
  title: string;
  ch?: string;
  src?: string;
}

/** One viewing. `kbps` is the last rate that was seen. */
export interface WatchSession extends Required<Watching> {
  wid: string;
  start: number;
  end: number;
  cuts: number;
  restarts: number;
  kbps: number;
  q?: Omit<QualitySample, "t0">;
}

export interface PanelEvents {
  /** From the beginning of the page's load until it tells for the first time. */
  boot: { ms: number };
  update: InstallOutcome;
  crash: { title: string; sig: string; text: string };
  report: { title: string; text: string };
  dead: { ch: string; src: string };
  /** Time until the picture. */
  zap: { ms: number };
  trailer: Record<string, unknown>;
  cut: { ch: string; why: string };
  restart: { ch: string; why: string };
}
export type PanelEventKind = keyof PanelEvents;
export interface PanelEvent {
  k: PanelEventKind;
  at: number;
  d: PanelEvents[PanelEventKind];
}

/** A subscription without what opens it. `base` is for the ping alone, and is never sent. */
export interface SubSummary {
  k: string;
  label: string;
  host: string;
  base: string;
  exp: number;
  maxc: number;
  active: number;
}

export interface LogLine {
  at: number;
  t: string;
}

/** kbit/s, and what was read in MB. */
export interface SpeedResult {
  at: number;
  ping?: number;
  dl?: number;
  mb?: number;
  err?: string;
  type?: string;
}

/** What plays now. */
export interface NowPlaying {
  logo: string;
  kind: string;
  title: string;
  ch: string;
  kbps: number;
  state?: "play";
}

export interface DeviceTold {
  brand: string;
  model: string;
  os: string;
  /** The e-mail of the Google account that is signed in here. */
  google: string;
  info: Record<string, unknown>;
}

/** How it is connected; browsers tell a rate only. */
export type NetTold = NetInfo | { type: NetInfo["type"]; down: number };

export interface PanelCommand {
  id: unknown;
  cmd: string;
  arg?: unknown;
}

/** How well things play, for those who agreed to tell. */
export interface Telemetry {
  watchStart(what: Watching): void;
  watchEnd(): void;
  cut(why: string): void;
  restart(why: string): void;
  ev<K extends PanelEventKind>(kind: K, data: PanelEvents[K]): void;
  qual(sample: Partial<QualitySample>): void;
}
