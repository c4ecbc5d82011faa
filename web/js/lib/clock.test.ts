import { expect, test } from "vitest";
import { makeClock } from "./clock";
import { HOUR, MINUTE } from "./units";

test("what a jump of the clock made due waits a minute for its correction, and everything else doesn't", () => {
  let steady = 0;
  let off = 0;
  const clock = makeClock(
    () => steady,
    () => 20 * HOUR + steady + off,
  );
  const look = (at: number) => [clock.due(at), clock.over(at)];
  expect(look(20 * HOUR)).toEqual([true, false]);
  steady = HOUR;
  expect(look(21 * HOUR)).toEqual([true, true]);
  // Two hours ahead, and put right again: what really is due comes all the same.
  off = 2 * HOUR;
  expect(look(22 * HOUR)).toEqual([false, false]);
  steady += 40_000;
  expect(look(22 * HOUR)).toEqual([false, false]);
  expect(look(21 * HOUR + 40_000)).toEqual([true, true]);
  off = 0;
  expect(look(22 * HOUR)).toEqual([false, false]);
  expect(clock.past(22 * HOUR)).toBe(false);
  steady += 50_000;
  expect(look(21 * HOUR + 90_000)).toEqual([true, true]);
  // This time it was wrong before.
  off = 2 * HOUR;
  expect(look(23 * HOUR)).toEqual([false, false]);
  steady += MINUTE;
  expect(look(23 * HOUR)).toEqual([true, true]);
  // What was over isn't to come again by a clock that is behind for a moment.
  off = 0;
  expect([clock.due(23 * HOUR), clock.past(23 * HOUR)]).toEqual([false, true]);
  off = 2 * HOUR;
  clock.look();
  steady += MINUTE;
  // A page's own clock stands still during a standby.
  off += 8 * HOUR;
  clock.slept();
  expect(look(31 * HOUR)).toEqual([true, true]);
});
