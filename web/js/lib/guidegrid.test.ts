/*
 * Checks day limits, steps between programmes and cell texts on one evening, 28 March 2026, the
 * day before a clock change. The zone is set before the first date is made, since all times are
 * parsed and printed as local ones.
 */
import { expect, test } from "vitest";
import type { Programme } from "../types/guide";
import { beside, cellText, midnight, placeOn } from "./guidegrid";

// Clocks go forward there on 29 March 2026.
process.env["TZ"] = "Europe/Brussels";

const at = (time: string) => new Date(`2026-03-28T${time}`).getTime();
const show = (t: string, s: string, e: string): Programme => ({ t, s: at(s), e: at(e) });

test("days are counted by the calendar, also over a change of the clocks", () => {
  // The 29th has 23 hours: adding 24 to its midnight would give 01:00 on the 30th.
  const days = [0, 1, 2].map((n) => new Date(midnight(at("23:30"), n)).toString().slice(4, 21));
  expect(days).toEqual(["Mar 28 2026 00:00", "Mar 29 2026 00:00", "Mar 30 2026 00:00"]);
});

test("a step leads to the next programme, whatever the guide's times, and over a gap by half hours", () => {
  const list = [
    show("A", "18:00", "18:58"),
    show("B", "19:00", "20:04"),
    show("C", "20:00", "20:03"),
    show("D", "20:05", "20:30"),
    show("E", "22:00", "23:00"),
  ];
  // Each step starts from the moment the last one returned; where nothing is on, the time stands
  // in for a title.
  const walk = (t: number, step: -1 | 1, n: number) =>
    Array.from({ length: n }, () => {
      t = beside(list, t, step);
      return list[placeOn(list, t)]?.t ?? new Date(t).toTimeString().slice(0, 5);
    }).join(" ");
  // B runs until 20:04, but C, begun at 20:00, wins the overlap. After D, E is more than half an
  // hour away, so the gap is walked from 20:30.
  expect(walk(at("18:30"), 1, 8)).toBe("B C D 20:30 21:00 21:30 E 23:00");
  // Backwards a step lands one millisecond before an edge, hence 21:59 and not 22:00.
  expect(walk(at("22:30"), -1, 7)).toBe("21:59 21:29 20:59 D C B A");
});

test("a cell tells how long its programme still runs, else what it is", () => {
  const film = { ...show("Le Phare", "20:00", "21:00"), g: "film" };
  const text = (t: string) => cellText(film, "20–21", at(t));
  expect([text("19:59"), text("20:00"), text("20:59:50"), text("21:00")]).toEqual([
    "20–21 · Film",
    "20–21 · encore 60 min",
    "20–21 · encore 1 min",
    "20–21 · Film",
  ]);
});
