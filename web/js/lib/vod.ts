import type { CatalogItem } from "../types/catalog";
import { normName, normOnce, qualBadges, versionLang, vodKeyOf } from "./names";
import { yearOf } from "./recmatch";
import { titleInfo, titleKey } from "./title";

/** Quick filter of the film and series lists; an empty field asks for nothing. */
export interface VodFilter {
  /** "2020+", "2010-2019" or "<2010". */
  year?: string;
  /** "4K", "FHD" or "HD". */
  q?: string;
  /** "vf" or "vo". */
  lang?: string;
}

function yearTest(range: string): (year: number) => boolean {
  const [from = 0, to = from] = (range.match(/\d+/g) ?? []).map(Number);
  if (range.startsWith("<")) return (y) => y < from;
  if (range.endsWith("+")) return (y) => y >= from;
  return (y) => y >= from && y <= to;
}

/** The films or series that pass a quick filter, in their order; the list itself when nothing is asked for. */
export function filterVod(list: CatalogItem[], f: VodFilter | null | undefined): CatalogItem[] {
  const { year, q, lang } = f ?? {};
  if (!year && !q && !lang) return list;
  const inRange = year && yearTest(year);
  return list.filter((c) => {
    if (inRange) {
      const known = yearOf(c);
      if (!known || !inRange(known)) return false;
    }
    if (q && !qualBadges(c.name, c.group).includes(q)) return false;
    return !lang || (versionLang(c.name, c.group) === "vo") === (lang === "vo");
  });
}

// Sagas

/** Words that a short title shares with too many others to tell a saga. */
const COMMON = /^(?:le|la|les|une?|the|films?|series?|saison|episode)(?: |$)/;

/** What all titles of a saga begin with: "alien" for "Alien : Romulus" and "Alien 3". Empty when there is no telling. */
export function sagaKey(name: string): string {
  const { title } = titleInfo(name);
  const [first = ""] = title.split(/ ?[:–—] | - /);
  const key = titleKey(first === title ? title.replace(/ \d+$/, "") : first);
  const words = key.split(" ").length;
  return key.length < 4 || words > 3 || (words < 3 && COMMON.test(key)) ? "" : key;
}

const kindOf = (c: CatalogItem) => c.type ?? "film";
/** The name of a title as it is compared, kept on the title. */
export const nameKey = (c: CatalogItem): string => (c._nn ??= normOnce(c.name));

/** The other titles of the same saga, the oldest first, each in one version. */
export function sagaRelated(item: CatalogItem, all: readonly CatalogItem[], max = 14): CatalogItem[] {
  const key = sagaKey(item.name);
  if (!key) return [];
  // Taking a title apart is slow: only names that hold the words of the key are worth it.
  const words = normName(key).split(" ");
  const seen = new Set([vodKeyOf(item) || item.id]);
  const found: { c: CatalogItem; year: string }[] = [];
  for (const c of all) {
    if (c === item || kindOf(c) !== kindOf(item) || !words.every((word) => nameKey(c).includes(word)))
      continue;
    const { title, year } = titleInfo(c.name);
    if (!`${titleKey(title)} `.startsWith(`${key} `)) continue;
    const version = vodKeyOf(c) || c.id;
    if (seen.has(version)) continue;
    seen.add(version);
    found.push({ c, year: year || "9999" });
  }
  return found
    .sort((a, b) => Number(a.year) - Number(b.year))
    .slice(0, max)
    .map(({ c }) => c);
}

/**
 * Prepares `n` names from the one at `from` on, for `ms` at the most (0: however long it takes). It answers where to
 * go on.
 */
export function sagaPrep(all: readonly CatalogItem[], from = 0, n = 1500, ms = 0): number {
  const last = Math.min(all.length, from + n);
  const end = ms > 0 ? performance.now() + ms : Number.POSITIVE_INFINITY;
  for (let i = from; i < last; i++) {
    if (i > from && (i - from) % 32 === 0 && performance.now() > end) return i;
    const c = all[i];
    if (c && c.type !== "live") nameKey(c);
  }
  return last;
}
