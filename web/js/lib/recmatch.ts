import type { CatalogItem, ItemId } from "../types/catalog";
import { isLive } from "./itemrules";
import { cleanOnce, plain, type Text, vodKeyOf, yearIn } from "./names";
import { TextMap } from "./textmap";
import { type TmdbPageHit, tmdbPageHits } from "./title";
import { asText, type Row } from "./told";

/*
 * Between what TMDB says of titles and what the user can watch: its answers as lists, the catalogue by title, and the
 * items that are the same works. Nothing is ever proposed that the catalogue doesn't have.
 */

export type Kind = "movie" | "tv";

/** A title as TMDB lists it, as it is kept. */
export interface RecEntry {
  k: Kind;
  t: string;
  /** Another title: the original one, or that of the page's address. */
  a: string;
  /** 0 when not told. */
  y: number;
}

// What TMDB answers

const isKind = (kind: unknown): kind is Kind => kind === "movie" || kind === "tv";

const entryOf = ({ kind, name, slug, year }: TmdbPageHit): RecEntry => ({
  k: kind as Kind,
  t: name || slug,
  a: slug,
  y: year,
});

/** The titles of a list or of a panel of recommendations, in the page's order. */
export const tmdbWebRecs = (html: string): RecEntry[] => tmdbPageHits(html).map(entryOf);

/** The same for the rows of the interface. `kind` is what they are when they don't say it. */
export const tmdbApiRecs = (rows: readonly Row[], kind: Kind): RecEntry[] =>
  rows.flatMap((row) => {
    const k = row["media_type"] ?? kind;
    const t = asText(row["title"]) || asText(row["name"]);
    const a = asText(row["original_title"]) || asText(row["original_name"]);
    const y = Number.parseInt(asText(row["release_date"]) || asText(row["first_air_date"]), 10) || 0;
    return isKind(k) && t ? [{ k, t, a, y }] : [];
  });

/** What somebody plays in, in the order of his page: a table with a row for each title, its year first. */
export const tmdbPersonCredits = (html: string): RecEntry[] => {
  const found = html.split(/<tr\b/).flatMap((row) => {
    const [hit] = tmdbPageHits(row);
    const [, year] = /\sclass="year"[^<>]*>\s*((?:19|20)\d\d)/.exec(row) ?? [];
    return hit ? [{ ...hit, year: Number(year ?? 0) }] : [];
  });
  return [...new Map(found.map((hit) => [`${hit.kind}${hit.id}`, hit])).values()].map(entryOf);
};

/** The first person that a search found; empty when there is none. */
export const tmdbPersonId = (html: string): string => /\shref="\/person\/(\d+)/.exec(html)?.[1] ?? "";

// The catalogue by title

/** The title to compare, in a form of its own: other keys keep what this one drops, and the other way round. */
export const norm = (title: Text): string =>
  plain(String(title ?? ""))
    .toLowerCase()
    .replaceAll("œ", "oe")
    .replaceAll("æ", "ae")
    .replaceAll("&amp;", "&")
    .replace(/['’`]/g, "")
    .replaceAll("&", " et ")
    // All but the single spaces, which are most of them.
    .replace(/[^a-z0-9 ][^a-z0-9]*| [^a-z0-9]+/g, " ")
    .replace(/^(?:les?|la|the|l) /, "")
    .trim();

/** A tag that still leads a title: "[4K] Dune", "VF | Dune", "VOD: Dune". */
const TAG = /^\s*(?:[|[(]?\s*(?:[a-z]{2,3}|4k|uhd|vod|multi)\s*[|\])]|(?:[a-z]{2,3}|4k|uhd)\b\s*[-:|])\s*/i;

/** The ids of films and series by title. Most have one to themselves. */
export type TitleIndex = Pick<ReadonlyMap<string, ItemId | ItemId[]>, "get">;

/** Items between two stops. */
const STEP = 40;

/** Files the films and series under their titles, each also under the one without a leading tag. It stops often. */
export function* titleIndex(
  items: readonly CatalogItem[],
  titleOf: (name: string) => string,
): Generator<void, TitleIndex> {
  const index = new TextMap<ItemId | ItemId[]>([], items.length);
  const add = (form: string, id: ItemId) => {
    const held = index.get(form);
    if (Array.isArray(held)) held.push(id);
    else index.set(form, held === undefined ? id : [held, id]);
  };
  let n = 0;
  for (const c of items) {
    if (isLive(c)) continue;
    if (++n % STEP === 0) yield;
    const title = titleOf(c.name);
    const form = norm(title);
    if (form.length > 1) add(form, c.id);
    const bare = TAG.test(title) ? norm(title.replace(TAG, "")) : form;
    if (bare.length > 1 && bare !== form) add(bare, c.id);
  }
  return index;
}

/** The item with an id of the index, when it is there, of this kind and may be shown. */
export type Propose = (id: ItemId, kind: Kind) => CatalogItem | null | undefined;

/** The year of an item: that in its name, else what the provider says. 0 when nobody knows. */
export const yearOf = (c: CatalogItem): number =>
  Number(yearIn(cleanOnce(c.name))) || Number.parseInt(c.year ?? "", 10) || 0;

/** The item that is this work: of the same title, and of about the same year. */
export function findRec(entry: RecEntry, index: TitleIndex, propose: Propose): CatalogItem | undefined {
  for (const title of [entry.t, entry.a]) {
    const form = norm(title);
    const held = (form && index.get(form)) || [];
    const found = [held].flat().flatMap((id) => {
      const item = propose(id, entry.k);
      return item ? [{ item, year: yearOf(item) }] : [];
    });
    if (!found.length) continue;
    if (!entry.y) return found[0]!.item;
    const near = found.find(({ year }) => year && Math.abs(year - entry.y) <= 1);
    if (near) return near.item;
    // A short title without a year may be anything: "Up", "Her".
    if (form.length >= 6 && !found.some(({ year }) => year)) return found[0]!.item;
  }
}

/** The same for every version of a film or series. */
export const versionKey = (c: CatalogItem): string => `${c.type}|${vodKeyOf(c) || `${c.id}|`}`;

export interface TitleSet {
  add(c: CatalogItem): void;
  has(c: CatalogItem): boolean;
}

/** Titles in any of their versions. One whose name tells no year is taken for the same as one of any year. */
export function titleSet(items: Iterable<CatalogItem> = []): TitleSet {
  const years = new Map<string, Set<string>>();
  const parts = (c: CatalogItem): [title: string, year: string] => {
    const key = versionKey(c);
    const bar = key.lastIndexOf("|");
    return [key.slice(0, bar), key.slice(bar + 1)];
  };
  const set: TitleSet = {
    add(c) {
      const [title, year] = parts(c);
      years.set(title, (years.get(title) ?? new Set()).add(year));
    },
    has(c) {
      const [title, year] = parts(c);
      const held = years.get(title);
      return !!held && (!year || held.has("") || held.has(year));
    },
  };
  for (const c of items) set.add(c);
  return set;
}

export interface MatchOptions {
  index: TitleIndex;
  propose: Propose;
  /** Titles to leave out. */
  seen?: Pick<TitleSet, "has">;
  max?: number;
}

/** The items of a list, in its order, each title once. */
export function matchRecs(
  entries: readonly RecEntry[],
  { index, propose, seen, max = 20 }: MatchOptions,
): CatalogItem[] {
  const found = new Map<string, CatalogItem>();
  for (const entry of entries) {
    const c = findRec(entry, index, propose);
    if (c && !seen?.has(c) && !found.has(versionKey(c))) found.set(versionKey(c), c);
    if (found.size === max) break;
  }
  return [...found.values()];
}

export interface RecSource {
  recs: readonly RecEntry[];
  /** How much it counts. */
  w: number;
}

/** The items of several lists: first those that stand high in the weightiest ones, and in several. */
export function mergeRecs(
  sources: readonly RecSource[],
  { index, propose, seen, max = 20 }: MatchOptions,
): CatalogItem[] {
  const found = new Map<string, { c: CatalogItem; score: number }>();
  for (const { recs, w } of sources)
    for (const [i, entry] of recs.entries()) {
      const c = findRec(entry, index, propose);
      if (!c || seen?.has(c)) continue;
      const key = versionKey(c);
      const held = found.get(key) ?? { c, score: 0 };
      held.score += w / (1 + i / 6);
      found.set(key, held);
    }
  return [...found.values()]
    .sort((a, b) => b.score - a.score)
    .slice(0, max)
    .map(({ c }) => c);
}

/** The place of each item in a list of popular titles. */
export function popularRanks(
  entries: readonly RecEntry[],
  { index, propose }: Omit<MatchOptions, "seen" | "max">,
): TextMap<number> {
  const ranks = new TextMap<number>();
  for (const [i, entry] of entries.entries()) {
    const c = findRec(entry, index, propose);
    if (c && !ranks.has(c.id)) ranks.set(c.id, i);
  }
  return ranks;
}
