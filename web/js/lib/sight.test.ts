/*
 * Checks that accents, composed or decomposed, don't hide adult names.
 */
import { expect, test } from "vitest";
import { soundsAdult } from "./sight";

test("adult names are known by their words, whatever accents they have and however those are written", () => {
  const names = [
    "Adultes",
    "Film érotique",
    "ÉROTIQUE".normalize("NFD"),
    "Erótica",
    "Erótica".normalize("NFD"),
  ];
  expect(names.filter((name) => !soundsAdult(name))).toEqual([]);
  // "Essex" passes the quick pattern by its "sex"; only `isAdultName` can refuse it.
  expect(["Rôtisserie", "Erotomania", "Essex"].filter(soundsAdult)).toEqual([]);
});
