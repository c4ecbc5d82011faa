import type { RecordingPlan, Repeat } from "../types/recording";

/** Two starts of the same broadcast: guides and devices differ by some seconds. */
export const sameAiring = (a: number, b: number): boolean => Math.abs(a - b) < 60_000;

type Times = Pick<RecordingPlan, "s" | "e" | "ps" | "clock">;

const clockOf = (d: Date): number => 60 * d.getHours() + d.getMinutes();

/**
 * When a repeated recording comes next: at the same hours of the clock on the wall, and as long as before. Its day is
 * that of the programme: the margin may begin the evening before.
 */
export function nextOcc({ s, e, ps, clock = clockOf(new Date(s)) }: Times, rep: Repeat): Times {
  const next = new Date(s);
  const day = new Date(ps ?? s);
  do for (const d of [next, day]) d.setDate(d.getDate() + (rep === "week" ? 7 : 1));
  while (rep === "wd" && day.getDay() % 6 === 0);
  next.setHours(0, clock);
  const start = next.getTime();
  return {
    s: start,
    e: start + e - s,
    ...(ps && { ps: start + ps - s }),
    clock: clockOf(next) === clock ? undefined : clock,
  };
}

/** The first of its next times that isn't over yet. */
export function comingOcc(plan: Times, rep: Repeat, now: number): Times {
  let next = nextOcc(plan, rep);
  while (next.e <= now) next = nextOcc(next, rep);
  return next;
}
