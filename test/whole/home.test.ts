/*
 * Looks at the rows of the PC's home on one page that the three tests share: whether they keep
 * their places through a reload, whether a film goes on from its card, and whether the rows come
 * back without a network. The last test makes the provider and the outside hang up, and nothing
 * here undoes that, so it has to stay last.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { visit } from "../outside/remote";
import { type Program, press, pressUntil, reload, startProgram } from "../program";
import { viewer } from "../provider";

/* The home of the PC face, for somebody who has watched for a while. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { user: "demo", atHome: true, today: true, ffmpeg: false });
  program.running.past = viewer(program.provider);
  ({ page } = program);
  await page.goto(program.running.host.origin);
});
// If the start failed, program is unset and there is nothing to close.
afterAll(() => program?.close());

interface Shown {
  __vyn: { S: { o: { homeLast?: string[] } } };
}
const first = (row: string) => page.locator(`[data-row="${row}"] .hc[data-id]`).first();
/** Where each row stands, and whether it has cards. */
const rows = () =>
  page.$$eval(".home-row", (all) =>
    all.map((el) => {
      // offsetTop is a place in the layout, so scrolling doesn't change it.
      const { dataset, offsetTop } = el as HTMLElement;
      return { id: dataset["row"], top: offsetTop, full: !!el.querySelector("[data-id]") };
    }),
  );

test("what the device knows stands at once, and the rest comes to its place", async () => {
  for (const row of ["cont", "live", "sport", "because", "top10", "foryou", "mylist", "queue"])
    await first(row).waitFor({ state: "attached" });
  // It notes what there is once all has come.
  await page.waitForFunction(() => (globalThis as unknown as Shown).__vyn.S.o.homeLast?.includes("foryou"));
  await reload(page);
  await first("cont").waitFor();
  // Taken as soon as the first row has cards, while later ones may still be empty. The comparison
  // below leaves out full and asks for the same rows at the same heights.
  const before = await rows();
  await first("foryou").waitFor({ state: "attached" });
  await expect.poll(async () => (await rows()).every(({ full }) => full)).toBe(true);
  expect((await rows()).map(({ id, top }) => [id, top])).toEqual(before.map(({ id, top }) => [id, top]));
});

test("by keyboard a film goes on where it was left, and is the first to go on with then", async () => {
  // A text such as S2E5 marks an episode, so those cards are passed over.
  const film = page.locator('[data-row="cont"] .hc:has(.pb)', { hasNotText: /S\d+E\d+/ }).first();
  const id = await film.getAttribute("data-id");
  await first("cont").focus();
  const chosen = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset["id"]);
  await pressUntil(page, "ArrowRight", async () => (await chosen()) === id);
  // Redrawn under it, the card keeps the focus.
  await page.evaluate(() => dispatchEvent(new Event("vyn:home")));
  // Enter goes to whatever has the focus, so it opens the film only if the redrawn card kept it.
  await press(page, "Enter");
  await page.waitForSelector("body.pl");
  // A film begun anew would be near 0 here.
  await expect.poll(() => page.$eval("video", (v) => v.currentTime)).toBeGreaterThan(30);
  await press(page, "Escape");
  await expect.poll(() => first("cont").getAttribute("data-id")).toBe(id);
  // The player, which hid it, gives the focus back.
  expect(await chosen()).toBe(id);
});

test("without a network the home is as it was", async () => {
  const before = (await rows()).map(({ id }) => id);
  await program.provider.fail({ how: "hangup" });
  await visit(program.outside, "-").fail({ how: "hangup" });
  await reload(page);
  await first("foryou").waitFor({ state: "attached" });
  // Only rows with cards are counted now, against all the rows from before: an empty one fails
  // just as a lost one does.
  await expect
    .poll(async () => (await rows()).filter(({ full }) => full).map(({ id }) => id))
    .toEqual(before);
});
