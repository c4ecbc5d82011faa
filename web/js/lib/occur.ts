import type { RecordingPlan, Repeat } from "../types/recording";

/** Two starts of the same broadcast: guides and devices differ by some seconds. */
export const sameAiring = (a: number, b: number): boolean => Math.abs(a - b) < 60_000;

type Times = Pick<RecordingPlan, "s" | "e" | "ps" | "clock">;

const clockOf = (d: Date): number => 60 * d.getHours() + d.getMinutes();

/**
 * When a repeated recording comes next: at the same hours of the clock on the wall, and as long as before. Day and hour
 * are those of the programme: the margin may begin the evening before, or before the clock is changed.
 */
export function nextOcc({ s, e, ps, clock = clockOf(new Date(ps ?? s)) }: Times, rep: Repeat): Times {
  const next = new Date(ps ?? s);
  do next.setDate(next.getDate() + (rep === "week" ? 7 : 1));
  while (rep === "wd" && next.getDay() % 6 === 0);
  next.setHours(0, clock);
  const start = next.getTime() - (ps ?? s) + s;
  return {
    s: start,
    e: start + e - s,
    ...(ps && { ps: next.getTime() }),
    clock: clockOf(next) === clock ? undefined : clock,
  };
}

/** The first of its next times that isn't over yet. */
export function comingOcc(plan: Times, rep: Repeat, now: number): Times {
  let next = nextOcc(plan, rep);
  while (next.e <= now) next = nextOcc(next, rep);
  return next;
}
