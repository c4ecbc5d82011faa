/*
 * Starts a channel in a first tab, opens a second tab, and follows the provider's count of open
 * connections from 1 to 0. The same order then has to start the picture in the second tab while
 * the first stays without one.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "../program";

/* A television that is open in two tabs of a PC, on an account that allows one connection. */

let program: Program;
beforeAll(async () => {
  program = await startProgram("tv", { user: "demo-one-tabs", size: 60, ffmpeg: false });
});
afterAll(() => program?.close());

test("the tab opened last has the connection, and a phone drives it alone", async () => {
  const { page, provider, running } = program;
  const full = ".tvp.full";
  await page.goto(running.host.origin);
  await page.locator("#pg-home .on .cr .f").waitFor();
  const drive = (order: string) => running.host.emit("remote:cmd", order);
  drive("play:x1003");
  await page.locator(full).waitFor();
  await expect.poll(() => provider.open()).toBe(1);

  const [next] = await Promise.all([
    page.waitForEvent("popup"),
    page.evaluate(() => void open(location.href)),
  ]);
  await next.locator("#pg-home .on .cr .f").waitFor();
  await expect.poll(() => provider.open()).toBe(0);
  // Heard by whoever listens at that moment.
  const played = async () => {
    drive("play:x1003");
    // No player within five seconds answers false, and the poll sends the order once more.
    return next
      .locator(full)
      .waitFor({ timeout: 5000 })
      .then(
        () => true,
        () => false,
      );
  };
  await expect.poll(played).toBe(true);
  // The order went out through the host both tabs share, so the first must have ignored it.
  expect(await page.locator(full).count()).toBe(0);
});
