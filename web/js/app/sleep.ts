import { opt } from "../store";
import type { MenuItem } from "../types/ctx";
import { pop, toast } from "../ui";
import { $ } from "../util";
import { ctx, provide } from "./ctx";

/* The sleep timer: it lowers the sound before it stops. */

declare module "./ctx" {
  interface Core {
    /** The title has ended. True when the timer was set for that: playback is over. */
    sleepAtEnd(): boolean;
    /** The sound is being lowered: its level isn't the user's. */
    fading(): boolean;
  }
}

const FADE = 30_000;

/** When it stops, ms; 0 for never. */
let at = 0;
let atEnd = false;
/** The user's volume, while the fade changes it. */
let before: number | undefined;

function restore(): void {
  if (before === undefined) return;
  ctx.V.volume = before;
  before = undefined;
}

function updSleep(): void {
  const badge = $("#slp");
  if (!badge) return;
  badge.hidden = !at && !atEnd;
  $("span", badge)!.textContent = at ? `${Math.ceil((at - Date.now()) / 60_000)} min` : "fin";
}

function setSleep(min: number): void {
  restore();
  atEnd = false;
  at = min > 0 ? Date.now() + min * 60_000 : 0;
  updSleep();
  if (at) toast(`Arrêt dans ${min} min`, "ok");
  else toast("Minuteur annulé");
}

function fire(): void {
  at = 0;
  atEnd = false;
  updSleep();
  const quit = opt("sleepAction") === "quit" && globalThis.appx?.quit;
  if (quit) {
    restore();
    void quit();
    return;
  }
  // First silence, then the user's volume for the next time.
  if (ctx.player.item) ctx.stopAll();
  restore();
  toast("Minuteur de veille : lecture arrêtée");
}

function tick(): void {
  if (!at) return;
  const left = at - Date.now();
  if (left <= 0) return fire();
  if (left <= FADE) {
    before ??= ctx.V.volume;
    ctx.V.volume = before * (left / FADE);
  }
  if (Math.round(left / 1000) % 30 === 0) updSleep();
}

const TIMES: [number, string][] = [
  [15, "15 minutes"],
  [30, "30 minutes"],
  [45, "45 minutes"],
  [60, "1 h"],
  [90, "1 h 30"],
  [120, "2 h"],
];

function sleepMenu(anchor?: Element): void {
  const { item } = ctx.player;
  const items: MenuItem[] = [
    { hdr: "Minuteur de veille" },
    ...TIMES.map(([min, label]) => ({ label, fn: () => setSleep(min) })),
  ];
  if (item && !item.live)
    items.push({
      label: "À la fin du film / de l'épisode",
      on: atEnd,
      fn() {
        restore();
        at = 0;
        atEnd = true;
        updSleep();
        toast("Arrêt à la fin de la lecture", "ok");
      },
    });
  if (at || atEnd)
    items.push({ sep: true }, { label: "Annuler le minuteur", icon: "x", fn: () => setSleep(0) });
  pop(items, anchor && { anchor });
}

export function installSleep(): void {
  setInterval(tick, 1000);
}

provide({
  setSleep,
  sleepMenu,
  fading: () => before !== undefined,
  sleepAtEnd() {
    const now = atEnd;
    if (now) fire();
    return now;
  },
});
