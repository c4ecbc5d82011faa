/*
 * Checks what settle keeps in place, replaces or leaves out, with a second field on the rows to
 * tell an old one from its successor.
 */
import { expect, test } from "vitest";
import { settle } from "./settle";

const rows = (text: string, from = "") => text.split(" ").map((id) => ({ id, from }));
const read = (list: { id: string; from: string }[]) => list.map(({ id, from }) => id + from).join(" ");

test.each([
  ["what is new comes below what was seen", "a b c", "x a y b z c", "a b", "a b x y z c"],
  ["nothing seen yet: everything has its own place", "a b", "b x a", "", "b x a"],
  ["what has gone leaves its place", "a b c", "a c", "c", "a c"],
  ["a row that was passed counts as seen", "a b c", "c b a", "b", "a b c"],
])("%s", (_, before, now, seen, expected) => {
  // An empty `seen` splits into one empty id, which no row has, so the depth is 0.
  expect(read(settle(rows(before), rows(now), new Set(seen.split(" ")), () => false))).toBe(expected);
});

test("a row that holds keeps what it shows, for as long as it is there", () => {
  // c is third, so the depth is 3: b counts as passed, and c itself has gone.
  const shown = settle(rows("a b c", "1"), rows("a b d", "2"), new Set("ac"), ({ id }) => id !== "b");
  expect(read(shown)).toBe("a1 b2 d2");
});

test("what a row still holds isn't shown again by the one that has it now", () => {
  const row = (id: string, title: string) => ({ id, title });
  const now = [row("because", "A"), row("because2", "B"), row("top", "C")];
  // The held title B bars because2, but not C.
  const shown = settle([row("because", "B"), row("top", "C")], now, new Set(["because"]), () => true);
  expect(shown.map(({ id, title }) => id + title)).toEqual(["becauseB", "topC"]);
});
