import type { Programme } from "../types/guide";
import { GENRES, type Genre, genreOf } from "./genre";
import { minutesLeft } from "./itemrules";

/* What the guides with all channels above each other have in common. All times are shown times. */

/** Their ruler has a mark for each. */
export const HALF_HOUR = 30 * 60_000;

/** The half hour that a moment lies in. */
export const halfHour = (t: number): number => Math.floor(t / HALF_HOUR) * HALF_HOUR;

/** The first moment of the day of `t`, or of one some days later. Days around clock changes aren't 24 hours long. */
export function midnight(t: number, days = 0): number {
  const d = new Date(t);
  return new Date(d.getFullYear(), d.getMonth(), d.getDate() + days).getTime();
}

/** The genre that the guide states, else the one that the title gives away. */
export const genreIn = ({ g, t }: Programme): Genre | "" => (g as Genre | undefined) || genreOf(t);

export const isOn = (p: Programme, now: number): boolean => p.s <= now && now < p.e;

/** What a cell says under its title. `hours` are those of the programme, as this face writes them. */
export function cellText(p: Programme, hours: string, now: number): string {
  if (isOn(p, now)) return `${hours} · encore ${minutesLeft(p, now)} min`;
  const genre = genreIn(p);
  return genre ? `${hours} · ${GENRES[genre]}` : hours;
}

/** Place of what is on at `t`. Of two that overlap, the one that began last. */
export function placeOn(list: readonly Programme[], t: number): number {
  let i = list.length - 1;
  while (i >= 0 && !isOn(list[i]!, t)) i--;
  return i;
}

/**
 * A moment in the programme before (-1) or after (1) the one on at `t`. Where the guide has a gap, it is crossed by half
 * an hour at a time, so that nothing behind it is missed.
 */
export function beside(list: readonly Programme[], t: number, step: -1 | 1): number {
  const at = placeOn(list, t);
  const p = list[at];
  if (step > 0) {
    const edge = p?.e ?? t;
    const next = p ? list[at + 1] : list.find((x) => x.s > t);
    if (next && next.s <= edge + HALF_HOUR) return next.s;
    return p ? edge : t + HALF_HOUR;
  }
  const edge = p?.s ?? t;
  const before = p ? list[at - 1] : [...list].reverse().find((x) => x.e <= t);
  if (before && before.e >= edge - HALF_HOUR) return Math.min(before.e, edge) - 1;
  return p ? edge - 1 : t - HALF_HOUR;
}
