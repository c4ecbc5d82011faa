import { begun, begunOf } from "../../common/home/begun";
import { playerOptions, zapAhead } from "../../common/playing/hostplayer";
import { tell } from "../../js/changes";
import { episodeAfter, type WayOn, wayOn } from "../../js/lib/episodes";
import { epPlace, ownTitle } from "../../js/lib/fiche";
import { shortDayName } from "../../js/lib/locale";
import { query } from "../../js/lib/opensubs";
import { near } from "../../js/lib/order";
import { resumeFrom, seen } from "../../js/lib/resume";
import { robToday } from "../../js/lib/robday";
import { sourceId } from "../../js/lib/sources";
import { relayOf } from "../../js/lib/streams";
import { gestureAt } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { PlayerRequest, PlayItem } from "../../js/types/playback";
import type { Episode, SeriesInfo, SeriesMarks, SeriesProgress } from "../../js/types/series";
import { timeFr } from "../../js/util";
import { C } from "../ctx";
import {
  addHist,
  D,
  episodeUrl,
  getPos,
  isDead,
  liveUrls,
  nameOf,
  opt,
  replayUrl,
  S,
  save,
  seriesInfo,
  setOpt,
  srcOf,
  titleOf,
  zapFrom,
} from "../data";
import { hasRoom, isShared, recordedWith } from "../rec";
import { stopTrailers } from "../trailers";
import { type BusyHandle, busy, hush, toast } from "../ui";
import { forgetPreview } from "./preview";
import { type Playing, playing, setPlaying } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Curfew, screen time and age, before anything plays: it runs `play` when they allow it. */
    gate(play: () => void, c?: CatalogItem | null): void;
    /** Plays what the catalogue doesn't hold, as another device sent it. */
    playOther(c: CatalogItem, pos: number, dur: number): void;
  }
}

declare global {
  /** True while the channel is being recorded. */
  var __andRecOn: ((id: string) => boolean) | undefined;
}

/** A zapping list is sent with every request, between the key press and the picture. */
const LIST_MAX = 4000;
const ALTERNATIVES = 4;
/** Only what takes longer than this, ms, says that it is loading. */
const SILENT = 300;

/** What the player is told with every title. */
function common(): Omit<PlayerRequest, "item" | "pos" | "list"> {
  const afr = opt("tvAfr");
  return {
    ...playerOptions(),
    osLang: opt("osLang") || opt("lang"),
    decoder: opt("tvDecoder"),
    afr: afr !== "off",
    afrFix: Number(afr) || 0,
    backPrev: opt("backPrev"),
    vostFr: opt("vostFr"),
  };
}

/** Where a channel that is being recorded can be watched without a second connection; else empty. */
const relayUrl = (c: CatalogItem): string =>
  globalThis.rec?.relay && globalThis.__andRecOn?.(c.id) ? relayOf(location.origin, c.id) : "";

/** Channels as the catalogue has them now: their source may have been loaded again since. */
const present = (list: readonly CatalogItem[]): CatalogItem[] => list.flatMap((c) => D.byId.get(c.id) ?? []);

/** What the player was last given to zap through. */
let given: readonly CatalogItem[] = [];
export const zapped = (): readonly CatalogItem[] => present(given);
/** The address that it was given for each of them. */
let addresses: ReadonlyMap<ItemId, string> = new Map();
/**
 * The channel has another address now: its recording has begun or ended since, or its source was loaded again, for
 * playlists whose links run out.
 */
export const isMoved = (c: CatalogItem): boolean => addresses.get(c.id) !== (relayUrl(c) || liveUrls(c)[0]);

/** A channel as the player gets it. */
export function liveItem(c: CatalogItem): PlayItem {
  const item = {
    id: c.id,
    name: nameOf(c),
    num: c._n ? String(c._n) : "",
    logo: c.logo || "",
    live: true,
    type: "live" as const,
  };
  const relay = relayUrl(c);
  if (relay) return { ...item, url: relay, alt: "", alts: [], relay: true };
  const [url, alt] = liveUrls(c);
  const others = (c._dups ?? [])
    .slice(0, ALTERNATIVES)
    .map((v) => ({ url: liveUrls(v)[0], name: nameOf(v) }))
    .filter((v) => v.url);
  return {
    ...item,
    url,
    alt: alt || "",
    alts: others.map((v) => v.url),
    altNames: others.map((v) => v.name),
    robust: robToday(c.id),
  };
}

/** The channels to zap through, around `c`: without those that are out of service, and no more than fit. */
export function zapList(c: CatalogItem, list: readonly CatalogItem[] = []): CatalogItem[] {
  const alive = (list.length ? list : [c]).filter((v) => v.id === c.id || !isDead(v));
  const at = alive.findIndex((v) => v.id === c.id);
  return near(alive, at, LIST_MAX);
}

/** The channels that the viewer came with to the one he watches. */
let came: readonly CatalogItem[] = [];

/**
 * The channels to zap through. One that was started alone, from a reminder or a search, has those of its category. One
 * that goes on from another address keeps those that it had.
 */
function around(c: CatalogItem, asked: readonly CatalogItem[], watched: boolean): readonly CatalogItem[] {
  came = asked.length > 1 ? asked : watched ? present(came) : [];
  if (came.length < 2) came = zapFrom(c, [c]);
  const list = zapList(c, came);
  // Another channel may end the recording.
  return relayUrl(c) ? list.filter((v) => v.id === c.id || hasRoom(v)) : list;
}

const subtitled = (...texts: (string | undefined)[]): boolean =>
  /\b(?:vostfr|vost|stfr)\b/i.test(texts.join(" "));

/** Hands a title to the host's player. Without one, the user is told what would play. */
function start(
  p: Playing,
  name: string,
  request: () => Pick<PlayerRequest, "item"> & Partial<PlayerRequest>,
): void {
  awaited = undefined;
  setPlaying(p);
  globalThis.__vynCinema = (p.kind === "film" || p.kind === "ep") && opt("tvCinema");
  const host = globalThis.android;
  hush();
  if (host) host.play({ pos: 0, list: [], ...common(), ...request() });
  else {
    globalThis.__vynCinema = false;
    setPlaying(null);
    toast(name);
  }
}

export function playLive(
  c?: CatalogItem | null,
  list: readonly CatalogItem[] = [],
  from?: readonly CatalogItem[],
): void {
  if (!c) return;
  // The player takes over the stream of the preview.
  forgetPreview();
  void setOpt("tvLast", c.id);
  addHist(c);
  const watched = C.playingLive()?.id === c.id;
  start({ kind: "live", c, from }, `Lecture : ${nameOf(c)}`, () => {
    given = around(c, list, watched);
    const items = given.map(liveItem);
    const item = liveItem(c);
    addresses = new Map([...items, item].map(({ id, url }) => [id, url]));
    return { item, list: items, zapPre: zapAhead(srcOf(c), recordedWith(c).length) };
  });
}

function playReplay(c: CatalogItem, p: Programme, pos = 0): void {
  const address = replayUrl(c, p);
  if (!address) {
    toast("Replay indisponible pour cette chaîne", "warn");
    return;
  }
  C.previewStop();
  const [url, alt] = address;
  const day = shortDayName(p.s);
  start({ kind: "replay", c, url, p }, `Replay : ${p.t}`, () => ({
    item: {
      id: `${c.id}@${p.s}`,
      name: `${nameOf(c)} – ${p.t} (${day} ${timeFr(p.s)})`,
      url,
      alt,
      live: false,
      type: "replay",
      dur: Math.round((p.e - p.s) / 1000),
    },
    pos: Math.floor(pos),
  }));
}

function playVod(c: CatalogItem, pos = 0): void {
  // An open sheet holds it as it was before a refresh.
  c = D.byId.get(c.id) ?? c;
  const url = c.url ?? "";
  const name = titleOf(c);
  C.previewStop();
  start({ kind: "film", c }, `Lecture : ${name}${pos ? ` à ${Math.floor(pos)} s` : ""}`, () => ({
    item: {
      id: c.id,
      name,
      url,
      live: false,
      type: "film",
      dur: getPos(url)?.d || 0,
      osq: query(nameOf(c)),
      vost: subtitled(c.name, c.group),
    },
    pos: Math.max(0, Math.floor(pos)),
  }));
}

function playOther(c: CatalogItem, pos: number, dur: number): void {
  C.previewStop();
  const { id, name, url = "", type = "live" } = c;
  const live = type === "live";
  start({ kind: live ? "live" : "film", c }, `Lecture : ${name}`, () => ({
    item: { id, name, url, live, type, ...(!live && { dur }) },
    pos: live ? 0 : pos,
  }));
}

const episodesOf = ({ seasons }: SeriesInfo): Episode[] => seasons.flatMap(({ eps }) => eps);

function placeIn({ seasons }: SeriesInfo, e: Episode): [si: number, ei: number] {
  const si = seasons.findIndex(({ eps }) => eps.includes(e));
  return [si, seasons[si]!.eps.indexOf(e)];
}

/** The places of the episode after this one: in its season, else the first of the next, but for the extras. */
export function following(info: SeriesInfo, si: number, ei: number): [si: number, ei: number] | undefined {
  const next = episodeAfter(episodesOf(info), info.seasons[si]!.eps[ei]!);
  return next && placeIn(info, next);
}

const marks = (): SeriesMarks => (S.sp ??= {});
/** Where a series was left last, in whatever version, or under the id that it had with an older login. */
function lastOf(c: CatalogItem): { v: CatalogItem; mark: SeriesProgress } | undefined {
  const own = [c, ...(c._alts ?? [])].map((v) => ({ v, id: v.id }));
  const before = begunOf(begun(marks()), [c.id]).flatMap(({ it, id, ep }) => (ep && id ? { v: it, id } : []));
  const [last] = [...own, ...before]
    .flatMap(({ v, id }) => (Object.hasOwn(marks(), id) ? { v, mark: marks()[id]! } : []))
    .sort((a, b) => b.mark.at - a.mark.at);
  return last;
}

/** Where a series goes on: the last version watched counts, as on its card. */
export function progressOf(c: CatalogItem): SeriesProgress | undefined {
  const last = lastOf(c);
  if (!last) return undefined;
  const { v, mark } = last;
  // Another provider gives the episode's number to another one.
  const foreign = sourceId(v) !== sourceId(c) && epPlace(mark.ep);
  return foreign ? { ...mark, ep: { ...mark.ep, id: "" } } : mark;
}

/** A series' position counts as new: the others of the account follow the latest one. */
export function redate(c: CatalogItem): void {
  const last = lastOf(c);
  if (last) last.mark.at = gestureAt(last.mark.at);
}

function episodeName({ s, n, title }: Episode): string {
  const own = ownTitle(title);
  return `S${s} E${n}${own && ` · ${own}`}`;
}

/** What the player says of the next episode before it starts by itself; nothing when the user doesn't want to hear. */
const announcement = (c: CatalogItem, next: Episode): PlayerRequest["next"] =>
  opt("autoNext") && opt("nextCountdown")
    ? { name: episodeName(next), logo: next.img || c.logo || "" }
    : undefined;

function playEpisode(c: CatalogItem, info: SeriesInfo, si: number, ei: number, pos = 0): void {
  const ep = info.seasons[si]?.eps[ei];
  if (!ep) return;
  ep.url = episodeUrl(c, ep);
  C.previewStop();
  const { id, url, s, n, title } = ep;
  marks()[c.id] = { ep: { id, url, s, n, title }, at: gestureAt(progressOf(c)?.at) };
  save();
  tell("history");
  const series = titleOf(c);
  const name = `${series} – ${episodeName(ep)}`;
  const next = following(info, si, ei);
  start({ kind: "ep", c, info, si, ei }, `Lecture : ${name}`, () => ({
    item: {
      id: `${c.id}:${id}`,
      name,
      url,
      live: false,
      type: "serie",
      dur: getPos(url)?.d || ep.dur || 0,
      vost: subtitled(c.name, c.group, title),
      osq: { query: query(series).query, season: s, episode: n },
    },
    pos: Math.max(0, Math.floor(pos)),
    hasNext: !!next,
    next: next && announcement(c, info.seasons[next[0]]!.eps[next[1]]!),
  }));
}

/** Where to start an address: where it was left, unless only the credits are, or at its beginning. */
export const startOf = (url = ""): number => resumeFrom(getPos(url), 30, seen.tv);

/** Where a series goes on; nothing when it has no episode. */
export function goesOn(info: SeriesInfo, mark?: SeriesProgress): WayOn | undefined {
  const all = episodesOf(info);
  // Other devices may send the episode alone.
  const same = mark && !epPlace(mark.ep) && all.find(({ id }) => String(id) === String(mark.ep.id));
  if (same) Object.assign(mark.ep, { s: same.s, n: same.n, title: mark.ep.title || same.title });
  return wayOn(all, mark?.ep, getPos(mark?.ep.url ?? ""), seen.tv);
}

/** The same as season, episode and seconds. */
export function resumeAt(info: SeriesInfo, mark?: SeriesProgress): [si: number, ei: number, pos: number] {
  const way = goesOn(info, mark);
  return way ? [...placeIn(info, way.e), way.t] : [0, 0, 0];
}

/** The series whose episodes are awaited. Back, or whatever starts meanwhile, is what the viewer wants instead. */
let awaited: CatalogItem | undefined;

/** The episodes of a series, as long as the viewer waits for them. */
async function episodes(c: CatalogItem): Promise<SeriesInfo | null | undefined> {
  // A second press asks for the same.
  if (awaited === c) return undefined;
  awaited = c;
  let wait: BusyHandle | undefined;
  const slow = setTimeout(() => {
    if (awaited === c && !playing())
      wait = busy("Chargement…", () => {
        awaited = undefined;
      });
  }, SILENT);
  try {
    const info = await seriesInfo(c);
    return awaited === c ? info : undefined;
  } catch (e) {
    if (awaited === c) throw e;
    return undefined;
  } finally {
    if (awaited === c) awaited = undefined;
    clearTimeout(slow);
    wait?.done();
  }
}

async function resumeSeries(c: CatalogItem, known?: SeriesInfo | null): Promise<void> {
  try {
    const info = known ?? (await episodes(c));
    if (info === undefined) return;
    if (!info?.seasons.length) return C.details(c);
    playEpisode(c, info, ...resumeAt(info, progressOf(c)));
  } catch (e) {
    toast(`Série indisponible : ${(e as Error).message}`, "err");
  }
}

/** Ends trailers before anything plays, and puts the checks of the parents before it. */
export const gated =
  <I extends CatalogItem | null | undefined, A extends unknown[]>(play: (c: I, ...rest: A) => unknown) =>
  (c: I, ...rest: A): void => {
    stopTrailers();
    const run = () => void play(c, ...rest);
    C.gate(run, c);
  };

export function installPlay(): void {
  C.playLive = gated(playLive);
  C.playReplay = gated(playReplay);
  C.playVod = gated(playVod);
  C.playOther = gated(playOther);
  C.playEpisode = gated(playEpisode);
  C.resumeSeries = gated(resumeSeries);
  C.isPlaying = () => !!playing();
  C.curId = () => playing()?.c.id ?? "";
  C.reads = () => {
    const p = playing();
    if (p?.kind === "live") return (p.all ?? [p.c]).filter((c) => !isShared(c.id));
    return p ? [p.c] : [];
  };
  C.playingLive = () => {
    const p = playing();
    return p?.kind === "live" && !p.all ? p.c : null;
  };
}
