import type { ItemId } from "../types/catalog";
import type { Programme } from "../types/guide";
import { HOUR } from "./units";

/** What the guide and the provider each say of one channel. */
export interface GuideSample {
  id: ItemId;
  /** The guide's list, guide time. */
  xml: readonly Programme[];
  /** The provider's short guide, exact time. */
  api: readonly Programme[];
}

export interface GuideVerdict {
  /** Minutes to add to guide times; null when not sure. */
  offsetMin: number | null;
  sure: boolean;
  /** Channels that show the programmes of another one. */
  bad: ItemId[];
  /** The guide ended where the provider goes on. */
  stale: boolean;
  checked: number;
  matched: number;
}

/** How far guide and provider may be apart and still mean the same broadcast. */
const REACH = 13 * HOUR;
const QUARTER = 15 * 60_000;

/** The title to compare: letters a to z and digits, without the words that only one side adds. */
export const titleKey = (title?: string): string =>
  (title ?? "")
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .replace(/\b(?:en direct|direct|live|inedit|rediffusion|redif|replay|u?hd|fhd|4k)\b/g, " ")
    .replace(/[^a-z0-9]+/g, " ")
    .trim();

export interface Delta {
  /** Guide start less provider start, minutes, in quarters of an hour. */
  d: number;
  t: string;
}

/**
 * The time between guide and provider, for each title that both have. A title that comes back within hours (news,
 * weather) tells no time, but counts as common.
 */
export function deltas(xml: readonly Programme[], api: readonly Programme[]): Delta[] & { common: number } {
  const starts = new Map<string, number[]>();
  for (const p of xml) {
    const t = titleKey(p.t);
    if (t.length < 2) continue;
    const same = starts.get(t);
    if (same) same.push(p.s);
    else starts.set(t, [p.s]);
  }
  const out = Object.assign([] as Delta[], { common: 0 });
  for (const p of api) {
    const t = titleKey(p.t);
    const same = starts.get(t);
    if (!same) continue;
    out.common++;
    const near = same.filter((s) => Math.abs(s - p.s) <= REACH);
    // Adding 0 turns -0 into 0.
    if (near.length === 1) out.push({ d: Math.round((near[0]! - p.s) / QUARTER) * 15 + 0, t });
  }
  return out;
}

const isOn = (list: readonly Programme[], now: number) => list.some((p) => p.s <= now && p.e > now);

/** Titles in other scripts can't be compared: a channel needs two that can before it is called wrong. */
const comparable = (list: readonly Programme[]) => list.filter((p) => titleKey(p.t).length > 1).length > 1;

/** Compares guide and provider over a few channels. */
export function analyze(samples: readonly GuideSample[], now: number): GuideVerdict {
  const asked = samples
    .filter((s) => s.api.length)
    .map((s) => {
      const found = deltas(s.xml, s.api);
      return { ...s, common: found.common, offsets: new Set(found.map((f) => f.d)) };
    });
  const votes = new Map<number, number>();
  for (const s of asked) for (const d of s.offsets) votes.set(d, (votes.get(d) ?? 0) + 1);
  const matched = [...votes.values()].reduce((sum, n) => sum + n, 0);
  const [best, most] = [...votes].sort(([a, m], [b, n]) => n - m || Math.abs(a) - Math.abs(b))[0] ?? [0, 0];
  const sure = most > 1 && most >= matched * 0.6;

  const wrong = asked.filter(
    (s) =>
      (!s.common || (sure && s.offsets.size > 0 && !s.offsets.has(best))) &&
      comparable(s.xml) &&
      comparable(s.api),
  );
  const live = asked.filter((s) => isOn(s.api, now));
  const holes = live.filter((s) => !isOn(s.xml, now));
  return {
    offsetMin: sure ? 0 - best : null,
    sure,
    bad: wrong.map((s) => s.id),
    stale: live.length > 2 && holes.length * 2 >= live.length,
    checked: asked.length,
    matched,
  };
}
