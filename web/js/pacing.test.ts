/*
 * Runs upToDate on generators of known length: the short one ends within the first call, the long
 * ones wait for a promise that the test itself releases.
 */
import { expect, test, vi } from "vitest";
import { upToDate, workAfter } from "./pacing";

function* sum(list: readonly number[]): Generator<void, number> {
  let all = 0;
  for (const n of list) {
    all += n;
    yield;
  }
  return all;
}
const long = (n: number) => Array<number>(1000).fill(n);

test("short work is done at once, long work in turns, and the last result stands in meanwhile", async () => {
  let rested = () => {};
  workAfter(() => new Promise((done) => (rested = done)));
  const ready = vi.fn();
  const total = upToDate(sum, ready);
  expect(total([1, 2])).toBe(3);

  const [first, second] = [long(1), long(2)];
  expect([total(first), total(first)]).toEqual([3, 3]);
  // Another list takes its place before it is done.
  expect(total(second)).toBe(3);
  await vi.waitFor(() => {
    // Each turn asks for a new promise, so the release is repeated until the work is done.
    rested();
    expect(ready).toHaveBeenCalledTimes(1);
  });
  await total.settled();
  expect([total(second), ready.mock.calls.length]).toEqual([2000, 1]);
});
