import { locale } from "../lib/locale";
import { causeOf, isFull, sentence } from "../lib/refusals";
import { log } from "../log";
import { opt } from "../store";
import type { PlaybackFailure, Reason } from "../types/playback";
import type { Player } from "./engine";
import { teardown } from "./restart";
import type { LoadedItem } from "./types";

/* What follows when a stream fails: how a title comes back, and when it is given up. */

/** Where a title stands with its failures. The next one, a steady picture or the user ends each state. */
export type Recovery =
  /** Nothing is wrong. */
  | "calm"
  /** The stream player mends itself, without a new connection. */
  | "mends"
  /** A new start is due, later each time. */
  | "retries"
  /** The provider has no connection left: the same address is asked again, ever less often. */
  | "refused"
  /** Other devices use up the subscription, which is said. The same address is asked again all the same. */
  | "elsewhere"
  /** All attempts failed. Each address gets its turn, with long pauses. */
  | "waits"
  /** Paused by the user, and broken meanwhile: it starts again when he plays it. */
  | "rests"
  /** The provider refuses this channel, and serves others. */
  | "dead"
  /** The user doesn't want more attempts. */
  | "over";

interface Failure {
  item: LoadedItem;
  reason: Reason;
  /** Its number in the series, from 1. */
  n: number;
  /** Last HTTP status, 0 when none. */
  code: number;
}

/** Reasons for which a film's address gives nothing, and how long, ms, it is tried before its viewer reads that. */
const EMPTY = new Set<Reason>(["video", "start", "network"]);
const PATIENCE = 5000;
/** Reasons for which a stream no longer arrives. */
const FED = new Set<Reason>(["network", "ts", "eof", "online"]);

/** The next failure begins a new series. */
export function calm(p: Player): void {
  p.recovery = "calm";
  p.fails = p.taken = 0;
}

/** The picture held for long enough: what was wrong is over. */
export function steady(p: Player): void {
  if (p.fails) log("Flux stable");
  calm(p);
  p.lastCode = 0;
  p.lastErr = "";
}

export function recover(p: Player, reason: Reason, immediate: boolean): void {
  const { item } = p;
  const now = Date.now();
  if (!item || (!immediate && (p.jobs.has("restart") || now - p.recAt < 300))) return;
  if ((FED.has(reason) && p.kept?.outlives()) || rests(p)) return;
  p.recAt = now;
  if (!p.fails) p._since = now;
  p.emit("recover", reason);
  // Whoever heard it may have stopped: a preview isn't worth many attempts.
  if (p.item !== item) return;
  const failure = { item, reason, n: ++p.fails, code: p.lastCode };
  p.recovery = next(p, failure);
  STATES[p.recovery]?.(p, failure);
}

/** What may be missing of a title that is over: its length isn't exact, and few watch the last of its credits. */
const tail = (length: number) => Math.max(30, length * 0.06);

/**
 * A film or episode has ended. Some providers break it off as if it were complete: then it goes on from there, unless
 * they did so in this place before.
 */
export function atEnd(p: Player): void {
  const length = p._length();
  const at = p.time();
  if (length - at < tail(length)) return p.emit("ended");
  log(`Fin prématurée à ${Math.round(at)} s sur ${Math.round(length)} s`);
  const again = p._cut !== null && Math.abs(at - p._cut) < 5;
  p._cut = at;
  if (!again) return p.recover("eof", true);
  p.recovery = "over";
  giveUp(p, `Flux indisponible : ${sentence("rest")}`);
}

/** True for what the user paused. Whatever happens to its stream, it waits for him. */
export function rests(p: Player): boolean {
  if (!atRest(p)) return false;
  // What was kept of a channel can still be seen.
  if (!p.kept) p.recovery = "rests";
  return true;
}

export const atRest = ({ v }: Player): boolean => v.paused && !v.ended && v.readyState > 0;

/** The state that a failure leads to. */
function next(p: Player, { item, reason, n, code }: Failure): Recovery {
  // Without a free connection, a backup address would only ask for one more.
  if (isFull(code, item.live)) {
    // Seen once, it may have been this device's own last stream.
    if (p.taken) return p.taken > 1 ? "elsewhere" : "refused";
    return item.live && othersPlay(p, item) && n >= (code === 503 ? 2 : 3) ? "dead" : "refused";
  }
  const { hls } = p;
  // Without its playlist it has nothing to go on with.
  const mends = reason === "media" ? n <= 2 : reason === "network" && n === 1 && !item.live;
  if (hls && mends && (reason === "media" || hls.levels.length)) return "mends";
  if (!item.live && code >= 400 && code < 500) {
    // Providers ban those who go on asking. Once may have been a token that ran out.
    const tries = hls?.levels.length ? 2 : 1;
    return n > tries || hasBackup(p) ? "over" : "retries";
  }
  const isLate = !item.live && EMPTY.has(reason) && Date.now() - p._since > PATIENCE;
  if (n <= opt("maxRetry") && !isLate) return "retries";
  return opt("infiniteRetry") ? "waits" : "over";
}

const othersPlay = (p: Player, item: LoadedItem) =>
  !!p.okId && p.okId !== item.id && Date.now() - p.okAt < 180_000;

const STATES: { [S in Recovery]?: (p: Player, failure: Failure) => void } = {
  mends(p, failure) {
    announce(p, failure);
    const hls = p.hls!;
    if (failure.reason === "network") return hls.startLoad();
    if (failure.n === 2) hls.swapAudioCodec();
    hls.recoverMediaError();
    p.v.play().catch(() => {});
  },

  retries(p, failure) {
    const { n } = failure;
    announce(p, failure);
    // The second half of the attempts is for the backup.
    if (n === Math.ceil(opt("maxRetry") / 2)) toBackup(p);
    p._reload(Math.min(500 * 2 ** Math.max(0, n - 2), 8000));
  },

  refused(p, failure) {
    const { item, n, code } = failure;
    const wait = pause(n);
    const s = wait / 1000;
    log(
      `Connexion refusée par le fournisseur (HTTP ${code}) : nouvel essai dans ${s} s, sans changer de chaîne`,
    );
    if (n === 2)
      p.emit("fail", { id: item.id, live: item.live, reason: "saturé", code, mode: p.mode, fmt: "" });
    const why =
      p.taken < 0
        ? "Vos enregistrements ou vos autres lectures occupent l'abonnement"
        : "Le fournisseur refuse ce flux pour le moment";
    p.setState("reconnecting", `${why} – nouvel essai dans ${s.toLocaleString(locale())} s`);
    p._reload(wait);
    void look(p, failure);
  },

  elsewhere(p, failure) {
    if (p.state !== "error") log("Abonnement utilisé sur un autre appareil : les essais continuent");
    p.setState("error", `Flux indisponible : ${sentence("elsewhere")}`);
    p._reload(pause(failure.n));
    void look(p, failure);
  },

  async dead(p, failure) {
    const { item, code } = failure;
    const { gen } = p;
    // Where the account doesn't answer either, it is no matter of this channel.
    const isDown = await Promise.resolve(p.elsewhere?.(item)).then(
      () => false,
      () => true,
    );
    if (gen !== p.gen || p.item !== item) return;
    if (isDown) {
      p.recovery = "refused";
      return STATES.refused!(p, failure);
    }
    const name = item.name || "Cette chaîne";
    const why = `${name} refusée par le fournisseur (HTTP ${code}) alors que les autres chaînes passent`;
    if (nextAddress(p)) {
      log(`${why} : version de secours`);
      p.emit("warn", `${name} est indisponible chez le fournisseur : version de secours`);
      p._saidIdx = p.altIdx;
      return afresh(p);
    }
    log(`${why} : arrêt des essais`);
    giveUp(
      p,
      `${name} est hors service chez le fournisseur pour le moment (les autres chaînes fonctionnent). Essayez une autre version (FHD, HD…) ou réessayez plus tard.`,
    );
    p.emit("dead", item.id);
  },

  waits(p, failure) {
    announce(p, failure);
    if (toBackup(p)) return afresh(p);
    p.setState("error", `${unavailable(p)} – nouvelle tentative automatique…`);
    p.fails = Math.max(1, opt("maxRetry") - 2);
    // Nothing else has helped: whether or not the user wants other versions after failures.
    p._nextAlt(true);
    p._reload(causeOf(failure.code) === "denied" ? 30_000 : 15_000);
  },

  over(p, failure) {
    announce(p, failure);
    if (toBackup(p)) afresh(p);
    else giveUp(p, unavailable(p));
  },
};

/** How long a provider without a free connection is left alone. */
const pause = (n: number) => (n === 1 ? 1500 : Math.min(5000 * (n - 1), 30_000));

/** Meanwhile the account tells who uses it up. */
async function look(p: Player, { item, n, code }: Failure): Promise<void> {
  if (n < 2 || !isFull(code)) return;
  const others = await p.elsewhere?.(item)?.catch(() => undefined);
  if (p.item !== item || p.fails < n) return;
  if (others) p.taken = Math.max(0, p.taken) + 1;
  else p.taken = others === false ? -1 : 0;
}

/** Tells of a failure, and that something is done about it. */
function announce(p: Player, { item, reason, n, code }: Failure): void {
  log(`Récupération n°${n} (${reason}) [${p.mode}]`);
  if (n === 1 || reason === "eof")
    p.emit("fail", { id: item.id, live: item.live, reason, code, mode: p.mode, fmt: format(p.curUrl()) });
  if (n === 1 && reason === "eof") p.setState("buffering");
  else p.setState("reconnecting", `Reconnexion… (tentative ${n})`);
}

function format(url: string): PlaybackFailure["fmt"] {
  if (/\.ts(?:\?|$)/i.test(url)) return "ts";
  return url.includes("m3u8") ? "m3u8" : "";
}

const unavailable = ({ lastErr }: Player) =>
  lastErr ? `Flux indisponible : ${lastErr}` : "Flux indisponible";

/** The option is about other versions of a channel. A replay's other address has the same. */
const usesOthers = (p: Player) => p.backups || !p.live || opt("useAlt");
const nextAddress = (p: Player) => usesOthers(p) && p._nextAlt();
const hasBackup = (p: Player) => usesOthers(p) && p.altIdx + 1 < p.urls().length;

function toBackup(p: Player): boolean {
  if (!nextAddress(p)) return false;
  log(`Bascule vers le flux de secours ${p.altIdx}/${p.urls().length - 1}`);
  return true;
}

/** Tells the viewer that another address plays: now that it does, for it might have failed too. */
export function sayAddress(p: Player): void {
  const { altIdx, item } = p;
  if (altIdx === p._saidIdx) return;
  p._saidIdx = altIdx;
  if (!altIdx) return;
  const name = item?.altNames?.[altIdx - (item.alt ? 2 : 1)];
  const what = altIdx === 1 && item?.alt ? "Flux alternatif activé" : "Chaîne de secours activée";
  p.emit("warn", name ? `${what} : ${name}` : what);
}

/** Another address has all its attempts before it. */
function afresh(p: Player): void {
  p.recovery = "retries";
  p.fails = 1;
  p._reload();
}

/** The stream arrives, and can't be shown here. Only another version can, whether or not the user wants them after failures. */
export function unfit(p: Player): void {
  log(`Image non lisible [${p.mode}]`);
  if (p._nextAlt()) return afresh(p);
  p.recovery = "over";
  giveUp(p, `Flux indisponible : ${sentence("format")}`);
}

/** It keeps its place, for another try. */
function giveUp(p: Player, text: string): void {
  const at = p.live ? null : p.time();
  teardown(p);
  p._at = at;
  p.setState("error", text);
}
