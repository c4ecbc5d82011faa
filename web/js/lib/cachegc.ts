import { DAY, WEEK } from "./units";

/** What is looked at of the stored state. */
interface Kept {
  o: { gcAt?: number; ageC?: unknown; dead?: unknown };
}

/** After how many days an entry has grown old. */
const DAYS = { trc: 30, cph: 30, tart: 30, tlogo: 60, rcm: 14, pph: 60, gpop: 3 } as const;
/** These have no date: the ones that came last stay. */
const MOST = { ageC: 1500, tid: 600, afx: 2000 } as const;
const DEAD_DAYS = 14;

type Cache = Record<string, { at?: number; geoAt?: number } | null | undefined>;

const cacheOf = (owner: object, key: string): Cache => {
  const found: unknown = (owner as Record<string, unknown>)[key];
  return found && typeof found === "object" ? (found as Cache) : {};
};

function dropOld(cache: Cache, days: number, now: number): number {
  const old = Object.keys(cache).filter((key) => {
    const at = cache[key]?.at || cache[key]?.geoAt;
    return !!at && now - at > days * DAY;
  });
  for (const key of old) delete cache[key];
  return old.length;
}

function dropFirst(cache: Cache, most: number): number {
  const first = Object.keys(cache).slice(0, -most);
  for (const key of first) delete cache[key];
  return first.length;
}

/** Leaves the `most` newest entries of a cache. Those without a date count as the oldest. */
export function keepNewest<T>(cache: Record<string, T>, most: number, date: (entry: T) => unknown): void {
  const keys = Object.keys(cache);
  if (keys.length <= most) return;
  const at = (key: string) => Number(date(cache[key]!)) || 0;
  for (const key of keys.sort((a, b) => at(b) - at(a)).slice(most)) delete cache[key];
}

/** Removes what has grown old or too numerous from the caches of the stored state. Gives the number of entries. */
export function gc(S: Kept, now = Date.now()): number {
  let n = 0;
  for (const [key, days] of Object.entries(DAYS)) n += dropOld(cacheOf(S, key), days, now);
  n += dropFirst(cacheOf(S.o, "ageC"), MOST.ageC);
  for (const key of ["tid", "afx"] as const) n += dropFirst(cacheOf(S, key), MOST[key]);
  return n + dropOld(cacheOf(S.o, "dead"), DEAD_DAYS, now);
}

/** The same once a week. */
export function weekly(S: Kept, save?: () => void, now = Date.now()): number {
  if (now - (S.o.gcAt ?? 0) < WEEK) return 0;
  const n = gc(S, now);
  S.o.gcAt = now;
  save?.();
  return n;
}
