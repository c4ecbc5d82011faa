/*
 * Checks which channels `phoneRows` gives a phone and in what order: favourites first when nothing
 * is typed, otherwise those that fit by name, number or category.
 */
import { expect, test } from "vitest";
import { NAMES, TYPED } from "../../../test/typed";
import { phoneRows } from "./remotelist";

const list = [
  { id: "a", n: "La Une", g: "Belgique", f: 0, no: 1 },
  { id: "b", n: "Canal 12", g: "France", f: 1, no: 12 },
  { id: "c", n: "Arte", g: "France", f: 0, no: 0 },
  { id: "d", n: "Sport 1", g: "Sport", f: 1, no: 40 },
] as const;

// "1" finds `a` by its number, `b` and `d` by their names. "0" finds `c` alone, as 40 is not
// compared digit by digit.
test.each([
  ["", "bdac"],
  ["  FRANCE ", "bc"],
  // A number is the whole number; a name may hold it anywhere.
  ["1", "abd"],
  ["40", "d"],
  ["0", "c"],
  ["rien", ""],
])("a phone that typed %o sees %o", (typed, ids) => {
  const seen = phoneRows(list, typed).map((c) => c.id);
  expect(seen.join("")).toBe(ids);
});

test.each(TYPED)("$typed finds on a phone what it finds elsewhere", ({ typed, found, first }) => {
  const all = NAMES.map((n) => ({ id: n, n, g: "FR | Divers", f: 0, no: 0 }) as const);
  const fits = (most?: number) => phoneRows(all, typed, most).map(({ n }) => n);
  expect(fits()).toEqual(found);
  // Ranking happens only when more fit than `most` allows, so a limit of 1 shows which comes
  // first.
  expect(fits(1)[0]).toBe(first);
});

test("a phone finds a channel by its own name too, and by its category", () => {
  const all = [{ id: "a", n: "Ma chaîne", o: "|FR| L'Équipe", g: "FR | Cinéma", f: 0, no: 0 } as const];
  for (const typed of ["equipe", "ma chaine", "cinema", "fr"]) expect(phoneRows(all, typed)).toEqual(all);
});
