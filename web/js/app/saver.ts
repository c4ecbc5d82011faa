import { coverPage } from "../../common/looks/saverface";
import { opt } from "../store";
import { $ } from "../util";
import { later } from "./ctx";
import { isPlaying, V } from "./video";

/* The screensaver. */

/** Time without a gesture until it shows, 0 for never. An Android device puts its screen to sleep by itself. */
function saverDelay(): number {
  if (globalThis.android) return 0;
  // Whoever has chosen a time in an older version keeps it.
  const minutes = opt("saverMin");
  return (minutes > 0 ? minutes : opt("saver") === "off" ? 0 : 5) * 60_000;
}

const busy = (): boolean =>
  document.hidden ||
  isPlaying() ||
  document.body.classList.contains("mvon") ||
  !!$("dialog[open], #alock, #curfew, #stime");

/** Takes it away, while it is shown. */
let uncover: (() => void) | undefined;
let idle: ReturnType<typeof setTimeout> | undefined;

function wait(): void {
  clearTimeout(idle);
  const ms = saverDelay();
  if (ms) idle = setTimeout(showSaver, ms);
}

function showSaver(): void {
  if (uncover || busy() || !saverDelay()) return;
  uncover = coverPage(later.weatherNow);
}

function wake(): void {
  uncover?.();
  uncover = undefined;
  wait();
}

export function init(): void {
  for (const gesture of ["pointermove", "pointerdown", "keydown", "wheel", "touchstart"])
    addEventListener(gesture, wake, { capture: true, passive: true });
  // What a phone starts is to be seen.
  V.addEventListener("play", wake);
  setInterval(() => busy() && wake(), 30_000);
  wait();
}
