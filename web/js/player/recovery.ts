import { request } from "../net";
import { opt } from "../store";
import type { PlaybackFailure } from "../types/playback";
import { sleep } from "../util";
import type { Player } from "./engine";
import { httpMsg, log } from "./log";
import { sayConverted } from "./modes";
import { stopWorker } from "./streams";

/** Access refused: tried again less often. */
const BANNED = new Set([401, 403, 429, 458, 884]);
/** The provider has no connection left: a backup address would only ask for one more. */
const SATURATED = new Set([429, 458, 503, 509, 884]);

/** Reasons for which a stream no longer arrives. */
const FED = new Set(["network", "ts", "eof", "online"]);

const NO_SOUND = "Son indisponible : codec audio non pris en charge.";

const quietly = (...steps: (() => unknown)[]) => {
  for (const step of steps)
    try {
      step();
    } catch {}
};

/** Lets go of the stream. The host engine's session stays, for a reload. */
export function teardown(p: Player): void {
  const { hls, mp, v } = p;
  const streamed = v.hasAttribute("src");
  clearTimeout(p._sg);
  p._run++;
  p.kept?.drop();
  p.kept = null;
  p.hls = p.mp = null;
  if (hls) quietly(() => hls.destroy());
  if (mp)
    quietly(
      () => stopWorker(mp),
      () => mp.pause(),
      () => mp.unload(),
      () => mp.detachMediaElement(),
      () => mp.destroy(),
    );
  v.pause();
  v.removeAttribute("src");
  v.load();
  if (streamed) p._free = Promise.race([letGo(performance.now() - p._began), sleep(250)]);
}

/**
 * Browsers close a connection in their own time, which is longer on a busy device. A request to the page's own
 * server takes the same way after it: once it is back, the end has gone out.
 */
async function letGo(age: number): Promise<void> {
  // The stream player's worker takes a moment to die, and a longer one when it had hardly begun.
  await sleep(age < 200 ? 60 : 20);
  await fetch(location.origin, { method: "HEAD" }).catch(() => {});
}

/** Starts again where the title stands, after `delay` ms. */
export function reload(p: Player, delay: number, manual: boolean): void {
  const { gen } = p;
  if (!p.item) return;
  const at = p.live ? null : p.time();
  if (p.live) freeze(p);
  teardown(p);
  for (const timer of [p.rt, p.wd, p.gn]) clearTimeout(timer);
  p._at = at;
  p._pend = null;
  if (manual) p.setState("loading");
  p.rtPending = true;
  p.rt = setTimeout(() => {
    p.rtPending = false;
    if (gen === p.gen && p.item) p._start(p._at ?? 0);
  }, delay);
}

/** Offers the last picture, so that a reconnection doesn't go through black. */
export function freeze(p: Player): void {
  const { v } = p;
  if (!v.videoWidth || v.readyState < 2) return;
  quietly(() => {
    const canvas = document.createElement("canvas");
    canvas.width = Math.min(960, v.videoWidth);
    canvas.height = Math.round((canvas.width * v.videoHeight) / v.videoWidth);
    canvas.getContext("2d")?.drawImage(v, 0, 0, canvas.width, canvas.height);
    p.emit("freeze", canvas);
  });
}

/** Moves a title to the host's engine, for as long as it plays. */
function toEngine(p: Player, at: number): void {
  p.item!.forceTx = true;
  teardown(p);
  p.tx = null;
  p._pend = null;
  p._at = at;
  p.mode = "tx";
  p.emit("mode");
  p.setState("loading");
  // What fails here is left to the watchdog.
  p._tx(p._url, at).catch(() => {});
}

/** Direct playback doesn't work out. True when the host's engine took over. */
export function nativeFail(p: Player, why: string, at = p.time()): boolean {
  if (!p.item || p.item.forceTx || p.live) return false;
  log(`Lecture directe impossible (${why}) → moteur intégré`);
  toEngine(p, at);
  return true;
}

export async function videoError(p: Player): Promise<void> {
  const { v, item, _run } = p;
  if (!item || !v.getAttribute("src")) return;
  const code = v.error?.code;
  log(`Erreur vidéo ${code ?? "?"} ${v.error?.message ?? ""} [${p.mode}]`);
  // The element calls a provider's refusal a wrong format.
  const status = code === 4 && !item.live ? await refusal(p._url) : 0;
  if (_run !== p._run) return;
  if (!status) return unreadable(p, code);
  p.lastCode = status;
  p.lastErr = httpMsg(status);
  p.recover("video");
}

/** The status with which a provider refuses an address; 0 when it doesn't, or when nobody can tell. */
async function refusal(url: string): Promise<number> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), 3000);
  try {
    const answer = await request(url, { headers: { range: "bytes=0-0" }, signal: limit.signal });
    return answer.ok ? 0 : answer.status;
  } catch {
    return 0;
  } finally {
    clearTimeout(timer);
    limit.abort();
  }
}

function unreadable(p: Player, code?: number): void {
  const { item, mode, tx: session } = p;
  const format = code === 3 || code === 4;
  if (!item) return;
  if (mode === "native" && format && !item.live && globalThis.tx && p._nativeFail(`code ${code}`)) return;
  if (mode === "tx" && session && !session.vt && format && p.v.currentTime < 5) {
    session.vt = 1;
    sayConverted(p);
    p.setState("loading");
    p._txSrc();
    return;
  }
  // Playlists often name MPEG-TS channels without an extension, and the element can't play those.
  if (mode === "native" && code === 4 && item.live && !p._bare.has(p._url)) {
    p._bare.add(p._url);
    p._reload();
    return;
  }
  p.recover("video");
}

/** Steps over holes in the buffer and wakes a stuck decoder, without a new connection. */
function gapNudge(p: Player): void {
  const { v, gen } = p;
  let last = -1;
  let still = 0;
  let said = 0;
  const jump = (to: number, text: string) => {
    v.currentTime = to;
    still = 0;
    if (said++ < 30) log(text);
  };
  clearInterval(p.gn);
  p.gn = setInterval(() => {
    if (gen !== p.gen || !p.item || v.paused || v.ended || v.seeking) {
      still = 0;
      return;
    }
    const now = v.currentTime;
    if (Math.abs(now - last) > 0.01) {
      last = now;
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
  }, 250);
}

const frames = ({ v }: Player) =>
  v.getVideoPlaybackQuality?.().totalVideoFrames || v.webkitDecodedFrameCount || 0;

/** Looks every second whether the stream still moves, and recovers it when it doesn't. */
export function watch(p: Player): void {
  const { v, gen } = p;
  let last = -1;
  let tick = Date.now();
  let moved = tick;
  let steady = 0;
  let hungry = 0;
  let count = -1;
  let frozen = 0;
  let blind = 0;
  /** Ticks in a row without a new picture. */
  const samePicture = () => {
    const n = frames(p);
    frozen = n === count ? frozen + 1 : 0;
    count = n;
    return frozen;
  };
  gapNudge(p);
  clearInterval(p.wd);
  p.wd = setInterval(() => {
    const { item } = p;
    if (gen !== p.gen || !item) return;
    const now = Date.now();
    const slept = now - tick;
    tick = now;
    const fail = (reason: string, text: string, immediate = false) => {
      moved = now;
      log(text);
      p.recover(reason, immediate);
    };

    if (slept > 12_000) {
      moved = now;
      // Paused by someone, or only the timers of a hidden tab were slow: nothing to bring back.
      if (v.readyState > 0 && (v.paused || v.currentTime - last > slept / 2000)) return;
      log(`Saut d'horloge (${Math.round(slept / 1000)} s) → veille probable`);
      p.resume("veille");
      return;
    }
    if (p.state === "error") return;
    const time = v.currentTime;
    // A seek to where nothing comes would last for ever.
    if (v.paused || v.ended || (v.seeking && now - p.seekAt < (item.live ? 2000 : 5000))) {
      moved = now;
      last = time;
      return;
    }

    const picture = item.live && !item.radio;
    if (picture && (p.state === "playing" || p.state === "buffering")) {
      hungry = v.readyState < 3 ? hungry + 1 : Math.max(0, hungry - 1);
      if (hungry >= 5) {
        hungry = 0;
        return fail("starve", "Données insuffisantes (tampon quasi vide en continu)");
      }
    } else hungry = 0;

    if (item.live && last > 0 && time < last - 3 && now - p.seekAt > 4000) {
      last = -1;
      return fail("loop", "Direct : le flux est reparti en arrière : relance au direct", true);
    }

    if (Math.abs(time - last) > 0.05) {
      last = time;
      moved = now;
      const seen =
        p.state === "playing" && document.visibilityState === "visible" && !document.pictureInPictureElement;
      if (seen && !item.live && !v.videoWidth && p.mode === "tx" && p.tx?.info.video && !item.radio) {
        frozen = 0;
        if (++blind >= 5) {
          blind = 0;
          videoFrozen(p);
        }
      } else {
        blind = 0;
        if (!seen || !v.videoWidth || item.radio) frozen = 0;
        else if (samePicture() >= (item.live ? 10 : 4)) {
          frozen = 0;
          if (item.live)
            return fail("freeze", "Direct : image figée depuis 10 s (le son continue) : relance", true);
          videoFrozen(p);
        }
      }
      if (p.state !== "playing" && v.readyState >= 3) p.setState("playing");
      steady ||= now;
      if (now - steady > 15_000) {
        if (p.fails) log("Flux stable");
        p.fails = p.lastCode = 0;
        p.lastErr = "";
      }
      return;
    }

    steady = 0;
    const idle = now - moved;
    const starting = p.state === "loading" || p.state === "reconnecting";
    if (picture && v.readyState < 3 && idle > 4500 && !starting)
      return fail("starve", "Tampon vide depuis 4,5 s");
    const limit = opt("stall") * 1000 * (starting ? 1.6 : 1);
    if (idle > limit) fail("stall", `Aucune progression depuis ${Math.round(limit / 1000)} s`);
    else if (idle > 2500 && p.state === "playing") p.setState("buffering");
  }, 1000);
}

/** The sound of a film goes on over a picture that stands still. */
function videoFrozen(p: Player): void {
  const { item, mode, tx: session } = p;
  if (!item) return;
  log(`Image figée (le son continue) [${mode}]`);
  if (mode === "native" && !item.live && globalThis.tx && p._nativeFail("image figée")) return;
  if (mode === "tx" && session && !session.vt && !item.live) {
    const t = p.time();
    session.vt = 1;
    p.emit("warn", "Image bloquée : conversion vidéo en cours pour ce film…");
    freeze(p);
    p._engineAt(t);
    return;
  }
  p.recover("freeze", true);
}

/** Looks once whether the sound is really decoded, and finds another way when it isn't. */
export function audioGuard(p: Player): void {
  const { v, gen } = p;
  let waits = 0;
  let triedTracks = false;
  let doubted = false;
  const again = (ms: number) => {
    clearTimeout(p.ag);
    p.ag = setTimeout(check, ms);
  };
  const check = () => {
    if (gen !== p.gen || !p.item || p.mode === "tx" || p.mode === "txts" || !opt("audioFix")) return;
    // A film may begin anywhere, and a live stream's clock too.
    const { played } = v;
    const heard = played.length ? v.currentTime - played.start(played.length - 1) : 0;
    if (v.paused || v.muted || !v.volume || heard < 0.8) {
      if (waits++ < 59) again(500);
      return;
    }
    if (v.webkitAudioDecodedByteCount !== 0) return;
    // A busy browser counts late.
    if (!doubted) {
      doubted = true;
      again(800);
      return;
    }
    const tracks = Array.from(v.audioTracks ?? []);
    if (tracks.length > 1 && !triedTracks) {
      triedTracks = true;
      const next = (tracks.findIndex((t) => t.enabled) + 1) % tracks.length;
      tracks.forEach((t, i) => {
        t.enabled = i === next;
      });
      p.emit("tracks");
      again(1500);
      return;
    }
    p._audioFallback("aucun son décodé");
  };
  again(1200);
}

/** The sound can't be decoded here: the host's engine converts it, where there is one. */
export function audioFallback(p: Player, why: string): void {
  const { item } = p;
  if (!item) return;
  // The engine would copy an HEVC picture, which doesn't play either.
  if (!globalThis.tx || (item.live && item.hevc)) {
    if (!p._silentSaid) p.emit("warn", NO_SOUND);
    p._silentSaid = true;
    return;
  }
  if (p._fxBusy) return;
  p._fxBusy = true;
  setTimeout(() => {
    p._fxBusy = false;
  }, 1500);
  log(`Conversion audio automatique (${why})`);
  if (!item.live) {
    toEngine(p, p.time());
    return;
  }
  item.afx = true;
  p.emit("afx", item.id);
  p.stop(true);
  p.fails = 0;
  p._start(0);
}

function format(url: string): PlaybackFailure["fmt"] {
  if (/\.ts(?:\?|$)/i.test(url)) return "ts";
  return url.includes("m3u8") ? "m3u8" : "";
}

const nextAddress = (p: Player) => (p.backups || opt("useAlt")) && p._nextAlt();

function toBackup(p: Player): boolean {
  if (!nextAddress(p)) return false;
  const { altIdx, item } = p;
  log(`Bascule vers le flux de secours ${altIdx}/${p.urls().length - 1}`);
  const name = item?.altNames?.[altIdx - (item.alt ? 2 : 1)];
  const what = altIdx === 1 && item?.alt ? "Flux alternatif activé" : "Chaîne de secours activée";
  p.emit("warn", name ? `${what} : ${name}` : what);
  return true;
}

export function recover(p: Player, reason: string, immediate: boolean): void {
  const { item, hls } = p;
  const now = Date.now();
  if (!item || (!immediate && (p.rtPending || now - p.recAt < 300))) return;
  if (FED.has(reason) && p.kept?.outlives()) return;
  p.recAt = now;
  p.emit("recover", reason);
  const n = ++p.fails;
  const max = opt("maxRetry");
  const code = p.lastCode;

  if (item.live && SATURATED.has(code)) {
    refused(p, n, code);
    return;
  }

  log(`Récupération n°${n} (${reason}) [${p.mode}]`);
  if (n === 1 || reason === "eof")
    p.emit("fail", { id: item.id, live: item.live, reason, code, mode: p.mode, fmt: format(p.curUrl()) });
  if (n === 1 && reason === "eof") p.setState("buffering");
  else p.setState("reconnecting", `Reconnexion… (tentative ${n})`);

  if (hls && reason === "media" && n <= 2) {
    if (n === 2) hls.swapAudioCodec();
    hls.recoverMediaError();
    p.v.play().catch(() => {});
    return;
  }
  // Without its playlist it has nothing to go on with.
  if (hls?.levels.length && reason === "network" && n === 1 && !item.live) {
    hls.startLoad();
    return;
  }

  if (n > max) {
    if (toBackup(p)) {
      p.fails = 1;
      p._reload();
      return;
    }
    const text = p.lastErr ? `Flux indisponible : ${p.lastErr}` : "Flux indisponible";
    if (!opt("infiniteRetry")) {
      giveUp(p, text);
      return;
    }
    p.setState("error", `${text} – nouvelle tentative automatique…`);
    p.fails = Math.max(1, max - 2);
    p._nextAlt(true);
    p._reload(BANNED.has(code) ? 30_000 : 15_000);
    return;
  }
  if (n === Math.ceil(max / 2)) toBackup(p);
  p._reload(Math.min(500 * 2 ** Math.max(0, n - 2), 8000));
}

function giveUp(p: Player, text: string): void {
  teardown(p);
  p.setState("error", text);
}

/** The provider refuses one more connection for a live channel. */
function refused(p: Player, n: number, code: number): void {
  const item = p.item!;
  const othersPlay = !!p.okId && p.okId !== item.id && Date.now() - p.okAt < 180_000;
  if (othersPlay && n >= (code === 503 ? 2 : 3)) {
    const name = item.name || "Cette chaîne";
    const why = `${name} refusée par le fournisseur (HTTP ${code}) alors que les autres chaînes passent`;
    if (nextAddress(p)) {
      log(`${why} : version de secours`);
      p.emit("warn", `${name} est indisponible chez le fournisseur : version de secours`);
      p.fails = 1;
      p._reload();
      return;
    }
    log(`${why} : arrêt des essais`);
    giveUp(
      p,
      `${name} est hors service chez le fournisseur pour le moment (les autres chaînes fonctionnent). Essayez une autre version (FHD, HD…) ou réessayez plus tard.`,
    );
    p.emit("dead", item.id);
    return;
  }
  const wait = n === 1 ? 1500 : Math.min(5000 * (n - 1), 30_000);
  const s = wait / 1000;
  log(
    `Connexion refusée par le fournisseur (HTTP ${code}) : nouvel essai dans ${s} s, sans changer de chaîne`,
  );
  if (n === 2) p.emit("fail", { id: item.id, live: true, reason: "saturé", code, mode: p.mode, fmt: "" });
  p.setState(
    "reconnecting",
    `Le fournisseur refuse ce flux pour le moment – nouvel essai dans ${String(s).replace(".", ",")} s`,
  );
  p._reload(wait);
}
