import { together } from "../../../js/lib/pending";
import { type Kind, type RecEntry, tmdbApiRecs, tmdbWebRecs } from "../../../js/lib/recmatch";
import { DAY, HOUR, MINUTE } from "../../../js/lib/units";
import { S, save } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import type { FeatureState } from "../../../js/types/state";
import { alikePanel, popularPage, tmdbWebId } from "../synopsis";
import { cacheOf, keep, type Title, titleOf, younger } from "../titlecache";
import * as Tmdb from "../tmdb";
import { homeChanged } from "./offer";

/*
 * What TMDB recommends and what is popular there: with the user's key, else from its public pages. Everything rests on
 * the device. What fails is asked again later, and leaves what was known.
 */

interface Kept {
  at: number;
  L: RecEntry[];
}

/** Lists are kept this long, and titles in a list. */
const MOST_TITLES = 150;
const MOST = 40;
const MOST_POPULAR = 80;
/** After a failure the title is left alone for so long. */
const PAUSE = 10 * MINUTE;

const titleFor = (c: CatalogItem): Title => titleOf(c.name, { serie: c.type === "serie" });

async function askAlike(title: Title): Promise<RecEntry[]> {
  const { serie } = title;
  const kind: Kind = serie ? "tv" : "movie";
  if (Tmdb.hasKey()) {
    const id = await Tmdb.numberOf(title);
    return id ? tmdbApiRecs(await Tmdb.list(`/${kind}/${id}/recommendations`), kind) : [];
  }
  const id = await tmdbWebId(title.whole || title.title, title);
  return id ? tmdbWebRecs(await alikePanel(serie, id)) : [];
}

const once = together<readonly RecEntry[]>();
const failed = new Map<string, number>();

async function ask(title: Title): Promise<readonly RecEntry[]> {
  try {
    const L = (await askAlike(title)).slice(0, MOST);
    keep(cacheOf("rcm"), title.key, { at: Date.now(), L }, MOST_TITLES);
    if (L.length) homeChanged();
    return L;
  } catch {
    failed.set(title.key, Date.now());
    return [];
  }
}

/** What TMDB recommends to those who liked a title. Empty when it knows nothing, and when it can't be asked. */
export async function recsOf(c: CatalogItem): Promise<readonly RecEntry[]> {
  const title = titleFor(c);
  const known = cacheOf<Kept>("rcm")[title.key];
  if (known && younger(known.at, (known.L.length ? 14 : 1) * DAY)) return known.L;
  return once(title.key, () => ask(title));
}

const NONE: readonly RecEntry[] = [];

/** The same as far as it is known; what isn't is asked for, and the homes hear of it. */
export function knownRecs(c: CatalogItem): readonly RecEntry[] {
  const { key } = titleFor(c);
  const known = cacheOf<Kept>("rcm")[key];
  if (!younger(failed.get(key), PAUSE)) void recsOf(c);
  return known?.L ?? NONE;
}

// Popular titles

/** One of two lists may fail. */
async function eachOr(lists: Promise<RecEntry[]>[]): Promise<RecEntry[][]> {
  const answers = await Promise.allSettled(lists);
  if (answers.every((a) => a.status === "rejected")) throw (answers[0] as PromiseRejectedResult).reason;
  return answers.map((a) => (a.status === "fulfilled" ? a.value : []));
}

/** Films and series that are popular now, or in a genre by its numbers for both: first those of one kind, then the other. */
export function askPopular(genre?: { movie: number; tv: number }): Promise<RecEntry[][]> {
  return eachOr(
    (["movie", "tv"] as const).map(async (kind) => {
      if (!Tmdb.hasKey()) return tmdbWebRecs(await popularPage(kind === "tv", genre?.[kind]));
      const path = genre
        ? `/discover/${kind}?sort_by=popularity.desc&with_genres=${genre[kind]}`
        : `/trending/${kind}/week`;
      return tmdbApiRecs(await Tmdb.list(path), kind);
    }),
  );
}

/** One film, one series, one film… */
const inTurn = ([films = [], series = []]: RecEntry[][]): RecEntry[] =>
  Array.from({ length: Math.max(films.length, series.length) }, (_, i) => [films[i], series[i]])
    .flat()
    .filter((entry) => !!entry);

const goodFor = (L: readonly unknown[]): number => (L.length ? 12 : 2) * HOUR;

async function refreshPopular(): Promise<readonly RecEntry[]> {
  const state: FeatureState = S;
  const before = (state.pop as Partial<Kept> | undefined)?.L ?? [];
  let entry: Kept;
  try {
    entry = { at: Date.now(), L: inTurn(await askPopular()).slice(0, MOST_POPULAR) };
  } catch {
    // What was popular yesterday still is, more or less.
    entry = { at: Date.now() - goodFor(before) + goodFor([]), L: before };
  }
  state.pop = { ...entry };
  save();
  if (entry.L !== before) homeChanged();
  return entry.L;
}

/** The titles that are popular this week, the most popular first, as far as they are known. */
export function popular(): readonly RecEntry[] {
  const { at, L } = (S.pop ?? {}) as Partial<Kept>;
  if (!younger(at, goodFor(L ?? []))) void once("popular", refreshPopular);
  return L ?? NONE;
}
