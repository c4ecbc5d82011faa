import type { GuideCheck, Programme } from "../../types/guide";

const HOUR = 3_600_000;

export interface TimeOptions {
  /** Offset chosen by hand, hours; 0 for automatic. */
  epgOffset?: number;
  /** Offset found by the last sure check, minutes. */
  epgAuto?: number;
  epgSync?: GuideCheck;
}

/** What to add to guide time to show it, ms. */
export const guideOffset = (o: TimeOptions): number =>
  o.epgOffset ? o.epgOffset * HOUR : (o.epgAuto ?? 0) * 60_000;

/** How much past the parser keeps, ms, so that the current programme is still there once the offset moves it. */
export const keepPast = (o: TimeOptions): number =>
  Math.max(0, guideOffset(o)) || (o.epgSync?.sure ? 0 : 3 * HOUR);

/** A copy moved by `by` ms, or the programme itself when there is nothing to move. */
export const shiftP = <P extends Programme | null | undefined>(p: P, by: number): P =>
  p && by ? { ...p, s: p.s + by, e: p.e + by } : p;

const moved = new WeakMap<Programme[], { by: number; list: Programme[] }>();

/**
 * The list moved by `by` ms; the same copy each time. The provider's short guide is exact: move it by minus the
 * offset, and it reads as guide time.
 */
export function shiftList(list: Programme[], by: number): Programme[] {
  if (!by || !list.length) return list;
  const known = moved.get(list);
  if (known?.by === by) return known.list;
  const copy = list.map((p) => shiftP(p, by));
  moved.set(list, { by, list: copy });
  return copy;
}
