/*
 * Runs French texts through a small dictionary made for the test, so that no outcome depends on
 * the real translations. `known` has addBlock sort the entries into whole texts and patterns, then
 * gives both to translator, whose answer function the cases call. `plain` is tested apart, since
 * translator doesn't clean its input: " films" with its leading space finds nothing.
 */
import { expect, test } from "vitest";
import { addBlock, asIs, type Dictionary, type Entry, type Pattern, plain, translator } from "./translate";

function known(block: Entry[]) {
  const dict: Dictionary = Object.create(null);
  const patterns: Pattern[] = [];
  addBlock(dict, patterns, block);
  return translator(dict, patterns);
}

test("a text is translated whole, by the pattern that says most, or part by part", () => {
  // The order of entries counts. "{#1} films" and "{1} films" both have 6 fixed characters, and of
  // equals the first wins, so "1 234 films" isn't "any 1 234".
  const say = known([
    ["Films", "Movies", "Films"],
    ["3 films", "Three movies", "Drie films"],
    ["{#1} film", "{1} movie", "{1} film"],
    ["{#1} films", "{1} movies", "{1} films"],
    ["{1} films", "any {1}", "{1}"],
    ["Voir les {#1} films", "See {1} movies", "{1} films bekijken"],
    ["Échec : {1}", "Failed: {=1}", "Mislukt: {=1}"],
    ["« {1} » commence {2}", "{2}: “{1}”", "{2}: „{1}”"],
    ["délai dépassé", "timed out", "te traag"],
    ["{1} sur {2} à {3}", "{1} on {2} at {3}", "{1} op {2} om {3}"],
    ["À {#1}", "At {1}", "Om {1}"],
  ]);
  // Undefined means that no part was known. "0 film" fits the singular pattern, but none takes the
  // plural form with the same stem: "0 movies".
  const cases: [french: string, english: string | undefined][] = [
    ["Films", "Movies"],
    ["films", undefined],
    ["3 films", "Three movies"],
    ["1 234 films", "1 234 movies"],
    ["1 film", "1 movie"],
    ["0 film", "0 movies"],
    ["Voir les 7 films", "See 7 movies"],
    ["« $1 & {2} » commence à 20:00", "à 20:00: “$1 & {2}”"],
    // What fills a gap may be a name.
    ["« Films » commence demain", "demain: “Films”"],
    ["Échec : délai dépassé", "Failed: timed out"],
    ["Échec : délai dépassé.", "Failed: timed out."],
    ["Échec : ???", "Failed: ???"],
    ["Films · 12 films  ·  Drame", "Movies · 12 movies  ·  Drame"],
    ["Films\n\nÉchec : x", "Movies\n\nFailed: x"],
    [`3 films · ${asIs("Films")}`, `Three movies · ${asIs("Films")}`],
    [asIs("FR · Films"), undefined],
    // Nor are words of a name taken for those around it.
    [
      `${asIs("Zoom sur Paris · Films")} sur ${asIs("Films")} à 20:50`,
      `${asIs("Zoom sur Paris · Films")} on ${asIs("Films")} at 20:50`,
    ],
    ["À 20:50", "At 20:50"],
    ["À bout de souffle", undefined],
    ["constructor", undefined],
    [" films", undefined],
  ];
  // The French text stands on both sides so that a failure shows which case it was.
  for (const [french, english] of cases) expect([french, say(french, "en")]).toEqual([french, english]);
  expect(say("« X » commence demain", "nl")).toBe("demain: „X”");
});

test("spaces and line ends of a template don't count, those of a message do", () => {
  expect(plain("\n    Le titre\u00a0: une\n      suite  ")).toBe("Le titre : une suite");
  expect(plain("Un\nDeux\n\nTrois")).toBe("Un\nDeux\n\nTrois");
});
