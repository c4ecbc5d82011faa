import { endsAt } from "../lib/episodes";
import { dayOfYear } from "../lib/locale";
import { langBadge, qualBadges, tagOf } from "../lib/names";
import type { CatalogItem } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import type { Episode } from "../types/series";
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
export const isSeen = (p: ResumePoint | null): boolean => !!p?.d && p.t > p.d * 0.92;

/** The episode watched last, by its place; -1 when none was. */
export function lastSeen(list: readonly Episode[], left: Left): number {
  const times = list.map((e) => left(e.url)?.at ?? 0);
  const last = Math.max(0, ...times);
  return last ? times.indexOf(last) : -1;
}

/** Where a series goes on: in the episode watched last, after it when it was seen to its end, or at the first. */
export function wayOn(
  list: readonly Episode[],
  left: Left,
): { i: number; t: number; label: string } | undefined {
  const name = (i: number) => ` · S${list[i]!.s}E${list[i]!.n}`;
  const i = lastSeen(list, left);
  const p = i < 0 ? null : left(list[i]!.url);
  if (p && !isSeen(p)) {
    const t = p.t > 10 ? p.t : 0;
    return { i, t, label: `Reprendre${name(i)}${t ? ` à ${fmtT(t)}` : ""}` };
  }
  if (p && list[i + 1] && !endsAt(list[i]!, list[i + 1]!))
    return { i: i + 1, t: 0, label: `Épisode suivant${name(i + 1)}` };
  return list.length ? { i: 0, t: 0, label: `Lecture${name(0)}` } : undefined;
}
