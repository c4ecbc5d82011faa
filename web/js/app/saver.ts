import { saverHtml, saverPaint } from "../lib/saverview";
import { opt } from "../store";
import type { Weather } from "../types/ctx";
import { $ } from "../util";
import { later } from "./ctx";
import { isPlaying } from "./video";

/* The screensaver. */

/** Time without a gesture until it shows, 0 for never. An Android device puts its screen to sleep by itself. */
function saverDelay(): number {
  if (globalThis.android) return 0;
  const minutes = opt("saverMin");
  return (minutes > 0 ? minutes : opt("saver") === "off" ? 0 : 5) * 60_000;
}

const busy = (): boolean =>
  document.hidden ||
  isPlaying() ||
  document.body.classList.contains("mvon") ||
  !!$("dialog[open], #alock, #curfew, #stime");

let saver: HTMLElement | undefined;
let idle: ReturnType<typeof setTimeout> | undefined;
let painting: ReturnType<typeof setInterval> | undefined;

function wait(): void {
  clearTimeout(idle);
  const ms = saverDelay();
  if (ms) idle = setTimeout(showSaver, ms);
}

function showSaver(): void {
  if (saver || busy() || !saverDelay()) return;
  const face = Object.assign(document.createElement("div"), { id: "saver", ariaHidden: "true" });
  face.append(saverHtml());
  saver = face;
  document.body.append(face);
  let weather: Weather | null = null;
  let turn = 0;
  const paint = () => saverPaint(face, weather, turn++ % 3 === 0);
  paint();
  painting = setInterval(paint, 20_000);
  later
    .weatherNow?.()
    .then((w) => {
      weather = w;
      if (saver === face) saverPaint(face, w, false);
    })
    .catch(() => {});
}

function wake(): void {
  clearInterval(painting);
  saver?.remove();
  saver = undefined;
  wait();
}

export function init(): void {
  for (const gesture of ["pointermove", "pointerdown", "keydown", "wheel", "touchstart"])
    addEventListener(gesture, wake, { capture: true, passive: true });
  setInterval(() => busy() && wake(), 30_000);
  wait();
}
