/*
 * Plays several pictures at once, first as cells in the page and then in a popup that takes the
 * film from the main window and gives it back. The tests run in order on one program and one page,
 * reach the player and the context through the page's global object, and compare with what the
 * provider saw. The popup is a page of its own, so its video is read directly there.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Ctx } from "../../web/js/app/ctx";
import type { Player } from "../../web/js/player";
import { type Program, reload, startDesktop } from "../program";

/* Several pictures: side by side in the page, and in a window of their own. */

declare const __vyn: { player: Player; ctx: Ctx };

const USER = "demo-windows";
let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startDesktop({ user: USER, connections: 4, ffmpeg: false });
  ({ page } = program);
});
afterAll(() => program?.close());

const rows = () => page.locator("#chs .c[data-id]");
const asked = async () => (await program.provider.asked(USER)).filter((a) => a.stream);

test("four channels play side by side, within the connections of the subscription", async () => {
  await rows().nth(0).click();
  await page.waitForFunction(() => __vyn.player.state === "playing");
  await rows().evaluateAll((all) => {
    const { ctx } = __vyn;
    for (const row of all.slice(0, 4))
      ctx.addToMultiview!(ctx.byId.get((row as HTMLElement).dataset["id"]!)!);
  });
  // Counts the videos that have got past their first second, so a cell that is there but stands
  // still doesn't count.
  const playing = () =>
    page.$$eval(".mv-cell video", (all) => all.filter((v) => (v as HTMLVideoElement).currentTime > 1).length);
  await expect.poll(playing).toBe(4);
  expect(await page.$$eval(".mv-cell video", (all) => all.map((v) => (v as HTMLVideoElement).muted))).toEqual(
    [false, true, true, true],
  );
  // Four connections are allowed, so the busiest request may have seen three others beside its
  // own: 3 + 1 = 4.
  expect(Math.max(...(await asked()).map((a) => a.others))).toBe(3);

  // The arrows choose who is heard, and Enter whom to see alone.
  await page.keyboard.press("ArrowRight");
  // Read before Enter, while the cells are still there to be asked.
  const name = await page.textContent(".mv-cell.on b");
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => __vyn.player.state === "playing");
  expect(await page.evaluate(() => __vyn.player.item!.name)).toBe(name);
  // The streams of the other three cells must end too, which the provider may notice a little
  // later.
  await expect.poll(() => program.provider.open()).toBe(1);
});

test("a detached film plays on while this window does something else, and comes back where it is by then", async () => {
  const film = `v${program.provider.samples.mp4}`;
  await page.evaluate((id) => __vyn.ctx.play(__vyn.ctx.byId.get(id)!, { pos: 60 }), film);
  await page.waitForFunction(() => __vyn.player.state === "playing" && __vyn.player.time() > 60);
  const name = await page.evaluate(() => __vyn.player.item!.name);
  // The wait begins before the popup is asked for; begun afterwards, it could miss the event.
  const opened = page.waitForEvent("popup");
  await page.evaluate(() => __vyn.ctx.popOut!());
  const popup = await opened;
  await popup.waitForSelector("video");
  // The film was started at 60 seconds, so passing 61 shows that the popup went on from there.
  await popup.waitForFunction(() => document.querySelector("video")!.currentTime > 61);
  expect(await popup.title()).toBe(`${name} – Vyn TV`);
  // Its address gives no password away.
  expect(new URL(popup.url()).hash).toBe("");
  expect(await page.evaluate(() => __vyn.player.item)).toBeNull();
  await page.keyboard.press("Control+3");
  await page.waitForSelector("#chs.grid .c");

  // Setting a value from code fires no event, so the change is announced by hand.
  await popup.$eval("#seek", (el) => {
    (el as HTMLInputElement).value = "110";
    el.dispatchEvent(new Event("change"));
  });
  await popup.waitForFunction(() => document.querySelector("video")!.currentTime > 110);
  // Also to a page that knows of it only from the one before.
  await reload(page);
  // Right after the reload the global object may not exist yet, and the film is known only once
  // the lists are there.
  await page.waitForFunction((id) => globalThis.__vyn?.ctx.byId.has(id), film);
  await popup.focus("#back");
  // It closes while the key is still down.
  await Promise.all([popup.waitForEvent("close"), popup.keyboard.press("Enter").catch(() => {})]);
  // The position is the one that was sought in the popup, 110, and not the 60 at which the film
  // left this window.
  await page.waitForFunction(() => __vyn.player.state === "playing" && __vyn.player.time() >= 110);
  expect(await page.evaluate(() => __vyn.player.item!.name)).toBe(name);
});

test("the detached player counts as playing, and ends with everything else, also while it loads", async () => {
  const film = `v${program.provider.samples.mp4}`;
  // The first round stops everything right after asking for the popup, the second only once the
  // main player has let go of the film and the popup counts as playing.
  for (const loads of [true, false]) {
    await page.evaluate((id) => __vyn.ctx.play(__vyn.ctx.byId.get(id)!), film);
    await page.waitForFunction(() => __vyn.player.state === "playing");
    const opened = page.waitForEvent("popup");
    await page.evaluate(() => __vyn.ctx.popOut!());
    if (!loads) await page.waitForFunction(() => !__vyn.player.item && __vyn.ctx.isPlaying());
    await page.evaluate(() => __vyn.ctx.stopAll());
    const popup = await opened;
    await expect.poll(() => popup.isClosed()).toBe(true);
  }
  expect(await page.evaluate(() => __vyn.ctx.isPlaying())).toBe(false);

  // One that is still opening closes too.
  await page.evaluate((id) => __vyn.ctx.play(__vyn.ctx.byId.get(id)!), `v${program.provider.samples.mp4}`);
  await page.waitForFunction(() => __vyn.player.state === "playing");
  const late = page.waitForEvent("popup");
  await page.evaluate(() => __vyn.ctx.popOut!());
  // Looking and stopping happen in one go inside the page, so that everything ends at the very
  // moment the film leaves the main player. A second call from here would come later, when the
  // popup may have finished opening.
  await page.waitForFunction(() => {
    const isAway = !__vyn.player.item;
    if (isAway) __vyn.ctx.stopAll();
    return isAway;
  });
  const next = await late;
  // It may have closed before this line, and then no further close event would come.
  if (!next.isClosed()) await next.waitForEvent("close");
});
