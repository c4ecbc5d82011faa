import type { CatalogItem } from "../types/catalog";
import { liveKeyOf, qualityRank, type VersionPref, versionScore, vodKeyOf } from "./names";

/** A channel keeps no more others than this: nobody tries so many, and thousands may share one empty name. */
const MAX_BACKUPS = 100;

/** The quality cap of option `prefQuality`. A modest device that wants the best gets Full HD before 4K. */
export function qualityCap(pref: string | undefined, modest = false): number {
  if (pref === "fhd") return 3;
  if (pref === "hd") return 2;
  return modest && (!pref || pref === "best") ? 3 : 4;
}

/** Sorts channel versions: those within the cap from the best down, then the others from the closest to it up. */
export function versionOrder(maxRank = 4): (a: { name: string }, b: { name: string }) => number {
  const place = (name: string): number => {
    const rank = qualityRank(name);
    return rank > maxRank ? rank : -rank;
  };
  return (a, b) => place(a.name) - place(b.name);
}

function groupBy<T, K>(items: readonly T[], keyOf: (item: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

/** Gives each channel its other versions in `_dups`; with `hide` only the best of each group stays in the list. */
export function mergeLive(
  live: CatalogItem[],
  hide = true,
  maxRank = 4,
): { list: CatalogItem[]; hidden: CatalogItem[] } {
  for (const item of live) if (item._dups) item._dups = undefined;
  const lesser = new Set<CatalogItem>();
  for (const group of groupBy(live, liveKeyOf).values()) {
    if (group.length < 2) continue;
    group.sort(versionOrder(maxRank));
    const best = group.slice(0, MAX_BACKUPS + 1);
    for (const item of group) item._dups = best.filter((other) => other !== item).slice(0, MAX_BACKUPS);
    if (hide) for (const item of group.slice(1)) lesser.add(item);
  }
  if (!lesser.size) return { list: live, hidden: [] };
  return { list: live.filter((item) => !lesser.has(item)), hidden: live.filter((item) => lesser.has(item)) };
}

/** The films and series that exist in 2 versions or more, each group from the most suitable version down. */
export function versionGroups(titles: readonly CatalogItem[], pref: VersionPref): CatalogItem[][] {
  const found: CatalogItem[][] = [];
  for (const sameType of groupBy(titles, (item) => item.type).values()) {
    for (const [key, group] of groupBy(sameType, vodKeyOf)) {
      if (!key || group.length < 2) continue;
      const scored = group.map((item) => ({ item, score: versionScore(item.name, item.group, pref) }));
      found.push(scored.sort((a, b) => b.score - a.score).map(({ item }) => item));
    }
  }
  return found;
}

/** One entry for each film or series, at the place of its first version; the others stand in its `_alts`. */
export function mergeVersions(titles: readonly CatalogItem[], pref: VersionPref): CatalogItem[] {
  for (const item of titles) if (item._alts) item._alts = undefined;
  const groupOf = new Map<CatalogItem, CatalogItem[]>();
  for (const group of versionGroups(titles, pref)) {
    for (const item of group) groupOf.set(item, group);
    group[0]!._alts = group.slice(1);
  }
  const shown = new Set<CatalogItem>();
  for (const item of titles) shown.add(groupOf.get(item)?.[0] ?? item);
  return [...shown];
}
