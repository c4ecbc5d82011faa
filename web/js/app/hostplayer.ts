import { bannerOf, onPlayer, playerOptions, tellPlayer, zapAhead } from "../hostplayer";
import { query } from "../lib/opensubs";
import { addHist, opt, S, save, saveNow, setOpt, setPos } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { PlayerEvent, PlayerInfo, PlayerRequest, PlayItem, ZapEntry } from "../types/playback";
import { timeFr } from "../util";
import { ctx, provide } from "./ctx";
import { refresh, setCurrent } from "./play";
import { isLive, name, seriesOf, st } from "./state";

/* On a phone the picture is the host's own player, laid over the page: what it is asked, and what it tells. */

declare module "./ctx" {
  interface Core {
    /** The host's player shows this item, not the page. */
    hostPlays(item: PlayItem): boolean;
    hostPlay(item: PlayItem, pos: number): void;
  }
}

declare global {
  var __andPl: ((event: PlayerEvent) => void) | undefined;
  var __andInfo: ((id: ItemId) => PlayerInfo | null) | undefined;
  var __andNow: ((ids: ItemId[]) => Record<ItemId, string>) | undefined;
  var __andFav: ((id: ItemId) => void) | undefined;
}

const LIST = 8000;

const hostPlays = (item: PlayItem): boolean =>
  !!globalThis.android && opt("andEngine") !== "web" && !item.radio;

// What is asked

const numText = (c: CatalogItem): string => String(ctx.numOf(c) || "");

function zapEntries(): ZapEntry[] {
  const entries = new Map<ItemId, ZapEntry>();
  for (const listed of ctx.zapList().slice(0, LIST)) {
    const c = ctx.liteOf(listed) ?? listed;
    if (entries.has(c.id)) continue;
    const [url, alt] = ctx.liveUrls(c);
    entries.set(c.id, { id: c.id, name: name(c), num: numText(c), url, alt: alt ?? "", logo: c.logo || "" });
  }
  return [...entries.values()];
}

function hostPlay(item: PlayItem, pos: number): void {
  const { cur, epCtx } = st;
  const episode = !item.live && !!epCtx && item.group === "Série";
  const subs = opt("subAuto");
  const options = playerOptions();
  const request: PlayerRequest = {
    ...options,
    item: {
      ...item,
      num: cur ? numText(cur) : "",
      ...(episode && { type: "serie" }),
      ...(!item.live && { osq: query(item.name), dur: item.dur || 0 }),
    },
    pos,
    list: item.live ? zapEntries() : [],
    hasNext: episode && epCtx.i + 1 < epCtx.list.length,
    audioLang: item.aLang || options.audioLang,
    stability: options.stability === "low" ? "latency" : options.stability,
    // On a second connection: only where the account has some to spare.
    zapPre: item.live && zapAhead(cur && ctx.srcOf(cur)),
    osLang: subs && subs !== "off" ? subs : document.documentElement.lang || "fr",
    orient: opt("plOrient"),
  };
  globalThis.__andPlaying = true;
  globalThis.android?.play(request);
}

// What it tells

const buttons = (c: CatalogItem) => ({
  id: c.id,
  rec: !!ctx.isRec?.(c),
  fav: ctx.favAll().has(c.id),
  canRec: !!globalThis.rec && !!ctx.toggleRec && isLive(c) && !ctx.isRadio(c),
});

const tellButtons = (c: CatalogItem, msg = ""): void => tellPlayer({ ...buttons(c), msg });

/** The user changed channels inside the host's player. */
function onZap(id: ItemId): void {
  const c = st.byId.get(id);
  if (!c) return;
  setCurrent(c);
  void setOpt("lastId", id);
  S.lastSeen = { id, at: Date.now(), n: name(c) };
  save();
  addHist(c);
  refresh();
}

function keep(url: string, t: number, d: number): void {
  if (opt("rememberPos")) setPos(url, t, d, seriesOf(url));
}

function ended(): void {
  if (ctx.afterEnd?.()) return;
  if (st.epCtx?.list[st.epCtx.i + 1] && opt("autoNext")) ctx.nextEpisode();
  else globalThis.android?.stop();
}

function onClosed(): void {
  globalThis.__andPlaying = false;
  ctx.tel?.watchEnd();
  ctx.warmSoon(90_000);
  saveNow();
  if (st.cur && !isLive(st.cur)) st.cur = null;
  st.epCtx = null;
  refresh();
}

const onEvent = onPlayer({
  keep,
  ended,
  closed: onClosed,
  zap: ({ id }) => onZap(id),
  perf({ k, ms }) {
    if (k === "zap" && ms > 0) ctx.tel?.ev("zap", { ms });
  },
  q: ({ t: _, ...sample }) => ctx.tel?.qual(sample),
  ok: ({ id }) => ctx.markDead(id, false),
  dead({ id }) {
    const c = st.byId.get(id);
    const source = c && ctx.srcOf(c);
    if (c) ctx.tel?.ev("dead", { ch: name(c), src: source ? ctx.srcLabel(source) : "" });
    ctx.markDead(id);
  },
  cut({ why }) {
    if (why === "restart") ctx.tel?.restart("relance au direct");
    else ctx.tel?.cut(why ?? "");
    if (st.cur && isLive(st.cur))
      ctx.liveCut(st.cur, 1 + (ctx.recCount?.() ?? 0), (msg) => tellPlayer({ note: true, msg }));
  },
  next() {
    if (st.epCtx?.list[st.epCtx.i + 1]) ctx.nextEpisode();
  },
});

function info(id: ItemId): PlayerInfo | null {
  const c = st.byId.get(id);
  if (!c) return null;
  const now = ctx.nowOf(c);
  const next = now ? ctx.nextOf(c) : ctx.nextUp(c);
  return {
    now: now ? `${timeFr(now.s)} · ${now.t}` : "",
    ...bannerOf(now, next),
    ...buttons(c),
  };
}

function nowTexts(ids: ItemId[]): Record<ItemId, string> {
  const texts: Record<ItemId, string> = Object.create(null);
  for (const id of ids) {
    const c = st.byId.get(id);
    const now = c && ctx.nowOf(c);
    if (now) texts[id] = `${timeFr(now.s)} · ${now.t}`;
  }
  return texts;
}

function toggleFav(id: ItemId): void {
  const c = st.byId.get(id);
  if (!c) return;
  const on = !ctx.inList(id, "");
  ctx.setInList(id, "", on);
  ctx.afterFav(id);
  tellButtons(c, on ? "★ Ajouté aux favoris" : "Retiré des favoris");
}

export function installHostPlayer(): void {
  if (!globalThis.android) return;
  globalThis.__andPl = onEvent;
  globalThis.__andInfo = info;
  globalThis.__andNow = nowTexts;
  globalThis.__andFav = toggleFav;
}

provide({ hostPlays, hostPlay });
