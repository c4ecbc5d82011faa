import type { CatalogItem } from "../../types/catalog";
import type { GuideMaps, Programme } from "../../types/guide";
import { tidy, titleIn } from "../epgtidy";

const tidied = new WeakSet<Programme[]>();

/** The tidy list of a guide id; nothing when the guide doesn't know it. Each list is tidied at its first reading. */
export function listAt(E: GuideMaps["E"], key: string): Programme[] | undefined {
  const list = key && Object.hasOwn(E, key) ? E[key] : undefined;
  if (!list || tidied.has(list)) return list;
  const clean = tidy(list);
  tidied.add(clean);
  E[key] = clean;
  return clean;
}

/** Whether that list would hold anything, without tidying it. */
export function hasAny(E: GuideMaps["E"], key: string): boolean {
  const list = key && Object.hasOwn(E, key) && E[key];
  return !!list && (tidied.has(list) ? list.length > 0 : list.some(titleIn));
}

const empty = (): GuideMaps => ({ E: Object.create(null), N: Object.create(null), I: Object.create(null) });

/**
 * Makes one guide of several: of programmes the first one wins, of names and logos the last. It stops after every 400 channels, so that the caller can
 * let the page breathe, and returns the maps at the end.
 *
 * When a link failed or its guide came cut short, give the guide in memory as `before`: its programmes that begin
 * at `since` or later fill in where the new ones end.
 */
export function* mergeGuides(
  guides: readonly GuideMaps[],
  before?: GuideMaps,
  since = 0,
): Generator<void, GuideMaps, void> {
  const all = empty();
  let n = 0;
  const mixed = new Map<string, Programme[][]>();
  for (const g of guides) {
    for (const [id, list] of Object.entries(g.E)) {
      const lists = mixed.get(id);
      if (!lists) mixed.set(id, [list]);
      else if (list.length) lists.push(list);
    }
  }
  for (const [id, lists] of mixed) {
    all.E[id] = lists.length > 1 ? tidy(lists.flat()) : lists[0]!;
    if (++n % 400 === 0) yield;
  }
  for (const [id, list] of Object.entries(before?.E ?? {})) {
    const fresh = all.E[id] ?? [];
    const end = Math.max(since, fresh[fresh.length - 1]?.e ?? 0);
    all.E[id] = [...fresh, ...list.filter((p) => p.s >= end)];
    if (++n % 400 === 0) yield;
  }
  for (const g of before ? [before, ...guides] : guides) {
    Object.assign(all.N, g.N);
    Object.assign(all.I, g.I);
  }
  return all;
}

/** Programmes that a page takes or gives in a few milliseconds. */
const PART = 2500;

/** The channels of a guide, a few at a time: whatever crosses to a worker or back at once is copied at once. */
export function* inParts(E: GuideMaps["E"]): Generator<GuideMaps["E"], void, void> {
  let part: GuideMaps["E"] = Object.create(null);
  let n = 0;
  for (const [id, list] of Object.entries(E)) {
    part[id] = list;
    n += 1 + list.length;
    if (n < PART) continue;
    yield part;
    part = Object.create(null);
    n = 0;
  }
  if (n) yield part;
}

/**
 * The guide in a stored record, empty when there is none. Older versions stored the programmes alone, under ids as
 * the guides wrote them, and once had a public guide to fall back on.
 */
export function storedGuide(record: unknown): GuideMaps {
  const all = empty();
  if (typeof record !== "object" || !record) return all;
  const { v, E, N, I } = record as Partial<GuideMaps> & { v?: number };
  for (const [id, list] of Object.entries((v === 2 ? E : record) ?? {})) {
    if (!Array.isArray(list) || id.startsWith("pub:")) continue;
    const key = id.toLowerCase();
    all.E[key] = all.E[key]?.concat(list) ?? list;
  }
  if (v === 2) {
    Object.assign(all.N, N);
    Object.assign(all.I, I);
  }
  return all;
}

/** True when the guide serves enough of the first channels (15 %) to be theirs, or when there are none to serve. */
export function covers(channels: Iterable<CatalogItem>, served: (c: CatalogItem) => boolean): boolean {
  let seen = 0;
  let had = 0;
  for (const c of channels) {
    if (served(c)) had++;
    if (++seen === 400) break;
  }
  return had >= seen * 0.15;
}

/** When the guide ends for half of the first channels. `endOf` gives 0 for a channel without programmes. */
export function guideEnd(channels: Iterable<CatalogItem>, endOf: (c: CatalogItem) => number): number {
  const ends: number[] = [];
  let seen = 0;
  for (const c of channels) {
    const end = endOf(c);
    if (end) ends.push(end);
    if (++seen === 300) break;
  }
  return ends.sort((a, b) => a - b)[ends.length >> 1] ?? 0;
}
