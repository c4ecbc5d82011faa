/*
 * Runs the scan over thirty channels with a network whose cut is counted in questions asked, not
 * in time, so the scan's looks and repeated tests use the cut up too.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scan } from "./deadscan";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Channels 1 to 30, of which those that end with 7 are dead, with a network that is away from one question to another. */
async function check(away: number, back: number, at: number) {
  let asked = 0;
  const found = scan(
    Array.from({ length: 30 }, (_, i) => i + 1),
    {
      at,
      pause: 0,
      answers: async (n) => {
        const cut = asked >= away && asked < back;
        asked++;
        await new Promise((go) => setTimeout(go, 10));
        return !cut && n % 10 !== 7;
      },
      told() {},
      stop: new AbortController().signal,
    },
  );
  await vi.runAllTimersAsync();
  return found;
}

test.each([
  ["in the middle", 10, 20],
  ["at the start", 0, 15],
])("a short cut of the network %s makes no channel dead", async (_, away, back) => {
  for (const at of [1, 3]) {
    const { dead, done, lost } = await check(away, back, at);
    expect([dead.sort((a, b) => a - b), done, lost]).toEqual([[7, 17, 27], 30, false]);
  }
});

// The first twelve questions test channels 1 to 12, so 7 is rightly found dead. The failures from
// 13 on are put back when the looks fail too, and the last look ends the scan.
test("a network that stays away ends the check, and only what was found before counts", async () => {
  const { dead, lost } = await check(12, Number.POSITIVE_INFINITY, 2);
  expect([dead, lost]).toEqual([[7], true]);
});
