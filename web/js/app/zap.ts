import { isSep } from "../lib/names";
import { near } from "../lib/order";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { toast } from "../ui";
import { $ } from "../util";
import { ensureIdx, isRadio, lesser, listed, versions, visible } from "./catalog";
import { maxConn } from "./connections";
import { isDeadCh } from "./deadchannels";
import { openId } from "./open";
import { showBanner } from "./osd";
import { isComing, play, playSoon, stopAll } from "./play";
import { revealItem } from "./rows";
import { setSleep } from "./sleep";
import { isLive, st } from "./state";
import { player, toggleFs, togglePlay, turnVolume } from "./video";

/* From channel to channel: up and down the list, by number, and by the commands of phones and of the host. */

interface Around {
  pool: readonly CatalogItem[];
  fits(c: CatalogItem): boolean;
}

/** Where zapping goes on: the list on the screen when it holds the channel, else the whole catalogue. */
function around(cur: CatalogItem | null): Around {
  const playable = (c: CatalogItem) => isLive(c) && !isSep(c) && (c === cur || !isDeadCh(c));
  if (cur && st.curList.includes(cur)) return { pool: st.curList, fits: playable };
  const { live, radio } = ensureIdx();
  const onRadio = !!cur && isRadio(cur);
  const isListed = listed();
  // While the user edits, every version is listed.
  const givesWay = st.edit && opt("merge") === "hide" ? lesser() : () => false;
  return {
    pool: onRadio ? radio : live,
    // What plays has its place, although its category may be hidden.
    fits: (c) =>
      playable(c) && isRadio(c) === onRadio && (isListed(c) || (c === cur && visible(c))) && !givesWay(c),
  };
}

/** The place of a channel among those. A hand-picked version counts as the first of its kind. */
function placeOf(c: CatalogItem, { pool, fits }: Around): number {
  const at = fits(c) ? pool.indexOf(c) : -1;
  if (at >= 0) return at;
  const kin = new Set(versions(c));
  return pool.findIndex((v) => kin.has(v) && fits(v));
}

/** The channels that the user zaps through: at most so many, around the one that plays. */
export function zapList(most: number): CatalogItem[] {
  const { pool, fits } = around(st.cur);
  const list = pool.filter(fits);
  return near(list, st.cur ? placeOf(st.cur, { pool: list, fits }) : 0, most);
}

/** Walks from `from` to the next channel that can be played. */
function next(from: CatalogItem, step: 1 | -1): CatalogItem | undefined {
  const zapped = around(st.cur);
  const { pool, fits } = zapped;
  const n = pool.length;
  let at = placeOf(from, zapped);
  if (at < 0) at = step > 0 ? -1 : n;
  for (let i = 1; i <= n; i++) {
    const c = pool[(((at + i * step) % n) + n) % n]!;
    if (fits(c)) return c;
  }
}

/**
 * Moves on by one channel. Only the last one of a row of presses is opened: providers refuse those who knock
 * too fast.
 */
export function zap(step: 1 | -1): void {
  const from = isComing() ?? st.cur;
  if (!from || !isLive(from)) return;
  const to = next(from, step);
  if (!to || (to === st.cur && !isComing())) return;
  revealItem(to);
  showBanner(to);
  playSoon(to, maxConn() > 1 ? 220 : 380);
}

// Numbers

let digits = "";
/** Digits of a channel number are being typed. */
export const typingNumber = (): boolean => !!digits;
let numTimer: ReturnType<typeof setTimeout> | undefined;

function showNumber(): void {
  const el = $("#num")!;
  el.textContent = digits;
  el.hidden = !digits;
}

/** A digit of a channel number. */
export function numKey(digit: string | number): void {
  if (digits.length < 4) digits += digit;
  showNumber();
  clearTimeout(numTimer);
  numTimer = setTimeout(numGo, 1800);
}

/** Forgets the number typed so far. */
export function dropNumber(): void {
  clearTimeout(numTimer);
  digits = "";
  showNumber();
}

/** Plays the number typed so far. */
export function numGo(): void {
  const n = Number(digits);
  if (!digits) return;
  dropNumber();
  const numbered = ensureIdx().byNum.get(n);
  const c = numbered && [numbered, ...versions(numbered)].find((v) => visible(v));
  if (c) void play(c);
  else toast(`Aucune chaîne n° ${n}`, "warn");
}

// Commands

const KEYS: Record<string, string> = {
  up: "ArrowUp",
  down: "ArrowDown",
  left: "ArrowLeft",
  right: "ArrowRight",
  ok: "Enter",
  back: "Escape",
  menu: "ContextMenu",
  info: "i",
};

function press(key: string): void {
  const target = document.activeElement ?? document.body;
  const init = { bubbles: true, cancelable: true };
  target.dispatchEvent(new KeyboardEvent("keydown", { ...init, key }));
  // Browsers ask for a menu only when it was a hand that pressed.
  if (key === "ContextMenu") target.dispatchEvent(new MouseEvent("contextmenu", init));
}

const jump = (by: number) => player.step(by * opt("skip"));

const COMMANDS: Record<string, () => void> = {
  pp: togglePlay,
  "zap+": () => zap(1),
  "zap-": () => zap(-1),
  mute: () => $("#cm")?.click(),
  "vol+": () => turnVolume(0.1),
  "vol-": () => turnVolume(-0.1),
  fs: toggleFs,
  stop: stopAll,
  "seek+": () => jump(1),
  "seek-": () => jump(-1),
  prev: () => st.prevCh && void play(st.prevCh),
};

/** Carries out what a phone or the host asks for. */
export function runCmd(command: string): void {
  const [what, ...rest] = command.split(":");
  const about = rest.join(":");
  if (Object.hasOwn(COMMANDS, command)) COMMANDS[command]!();
  else if (what === "key" && Object.hasOwn(KEYS, about)) press(KEYS[about]!);
  else if (what === "play") openId(about);
  else if (what === "sleep") setSleep(Number(about) || 0);
}
