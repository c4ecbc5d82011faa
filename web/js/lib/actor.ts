import type { CatalogItem } from "../types/catalog";
import { plain, spelt, vodKey, vodKeyOf } from "./names";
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

/** The items that are among these titles, in catalogue order, for each title the first that passes `test`. */
export function matchCatalog(
  items: readonly CatalogItem[],
  titles: readonly Pick<KnownTitle, "t" | "serie">[],
  test: (item: CatalogItem) => boolean = () => true,
): CatalogItem[] {
  /** Each way to write a title leads to all of them. */
  const wanted = { film: new Map<string, string[]>(), serie: new Map<string, string[]>(), live: undefined };
  for (const { t, serie } of titles) {
    const parts = titleParts(t);
    for (const title of parts) if (title.length > 1) wanted[serie ? "serie" : "film"].set(title, parts);
  }
  return items.filter((c) => {
    const left = wanted[c.type ?? "live"];
    const parts = left?.get(titlePart(vodKeyOf(c)));
    if (!parts || !test(c)) return false;
    for (const title of parts) left!.delete(title);
    return true;
  });
}
