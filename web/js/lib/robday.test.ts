/*
 * Runs the day's list of cut channels against a Map in place of localStorage, with the clock
 * handed in, through its limit, its change of day and a store that fails.
 */
import { expect, test } from "vitest";
import { robAdd, robToday } from "./robday";
import { DAY } from "./units";

test("a channel that cut counts until the UTC day ends; the last 200 are kept", () => {
  const data = new Map<string, string>();
  const store = {
    getItem: (k: string) => data.get(k) ?? null,
    setItem: (k: string, v: string) => void data.set(k, v),
  };
  const now = Date.UTC(2026, 4, 1, 23, 59);
  for (let i = 0; i < 201; i++) robAdd(`x${i}`, store, now);
  expect([robToday("x0", store, now), robToday("x1", store, now), robToday("x200", store, now)]).toEqual([
    false,
    true,
    true,
  ]);
  // 120 s after 23:59 the UTC date differs, so the unchanged text counts for nothing.
  expect(robToday("x200", store, now + 120_000)).toBe(false);
  robAdd("x7", store, now + DAY);
  expect(JSON.parse(data.get("vyn-robday")!)).toEqual({ d: "2026-05-02", ids: ["x7"] });

  const full = {
    getItem: () => "{broken",
    setItem() {
      throw new Error("quota");
    },
  };
  robAdd("x1", full, now);
  expect(robToday("x1", full, now)).toBe(false);
});
