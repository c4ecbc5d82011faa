/*
 * Checks how raw guide lists become tidy ones, and how these are searched for a moment. Times are
 * written as minutes from a fixed start and turned back into minutes for comparing, so a row reads
 * as plain spans. The search runs on lists that went through tidying first, since it relies on
 * their order and ends.
 */
import { expect, it } from "vitest";
import { isEmptyTitle, nowNext, tidy } from "./epgtidy";

/** Minutes after some midnight. */
const at = (m: number) => 1_700_000_000_000 + m * 60_000;
/**
 * The title defaults to the start minute, so results can name an entry by it. An end not after the
 * start counts as open.
 */
const p = (s: number, e: number, t = `${s}`) => ({ s: at(s), e: at(e), t });
const spans = (list: { s: number; e: number }[]) =>
  list.map((x) => [x.s, x.e].map((t) => (t - at(0)) / 60_000));

it.each([
  [
    "puts in order",
    [p(60, 120), p(0, 60)],
    [
      [0, 60],
      [60, 120],
    ],
  ],
  [
    "keeps one for each slot",
    [p(0, 60), p(0.5, 60), p(60, 90)],
    [
      [0, 60],
      [60, 90],
    ],
  ],
  [
    "lets neighbours overlap a little",
    [p(0, 63), p(59, 120)],
    [
      [0, 63],
      [59, 120],
    ],
  ],
  ["drops a shifted copy", [p(0, 70), p(60, 120)], [[0, 70]]],
  [
    "doesn't believe in a programme of years",
    [p(0, 9e6), p(60, 120)],
    [
      [0, 60],
      [60, 120],
    ],
  ],
  [
    "closes open ends",
    [p(0, 0), p(45, 45), p(90, 0)],
    [
      [0, 45],
      [45, 90],
      [90, 150],
    ],
  ],
  [
    "doesn't close one by its own copy",
    [p(0, 0), p(0.5, 60), p(60, 90)],
    [
      [0, 60],
      [60, 90],
    ],
  ],
  ["drops what tells nothing", [p(0, 60, "|FR| TBA"), p(60, 90, "---"), { s: 0, e: 9, t: "A" }, null], []],
  ["takes anything", "no list", []],
])("%s", (_, list, result) => {
  // Open ends get closed by writing to an entry, which must be a copy: the given list has to equal
  // this snapshot afterwards.
  const before = structuredClone(list);
  expect(spans(tidy(list))).toEqual(result);
  expect(list).toEqual(before);
});

it("takes the country off a title", () => {
  const list = ["|FR| Le film", "[ UK) News", "|fr| Jeu"].map((t, i) => p(i * 60, i * 60 + 60, t));
  expect(tidy(list).map((x) => x.t)).toEqual(["Le film", "News", "|fr| Jeu"]);
});

it("knows the titles that mean nothing", () => {
  const empty = ["", " N/A ", "Pas d’information", "...", "??", "To Be Announced", undefined];
  expect(empty.filter((t) => !isEmptyTitle(t))).toEqual([]);
  // The pattern must cover the whole title, so an empty phrase with more behind it still counts as
  // a title.
  expect(["TBA 2", "-.-", "Sans titre fixe"].filter(isEmptyTitle)).toEqual([]);
});

it("finds what is on and what follows, with a gap and with neighbours that overlap", () => {
  const list = tidy([p(0, 63), p(60, 64), p(62, 100), p(130, 160)]);
  // At 61 two entries are on and the earlier one wins; at 63 it has ended, as ends are exclusive.
  const names = [-1, 0, 61, 63, 99, 100, 159, 160].map((m) => {
    const { now, next } = nowNext(list, at(m));
    return [now?.t, next?.t];
  });
  expect(names).toEqual([
    [undefined, "0"],
    ["0", "60"],
    ["0", "60"],
    ["60", "62"],
    ["62", "130"],
    [undefined, "130"],
    ["130", undefined],
    [undefined, undefined],
  ]);
});
