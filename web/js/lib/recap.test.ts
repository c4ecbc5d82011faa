/*
 * Feeds viewing through `addRecap` into one growing record, then reads it back as a year or a
 * month. The dates name no zone, so they are local time, as are the hours and days that get
 * counted.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import type { Recap } from "../types/state";
import { addRecap, fmtH, monthSummary, summary } from "./recap";

const item = (id: string): CatalogItem | null =>
  id === "gone"
    ? null
    : { id, name: id, logo: "", group: "", tvg: "", type: id[0] === "v" ? "film" : "live" };

/** Watches one title, `secs` from `date` on. */
const watched = (...list: [date: string, id: string, secs: number][]) =>
  list.reduce<Recap>(
    (r, [date, id, secs]) =>
      addRecap(r, "p0", id, "Ciné|Club", id[0] === "v" ? "film" : null, secs, new Date(date)),
    {},
  );

test("a year in short", () => {
  const r = watched(
    ["2026-03-02T21:00", "v1", 5400],
    ["2026-03-02T21:30", "gone", 1800],
    ["2026-05-01T13:00", "x1", 3600],
  );
  // The title without an item still counts in hours and groups, as live: 1800 + 3600 = 5400, but
  // isn't listed. Its group keeps its own bar, since the key is split at the first.
  expect(summary(r, "p0", 2026, item)).toMatchObject({
    hours: 3,
    days: 0.1,
    months: [0, 0, 2, 0, 1, 0, 0, 0, 0, 0, 0, 0],
    day: "lundi",
    when: "en soirée",
    month: "mars",
    films: [{ c: { id: "v1" }, s: 5400 }],
    live: [{ c: { id: "x1" }, s: 3600 }],
    groups: [
      { t: "film", g: "Ciné|Club", s: 5400 },
      { t: "live", g: "Ciné|Club", s: 5400 },
    ],
    share: { live: 50, film: 50, serie: 0 },
  });
});

test.each([
  [599, null],
  [600, 0],
])("%i seconds in a year", (secs, hours) => {
  expect(summary(watched(["2026-03-02T21:00", "x1", secs]), "p0", 2026, item)?.hours ?? null).toBe(hours);
});

// Minutes are rounded before hours are split off: 7180 s is 120 min, so 2 h 0.
test.each([
  [299, null],
  [7180, { hours: 2, mins: 0 }],
  [7160, { hours: 1, mins: 59 }],
])("%i seconds in December, seen from January", (secs, time) => {
  // The 600 s in January reach both thresholds, so 2024 goes. 599 s in 2029 are too few to drop
  // other years, and 299 s in April to drop January.
  const r = watched(
    ["2024-06-01T10:00", "x0", 9],
    ["2025-12-31T10:00", "x1", secs],
    ["2026-01-01T00:00", "x2", 600],
    // The clock was wrong.
    ["2029-05-01T00:00", "x2", 599],
    ["2026-04-01T00:00", "x2", 299],
  );
  const month = monthSummary(r, "p0", new Date("2026-01-01T12:00"), true, item);
  if (time) expect(month).toMatchObject({ ...time, label: "décembre 2025", days: 1, live: [{ s: secs }] });
  else expect(month).toBeNull();
  expect(Object.keys(r.p0!)).toEqual(["2025", "2026", "2029"]);
  expect(Object.keys(r.p0![2026]!.mm)).toEqual(["0", "3"]);
});

// Titles gain a second each, so the 31 dropped are x0 to x30.
test("the 91st title leaves the 60 most watched", () => {
  const r = watched(
    ...Array.from(
      { length: 91 },
      (_, i) => ["2026-03-02T21:00", `x${i}`, 10 + i] as [string, string, number],
    ),
  );
  expect(Object.keys(r.p0![2026]!.it)).toEqual(Array.from({ length: 60 }, (_, i) => `x${i + 31}`));
});

test("durations in words", () => {
  // Minutes never fall below 1, and hours are rounded: 1.5 gives 2.
  expect([20, 3599, 5400].map(fmtH)).toEqual(["1 min", "60 min", "2 h"]);
});
