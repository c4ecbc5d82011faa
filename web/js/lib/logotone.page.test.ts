/*
 * Puts logos on a real page and waits until `watchLogos` has dressed their tiles. The work starts
 * at a load event and goes on at idle moments, so looks are polled for. The queue and the drawing
 * surface are shared, so the order of the tiles counts.
 */
import { expect, inject, test, vi } from "vitest";
import { watchLogos } from "./logotone";

function logo(color: string): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 40, height: 40 });
  const surface = canvas.getContext("2d")!;
  surface.fillStyle = color;
  surface.fillRect(0, 0, 40, 40);
  return canvas.toDataURL();
}

function tile(src: string): HTMLElement {
  const card = Object.assign(document.createElement("div"), { className: "card lc" });
  const box = Object.assign(document.createElement("div"), { className: "lg" });
  box.append(Object.assign(new Image(), { src }));
  card.append(box);
  document.body.append(card);
  return box;
}

test("a logo that arrives gives its tile a look, after one that can't be read too", async () => {
  watchLogos(document);
  const foreign = tile(`${inject("provider").url}/logo/1.png`);
  // Once it has arrived, it comes before the red one: reading it fails and drops the surface, and
  // red needs a new one.
  await vi.waitFor(() => expect(foreign.querySelector("img")!.naturalWidth).toBeGreaterThan(0));

  const red = tile(logo("#c02010"));
  await vi.waitFor(() => expect(red.className).toBe("lg lt-fill"));
  expect(red.style.getPropertyValue("--lbg")).toBe("#c02010");
  expect(red.parentElement!.style.getPropertyValue("--tint")).toBe("192,32,16");
  expect(foreign.className).toBe("lg");

  // The tile goes on to another channel.
  red.querySelector("img")!.src = logo("#808080");
  await vi.waitFor(() => expect(red.style.getPropertyValue("--lbg")).toBe("#808080"));
  // Grey has a saturation of 0, hence no tint, and the card loses "tinted".
  expect(red.parentElement!.className).toBe("card lc");

  // Also on a page that is never idle.
  vi.stubGlobal("requestIdleCallback", (work: IdleRequestCallback) =>
    setTimeout(work, 0, { didTimeout: true, timeRemaining: () => 0 }),
  );
  // With no time remaining, `didTimeout` still lets `pass` measure one logo a turn.
  const blue = tile(logo("#1020c0"));
  await vi.waitFor(() => expect(blue.style.getPropertyValue("--lbg")).toBe("#1020c0"));
});
