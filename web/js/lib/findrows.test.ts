/*
 * Searches a handful of settings rows with single words and whole sentences, and compares the
 * positions of the rows found, in their own order.
 */
import { expect, test } from "vitest";
import { findRows, searchable } from "./findrows";

const rows = [
  "Synchronisation du son : le son est en retard de 50 ms",
  "Couleurs personnalisées",
  "Volume principal",
  "Films HDR",
  "Chaînes en double",
  "Masquer des chaînes : ce que vous ne voulez plus voir",
  "Son 5.1",
  "Bande-annonce en fond",
  "Animations de l'interface",
].map((text, i) => ({ i, text: searchable(text) }));
const synonyms = {
  son: "volume",
  "4k": "double hd",
  cacher: "masquer",
  pub: "bande-annonce",
  rame: "animations",
};

// For "son", rows 0 and 6 have the word and row 2 its synonym, 102 each; "personnalisées" only
// contains it, 100, and drops out. "le" is searched although it is a filler, as nothing else was
// typed.
test.each([
  ["son", [0, 2, 6]],
  ["SON ", [0, 2, 6]],
  ["perso", [1]],
  ["sonnal", [1]],
  ["Mon son est en retard !", [0]],
  ["4K", [3, 4]],
  ["Chaine", [4, 5]],
  ["cacher l'écran des chaînes", [5]],
  ["je ne veux plus voir ces chaînes", [5]],
  ["5.1", [6]],
  ["le", [0]],
  ["pub", [7]],
  ["ça rame", [8]],
  ["constructor", []],
  ["", []],
])("« %s »", (typed, found) => {
  expect(findRows(rows, typed, synonyms).map(({ i }) => i)).toEqual(found);
});
