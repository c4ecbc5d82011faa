import type { CatalogItem } from "../types/catalog";
import { cleanName, qualBadges, versionLang, yearIn } from "./names";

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
      const known = yearIn(cleanName(c.name));
      if (!known || !inRange(Number(known))) return false;
    }
    if (q && !qualBadges(c.name, c.group).includes(q)) return false;
    return !lang || (versionLang(c.name, c.group) === "vo") === (lang === "vo");
  });
}
