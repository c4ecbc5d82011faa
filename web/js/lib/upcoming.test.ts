/*
 * Checks the lookup of followed series, and how their next episodes are sorted and dated, without
 * a network. `tmdb` answers in the place of the service, and `refresh` returns a new cache that
 * the tests pass to the next call. Time moves only through the `now` that each call gets, so a
 * test can step over the 20 hours during which an answer stays fresh.
 */
import { expect, test, vi } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { HOUR } from "./units";
import { dayLabel, refresh, type UpcomingCache, upcoming } from "./upcoming";

/**
 * It must be 20 hours or more from zero: a series not yet in the cache counts as looked up at 0,
 * and would otherwise not be due.
 */
const NOW = 1_000 * HOUR;
const series = (n: number): CatalogItem => ({
  id: `s${n}`,
  type: "serie",
  name: `Série ${n}`,
  logo: "",
  group: "",
  tvg: "",
});
const list = Array.from({ length: 30 }, (_, i) => series(i));
const titleOf = (title: string) => ({ title, year: "" });

/** Knows every series under the number in its name; each has an episode on the day that `air` tells. */
const tmdb = (air = "2026-12-24") =>
  vi.fn(async (url: string) => {
    const { pathname, searchParams } = new URL(url);
    if (pathname.endsWith("/search/tv")) {
      // Six characters are cut, "Série " with its space, which leaves the number.
      const n = Number(searchParams.get("query")?.slice(6));
      // Série 7 has no match. The others get a second result, which must be passed over for the
      // first.
      return { results: n === 7 ? [] : [{ id: 100 + n }, { id: 1 }] };
    }
    return {
      status: "Canceled",
      next_episode_to_air: { air_date: air, season_number: 3, episode_number: 4, name: "Fin" },
    };
  });

test("followed series are looked up a few at a time, each after 20 hours and under its known number", async () => {
  let cache: UpcomingCache = {};
  const sizes: number[] = [];
  for (let pass = 0; pass < 4; pass++) {
    cache = await refresh(tmdb(), "k", list, cache, titleOf, NOW);
    sizes.push(Object.keys(cache).length);
  }
  // A pass takes 12 series at most. The fourth finds nothing due, as the clock hasn't moved.
  expect(sizes).toEqual([12, 24, 30, 30]);
  expect(cache["s3"]).toEqual({
    tid: 103,
    next: { d: "2026-12-24", s: 3, e: 4, t: "Fin" },
    ended: true,
    at: NOW,
  });
  // A series that isn't found is remembered too, so that it isn't searched for at each pass.
  expect(cache["s7"]).toEqual({ tid: 0, next: null, at: NOW });

  const again = tmdb();
  await refresh(again, "k", [series(3)], cache, titleOf, NOW + 19 * HOUR);
  expect(again).not.toHaveBeenCalled();
  await refresh(again, "k", [series(3)], cache, titleOf, NOW + 21 * HOUR);
  expect(again.mock.calls.map(([url]) => new URL(url).pathname)).toEqual(["/3/tv/103"]);
});

test("those looked up longest ago come first, and one that fails keeps nobody waiting", async () => {
  let cache: UpcomingCache = {};
  const found = new Map<string, number>();
  const ask = async (url: string) => {
    const { pathname, searchParams } = new URL(url);
    if (searchParams.get("query") === "Série 1") throw new Error("HTTP 429");
    found.set(pathname, (found.get(pathname) ?? 0) + 1);
    return tmdb()(url);
  };
  // A failure is dated 20 hours back: Série 1 is due again at once, but in the second pass the 18
  // series without a date still go before it.
  for (let pass = 0; pass < 8; pass++)
    cache = await refresh(ask, "k", list, cache, titleOf, NOW + pass * 12 * HOUR);
  const times = list.map((_, n) => found.get(`/3/tv/${100 + n}`) ?? 0);
  // The second fails, and the eighth has no number.
  expect(times.flatMap((n, i) => (n < 2 ? i : []))).toEqual([1, 7]);
});

test("what can't be looked up stays as it was known", async () => {
  const cache = await refresh(tmdb(), "k", list.slice(0, 2), {}, titleOf, NOW);
  const fails = async (url: string) => {
    // Only s0 fails. It keeps its old episode, while s1 gets the new date in the same pass.
    if (url.includes("/tv/100")) throw new Error("HTTP 429");
    return tmdb("2027-01-01")(url);
  };
  const next = await refresh(fails, "k", list.slice(0, 2), cache, titleOf, NOW + 21 * HOUR);
  expect([next["s0"]?.next, next["s1"]?.next?.d]).toEqual([cache["s0"]!.next, "2027-01-01"]);
});

test("the nearest episode comes first, and a series stands once", () => {
  const known = (tid: number, d: string) => ({ tid, next: { d, s: 1, e: 1, t: "" }, at: 0 });
  const cache = {
    s0: known(1, "2026-12-30"),
    s1: known(2, "2026-12-24"),
    s2: known(1, "2026-12-30"),
    s3: known(3, "2026-12-23"),
    s4: { tid: 4, next: null, at: 0 },
  };
  // s2 has the same tid as s0, s3 is a day too late and s4 has no episode. An episode of today
  // still counts.
  expect(upcoming(list, cache, "2026-12-24").map(({ c }) => c.id)).toEqual(["s1", "s0"]);
});

test("days in words, whatever the hour", () => {
  for (const hour of ["00:00", "23:59"]) {
    const now = new Date(`2026-12-24T${hour}`);
    const days = ["2026-12-23", "2026-12-24", "2026-12-25"].map((d) => dayLabel(d, now));
    // From the midnight that began today to noon of each day it is -12, 12 and 36 hours, rounded
    // down to -1, 0 and 1 days. Anything under 1 reads as today.
    expect(days).toEqual(["aujourd'hui", "aujourd'hui", "demain"]);
    expect(dayLabel("2026-12-26", now)).toMatch(/^sam\.? 26 déc/);
  }
});
