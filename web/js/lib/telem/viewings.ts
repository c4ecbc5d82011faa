import type { QualitySample, Watching, WatchSession } from "../../types/telemetry";
import { MINUTE } from "../units";

const MOST = 20;
/** A shorter look at something is no viewing. */
const SHORT = 20_000;

/** A count as it may be told, whatever a player made of it. */
const count = (v: unknown): number => Math.max(0, Math.min(1e7, Math.round(Number(v) || 0)));
const cut = (v: unknown, most: number): string => String(v ?? "").slice(0, most);

/** What is watched: the viewing that goes on, with its cuts and its picture, and those that nobody was told of yet. */
export class Viewings {
  now: WatchSession | undefined;
  private over: WatchSession[] = [];
  /** What a player had counted when this viewing took it over. */
  private before: Partial<QualitySample> = {};

  start({ kind, title, ch, src }: Watching): void {
    this.end();
    const start = Date.now();
    this.before = {};
    this.now = {
      wid: start.toString(36) + Math.random().toString(36).slice(2, 6).padEnd(4, "0"),
      kind,
      title: cut(title, 150),
      ch: cut(ch, 150),
      src: cut(src, 60),
      start,
      end: 0,
      cuts: 0,
      restarts: 0,
      kbps: 0,
    };
  }

  /** False when nothing was watched. */
  end(): boolean {
    const { now } = this;
    if (!now) return false;
    this.now = undefined;
    const end = Date.now();
    if (end - now.start > SHORT) this.over = [...this.over, { ...now, end }].slice(-MOST);
    return true;
  }

  /** Takes the figures of a player, which counts from its own start. */
  quality(q: Partial<QualitySample>): void {
    const { now } = this;
    if (!now) return;
    const ran = !!q.t0 && now.start - q.t0 > MINUTE;
    if (ran && this.before.t0 !== q.t0) this.before = q;
    const since = (k: "drop" | "jank" | "frz" | "und" | "slow") =>
      count(count(q[k]) - (ran ? count(this.before[k]) : 0));
    now.q = {
      drop: since("drop"),
      jank: since("jank"),
      frz: since("frz"),
      und: since("und"),
      slow: since("slow"),
      hz: Number(q.hz) || 0,
      fps: Number(q.fps) || 0,
      h: count(q.h),
      dec: cut(q.dec, 60),
      ...(q.modes && { modes: cut(q.modes, 40) }),
    };
  }

  /** All that there is to tell, the oldest first. The one that goes on ends now, for whoever reads it. */
  told(): WatchSession[] {
    return [...this.over, ...(this.now ? [{ ...this.now, end: Date.now() }] : [])];
  }

  /** These have arrived. */
  forget(sent: readonly WatchSession[]): void {
    this.over = this.over.filter((v) => !sent.includes(v));
  }
}
