/*
 * Pairs of title and category go through the genre rules, with cases where both texts, or two
 * rules, compete.
 */
import { expect, it } from "vitest";
import { genreOf } from "./genre";

// "Cinéma jeunesse" is for kids because that rule stands before the film one. "Magazine" fits no
// category rule, so the title decides.
it.each([
  ["Journal", "Sport", "sport"],
  ["Le 20h", "", "info"],
  ["", "Cinéma jeunesse", "kids"],
  ["", "Talk-show", "ent"],
  ["", "Documentaire animalier", "doc"],
  ["", "TÉLÉFILM", "film"],
  ["", "Ski nautique", "sport"],
  ["", "Skipper", ""],
  ["Film du dimanche", "Magazine", "film"],
  ["Filmographie", "", ""],
  ["Ligue1 : journée 12", undefined, "sport"],
  ["Edition speciale", undefined, "info"],
  ["L'Édition spéciale", undefined, "info"],
  ["", "Comédie dramatique", ""],
  ["Les matchs", undefined, ""],
  ["Pat'Patrouille", undefined, "kids"],
])("%s (%s): %s", (title, category, genre) => {
  expect(genreOf(title, category)).toBe(genre);
});
