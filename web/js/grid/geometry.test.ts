/*
 * Checks the grid's arithmetic without a page: which hours a day spans, where a programme's cell
 * stands, and how much of it stays readable beneath the channels.
 */
import { expect, test } from "vitest";
import { HOUR } from "../lib/units";
import { cellOf, rest, spanOf, x } from "./geometry";

process.env["TZ"] = "Europe/Brussels";
const at = (hours: number, minutes = 0) => new Date(2026, 4, 12, hours, minutes).getTime();
const today = spanOf(0, at(14, 47));

test("today begins an hour ago, another day at its midnight, also where a day has 23 or 25 hours", () => {
  expect(today).toEqual({ from: at(13, 30), to: at(39, 30) });
  expect(spanOf(-1, at(14, 47))).toEqual({ from: at(-24), to: at(0) });
  const length = (month: number, day: number) => {
    const { from, to } = spanOf(1, new Date(2026, month, day - 1, 14).getTime());
    return (to - from) / HOUR;
  };
  // Clocks change on 29 March and 25 October 2026 in this time zone.
  expect([length(2, 29), length(9, 25)]).toEqual([23, 25]);
});

test("a programme that began before is cut at the start of the grid", () => {
  const p = { s: at(13), e: at(14), t: "" };
  // Its first half hour lies before 13:30. The other takes 180 px, less the gap of 3.
  expect(cellOf(p, today)).toEqual({ left: 0, width: 177 });
  expect(x(at(14, 47), today)).toBe(462);
});

test.each([
  [0, 177],
  [100, 77],
  [146, 31],
  // Too little is left to be read.
  [147, 0],
  [150, 0],
])("with %i px beneath the channels a cell of half an hour has %i px", (edge, left) => {
  expect(rest({ left: 0, width: 177 }, edge)).toBe(left);
});
