import { hear } from "../changes";
import { cancelCountdown } from "../countdown";
import { isAwaited } from "../lib/recrules";
import { sleepAt } from "../lib/sleeptimer";
import { opt, S } from "../store";
import type { ItemId } from "../types/catalog";
import { toast } from "../ui";
import { $ } from "../util";
import { type MenuRow, openMenu } from "./menu";
import { stopAll } from "./play";
import { st } from "./state";
import { player, V } from "./video";

/* The sleep timer: it lowers the sound before it stops. */

const FADE = 30_000;

/** When it stops, ms; 0 for never. */
let at = 0;
/** The title at whose end it stops, and the episode's place. */
let last: { id?: ItemId | undefined; i: number } | undefined;
let callOff = (): void => {};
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
  badge.hidden = !at && !last;
  $("span", badge)!.textContent = at ? `${Math.ceil((at - Date.now()) / 60_000)} min` : "fin";
}

const playing = (): NonNullable<typeof last> => ({
  id: (st.epCtx?.series ?? st.cur)?.id,
  i: st.epCtx?.i ?? 0,
});

/** Whoever leaves the title for anything but its next episode no longer waits for its end. */
function followTitle(): void {
  const now = playing();
  const stays = now.id === last?.id && (now.i === last?.i || now.i === last!.i + 1);
  if (stays) last = now;
  else set(0);
}

/** Stops after so many minutes, or at the title's end; 0 for neither. */
function set(min: number, end = false): void {
  restore();
  callOff();
  last = end ? playing() : undefined;
  at = min > 0 ? Date.now() + min * 60_000 : 0;
  if (at) callOff = sleepAt(at, (counts) => (counts ? fire() : set(0)), tick);
  else if (end) callOff = hear("playing", followTitle);
  updSleep();
}

export function setSleep(min: number): void {
  set(min);
  if (at) toast(`Arrêt dans ${min} min`, "ok");
  else toast("Minuteur annulé");
}

function fire(): void {
  callOff();
  at = 0;
  last = undefined;
  updSleep();
  const quit = opt("sleepAction") === "quit" && globalThis.appx?.quit;
  // The page starts what is planned.
  const stays = quit && isAwaited(S.sch);
  // First silence, then the user's volume for the next time.
  stopAll();
  restore();
  if (quit && !stays) return void quit();
  if (!stays) return toast("Minuteur de veille : lecture arrêtée");
  toast("Lecture arrêtée. Vyn TV reste ouvert : un enregistrement est programmé.", "info", { ms: 20_000 });
}

function tick(left: number): void {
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
    on: () => !!last,
    run() {
      set(0, true);
      // What was to follow doesn't.
      cancelCountdown();
      toast("Arrêt à la fin de la lecture", "ok");
    },
  },
  { when: () => at || last, sep: true },
  { when: () => at || last, label: "Annuler le minuteur", icon: "x", run: () => setSleep(0) },
];

export const sleepMenu = (anchor?: Element): void => openMenu(ROWS, undefined, anchor && { anchor });

/** The sound is being lowered: its level isn't the user's. */
export const fading = (): boolean => before !== undefined;

export const sleepsAtEnd = (): boolean => !!last;

/** The title has ended. True when the timer was set for that: playback is over. */
export function sleepAtEnd(): boolean {
  const now = !!last;
  if (now) fire();
  return now;
}
