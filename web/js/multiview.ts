import { nowOf } from "../common/guide/programmes";
import { isRecording, recConns } from "../common/recorder/running";
import { catalogue } from "./catalogue";
import { isLive } from "./lib/itemrules";
import { asIs } from "./lib/translate";
import { pictures } from "./pictures";
import { connections, playing } from "./playing";
import { tabs } from "./tabs";
import "./multiview.css";
import { hear } from "./changes";
import { MOST, playable, standing, tooMany } from "./lib/mvitems";
import { isSep } from "./lib/names";
import { leave } from "./page/focus";
import { inTurn, Player, type PlayerSignals } from "./player";
import { opt, srcOf } from "./store";
import type { CatalogItem, Source } from "./types/catalog";
import type { EpisodeContext, Offered } from "./types/ctx";
import type { MvItem } from "./types/playback";
import { lockShown, toast } from "./ui";
import { $, draw, html, ic, initials, insert, type Markup, make, nameLine } from "./util";

/* Several channels at once, one of them with sound: in the page, or in the host's own player where there is one. */

type Shell = Pick<Offered, "mayWatch" | "pickChannel" | "play" | "setEpCtx" | "stopPlayer">;

let shell: Shell;

function alreadyThere(): void {
  toast("Cette chaîne est déjà dans la multi-vue", "warn");
}

/** Tells the user when these channels and his recordings take more connections than his subscription allows. */
function countConnections(channels: readonly CatalogItem[]): void {
  const most = connections.most();
  const own = new Set(channels.filter((c) => !playing.itemFor(c).relay));
  const used = own.size + recConns();
  if (most && used > most) toast(tooMany(most), "warn", { ms: 6000 });
}

// In the page

interface Cell {
  c: CatalogItem;
  el: HTMLElement;
  player: Player;
}

/** The oldest first. */
const cells: Cell[] = [];
/** The one with the sound. */
let heard: Cell | undefined;
/** The tab that lies behind. */
let tab = "";
/** What the player showed, and goes on with afterwards. */
let before: { c: CatalogItem; ep: EpisodeContext | null; pos: number | undefined } | undefined;

const box = (): HTMLElement => $("#mv")!;
const picture = (cell: Cell): HTMLElement => $(".mv-pic", cell.el)!;

/** Channels that the host's own player shows side by side. */
let beyond = 0;

export const count = (): number => cells.length + beyond;
export const isOpen = (): boolean => cells.length > 0;
/** Whoever leaves it finds a film again, which covers the page too. */
export const filmWaits = (): boolean => isOpen() && before?.pos !== undefined;
const readsFrom = (c: CatalogItem, source?: Source): boolean =>
  (!source || srcOf(c) === source) && !playing.itemFor(c).relay;
/** How many of the channels have a connection of this subscription, or of any. */
export const reads = (source?: Source): number =>
  [...cells.map(({ c }) => c), ...(beyond ? chosen : [])].filter((c) => readsFrom(c, source)).length;

/** Gives a cell the sound. */
function audio(cell: Cell): void {
  heard = cell;
  for (const other of cells) {
    const on = other === cell;
    other.player.v.volume = opt("vol");
    other.player.listen(on);
    other.el.classList.toggle("on", on);
    picture(other).ariaPressed = String(on);
  }
}

const button = (act: string, icon: string, label: string): Markup =>
  html`<button type="button" data-act="${act}" title="${label}" aria-label="${label}">${ic(icon, 19)}</button>`;

function element(c: CatalogItem): HTMLElement {
  const name = catalogue.name(c);
  return make(html`<article class="mv-cell wait">
    <video playsinline></video>
    <button type="button" class="mv-pic" title="Écouter « ${name} »" aria-label="${asIs(name)}"></button>
    <div class="mv-say"><i class="spin"></i><p role="status"></p><button type="button" data-act="solo">La regarder seule</button></div>
    <footer>
      <span class="lg ${!c.logo && "noimg"}">${pictures.logo(c.logo)}<span translate="no" class="ini">${initials(name)}</span></span>
      <div><b translate="no"><span class="nl">${nameLine(name)}</span></b><small translate="no">${nowOf(c)?.t}</small></div>
      <i class="mv-ear">${ic("vol", 19)}</i>
      ${button("solo", "full", "Plein cadre")}${button("drop", "x", "Retirer")}
    </footer>
  </article>`);
}

function say(el: HTMLElement, state: PlayerSignals["state"]): void {
  const { wait, failed, text } = standing(state);
  el.classList.toggle("wait", wait);
  el.classList.toggle("failed", failed);
  draw($(".mv-say > p", el)!, text);
}

function open(c: CatalogItem): Cell {
  const el = element(c);
  const player = new Player($<HTMLVideoElement>("video", el)!, { quiet: true });
  player.v.muted = true;
  player.on("state", (state) => say(el, state)).on("warn", (text) => toast(text, "warn"));
  // Every cell counts as a connection of this device. Those without a picture have none.
  player.elsewhere = ({ id }) => {
    const dark = cells.filter((cell) => cell.player.state !== "playing" && readsFrom(cell.c, srcOf(c)));
    return globalThis.__andElsewhere?.(id, -dark.length);
  };
  $("#mvAdd")!.before(el);
  return { c, el, player };
}

function remove(cell: Cell): void {
  cells.splice(cells.indexOf(cell), 1);
  cell.player.dispose();
  cell.el.remove();
}

/** Lays the cells out. One of them is always heard. */
function arrange(): void {
  const n = cells.length;
  document.body.classList.toggle("mvon", n > 0);
  box().hidden = !n;
  box().dataset["n"] = String(n);
  $("#mvAdd")!.hidden = n === MOST;
  globalThis.appx?.power?.(n > 0 && opt("keepAwake"))?.catch(() => {});
  if (n && (!heard || !cells.includes(heard))) audio(cells[0]!);
}

/** `back`: the user leaves, and finds the player as it was. */
export function close(back = false): void {
  if (beyond) globalThis.android?.stop();
  if (!isOpen()) return;
  const was = before;
  before = undefined;
  leave(box());
  for (const cell of [...cells]) remove(cell);
  heard = undefined;
  if (document.fullscreenElement === box()) void document.exitFullscreen().catch(() => {});
  arrange();
  if (!back || !was) return;
  shell.setEpCtx(was.ep);
  void shell.play(was.c, { pos: was.pos });
}

/** Leaves the others, and plays this one in the player. */
function solo({ c }: Cell): void {
  close();
  void shell.play(c);
}

function drop(cell: Cell): void {
  // Nobody wants back what he has taken out.
  if (before?.c.id === cell.c.id) before = undefined;
  if (cells.length === 1) return close(true);
  remove(cell);
  arrange();
  picture(heard!).focus({ preventScroll: true });
}

/** The channel that plays meanwhile, when the subscription lets it play on beside another one. */
function beside(c: CatalogItem): CatalogItem[] {
  const { cur, player } = playing;
  return cur && player.item?.live && cur.id !== c.id && connections.free() ? [cur] : [];
}

/** What plays now, and where it is. */
function present(): typeof before {
  const { cur, epCtx, player } = playing;
  return cur && player.item ? { c: cur, ep: epCtx, pos: player.live ? undefined : player.time() } : undefined;
}

function show(c: CatalogItem): void {
  if (cells.some((cell) => cell.c.id === c.id)) return alreadyThere();
  const opens = !isOpen();
  if (opens) before = present();
  const now = opens && before ? [before.c] : cells.map((cell) => cell.c);
  // One more than there is room for takes the place of the oldest.
  countConnections([...now, c].slice(-MOST));
  const first = beside(c);
  shell.stopPlayer();
  if (cells.length === MOST) remove(cells[0]!);
  tab = tabs.current;
  const added = [...first, c].map(open);
  cells.push(...added);
  void inTurn(added.map((cell) => [cell.player, playing.itemFor(cell.c)]));
  arrange();
  flash();
  if (opens) picture(cells[0]!).focus({ preventScroll: true });
}

// In the host's player

/** What was chosen for it, the oldest first. */
let chosen: CatalogItem[] = [];

function mvItem(c: CatalogItem): MvItem {
  const { url, alt } = playing.itemFor(c);
  return { id: c.id, name: catalogue.name(c), url, alt: alt ?? "", live: true, logo: c.logo };
}

async function showNative(c: CatalogItem): Promise<void> {
  if (chosen.some(({ id }) => id === c.id)) return alreadyThere();
  // Another one may have chosen them, who may watch more.
  const still = chosen
    .flatMap(({ id }) => catalogue.get(id) ?? [])
    .filter((one) => !catalogue.hiddenByLock(one));
  chosen = [...still, c].slice(-MOST);
  const n = chosen.length;
  if (n === 1) {
    const text = `« ${catalogue.name(c)} » ajoutée à la multi-vue : ajoutez une 2e chaîne pour l'ouvrir`;
    return toast(text, "ok", { ms: 6000 });
  }
  countConnections(chosen);
  const items = await playable(chosen.map(mvItem), globalThis.__stkResolve);
  const shown = await globalThis.appx!.mvOpen!(items).catch(() => 0);
  beyond = shown;
  if (!shown) {
    chosen = [];
    return toast("Lecture impossible", "err");
  }
  if (shown < n) toast(`Cet appareil affiche ${shown} chaînes à la fois au plus`);
}

/** Adds a channel, and shows them all. Whoever may not watch it alone may not watch it here. */
export async function addChannel(c: CatalogItem): Promise<void> {
  if (!isLive(c) || isSep(c) || lockShown()) return;
  if (!(await shell.mayWatch(c))) return;
  if (globalThis.appx?.mvOpen && opt("andEngine") !== "web") await showNative(c);
  else show(c);
}

// What the user does in it

let resting: ReturnType<typeof setTimeout> | undefined;
/** A finger came down where it saw no buttons. */
let early = false;

/** Shows names and buttons for a while. */
function flash(): void {
  clearTimeout(resting);
  box().classList.add("osd");
  resting = setTimeout(() => box().classList.remove("osd"), 3500);
}

async function choose(): Promise<void> {
  const there = new Set(cells.map((cell) => cell.c.id));
  const c = await shell.pickChannel("Ajouter une chaîne à la multi-vue", there);
  if (c) await addChannel(c);
}

const ACTS: Record<string, (cell?: Cell) => unknown> = {
  add: choose,
  close: () => close(true),
  full: () => (document.fullscreenElement ? document.exitFullscreen() : box().requestFullscreen()),
  solo: (cell) => cell && solo(cell),
  drop: (cell) => cell && drop(cell),
};

const cellAt = ({ target }: Event): Cell | undefined =>
  cells.find(({ el }) => el.contains(target as Element));

function onClick(e: MouseEvent): void {
  if (early && e.detail && (e.target as Element).closest("header, footer")) return;
  const cell = cellAt(e);
  const act = (e.target as Element).closest<HTMLElement>("[data-act]")?.dataset["act"];
  if (act) return void ACTS[act]?.(cell);
  if (!cell) return;
  if (cell.player.state === "error") return cell.player.reconnect();
  // The keys that lead to a picture give it the sound already: Enter then means more.
  if (e.detail) audio(cell);
  else solo(cell);
}

export function init(ctx: Shell): void {
  shell = ctx;
  insert(
    $("#view")!,
    "beforeend",
    html`<section id="mv" aria-label="Multi-vue" hidden>
      <header><b>Multi-vue</b>${button("full", "full", "Plein écran")}${button("close", "x", "Fermer la multi-vue (Échap)")}</header>
      <button type="button" id="mvAdd" data-act="add">${ic("plus", 22)}<span>Ajouter une chaîne</span></button>
    </section>`,
  );
  box().addEventListener("click", onClick);
  box().addEventListener("dblclick", (e) => {
    const cell = cellAt(e);
    if (cell && (e.target as Element).matches(".mv-pic")) solo(cell);
  });
  box().addEventListener("focusin", (e) => {
    flash();
    const cell = cellAt(e);
    if (cell && (e.target as Element).matches(".mv-pic")) audio(cell);
  });
  const isEarly = (e: PointerEvent) => e.pointerType === "touch" && !box().classList.contains("osd");
  box().addEventListener("pointerdown", (e) => (early = isEarly(e)), true);
  for (const near of ["pointermove", "pointerdown"]) box().addEventListener(near, flash, { passive: true });
  // Another title plays, or the user went elsewhere.
  hear(["playing", "view"], () => {
    // The host's player shows a title in their place, and tells nobody.
    if (globalThis.__andPlaying) beyond = 0;
    if (isOpen() && (playing.player.item || tabs.current !== tab)) close();
  });
  hear("minute", () => {
    for (const { c, el } of cells) $("footer small", el)!.textContent = nowOf(c)?.t ?? "";
  });
  // The recording that a cell was watched from has ended, and its address with it.
  hear("recording", () => {
    for (const { c, player } of cells)
      if (player.item?.relay && !isRecording(c.id)) player.load(playing.itemFor(c));
  });
  globalThis.appx?.onMvClosed?.(({ full, id }) => {
    beyond = 0;
    const alone = full && chosen.find((c) => c.id === id);
    if (alone) void shell.play(alone);
    else if (!full) chosen = [];
  });
}
