/*
 * Checks how long reports are kept and when two count as one, how often repeated cuts are told,
 * and what a crash is recognised by.
 */
import { expect, test } from "vitest";
import { cutWatch } from "./cuts";
import { add, boot, crashSig, fromCrash } from "./reports";
import { DAY, MINUTE } from "./units";

test("a report takes the place of its like from within the hour, and goes after three launches or a week", () => {
  // 160 characters, cut to 120 by `add`: the comparison has to use the cut title, or the like
  // would not be found.
  const title = `Coupures répétées : ${"chaîne ".repeat(20)}`;
  const first = add(undefined, { title }, 0);
  expect(add(first, { title }, 59 * MINUTE)).toHaveLength(1);
  expect(add(first, { title }, 61 * MINUTE).map((r) => r.at)).toEqual([61 * MINUTE, 0]);
  const kept = [1, 2, 3].reduce((list) => boot(list, 0), first);
  // The third launch still keeps it, the fourth doesn't; an age of exactly seven days is already
  // too old.
  expect([kept.length, boot(kept, 0).length, boot(first, 7 * DAY).length]).toEqual([1, 0, 0]);
  expect(fromCrash({ at: 0, msg: "?" }, "1.0.0")).toBeNull();
});

test.each([
  [[0, 60, 170], 1],
  [[0, 100, 180], 1],
  [[0, 100, 181], 0],
  [[0, 1, 2, 3, 4, 5], 1],
])("cuts at %o s are reported %i times", (seconds, times) => {
  const watch = cutWatch();
  const told = seconds.filter((s) => {
    // The same cuts on another name must not add to those of "x1".
    watch("other", s * 1000);
    return watch("x1", s * 1000);
  });
  expect(told).toHaveLength(times);
});

test("crashes that differ in their numbers only are one", () => {
  const trace = (n: number) => `\n TypeError: x is ${n}\n\n  at app.js:12:${n}\nmore`;
  // Empty lines go before three are taken, and only runs of four digits or more become "#", so 12
  // stays.
  expect(crashSig(trace(12_345))).toBe("TypeError: x is # | at app.js:12:# | more");
  expect(crashSig(trace(99_999))).toBe(crashSig(trace(12_345)));
});
