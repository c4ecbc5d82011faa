/*
 * Draws the layers that lie over the video: the idle invitation, a radio's cover, and the overlay
 * for waiting and failing. init inserts their elements and hooks the player's signals; it has to
 * run before any drawing, because part asserts that the elements exist. From then on drawStage
 * follows the item being played, while onState follows the player's state and fills the overlay,
 * whose buttons come back through ACTIONS. Changes of state and events of the video also tell the
 * host what plays, and the end of a film may lead to the next episode.
 */
import { nowOf } from "../../common/guide/programmes";
import { playAdvice } from "../lib/advice";
import { elapsed } from "../lib/itemrules";
import { causeOf } from "../lib/refusals";
import { canReload } from "../lib/sources";
import type { PlayerSignals } from "../player";
import { opt, S, save, setPos, srcOf } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { warnBar } from "../ui";
import { $, draw, hours, html, ic, insert, type Markup, nameLine } from "../util";
import { visibles } from "./catalog";
import { later } from "./ctx";
import { isDeadCh, markDead } from "./deadchannels";
import { hideBanner, logo, thaw } from "./osd";
import { extOpen } from "./outside";
import { closePl, nextEpisode, outsideUrl, play, vodUrl } from "./play";
import { refreshSource } from "./refresh";
import { sleepAtEnd } from "./sleep";
import { isLive, name, seriesOf, st, subject } from "./state";
import { player, stage, V } from "./video";

/* What the stage shows besides the picture: an invitation, a radio's cover, waiting and failing. */

const part = (id: string): HTMLElement => $(`#${id}`, stage)!;

function recent(): CatalogItem[] {
  // The order is the ranking: last played, then history, then favourites. The Set keeps the first
  // place of an id that comes twice, so no channel is offered twice.
  const ids = new Set([opt("lastId") ?? "", ...S.hist.map((h) => h.id), ...S.fav]);
  const found: CatalogItem[] = [];
  const isVisible = visibles(true);
  for (const id of ids) {
    const c = st.byId.get(id);
    // push returns the new length and runs only once the other tests have passed, so the search
    // stops at the fourth channel that qualifies.
    if (c && isLive(c) && isVisible(c) && found.push(c) === 4) break;
  }
  return found;
}

let idleFor = "";

/** The invitation while nothing plays. */
export function drawIdle(): void {
  const channels = recent();
  const known = S.srcs.length > 0;
  // Holds what the drawing depends on: whether there are sources, and each channel's id, shown
  // name and logo. Anything else shown here must join the key, or a change of it alone would not
  // be drawn.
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
            html`<button translate="no" type="button" data-id="${c.id}" title="${name(c)}">${logo(c, name(c))}<span><span class="nl">${nameLine(name(c))}</span></span></button>`,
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
      html`${logo({ name: item.name, logo: item.logo ?? "" }, item.name, 320)}<b translate="no">${item.name}</b><i class="eq"><u></u><u></u><u></u><u></u><u></u></i>`,
    );
}

/** Draws what the stage shows of the item being played, or of nothing. */
export function drawStage(): void {
  const { item } = player;
  // The double negation matters here: toggle given undefined as its second argument would flip the
  // class instead of removing it.
  stage.classList.toggle("on", !!item);
  stage.classList.toggle("live", !!item?.live);
  stage.classList.toggle("vod", !!item && !item.live);
  stage.classList.toggle("radio", !!item?.radio);
  stage.classList.toggle("lseek", !!item?.live && opt("liveSeek"));
  part("idle").hidden = !!item;
  drawCover();
  // With an item, the overlay belongs to onState. Without one, what the last item left on the
  // stage is cleared here.
  if (item) return;
  part("ov").hidden = true;
  thaw();
  hideBanner();
}

// Waiting, and failing

const SPINNER = html`<div class="spin"></div>`;
/**
 * The pending spinner of a buffering pause; onState cancels it at every change of state.
 */
let spinTimer: ReturnType<typeof setTimeout> | undefined;

function overlay(content: Markup | null, kind = ""): void {
  const ov = part("ov");
  ov.hidden = !content;
  // Replaces the whole class, so the kind of the previous overlay doesn't linger.
  ov.className = kind;
  draw(ov, content ?? html``);
}

function zapCard(c: CatalogItem): Markup {
  const now = nowOf(c);
  return html`<div class="zc">${logo(c, name(c), 320)}<b translate="no">${name(c)}</b>${
    now &&
    html`<span translate="no">${now.t}</span><small>${hours(now)}</small><div class="bar"><i style="width:${elapsed(now)}%"></i></div>`
  }${SPINNER}</div>`;
}

/** A film's window is black until its picture comes: its title stands there, and what keeps it away. */
const waiting = (text = ""): Markup =>
  player.live || stage.classList.contains("pic")
    ? html`${SPINNER}${text && html`<p>${text}</p>`}`
    : html`<div class="zc"><b translate="no">${player.item?.name}</b>${text && html`<small>${player.lastErr || text}</small>`}${SPINNER}</div>`;

/** The source of what the provider no longer has under this address: its list may know another. */
function staleSource(): Source | undefined {
  // Only a last error classed as missing counts. subject turns an episode into its series and a
  // replay into its channel, so the source is sought from the item that stands for them.
  const source = st.cur && causeOf(player.lastCode) === "missing" ? srcOf(subject(st.cur)) : undefined;
  return source && canReload(source) ? source : undefined;
}

/** Asks for the list again, and plays what it says. */
async function renewSource(): Promise<void> {
  const { cur } = st;
  const source = staleSource();
  if (!cur || !source || !(await refreshSource(true, source))) return;
  // The reload takes time. If the user has moved to another item, or the player has left its error
  // meanwhile, playing here would interrupt them.
  if (st.cur?.id !== cur.id || player.state !== "error") return;
  // Looked up again by id, as the reload may have put a new item with another address in place. If
  // the id is gone, the player just tries again with what it has.
  const now = st.byId.get(cur.id);
  if (now) void play(now);
  else player.reconnect();
}

function errorCard(message: string): Markup {
  const live = player.live;
  // The way back is offered only during live playback, and only when the previous channel isn't
  // the current one.
  const back = live && st.prevCh && st.prevCh.id !== st.cur?.id ? st.prevCh : null;
  return html`<div class="ec" role="alert">
    <span class="i">${ic(navigator.onLine ? "warn" : "nowifi", 26)}</span>
    <b>${message || "Lecture impossible"}</b>
    <p>${playAdvice(message, { live, online: navigator.onLine })}</p>
    <footer>
      <button type="button" class="btn pri" data-do="retry">${ic("refresh", 16)}Réessayer</button>
      ${staleSource() && html`<button type="button" class="btn" data-do="renew">${ic("refresh", 16)}Actualiser la source</button>`}
      ${back && html`<button type="button" class="btn" data-do="prev">${ic("back", 16)}<span translate="no">${name(back)}</span></button>`}
      ${globalThis.ext && html`<button type="button" class="btn" data-do="ext">${ic("ext", 16)}Ouvrir dans VLC</button>`}
    </footer>
  </div>`;
}

function onState({ s, msg }: PlayerSignals["state"]): void {
  thumbar();
  // Buffering shows its spinner after 600 ms. Cancelled here, a pause of 300 ms followed by
  // playing shows nothing; left running, the spinner would come up over the moving picture.
  clearTimeout(spinTimer);
  const { cur } = st;
  stage.classList.toggle("zapping", s === "loading" && player.live);
  stage.classList.toggle("failed", s === "error");
  if (s === "loading") overlay(player.live && cur && isLive(cur) ? zapCard(cur) : waiting(), "wait");
  else if (s === "buffering") spinTimer = setTimeout(overlay, 600, SPINNER, "wait");
  else if (s === "reconnecting") overlay(waiting(msg), "wait");
  else if (s === "error") overlay(errorCard(msg), "err");
  else overlay(null);
  if (s === "error") hideBanner();
  if (s === "playing" || s === "error") thaw();
  // A channel marked as dead that now plays has proved otherwise, so its mark is taken back.
  if (s === "playing" && cur && player.live && isDeadCh(cur)) markDead(cur.id, false);
}

// What the host is told

function thumbar(): void {
  const on = !!player.item;
  // Both the host and its method are optional, and a refusal is swallowed: playback must not
  // depend on it.
  globalThis.appx?.thumbar?.({ on, playing: on && !V.paused, live: player.live })?.catch(() => {});
}

/** A phone keeps the sound going while the page is in the background. */
function bgState(playing: boolean): void {
  const { item } = player;
  globalThis.appx?.bgState?.(
    JSON.stringify({ playing, radio: !!item?.radio, live: !!item?.live, name: item?.name ?? "" }),
  );
}

// The end

function onEnded(): void {
  const url = vodUrl();
  const d = player.duration();
  if (!url) return;
  // The length is given as position and as duration, so a film of 5400 seconds is kept as 5400 of
  // 5400. It is stored before anything below can move on to another item.
  if (st.cur && d) setPos(url, d, d, seriesOf(url));
  // The order decides: the sleep timer comes first, then whatever afterEnd does. If either returns
  // true, no next episode starts and the player stays as it is.
  if (sleepAtEnd() || later.afterEnd()) return;
  if (st.epCtx && opt("autoNext")) nextEpisode();
  else if (document.body.classList.contains("pl")) closePl();
}

/**
 * The keys are the data-do values of the buttons in errorCard; the two must change together.
 */
const ACTIONS: Record<string, () => void> = {
  retry: () => player.reconnect(),
  renew: () => void renewSource(),
  prev: () => st.prevCh && void play(st.prevCh),
  ext: () => extOpen(outsideUrl()),
};

export function init(): void {
  // Lets scripts focus the stage without making it a stop of the Tab key.
  stage.tabIndex = -1;
  insert(
    V,
    "afterend",
    html`<div id="fz" hidden></div>
      <div id="cover" hidden></div>
      <div id="subs" translate="no" hidden></div>
      <div id="idle"></div>
      <div id="ov" aria-live="polite" hidden></div>
      <div id="psd" aria-hidden="true">${ic("play", 34)}</div>
      <div id="num" role="status" hidden></div>
      <div id="ban" hidden></div>
      <pre id="hud" hidden></pre>`,
  );
  player
    .on("state", onState)
    .on("warn", warnBar)
    .on("ended", onEnded)
    .on("afx", (id) => {
      S.afx[id] = 1;
      save();
    });

  for (const change of ["play", "pause", "emptied"]) {
    V.addEventListener(change, thumbar);
    // Playing is judged by the event's name: pause and emptied both report false.
    V.addEventListener(change, () => bgState(change === "play"));
  }
  // One listener on the layer itself outlives each redraw of its content. A click outside a button
  // finds no action and does nothing.
  part("ov").addEventListener("click", (e) => {
    const button = (e.target as Element).closest<HTMLElement>("[data-do]");
    ACTIONS[button?.dataset["do"] ?? ""]?.();
  });
  part("idle").addEventListener("click", (e) => {
    // Looked up at the click, so a button whose channel has since left the catalogue does nothing.
    const c = st.byId.get((e.target as Element).closest<HTMLElement>("[data-id]")?.dataset["id"] ?? "");
    if (c) void play(c);
  });
}
