import { sleepAt } from "../../../web/js/lib/sleeptimer";
import { heard, quit } from "./mosaic";
import { say } from "./osd";
import { showBar } from "./screen";
import { player, sound } from "./stage";
import { pauseOrPlay, type Title, title, toPrevious, zap } from "./title";

/* What a phone may ask of the player, besides the keys of a remote control. */

/** Whatever is heard. */
const video = (): HTMLVideoElement => (heard() ?? player).v;

/** Pictures side by side have a sound each. */
const keep = ({ volume, muted }: HTMLVideoElement): unknown =>
  heard() ? undefined : Object.assign(sound, { volume, muted });

const turn = (by: number) => () => {
  const v = video();
  v.volume = Math.max(0, Math.min(1, Math.round((v.volume + by) * 10) / 10));
  if (by > 0) v.muted = false;
  keep(v);
  say(`Volume ${Math.round(v.volume * 100)} %`);
};
const jump = (by: number) => () => player.step(by);

function mute(): void {
  const v = video();
  v.muted = !v.muted;
  keep(v);
  say(v.muted ? "Son coupé" : "Son rétabli");
}

function full(): void {
  const change = document.fullscreenElement
    ? document.exitFullscreen()
    : document.documentElement.requestFullscreen();
  // A browser may want a key of its own first.
  change.catch(() => {});
}

/** Those that any picture understands. */
const ALWAYS: Record<string, () => void> = {
  stop: quit,
  fs: full,
  mute,
  "vol+": turn(0.1),
  "vol-": turn(-0.1),
};

const ORDERS: Record<string, (t: Title) => void> = {
  prev: toPrevious,
  "zap+": (t) => t.item.live && zap(t, 1),
  "zap-": (t) => t.item.live && zap(t, -1),
  pp: pauseOrPlay,
  "seek+": jump(10),
  "seek-": jump(-10),
  "key:info": () => showBar("shown"),
};

let callOff = (): void => {};

function sleepIn(minutes: number): void {
  callOff();
  if (!(minutes > 0)) return say("Minuteur annulé");
  callOff = sleepAt(Date.now() + minutes * 60_000, (counts) => counts && quit());
  say(`Arrêt dans ${minutes} min`);
}

export function order(name: string): void {
  if (!title && !heard()) return;
  const minutes = /^sleep:(\d{1,3})$/.exec(name)?.[1];
  if (minutes) sleepIn(Number(minutes));
  else if (Object.hasOwn(ALWAYS, name)) ALWAYS[name]!();
  else if (title && Object.hasOwn(ORDERS, name)) ORDERS[name]!(title);
}
