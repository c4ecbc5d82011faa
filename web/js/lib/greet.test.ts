/*
 * Checks words, picture and name of a greeting against fixed times. These carry no zone, so they
 * are read as local time, as `greeting` reads its hours, and the results hold in any time zone.
 */
import { expect, test } from "vitest";
import { firstName, greeting, slot, whoIsGreeted } from "./greet";

// The seed's parity picks the word: on the evening of 20 December it is 810400 + 372 + 20 + 7 * 7
// = 810841, odd, hence the second word; a day later it is even. The 18th is a Friday, festive only
// from 18:00.
test.each([
  ["2026-12-20T21:00", "Bonne soirée Ana", "🌆"],
  ["2026-12-21T21:00", "Bonsoir Ana", "🌆"],
  ["2026-12-20T12:30", "Bon appétit Ana", "🍽️"],
  ["2026-12-18T20:00", "Bonne soirée Ana", "🎉"],
  ["2026-12-18T17:59", "Re-bonjour Ana", "🌤️"],
  ["2026-12-24T08:00", "Bien réveillé Ana", "🎄"],
  ["2026-12-31T17:59", "Bon après-midi Ana", "🌤️"],
  ["2026-12-31T18:00", "Bonsoir Ana", "🎉"],
  ["2026-10-31T16:00", "Bon après-midi Ana", "🎃"],
])("%s: %s %s", (time, title, emoji) => {
  expect(greeting("Ana", new Date(time))).toEqual({ title, emoji });
});

test("the night begins at 23 and ends at 5", () => {
  expect([4, 5, 11, 12, 14, 18, 22, 23].map(slot)).toEqual([
    "night",
    "morning",
    "morning",
    "noon",
    "afternoon",
    "evening",
    "evening",
    "night",
  ]);
});

test("a first name is what an account's name begins with", () => {
  expect(["  jean-luc dupont ", " ", null, "a".repeat(25)].map(firstName)).toEqual([
    "Jean-luc",
    "",
    "",
    `A${"a".repeat(19)}`,
  ]);
});

test("the first profile may choose how it is greeted, the others have their names", () => {
  const [a, b] = ["Principal", "Léa"].map((name, i) => ({ id: `p${i}`, name, color: "" })) as [never, never];
  expect(whoIsGreeted([a, b], b, "Chef", "Anne Morel")).toBe("Léa");
  expect(whoIsGreeted([a, b], a, " Chef ", "Anne Morel")).toBe("Chef");
  // Without a choice the account's first name counts, then the profile's own. A lone profile's
  // name is not used, which leaves nothing.
  expect([whoIsGreeted([a, b], a, "", "anne Morel"), whoIsGreeted([a, b], a), whoIsGreeted([a], a)]).toEqual([
    "Anne",
    "Principal",
    "",
  ]);
});
