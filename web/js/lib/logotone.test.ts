/*
 * Feeds `classify` tiny pictures made of a border and an inside, so that each row of the table
 * reaches one of its outcomes without a canvas.
 */
import { expect, test } from "vitest";
import { classify } from "./logotone";

type Pixel = [red: number, green: number, blue: number, alpha: number];
const CLEAR: Pixel = [0, 0, 0, 0];
const RED: Pixel = [220, 30, 20, 255];

/** An 8 × 8 picture: its border, and what lies within. */
const picture = (border: Pixel, inside = border): number[] =>
  Array.from({ length: 64 }, (_, i) => (i % 8 && i % 8 < 7 && i > 7 && i < 56 ? inside : border)).flat();

// A clear border is 28 of 64 pixels, far over the 4% that an opaque logo may have. Black inside it
// has a lightness of 0, under 0.42, hence "light"; grey 200 has about 0.78.
test.each([
  [
    "an opaque square",
    picture([250, 250, 250, 255], RED),
    1,
    { k: "fill", bg: "#fafafa", tint: "220,30,20" },
  ],
  ["an opaque wide one", picture(RED), 3, { k: "pad", bg: "#dc1e14", wide: true, tint: "220,30,20" }],
  ["an opaque high one", picture([9, 9, 9, 255]), 0.5, { k: "pad", bg: "#090909" }],
  ["a dark drawing", picture(CLEAR, [0, 0, 0, 255]), 2.5, { k: "light", wide: true }],
  ["a light drawing, grey", picture(CLEAR, [200, 200, 200, 255]), 1, { k: "" }],
  ["nothing to see", picture(CLEAR), 3, { k: "" }],
  ["no pixels", [], 1, { k: "" }],
])("the tile of %s", (_, pixels, ratio, look) => {
  expect(classify(pixels, 8, 8, ratio)).toEqual(look);
});
