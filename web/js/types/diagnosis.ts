import type { ItemId } from "./catalog";

/** How the application ended by accident, as the host noted it. */
export interface CrashRecord {
  at: number;
  thread?: string;
  msg: string;
}

/** Something that went wrong, kept for whoever wants to know or to help. */
export interface IncidentReport {
  id: string;
  at: number;
  /** Launches since it was made. */
  boots: number;
  kind: "info" | "crash" | "cuts";
  title: string;
  text: string;
}

/** Failures of a channel: the last one's time, then counts by day, reason, status, container and mode. */
export interface CutJournal {
  t: number;
  d: Record<string, number>;
  r: Record<string, number>;
  c: Record<string, number>;
  f: Record<string, number>;
  m: Record<string, number>;
}
export type CutJournals = Record<ItemId, CutJournal>;

/** One line of a self-test. `ok` null: it only informs. */
export interface CheckLine {
  ok: boolean | null;
  name: string;
  detail: string;
}

/** What a device can do, as far as its host knows. */
export interface DeviceCaps {
  model?: string;
  /** Android's version number. */
  sdk?: number;
  ramMB?: number;
  lowRam?: boolean;
  /** Pixels. */
  dispW?: number;
  dispH?: number;
  hz?: number;
  hdr?: boolean;
  /** Decoders in the hardware. */
  avc?: boolean;
  hevc?: boolean;
  vp9?: boolean;
  av1?: boolean;
  ac3?: boolean;
  eac3?: boolean;
  playServices?: boolean;
  tv?: boolean;
  cast?: boolean;
  voice?: boolean;
  watchNext?: boolean;
  pip?: boolean;
  notif?: boolean;
  keystore?: boolean;
  freeMB?: number;
  /** Kind of network; "aucun" without one. */
  net?: string;
  downMbps?: number;
  /** "system" is the system's own. */
  proxy?: string;
}
