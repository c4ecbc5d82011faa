import type { Repeat } from "../types/recording";

/** Two starts of the same broadcast: guides and devices differ by some seconds. */
export const sameAiring = (a: number, b: number): boolean => Math.abs(a - b) < 60_000;

/** When a repeated recording comes next: at the same hours of the clock on the wall, and as long as before. */
export function nextOcc(s: number, e: number, rep: Repeat): { s: number; e: number } {
  const next = new Date(s);
  do next.setDate(next.getDate() + (rep === "week" ? 7 : 1));
  while (rep === "wd" && next.getDay() % 6 === 0);
  return { s: next.getTime(), e: next.getTime() + e - s };
}

/** The first of its next times that isn't over yet. */
export function comingOcc(s: number, e: number, rep: Repeat, now: number): { s: number; e: number } {
  let next = nextOcc(s, e, rep);
  while (next.e <= now) next = nextOcc(next.s, next.e, rep);
  return next;
}
