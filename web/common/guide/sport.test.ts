/*
 * Moves a faked clock past a match's end, then past the two-minute limit, comparing the titles
 * shown with how often programmes were asked for.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { sportNow } from "./sport";

afterEach(() => vi.useRealTimers());

test("the list of matches is read every two minutes, and never shows one that is over", () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 1e12 });
  const MINUTE = 60_000;
  const match = (from: number, to: number, t: string): Programme => ({
    s: 1e12 + from * MINUTE,
    e: 1e12 + to * MINUTE,
    t,
  });
  const channels: CatalogItem[] = [{ id: "x1", name: "Foot 1", group: "", logo: "", tvg: "" }];
  const programmes = vi.fn(() => [match(-90, 1, "PSG - OM"), match(1, 100, "Nice - Lens")]);
  // One object for all calls: another would have the list made anew and spoil the count.
  const guide = {};
  const shown = () => sportNow(channels, programmes, guide).map(({ p }) => p.t);
  expect(shown()).toEqual(["PSG - OM", "Nice - Lens"]);
  vi.setSystemTime(1e12 + 1.5 * MINUTE);
  // After 90 seconds the kept list still holds the match that ended at minute 1; only the filter
  // on its end drops it.
  expect([shown(), programmes.mock.calls.length]).toEqual([["Nice - Lens"], 1]);
  vi.setSystemTime(1e12 + 3 * MINUTE);
  // 180 seconds exceed the 120 allowed, so the programmes are read again.
  expect([shown(), programmes.mock.calls.length]).toEqual([["Nice - Lens"], 2]);
});
