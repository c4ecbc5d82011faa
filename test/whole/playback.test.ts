import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { isWatched } from "../../host/viewers";
import { accountOf } from "../../web/js/lib/streams";
import type { Player } from "../../web/js/player";
import type { CatalogItem } from "../../web/js/types/catalog";
import { type Program, reload, startDesktop } from "../program";
import type { Provider } from "../provider";

/* Playback as people use it, on an account that allows one connection. */

declare const __vyn: {
  player: Player;
  ctx: { byId: Map<string, CatalogItem>; cur: CatalogItem | null; runCmd(command: string): void };
};

const USER = "demo-one-playback";
let program: Program;
let provider: Provider;
let page: Page;

beforeAll(async () => {
  program = await startDesktop({ user: USER, lively: true });
  ({ provider, page } = program);
});
afterAll(() => program?.close());

const rows = () => page.locator("#chs .c[data-id]");
/** Opens the sheet of a film or series, and plays it from there. */
async function open(id: string): Promise<void> {
  await page.evaluate((id) => __vyn.ctx.runCmd(`play:${id}`), id);
  await page.click("#drow .pri");
}
const at = () => page.evaluate(() => __vyn.player.time());
/** Something is on the screen, and goes on. */
const playing = () =>
  page.waitForFunction(
    () => __vyn.player.state === "playing" && !document.querySelector("#ov:not([hidden])"),
  );
const streams = async () => (await provider.asked(USER)).filter((a) => a.stream);

test("a click plays a channel, and a row of keys opens only the last one", async () => {
  await rows().nth(2).click();
  await playing();
  const before = (await streams()).length;
  // In one go: on a busy machine the time between two messages would open what lies on the way.
  await Promise.all(Array.from({ length: 3 }, () => page.keyboard.press("ArrowDown")));
  const last = (await rows().nth(5).getAttribute("data-id"))!;
  await page.waitForFunction((id) => __vyn.ctx.cur?.id === id, last);
  await playing();
  const opened = new Set((await streams()).slice(before).map((a) => `x${a.stream}`));
  expect([...opened]).toEqual([last]);

  // Back by its button, then by its number.
  await page.mouse.move(1000, 300);
  await page.click("#prv");
  await page.waitForFunction((id) => __vyn.ctx.cur?.id !== id, last);
  // It stands there for a moment only.
  const typed = page.waitForFunction(() => document.querySelector("#num")?.textContent === "12");
  await Promise.all([typed, page.keyboard.type("12")]);
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => __vyn.ctx.cur?.num === 12);
  await playing();
});

test("a channel whose address hides a playlist plays, and the address is asked once", async () => {
  const url = `${provider.url}/voir/${USER}/${provider.samples.live}`;
  await page.evaluate((url) => __vyn.player.load({ id: "script", name: "Essai", url, live: true }), url);
  await playing();
  expect(await page.evaluate(() => __vyn.player.mode)).toBe("hls");
  expect((await provider.asked(USER)).filter((a) => a.path.startsWith("/voir/"))).toHaveLength(1);
  // Downloads wait for as long as parts of the list are asked for, whose addresses don't name the account.
  const now = performance.now.bind(performance);
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + 20_000);
  await expect.poll(() => isWatched(accountOf(url))).toBe(true);
  clock.mockRestore();
});

test("a film has its sound and subtitles, and goes on where it was left", async () => {
  const { samples, ffmpeg } = provider;
  await open(`v${ffmpeg ? samples.multi : samples.mp4}`);
  await playing();
  if (ffmpeg) {
    const heard = () => page.evaluate(() => Number(__vyn.player.stats().audioBytes));
    await expect.poll(heard).toBeGreaterThan(0);
    await page.mouse.move(700, 400);
    await page.click("#ccs");
    await page.getByRole("menuitem", { name: "Français", exact: true }).click();
    await page.waitForFunction(() => document.querySelector("#subs")?.textContent);
  }
  await page.evaluate(() => __vyn.player.seek(103));
  // Its picture begins at a key frame before that, and the clock with it.
  if (ffmpeg) await expect.poll(() => page.evaluate(() => __vyn.player.tx?.off)).toBeCloseTo(100, 0);
  await expect.poll(at).toBeGreaterThan(100);
  await page.keyboard.press("Escape");
  await page.waitForSelector("body.det #det");
  await reload(page);
  await page.waitForSelector("#chs .c[data-id]");
  await open(`v${ffmpeg ? samples.multi : samples.mp4}`);
  await playing();
  expect(await at()).toBeGreaterThan(95);
  await page.keyboard.press("Escape");
});

test("a series offers its episodes, and the next one follows", async () => {
  await open(`s${provider.samples.series}`);
  await playing();
  expect(await page.textContent("#ott")).toContain("S1E1");
  await page.evaluate(() => __vyn.player.seek(__vyn.player.duration() - 2));
  await page.waitForFunction(() => document.querySelector("#ott")!.textContent!.includes("S1E2"));
  await playing();
  expect(await at()).toBeLessThan(30);
  await page.keyboard.press("Escape");
});

test("the account never had two streams asked, and no journal holds its password", async () => {
  const all = await streams();
  // Only a film's subtitles are taken from it while it plays, and the user was told.
  const beside = all.filter((a) => a.others > 0);
  expect(beside.length).toBeLessThanOrEqual(provider.ffmpeg ? 1 : 0);
  const journal = await page.evaluate(() => globalThis.appx!.logRead!());
  expect(journal).toContain("Lecture : ");
  expect(journal).not.toMatch(new RegExp(`${USER}|/${provider.account.p}/`));
});
