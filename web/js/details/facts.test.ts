/*
 * Checks the wording of days, versions and episodes without a page: rows pair an input with its
 * exact text, and small functions stand in for the stored positions.
 */
import { expect, test } from "vitest";
import { readSeasons } from "../lib/episodes";
import type { CatalogItem } from "../types/catalog";
import { niceDay, versionLabel, wayOn } from "./facts";

// Month 13 fits the pattern but gives no valid date, so the text stays as it was.
test("a day is told as people write it, and any other text as it is", () =>
  expect(["2026-09-03", "2026-13-03", "2013"].map(niceDay)).toEqual(["3 sept. 2026", "2026-13-03", "2013"]));

const film = (name: string, group: string): CatalogItem => ({
  ...{ id: "v1", type: "film", name, logo: "", group, tvg: "" },
});

test.each([
  ["FR - Le Phare 4K HDR", "", "4K HDR · FR"],
  ["Le Phare VOSTFR", "Films 1080p", "Full HD · VOSTFR"],
  ["Le Phare", "", "Standard"],
])("the version « %s » (%s) is %s", (name, group, label) =>
  expect(versionLabel(film(name, group))).toBe(label),
);

const list = [
  [1, 1],
  [1, 2],
  [2, 1],
].map(([s, n]) => ({ id: `${s}${n}`, s: s!, n: n!, title: "", url: `${s}${n}` }));
/** By episode: where it was left, of 100 s, and when. */
type Left = Record<string, [t: number, at: number]>;

// Of 100 s, 8 are too few to return to: `t` becomes 0 and the label names no time. 40 are kept,
// and 95 count as seen. Once the last episode is seen, the series starts over.
test.each<[Left, string, number, number]>([
  [{}, "Lecture · S1E1", 0, 0],
  [{ 12: [8, 1] }, "Reprendre · S1E2", 1, 0],
  [{ 11: [50, 1], 12: [40, 2] }, "Reprendre · S1E2 à 0:40", 1, 40],
  [{ 12: [95, 2], 21: [50, 1] }, "Épisode suivant · S2E1", 2, 0],
  [{ 21: [95, 3] }, "Lecture · S1E1", 0, 0],
])("after %j the series goes on with « %s »", (left, label, i, t) =>
  expect(
    wayOn(list, (url) => {
      const at = left[url];
      return at ? { t: at[0], d: 100, at: at[1] } : null;
    }),
  ).toEqual({ label, i, t }),
);

// Season 0 holds the extras and is put last. After episode 4 the series is therefore over, while
// extra 1 leads to extra 2.
test("a series begins with its story, which ends before the extras; who chose one goes on among them", () => {
  const eps = (...ids: number[]) => ids.map((id) => ({ id, episode_num: id }));
  const all = readSeasons({ episodes: { 0: eps(1, 2), 1: eps(3), 2: eps(4) } }, "", (e) => e).flatMap(
    (s) => s.eps,
  );
  const after = (id: string) =>
    wayOn(all, (url) => (url.startsWith(`/${id}.`) ? { t: 99, d: 100, at: 1 } : null))!.label;
  expect(["", "3", "4", "1"].map(after)).toEqual([
    "Lecture · S1E3",
    "Épisode suivant · S2E4",
    "Lecture · S1E3",
    "Épisode suivant · S0E2",
  ]);
});
