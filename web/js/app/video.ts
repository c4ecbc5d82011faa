import { hear } from "../changes";
import { isDetached } from "../detached";
import { Player } from "../player";
import { opt, setOpt } from "../store";
import { toast, warnBar } from "../ui";
import { $, debounce } from "../util";
import { later } from "./ctx";

/* The page's player, and what anyone may do with it. */

export const stage = $("#stage")!;
export const V = $<HTMLVideoElement>("#v")!;
export const player = new Player(V);

export const curUrl = (): string | undefined => (player.item ? player.curUrl() : undefined);

/** Something plays, wherever this device shows it. */
export const isPlaying = (): boolean =>
  !!globalThis.__andPlaying || (!!player.item && !V.paused) || !!later.cellCount() || isDetached();

export function togglePlay(): void {
  if (!player.item) return;
  if (V.paused) V.play().catch(() => {});
  else V.pause();
}

export function toggleFs(): void {
  const done = document.fullscreenElement ? document.exitFullscreen() : stage.requestFullscreen?.();
  done?.catch(() => {});
}

export async function togglePip(): Promise<void> {
  try {
    if (document.pictureInPictureElement) await document.exitPictureInPicture();
    else if (V.readyState > 0) await V.requestPictureInPicture();
  } catch {
    toast("Image dans l'image indisponible", "warn");
  }
}

export function reconnect(): void {
  player.reconnect();
  toast("Reconnexion du flux…");
}

export function resync(): void {
  if (player.resync()) toast("Resynchronisation…", "ok");
}

export function setSpeed(rate: number): void {
  V.defaultPlaybackRate = V.playbackRate = rate;
  void setOpt("speed", rate);
}

// Sound

const level = (volume: number): number => Math.max(0, Math.min(1, Math.round(volume * 100) / 100));

export function setVolume(volume: number): void {
  V.volume = level(volume);
  V.muted = false;
}

/** Louder or lower by a share of the whole. Only louder ends the silence. */
export function turnVolume(by: number): void {
  V.volume = level(V.volume + by);
  if (by > 0) V.muted = false;
}

/** The same, and shows it. */
export function volStep(by: number): void {
  turnVolume(by);
  const silent = V.muted || !V.volume;
  warnBar(`${silent ? "🔇" : "🔊"}  Volume ${Math.round(V.volume * 100)} %`);
}

// Picture

const ASPECTS = { fit: "ajusté", fill: "rempli", stretch: "étiré", zoom: "zoom" };

export function cycleAspect(): void {
  const all = Object.keys(ASPECTS) as (keyof typeof ASPECTS)[];
  const next = all[(all.indexOf(opt("aspect")) + 1) % all.length]!;
  void setOpt("aspect", next);
  toast(`Format : ${ASPECTS[next]}`);
}

/** How the picture fills the stage. */
export function applyAspect(): void {
  const fit: Record<string, string> = { fill: "cover", stretch: "fill" };
  const aspect = opt("aspect");
  V.style.objectFit = fit[aspect] ?? "contain";
  V.style.transform = aspect === "zoom" ? "scale(1.15)" : "";
}

let awake = false;

/** The host keeps the screen on while something plays. */
function keepAwake(): void {
  const plays = !!player.item && !V.paused && ["playing", "buffering"].includes(player.state);
  const want = opt("keepAwake") && plays;
  if (want === awake) return;
  awake = want;
  globalThis.appx?.power?.(want)?.catch(() => {});
}

/**
 * Safari lets an element play with sound once it was loaded at a click or a key. What plays first may have been chosen
 * on a phone.
 */
function loadAtPress(): void {
  if (!("webkitEnterFullscreen" in V)) return;
  for (const press of ["click", "keydown"])
    addEventListener(press, () => player.item || V.load(), { capture: true, once: true });
}

export function init(): void {
  loadAtPress();
  V.volume = opt("vol");
  V.muted = opt("muted");
  hear("option", (k) => {
    if (k === "vol") V.volume = opt("vol");
    else if (k === "muted") V.muted = opt("muted");
    else if (k === "quality") player.setQuality(opt("quality"));
  });
  player.on("state", keepAwake);
  for (const change of ["play", "pause"]) V.addEventListener(change, keepAwake);
  hear("look", keepAwake);
  // Several options of a stream may change together, and each new start costs a connection.
  hear(
    "stream",
    debounce(() => player.renew(), 100),
  );
}
