import { telemEv } from "../../common/care/telemetryqueue";
import { BgTrailer, behind, trailersPlay } from "../../common/titles/behind";
import { tell } from "../changes";
import { TRAILER_DELAY } from "../lib/fiche";
import { playing } from "../playing";
import { BOOT } from "../safemode";
import type { CatalogItem } from "../types/catalog";
import { popOpen, toast } from "../ui";
import { $, draw, ic } from "../util";
import { followReach } from "./reach";
import { type Sought, trailersFor } from "./warm";

/* The trailer behind a sheet. Where it can't be, the picture stays and nobody notices. */

/** What is listened to for the sake of a trailer. */
let ears = new AbortController();

/** Stops the trailer behind the sheet, seen or not. */
export function stopAuto(): void {
  behind?.stop();
  ears.abort();
}

/** The user wants the picture back. False when no trailer was to be seen: it goes on loading. */
export function haltTrailer(): boolean {
  if (!behind?.on) return false;
  stopAuto();
  toast("Bande-annonce arrêtée");
  return true;
}

function onKey(e: KeyboardEvent): void {
  if (e.key !== "Backspace" || popOpen() || $("dialog[open]")) return;
  if ((e.target as Element).matches?.("input, textarea") || !haltTrailer()) return;
  e.preventDefault();
  e.stopImmediatePropagation();
}

/** Starts the trailer behind the sheet `D`, where the user and the device allow it. */
export function autoTrailer(D: HTMLElement, { tt, yr, serie, c }: Sought & { c?: CatalogItem }): void {
  stopAuto();
  if (!trailersPlay() || BOOT.safe || globalThis.__lowBat || playing.now()) return;
  const [band, sound, halt] = [$("#dbd", D)!, $("#dmu", D)!, $("#dst", D)!];
  const drawSound = () => draw(sound, ic(trailer.muted ? "mute" : "vol", 18));
  const trailer = new BgTrailer({
    box: $("#dtv", D)!,
    earliest: TRAILER_DELAY - 2600,
    patience: 9000,
    moved: 0.4,
    volume: 80,
    find: () => trailersFor(tt, yr, serie, c),
    changed(on) {
      band.classList.toggle("tron", on);
      D.classList.toggle("cine", on);
      sound.hidden = halt.hidden = !on;
      drawSound();
      if (on) $("#drow", D)!.append(sound, halt);
      tell("over");
    },
    tell: (res, { k, found, ms }) =>
      telemEv("trailer", { res, t: tt.slice(0, 80), ...(res === "ok" ? { n: k, ms } : { n: found }) }),
  });
  band.onclick = halt.onclick = () => void haltTrailer();
  sound.onclick = () => {
    trailer.mute();
    drawSound();
  };
  ears = new AbortController();
  const { signal } = ears;
  addEventListener("keydown", onKey, { capture: true, signal });
  // What was paused under the sheet may go on, by a key of the keyboard or the phone.
  document.addEventListener("play", () => playing.now() && stopAuto(), { capture: true, signal });
  followReach(D, signal);
  void trailer.start();
}
