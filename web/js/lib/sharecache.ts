import type { SharedCache } from "../types/sync";
import { dateOf } from "./gestures";
import { bare, isBag } from "./objects";
import { DAY } from "./units";

/* What one device searched for, trailers and original titles, spares the others the search. */

const KEPT = 90 * DAY;
const MOST = { tr: 250, ot: 500 } as const;
const TRAILERS = 2;
const TITLE = 70;

/** A trailer as the local cache holds it. */
interface Trailer {
  id: string;
  lang?: string;
  title?: string;
  src?: string;
}

/** The caches of the state that take part. */
export interface Caches {
  trc?: Record<string, unknown>;
  otit?: Record<string, unknown>;
}

type Entry = [at: number, value: unknown];
const isEntry = (v: unknown): v is Entry => Array.isArray(v) && v.length > 1;

function trim<T extends Entry>(map: Record<string, T>, most: number, now: number): Record<string, T> {
  const fresh = Object.entries(map).filter(([, e]) => dateOf(e[0]) && now - dateOf(e[0]) < KEPT);
  fresh.sort(([, a], [, b]) => dateOf(b[0]) - dateOf(a[0]));
  return Object.assign(bare<T>(), Object.fromEntries(fresh.slice(0, most)));
}

/** What this device has found. */
export function cacheLocal(S: Caches, now = Date.now()): SharedCache {
  const tr = bare<SharedCache["tr"][string]>();
  for (const [key, v] of Object.entries(S.trc ?? {})) {
    const { L, at } = (v ?? {}) as { L?: Trailer[]; at?: number };
    if (!Array.isArray(L) || !L.length) continue;
    const said = (t: Trailer): [string, string, string] => [
      t.id,
      t.lang || "",
      String(t.title ?? "").slice(0, TITLE),
    ];
    tr[key] = [at || 0, L.slice(0, TRAILERS).map(said)];
  }
  const ot = bare<SharedCache["ot"][string]>();
  for (const [key, v] of Object.entries(S.otit ?? {}))
    if (Array.isArray(v) && v[0]) ot[key] = [v[1] || 0, String(v[0])];
  return { tr: trim(tr, MOST.tr, now), ot: trim(ot, MOST.ot, now) };
}

/** Both caches in one: the later entry of each key, and that of `a` when they are as old. */
export function cacheMerge(
  a?: Partial<SharedCache> | null,
  b?: Partial<SharedCache> | null,
  now = Date.now(),
): SharedCache {
  const join = <T extends Entry>(x?: Record<string, T>, y?: Record<string, T>): Record<string, T> => {
    const out = bare<T>();
    for (const map of [x, y])
      for (const [key, e] of Object.entries(isBag(map) ? map : {}))
        if (isEntry(e) && (!out[key] || dateOf(e[0]) > dateOf(out[key][0]))) out[key] = e as T;
    return out;
  };
  return {
    tr: trim(join(a?.tr, b?.tr), MOST.tr, now),
    ot: trim(join(a?.ot, b?.ot), MOST.ot, now),
  };
}

/** Puts shared finds into the local caches. True when something was new. */
export function cacheApply(S?: Caches | null, cache?: SharedCache | null): boolean {
  if (!S || !cache) return false;
  S.trc ??= {};
  S.otit ??= {};
  let news = false;
  for (const [key, [at, list]] of Object.entries(cache.tr ?? {})) {
    const held = Object.hasOwn(S.trc, key) ? (S.trc[key] as { L?: Trailer[]; at?: number } | null) : null;
    // A search that found nothing here doesn't outweigh one that did elsewhere.
    if (!Array.isArray(list) || (held?.L?.length && dateOf(held.at) >= at)) continue;
    S.trc[key] = { L: list.map(([id, lang, title]): Trailer => ({ id, lang, title, src: "yt" })), at };
    news = true;
  }
  for (const [key, [at, title]] of Object.entries(cache.ot ?? {})) {
    const held = Object.hasOwn(S.otit, key) ? S.otit[key] : null;
    if (Array.isArray(held) && dateOf(held[1]) >= at) continue;
    S.otit[key] = [title, at];
    news = true;
  }
  return news;
}
