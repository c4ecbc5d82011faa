/*
 * Runs catalogue names, titles and plots through the title functions, mostly as tables of input
 * and expected result. The cases come in pairs that lie close together, one on either side of a
 * rule: a number that is a year or part of the title, a word that is a tag or not, a hit that is
 * near enough or not.
 */
import { expect, test } from "vitest";
import { cleanTitle, isEnglish, numbered, sameTitle, titleInfo, tmdbBest } from "./title";

// The variants stand in the order in which they are added: the whole title, the part before a
// colon and the rest, what precedes a season or episode, and the title without its last number.
// "French" goes before a tag or at the end, but stays before an ordinary word.
test.each([
  [
    "|FR| Avatar : La Voie de l'eau (2022) 4K",
    "2022",
    ["Avatar : La Voie de l'eau", "Avatar", "La Voie de l'eau"],
  ],
  ["Dune 2 (2024)", "2024", ["Dune 2", "Dune"]],
  ["The Storm 2026", "2026", ["The Storm"]],
  ["NYC: Taxi S01E03", "", ["NYC: Taxi S01E03", "NYC", "Taxi S01E03", "NYC: Taxi"]],
  ["xy | Le Titre", "", ["Le Titre"]],
  ["(2019) FR: Le Titre", "2019", ["Le Titre"]],
  ["Lupin Saison 2 [ 2021 ) MULTI -", "2021", ["Lupin Saison 2", "Lupin", "Lupin Saison"]],
  ["Dune web-dl x264 H.265 (12021) (2100)", "", ["Dune"]],
  ["Karla | 2025 | 8.3", "2025", ["Karla"]],
  ["Marées - 2019", "2019", ["Marées"]],
  ["A Wrinkle In Time 2018 1080p", "2018", ["A Wrinkle In Time"]],
  ["The.Greatest.Showman.2017.1080p", "2017", ["The Greatest Showman"]],
  ["Wreck It Ralph 2012.", "2012", ["Wreck It Ralph"]],
  ["Blade Runner 2049", "", ["Blade Runner 2049", "Blade Runner"]],
  ["Dune 2021 (2021) FRENCH HD", "2021", ["Dune"]],
  ["Dune (2021) VFI Blu-Ray", "2021", ["Dune"]],
  ["The French Dispatch (2021)", "2021", ["The French Dispatch"]],
])("titleInfo(%j)", (name, year, variants) => {
  expect(titleInfo(name)).toEqual({ title: variants[0], year, variants });
});

// Title and year must stand side by side in the name, and the year just once: "Dune 2021 (2021)"
// has it twice, and "Marées - 2019" has a dash between.
test.each([
  ["FR| Wonder Woman 1984 HD", "Wonder Woman 1984"],
  ["The Storm 2026", "The Storm 2026"],
  ["Wonder Woman 1984 (2020)", ""],
  ["Dune 2021 (2021)", ""],
  ["Marées - 2019", ""],
  ["Blade Runner 2049", ""],
  ["1917", ""],
])("the year of %j may be a number of its title: %j", (name, whole) => expect(numbered(name)).toBe(whole));

test("a name without title keeps the raw one", () => {
  // Nothing is left of "4K" as a tag, and "X" is too short for a variant, so both fall back to the
  // raw name.
  expect(titleInfo(" 4K ")).toEqual({ title: "4K", year: "", variants: [] });
  expect(titleInfo("X").title).toBe("X");
  expect(titleInfo(undefined)).toEqual({ title: "", year: "", variants: [] });
});

test("a title for a sentence has no words of quality and language", () => {
  expect(["Dune 4K HDR MULTI", "Vfx [VOSTFR] HD-1", "HD"].map(cleanTitle)).toEqual(["Dune", "Vfx-1", ""]);
});

test.each([
  ["Dune", "Dune (film)", true, true],
  ["dune", "Dune : Deuxième partie", true, false],
  ["Dune Part Two", "Dune", false, false],
  ["Dune", "Dunes", false, false],
  ["", "Dune", false, false],
  ["Élan", "Elan (a) (b (c) ", true, false],
])("sameTitle(%j, %j)", (query, found, same, exact) => {
  // In the last row the remark dropped runs from "(b" to the end, which leaves "elan a": it goes
  // on after "elan", so it isn't exact.
  expect([sameTitle(query, found), sameTitle(query, found, true)]).toEqual([same, exact]);
});

test("English plots are told from French ones", () => {
  expect(isEnglish("The man and his dog are on the road to the sea")).toBe(true);
  // Three English words would do, but five words in all are too few.
  expect(isEnglish("The man and his dog")).toBe(false);
  // Three English words against six French ones: 3 isn't more than 6 × 1.5.
  expect(isEnglish("Un homme et son chien on the road to la mer dans le nord")).toBe(false);
  expect(isEnglish(undefined)).toBe(false);
});

test("TMDB's hit is taken only when it is the title sought", () => {
  const hit = (id: number, name: string, year: number, kind = "movie", slug = "") => ({
    id,
    name,
    year,
    kind,
    slug,
  });
  const hits = [
    hit(1, "Heart of the Storm", 2026),
    hit(2, "Storm 2026", 2026, "movie", "storm 2026"),
    hit(3, "The Storm", 2026, "tv"),
    hit(4, "The Storm", 2026),
    hit(5, "Autre", 0, "movie", "Fast & Furious"),
  ];
  const best = (title: string, year: number, list = hits) => tmdbBest(list, "movie", [title], year)?.id;
  // For 2026, hit 4 scores 3 and hit 2, whose name matches without its year, scores 2. 2029 is
  // more than a year off for both.
  expect([best("The Storm", 2026), best("The Storm", 2029), best("The Storm", 0)]).toEqual([4, undefined, 4]);
  // Without hit 4 the near match is taken. Hit 5 matches by its slug, and its year 0 counts as
  // unknown.
  expect([best("Storm", 2026, hits.slice(0, 3)), best("Les Fast and Furious", 2001)]).toEqual([2, 5]);
  expect(best("Coeur de dragon", 0, [hit(6, "Cœur de dragon", 1996)])).toBe(6);
  expect(tmdbBest(null, "movie", null, 0)).toBeNull();
});
