import { log } from "../log";
import { opt } from "../store";
import type { Reason } from "../types/playback";
import type { Player } from "./engine";
import { pictureStuck } from "./fallback";
import { atRest, steady } from "./recovery";
import { stopWorker } from "./streams";

/* What looks after a stream while it plays: its pace, its picture and its sound. */

/** Nobody comes back soon to what is paused for so long. */
const FORGOTTEN = 60 * 60_000;

/** What the watchdog remembers from look to look. */
interface Seen {
  /** When it last looked, and the stream's time then: -1 before the first look. */
  at: number;
  time: number;
  /** When the stream last moved, and since when it does so without a break: 0 while it doesn't. */
  moved: number;
  steady: number;
  /** Looks at which there was too little data, less those at which there was enough. */
  hungry: number;
  /** Pictures so far, and looks in a row that found no new one. */
  frames: number;
  still: number;
  /** Since when it is paused; 0 while it isn't. */
  paused: number;
}

/** What a stream does at a look. */
type Pace = "slept" | "over" | "rests" | "hungry" | "back" | "moves" | "stands";

function paceOf(p: Player, seen: Seen, now: number): Pace {
  const { v, item, state } = p;
  if (now - seen.at > 12_000) return "slept";
  if (state === "error" && p.recovery !== "elsewhere") return "over";
  // For each seek the host's engine begins a stream of its own.
  const begins = p.mode === "tx" && v.readyState < 3;
  // A seek to where nothing comes would last for ever.
  const seeks = (v.seeking || begins) && now - p.seekAt < (p.live ? 2000 : 5000);
  if (v.paused || v.ended || seeks) return "rests";

  const fed = !shown(p) || (state !== "playing" && state !== "buffering");
  seen.hungry = fed ? 0 : Math.max(0, seen.hungry + (v.readyState < 3 ? 1 : -1));
  if (seen.hungry >= 5) return "hungry";
  if (item?.live && seen.time > 0 && v.currentTime < seen.time - 3 && now - p.seekAt > 4000) return "back";
  return Math.abs(v.currentTime - seen.time) > 0.05 ? "moves" : "stands";
}

/** A channel with a picture. A radio may arrive in drops. */
const shown = ({ item }: Player) => !!item?.live && !item.radio;

/** Brings the stream back, and gives it time to come. */
function fail(p: Player, seen: Seen, reason: Reason, text: string, immediate = false): void {
  seen.moved = seen.at;
  log(text);
  p.recover(reason, immediate);
}

const PACES: Record<Pace, (p: Player, seen: Seen, slept: number) => void> = {
  slept(p, seen, ms) {
    const { v } = p;
    seen.moved = seen.at;
    // Paused by someone, or only the timers of a hidden tab were slow: nothing to bring back.
    if (v.readyState > 0 && (v.paused || v.currentTime - seen.time > ms / 2000)) return;
    log(`Saut d'horloge (${Math.round(ms / 1000)} s) → veille probable`);
    p.resume("veille");
  },
  over() {},
  rests(p, seen) {
    seen.moved = seen.at;
    seen.time = p.v.currentTime;
  },
  hungry(p, seen) {
    seen.hungry = 0;
    fail(p, seen, "starve", "Données insuffisantes (tampon quasi vide en continu)");
  },
  back(p, seen) {
    seen.time = -1;
    fail(p, seen, "loop", "Direct : le flux est reparti en arrière : relance au direct", true);
  },
  moves(p, seen) {
    seen.time = p.v.currentTime;
    seen.moved = seen.at;
    if (isStuck(p, seen)) {
      if (p.live)
        return fail(p, seen, "freeze", "Direct : image figée depuis 10 s (le son continue) : relance", true);
      pictureStuck(p);
    }
    if (p.state !== "playing" && p.v.readyState >= 3) p.setState("playing");
    if (p.state === "playing") p.okAt = seen.at;
    seen.steady ||= seen.at;
    if (seen.at - seen.steady > 15_000) steady(p);
  },
  stands(p, seen) {
    seen.steady = 0;
    const idle = seen.at - seen.moved;
    // Also where the viewer still reads why the last start failed.
    const starting = p.state !== "playing" && p.state !== "buffering";
    if (shown(p) && p.v.readyState < 3 && idle > 4500 && !starting)
      return fail(p, seen, "starve", "Tampon vide depuis 4,5 s");
    const limit = opt("stall") * 1000 * (starting ? 1.6 : 1);
    if (idle > limit) fail(p, seen, "stall", `Aucune progression depuis ${Math.round(limit / 1000)} s`);
    else if (idle > 2500 && p.state === "playing") p.setState("buffering");
  },
};

/** The sound has gone on for a while without a new picture, and somebody could have seen one. */
function isStuck(p: Player, seen: Seen): boolean {
  const { v, item, tx } = p;
  const frames = v.getVideoPlaybackQuality?.().totalVideoFrames || v.webkitDecodedFrameCount || 0;
  const visible =
    p.state === "playing" && document.visibilityState === "visible" && !document.pictureInPictureElement;
  const missing = !p.live && p.mode === "tx" && !!tx?.info.video;
  const still = visible && !item?.radio && (v.videoWidth ? frames === seen.frames : missing);
  seen.frames = frames;
  seen.still = still ? seen.still + 1 : 0;
  if (seen.still < (p.live ? 10 : v.videoWidth ? 4 : 5)) return false;
  seen.still = 0;
  return true;
}

/**
 * Leaves the provider of a paused channel to others. What was kept of it can still be seen, else it starts again when
 * it is played. Browsers let go of films by themselves.
 */
function letGo(p: Player): void {
  const { hls, mp, kept, v } = p;
  if (!p.live) return;
  log("Direct en pause depuis une heure : le fournisseur est libéré");
  hls?.stopLoad();
  if (kept) return v.addEventListener("play", () => p.hls === hls && hls?.startLoad(), { once: true });
  p.recovery = "rests";
  if (mp) stopWorker(mp);
}

/** Looks every second what the stream does, and has it brought back when it doesn't go on. */
export function watch(p: Player): void {
  const now = Date.now();
  const seen: Seen = { at: now, time: -1, moved: now, steady: 0, hungry: 0, frames: -1, still: 0, paused: 0 };
  nudge(p);
  p.jobs.every(1000, "watch", () => {
    const now = Date.now();
    const pace = paceOf(p, seen, now);
    const ms = now - seen.at;
    seen.at = now;
    PACES[pace](p, seen, ms);
    seen.paused = atRest(p) ? seen.paused || now : 0;
    if (!seen.paused || now - seen.paused < FORGOTTEN) return;
    seen.paused = Number.POSITIVE_INFINITY;
    letGo(p);
  });
}

/** Steps over holes in the buffer and wakes a stuck decoder, without a new connection. */
function nudge(p: Player): void {
  const { v } = p;
  let last = -1;
  let still = 0;
  let said = 0;
  const jump = (to: number, text: string) => {
    v.currentTime = to;
    still = 0;
    if (said++ < 30) log(text);
  };
  p.jobs.every(250, "nudge", () => {
    const now = v.currentTime;
    const moves = Math.abs(now - last) > 0.01;
    if (moves || v.paused || v.ended || v.seeking) {
      if (moves) last = now;
      still = 0;
      return;
    }
    if (++still < 2) return;
    for (let i = 0; i < v.buffered.length; i++) {
      const start = v.buffered.start(i);
      const hole = start - now;
      if (hole > 0.02 && hole < 6)
        return jump(start + 0.06, `Trou de ${hole.toFixed(2)} s dans le tampon sauté`);
      if (hole <= 0.05 && now <= v.buffered.end(i) - 0.4)
        return jump(now + 0.08, "Décodeur bloqué : déblocage léger");
    }
  });
}

/** Looks once whether the sound is really decoded, and finds another way when it isn't. */
export function listen(p: Player): void {
  const { v } = p;
  let waits = 0;
  let state: "hears" | "doubts" | "tries" = "hears";
  const again = (ms: number) => p.jobs.after(ms, "sound", check);
  const check = () => {
    if (p.mode === "tx" || p.mode === "txts" || !opt("audioFix")) return;
    // A film may begin anywhere, and a live stream's clock too.
    const { played } = v;
    const heard = played.length ? v.currentTime - played.start(played.length - 1) : 0;
    if (v.paused || v.muted || !v.volume || heard < 0.8) {
      if (waits++ < 59) again(500);
      return;
    }
    if (v.webkitAudioDecodedByteCount !== 0 && v.mozHasAudio !== false) return;
    // A busy browser counts late.
    if (state === "hears") {
      state = "doubts";
      return again(800);
    }
    const tracks = Array.from(v.audioTracks ?? []);
    if (state === "doubts" && tracks.length > 1) {
      state = "tries";
      const next = (tracks.findIndex((t) => t.enabled) + 1) % tracks.length;
      tracks.forEach((t, i) => {
        t.enabled = i === next;
      });
      p.emit("tracks");
      return again(1500);
    }
    p._audioFallback("aucun son décodé");
  };
  again(1200);
}
