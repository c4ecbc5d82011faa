import { type Asked, numbered, titleInfo } from "../../js/lib/title";
import { S, save } from "../../js/store";
import type { FeatureState } from "../../js/types/state";

declare module "../../js/types/state" {
  interface FeatureState {
    /** Stills of episodes, and films of sagas. */
    tst?: Record<string, unknown>;
    tcoll?: Record<string, unknown>;
    /** Popular titles by genre. */
    gpop?: Record<string, unknown>;
  }
}

/*
 * What outside services told of titles so far. The store may empty these caches at any moment, and an older version may
 * have filled them.
 */

export type CacheName = "tid" | "tart" | "tlogo" | "tst" | "tcoll" | "cph" | "rcm" | "gpop";
export type Cache<E> = Record<string, E | undefined>;

export function cacheOf<E>(name: CacheName): Cache<E> {
  const state: FeatureState = S;
  return (state[name] ??= {}) as Cache<E>;
}

const ageOf = (entry: unknown): number => Number((entry as { at?: unknown } | null)?.at) || 0;

/** Puts an entry into a cache, and takes out the oldest beyond `most`. */
export function keep(cache: Cache<unknown>, key: string, entry: unknown, most: number): void {
  cache[key] = entry;
  const keys = Object.keys(cache);
  if (keys.length > most)
    for (const old of keys.sort((a, b) => ageOf(cache[a]) - ageOf(cache[b])).slice(0, keys.length - most))
      delete cache[old];
  save();
}

export const younger = (at: unknown, ms: number): boolean => Math.abs(Date.now() - (Number(at) || 0)) < ms;

/** What the caller knows of a title beside its name in the catalogue. */
export interface About {
  year?: string | number;
  serie?: boolean;
}

export interface Title extends Asked {
  year: string;
  serie: boolean;
  /** Names the title in the caches. */
  key: string;
}

/** A catalogue name as the sources are asked for it. The caller's year holds over that in the name. */
export function titleOf(raw: string, { year, serie = false }: About = {}): Title {
  const info = titleInfo(raw);
  const when = String(year || info.year);
  const whole = numbered(raw);
  return {
    title: info.title,
    variants: info.variants.length ? info.variants : [info.title].filter(Boolean),
    year: when,
    whole,
    serie,
    key: `${serie ? "t" : "m"}:${(whole || info.title).toLowerCase()}|${when}`,
  };
}
