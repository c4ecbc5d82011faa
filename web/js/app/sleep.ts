import { cancelCountdown } from "../countdown";
import { opt } from "../store";
import { toast } from "../ui";
import { $ } from "../util";
import { type MenuRow, openMenu } from "./menu";
import { stopAll } from "./play";
import { player, V } from "./video";

/* The sleep timer: it lowers the sound before it stops. */

const FADE = 30_000;

/** When it stops, ms; 0 for never. */
let at = 0;
let atEnd = false;
let ticking: ReturnType<typeof setInterval> | undefined;
/** The user's volume, while the fade changes it. */
let before: number | undefined;

function restore(): void {
  if (before === undefined) return;
  V.volume = before;
  before = undefined;
}

function updSleep(): void {
  const badge = $("#slp");
  if (!badge) return;
  badge.hidden = !at && !atEnd;
  $("span", badge)!.textContent = at ? `${Math.ceil((at - Date.now()) / 60_000)} min` : "fin";
}

/** Stops after so many minutes, or at the title's end; 0 for neither. */
function set(min: number, end = false): void {
  restore();
  atEnd = end;
  at = min > 0 ? Date.now() + min * 60_000 : 0;
  clearInterval(ticking);
  if (at) ticking = setInterval(tick, 1000);
  updSleep();
}

export function setSleep(min: number): void {
  set(min);
  if (at) toast(`Arrêt dans ${min} min`, "ok");
  else toast("Minuteur annulé");
}

function fire(): void {
  clearInterval(ticking);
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
  stopAll();
  restore();
  toast("Minuteur de veille : lecture arrêtée");
}

function tick(): void {
  const left = at - Date.now();
  if (left <= 0) return fire();
  if (left <= FADE) {
    before ??= V.volume;
    V.volume = before * (left / FADE);
  }
  if (Math.round(left / 1000) % 30 === 0) updSleep();
}

const after = (min: number, label: string): MenuRow => ({ label, run: () => setSleep(min) });

const ROWS: readonly MenuRow[] = [
  { hdr: "Minuteur de veille" },
  after(15, "15 minutes"),
  after(30, "30 minutes"),
  after(45, "45 minutes"),
  after(60, "1 h"),
  after(90, "1 h 30"),
  after(120, "2 h"),
  {
    when: () => player.item && !player.live,
    label: "À la fin du film / de l'épisode",
    on: () => atEnd,
    run() {
      set(0, true);
      // What was to follow doesn't.
      cancelCountdown();
      toast("Arrêt à la fin de la lecture", "ok");
    },
  },
  { when: () => at || atEnd, sep: true },
  { when: () => at || atEnd, label: "Annuler le minuteur", icon: "x", run: () => setSleep(0) },
];

export const sleepMenu = (anchor?: Element): void => openMenu(ROWS, undefined, anchor && { anchor });

/** The sound is being lowered: its level isn't the user's. */
export const fading = (): boolean => before !== undefined;

export const sleepsAtEnd = (): boolean => atEnd;

/** The title has ended. True when the timer was set for that: playback is over. */
export function sleepAtEnd(): boolean {
  const now = atEnd;
  if (now) fire();
  return now;
}
