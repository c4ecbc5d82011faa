import { keepNewest } from "./cachegc";
import type { TrailerEntry } from "./trailer";
import { DAY } from "./units";

/* The trailers found on this device, so that a sheet opened again doesn't wait for the search. */

export interface TrailerCache {
  trc?: Record<string, unknown>;
}

interface Kept {
  L: TrailerEntry[];
  at: number;
}

const MOST_TITLES = 400;
const MOST_TRAILERS = 4;
const MONTH = 30 * DAY;

export const trKey = (title: string, year: string, serie: boolean): string =>
  `${title.toLowerCase().trim()}|${year}|${serie ? "s" : "f"}`;

export function trGet({ trc }: TrailerCache, key: string, now = Date.now()): TrailerEntry[] | null {
  const kept = trc?.[key] as Partial<Kept> | undefined;
  return Array.isArray(kept?.L) && kept.L.length && now - (kept.at || 0) < MONTH ? kept.L : null;
}

/** Keeps the first trailers of a title. False when there is nothing to keep. */
export function trPut(
  state: TrailerCache,
  key: string,
  list: readonly TrailerEntry[],
  now = Date.now(),
): boolean {
  if (!list.length) return false;
  const all = (state.trc ??= {});
  const L = list
    .slice(0, MOST_TRAILERS)
    .map(({ id, title, lang, src }) => ({ id, title: title.slice(0, 120), lang, src }));
  all[key] = { L, at: now } satisfies Kept;
  keepNewest(all, MOST_TITLES, (kept) => (kept as Partial<Kept> | null)?.at);
  return true;
}
