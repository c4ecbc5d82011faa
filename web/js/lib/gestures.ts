import type { DatedMarks } from "../types/state";
import { bare } from "./objects";
import { DAY } from "./units";

/* The dates of gestures: what somebody did last to a thing, on whatever device, holds on all of them. */

/**
 * How long a removal is remembered where the records of two devices are merged. Records that nobody merges keep theirs for
 * longer: see `HALF_YEAR` in `syncdoc`.
 */
export const KEPT = 120 * DAY;
const LAST_DATE = 8.64e15;
/** Television boxes wake up years ago until somebody tells them the time: no gesture was made before this. */
export const FIRST_DATE = Date.UTC(2020, 0);

/** A date as a number; 0 for what is none. */
export function dateOf(v: unknown): number {
  const at = Number(v);
  return at > 0 && at <= LAST_DATE ? at : 0;
}

/**
 * The date of a gesture made now: later than all that is known for the same thing, even when this device's clock is
 * behind those of others.
 */
export const after = (now: number, ...known: unknown[]): number =>
  known.reduce<number>((at, date) => Math.max(at, dateOf(date) + 1), now);

/** Whether a removal is old enough to be forgotten. The date of a clock that was wrong by years doesn't tell. */
export const isPast = (at: unknown, now: number, kept = KEPT): boolean =>
  now - dateOf(at) > kept && !(dateOf(at) < FIRST_DATE && now > FIRST_DATE);

/** Answers take their time, and clocks are never quite alike. */
const SLACK = 5 * 60_000;
/** Whether a date is still to come: the clock that it is from was wrong. */
export const isAhead = (at: unknown, now: number): boolean => dateOf(at) - now > SLACK;

/** By a clock that is less behind, a removal still has a month before it is forgotten. */
const BEHIND = 90 * DAY;

/**
 * The time to date gestures by: this device's, unless it is so far behind the account's last document, of `seen`, that
 * a removal would be forgotten at once.
 */
export const clock = (now: number, seen = 0): number => (seen - now > BEHIND ? seen : now);

/**
 * The date of what stands on a device that has dated nothing yet: older than any gesture. It was done while the device
 * was used alone, and may have been undone elsewhere since.
 */
export const FOUND = 1;

type Marks<T> = Readonly<Record<string, T>>;

/**
 * `a` with what `join` makes of the entries of `b`. Where it answers nothing, the entry of `a` stays. It is `a` itself when
 * nothing is new: marks come in tens of thousands, and mostly nothing is.
 */
export function overlay<T>(
  a: Marks<T> | null | undefined,
  b: Marks<T> | null | undefined,
  join: (theirs: T, mine: T | undefined) => T | undefined,
): Record<string, T> {
  let out: Record<string, T> = a ?? bare();
  for (const key in b) {
    const next = join(b[key]!, out[key]);
    if (next === undefined) continue;
    if (out === a) out = bare(a);
    out[key] = next;
  }
  return out;
}

/** The map without these keys, which it has; the map itself when there are none. */
export function lacking<T>(map: Record<string, T>, gone: readonly string[]): Record<string, T> {
  if (!gone.length) return map;
  const out = bare(map);
  for (const key of gone) delete out[key];
  return out;
}

/** The map without the entries that `drops` names; the map itself when there are none. */
export function without<T>(map: Record<string, T>, drops: (key: string, v: T) => unknown): Record<string, T> {
  const gone: string[] = [];
  for (const key in map) if (drops(key, map[key]!)) gone.push(key);
  return lacking(map, gone);
}

/** The marks of both, the later date for each key. */
export const newest = (a?: DatedMarks | null, b?: DatedMarks | null): DatedMarks =>
  overlay(a, b, (theirs, mine) => (dateOf(theirs) > dateOf(mine) ? dateOf(theirs) : undefined));
