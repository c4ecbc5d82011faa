/*
 * Checks the evening queue, the count of new episodes and the marks on series, with lookups,
 * counts and pauses handed in so that nothing is fetched or waited for.
 */
import { expect, test, vi } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { takeNext, toggleQueued } from "./evening";
import { checkEpisodes, newlyMarked } from "./newepisodes";

const item = (id: string): CatalogItem => ({ id, type: "serie", name: id, group: "", logo: "", tvg: "" });

test("the queue goes on with the next title that is there", () => {
  // "a" is added at the end, then "b", already there, is taken out.
  const queue = ["a", "b"].reduce(toggleQueued, ["gone", "b"]);
  expect(queue).toEqual(["gone", "a"]);
  const find = (id: string) => (id === "gone" ? null : item(id));
  expect(takeNext([...queue, "c"], find)).toEqual({ c: item("a"), rest: ["gone", "c"] });
  expect(takeNext(["gone"], find)).toBeUndefined();
});

test("new episodes are those that came since the last good answer", async () => {
  const now: Record<string, number> = { more: 12, same: 3, fewer: 2, empty: 0, first: 40 };
  const found = vi.fn();
  // Only a rise over a known count is reported: 10 to 12 gives 2. An answer of 0 or a failure
  // keeps the old number, and "other", not asked about, stays.
  const counts = await checkEpisodes([...Object.keys(now), "fails"].map(item), {
    counts: { more: 10, same: 3, fewer: 5, empty: 9, fails: 7, other: 1 },
    async count({ id }) {
      if (id === "fails") throw new Error("injoignable");
      return now[id]!;
    },
    pause: async () => {},
    found,
  });
  expect(found.mock.calls).toEqual([[item("more"), 2]]);
  expect(counts).toEqual({ more: 12, same: 3, fewer: 2, empty: 9, first: 40, fails: 7, other: 1 });
});

test("a series is marked for two weeks, the latest first", () => {
  const DAY = 86_400_000;
  // "c" is two weeks and a millisecond old, just too old.
  expect(newlyMarked({ a: 7 * DAY, b: 20 * DAY, c: 6 * DAY - 1, d: 19 * DAY }, 20 * DAY)).toEqual([
    "b",
    "d",
    "a",
  ]);
});
