/*
 * Lays the top bar out in a browser at a range of window widths and measures it after each change
 * of tab. The page is started once, its fonts are awaited because the width of the words depends
 * on them, and only then is the bar fitted. Each test starts from the same three items and one
 * source, and puts the window back to 1440 by 900 at its end.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { click, desktop, item, reset } from "../../../test/desktop";
import { fitBar } from "../lib/fitbar";
import { $, $$ } from "../util";

const ch = (["live", "film", "serie"] as const).map((type, n) => item(`c${n}`, `Titre ${n}`, { type }));
const srcs = [{ id: "a", kind: "xt" as const, name: "", h: "http://tv.example", at: 1, on: true }];

beforeAll(async () => {
  globalThis.rec = {};
  await desktop();
  await document.fonts.ready;
  fitBar($("#top"), 6);
});
beforeEach(() => reset({ ch, srcs }));

const box = (el: Element) => el.getBoundingClientRect();

/**
 * Settles in the second frame from now, so that what a click scheduled for the next frame is drawn
 * before anything is measured.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

test("from tab to tab the tabs keep their words and their places, and the last button is in the window", async () => {
  for (const width of [684, 768, 1024, 1180, 1242, 1280, 1366, 1536]) {
    await page.viewport(width, 700);
    await vi.waitFor(() => expect(innerWidth).toBe(width));
    const places = new Set<string>();
    for (const tab of ["home", "live", "film", "serie", "fav"]) {
      click(`#tabs [data-t="${tab}"]`);
      await frame();
      // The left edges of all tabs make one string, so a single tab that moves by a pixel adds a
      // second entry to the set.
      places.add(String($$("#tabs button").map((el) => Math.round(box(el).left))));
      expect([width, tab, $$("#tabs span").every((el) => el.offsetWidth)]).toEqual([width, tab, true]);
      expect(box($("#bProf")!).right, `${width} px, ${tab}`).toBeLessThanOrEqual(width);
    }
    expect([width, [...places]]).toEqual([width, [expect.any(String)]]);
  }
  await page.viewport(1440, 900);
});

test("in a small window the last button is there while something is recorded", async () => {
  $("#bRec")!.classList.add("busy");
  await page.viewport(456, 410);
  await vi.waitFor(() => expect(innerWidth).toBe(456));
  for (const tab of ["live", "film", "serie"]) {
    click(`#tabs [data-t="${tab}"]`);
    await frame();
    expect(box($("#bProf")!).right, tab).toBeLessThanOrEqual(456);
  }
  await page.viewport(1440, 900);
});
