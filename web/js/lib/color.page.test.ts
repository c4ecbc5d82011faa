/*
 * Draws posters on a canvas, passes them to posterColor as data URLs and compares the colour
 * found, or null where there is none.
 */
import { expect, test } from "vitest";
import { posterColor } from "./color";

/** A poster of one colour, but for a black frame and a small patch of another. */
function poster(color: string): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 96, height: 144 });
  const surface = canvas.getContext("2d")!;
  // A new context fills with black, which is too dark to count.
  surface.fillRect(0, 0, 96, 144);
  surface.fillStyle = color;
  surface.fillRect(8, 8, 80, 128);
  surface.fillStyle = "#00c000";
  surface.fillRect(40, 40, 20, 20);
  return canvas.toDataURL();
}

test("the dominant colour of a poster", async () => {
  expect(await posterColor(poster("#b04020"))).toBe("#b04020");
  // Grey has no saturation and is skipped, so the patch wins: 20 by 20 pixels, about 100 in the
  // half-size miniature, where 8 are enough.
  expect(await posterColor(poster("#808080"))).toBe("#00c000");
  expect(
    await posterColor("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>"),
  ).toBeNull();
  expect(await posterColor("data:image/png;base64,AAAA")).toBeNull();
  expect(await posterColor("")).toBeNull();
});
