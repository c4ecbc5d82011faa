import { ensureShort } from "../../common/guide/programmes";
import { xid, xtOf } from "../../common/sources";
import { providerSheet } from "../../common/titles/infocache";
import { drawNow, hear, tell } from "../changes";
import { closeDetached } from "../detached";
import { isSep, qualityRank } from "../lib/names";
import { cancel, mark } from "../lib/perf";
import { resumeFrom } from "../lib/resume";
import { robToday } from "../lib/robday";
import { relayOf } from "../lib/streams";
import { livePair, xtBase } from "../lib/xtream";
import { leave } from "../page/focus";
import type { PlayerSignals } from "../player";
import { addHist, getPos, getTrk, opt, S, saveNow, setOpts, setPos, watchedAt } from "../store";
import * as Subs from "../subs";
import { forgetPos } from "../sync";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { EpisodeContext } from "../types/ctx";
import type { PlayItem } from "../types/playback";
import { closePop, toast } from "../ui";
import { $, hash } from "../util";
import { apiGet } from "./accounts";
import { hiddenByLock, versions } from "./catalog";
import { isCellular, spareConn } from "./connections";
import { later } from "./ctx";
import { cutToday } from "./deadchannels";
import { mayWatch } from "./lock";
import { flashOsd, hideBanner, showBanner, thaw } from "./osd";
import { goTab } from "./place";
import { revealItem } from "./rows";
import { isLive, name, seriesOf, st, subject } from "./state";
import { tabOn } from "./tabs";
import { player, stage, V } from "./video";
import { warmSoon } from "./warm";

/* The one way in which this face starts and ends playback. */

const isDirect = (c: CatalogItem): boolean => isLive(c) && !c.replay;

/** The two addresses of a live channel, the one to try first first. */
export function liveUrls(c: CatalogItem): [string, string | null] {
  const source = xtOf(c);
  const x = source && c.url?.includes("/live/") && xid(c);
  if (source?.p && x) return livePair(source, x, opt("xtFmt") === "ts" ? "ts" : "m3u8");
  return [c.url ?? "", c.alt || null];
}

/** The address of what plays, for other programs: a running recording is served to this page only. */
export const outsideUrl = (): string =>
  player.item?.relay && st.cur ? liveUrls(st.cur)[0] : player.curUrl();

/** What the chosen tracks of an item are remembered by. */
export const trkKey = (c: CatalogItem): string => (st.epCtx && !isLive(c) ? st.epCtx.series.id : c.id);

/** The two addresses of whatever plays. The second may be missing. */
const ownUrls = (c: CatalogItem): [string, string | null] =>
  isDirect(c) ? liveUrls(c) : [c.url ?? "", c.alt || null];

/** Every address that a catalogue entry can be had from. */
function addresses(c: CatalogItem): Pick<PlayItem, "url" | "alt" | "alts" | "altNames"> {
  const [url, alt] = ownUrls(c);
  const others =
    isDirect(c) && opt("merge") !== "off" ? versions(c).filter((v) => v !== c && !hiddenByLock(v)) : [];
  return { url, alt, alts: others.map((v) => liveUrls(v)[0]), altNames: others.map(name) };
}

/** A catalogue entry as the players take it. */
export function itemFor(c: CatalogItem): PlayItem {
  const live = isDirect(c);
  const track = opt("rememberTracks") ? getTrk(trkKey(c)) : null;
  const item: PlayItem = {
    id: c.id,
    name: name(c),
    ...addresses(c),
    type: c.type ?? "live",
    live,
    logo: c.logo,
    group: c.group,
    tvg: c.tvg,
    afx: Object.hasOwn(S.afx, c.id),
    robust: live && ((opt("adaptBuf") && cutToday(c.id)) || robToday(c.id)),
    aLang: track?.a,
    ad: track?.d ?? 0,
    radio: !!c._r,
    key: trkKey(c),
  };
  // What is being recorded is watched from the recording: one connection serves both.
  if (live && globalThis.rec?.relay && later.isRec(c))
    Object.assign(item, {
      url: relayOf(location.origin, c.id),
      alt: null,
      alts: [],
      altNames: [],
      relay: true,
    });
  return item;
}

/** A lighter version of a channel, where the connection is paid by volume. */
export function liteOf(c: CatalogItem): CatalogItem | null {
  if (!isDirect(c) || !opt("dataSaver") || qualityRank(c.name) < 4 || !isCellular()) return null;
  const lighter = versions(c).filter((v) => qualityRank(v.name) < 4 && !hiddenByLock(v));
  return lighter.sort((a, b) => qualityRank(b.name) - qualityRank(a.name))[0] ?? null;
}

/** Where a film goes on: not for its first seconds, nor for its last. */
function resumeAt(url: string): number {
  return opt("rememberPos") ? resumeFrom(getPos(url)) : 0;
}

/** Shows the list that a channel stands in. True when it wasn't there. */
function showTab(c: CatalogItem): boolean {
  if (st.tab === "fav") return false;
  const tab = c._r && tabOn("radio") ? "radio" : "live";
  if (tab === st.tab) return false;
  goTab(tab);
  return true;
}

/** Each call outdates those that still ask for a PIN. */
let turn = 0;

/** The tab and the sheet that the viewer looks at. */
const place = (): string => `${st.tab} ${($("body.det #det") ?? document.body).dataset["id"]}`;

async function allowed(c: CatalogItem, epCtx: EpisodeContext | null): Promise<boolean> {
  const mine = ++turn;
  // Whoever asks may close what lies over the page right after.
  let from: string | undefined;
  queueMicrotask(() => (from = place()));
  const may = await mayWatch(
    subject(c, { ...st, epCtx }),
    () => mine !== turn || (from !== undefined && from !== place()),
  );
  return may && mine === turn;
}

/** Notes who plays now, and who played before. */
export function setCurrent(c: CatalogItem): void {
  const { cur } = st;
  if (cur && cur.id !== c.id && isLive(cur) && isLive(c)) st.prevCh = cur;
  st.cur = c;
}

/** Who began to watch what plays: the place where it is left is his. */
let viewer = S.prof;
export const isHis = (): boolean => viewer === S.prof;
hear("passed", ({ from, to }) => {
  if (viewer === from) viewer = to;
});

/** Notes what is watched, for the history, the next start and the account's other devices. */
export function remember(c: CatalogItem): void {
  if (st.epCtx) return addHist(st.epCtx.series);
  if (!st.byId.has(c.id)) return;
  const at = watchedAt();
  if (isLive(c)) {
    void setOpts({ lastId: c.id, lastAt: at });
    later.Sync.soon(6000);
  }
  addHist(c, at);
}

/** Another title plays now, or none. */
export const refresh = (): void => tell("playing");

type Elsewhere = (item: PlayItem, pos: number) => boolean;
let elsewhere: Elsewhere | undefined;

/** For a device with a player of its own: `show` answers whether that player takes the item. */
export function playElsewhere(show: Elsewhere): void {
  elsewhere = show;
}

/** The channel that a zap is about to open. */
let coming: { c: CatalogItem; timer: ReturnType<typeof setTimeout> } | undefined;
export const isComing = (): CatalogItem | undefined => coming?.c;

/** Plays a channel after a while, unless something else is played or stopped first. */
export function playSoon(c: CatalogItem, ms: number): void {
  forget();
  const open = () => {
    coming = undefined;
    if (c !== st.cur) void play(c);
  };
  coming = { c, timer: setTimeout(open, ms) };
}

function forget(): void {
  clearTimeout(coming?.timer);
  coming = undefined;
}

/** The sheet from which the film or series was started: whoever leaves the player finds it again. */
let sheet: ItemId | undefined;

/** A sheet is to open again when the player closes. */
export const sheetWaits = (): boolean => !!sheet && (st.epCtx?.series ?? st.cur)?.id === sheet;

/** Gives the paused player the title's new address, for when the viewer goes on. False when it isn't paused. */
function rests(c: CatalogItem): boolean {
  const { item } = player;
  if (item?.id !== c.id || !V.paused || !V.readyState) return false;
  const now = itemFor(c);
  // Paused, it would keep the connection that its recording needs.
  if (now.relay && !item.relay) return false;
  Object.assign(item, { relay: undefined }, now);
  globalThis.__relayId = item.relay ? item.id : null;
  player.altIdx = 0;
  player.renew();
  return true;
}

const page = document.body.classList;
const low = (): boolean => page.contains("low") && !page.contains("mini");

/** A phone on its side has no room for a channel and a list: the picture takes it all, until the viewer goes back. */
const fill = (): boolean => page.toggle("pl", low());

/** `stay`: what plays goes on from another address, and nothing around it moves. */
export async function play(
  c: CatalogItem,
  { pos, stay = false }: { pos?: number; stay?: boolean } = {},
): Promise<void> {
  const epCtx = upcoming();
  wish = undefined;
  if (isDirect(c) && isSep(c)) return;
  // A series has no address: its episodes do.
  if (!isLive(c) && !c.url) return;
  forget();
  const lite = liteOf(c);
  if (lite) {
    const full = qualityRank(lite.name) >= 3 ? "Full HD" : "HD";
    toast(`Données mobiles : version ${full} pour économiser votre forfait`, "info");
    c = lite;
  }
  if (!stay) closePop();
  // A question for the code closes the host's player, which must neither end the series nor open its sheet.
  const from = sheet;
  if (globalThis.__andPlaying) sheet = undefined;
  const may = await allowed(c, epCtx);
  sheet = from;
  if (!may) return;
  // Whoever asks may hold it from before a refresh.
  c = st.byId.get(c.id) ?? c;
  if (stay && rests(c)) return refresh();
  try {
    if (!stay) later.stopAuto();
  } catch {}

  // A film is left where it is before another title takes its place.
  savePos();
  viewer = S.prof;
  st.epCtx = epCtx?.list[epCtx.i]?.url === c.url ? epCtx : null;
  const item = itemFor(c);
  globalThis.__relayId = item.relay ? item.id : null;
  for (const metric of ["zap", "vod"]) cancel(metric);
  mark(item.live ? "zap" : "vod");
  const comes = item.live && !stay && showTab(c);
  setCurrent(c);

  const start = pos ?? (item.live ? 0 : resumeAt(item.url));
  remember(c);
  if (!item.live) item.dur = st.durs.get(item.url) || getPos(item.url)?.d || 0;
  globalThis.appx?.widget?.(item.name, item.live ? "Chaîne en direct" : "Reprendre le film")?.catch(() => {});
  Subs.reset();
  thaw();
  if (!stay) {
    sheet = $("#det")?.dataset["id"] ?? sheet;
    document.body.classList.remove("det");
  }

  if (elsewhere?.(item, start)) return refresh();
  if (!item.live) document.body.classList.add("pl");
  else if (!stay) fill();
  player.load(item, { pos: start });
  if (!item.live && !item.dur) void durFetch(c);
  if (item.live && opt("epgShort")) ensureShort(c);
  flashOsd();
  showBanner(c);
  refresh();
  if (!comes) return;
  drawNow();
  revealItem(c);
  // A dialog that has led here gives the focus back first.
  setTimeout(() => {
    if (!document.activeElement?.matches("input, textarea")) stage.focus({ preventScroll: true });
  });
}

/** Asks the provider how long a film is. */
async function durFetch(c: CatalogItem): Promise<void> {
  const source = xtOf(c);
  if (!source || !c.vid || !c.url) return;
  const { item } = player;
  try {
    const url = `${xtBase(source)}&action=get_vod_info&vod_id=${encodeURIComponent(c.vid)}`;
    const answer = await providerSheet("v", c, source, () => apiGet(url, "j"));
    const secs = Number((answer as { info?: { duration_secs?: unknown } } | null)?.info?.duration_secs);
    if (!(secs > 0)) return;
    st.durs.set(c.url, secs);
    if (item && player.item === item) player.setDur(secs);
  } catch {}
}

// The end

function close(): void {
  turn++;
  forget();
  savePos(true);
  later.Sync.soon(2500);
  player.stop();
  document.body.classList.remove("pl");
  leave(stage);
  st.epCtx = null;
  Subs.reset();
  // The page may fill the screen too, and goes on doing so.
  if (document.fullscreenElement === stage) void document.exitFullscreen().catch(() => {});
  warmSoon(90_000);
}

/** Ends the title that plays, and opens the sheet again that it was started from. `end` stops the player. */
export function leaveTitle(end: () => void): void {
  const title = st.epCtx?.series ?? st.cur;
  const from = sheet;
  sheet = undefined;
  end();
  if (st.cur && !isLive(st.cur)) st.cur = null;
  refresh();
  const now = title && (st.byId.get(title.id) ?? title);
  // The lock may have closed meanwhile: nobody who leaves is to be asked for a code.
  if (now && now.id === from && !hiddenByLock(now)) later.openDet(now);
}

/** Closes the player. A live channel stays the current one; where it had all the room, the list comes back first. */
export function closePl(): void {
  if (player.live && page.contains("pl")) page.remove("pl");
  else leaveTitle(close);
}

export function stopPlayer(): void {
  close();
  sheet = undefined;
  st.cur = null;
  hideBanner();
  refresh();
}

/** Ends every picture, wherever this device shows it. */
export function stopAll(): void {
  closeDetached();
  stopHere();
}

/** Ends every picture of this page. */
export function stopHere(): void {
  later.stopAuto();
  later.closeMulti();
  if (globalThis.__andPlaying) globalThis.android?.stop();
  if (document.pictureInPictureElement) void document.exitPictureInPicture().catch(() => {});
  stopPlayer();
}

// Episodes

/** The episode context of the title that is asked for. Until it may play, `st.epCtx` is that of the present one. */
let wish: EpisodeContext | null | undefined;
const upcoming = (): EpisodeContext | null => (wish === undefined ? st.epCtx : wish);

/** Sets the context for the next `play` or `playEp`: call it right before. */
export function setEpCtx(v: EpisodeContext | null): void {
  wish = v;
}

/** Plays the episode that the context stands at. */
export function playEp(pos = 0): void {
  const epCtx = upcoming();
  const episode = epCtx?.list[epCtx.i];
  if (!episode) return void (wish = undefined);
  const { url, logo } = episode;
  const about = { id: `e${hash(url)}`, type: "film" as const, group: "Série", tvg: "" };
  void play({ ...about, url, logo, name: episode.name }, { pos });
}

export function nextEpisode(): void {
  const { epCtx } = st;
  const i = (epCtx?.i ?? 0) + 1;
  const episode = epCtx?.list[i];
  if (!episode) return closePl();
  setEpCtx({ ...epCtx, i });
  toast(`Épisode suivant : ${episode.name}`);
  playEp(0);
}

/** Has the host look at the next episode. The player's own look at this one ends any other, so its picture comes first. */
function lookAhead({ s }: PlayerSignals["state"]): void {
  const next = st.epCtx?.list[st.epCtx.i + 1];
  if (s !== "playing" || !next || !opt("prefetch") || !spareConn(st.epCtx!.series)) return;
  globalThis.tx?.prefetch?.(next.url)?.catch(() => {});
}

// Where films and episodes were left

/** Catalogue address of the film or episode being played: the player's own copy may be written otherwise. */
export const vodUrl = (): string => (player.item && !player.live && (st.cur?.url || player.item.url)) || "";

/** Remembers where a film or episode is; with `now` it is written at once. */
export function savePos(now = false): void {
  const url = vodUrl();
  const t = player.time();
  const d = player.duration() || getPos(url)?.d || 0;
  const { endless } = player.item ?? {};
  if (endless && isHis() && Object.hasOwn(S.pos, url)) forgetPos([url]);
  // At the end of a converted title the clock runs past it.
  if (url && isHis() && opt("rememberPos") && t > 5 && !endless)
    setPos(url, Math.min(t, d || t), d, seriesOf(url));
  if (now) saveNow();
}

/** Tells the host to fetch posters ahead more slowly while something plays. It remembers that when the page is gone. */
function paceImages(): void {
  const plays = !!player.item || !!globalThis.__andPlaying;
  globalThis.appx?.imgPace?.(Number(plays))?.catch(() => {});
}

let savedAt = 0;

function onTime(): void {
  if (player.live || !player.item || Date.now() - savedAt < 5000) return;
  savedAt = Date.now();
  savePos();
}

/** What plays may have other addresses now, in another format or with a new password: its next start takes them. */
function renewUrls(): void {
  const { item } = player;
  const { cur } = st;
  if (!item || item.relay || cur?.id !== item.id || ownUrls(cur)[0] === item.url) return;
  Object.assign(item, addresses(cur));
  player.altIdx = 0;
}

export function init(): void {
  let wasLow = low();
  addEventListener("vyn:room", () => {
    if (wasLow === low()) return;
    wasLow = !wasLow;
    if (player.live) fill();
  });
  player.on("time", onTime).on("state", lookAhead);
  hear("option", (k) => k === "xtFmt" && renewUrls());
  hear("catalogue", renewUrls);
  V.addEventListener("loadeddata", () => stage.classList.add("pic"));
  V.addEventListener("emptied", () => stage.classList.remove("pic"));
  // The element pauses by itself at the end, whose place is noted there.
  V.addEventListener("pause", () => V.ended || savePos(true));
  addEventListener("pagehide", () => savePos(true));
  document.addEventListener("visibilitychange", () => document.hidden && savePos(true));
}

export function start(): void {
  paceImages();
  hear("playing", paceImages);
}
