import { expect, test } from "vitest";
import { type Move, moveFav } from "./itemrules";

// b and d are favourites that this view doesn't show; x is shown and no favourite.
test.each<[id: string, to: Move, fav: string | undefined]>([
  ["c", "up", "cabde"],
  ["c", "down", "abdec"],
  ["e", "first", "eabcd"],
  ["a", "last", "bcdea"],
  ["a", "up", undefined],
  ["x", "up", undefined],
])("%s %s", (id, to, fav) => {
  expect(moveFav([..."abcde"], [..."axce"], id, to)?.join("")).toBe(fav);
});
