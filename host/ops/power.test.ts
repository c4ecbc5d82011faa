/*
 * Checks on fake time that the one-second look in `power` reports a jump of the uptime, but no
 * jump of the date.
 */
import os from "node:os";
import { afterEach, expect, test, vi } from "vitest";
import type { Host } from "../room";
import { room } from "./power";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("pages hear of the end of a standby within a second, and of a clock that was set nothing", () => {
  vi.useFakeTimers({ now: 0 });
  let asleep = 0;
  // Uptime runs along with performance.now until `asleep` adds an hour that the latter never saw.
  vi.spyOn(os, "uptime").mockImplementation(() => (performance.now() + asleep) / 1000);
  const heard: unknown[] = [];
  room({ emit: (...what: unknown[]) => heard.push(what), onClose() {} } as unknown as Host);
  // The clock was put right.
  vi.setSystemTime(3_600_000);
  vi.advanceTimersByTime(5000);
  expect(heard).toEqual([]);
  asleep = 3_600_000;
  vi.advanceTimersByTime(1000);
  expect(heard).toEqual([["power:event", "resume"]]);
});
