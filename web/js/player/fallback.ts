import { httpMsg, Refusal, sentence } from "../lib/refusals";
import { log } from "../log";
import { request } from "../net";
import { opt } from "../store";
import type { Player } from "./engine";
import { converts, isUnheard, otherwise, readsMatroska, sayConverted } from "./modes";
import { unfit } from "./recovery";
import { freeze, teardown } from "./restart";

/* What can't be played as it is, played another way: mostly by the host's engine, where there is one. */

const NO_SOUND = "Son indisponible : codec audio non pris en charge.";

/** Moves a title to the host's engine, for as long as it plays. */
function toEngine(p: Player, at: number): void {
  p.item!.forceTx = true;
  p.tx = null;
  p._pend = null;
  p._at = at;
  // A new start is due: it goes there.
  if (p.jobs.has("restart")) return p._reload();
  teardown(p);
  p.mode = "tx";
  p.emit("mode");
  p.setState("loading");
  const { gen } = p;
  p._tx(p._url, at).catch(() => gen === p.gen && p.recover("start"));
}

/** Direct playback doesn't work out. True when the host's engine took over. */
export function nativeFail(p: Player, why: string, at = p.time()): boolean {
  if (!p.item || p.item.forceTx || p.live || !converts(p)) return false;
  log(`Lecture directe impossible (${why}) → moteur intégré`);
  toEngine(p, at);
  return true;
}

export async function videoError(p: Player): Promise<void> {
  const { v, item, gen } = p;
  if (!item || !v.getAttribute("src")) return;
  const { error } = v;
  const code = error?.code;
  log(`Erreur vidéo ${code ?? "?"} ${error?.message ?? ""} [${p.mode}]`);
  // The element calls a provider's refusal a wrong format.
  const refused = code === 4 && !item.live ? await refusal(p._url) : null;
  // The engine may have had another address meanwhile.
  if (gen !== p.gen || v.error !== error) return;
  if (!refused) return unreadable(p, code);
  p.lastCode = refused.status;
  p.lastErr = refused.why;
  p.recover("video");
}

/** Why a provider doesn't give what an address names. Nothing when it does, or when nobody can tell. */
async function refusal(url: string): Promise<{ status: number; why: string } | null> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), 3000);
  try {
    const answer = await request(url, { headers: { range: "bytes=0-0" }, signal: limit.signal });
    return answer.ok ? null : { status: answer.status, why: httpMsg(answer.status) };
  } catch (e) {
    return e instanceof Refusal ? { status: 0, why: sentence(e.why, "play") } : null;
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
  if (mode === "native" && code === 4 && item.live && otherwise(p)) return;
  if (mode === "native" && code === 4 && !item.live && !readsMatroska(p)) return unfit(p);
  p.recover("video");
}

/** The sound of a title goes on over a picture that stands still. */
export function pictureStuck(p: Player): void {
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

/** The sound can't be decoded here: the host's engine converts it, where there is one. */
export function audioFallback(p: Player, why: string): void {
  const { item } = p;
  if (!item) return;
  // Its picture goes on alone.
  p._unheard = isUnheard(p);
  if (p._unheard) return;
  // The engine would copy an HEVC picture, which doesn't play either. For films the user may not want it.
  const can = item.live ? globalThis.tx && !item.hevc : opt("vodEngine") !== "never" && converts(p);
  if (!can) {
    if (!p._silentSaid) p.emit("warn", NO_SOUND);
    p._silentSaid = true;
    return;
  }
  const now = performance.now();
  if (now - p._convertedAt < 1500) return;
  p._convertedAt = now;
  log(`Conversion audio automatique (${why})`);
  if (!item.live) {
    toEngine(p, p.time());
    return;
  }
  item.afx = true;
  p.emit("afx", item.id);
  p.stop(true);
  p._start(0);
}
