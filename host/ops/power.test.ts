import { afterEach, expect, test, vi } from "vitest";
import type { Host } from "../room";
import { room } from "./power";

afterEach(() => void vi.useRealTimers());

test("pages hear of the end of a standby within a second, and of a slow moment nothing", () => {
  vi.useFakeTimers({ now: 0 });
  const heard: unknown[] = [];
  room({ emit: (...what: unknown[]) => heard.push(what), onClose() {} } as unknown as Host);
  vi.setSystemTime(20_000);
  vi.advanceTimersByTime(5000);
  expect(heard).toEqual([]);
  vi.setSystemTime(3_600_000);
  vi.advanceTimersByTime(1000);
  expect(heard).toEqual([["power:event", "resume"]]);
});
