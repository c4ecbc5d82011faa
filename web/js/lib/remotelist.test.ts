import { expect, test } from "vitest";
import { phoneRows } from "./remotelist";

const list = [
  { id: "a", n: "La Une", g: "Belgique", f: 0, no: 1 },
  { id: "b", n: "Canal 12", g: "France", f: 1, no: 12 },
  { id: "c", n: "Arte", g: "France", f: 0, no: 0 },
  { id: "d", n: "Sport 1", g: "Sport", f: 1, no: 40 },
] as const;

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
