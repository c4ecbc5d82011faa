/*
 * Checks what devices pass on to one another beside the settings: finds, reports and daily
 * documents. Times are handed in, counted from NOW. The finds go through cacheLocal, then
 * cacheApply on a second state, as they would between two devices.
 */
import { expect, test } from "vitest";
import { cacheApply, cacheLocal, cacheMerge } from "./sharecache";
import { keepSnap, listSnaps, snapText } from "./snaps";
import { mergeReps, repsFor } from "./syncreps";
import { DAY } from "./units";

const NOW = Date.UTC(2026, 5);

test("what one device found spares another the search", () => {
  const trailer = (id: string) => ({ id, lang: "fr", title: "t".repeat(100), src: "yt" });
  const found = { L: ["a", "b", "c"].map(trailer), at: NOW - 89 * DAY };
  const S = {
    trc: { film: found, old: { ...found, at: NOW - 90 * DAY }, none: { L: [], at: NOW } },
    otit: { t: ["Original", NOW] },
  };
  // An age of 89 days is under the limit of 90, exactly 90 isn't; `none` has an empty list and is
  // skipped.
  const cache = cacheLocal(S, NOW);
  expect(cache).toEqual({
    tr: {
      film: [
        found.at,
        [
          ["a", "fr", "t".repeat(70)],
          ["b", "fr", "t".repeat(70)],
        ],
      ],
    },
    ot: { t: [NOW, "Original"] },
  });

  // The empty search here is newer than the shared one, yet gives way; the title is as old as the
  // shared one and stays.
  const other = { trc: { film: { L: [], at: NOW } }, otit: { t: ["Mine", NOW] } };
  expect(cacheApply(other, cache)).toBe(true);
  expect(other.trc.film.L).toHaveLength(2);
  expect(other.otit.t).toEqual(["Mine", NOW]);
  expect(cacheApply(other, cache)).toBe(false);
});

test("the shared cache stays small, and knows nothing of what it was before", () => {
  // k250 is the oldest of 251 and falls out. Both maps date k0 alike, so the first one's empty
  // list stays.
  const many = Object.fromEntries(Array.from({ length: 251 }, (_, i) => [`k${i}`, [NOW - i, []]]));
  const merged = cacheMerge(
    { tr: many, ph: {} } as never,
    { tr: { k0: [NOW, [["x", "", ""]]], bad: 5 } } as never,
    NOW,
  );
  expect(Object.keys(merged)).toEqual(["tr", "ot"]);
  expect([Object.keys(merged.tr).length, "k250" in merged.tr, merged.tr["k0"]![1]]).toEqual([250, false, []]);
});

test("reports reach the other devices for a week", () => {
  const report = (id: string, at = NOW, o = {}) => ({ id, at, dev: "tv", text: id, ...o });
  const list = [report("a"), report("old", NOW - 8 * DAY), report("0", 0), null];
  const more = Array.from({ length: 6 }, (_, i) => report(`r${i}`, NOW - i - 1));
  // Seven reports are left once the old, the undated and the null are gone; r5, the oldest, goes
  // too.
  const merged = mergeReps(list, [report("a", NOW + 1), ...more], NOW);
  expect(merged.map((r) => r.id)).toEqual(["a", "r0", "r1", "r2", "r3", "r4"]);
  expect(merged[0]).toEqual({ id: "a", at: NOW, dev: "tv", devName: "", title: "Rapport", text: "a" });
  expect(repsFor(merged, "tv")).toEqual([]);
  expect(repsFor(merged, "pc", ["a"])).toHaveLength(5);
});

test("the first document of each day is kept for a week", async () => {
  let stored: unknown = "damaged";
  const get = async () => stored;
  const set = async (_: string, value: unknown) => (stored = value);
  const text = (day: number) => `${day}`.padEnd(20);
  // One letter short of the 20 that text() pads to: no document is kept.
  await keepSnap(get, set, "x".repeat(19), "me", NOW);
  expect(await listSnaps(get, "me")).toEqual([]);
  for (let day = 0; day < 8; day++)
    for (const hour of [1, 23])
      await keepSnap(get, set, text(day) + hour, "me", NOW + day * DAY + hour * 3_600_000);
  // Another account's documents of the same days are its own.
  await keepSnap(get, set, text(0), "you", NOW + 7 * DAY);
  expect(await listSnaps(get, "you")).toHaveLength(1);
  const kept = await listSnaps(get, "me");
  expect(kept.map((snap) => snap.d.slice(-2))).toEqual(["08", "07", "06", "05", "04", "03", "02"]);
  // Day 0 has gone, so the last of seven is day 1, with its text of 1 o'clock and not that of 23.
  expect([await snapText(get, kept[6]!.at), await snapText(get, NOW)]).toEqual([`${text(1)}1`, ""]);
});
