import type { CatalogItem } from "../types/catalog";
import { isSep, liveKeyOf, qualityRank, type VersionPref, versionScore, vodKeyOf } from "./names";
import { finish } from "./steps";
import { TextMap } from "./textmap";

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

/** The same for all versions of a channel. Empty for what is none: a title line, or a name that says nothing. */
export function channelKeyOf(item: CatalogItem): string {
  const key = isSep(item) ? "" : liveKeyOf(item);
  return key.endsWith("||") ? "" : key;
}

export const isSd = ({ name }: CatalogItem): boolean => qualityRank(name) === 0;
export const isHd = ({ name }: CatalogItem): boolean => qualityRank(name) >= 2;

type Test = (item: CatalogItem) => boolean;

/** What the versions of a channel or title come to: one stands for them all, and SD ones may have to give way. */
export interface Standing {
  first: CatalogItem;
  noSd: boolean;
}

/**
 * Decides it for some `versions`, the best one first. `may` tells which of them may stand for the others: where none passes
 * the first test, the next one counts. What `isHidden` by itself stands for none, but keeps SD ones away all the same.
 */
export function standing(
  versions: readonly CatalogItem[],
  hidesSd: boolean,
  may: readonly Test[] = [() => true],
  isHidden: Test = () => false,
): Standing {
  const counts = may.find((test) => versions.some(test));
  const noSd = hidesSd && !!counts && versions.some((v) => isHd(v) && counts(v));
  const fits: Test = (v) => !(noSd && isSd(v)) && !isHidden(v);
  for (const test of may) {
    const first = versions.find((v) => fits(v) && test(v));
    if (first) return { first, noSd };
  }
  return { first: versions[0]!, noSd };
}

/** Items between two stops. */
const STEP = 200;

/** The items of each key, in the order of the first ones. */
function* groupBy<T>(items: readonly T[], keyOf: (item: T) => string): Generator<void, T[][]> {
  const groups: T[][] = [];
  const byKey = new TextMap<T[]>([], items.length);
  let n = 0;
  for (const item of items) {
    if (++n % STEP === 0) yield;
    const key = keyOf(item);
    const group = byKey.get(key);
    if (group) group.push(item);
    else byKey.set(key, (groups[groups.length] = [item]));
  }
  return groups;
}

/**
 * Gives each channel its other versions in `_dups`; with `hide` only the best of each group stays in the list, with
 * `noSd` no SD one beside an HD one. It stops now and then, and no channel is without its versions meanwhile.
 */
export function* mergeLiveSteps(
  live: CatalogItem[],
  hide = true,
  maxRank = 4,
  noSd = false,
): Generator<void, { list: CatalogItem[]; hidden: CatalogItem[] }> {
  const lesser = new Set<CatalogItem>();
  let n = 0;
  for (const group of yield* groupBy(live, channelKeyOf)) {
    if (++n % STEP === 0) yield;
    if (group.length < 2 || !channelKeyOf(group[0]!)) {
      for (const item of group) if (item._dups) item._dups = undefined;
      continue;
    }
    group.sort(versionOrder(maxRank));
    const best = group.slice(0, MAX_BACKUPS + 1);
    for (const item of group) item._dups = best.filter((other) => other !== item).slice(0, MAX_BACKUPS);
    const now = standing(group, noSd);
    for (const item of group) if (hide ? item !== now.first : now.noSd && isSd(item)) lesser.add(item);
  }
  if (!lesser.size) return { list: live, hidden: [] };
  return { list: live.filter((item) => !lesser.has(item)), hidden: live.filter((item) => lesser.has(item)) };
}

/** The same without a stop. */
export const mergeLive = (...of: Parameters<typeof mergeLiveSteps>) => finish(mergeLiveSteps(...of));

/**
 * The films and series that exist in 2 versions or more, each group from the most suitable version down. It stops now
 * and then.
 */
export function* versionGroups(
  titles: readonly CatalogItem[],
  pref: VersionPref,
): Generator<void, CatalogItem[][]> {
  const found: CatalogItem[][] = [];
  let n = 0;
  for (const sameType of yield* groupBy(titles, (item) => item.type ?? "")) {
    for (const group of yield* groupBy(sameType, vodKeyOf)) {
      if (group.length < 2 || !vodKeyOf(group[0]!)) continue;
      if (++n % STEP === 0) yield;
      const scored = group.map((item) => ({ item, score: versionScore(item.name, item.group, pref) }));
      found.push(scored.sort((a, b) => b.score - a.score).map(({ item }) => item));
    }
  }
  return found;
}

/**
 * One entry for each film or series, at the place of its first version; the others stand in its `_alts`. It stops now
 * and then, and no entry is without them meanwhile.
 */
export function* mergeVersionSteps(
  titles: readonly CatalogItem[],
  pref: VersionPref,
): Generator<void, CatalogItem[]> {
  const groupOf = new Map<CatalogItem, CatalogItem[]>();
  for (const group of yield* versionGroups(titles, pref)) for (const item of group) groupOf.set(item, group);
  const shown = new Set<CatalogItem>();
  let n = 0;
  for (const item of titles) {
    if (++n % STEP === 0) yield;
    const group = groupOf.get(item);
    const others = group?.[0] === item ? group.slice(1) : undefined;
    if (others || item._alts) item._alts = others;
    shown.add(group?.[0] ?? item);
  }
  return [...shown];
}

/** The same without a stop. */
export const mergeVersions = (...of: Parameters<typeof mergeVersionSteps>) =>
  finish(mergeVersionSteps(...of));
