import type { ItemId } from "../../types/catalog";
import type { GuideCheck, GuideOffset, Programme } from "../../types/guide";
import { zoneTime } from "../localtime";
import { DAY, HOUR, MINUTE, SECOND, WEEK } from "../units";

export interface TimeOptions {
  /** Offset chosen by hand, hours; 0 for automatic. */
  epgOffset?: number;
  /** Offset found by the last sure check, minutes. */
  epgAuto?: number;
  /** The zone whose clock the guide goes by, when that check found one. */
  epgZone?: string;
  epgSync?: GuideCheck;
}

/** The offset, ms. That of a zone is the one of the last check. */
export const lag = (o: TimeOptions): number => (o.epgOffset ? o.epgOffset * HOUR : (o.epgAuto ?? 0) * MINUTE);

/** What leads from guide time to shown time, and back. */
export const guideOffset = (o: TimeOptions): GuideOffset => (!o.epgOffset && o.epgZone) || lag(o);

/** A zone's clock in one week: what it is ahead of UTC before and after the moment at which that changes, ms. */
interface Clock {
  at: number;
  before: number;
  after: number;
}

/** What the clock of a zone is ahead of UTC; 0 when this device doesn't know the zone. */
export function ahead(zone: string, t: number): number {
  try {
    return Date.parse(`${zoneTime(t, zone)}Z`) - Math.floor(t / MINUTE) * MINUTE;
  } catch {
    return 0;
  }
}

let known = { zone: "", weeks: new Map<number, Clock>() };

function clockOf(zone: string, t: number): Clock {
  if (known.zone !== zone) known = { zone, weeks: new Map() };
  const week = Math.floor(t / WEEK);
  let clock = known.weeks.get(week);
  if (clock) return clock;
  // A day more on both sides: the two times of one moment may lie in different weeks.
  let [from, to] = [week * WEEK - DAY, (week + 1) * WEEK + DAY];
  const [before, after] = [ahead(zone, from), ahead(zone, to)];
  while (before !== after && to - from > MINUTE) {
    const middle = from + Math.floor((to - from) / 2 / MINUTE) * MINUTE;
    if (ahead(zone, middle) === before) from = middle;
    else to = middle;
  }
  clock = { at: to, before, after };
  known.weeks.set(week, clock);
  return clock;
}

/*
 * When a zone's clock is put back, one hour of guide time stands for two. The first one has it; the second one is held
 * in its last second, where no programme begins: what is shown at 02:30 for the second time stands at 02:59:59.5. So the
 * order of moments stays, and each finds its way back.
 */

/** A moment of the guide as it is shown. */
export function shownTime(t: number, by: GuideOffset): number {
  if (typeof by === "number") return t + by;
  const { at, before, after } = clockOf(by, t);
  if (t >= at + Math.max(before, after)) return t - after;
  const twice = before - after;
  const last = at + before - (twice > 0 ? SECOND : 0);
  if (t < last) return t - before;
  // An hour that the clock leaves out is no time at all.
  return twice > 0 ? at + Math.round(((t - last) * twice) / SECOND / SECOND) * SECOND : at;
}

/** A shown moment as the guide states it. */
export function guideTime(t: number, by: GuideOffset): number {
  if (typeof by === "number") return t - by;
  const { at, before, after } = clockOf(by, t);
  if (t < at) return t + before;
  const twice = before - after;
  return t < at + twice ? at + before - SECOND + ((t - at) / twice) * SECOND : t + after;
}

/** How far what is shown at `t` moves when the guide goes by another offset, ms. */
const moveOf = (t: number, from: GuideOffset, to: GuideOffset): number =>
  from === to ? 0 : shownTime(guideTime(t, from), to) - t;

/**
 * Moves a thing that stands at `s` on a channel. `by` tells how far a moment moves, ms: start and end may lie on both
 * sides of a clock change. `move` answers the thing itself when it can't move, or needn't.
 */
export type Follow = <T>(thing: T, cid: ItemId, s: number, move: (by: (t: number) => number) => T) => T;

/**
 * Keeps what was taken from the guide in step with its offset. What couldn't follow is measured from its own offset the
 * next time: whoever tries some and comes back finds everything where it was.
 */
export function guideFollower(): (from: GuideOffset, to: GuideOffset) => Follow {
  /** The offsets that those go by which stayed behind. */
  const behind = new Map<string, GuideOffset>();
  return (from, to) => (thing, cid, s, move) => {
    if (from === to) return thing;
    const place = `${s} ${cid}`;
    const own = behind.get(place) ?? from;
    const moved = own === to ? thing : move((t) => moveOf(t, own, to));
    if (own !== to && moved === thing) behind.set(place, own);
    else behind.delete(place);
    return moved;
  };
}

/** How much past the parser keeps, ms, so that the current programme is still there once the offset moves it. */
export const keepPast = (o: TimeOptions): number => Math.max(0, lag(o)) || (o.epgSync?.sure ? 0 : 3 * HOUR);

/** A programme of the guide in shown time: a copy, or itself when there is nothing to move. */
export const shiftP = <P extends Programme | null | undefined>(p: P, by: GuideOffset): P =>
  p && by ? { ...p, s: shownTime(p.s, by), e: shownTime(p.e, by) } : p;

const moved = new WeakMap<Programme[], { by: GuideOffset; list: Programme[] }>();

/**
 * The list in shown time; the same copy each time. The provider's short guide is exact: with `to` the other way, it reads
 * as guide time.
 */
export function shiftList(list: Programme[], by: GuideOffset, to = shownTime): Programme[] {
  if (!by || !list.length) return list;
  const known = moved.get(list);
  if (known?.by === by) return known.list;
  const copy = list.map((p) => ({ ...p, s: to(p.s, by), e: to(p.e, by) }));
  moved.set(list, { by, list: copy });
  return copy;
}
