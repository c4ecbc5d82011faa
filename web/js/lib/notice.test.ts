/*
 * Checks each outcome of `placeOf` for one page, one notice and four windows.
 */
import { expect, test } from "vitest";
import { placeOf } from "./notice";

// The notice needs 60 + 2 × 20 = 100 pixels of height. Beside the high window 1440 - 1000 - 40 =
// 400 are left, more than the 240 required.
test.each([
  ["a small one", { top: 300, right: 1000, bottom: 600 }, "own"],
  ["a high one", { top: 20, right: 1000, bottom: 880 }, 400],
  ["a low one that takes the width", { top: 200, right: 1430, bottom: 880 }, "top"],
  ["one that takes everything", { top: 0, right: 1440, bottom: 900 }, "own"],
])("a notice keeps clear of a window: %s", (_, window, place) =>
  expect(placeOf(window, { w: 1440, h: 900 }, { w: 500, h: 60 }, 20, 240)).toBe(place),
);
