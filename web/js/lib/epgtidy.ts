import type { Programme } from "../types/guide";
import { HOUR } from "./units";

/** Guides round their times: neighbours may overlap by this much. */
const TOLERANCE = 5 * 60_000;
const SAME_SLOT = 60_000;
const LONGEST = 24 * HOUR;

const EMPTY =
  /^(?:(?:aucun|sans|pas de) titre|no title|untitled|no info(?:rmation)?|no epg|pas d['’]information|aucune information|information non disponible|programme (?:inconnu|non disponible)|unknown|n\/a|tba|to be announced|-+|\.+|\?+)?$/i;
const COUNTRY = /^\s*[|[(┃]\s*[A-Z]{2,3}\s*[|\])┃]\s*/;

/** True for the titles that providers write when they know nothing. */
export const isEmptyTitle = (title?: string | null): boolean => !title || EMPTY.test(title.trim());

/** The title of an entry without the country before it. Empty for one that says nothing, which no tidy list keeps. */
export function titleIn(p: Programme): string {
  if (!(p?.s > 0) || isEmptyTitle(p.t)) return "";
  const t = p.t.replace(COUNTRY, "");
  return t === p.t || !isEmptyTitle(t) ? t : "";
}

function clean(list: readonly Programme[]): Programme[] {
  const kept: Programme[] = [];
  for (const p of list) {
    const t = titleIn(p);
    if (t) kept.push(t === p.t ? p : { ...p, t });
  }
  return kept.sort((a, b) => a.s - b.s);
}

/**
 * The programmes in order, one for each slot, each with an end. Several guides of one channel, put one after the
 * other, become one list. The given list and its entries stay as they are.
 */
export function tidy(list: unknown): Programme[] {
  if (!Array.isArray(list)) return [];
  const out: Programme[] = [];
  let last: Programme | undefined;
  for (const p of clean(list)) {
    if (last) {
      if (p.s - last.s < SAME_SLOT) continue;
      // An entry without an end is a copy of ours, open until the next one starts.
      if (!last.e) last.e = p.s;
      if (p.s < last.e - TOLERANCE) {
        if (last.e - last.s <= LONGEST) continue;
        // Nothing lasts so long: its end is wrong.
        out[out.length - 1] = { ...last, e: p.s };
      }
    }
    last = p.e > p.s ? p : { ...p, e: 0 };
    out.push(last);
  }
  if (last && !last.e) last.e = last.s + HOUR;
  return out;
}

/** True when a tidied list has nothing left to show after `t`. */
export const isOver = (list: readonly Programme[], t: number): boolean =>
  !list.length || list[list.length - 1]!.e <= t;

/** Place of the first entry of a tidied list that ends after `t`; the list's length when all have ended. */
export function placeAt(list: readonly Programme[], t: number): number {
  let from = 0;
  let to = list.length;
  while (from < to) {
    const mid = (from + to) >> 1;
    if (list[mid]!.s > t) to = mid;
    else from = mid + 1;
  }
  // Ends are not quite in order: an entry may last a few minutes into the next ones.
  let i = Math.max(0, from - 1);
  while (i > 0 && list[i]!.s > t - TOLERANCE) i--;
  while (i < list.length && list[i]!.e <= t) i++;
  return i;
}

/** What a tidied list has on at `t`, and what follows. Both in the list's own time. */
export function nowNext(
  list: readonly Programme[],
  t: number,
): { now: Programme | null; next: Programme | null } {
  const i = placeAt(list, t);
  const p = list[i];
  if (!p || p.s > t) return { now: null, next: p ?? null };
  return { now: p, next: list[i + 1] ?? null };
}
