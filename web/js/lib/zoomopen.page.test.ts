/*
 * Checks the arithmetic of the growing poster on plain rectangles, then the copy itself in a real
 * page, and last the face of the screensaver. The copy is measured right after the call, before an
 * animation frame can move it.
 */
import { expect, test, vi } from "vitest";
import { saverHtml, saverPaint } from "./saverview";
import { moveTo, targetRect, zoomOpen } from "./zoomopen";

const rect = (left: number, top: number, width: number, height: number) => ({ left, top, width, height });

test("a poster grows to the sheet's own, or to the middle of the screen", () => {
  // A poster 20 wide is just too small to be a target, so the middle is taken: 1080 × 0.62 gives
  // 670 high, two thirds of that 447 wide, which leaves 737 to the left and 205 above.
  expect(targetRect(1920, 1080, rect(5, 6, 20, 300))).toEqual(rect(737, 205, 447, 670));
  expect(targetRect(1920, 1080, rect(5, 6, 200, 300))).toEqual(rect(5, 6, 200, 300));
  expect(moveTo(rect(10, 20, 100, 150), rect(210.4, 20, 250, 300))).toBe(
    "translate(200px, 0px) scale(2.5000, 2.0000)",
  );
});

test("one copy at a time lies exactly over its poster, also on a scaled page, and goes away", async () => {
  const poster = (style: string) => {
    const el = document.createElement("div");
    el.style.cssText = `position:absolute;${style}`;
    document.body.append(el);
    return el;
  };
  const copies = () => [...document.querySelectorAll("img")];
  const seen = poster("left:40px;top:30px;width:100px;height:150px");
  document.documentElement.style.setProperty("zoom", "0.5");
  // The second call has to remove the copy of the first, which would otherwise stay until its own
  // end.
  zoomOpen(seen, undefined, 100);
  zoomOpen(seen, undefined, 100);
  expect(copies()).toHaveLength(1);
  const [a, b] = [seen, copies()[0]!].map((el) => el.getBoundingClientRect());
  for (const side of ["left", "top", "width", "height"] as const) expect(b![side]).toBeCloseTo(a![side], 0);
  document.documentElement.style.removeProperty("zoom");
  await vi.waitFor(() => expect(copies()).toHaveLength(0));

  // Three posters that get no copy: one whose bottom edge lies at -50, above the screen, one
  // narrower than 20, and none at all.
  zoomOpen(poster("left:0;top:-200px;width:100px;height:150px"));
  zoomOpen(poster("left:0;top:0;width:15px;height:150px"));
  zoomOpen(null);
  expect(copies()).toHaveLength(0);
});

test("the screensaver shows the weather only when it is known", () => {
  vi.useFakeTimers({ now: new Date("2026-08-01T07:05:00") });
  const face = document.createElement("div");
  face.append(saverHtml());
  saverPaint(face);
  const line = face.querySelector<HTMLElement>(".svw")!;
  expect([line.hidden, face.querySelector(".svh")!.textContent]).toEqual([true, "07:05"]);
  expect(face.querySelector(".svd")!.textContent).toBe("Samedi 1 août");
  // The city arrives as text although it looks like a tag, and 21.6 is rounded to 22.
  saverPaint(face, { icon: "☀", t: 21.6, city: "<Liège>" }, true);
  expect([line.hidden, line.textContent]).toEqual([false, "☀22°<Liège>"]);
  vi.useRealTimers();
});
