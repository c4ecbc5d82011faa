import { hear } from "../changes";
import { openGuide } from "../epgui";
import { type KeyAction, keyAction } from "../lib/keymap";
import { filmWaits } from "../multiview";
import { nextPart, ownFocus } from "../page/focus";
import { type Layer, ownBack, takeTop } from "../page/over";
import { ownStops } from "../page/stops";
import { log } from "../player";
import { opt } from "../store";
import * as Subs from "../subs";
import { closePop, closeTopDlg, lockShown, popOpen } from "../ui";
import { $, $$ } from "../util";
import { catSheet } from "./categorysheet";
import { hud } from "./controls";
import { later } from "./ctx";
import { afterFav, inList, setInList } from "./favs";
import { adj } from "./menus/player";
import { setTab, toggleEdit } from "./nav";
import { flashOsd, showBanner } from "./osd";
import { screenshot, setMini } from "./outside";
import { closePl, nextEpisode, play, sheetWaits } from "./play";
import { entryRow } from "./rows";
import { isLive, name, st, subject } from "./state";
import { gridMode, hasPlayer, listing, tabOn, tabsOffered } from "./tabs";
import {
  cycleAspect,
  player,
  reconnect,
  resync,
  setSpeed,
  stage,
  toggleFs,
  togglePip,
  togglePlay,
  V,
  volStep,
} from "./video";
import { dropNumber, numGo, numKey, typingNumber, zap } from "./zap";

/** Gamepads and phones repeat a press faster than a channel opens. */
const SYNTHETIC_ZAP = 700;
let zapSyn = 0;

/** `pl`: the player, `det`: a title's sheet, `mvon`: the multiview, `gsheet`: the sheet of categories. */
const { classList: page } = document.body;
const isTyping = (el: EventTarget | null): boolean =>
  el instanceof Element && el.matches("input:not([type=range], [type=checkbox]), textarea, select");

// The player's keys

const skip = (): number => opt("skip");

const seek = (by: number) => () => {
  player.step(by * skip());
  flashOsd();
};
const seekLive = (by: number) => () => {
  player.seekLive(V.currentTime + by * skip());
  flashOsd();
};
const faster = (by: number) => () => setSpeed(Math.max(0.5, Math.min(2, (V.playbackRate || 1) + by)));
const banner = (): void => {
  if (st.cur) showBanner(st.cur);
};

const ACTIONS: Record<KeyAction, () => void> = {
  "vol+": () => volStep(0.05),
  "vol-": () => volStep(-0.05),
  "zap-": () => zap(-1),
  "zap+": () => zap(1),
  play: togglePlay,
  fs: toggleFs,
  mute: () => $("#cm")?.click(),
  pip: togglePip,
  hud() {
    $("#hud")?.classList.toggle("on");
    hud();
    banner();
  },
  reconnect,
  subs: () => void Subs.menu($("#ccs") ?? undefined),
  shot: screenshot,
  aspect: cycleAspect,
  prev: () => st.prevCh && void play(st.prevCh),
  osd() {
    flashOsd();
    banner();
  },
  next: nextEpisode,
  fav() {
    // Of an episode its series, of a past programme its channel.
    const c = st.cur && subject(st.cur);
    if (!c || !st.byId.has(c.id)) return;
    const on = !inList(c.id, "");
    setInList(c.id, "", on);
    afterFav(c.id, on ? `★ « ${name(c)} » ajouté aux favoris` : "Retiré des favoris");
  },
  "seek-": seek(-1),
  "seek+": seek(1),
  "seek-3": seek(-3),
  "seek+3": seek(3),
  "lseek-": seekLive(-1),
  "lseek+": seekLive(1),
  resync,
  "adj-": () => adj(-100),
  "adj+": () => adj(100),
  "speed+": faster(0.25),
  "speed-": faster(-0.25),
};

/** These may do something else too, in the element with the focus. */
const SHARED = new Set<KeyAction>(["fs", "mute", "pip", "hud", "subs", "shot", "aspect", "osd"]);

/** False when a channel change that no hand asked for comes too soon after the last. */
function mayZap(action: KeyAction, trusted: boolean): boolean {
  if (!trusted) {
    if (Date.now() - zapSyn < SYNTHETIC_ZAP) return false;
    zapSyn = Date.now();
  }
  log(`Zapping ${action === "zap+" ? "↓" : "↑"} (${trusted ? "clavier" : "manette / télécommande"})`);
  return true;
}

/** What a key does for the player; nothing when it has no use here. */
function playerAction(e: KeyboardEvent): KeyAction | "" | (() => void) {
  const { item } = player;
  const playing = !!item;
  const inPlayer = playing && (page.contains("pl") || hasPlayer(st.tab));
  if (/^\d$/.test(e.key) && (st.tab === "live" || inPlayer) && (!item || item.live))
    return () => numKey(e.key);
  if (e.key === "Enter" && typingNumber()) return numGo;
  return keyAction(e.key, {
    live: !!item?.live,
    playing,
    inPlayer,
    anywhere: !!document.fullscreenElement || !gridMode(),
    liveSeek: opt("liveSeek"),
    shift: e.shiftKey,
    prev: st.prevCh,
    ep: st.epCtx,
  });
}

/** False when the player has no use for the key. */
function onPlayerKey(e: KeyboardEvent): boolean {
  const action = playerAction(e);
  if (!action) return false;
  if (typeof action === "function") {
    e.preventDefault();
    action();
    return true;
  }
  if (!SHARED.has(action)) e.preventDefault();
  if ((action !== "zap+" && action !== "zap-") || mayZap(action, e.isTrusted)) ACTIONS[action]();
  return true;
}

// The whole page

/** Full screen was left, which the window does a moment later. */
let shrinking = false;
const isFull = (): boolean => !!document.fullscreenElement && !shrinking;

function leaveFull(): void {
  shrinking = true;
  void document
    .exitFullscreen()
    .catch(() => {})
    .then(() => (shrinking = false));
}

/** What can lie over the page, in the order in which it is taken off. */
const PILE: readonly Layer[] = [
  { steps: popOpen, takeOff: closePop },
  { steps: isFull, takeOff: leaveFull },
  { steps: () => $$("dialog[open]").length, takeOff: closeTopDlg },
  { steps: () => page.contains("gsheet"), takeOff: () => catSheet(false) },
  { steps: () => !!$("#det.cine"), takeOff: () => later.haltTrailer() },
  { steps: () => page.contains("mini"), takeOff: () => setMini(false) },
  {
    steps: () => page.contains("mvon") && 1 + Number(filmWaits()),
    takeOff: () => later.closeMulti(true),
  },
  { steps: () => page.contains("pl") && 1 + Number(sheetWaits()), takeOff: closePl },
  { steps: () => page.contains("det"), takeOff: () => page.remove("det") },
  { steps: () => st.edit, takeOff: toggleEdit },
];

const isSearch = (el: EventTarget | null): el is HTMLInputElement =>
  el instanceof HTMLInputElement && el.type === "search";

function onEscape(e: KeyboardEvent): void {
  const { target, isTrusted } = e;
  const dialog = $("dialog[open]");
  if (popOpen() || (dialog && !isTrusted)) takeTop();
  else if (dialog && isSearch(target)) {
    // Browsers empty the field, and tell so as long as it has the focus.
    if (target.value) return;
    // Safari's takes the key also when it is empty, and the dialog would stay.
    e.preventDefault();
    takeTop();
  } else if (isTyping(target)) (target as HTMLElement).blur();
  // Browsers close a dialog by themselves, but only when it was a hand that pressed.
  else if (!dialog) takeTop();
}

const focusSearch = (): void => {
  const field = $<HTMLInputElement>("#q")!;
  field.focus();
  field.select();
};

/** With Ctrl: these work while typing too. False leaves the key to the browser. */
function onCommand(key: string): boolean {
  if (/^[1-6]$/.test(key)) {
    // Behind a dialog nobody would see what ends there.
    const tab = !$("dialog[open]") && tabsOffered()[Number(key) - 1];
    if (tab) setTab(tab.id);
  } else if (key === "f") focusSearch();
  else if (key === ",") later.openSettings();
  else if (key === "k") later.openPalette("");
  else return false;
  return true;
}

const GLOBAL: Record<string, () => void> = {
  "/": focusSearch,
  G: () => later.openGrid(),
  g: () => (st.cur && isLive(st.cur) ? openGuide(st.cur) : $("#bEpg")?.click()),
};

function onKeyDown(e: KeyboardEvent): void {
  if (lockShown()) return;
  const held = e.ctrlKey || e.altKey || e.metaKey;
  // On a French keyboard the figures need Shift: there, the key itself counts.
  const digit = /^Digit(\d)$/.exec(e.code)?.[1];
  if (e.ctrlKey && !e.altKey && !e.metaKey && onCommand(digit ?? e.key.toLowerCase())) e.preventDefault();
  else if (e.key === "Escape") {
    // A search field would empty itself.
    if (isTyping(e.target) && !$("dialog[open]")) e.preventDefault();
    onEscape(e);
  } else if (e.key === "F6" && !$("dialog[open]") && !page.contains("det")) {
    e.preventDefault();
    nextPart(e.shiftKey ? -1 : 1);
  } else if (!held && !isTyping(e.target) && !$("dialog[open]")) onPageKey(e);
}

/** Down leads into the page: from the tabs, and from nowhere. */
function enterPage({ key, target }: KeyboardEvent): boolean {
  if (key !== "ArrowDown" || !(target as Element).matches("body, #tabs button")) return false;
  const seen = (el: HTMLElement) => el.getClientRects().length && el.getBoundingClientRect().top >= 0;
  const to = listing() ? entryRow() : $$(".screen :is(.btn.pri, .hc)").find(seen);
  to?.focus();
  return !!to;
}

function onPageKey(e: KeyboardEvent): void {
  // A sheet covers what they are for.
  if (page.contains("det")) return;
  // Only the keyboard leads to a button: there the space bar presses it.
  if (e.key === " " && e.isTrusted && (e.target as Element).matches("button, input")) return;
  const act = GLOBAL[e.key === "G" && !e.shiftKey ? "g" : e.key];
  if (act) {
    if (e.key === "/") e.preventDefault();
    act();
  } else if (!onPlayerKey(e) && enterPage(e)) e.preventDefault();
}

/** What the Back key of a device does when nothing on the page has answered it. False leaves it to the device. */
function onBack(): boolean {
  const field = $<HTMLInputElement>("#q")!;
  if (takeTop()) return true;
  if (st.q) {
    field.value = "";
    field.dispatchEvent(new Event("input", { bubbles: true }));
  } else if (tabOn("home") && st.tab !== "home") setTab("home");
  else return false;
  return true;
}

/** Who has the focus when nobody else can: the player of what plays in front, else the list or the tab. */
const home = (): HTMLElement | null =>
  page.contains("pl") || isFull() || (player.live && hasPlayer(st.tab))
    ? stage
    : ((listing() && entryRow()) ?? $("#tabs .on"));

export function init(): void {
  ownFocus(home);
  ownBack(PILE);
  ownStops();
  addEventListener("keydown", onKeyDown);
  // The viewer has chosen something else since.
  hear("playing", dropNumber);
  if (globalThis.android) globalThis.__andBackApp = onBack;
}
