import { providerSheet } from "../infocache";
import { isSep, qualityRank } from "../lib/names";
import { cancel, mark } from "../lib/perf";
import { resumable } from "../lib/resume";
import { robToday } from "../lib/robday";
import { livePair } from "../lib/xtream";
import { addHist, getPos, getTrk, opt, S, saveNow, setOpts } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { PlayItem } from "../types/playback";
import { closePop, toast } from "../ui";
import { $, hash } from "../util";
import { ctx, provide } from "./ctx";
import { cutToday } from "./health";
import { isLive, name, st } from "./state";

/* The one way in which this face starts and ends playback. */

declare module "./ctx" {
  interface Core {
    /** The two addresses of a live channel, the one to try first first. */
    liveUrls(c: CatalogItem): [main: string, alternative: string | null];
    /** A lighter version of a channel, where the connection is paid by volume. */
    liteOf(c: CatalogItem): CatalogItem | null;
    /** Closes the player. A live channel stays the current one. */
    closePl(): void;
    /** True when the profile may watch this now. */
    kidsGate?(c: CatalogItem): Promise<boolean>;
    haltTrailer?(): void;
  }
}

const isDirect = (c: CatalogItem): boolean => isLive(c) && !c.replay;

function liveUrls(c: CatalogItem): [string, string | null] {
  const source = ctx.xtOf(c);
  const x = source && c.url?.includes("/live/") && ctx.xid(c);
  if (source?.p && x) return livePair(source, x, opt("xtFmt") === "ts" ? "ts" : "m3u8");
  return [c.url ?? "", c.alt || null];
}

const trkKey = (c: CatalogItem): string => (st.epCtx && !isLive(c) ? st.epCtx.series.id : c.id);

/** A catalogue entry as the players take it, with every other address it can be had from. */
function itemFor(c: CatalogItem): PlayItem {
  const live = isDirect(c);
  const [url, alt] = live ? liveUrls(c) : [c.url ?? "", c.alt || null];
  const others =
    live && opt("merge") !== "off" ? ctx.versions(c).filter((v) => v !== c && !ctx.hiddenByLock(v)) : [];
  const track = opt("rememberTracks") ? getTrk(trkKey(c)) : null;
  const item: PlayItem = {
    id: c.id,
    name: name(c),
    url,
    alt,
    alts: others.map((v) => liveUrls(v)[0]),
    altNames: others.map(name),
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
  if (live && globalThis.rec?.relay && ctx.isRec?.(c))
    Object.assign(item, {
      url: `${location.origin}/recrelay/${encodeURIComponent(c.id)}.ts`,
      alt: null,
      alts: [],
      altNames: [],
      relay: true,
    });
  return item;
}

function liteOf(c: CatalogItem): CatalogItem | null {
  if (!isDirect(c) || !opt("dataSaver") || qualityRank(c.name) < 4 || !ctx.isCellular()) return null;
  const lighter = ctx.versions(c).filter((v) => qualityRank(v.name) < 4 && !ctx.hiddenByLock(v));
  return lighter.sort((a, b) => qualityRank(b.name) - qualityRank(a.name))[0] ?? null;
}

/** Where a film goes on: not for its first seconds, nor for its last. */
function resumeAt(url: string): number {
  const p = opt("rememberPos") ? getPos(url) : null;
  return resumable(p, 10, (length) => length - 30) ? p.t : 0;
}

function showTab(c: CatalogItem): void {
  if (st.tab === "fav") return;
  const tab = c._r && ctx.tabOn("radio") ? "radio" : "live";
  if (tab !== st.tab) ctx.setTab(tab, true);
}

/** Each call outdates those that still ask for a PIN. */
let turn = 0;

async function allowed(c: CatalogItem): Promise<boolean> {
  const mine = ++turn;
  if (ctx.hiddenByLock(c) && !(await ctx.unlock?.())) return false;
  if (ctx.kidsGate && !(await ctx.kidsGate(c))) return false;
  return mine === turn;
}

/** Notes who plays now, and who played before. */
export function setCurrent(c: CatalogItem): void {
  const { cur } = st;
  if (cur && cur.id !== c.id && isLive(cur) && isLive(c)) st.prevCh = cur;
  st.cur = c;
  const source = ctx.srcOf(c);
  ctx.tel?.watchStart({
    kind: isLive(c) ? "live" : st.epCtx ? "ep" : "film",
    title: name(c),
    ch: isLive(c) ? name(c) : "",
    src: source ? ctx.srcLabel(source) : "",
  });
}

function remember(c: CatalogItem): void {
  if (!st.byId.has(c.id)) return;
  if (isLive(c)) {
    void setOpts({ lastId: c.id, lastAt: Date.now() });
    ctx.Sync?.soon(6000);
  }
  addHist(c);
}

/** What stands beside the picture, after another title or none. */
export function refresh(): void {
  ctx.showInfo();
  ctx.tools();
  ctx.markSel();
  ctx.pushRemote?.();
}

async function play(c: CatalogItem, { pos }: { pos?: number } = {}): Promise<void> {
  if (isDirect(c) && isSep(c)) return;
  if (!isLive(c) && !c.url) return ctx.openEpisodes(c);
  ctx.dropZap();
  globalThis.appx?.imgPace?.(1)?.catch(() => {});
  const lite = liteOf(c);
  if (lite) {
    const full = qualityRank(lite.name) >= 3 ? "Full HD" : "HD";
    toast(`Données mobiles : version ${full} pour économiser votre forfait`, "info");
    c = lite;
  }
  closePop();
  if (!(await allowed(c))) return;
  try {
    ctx.haltTrailer?.();
  } catch {}

  const { player } = ctx;
  // A film is left where it is before another title takes its place.
  ctx.savePos();
  if (st.epCtx?.list[st.epCtx.i]?.url !== c.url) st.epCtx = null;
  const item = itemFor(c);
  globalThis.__relayId = item.relay ? item.id : null;
  for (const metric of ["zap", "vod"]) cancel(metric);
  mark(item.live ? "zap" : "vod");
  if (item.live) showTab(c);
  setCurrent(c);

  const start = pos ?? (item.live ? 0 : resumeAt(item.url));
  remember(c);
  if (!item.live) item.dur = st.durs.get(item.url) || getPos(item.url)?.d || 0;
  globalThis.appx?.widget?.(item.name, item.live ? "Chaîne en direct" : "Reprendre le film")?.catch(() => {});
  ctx.subReset();
  ctx.thaw();
  document.body.classList.remove("det");

  if (ctx.hostPlays(item)) {
    saveNow();
    player.stop();
    document.body.classList.remove("pl");
    ctx.drawStage();
    ctx.hostPlay(item, start);
    return refresh();
  }
  document.body.classList.toggle("pl", !item.live);
  player.load(item, { pos: start });
  ctx.drawStage();
  if (!item.live && !item.dur) void durFetch(c);
  if (item.live) ctx.ensureShort(c);
  ctx.updCtl();
  ctx.flashOsd();
  ctx.showBanner(c);
  const following = st.epCtx?.list[st.epCtx.i + 1];
  if (!item.live && following && globalThis.tx && opt("prefetch") && ctx.connFree())
    globalThis.tx.prefetch?.(following.url)?.catch(() => {});
  refresh();
}

/** Asks the provider how long a film is. */
async function durFetch(c: CatalogItem): Promise<void> {
  const source = ctx.xtOf(c);
  if (!source || !c.vid || !c.url) return;
  const { item } = ctx.player;
  try {
    const url = `${ctx.xtBase(source)}&action=get_vod_info&vod_id=${encodeURIComponent(c.vid)}`;
    const answer = await providerSheet("v", c, source, () => ctx.apiGet(url, "j"));
    const secs = Number((answer as { info?: { duration_secs?: unknown } } | null)?.info?.duration_secs);
    if (!(secs > 0)) return;
    st.durs.set(c.url, secs);
    if (item && ctx.player.item === item) ctx.player.setDur(secs);
  } catch {}
}

// The end

function close(): void {
  turn++;
  ctx.dropZap();
  ctx.tel?.watchEnd();
  ctx.savePos(true);
  ctx.Sync?.soon(2500);
  ctx.player.stop();
  document.body.classList.remove("pl");
  st.epCtx = null;
  ctx.subReset();
  if (document.fullscreenElement) void document.exitFullscreen().catch(() => {});
  ctx.drawStage();
  ctx.syncPower();
  ctx.warmSoon(90_000);
  globalThis.appx?.imgPace?.(0)?.catch(() => {});
}

function closePl(): void {
  close();
  if (st.cur && !isLive(st.cur)) st.cur = null;
  ctx.updCtl();
  refresh();
}

function stopPlayer(): void {
  close();
  st.cur = null;
  ctx.hideBanner();
  ctx.updCtl();
  refresh();
}

// Episodes

function playEp(pos = 0): void {
  const { epCtx } = st;
  const episode = epCtx?.list[epCtx.i];
  if (!epCtx || !episode) return;
  addHist(epCtx.series);
  const { url, logo } = episode;
  const about = { id: `e${hash(url)}`, type: "film" as const, group: "Série", tvg: "" };
  void play({ ...about, url, logo, name: episode.name }, { pos });
}

function nextEpisode(): void {
  const { epCtx } = st;
  const episode = epCtx?.list[epCtx.i + 1];
  if (!epCtx || !episode) return closePl();
  epCtx.i++;
  toast(`Épisode suivant : ${episode.name}`);
  playEp(0);
}

/** Playback itself has nothing that happens by itself: this one is for the picture's first frame. */
export function installPlay(): void {
  ctx.V.addEventListener("loadeddata", () => $("#stage")?.classList.add("pic"));
  ctx.V.addEventListener("emptied", () => $("#stage")?.classList.remove("pic"));
}

provide({
  play,
  playEp,
  nextEpisode,
  itemFor,
  trkKey,
  liveUrls,
  liteOf,
  closePl,
  stopPlayer,
  stopAll() {
    closePl();
    stopPlayer();
  },
  setEpCtx(v) {
    st.epCtx = v;
  },
});
