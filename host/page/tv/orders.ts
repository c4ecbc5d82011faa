import { say } from "./osd";
import { showBar } from "./screen";
import { player } from "./stage";
import { close, pauseOrPlay, type Title, title, toPrevious, zap } from "./title";

/* What a phone may ask of the player, besides the keys of a remote control. */

const turn = (by: number) => () => {
  const { v } = player;
  v.volume = Math.max(0, Math.min(1, Math.round((v.volume + by) * 10) / 10));
  if (by > 0) v.muted = false;
  say(`Volume ${Math.round(v.volume * 100)} %`);
};
const jump = (by: number) => () => player.seek(player.time() + by);

function mute(): void {
  player.v.muted = !player.v.muted;
  say(player.v.muted ? "Son coupé" : "Son rétabli");
}

function full(): void {
  const change = document.fullscreenElement
    ? document.exitFullscreen()
    : document.documentElement.requestFullscreen();
  // A browser may want a key of its own first.
  change.catch(() => {});
}

const ORDERS: Record<string, (t: Title) => void> = {
  prev: toPrevious,
  "zap+": (t) => t.item.live && zap(t, 1),
  "zap-": (t) => t.item.live && zap(t, -1),
  stop: close,
  pp: pauseOrPlay,
  "seek+": jump(10),
  "seek-": jump(-10),
  fs: full,
  mute,
  "vol+": turn(0.1),
  "vol-": turn(-0.1),
  "key:info": () => showBar("shown"),
};

let sleeping: ReturnType<typeof setTimeout> | undefined;

function sleepIn(minutes: number): void {
  clearTimeout(sleeping);
  if (!(minutes > 0)) return say("Minuteur annulé");
  sleeping = setTimeout(close, minutes * 60_000);
  say(`Arrêt dans ${minutes} min`);
}

export function order(name: string): void {
  if (!title) return;
  const minutes = /^sleep:(\d{1,3})$/.exec(name)?.[1];
  if (minutes) sleepIn(Number(minutes));
  else if (Object.hasOwn(ORDERS, name)) ORDERS[name]!(title);
}
