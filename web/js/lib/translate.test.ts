import { expect, test } from "vitest";
import { addBlock, asIs, type Dictionary, type Entry, type Pattern, plain, translator } from "./translate";

function known(...blocks: { of: Entry[]; replace?: boolean }[]) {
  const dict: Dictionary = Object.create(null);
  const patterns: Pattern[] = [];
  for (const { of, replace } of blocks) addBlock(dict, patterns, of, replace);
  return translator(dict, patterns);
}

test("a text is translated whole, by the pattern that says most, or part by part", () => {
  const say = known({
    of: [
      ["Films", "Movies", "Films"],
      ["3 films", "Three movies", "Drie films"],
      ["{#1} film", "{1} movie", "{1} film"],
      ["{#1} films", "{1} movies", "{1} films"],
      ["{1} films", "any {1}", "{1}"],
      ["Voir les {#1} films", "See {1} movies", "{1} films bekijken"],
      ["Échec : {1}", "Failed: {=1}", "Mislukt: {=1}"],
      ["« {1} » commence {2}", "{2}: “{1}”", "{2}: „{1}”"],
      ["délai dépassé", "timed out", "te traag"],
    ],
  });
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
    ["constructor", undefined],
    [" films", undefined],
  ];
  for (const [french, english] of cases) expect([french, say(french, "en")]).toEqual([french, english]);
  expect(say("« X » commence demain", "nl")).toBe("demain: „X”");
});

test("blocks that correct replace what is there, others only add", () => {
  const [a, b, c] = ["a", "b", "c"].map((t): Entry => ["Un", t, t]);
  expect(known({ of: [a!], replace: true }, { of: [b!], replace: true }, { of: [c!] })("Un", "en")).toBe("b");
});

test("spaces and line ends of a template don't count, those of a message do", () => {
  expect(plain("\n    Le titre\u00a0: une\n      suite  ")).toBe("Le titre : une suite");
  expect(plain("Un\nDeux\n\nTrois")).toBe("Un\nDeux\n\nTrois");
});
