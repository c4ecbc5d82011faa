import type { ItemId } from "../types/catalog";
import type { CutJournals } from "../types/diagnosis";
import { WEEK } from "./units";

/* What is known of cuts: how often they happened in a week, and which channels keep cutting now. */

export type Counts = Record<string, number>;

export interface CutSummary {
  total: number;
  /** The channels that cut, those that did so most first. */
  chans: { id: ItemId; n: number; last: number; r: Counts; c: Counts }[];
  /** Of these channels, since they are known: only failures are counted by day. */
  reasons: Counts;
  codes: Counts;
  fmt: { ts: number; m3u8: number };
  modes: Counts;
}

const counts = (): Counts => Object.create(null);

function addTo(sum: Counts, more: Counts = {}): void {
  for (const [k, n] of Object.entries(more)) sum[k] = (sum[k] ?? 0) + n;
}

/** The failures of the last seven days. */
export function summarize(journal: CutJournals = {}, now = Date.now()): CutSummary {
  const sum: CutSummary = {
    total: 0,
    chans: [],
    reasons: counts(),
    codes: counts(),
    fmt: { ts: 0, m3u8: 0 },
    modes: counts(),
  };
  for (const [id, { t, d, r, c, f, m }] of Object.entries(journal)) {
    let n = 0;
    for (const [day, times] of Object.entries(d ?? {}))
      if (now - new Date(`${day}T12:00`).getTime() < WEEK) n += times;
    if (!n) continue;
    sum.total += n;
    sum.chans.push({ id, n, last: t || 0, r: r ?? {}, c: c ?? {} });
    addTo(sum.reasons, r);
    addTo(sum.codes, c);
    addTo(sum.modes, m);
    sum.fmt.ts += f?.["ts"] ?? 0;
    sum.fmt.m3u8 += f?.["m3u8"] ?? 0;
  }
  sum.chans.sort((a, b) => b.n - a.n);
  return sum;
}

const WINDOW = 180_000;
const CUTS = 3;

/** Told of every cut of a live channel. True when one has cut three times in three minutes, once for each channel. */
export function cutWatch(): (id: ItemId, now?: number) => boolean {
  let recent: { id: ItemId; at: number }[] = [];
  const reported = new Set<ItemId>();
  return (id, now = Date.now()) => {
    recent = [...recent, { id, at: now }].filter((cut) => now - cut.at <= WINDOW);
    if (reported.has(id) || recent.filter((cut) => cut.id === id).length < CUTS) return false;
    reported.add(id);
    return true;
  };
}
