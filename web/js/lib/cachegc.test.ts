/*
 * Runs the weekly cleaning on one state at three moments, so each call depends on what the last
 * one left. Entries without a date never grow old.
 */
import { expect, test, vi } from "vitest";
import { weekly } from "./cachegc";
import { DAY } from "./units";

const now = 1000 * DAY;

test("once a week, what is old or too numerous goes", () => {
  const numbered = (n: number) => Object.fromEntries(Array.from({ length: n }, (_, i) => [`k${i}`, 1]));
  const S = {
    trc: { old: { at: now - 30 * DAY - 1 }, kept: { at: now - 30 * DAY }, undated: {} },
    pph: { old: { geoAt: now - 61 * DAY } },
    rcm: null,
    tid: numbered(601),
    o: { ageC: numbered(1500), dead: { a: { at: now - 15 * DAY }, b: {} } },
  };
  const save = vi.fn();
  const clean = (at: number) => weekly(S, save, at);
  // Four go: `old` in `trc` and in `pph`, the first of 601 in `tid`, and `a` in `dead`. Exactly 30
  // days is still kept.
  expect(clean(now)).toBe(4);
  expect(Object.keys(S.trc)).toEqual(["kept", "undated"]);
  expect(Object.keys(S.tid)[0]).toBe("k1");
  expect(Object.keys(S.o.ageC)).toHaveLength(1500);
  expect(Object.keys(S.o.dead)).toEqual(["b"]);

  Object.assign(S.trc, { old: { at: 1 } });
  expect(clean(now + 6 * DAY)).toBe(0);
  // The new `old` goes, and `kept`, by now 37 days old. The call on day 6 saved nothing, hence two
  // saves.
  expect(clean(now + 7 * DAY)).toBe(2);
  expect(save).toHaveBeenCalledTimes(2);
});
