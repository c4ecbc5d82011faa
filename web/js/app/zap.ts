import { isSep } from "../lib/names";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { toast } from "../ui";
import { $ } from "../util";
import { ctx, provide } from "./ctx";
import { isLive, st } from "./state";

/* From channel to channel: up and down the list, by number, and by the commands of phones and of the host. */

declare module "./ctx" {
  interface Core {
    /** The channels that the user zaps through. */
    zapList(): CatalogItem[];
    /** Forgets the channel that a zap was about to open. */
    dropZap(): void;
    /** A digit of a channel number. */
    numKey(digit: string | number): void;
    /** Plays the number typed so far. */
    numGo(): void;
    /** Opens the title with this id: a channel plays, anything else shows its sheet. */
    openId(id: string): void;
  }
}

interface Around {
  pool: readonly CatalogItem[];
  fits(c: CatalogItem): boolean;
}

/** Where zapping goes on: the list on the screen when it holds the channel, else the whole catalogue. */
function around(cur: CatalogItem | null): Around {
  const playable = (c: CatalogItem) => isLive(c) && !isSep(c) && (c === cur || !ctx.isDeadCh(c));
  if (cur && st.curList.includes(cur)) return { pool: st.curList, fits: playable };
  const { live, radio } = ctx.ensureIdx();
  const isRadio = !!cur && ctx.isRadio(cur);
  const first = opt("merge") === "hide";
  return {
    pool: isRadio ? radio : live,
    fits: (c) =>
      playable(c) &&
      ctx.isRadio(c) === isRadio &&
      ctx.visible(c) &&
      (!first || (ctx.versions(c)[0] ?? c) === c),
  };
}

function zapList(): CatalogItem[] {
  const { pool, fits } = around(st.cur);
  return pool.filter(fits);
}

/** Walks from `from` to the next channel that can be played. A hand-picked version counts as the first of its kind. */
function next(from: CatalogItem, step: 1 | -1): CatalogItem | undefined {
  const { pool, fits } = around(st.cur);
  const n = pool.length;
  let at = fits(from) ? pool.indexOf(from) : -1;
  if (at < 0) {
    const kin = new Set(ctx.versions(from));
    at = pool.findIndex((c) => kin.has(c) && fits(c));
  }
  if (at < 0) at = step > 0 ? -1 : n;
  for (let i = 1; i <= n; i++) {
    const c = pool[(((at + i * step) % n) + n) % n]!;
    if (fits(c)) return c;
  }
}

/** The channel that the banner shows while keys keep coming. */
let zapTo: CatalogItem | null = null;
let zapTimer: ReturnType<typeof setTimeout> | undefined;

function dropZap(): void {
  clearTimeout(zapTimer);
  zapTo = null;
}

/**
 * Moves on by one channel. Only the last one of a row of presses is opened: providers refuse those who knock
 * too fast.
 */
function zap(step: 1 | -1): void {
  const from = zapTo ?? st.cur;
  if (!from || !isLive(from)) return;
  const to = next(from, step);
  if (!to || (to === st.cur && !zapTo)) return;
  zapTo = to;
  ctx.revealItem(to);
  ctx.showBanner(to);
  clearTimeout(zapTimer);
  zapTimer = setTimeout(
    () => {
      zapTo = null;
      if (to !== st.cur) void ctx.play(to);
    },
    ctx.maxConn() > 1 ? 220 : 380,
  );
}

// Numbers

let digits = "";
let numTimer: ReturnType<typeof setTimeout> | undefined;

function showNumber(): void {
  const el = $("#num")!;
  el.textContent = digits;
  el.hidden = !digits;
}

function numKey(digit: string | number): void {
  if (digits.length < 4) digits += digit;
  showNumber();
  clearTimeout(numTimer);
  numTimer = setTimeout(numGo, 1800);
}

function numGo(): void {
  clearTimeout(numTimer);
  const n = Number(digits);
  if (!digits) return;
  digits = "";
  showNumber();
  const c = ctx.ensureIdx().byNum.get(n);
  if (c && ctx.visible(c)) void ctx.play(c);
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
  target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
}

function openId(id: string): void {
  const c = st.byId.get(id);
  if (c) ctx.openItem(c);
}

function volume(by: number): void {
  const { V } = ctx;
  V.volume = Math.max(0, Math.min(1, V.volume + by));
  if (by > 0) V.muted = false;
}

const jump = (by: number) => ctx.player.seek(ctx.player.time() + by * opt("skip"));

const COMMANDS: Record<string, () => void> = {
  pp: () => ctx.togglePlay(),
  "zap+": () => zap(1),
  "zap-": () => zap(-1),
  mute: () => $("#cm")?.click(),
  "vol+": () => volume(0.1),
  "vol-": () => volume(-0.1),
  fs: () => ctx.toggleFs(),
  stop: () => ctx.stopAll(),
  "seek+": () => jump(1),
  "seek-": () => jump(-1),
  prev: () => st.prevCh && void ctx.play(st.prevCh),
};

function runCmd(command: string): void {
  const [what, ...rest] = command.split(":");
  const about = rest.join(":");
  if (Object.hasOwn(COMMANDS, command)) COMMANDS[command]!();
  else if (what === "key" && Object.hasOwn(KEYS, about)) press(KEYS[about]!);
  else if (what === "play") openId(about);
  else if (what === "sleep") ctx.setSleep(Number(about) || 0);
}

provide({
  zap,
  zapList,
  dropZap,
  numKey,
  numGo,
  typingNumber: () => !!digits,
  runCmd,
  openId,
});
