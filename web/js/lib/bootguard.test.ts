/*
 * Drives the launch log through a storage held in a `Map`. `bootStart` counts the launches already
 * pending and then adds its own, and `bootOk` empties the log. Damaged contents and a storage that
 * throws must both still let the start go on.
 */
import { expect, test } from "vitest";
import { bootOk, bootStart } from "./bootguard";

const NOW = 1_700_000_000_000;
const MIN = 60_000;

function storage(text?: string) {
  const kept = new Map(text === undefined ? [] : [["vynBoot", text]]);
  return {
    getItem: (k: string) => kept.get(k) ?? null,
    setItem: (k: string, v: string) => void kept.set(k, v),
    times: (): number[] => JSON.parse(kept.get("vynBoot")!),
  };
}

test.each([
  [[1, 5, 14], { fails: 3, safe: true }],
  [[1, 5, 15], { fails: 2, safe: false }],
  [[-3, 2], { fails: 2, safe: false }],
])("launches %j minutes ago give %j", (ages, state) => {
  // The window is strict: a launch exactly 15 minutes old no longer counts, which turns 3 fails
  // into 2. One dated in the future, after a clock change, still counts.
  expect(bootStart(storage(JSON.stringify(ages.map((m) => NOW - m * MIN))), NOW)).toEqual(state);
});

test("the fourth launch in a row plays safe, and one that lasted ends the series", () => {
  const st = storage();
  // Each launch sees only those before it, so the fourth is the first to find 3 pending.
  const safe = [0, 1, 2, 3].map((i) => bootStart(st, NOW + i).safe);
  expect(safe).toEqual([false, false, false, true]);
  bootOk(st);
  expect(bootStart(st, NOW + 4)).toEqual({ fails: 0, safe: false });
});

test("the ten newest launches are kept", () => {
  const st = storage(JSON.stringify(Array.from({ length: 10 }, (_, i) => NOW - 10 + i)));
  // The count is taken before the log is cut: 10 were pending, and adding this one pushes out the
  // oldest, `NOW - 10`.
  expect(bootStart(st, NOW).fails).toBe(10);
  expect(st.times()).toEqual(Array.from({ length: 10 }, (_, i) => NOW - 9 + i));
});

test.each(["{", '{"a":1}', "null"])("a damaged log (%s) never stops the start", (text) => {
  expect(bootStart(storage(text), NOW).fails).toBe(0);
});

test("a storage that refuses everything is ignored", () => {
  const refuse = () => {
    throw new DOMException("full", "QuotaExceededError");
  };
  expect(bootStart({ getItem: refuse, setItem: refuse }, NOW)).toEqual({ fails: 0, safe: false });
});
