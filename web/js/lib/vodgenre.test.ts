/*
 * Checks how a search text becomes a genre, and how genres and new releases are picked out by
 * category names. The items differ only in name and category, as the results hang on these two.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { newGroupOf, providerNew } from "./pnew";
import { genreOf, ofGenre } from "./vodgenre";

const film = (name: string, group: string): CatalogItem => ({
  id: `v${name}`,
  type: "film",
  name,
  group,
  logo: "",
  tvg: "",
});

// The whole text must be a word of the genre, give or take a final "s", so a phrase finds nothing.
test.each([
  ["SF", "science-fiction"],
  ["Science-Fiction", "science-fiction"],
  ["horreurs", "horreur"],
  ["film d'horreur", undefined],
  ["", undefined],
])("« %s » names the genre %s", (text, name) => {
  expect(genreOf(text)?.name).toBe(name);
});

test("a genre takes the categories in which its word begins one, each title once", () => {
  const items = [
    film("Le Dîner", "FR| Comédies françaises"),
    film("Hamlet", "Tragicomédie"),
    film("Le Diner", "COMEDY"),
    film("Brazil", "COMEDY"),
  ];
  // "Tragicomédie" has the word inside, not at a start. "Le Diner" is the same title as "Le
  // Dîner", and the first one met stays.
  expect(ofGenre("comédie", items).map((c) => c.name)).toEqual(["Le Dîner", "Brazil"]);
  expect(ofGenre("comédie", items, { max: 1 })).toHaveLength(1);
  expect(ofGenre("poterie", items)).toEqual([]);
  // "war" has under four letters, so no letter may follow it.
  expect(ofGenre("guerre", [film("Le Train", "WARNER BROS"), film("Le Pont", "US | WAR")])).toHaveLength(1);
});

test("new releases are found by the name of their category", () => {
  const items = [
    film("A", "NEWS"),
    film("B", "New York"),
    film("C", "DERNIÈRES SORTIES"),
    film("D", "New York"),
  ];
  expect(newGroupOf(items)).toBe("New York");
  expect(newGroupOf([items[0]!, items[2]!])).toBe("DERNIÈRES SORTIES");
  expect(newGroupOf([items[0]!])).toBe("");
  expect(providerNew(items, 30, (c) => c.name !== "B")).toEqual({ group: "New York", items: [items[3]] });
});
