/*
 * Checks on a faked clock that a time once heard runs on after the device's clock is set back.
 */
import { afterEach, expect, test, vi } from "vitest";
import { HOUR, MINUTE } from "../../js/lib/units";
import { hearTime, trueNow } from "./truetime";

afterEach(() => vi.useRealTimers());

test("a clock that a child puts back doesn't bring the evening back", () => {
  const evening = Date.UTC(2026, 9, 14, 19);
  vi.useFakeTimers({ now: evening - HOUR });
  hearTime(evening);
  // From 18:00 to 13:00 UTC; performance.now() doesn't jump along, so trueNow counts on by it.
  vi.setSystemTime(evening - 6 * HOUR);
  vi.advanceTimersByTime(5 * MINUTE);
  expect(trueNow()).toBe(evening + 5 * MINUTE);
});
