/*
 * Feeds the helpers of a title's sheet with the spellings and gaps that providers' answers have,
 * and compares the text or address that comes out. The last test covers where playback resumes,
 * with the limits for television.
 */
import { expect, test } from "vitest";
import { backdropOf, epTitle, ficheBadges, ownTitle, pickLogo } from "./fiche";
import { resumeFrom, seen } from "./resume";
import { asIs } from "./translate";

test("the picture behind a sheet is the first address that can be one", () => {
  expect(backdropOf({ backdrop_path: ["", " http://tv.test/a.jpg "] })).toBe("http://tv.test/a.jpg");
  expect(backdropOf({ backdrop_path: [], backdrop: "https://tv.test/b c.jpg" })).toBe(
    "https://tv.test/b c.jpg",
  );
  expect([backdropOf({ backdrop_path: "http://nowhere" }), backdropOf(null)]).toEqual(["", ""]);
  // A page served safely shows no picture that comes unsafely, and this host has both ways.
  expect(backdropOf({ backdrop: "http://image.tmdb.org/t/p/w1280/c.jpg" })).toBe(
    "https://image.tmdb.org/t/p/w1280/c.jpg",
  );
});

test.each([
  ["La Nuit du nord - S02E10", ""],
  ["FR| La Nuit S2 E10 – Le Retour", "Le Retour"],
  ["Épisode 3", ""],
  ["Le Retour", "Le Retour"],
])("the episode « %s » is called « %s »", (title, own) => expect(ownTitle(title)).toBe(own));

// A number is a title of its own unless it is the episode's: "3" is dropped for episode 3, "24"
// stays. The decomposed "É" must still match the series' name, and "Sériephobie" must not lose its
// beginning.
test.each([
  ["S01E03 - Le retour", "3. Le retour"],
  ["Le retour S01E03", "3. Le retour"],
  ["Ma Série - Le retour", "3. Le retour"],
  ["MA SE\u0301RIE S01 E03", "Épisode 3"],
  ["Ma Sériephobie", "3. Ma Sériephobie"],
  ["Ma série : ep. 3", "Épisode 3"],
  ["3", "Épisode 3"],
  ["24", "3. 24"],
])("the sheet lists the episode « %s » as « %s »", (title, shown) =>
  expect(epTitle({ n: 3, title }, "Ma Série")).toBe(/^\d/.test(shown) ? asIs(shown) : shown),
);

test("the logo is French, else English, else without words, and never an SVG", () => {
  const logo = (file_path: unknown, iso_639_1?: string | null, vote_average?: number) => ({
    file_path,
    iso_639_1,
    vote_average,
  });
  // The SVG has the most votes of the French ones, 5.2 against 3 and none, so it would win if it
  // weren't left out before the sorting.
  const [french, better, drawn] = [
    logo("/fr.png", "fr"),
    logo("/fr2.png", "fr", 3),
    logo("/fr.SVG", "fr", 5.2),
  ];
  const [english, bare] = [logo("/en.png", "en", 9), logo("/x.png", null)];
  const file = (logos: unknown) => pickLogo(logos).replace("https://image.tmdb.org/t/p/w500/", "");
  expect([
    file([drawn, english, french, better]),
    file([drawn, bare, english]),
    file([bare, logo(null)]),
    file([drawn]),
    file(undefined),
  ]).toEqual(["fr2.png", "en.png", "x.png", "", ""]);
});

// The language badge comes last, and the short "VOST" is replaced by "VOSTFR" rather than shown
// beside it.
test.each([
  ["Dune MULTI VOSTFR 4K", "", ["4K", "MULTI", "VOSTFR"]],
  ["Dune VOST", "", ["VOSTFR"]],
  ["Dune", "Films VFF HD", ["HD", "VF"]],
  ["Dune", undefined, []],
])("%s (%s) has the badges %j", (name, group, badges) => expect(ficheBadges(name, group)).toEqual(badges));

test("a film goes on when it was begun and isn't over", () => {
  const ok = (t: number, d: number) => resumeFrom({ t, d, at: 0 }, 30, seen.tv) === t;
  // Of 100 s, 30 is too early and 31 enough; 93.9 still resumes, 94 counts as over. With a length
  // of 0 the end is unknown, so 500 resumes.
  expect([ok(30, 100), ok(31, 100), ok(93.9, 100), ok(94, 100), ok(500, 0)]).toEqual([
    false,
    true,
    true,
    false,
    true,
  ]);
});
