import type { CatalogItem } from "../types/catalog";
import { plain, spelt, vodKey, vodKeyOf } from "./names";
import { versionKey } from "./recmatch";
import type { KnownTitle } from "./title";
import { asText, rowsOf } from "./told";

const API = "https://api.themoviedb.org/3";
const MOST_NAMES = 8;

/** The actors in a provider's cast text: "Anne Morel (Lise), Marc Olin et Sara Vidal". */
export const castNames = (cast: string): string[] =>
  cast
    .replace(/\([^()]*\)/g, " ")
    .split(/[,،、，;/|]|\set\s/)
    .map((name) => name.trim())
    // Two Chinese characters are a whole name.
    .filter((name) => (name.length > 2 || /^\p{Ideographic}{2}$/u.test(name)) && name.length < 40)
    .slice(0, MOST_NAMES);

/** What an actor played in, each title also under its original name. `who` is null for somebody unknown. */
export async function titlesOf(
  getJson: (url: string) => Promise<unknown>,
  key: string,
  name: string,
): Promise<{ who: string | null; titles: KnownTitle[] }> {
  const ask = async (path: string, query = {}) => {
    const keys = new URLSearchParams({ api_key: key, language: "fr-FR", ...query });
    return ((await getJson(`${API}${path}?${keys}`)) ?? {}) as Record<string, unknown>;
  };
  const [person] = rowsOf((await ask("/search/person", { query: name }))["results"]);
  if (!person) return { who: null, titles: [] };
  const credits = await ask(`/person/${encodeURIComponent(asText(person["id"]))}/combined_credits`);
  const titles = rowsOf(credits["cast"]).flatMap((part) => {
    const y = (asText(part["release_date"]) || asText(part["first_air_date"])).slice(0, 4);
    return ["title", "original_title", "name", "original_name"]
      .map((field) => ({ t: asText(part[field]), serie: part["media_type"] === "tv", y }))
      .filter(({ t }) => t);
  });
  return { who: asText(person["name"]) || name, titles };
}

/** The title in a key of `vodKey`: what two films of one name have in common. */
export const titlePart = (key: string): string => key.slice(0, key.lastIndexOf("|"));

/** The year in such a key; 0 when there is none. One that the title keeps may be a part of it: "Wonder Woman 1984". */
export function yearPart(key: string): number {
  const title = titlePart(key);
  const year = key.slice(title.length + 1);
  return title.endsWith(year) ? 0 : Number(year);
}

/** A title as catalogues write it, each in a key's form: some say "Cœur" and others "Coeur", which have different keys. */
export const titleParts = (title: string): string[] => {
  const typed = title.replace(/[œæßøłđı]/gi, (sign) => spelt(sign));
  return [...new Set([title, typed])].map((text) => titlePart(vodKey(text)));
};

/**
 * Whether a name may be one of these titles: the longest word of one begins in it. What `matchCatalog` compares takes
 * long to work out for a whole catalogue, and stays in its memory.
 */
export function mayBeOf(titles: readonly Pick<KnownTitle, "t">[]): (name: string) => boolean {
  const words = titles
    .flatMap(({ t }) => titleParts(t))
    .flatMap((title) => title.split(" ").sort((a, b) => b.length - a.length)[0] || []);
  if (!words.length) return () => false;
  const any = new RegExp(`(?:^|[^a-z0-9])(?:${[...new Set(words)].join("|")})`, "i");
  return (name) => any.test(plain(name));
}

/** How many years two films of one name are apart: from 2 on they aren't the same. An unknown year is the last choice. */
export const yearsApart = (a: number, b: number): number => (a && b ? Math.abs(a - b) : 1.5);

/**
 * The items that are among these titles, in catalogue order, each with its title. For each title it is the nearest in
 * year, else the first, of those that pass `test`. Providers date series by their last season: there no year counts.
 */
export function matchCatalog<T extends KnownTitle>(
  items: readonly CatalogItem[],
  titles: readonly T[],
  test: (item: CatalogItem) => boolean = () => true,
): Map<CatalogItem, T> {
  const wanted = { film: new Map<string, T[]>(), serie: new Map<string, T[]>(), live: undefined };
  // The original title is often the same, or spelt otherwise.
  const once = new Map(titles.map((one) => [`${one.serie || one.y} ${titleParts(one.t).pop()}`, one]));
  for (const one of once.values()) {
    const named = wanted[one.serie ? "serie" : "film"];
    for (const title of titleParts(one.t))
      if (title.length > 1) named.set(title, [...(named.get(title) ?? []), one]);
  }
  const called = (c: CatalogItem) => wanted[c.type ?? "live"]?.get(titlePart(vodKeyOf(c)));
  const near = items.filter((c) => called(c) && test(c));
  const pairs = near.flatMap((c) => {
    const year = c.type === "film" ? yearPart(vodKeyOf(c)) : 0;
    return called(c)!.map((one) => ({ c, one, apart: yearsApart(year, Number(one.y)) }));
  });
  const found = new Map<CatalogItem, T>();
  // Versions of a film are one film.
  const done = new Set<unknown>();
  for (const { c, one, apart } of pairs.sort((a, b) => a.apart - b.apart)) {
    const version = versionKey(c);
    if (apart >= 2 || done.has(one) || done.has(version)) continue;
    done.add(one).add(version);
    found.set(c, one);
  }
  return new Map(near.flatMap((c) => (found.has(c) ? [[c, found.get(c)!]] : [])));
}
