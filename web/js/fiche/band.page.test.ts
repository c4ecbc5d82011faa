/*
 * Checks that a backdrop which failed to load can be asked for again, and that a sheet drops the
 * colours of its previous poster.
 */
import { expect, test, vi } from "vitest";
import { $, html, make } from "../util";
import { heroHtml, setBackdrop, softBg } from "./band";

/** A small picture of one colour. */
function picture(colour: string): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 20, height: 30 });
  const surface = canvas.getContext("2d")!;
  surface.fillStyle = colour;
  surface.fillRect(0, 0, 20, 30);
  return canvas.toDataURL();
}

test("a picture that couldn't be had is tried again, and each poster leaves its own colours only", async () => {
  const D = make(html`<section>${heroHtml()}</section>`);
  document.body.append(D);
  const red = picture("#c02020");
  // Only the first decoding fails; the second call with the same address then has to load it
  // afresh.
  vi.spyOn(HTMLImageElement.prototype, "decode").mockRejectedValueOnce(new Error());
  expect([await setBackdrop(D, red), await setBackdrop(D, red), !!$(".big", D)]).toEqual([false, true, true]);

  await softBg(D, red);
  expect(D.style.getPropertyValue("--deep")).toMatch(/^#/);
  // Grey gives no main colour, so `--deep` is cleared and not set again.
  await softBg(D, picture("#808080"));
  expect(D.style.getPropertyValue("--deep")).toBe("");
});
