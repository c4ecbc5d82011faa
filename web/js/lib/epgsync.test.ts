/*
 * Checks the comparison of guide and provider on made-up channels whose true shift is known. All
 * lists hang on one fixed moment, which also serves as the present, so no result depends on the
 * clock. The cases go from title keys to time differences, and then to the verdict built on both.
 */
import { expect, it } from "vitest";
import type { Programme } from "../types/guide";
import { analyze, deltas, titleKey } from "./epgsync";
import { MINUTE } from "./units";

const NOW = 1_700_000_000_000;
/** Programmes of an hour, the first on now. */
const list = (titles: string[], late = 0): Programme[] =>
  titles.map((t, i) => ({ s: NOW + (i * 60 + late) * MINUTE, e: NOW + (i * 60 + 60 + late) * MINUTE, t }));
const sample = (late: number, id = `c${late}`) => ({
  id,
  xml: list([`Un ${id}`, `Deux ${id}`], late),
  api: list([`UN ${id} (Direct)`, `deux ${id}`]),
});

it("compares titles by their letters", () => {
  expect(titleKey("Été : le match, EN DIRECT (HD)")).toBe("ete le match");
  expect(titleKey("Новости")).toBe("");
});

it("measures in quarters of an hour, and not by titles that come back", () => {
  const found = (minutes: number) => deltas(list(["Film"], minutes), list(["Film"])).map((x) => x.d);
  // 7.5 minutes round up to 15, -7.5 to a -0 that becomes 0, -52 to -45; 14 hours lie beyond the
  // reach of 13.
  expect([60, 7.5, -7.5, -52, 14 * 60].map(found)).toEqual([[60], [15], [0], [-45], []]);
  const news = deltas(list(["Journal", "Film", "Journal"]), list(["Journal"]));
  expect([news.length, news.common]).toEqual([0, 1]);
});

// A channel votes once for an offset, however many titles agree on it. Two of three votes pass the
// 60 % needed, two of four don't.
it.each([
  [[60, 60, 60], -60, true, 3],
  [[60, 60, 0], -60, true, 3],
  [[60, 60, 0, 0], null, false, 4],
  [[0, 0], 0, true, 2],
  [[60], null, false, 1],
  [[], null, false, 0],
])("votes %j: offset %s", (late, offsetMin, sure, matched) => {
  expect(
    analyze(
      late.map((m, i) => sample(m, `c${i}`)),
      NOW,
    ),
  ).toMatchObject({ offsetMin, sure, matched });
});

it("finds channels with another one's programmes, but never judges other scripts or a single programme", () => {
  const other = (id: string, xml: string[], api: string[]) => ({ id, xml: list(xml), api: list(api) });
  // Three of four votes make 60 sure, so "moved" with its 0 is out; "wrong" shares no title at
  // all.
  const { bad } = analyze(
    [
      ...["a", "b", "c"].map((id) => sample(60, id)),
      sample(0, "moved"),
      other("wrong", ["A1", "A2"], ["B1", "B2"]),
      other("short", ["A1"], ["B1", "B2"]),
      other("cyrillic", ["Новости", "Погода"], ["Вести", "Кино"]),
    ],
    NOW,
  );
  expect(bad).toEqual(["moved", "wrong"]);
});

it("calls a guide stale when half of the channels have nothing on", () => {
  // At -180 the guide's two hours end an hour before now. More than two channels must be live to
  // judge.
  const stale = (ended: number, of: number) =>
    analyze(
      Array.from({ length: of }, (_, i) => sample(i < ended ? -180 : 0, `c${i}`)),
      NOW,
    ).stale;
  expect([stale(2, 4), stale(1, 4), stale(2, 2)]).toEqual([true, false, false]);
});
