import type { CatalogItem, ItemId, Source } from "../../types/catalog";
import type { GuideCheck, Programme } from "../../types/guide";
import { analyze, type GuideSample, type GuideVerdict } from "../epgsync";
import { MINUTE } from "../units";
import { ahead, lag, shiftP, type TimeOptions } from "./time";

/** A provider sends its texts in Base64; some send them plain. */
function fromBase64(text: unknown): string {
  const raw = String(text ?? "");
  try {
    const bytes = Uint8Array.from(atob(raw), (c) => c.charCodeAt(0));
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    // "Film" and "NCIS" are valid Base64 too, of signs that no text has. Panels turn some apostrophes into U+0092.
    return /[^\P{Cc}\s\u0080-\u009f]/u.test(text) ? raw : text;
  } catch {
    return raw;
  }
}

/** The programmes in a provider's short guide of one channel, in exact time. */
export function decodeShort(answer: unknown): Programme[] {
  const listings = (answer as { epg_listings?: unknown } | null)?.epg_listings;
  if (!Array.isArray(listings)) return [];
  return listings
    .map((x) => ({
      s: Number(x?.start_timestamp) * 1000,
      e: Number(x?.stop_timestamp) * 1000,
      t: fromBase64(x?.title),
      d: fromBase64(x?.description),
    }))
    .filter((p) => p.s > 0 && p.e > 0);
}

export interface CheckWays {
  /** The provider has a short guide of the channel. */
  canAsk(c: CatalogItem): boolean;
  /** The channel's list under its guide key. */
  listOf(c: CatalogItem): readonly Programme[];
  /** The provider's short guide. It may fail. */
  ask(c: CatalogItem): Promise<readonly Programme[]>;
  /** Some rest for the provider, after each question. */
  rest(): Promise<unknown>;
}

/** Asks the provider about the first 10 channels that can tell something. Those watched most should come first. */
export async function sampleGuide(channels: Iterable<CatalogItem>, ways: CheckWays): Promise<GuideSample[]> {
  const samples: GuideSample[] = [];
  const asked = new Set<ItemId>();
  for (const c of channels) {
    if (asked.size === 10) break;
    if (asked.has(c.id) || !ways.canAsk(c)) continue;
    const xml = ways.listOf(c);
    if (xml.length < 2) continue;
    asked.add(c.id);
    try {
      const api = await ways.ask(c);
      samples.push({ id: c.id, xml, api: api.filter((p) => p.t) });
    } catch {
      // One channel less.
    }
    await ways.rest();
  }
  return samples;
}

export interface GuideOptions extends TimeOptions {
  /** When a check found a channel linked to the wrong guide channel. */
  epgShortIds?: Record<ItemId, number>;
  /** Past kept by the last parse, ms. */
  epgKept?: number;
}

/**
 * Many guides state local time as if it were UTC. One number would then be wrong on the other side of a clock change, so
 * a provider's own zone comes first. While its clock shows UTC, only what was known before tells the two apart.
 */
function inZone(
  samples: readonly GuideSample[],
  zone: string,
  o: GuideOptions,
  now: number,
): (GuideVerdict & { zone: string }) | undefined {
  const offset = ahead(zone, now);
  if (!offset && zone !== o.epgZone) return undefined;
  const there = samples.map((one) => ({ ...one, xml: one.xml.map((p) => shiftP(p, zone)) }));
  const verdict = analyze(there, now);
  return verdict.offsetMin === 0 ? { ...verdict, zone, offsetMin: 0 - offset / MINUTE } : undefined;
}

/** What a check changes among the options. */
export function conclude(
  samples: readonly GuideSample[],
  o: GuideOptions,
  now: number,
  sources: readonly Pick<Source, "on" | "tz">[] = [],
): GuideOptions & { epgSync: GuideCheck } {
  const zones = new Set(sources.flatMap(({ on, tz }) => (on !== false && tz) || []));
  let found: ReturnType<typeof inZone>;
  for (const zone of zones) found ??= inZone(samples, zone, o, now);
  const { offsetMin, sure, bad, stale, checked, matched, zone } = found ?? {
    ...analyze(samples, now),
    zone: "",
  };
  const off = offsetMin ?? o.epgAuto ?? 0;
  return {
    ...(sure && { epgAuto: off, epgZone: zone }),
    ...(bad.length && {
      epgShortIds: Object.fromEntries([
        ...Object.entries(o.epgShortIds ?? {}).filter(([id]) => isMisled(o, id, now)),
        ...bad.map((id) => [id, now]),
      ]),
    }),
    epgSync: { at: now, off, sure, bad: bad.length, checked, matched, stale },
  };
}

/** True for 3 days after a check found the channel linked to the wrong guide channel. */
export function isMisled({ epgShortIds: ids }: GuideOptions, id: ItemId, now: number): boolean {
  // Asked for its value, an object would have the browser keep the id of every channel in a table of its own.
  return !!ids && Object.hasOwn(ids, id) && Math.abs(now - ids[id]!) < 72 * 60 * MINUTE;
}

/** The offset in force needs more past than the last parse kept. */
export const lacksPast = (o: GuideOptions): boolean => lag(o) - (o.epgKept ?? 0) > 15 * MINUTE;

/**
 * Why the guide must be loaded again after a check: it is "stale", or it was parsed with too little "past" for the
 * offset now known. `installed` is when the guide in memory came.
 */
export function needsReread(o: GuideOptions, installed: number, now: number): "stale" | "past" | null {
  const check = o.epgSync;
  if (check?.stale && now - installed > 20 * MINUTE) return "stale";
  return check?.sure && !o.epgOffset && lacksPast(o) ? "past" : null;
}
