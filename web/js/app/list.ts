import { searched } from "../../common/titles/searched";
import { tell, timesTold } from "../changes";
import { fitting, longestWord } from "../lib/lookup";
import { isSep, searchName, type Title } from "../lib/names";
import { finish } from "../lib/steps";
import { titleInfo, titleKey } from "../lib/title";
import { filterVod, type VodFilter } from "../lib/vod";
import { breathe, inSlices, inTurns } from "../pacing";
import { S, save } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $ } from "../util";
import { byName, followNames } from "./alphabet";
import { visibles } from "./catalog";
import { hidSet, pool } from "./categories";
import { later } from "./ctx";
import { favAll, openList } from "./favs";
import { isLive, st } from "./state";
import { gridMode, listing, separators } from "./tabs";

export const quickFilter = (): VodFilter | null => (S.flt as VodFilter | null | undefined) ?? null;

/** Changes a part of the quick filter, or takes all of it away. What is left begins at its top. */
export function setFilter(part: VodFilter | null): void {
  const filter: Record<string, unknown> = { ...(part && quickFilter()), ...part };
  S.flt = Object.values(filter).some(Boolean) ? filter : null;
  save();
  $("#chs")!.scrollTop = 0;
  tell("view");
}

/** The "Récemment regardé" category of the current tab. */
export function recentList(): CatalogItem[] {
  const holds = listing()?.holds ?? (() => false);
  const isVisible = visibles(true);
  return S.hist
    .map((h) => st.byId.get(h.id))
    .filter((c): c is CatalogItem => !!c && !(isLive(c) && isSep(c)) && holds(c) && isVisible(c));
}

/** Which items the current tab and category show. */
function shown(): (c: CatalogItem) => boolean {
  if (st.tab === "fav") return visibles(true);
  const { grp } = st;
  const hidden = hidSet();
  // One that was hidden while it is open keeps its items, although others stand in for them elsewhere.
  const isVisible = visibles(hidden.has(grp));
  return (c) => (grp === "*" ? !hidden.has(c.group) : c.group === grp) && isVisible(c);
}

/** The user's own order: that of the open list, else of the main favourites, then what is in other lists only. */
function byFavourite(items: CatalogItem[]): CatalogItem[] {
  const place = new Map((openList()?.ids ?? S.fav).map((id, i) => [id, i]));
  const of = (c: CatalogItem) => place.get(c.id) ?? place.size;
  return [...items].sort((a, b) => of(a) - of(b));
}

const added = (c: CatalogItem): number => c.added || 0;

/** Newest first, those of the same moment by name. */
function byAge(items: CatalogItem[]): CatalogItem[] {
  const n = items.length;
  const latest = 2 ** 33;
  // By seconds as plain numbers first: most providers tell no more, and comparing thousands of items takes long.
  const keys = new Float64Array(n);
  let exact = true;
  for (let i = 0; i < n; i++) {
    const moment = added(items[i]!) / 1000;
    const second = Math.max(0, Math.min(latest, Math.floor(moment)));
    exact &&= moment === second;
    keys[i] = (latest - second) * n + i;
  }
  const sorted = Array.from(keys.sort(), (k) => items[k % n]!);
  if (!exact) sorted.sort((a, b) => added(b) - added(a));

  const momentOf = (i: number) => (exact ? Math.floor(keys[i]! / n) : added(sorted[i]!));
  for (let from = 0, to = 1; from < n; from = to++) {
    const moment = momentOf(from);
    while (to < n && momentOf(to) === moment) to++;
    if (to - from < 2) continue;
    for (const c of byName(sorted.slice(from, to))) sorted[from++] = c;
  }
  return sorted;
}

function inOrder(all: CatalogItem[]): CatalogItem[] {
  if (S.sort === "o") return st.tab === "fav" ? byFavourite(all) : all;
  // Title lines lead what the provider put below them, and nothing else.
  const isTitle = separators();
  const items = all.filter((c) => !isTitle(c));
  if (S.sort === "a") return byName(items);
  if (S.sort === "z") return byName(items, true);
  return byAge(items);
}

/** Lists made since the catalogue last changed, by what else they depend on, with the ids that they were picked by. */
const made = new Map<string, { by: unknown; items: CatalogItem[] }>();
let madeFor = -1;
/** What was picked last, for whoever wants it in another order. */
let picked: { key: string; by: unknown; items: CatalogItem[] } | undefined;
/** The list that was searched last, what its items are found by as far as somebody asked, and what a text has found. */
let sought: { of?: readonly CatalogItem[]; titles: Title[]; text?: string; found: readonly CatalogItem[] } = {
  titles: [],
  found: [],
};

/** Lets go of the lists of a catalogue that has changed since. */
export function forgetOld(): void {
  if (madeFor === timesTold("catalogue")) return;
  made.clear();
  picked = undefined;
  sought = { titles: [], found: [] };
  madeFor = timesTold("catalogue");
}

/** The tab and category that are open, and what else decides on their items. */
function place(): { key: string; by: unknown } {
  const who = [S.prof, later.kids(), later.lockActive()];
  const by = st.grp === "@recent" ? S.hist : st.tab === "fav" && favAll();
  return { key: JSON.stringify([st.tab, st.grp, st.edit, who]), by };
}

const isPicked = ({ key, by }: ReturnType<typeof place>): boolean => picked?.key === key && picked.by === by;

function chosen(at: ReturnType<typeof place>): CatalogItem[] {
  if (!isPicked(at)) picked = { ...at, items: pool().filter(shown()) };
  return picked!.items;
}

/** Picks the items in turns, so that a long catalogue doesn't hold up the page. */
export async function pickItems(): Promise<void> {
  forgetOld();
  const rev = madeFor;
  const at = place();
  if (isPicked(at) || st.grp === "@recent") return;
  const items: CatalogItem[] = [];
  const isShown = shown();
  await inSlices(pool(), (c) => isShown(c) && items.push(c), breathe);
  forgetOld();
  const now = place();
  if (now.key === at.key && now.by === at.by && madeFor === rev) picked = { ...at, items };
}

/** The items of the current tab and category, in order. The same list until something changes: don't write to it. */
function base(): CatalogItem[] {
  forgetOld();
  followNames();
  const filter = quickFilter();
  const at = place();
  const { by } = at;
  const key = JSON.stringify([at.key, S.sort, filter]);
  const known = made.get(key);
  if (known && known.by === by) return known.items;
  let items = st.grp === "@recent" ? recentList() : inOrder(chosen(at));
  if (gridMode()) items = filterVod(items, filter);
  if (made.size > 11) made.delete(made.keys().next().value!);
  made.set(key, { by, items });
  return items;
}

/** Title lines are found by nothing. */
const NO_TITLE: Title = { n: "" };

/** Looks for what is typed. What it is compared with stays for the next letter. */
function* search(items: readonly CatalogItem[], typed: string): Generator<void, void> {
  if (sought.of !== items) sought = { of: items, titles: [], found: [] };
  const { titles } = sought;
  const isTitle = separators();
  const titleOf = (c: CatalogItem, i: number) => (titles[i] ??= isTitle(c) ? NO_TITLE : searched(c));
  const known = later.origHits(typed);
  // Taking a title apart is slow: only names that hold the longest word of a hit are worth it.
  const words = Array.from(known ?? [], longestWord);
  const isOther = (c: CatalogItem, i: number) =>
    !isLive(c) &&
    words.some((word) => titles[i]!.n.includes(word)) &&
    known!.has(titleKey(titleInfo(c.name).title));
  const found = yield* fitting(items, searchName(typed), titleOf, words.length ? isOther : undefined);
  if (sought.titles === titles) Object.assign(sought, { text: typed, found });
}

/** The items of the current tab and category as the user searches them. Don't write to the list. */
export function list(): readonly CatalogItem[] {
  const items = base();
  const text = st.q.trim();
  if (!text) return items;
  if (sought.of !== items || sought.text !== text) finish(search(items, text));
  return sought.found;
}

/** Up to so many items are searched at once. */
const SHORT = 2000;

const isReady = (items = base(), text = st.q.trim()): boolean =>
  !text || items.length <= SHORT || (sought.of === items && sought.text === text);

/** Finds what is typed in short turns: a long list takes longer than the page may stand still. */
async function find(): Promise<void> {
  while (!isReady()) await inTurns(search(base(), st.q.trim()), breathe);
}

let finding: Promise<void> | undefined;

/** While it is true, `list` would hold up the page. */
export const isFinding = (): boolean => !!finding && !isReady();

/** Settles when `list` has its answer ready, whatever was typed meanwhile. Nothing when it has. */
export function listReady(): Promise<void> | undefined {
  if (isReady()) return undefined;
  finding ??= find().finally(() => {
    finding = undefined;
  });
  return finding;
}
