/*
 * Checks that an hour added to both clocks between two timers comes out of `slept`.
 */
import os from "node:os";
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("under Windows, whose clocks all run on during a standby, late timers tell of it", async () => {
  vi.useFakeTimers({ now: 0 });
  let asleep = 0;
  const { now } = performance;
  vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + asleep);
  vi.spyOn(os, "uptime").mockImplementation(() => performance.now() / 1000);
  vi.stubGlobal("process", { ...process, platform: "win32" });
  // Loaded only now, because the module reads the platform and starts its timer on loading.
  const { slept } = await import("./clock");
  vi.advanceTimersByTime(10_000);
  expect(slept()).toBe(0);
  asleep = 3_600_000;
  vi.advanceTimersByTime(1000);
  // The late timer finds 3,601,000 ms gone and takes off its own 1,000.
  expect(slept()).toBe(3_600_000);
});
