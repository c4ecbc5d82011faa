import { wayOn as onwards } from "../lib/episodes";
import { dayOfYear } from "../lib/locale";
import { langBadge, qualBadges, tagOf } from "../lib/names";
import { seen } from "../lib/resume";
import type { CatalogItem } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import type { Episode, SeriesProgress } from "../types/series";
import { fmtT } from "../util";

/* How a sheet says what is known of a title, its versions and its episodes. */

/** "2026-09-03" as people write it; any other text as it is. */
export function niceDay(text: string): string {
  const day = /^\d{4}-\d\d-\d\d/.exec(text);
  const noon = new Date(`${day}T12:00`);
  return day && Number.isFinite(noon.getTime()) ? dayOfYear(noon) : text;
}

const QUALITIES: Record<string, string> = { "4K": "4K", FHD: "Full HD", HD: "HD" };

/** What sets a version apart from the others of its title: "Full HD HDR · VOSTFR". */
export function versionLabel({ name, group }: CatalogItem): string {
  const badges = qualBadges(name, group);
  const quality = QUALITIES[badges.find((b) => Object.hasOwn(QUALITIES, b)) ?? ""] ?? "Standard";
  const language = langBadge(name, group) || tagOf(name) || tagOf(group);
  return [badges.includes("HDR") ? `${quality} HDR` : quality, language].filter(Boolean).join(" · ");
}

// Episodes

type Left = (url: string) => ResumePoint | null;

/** How much of a video was seen, in whole percent. */
export const share = (p: ResumePoint | null): number =>
  p?.d ? Math.min(100, Math.round((p.t / p.d) * 100)) : 0;

/**
 * The episode watched last. `other` is one that the list may have under another address: of another version, or of a file
 * that was replaced since.
 */
export function lastSeen(
  list: readonly Episode[],
  left: Left,
  other?: SeriesProgress,
): SeriesProgress["ep"] | undefined {
  const times = list.map((e) => left(e.url)?.at ?? 0);
  const last = Math.max(0, ...times);
  if (other && other.at > last) return other.ep;
  return last ? list[times.indexOf(last)] : undefined;
}

/** Where a series goes on: in the episode watched last, after it when it was seen to its end, or at the first. */
export function wayOn(
  list: readonly Episode[],
  left: Left,
  other?: SeriesProgress,
): { i: number; t: number; label: string } | undefined {
  const last = lastSeen(list, left, other);
  const way = onwards(list, last, last ? left(last.url) : null, seen.marked);
  if (!way) return undefined;
  const e = way.how === "over" ? list[0]! : way.e;
  const t = way.t > 10 ? way.t : 0;
  const does = { first: "Lecture", on: "Reprendre", next: "Épisode suivant", over: "Lecture" }[way.how];
  return { i: list.indexOf(e), t, label: `${does} · S${e.s}E${e.n}${t ? ` à ${fmtT(t)}` : ""}` };
}
