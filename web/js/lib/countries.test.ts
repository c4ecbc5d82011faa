/*
 * Checks how a country code is read from a category name, and how categories are grouped and
 * counted by country.
 */
import { expect, test } from "vitest";
import { countriesOf, NAMES, tagOfGroup } from "./countries";

test("a category tells its country wherever providers put the code", () => {
  // Only a code listed in NAMES ends the search: VOD isn't, so the brackets are tried next and
  // give DE.
  const tags: Record<string, string> = {
    "FR| SPORT": "FR",
    "┃BE┃ Infos": "BE",
    "Cinéma [FR]": "FR",
    "Films (USA)": "US",
    "GB : News": "UK",
    "DE ➾ HEVC": "DE",
    "  ARB - Series": "AR",
    "FR Émissions": "FR",
    // The first code is none, the second is.
    "VOD | Action [DE]": "DE",
    "Fr Cinéma": "",
    "FR cinéma": "",
    "XX | Sport": "",
    "FRANCE | Sport": "",
    "Sport FR": "",
  };
  expect(Object.fromEntries(Object.keys(tags).map((name) => [name, tagOfGroup(name)]))).toEqual(tags);
  // Aliases such as GB and USA count too, so a new entry changes this number.
  expect(Object.keys(NAMES)).toHaveLength(50);
  expect(NAMES["LAT"]).toBe("Amérique latine");
});

test("countries come with their categories, the largest first", () => {
  // The two FR groups add up to 8 and pass DE with 5; "Autres" has no code and is left out despite
  // its 50.
  const groups = [
    { name: "DE | A", n: 5 },
    { name: "FR | B", n: 4 },
    { name: "Autres", n: 50 },
    { name: "FR | C", n: 4 },
  ];
  expect(countriesOf(groups)).toEqual([
    { tag: "FR", n: 8, groups: [groups[1], groups[3]] },
    { tag: "DE", n: 5, groups: [groups[0]] },
  ]);
});
