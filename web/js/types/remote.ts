import type { ItemId } from "./catalog";

/** What a phone shows of what plays. A television tells less of it. */
export interface RemoteState {
  /** Empty when nothing plays. */
  title: string;
  sub: string;
  live: boolean;
  id: ItemId;
  playing: boolean;
  muted?: boolean;
  /** In percent. */
  vol?: number;
  /** Position and duration in whole seconds; 0 when unknown. */
  t?: number;
  d?: number;
  /** The player's own, or "locked". */
  state?: string;
}

/** A channel as phones get it. */
export interface RemoteChannel {
  id: ItemId;
  n: string;
  /** What its provider calls it, where the user gave it a name: he may look for either. */
  o?: string;
  /** Its category. */
  g: string;
  /** A favourite. */
  f: 0 | 1;
  /** Its number; 0 without one. */
  no: number;
}
