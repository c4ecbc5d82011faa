import { playAdvice } from "../lib/advice";
import { log, Player } from "../player";
import type { PlayerSignals } from "../player/types";
import { getPos, opt, S, save, saveNow, setPos } from "../store";
import type { CatalogItem } from "../types/catalog";
import { warnBar } from "../ui";
import { $, draw, html, ic, initials, insert, type Markup, timeFr } from "../util";
import { ctx, provide } from "./ctx";
import { elapsed } from "./rows";
import { isLive, name, seriesOf, st } from "./state";

/*
 * The picture and what lies over it: the channel's banner, waiting and failing, the invitation when nothing plays.
 * It also remembers where films and episodes were left.
 */

declare module "./ctx" {
  interface Core {
    readonly player: Player;
    /** Puts the stream's picture size and engine in the banner. */
    bannerQ(): void;
    hideBanner(): void;
    /** Keeps the controls for a while after a key or a gesture. */
    flashOsd(ms?: number): void;
    hideOsd(): void;
    /** Remembers where a film or episode is; with `now` it is written at once. */
    savePos(now?: boolean): void;
    /** Draws what the stage shows of the item being played, or of nothing. */
    drawStage(): void;
    /** Takes the last picture of the former stream away. */
    thaw(): void;
    /** Starts what follows a film or episode. False when nothing does. */
    afterEnd?(): boolean;
    /** Tells the phones that command this player what it does. */
    pushRemote?(): void;
  }
}

const stage = $("#stage")!;
const V = $<HTMLVideoElement>("#v")!;

insert(
  V,
  "afterend",
  html`<div id="fz" hidden></div>
    <div id="cover" hidden></div>
    <div id="subs" hidden></div>
    <div id="idle"></div>
    <div id="ov" aria-live="polite" hidden></div>
    <div id="num" role="status" hidden></div>
    <div id="ban" hidden></div>
    <pre id="hud" hidden></pre>`,
);

const part = (id: string): HTMLElement => $(`#${id}`, stage)!;
const player = new Player(V);

// The channel's banner

const logo = (c: Pick<CatalogItem, "name" | "logo">, text: string, width?: number): Markup =>
  html`<span class="slg">${ctx.logoImg(c.logo, width)}<b class="ini">${initials(text)}</b></span>`;

let bannerTimer: ReturnType<typeof setTimeout> | undefined;

function hideBanner(): void {
  clearTimeout(bannerTimer);
  stage.classList.remove("banner");
}

function bannerQ(): void {
  const label = $("#ban .q");
  if (!label) return;
  const { res } = player.stats();
  const engine = { hls: "HLS", ts: "TS", tx: "FFmpeg", txts: "FFmpeg", native: "", "": "" }[player.mode];
  label.textContent = [res !== "–" && res, engine].filter(Boolean).join(" · ");
}

function showBanner(c: CatalogItem): void {
  if (!isLive(c) || !opt("banner")) return hideBanner();
  const now = ctx.nowOf(c);
  const next = now ? ctx.nextOf(c) : ctx.nextUp(c);
  const n = opt("showNum") && ctx.numOf(c);
  const ban = part("ban");
  draw(
    ban,
    html`${n ? html`<span class="n">${n}</span>` : null}${logo(c, name(c))}
      <div class="t">
        <b>${name(c)}</b>
        <span>${now?.t ?? (next ? "Pas de programme pour l'instant" : ctx.catLabel(c.group))}</span>
        ${now && html`<div class="bar"><i style="width:${elapsed(now)}%"></i></div>`}
        ${next && html`<small>${!now && "À suivre "}${timeFr(next.s)} · ${next.t}</small>`}
      </div>
      <div class="r"><time>${timeFr(Date.now())}</time><small class="q"></small></div>`,
  );
  ban.hidden = false;
  if (player.item?.id === c.id) bannerQ();
  stage.classList.add("banner");
  clearTimeout(bannerTimer);
  bannerTimer = setTimeout(hideBanner, opt("bannerSec") * 1000);
}

// The controls come and go

let osdTimer: ReturnType<typeof setTimeout> | undefined;

function hideOsd(): void {
  clearTimeout(osdTimer);
  stage.classList.remove("osd");
}

function flashOsd(ms = opt("osdSec") * 1000): void {
  stage.classList.add("osd");
  clearTimeout(osdTimer);
  osdTimer = setTimeout(() => {
    // Not under the user's hands.
    if ($("#ctl :focus-visible, #ctl :active", stage) || $(".pop")) flashOsd(ms);
    else hideOsd();
  }, ms);
}

// Nothing plays: an invitation

function recent(): CatalogItem[] {
  const ids = new Set([opt("lastId") ?? "", ...S.hist.map((h) => h.id), ...S.fav]);
  const found: CatalogItem[] = [];
  for (const id of ids) {
    const c = st.byId.get(id);
    if (c && isLive(c) && ctx.visible(c) && found.push(c) === 4) break;
  }
  return found;
}

let idleFor = "";

function drawIdle(): void {
  const channels = recent();
  const known = S.srcs.length > 0;
  const key = `${known}|${channels.map((c) => c.id + name(c) + c.logo)}`;
  if (key === idleFor) return;
  idleFor = key;
  draw(
    part("idle"),
    html`<span class="i">${ic("tv", 30)}</span>
      <b>${known ? "Que regarde-t-on ?" : "Bienvenue"}</b>
      <p>${known ? "Choisissez une chaîne dans la liste." : "Vos chaînes s'ouvriront ici."}</p>
      ${
        channels.length > 0 &&
        html`<div class="rec">${channels.map(
          (c) =>
            html`<button type="button" data-id="${c.id}" title="${name(c)}">${logo(c, name(c))}<span>${name(c)}</span></button>`,
        )}</div>`
      }`,
  );
}

/** A radio has no picture: its logo, its name and a sign of life. */
function drawCover(): void {
  const { item } = player;
  const cover = part("cover");
  cover.hidden = !item?.radio;
  if (item?.radio)
    draw(
      cover,
      html`${logo({ name: item.name, logo: item.logo ?? "" }, item.name, 320)}<b>${item.name}</b><i class="eq"><u></u><u></u><u></u><u></u><u></u></i>`,
    );
}

function drawStage(): void {
  const { item } = player;
  stage.classList.toggle("on", !!item);
  stage.classList.toggle("live", !!item?.live);
  stage.classList.toggle("vod", !!item && !item.live);
  stage.classList.toggle("radio", !!item?.radio);
  stage.classList.toggle("lseek", !!item?.live && opt("liveSeek"));
  part("idle").hidden = !!item;
  drawCover();
  if (!item) {
    part("ov").hidden = true;
    part("fz").hidden = true;
    hideBanner();
    drawIdle();
  }
}

// Waiting, and failing

const SPINNER = html`<div class="spin"></div>`;
let spinTimer: ReturnType<typeof setTimeout> | undefined;

function overlay(content: Markup | null, kind = ""): void {
  const ov = part("ov");
  ov.hidden = !content;
  ov.className = kind;
  draw(ov, content ?? html``);
}

function zapCard(c: CatalogItem): Markup {
  const now = ctx.nowOf(c);
  return html`<div class="zc">${logo(c, name(c), 320)}<b>${name(c)}</b>${
    now &&
    html`<span>${now.t}</span><small>${timeFr(now.s)} – ${timeFr(now.e)}</small><div class="bar"><i style="width:${elapsed(now)}%"></i></div>`
  }${SPINNER}</div>`;
}

function errorCard(message: string): Markup {
  const live = player.live;
  const back = live && st.prevCh && st.prevCh.id !== st.cur?.id ? st.prevCh : null;
  return html`<div class="ec" role="alert">
    <span class="i">${ic(navigator.onLine ? "warn" : "nowifi", 26)}</span>
    <b>${message || "Lecture impossible"}</b>
    <p>${playAdvice(message, { live, online: navigator.onLine })}</p>
    <footer>
      <button type="button" class="btn pri" data-do="retry">${ic("refresh", 16)}Réessayer</button>
      ${back && html`<button type="button" class="btn" data-do="prev">${ic("back", 16)}<span>${name(back)}</span></button>`}
      ${globalThis.ext && html`<button type="button" class="btn" data-do="ext">${ic("ext", 16)}Ouvrir dans VLC</button>`}
    </footer>
  </div>`;
}

function onState({ s, msg }: PlayerSignals["state"]): void {
  thumbar();
  clearTimeout(spinTimer);
  const { cur } = st;
  stage.classList.toggle("zapping", s === "loading" && player.live);
  stage.classList.toggle("failed", s === "error");
  if (s === "loading") overlay(player.live && cur && isLive(cur) ? zapCard(cur) : SPINNER, "wait");
  else if (s === "buffering") spinTimer = setTimeout(overlay, 600, SPINNER, "wait");
  else if (s === "reconnecting") overlay(html`${SPINNER}<p>${msg}</p>`, "wait");
  else if (s === "error") overlay(errorCard(msg), "err");
  else overlay(null);
  if (s === "playing" || s === "error") thaw();
  if (s === "playing" && cur && player.live && ctx.isDeadCh(cur)) ctx.markDead(cur.id, false);
  syncPower();
  ctx.updCtl();
  ctx.pushRemote?.();
}

function thaw(): void {
  const fz = part("fz");
  fz.hidden = true;
  fz.replaceChildren();
}

// What the host is told

let awake = false;
function syncPower(): void {
  const want = opt("keepAwake") && !!player.item && ["playing", "buffering"].includes(player.state);
  if (want === awake) return;
  awake = want;
  globalThis.appx?.power?.(want)?.catch(() => {});
}

function thumbar(): void {
  const on = !!player.item;
  globalThis.appx?.thumbar?.({ on, playing: on && !V.paused, live: player.live })?.catch(() => {});
}

/** A phone keeps the sound going while the page is in the background. */
function bgState(playing: boolean): void {
  const { item } = player;
  globalThis.appx?.bgState?.(
    JSON.stringify({ playing, radio: !!item?.radio, live: !!item?.live, name: item?.name ?? "" }),
  );
}

// Where films and episodes were left

let lastPos = 0;

/** Catalogue address of the film or episode being played: the player's own copy may be written otherwise. */
const vodUrl = (): string => (player.item && !player.live && (st.cur?.url || player.item.url)) || "";

function savePos(now = false): void {
  const url = vodUrl();
  const t = player.time();
  const d = player.duration() || getPos(url)?.d || 0;
  // At the end of a converted title the clock runs past it.
  if (url && opt("rememberPos") && t > 5) setPos(url, Math.min(t, d || t), d, seriesOf(url));
  if (now) saveNow();
}

function onTime(): void {
  ctx.drawSeek();
  if (player.live || !player.item) return;
  ctx.subTick(player.time());
  if (Date.now() - lastPos < 5000) return;
  lastPos = Date.now();
  savePos();
}

function onEnded(): void {
  const url = vodUrl();
  const d = player.duration();
  if (!url) return;
  if (st.cur && d) setPos(url, d, d, seriesOf(url));
  if (ctx.sleepAtEnd() || ctx.afterEnd?.()) return;
  if (st.epCtx && opt("autoNext")) ctx.nextEpisode();
  else if (document.body.classList.contains("pl")) ctx.closePl();
}

const ACTIONS: Record<string, () => void> = {
  retry: () => player.reconnect(),
  prev: () => st.prevCh && void ctx.play(st.prevCh),
  ext: () => ctx.extOpen?.(player.curUrl()),
};

export function installStage(): void {
  player
    .on("state", onState)
    .on("warn", warnBar)
    .on("freeze", (picture) => {
      part("fz").replaceChildren(picture);
      part("fz").hidden = false;
    })
    .on("time", onTime)
    .on("ended", onEnded)
    .on("afx", (id) => {
      S.afx[id] = 1;
      save();
    });
  for (const news of ["meta", "mode", "levels"] as const) player.on(news, bannerQ);

  V.addEventListener("play", () => bgState(true));
  V.addEventListener("pause", () => {
    bgState(false);
    // The element pauses by itself at the end, whose place is noted there.
    if (!V.ended) savePos(true);
  });
  V.addEventListener("emptied", () => bgState(false));
  for (const change of ["play", "pause", "emptied"]) V.addEventListener(change, thumbar);
  addEventListener("pagehide", () => savePos(true));
  document.addEventListener("visibilitychange", () => document.hidden && savePos(true));

  part("ov").addEventListener("click", (e) => {
    const button = (e.target as Element).closest<HTMLElement>("[data-do]");
    ACTIONS[button?.dataset["do"] ?? ""]?.();
  });
  part("idle").addEventListener("click", (e) => {
    const c = st.byId.get((e.target as Element).closest<HTMLElement>("[data-id]")?.dataset["id"] ?? "");
    if (c) void ctx.play(c);
  });
  // The catalogue and the history come and change while nothing plays.
  setInterval(() => !document.hidden && !player.item && drawIdle(), 1000);
  drawStage();
}

provide({
  V,
  stage,
  player,
  log,
  showBanner,
  hideBanner,
  bannerQ,
  flashOsd,
  hideOsd,
  syncPower,
  savePos,
  drawStage,
  thaw,
  curUrl: () => (player.item ? player.curUrl() : undefined),
  restartPlayer: () => player.reconnect(),
  isPlaying: () => !!globalThis.__andPlaying || (!!player.item && !V.paused),
});
