/*
 * Checks two lists made from the same films: the top of the last sixty days, and the new titles.
 * `finish` runs both to their end. Ages count back from a fixed `NOW`, so the real clock has no
 * part in the results.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { newTitles } from "./pnew";
import { finish } from "./steps";
import { top10 } from "./top10";
import { DAY } from "./units";

const NOW = 1000 * DAY;
/** A film named by its id, added so many days ago. */
const film = (name: string, days: number, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: name,
  type: "film",
  name,
  group: "",
  logo: "",
  tvg: "",
  added: NOW - days * DAY,
  ...more,
});
const rated = (rating: number) => ({ rating });
const names = (items: CatalogItem[]) => items.map((c) => c.name);

const RECENT = [
  film("Aube", 1, rated(10)),
  film("Brume", 2, rated(10)),
  film("Cendres", 3),
  film("Aube 4K", 0, rated(10)),
  film("FR - Dune (1984)", 50, rated(6)),
  film("Dune (2021)", 5, rated(8)),
  film("Écume", 4, rated(7)),
  film("Falaise", 61, rated(10)),
  film("Givre", 2),
];

test("popular titles lead the top, then the best rated; versions and remakes count once", () => {
  const ranks = new Map([
    ["Cendres", 7],
    ["Écume", 2],
    ["Falaise", 0],
  ]);
  // Falaise has the best rank but is 61 days old, and Givre has neither mark nor rank. Aube and
  // Aube 4K both have 10, so the later one stands for the title.
  expect(names(finish(top10(RECENT, { ranks, now: NOW })))).toEqual([
    "Écume",
    "Cendres",
    "Aube 4K",
    "Brume",
    "Dune (2021)",
  ]);
  // Without Écume four titles remain, one short of the least that makes a top.
  expect(
    names(finish(top10(RECENT, { ranks, now: NOW, max: 5, keep: (c) => (c.name === "Écume" ? null : c) }))),
  ).toEqual([]);
});

const rules = { own: 3, newest: 2, isNew: (c: CatalogItem) => !!c.added && c.added > NOW - 7 * DAY };
const shown = (c: CatalogItem) => (c.name === "Brume" ? null : c);
const inGroup = (n: number) => RECENT.map((c, i) => ({ ...c, group: i < n ? "Nouveautés" : "Drames" }));

test.each<[what: string, items: CatalogItem[], kids: boolean, want: string[]]>([
  ["the provider's own new titles, in his order", inGroup(6), false, ["Aube", "Cendres", "FR - Dune (1984)"]],
  ["what came last, where he has none", inGroup(0), false, ["Aube 4K", "Givre"]],
  [
    "for children whatever is theirs, unless he has enough of it",
    inGroup(6),
    true,
    ["Aube 4K", "Givre", "Cendres", "Écume", "Dune (2021)", "FR - Dune (1984)", "Falaise"],
  ],
])("new titles are %s", (_, items, kids, want) => {
  // In the first case age doesn't matter: the Dune of 50 days counts, while Aube 4K gives way to
  // Aube, which is listed earlier.
  const { items: found } = finish(newTitles(items, shown, rules, kids));
  expect(names(found)).toEqual(want);
});
