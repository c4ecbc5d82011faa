import { halfHour, midnight } from "../lib/guidegrid";
import { HOUR } from "../lib/units";
import type { Programme } from "../types/guide";

/* Where things stand in the guide with all channels above each other, in pixels. */

/** An hour is as wide, a row and the ruler above the rows are as high. */
export const PER_HOUR = 360;
export const ROW = 72;
export const HEAD = 36;

/** Between a cell and the next one. */
const GAP = 3;
const NARROWEST = 4;
/** A title needs so much room to say anything. */
const READABLE = 30;

/** Width of the column with the channels. */
export const sideOf = (windowWidth: number): number => (windowWidth < 700 ? 132 : 230);

/** What the grid shows of time. */
export interface Span {
  from: number;
  to: number;
}

/** Today begins an hour ago and goes on into the next day; any other day goes from midnight to midnight. */
export function spanOf(day: number, now: number): Span {
  if (day) return { from: midnight(now, day), to: midnight(now, day + 1) };
  const from = halfHour(now - HOUR);
  return { from, to: from + 26 * HOUR };
}

export const x = (t: number, { from }: Span): number => Math.round(((t - from) / HOUR) * PER_HOUR);
export const timeAt = (left: number, { from }: Span): number => from + (left / PER_HOUR) * HOUR;

export interface Cell {
  left: number;
  width: number;
}

/** Where a programme stands, given in shown time. */
export function cellOf(p: Programme, span: Span): Cell {
  const left = x(Math.max(p.s, span.from), span);
  return { left, width: Math.max(NARROWEST, x(Math.min(p.e, span.to), span) - left - GAP) };
}

/** The width that is left of a cell when everything before `edge` is covered. 0: too little to be shown. */
export function rest({ left, width }: Cell, edge: number): number {
  const covered = Math.max(0, edge - left);
  return covered && covered >= width - READABLE ? 0 : width - covered;
}
