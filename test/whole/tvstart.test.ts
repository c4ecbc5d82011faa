import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { KEY } from "../../web/js/store";
import { type Program, press as pressOn, reload, startProgram, told } from "../program";

/* The first start of a television, and the next ones. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("tv", { ffmpeg: false, user: "demo-start" });
  ({ page } = program);
});
afterAll(() => program?.close());

const press = (...keys: string[]) => pressOn(page, ...keys);
const open = () => page.goto(program.running.host.origin);

declare global {
  /** The rows of the screen that was seen first. */
  var seenFirst: string[] | undefined;
}

test("a television that can't show the page says what to do", async () => {
  await page.route("**/", async (route) => {
    const answer = await route.fetch();
    const body = (await answer.text())
      .replace(/<script type="module".*?<\/script>/g, "")
      .replace("nomodule", "");
    await route.fulfill({ response: answer, body });
  });
  const errors: string[] = [];
  page.on("pageerror", ({ message }) => errors.push(message));
  await open();
  await page.getByText("Moteur d'affichage trop ancien").waitFor();
  // Nobody hears the Back key yet.
  await press("Escape");
  await page.unroute("**/");
  expect(errors).toEqual([]);
});

test("three presses after the first account, and the lists are of the chosen countries", async () => {
  // Nothing was answered yet.
  await page.evaluate((key) => localStorage.setItem(key, "{}"), KEY);
  await open();
  for (const title of ["Quels pays garder ?", "Votre style", "Au démarrage"]) {
    await page.locator(".layer.in h2", { hasText: title }).waitFor();
    await press("Enter");
  }
  await told(page, "C'est prêt");
  const groups = await page.locator(".cats .row b").allInnerTexts();
  expect(groups.slice(2).map((name) => name.slice(0, 2))).toEqual(
    groups.slice(2).map(() => expect.stringMatching(/FR|BE/)),
  );
});

test("the next start shows the last screen at once, and it stays what it is", async () => {
  // Whether there is sport now is found out in quiet moments, which a busy machine may not have before the next start.
  const screen = () =>
    page.$$eval("#view #pg-home h3", (rows) =>
      rows
        .map((el) => el.textContent)
        .filter((title) => title !== "Sport en direct")
        .join(" | "),
    );
  // What is new is known, and the guide has come and is kept.
  await expect.poll(screen).toContain(" | Nouveaux films");
  const kept = (name: string) =>
    new Promise<number>((done) => {
      const open = indexedDB.open(name);
      open.onsuccess = () => {
        const ask = open.result.transaction("k").objectStore("k").count("epg");
        ask.onsuccess = () => {
          open.result.close();
          done(ask.result);
        };
      };
    });
  await expect.poll(() => page.evaluate(kept, KEY)).toBe(1);
  const before = await screen();
  await page.addInitScript(() => {
    const look = () => {
      const rows = [...document.querySelectorAll("#snap #pg-home h3")];
      if (rows.length) globalThis.seenFirst = rows.map((el) => el.textContent);
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  // The device is used for something else, then the application is started anew.
  await page.evaluate(() => dispatchEvent(new Event("vyn:hidden")));
  await reload(page);
  await page.waitForFunction(() => globalThis.seenFirst && !document.querySelector("#snap"));
  // As much of it as fits on the screen.
  const seen = await page.evaluate(() => globalThis.seenFirst!);
  const lasting = seen.filter((title) => title !== "Sport en direct").join(" | ");
  expect([seen.length > 1, before.startsWith(lasting)]).toEqual([true, true]);
  await expect.poll(screen).toBe(before);
});
