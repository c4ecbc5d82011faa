import { cachedInfo, sheetIn, sigOf } from "../../common/titles/infocache";
import type { WatchedEntry } from "../../common/titles/recs";
import { hear, tell } from "../../js/changes";
import { readSeasons } from "../../js/lib/episodes";
import { bareId, filmNumber } from "../../js/lib/resume";
import { sourceId } from "../../js/lib/sources";
import { isRow, type Row } from "../../js/lib/told";
import { DAY, SECOND } from "../../js/lib/units";
import { streamsAt, xtBase } from "../../js/lib/xtream";
import { inSlices } from "../../js/slices";
import {
  boot,
  gestureAt,
  getPos,
  idbGet,
  opt,
  posChanged,
  S,
  save,
  setOpt,
  setOpts,
  wasOf,
} from "../../js/store";
import type { CatalogItem, ItemId, ItemType } from "../../js/types/catalog";
import type { ResumePoint } from "../../js/types/playback";
import type { Episode, Season, SeriesInfo, SeriesMarks, SeriesProgress } from "../../js/types/series";
import type { DatedMarks } from "../../js/types/state";
import { buildIndex, D, indexAhead, itemKey, typeOf } from "./catalog";
import { takeGuide } from "./epg";
import { get } from "./request";
import { xtOf } from "./sources";

export { getPos };

// Start

/** The stored list, without what belongs to sources that are gone; nothing when there is none. */
async function stored(key: "ch" | "chq"): Promise<CatalogItem[] | undefined> {
  const list = await idbGet<CatalogItem[]>(key);
  if (!Array.isArray(list) || !list.length) return undefined;
  const ids = new Set(S.srcs.map((s) => s.id));
  const kept: CatalogItem[] = [];
  await inSlices(list, (c) => ids.has(sourceId(c)) && kept.push(c));
  return kept;
}

/** Shows the short list now, and reads the whole one when someone asks or nothing plays any more. */
function startQuick(list: CatalogItem[]): void {
  boot.partial = true;
  S.ch = list;
  D.quick = true;
  let whole: Promise<void> | undefined;
  let settle: (read: Promise<void>) => void;
  D.fullP = new Promise((done) => (settle = done));
  D.loadFull = () => {
    if (!whole) settle((whole = readWhole()));
    return D.fullP;
  };
  const read = () => {
    if (!D.hold?.()) return void D.loadFull?.();
    const stop = hear("playing", () => {
      stop();
      setTimeout(read, 5 * SECOND);
    });
  };
  setTimeout(read, 15 * SECOND);
}

/** The start tells the screens, when the user rests. */
async function readWhole(): Promise<void> {
  const whole = (await stored("ch")) ?? S.ch;
  await indexAhead(whole);
  S.ch = whole;
  boot.partial = false;
  buildIndex();
}

/** Reads the lists that this device keeps. Its guide comes some time later. */
export async function init(): Promise<void> {
  const quick = opt("tvStart") === "home" ? await stored("chq") : undefined;
  if (quick) startQuick(quick);
  else {
    const list = (await stored("ch")) ?? (await stored("chq")) ?? [];
    await indexAhead(list);
    S.ch = list;
  }
  buildIndex();
  D.ready = true;
  D.epgReady = takeGuide();
}

// Favourites and history

export const isFav = (id: ItemId): boolean => S.fav.includes(id);

/** What names an item on every device, also one that the catalogue has lost. */
const keyOf = (id: ItemId): string | undefined => {
  const c = D.byId.get(id);
  return c ? itemKey(c) : S.ks?.[id];
};

/** The dates in these marks of an item, under every id that it had. */
function datesOf(id: ItemId, ...marks: Readonly<DatedMarks>[]): number[] {
  const key = keyOf(id);
  const same = (other: ItemId) => other === id || (!!key && keyOf(other) === key);
  return marks.flatMap((of) => Object.entries(of).flatMap(([other, at]) => (same(other) ? [at] : [])));
}

/** True when the item is a favourite now. */
export function toggleFav(id: ItemId): boolean {
  const added = !isFav(id);
  const at = gestureAt(...datesOf(id, opt("gFavAt"), opt("gFavDel")));
  const others = S.fav.filter((f) => f !== id);
  S.fav = added ? [id, ...others] : others;
  const { [id]: _, ...removals } = opt("gFavDel");
  if (added) void setOpt("gFavAt", { ...opt("gFavAt"), [id]: at });
  void setOpt("gFavDel", added ? removals : { ...removals, [id]: at });
  tell("fav");
  return added;
}

/** The items of some ids that can be seen, in the same order. */
export const shownItems = (ids: readonly ItemId[] = []): CatalogItem[] =>
  ids.flatMap((id) => (D.vis.has(id) ? (D.byId.get(id) ?? []) : []));

export const favs = (type: ItemType = "live"): CatalogItem[] =>
  shownItems(S.fav).filter((c) => typeOf(c) === type);

/** The date of what is watched or forgotten now: the latest of the recent channels. */
export const watchedAt = (): number =>
  gestureAt(opt("tvhAt"), ...Object.values(opt("tvhT")), ...Object.values(opt("gHistDel")));

export function addHist({ id }: CatalogItem): void {
  const now = watchedAt();
  S.tvh = [id, ...(S.tvh ?? []).filter((other) => other !== id)].slice(0, 30);
  const times: Readonly<DatedMarks> = { ...opt("tvhT"), [id]: now };
  const tvhT = Object.fromEntries(S.tvh.flatMap((h) => (times[h] ? [[h, times[h]]] : [])));
  void setOpts({ tvhT, tvhAt: now });
  tell("history");
}

/** The channels watched last, the latest first. */
export const recentLive = (): CatalogItem[] => shownItems(S.tvh).filter((c) => typeOf(c) === "live");

/** What came last, the newest first. */
export function recent(type: ItemType, n = 24): CatalogItem[] {
  const newest: CatalogItem[] = [];
  /** What comes before it is no longer among them. */
  let since = 0;
  for (const c of D[type]) {
    const { added = 0 } = c;
    if (!(added > since)) continue;
    let i = newest.length;
    while (i && newest[i - 1]!.added! < added) i--;
    newest.splice(i, 0, c);
    if (newest.length > n) newest.pop();
    if (newest.length === n) since = newest[n - 1]!.added!;
  }
  return newest;
}

// Channels out of service

const FORGIVEN = 14 * DAY;
const MARKS = 400;

/** Drops the oldest entries of a map beyond `max`. */
function trim<T>(map: Record<string, T>, max: number, at: (v: T) => number): void {
  const keys = Object.keys(map);
  if (keys.length <= max) return;
  keys.sort((a, b) => at(map[a]!) - at(map[b]!));
  for (const k of keys.slice(0, keys.length - max)) delete map[k];
}

/** Notes whether a channel played. */
export function noteHealth(id: ItemId, ok: boolean): void {
  const dead = { ...opt("dead") };
  const mark = dead[id];
  if (ok) {
    if (!mark) return;
    delete dead[id];
  } else {
    const now = Date.now();
    dead[id] = { n: mark && now - mark.at < FORGIVEN ? mark.n + 1 : 1, at: now };
    trim(dead, MARKS, (m) => m.at);
  }
  void setOpt("dead", dead);
}

/** True for a channel that failed twice in a row, for two weeks. */
export function isDead(c: ItemId | CatalogItem): boolean {
  const mark = opt("dead")[typeof c === "string" ? c : c.id];
  return !!mark && mark.n >= 2 && Date.now() - mark.at < FORGIVEN;
}

// Positions

const over = (p?: Partial<ResumePoint> | null): boolean => !!p?.d && (p.t ?? 0) > p.d * 0.94;

/** Records where an address was left, in seconds. `extra` names the series of an episode. */
export function setPos(url: string, t: number, d = 0, extra?: Pick<ResumePoint, "sid">): void {
  if (!url) return;
  const before = Object.hasOwn(S.pos, url) ? S.pos[url] : undefined;
  const length = Math.round(d) || (typeof before === "object" && before?.d) || 0;
  const at = gestureAt(typeof before === "object" && before?.at, opt("gPosDel")[url]);
  const p: ResumePoint = { t: Math.round(t) || 0, d: length, at, ...extra };
  S.pos[url] = p;
  trim(S.pos, 400, (v) => (typeof v === "object" && v?.at) || 0);
  posChanged();
  save();
  tell("history");
  if (p.d > 0 && p.t / p.d >= 0.9) tell("watched", { url, sid: extra?.sid });
}

/** Share watched of an address, 0 to 1. */
export function progress(url: string): number {
  const p = getPos(url);
  return p && p.d > 0 ? Math.min(1, p.t / p.d) : 0;
}

/** A film or series to go on with; `ep` is the episode reached. */
export interface ContinueEntry {
  c: CatalogItem;
  at: number;
  p?: ResumePoint | null;
  ep?: SeriesProgress["ep"];
}

/** Films and series by their provider's numbers, which outlast a new address or password. */
let numbers = {
  of: undefined as CatalogItem[] | undefined,
  films: new Map<string, CatalogItem[]>(),
  series: new Map<string, CatalogItem[]>(),
};

function byNumbers(): typeof numbers {
  if (numbers.of === D.all) return numbers;
  numbers = { of: D.all, films: new Map(), series: new Map() };
  const add = (to: Map<string, CatalogItem[]>, n: string, c: CatalogItem) => {
    const same = to.get(n);
    if (same) same.push(c);
    else if (n) to.set(n, [c]);
  };
  for (const c of D.film) add(numbers.films, String(c.vid ?? ""), c);
  for (const c of D.serie) add(numbers.series, bareId(c.id), c);
  return numbers;
}

function filmOf(url: string, p: ResumePoint): CatalogItem | undefined {
  const film = D.byUrl.get(url);
  if (film) return film;
  const n = filmNumber(url);
  // Another subscription gives the number to another film.
  return n
    ? byNumbers()
        .films.get(n)
        ?.find((c) => getPos(c.url ?? "") === p)
    : undefined;
}

/** The series of an episode's point: other devices name it in their own way. */
const seriesIn = (p: ResumePoint): ItemId | undefined => p.sid ?? p.m?.id;

/**
 * What stands in the lists for a series that was watched, by the address of an episode: another subscription gives its
 * number to another one.
 */
function seriesOf(id: ItemId, url = ""): CatalogItem | undefined {
  const same = [D.byId.get(id), ...(byNumbers().series.get(bareId(id)) ?? [])];
  const c = same.find((one) => one && wasOf(one, url));
  return c && (D.front.get(c.id) ?? c);
}

function seriesEntry(id: ItemId, { ep, at }: SeriesProgress): ContinueEntry | undefined {
  const c = seriesOf(id, ep.url);
  const p = getPos(ep.url);
  return c && D.vis.has(c.id) && !over(p) ? { c, at, p, ep } : undefined;
}

/** What was begun and not finished, the latest first. */
export function continueList(): ContinueEntry[] {
  const since = Date.now() - 90 * DAY;
  const begun: { at: number; find(): ContinueEntry | undefined }[] = [];
  for (const [url, p] of Object.entries(S.pos)) {
    if (typeof p !== "object" || !p || p.sid || !(p.t >= 30) || over(p) || (p.at && p.at < since)) continue;
    const find = () => {
      const c = filmOf(url, p);
      return c && { c, at: p.at, p };
    };
    begun.push({ at: p.at, find });
  }
  for (const [id, mark] of Object.entries((S.sp ?? {}) as SeriesMarks))
    if (mark?.ep) begun.push({ at: mark.at, find: () => seriesEntry(id, mark) });

  // Two versions of a film are one card.
  const found = new Map<CatalogItem, ContinueEntry>();
  for (const { find } of begun.sort((a, b) => b.at - a.at)) {
    const entry = find();
    if (entry && !found.has(entry.c)) found.set(entry.c, entry);
    if (found.size === 20) break;
  }
  return [...found.values()];
}

/**
 * The films and series that the user watched or loves, the latest first, each once. A favourite that he hasn't watched
 * counts as a month old.
 */
export function watched(): WatchedEntry[] {
  const now = Date.now();
  const found = new Map<CatalogItem, WatchedEntry>();
  const add = (it: CatalogItem | undefined, at: number, p?: ResumePoint) => {
    if (it && D.vis.has(it.id) && at > (found.get(it)?.at ?? 0)) found.set(it, { it, at, p });
  };
  for (const [url, p] of Object.entries(S.pos))
    if (typeof p === "object" && p && !p.sid) add(filmOf(url, p), p.at || now, p);
  for (const [id, mark] of Object.entries((S.sp ?? {}) as SeriesMarks))
    add(seriesOf(id, mark?.ep?.url), mark?.at || now);
  for (const id of S.fav) {
    const c = D.byId.get(id);
    if (c && typeOf(c) !== "live" && !found.has(c)) add(c, now - 30 * DAY);
  }
  return [...found.values()].sort((a, b) => b.at - a.at);
}

/** What was watched lately for half a minute or more, and the recent channels: the latest first, each once. */
export function lastWatched(most: number): { c: CatalogItem; at: number }[] {
  const found = new Map<CatalogItem, number>();
  const add = (c: CatalogItem | undefined, at: number) => {
    if (c && D.vis.has(c.id) && at >= (found.get(c) ?? 0)) found.set(c, at);
  };
  for (const [url, p] of Object.entries(S.pos)) {
    if (typeof p !== "object" || !p?.at || !(p.t >= 30)) continue;
    const series = seriesIn(p);
    add(series ? seriesOf(series, url) : filmOf(url, p), p.at);
  }
  for (const c of recentLive()) add(c, opt("tvhT")[c.id] ?? 0);
  const list = [...found].map(([c, at]) => ({ c, at }));
  return list.sort((a, b) => b.at - a.at).slice(0, most);
}

/** Under which addresses these films were begun, and under which ids these series: maybe those of an older account. */
export function begunAs(items: readonly CatalogItem[]): { urls: string[]; series: ItemId[] } {
  // They may be of an older catalogue, which had another version in front.
  const now = new Set(items.map(({ id }) => D.front.get(id) ?? D.byId.get(id)));
  const among = (c?: CatalogItem) => !!c && now.has(c);
  const urls: string[] = [];
  const marks = Object.entries((S.sp ?? {}) as SeriesMarks);
  const series = new Set(marks.flatMap(([id, mark]) => (among(seriesOf(id, mark?.ep?.url)) ? id : [])));
  for (const [url, p] of Object.entries(S.pos)) {
    if (typeof p !== "object" || !p) continue;
    const id = seriesIn(p);
    if (id ? !among(seriesOf(id, url)) : !among(filmOf(url, p))) continue;
    if (id) series.add(id);
    else urls.push(url);
  }
  return { urls, series: [...series] };
}

// What providers tell of a title

/** The provider's sheet of a film; null when it has none or can't be reached. */
export async function vodInfo(c: CatalogItem): Promise<Row | null> {
  const src = xtOf(c);
  if (!src || !c.vid) return null;
  const ask = async () => {
    const url = `${xtBase(src)}&action=get_vod_info&vod_id=${encodeURIComponent(c.vid!)}`;
    const { info } = sheetIn("v", await get(url, "j", 20 * SECOND));
    return isRow(info) ? info : null;
  };
  return cachedInfo("v", `${c.id}:${sigOf(src)}`, ask).catch(() => null);
}

/** The address of an episode. A changed password holds for those that were told before, too. */
export function episodeUrl(c: CatalogItem, { url }: Episode): string {
  const src = xtOf(c);
  return src?.p ? streamsAt(src, "series") + url.slice(url.lastIndexOf("/")) : url;
}

const seasonsOf = (answer: unknown, base: string): Season[] =>
  readSeasons(answer, base, (e) => ({ ...e, title: e.title || `Épisode ${e.n}` }));

/**
 * Seasons and episodes of a series. It fails when the provider does and nothing is known yet, or when he was to be asked
 * `anew`.
 */
export async function seriesInfo(c: CatalogItem, anew = false): Promise<SeriesInfo | null> {
  const src = xtOf(c);
  if (!src || !c.sid) return null;
  const ask = async (): Promise<SeriesInfo | null> => {
    const url = `${xtBase(src)}&action=get_series_info&series_id=${encodeURIComponent(c.sid!)}`;
    const answer = sheetIn("s", await get(url, "j", 30 * SECOND));
    const { info } = answer;
    return {
      info: isRow(info) ? info : {},
      seasons: seasonsOf(answer, streamsAt(src, "series")),
    };
  };
  const id = `${c.id}:${sigOf(src)}`;
  return anew ? cachedInfo.anew("s", id, ask) : cachedInfo("s", id, ask, false);
}
