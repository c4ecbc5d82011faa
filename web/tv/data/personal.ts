import { type Begun, begun, begunOf, goOn, watched as watchedOf } from "../../common/home/begun";
import { dateFavs } from "../../common/marks/favourites";
import { cachedInfo, sheetIn, sheetKey } from "../../common/titles/infocache";
import type { WatchedEntry } from "../../common/titles/recs";
import { hear, tell } from "../../js/changes";
import { readSeasons } from "../../js/lib/episodes";
import { seen } from "../../js/lib/resume";
import { sourceId } from "../../js/lib/sources";
import { isRow, type Row } from "../../js/lib/told";
import { DAY, SECOND } from "../../js/lib/units";
import { streamsAt, xtBase } from "../../js/lib/xtream";
import { inSlices } from "../../js/pacing";
import { boot, gestureAt, getPos, idbGet, opt, posChanged, S, save, setOpt, setOpts } from "../../js/store";
import type { CatalogItem, ItemId, ItemType } from "../../js/types/catalog";
import type { ResumePoint } from "../../js/types/playback";
import type { Episode, Season, SeriesInfo } from "../../js/types/series";
import type { DatedMarks } from "../../js/types/state";
import { buildIndex, D, indexAhead, typeOf } from "./catalog";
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

/** True when the item is a favourite now. */
export function toggleFav(id: ItemId): boolean {
  const added = !isFav(id);
  const at = dateFavs(opt("gFavAt"), opt("gFavDel"))(id);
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
  if (seen.counted(p)) tell("watched", { url, sid: extra?.sid });
}

/** Share watched of an address, 0 to 1. */
export function progress(url: string): number {
  const p = getPos(url);
  return p && p.d > 0 ? Math.min(1, p.t / p.d) : 0;
}

/** A film or series to go on with; `ep` is the episode reached. */
export type ContinueEntry = Begun;

const ours = (): Begun[] => begun(S.sp);

/** What was begun and not finished, the latest first. */
export function continueList(): ContinueEntry[] {
  const since = Date.now() - 90 * DAY;
  // Which episode a series has reached is told by its own mark alone.
  return goOn(ours(), 20, ({ id, ep, p, at }) =>
    id ? !!ep && !seen.tv(p) : p.t >= 30 && !seen.tv(p) && !(at && at < since),
  );
}

/** The films and series that the user watched or loves, the latest first. */
export const watched = (): WatchedEntry[] => watchedOf(ours(), S.fav);

/** What was watched lately for half a minute or more, and the recent channels: the latest first, each once. */
export function lastWatched(most: number): { c: CatalogItem; at: number }[] {
  const found = new Map<CatalogItem, number>();
  for (const { c, at, p } of begun()) if (at && p.t >= 30 && !found.has(c)) found.set(c, at);
  for (const c of recentLive()) found.set(c, opt("tvhT")[c.id] ?? 0);
  const list = [...found].map(([c, at]) => ({ c, at }));
  return list.sort((a, b) => b.at - a.at).slice(0, most);
}

/** Under which addresses these films were begun, and under which ids these series: maybe those of an older account. */
export function begunAs(items: readonly CatalogItem[]): { urls: string[]; series: ItemId[] } {
  const all = begunOf(
    ours(),
    items.map((c) => c.id),
  );
  const series = new Set(all.flatMap(({ id }) => id ?? []));
  return { urls: all.flatMap(({ id, url }) => (id ? [] : url)), series: [...series] };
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
  return cachedInfo("v", sheetKey(c, src), ask).catch(() => null);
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
  const id = sheetKey(c, src);
  return anew ? cachedInfo.anew("s", id, ask) : cachedInfo("s", id, ask, false);
}
