/*
 * Hydrates one button twice: the first pass removes `data-ic`, so the second adds no drawing.
 */
import { expect, test } from "vitest";
import { draw, html, hydrate } from "./util";

test("each icon of the markup is drawn once", () => {
  draw(document.body, html`<button data-ic="play" data-s="24">Lire</button>`);
  hydrate();
  hydrate();
  expect(document.querySelectorAll("button > svg[width='24'] *")).toHaveLength(1);
});
