/*
 * Walks through the PC face in other languages, on one page that both tests share but load anew.
 * The first changes the language back and forth and then starts without the dictionary. The second
 * opens one part of the face after another, has look() gather the French it finds, and judges the
 * whole list only at the end, so one run shows all that was found.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Program, press, reload, startProgram } from "../program";
import { AGAIN, rename, speak, walk } from "./french";

/* The PC face as its user walks through it in another language. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { user: "demo", size: 400, ffmpeg: false, lively: true });
  ({ page } = program);
});
afterAll(() => program?.close());
beforeEach(async () => {
  // The first test blocks the dictionary. Left in place, that route would also keep the second
  // test from its English.
  await page.unrouteAll();
  await page.goto(program.running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");
});

const tabs = () => page.locator("#tabs").innerText();

test("it changes its language at once, comes back to the same French, and starts without a dictionary", async () => {
  await page.click("#bSet");
  const language = page.locator('[data-k="lang"]');
  // The whole text is kept, so that a single word that doesn't come back to French is noticed.
  const french = [await tabs(), await page.locator("#dSet").innerText()];
  await language.selectOption("nl");
  await expect.poll(tabs).toContain("Zenders");
  // From Dutch straight to English: what has to be replaced here is already a translation.
  await language.selectOption("en");
  await expect.poll(tabs).toContain("Channels");
  expect(await page.locator("#dSet h2").innerText()).toBe("Settings");
  await language.selectOption("fr");
  expect([await tabs(), await page.locator("#dSet").innerText()]).toEqual(french);

  // Without the dictionary the next start is French.
  await language.selectOption("en");
  await page.route(/i18n\.dict/, (route) => route.abort());
  await reload(page);
  await page.waitForSelector("#chs .c[data-id]");
  await page.locator("#boot").waitFor({ state: "detached" });
  // The choice outlives the missing dictionary: the page is still marked en, while its tabs show
  // the French words.
  expect([await page.getAttribute("html", "lang"), await tabs()]).toEqual(["en", french[0]]);
});

test("no French is left in English and Dutch, and no name is translated", async () => {
  await rename(page);
  await speak(page, "en");
  await expect.poll(tabs).toContain("Channels");
  const { found, look } = walk(page);
  const opened = page.locator("body.det, .pop, dialog[open]");
  // Opens something by its first match, looks at it and closes it again, so that the next one
  // starts from the bare page.
  const open = async (selector: string, button: "left" | "right" = "left") => {
    await page.locator(selector).first().click({ button });
    await opened.first().waitFor();
    await look(selector);
    // The first one may only end the trailer behind a sheet.
    for (let n = 0; n < 5 && (await opened.count()); n++) await press(page, "Escape");
  };

  await look("start");
  // live comes last because the steps after the loop need its channels.
  for (const tab of ["home", "film", "serie", "fav", "live"]) {
    await page.click(`#tabs [data-t="${tab}"]`);
    await look(tab);
    if (tab === "film" || tab === "serie") await open("#chs .c[data-id]");
  }
  // Two channels in turn, so that there is one before the present one.
  for (const i of [1, 2]) await page.locator("#chs .c[data-id]").nth(i).click();
  await look("the channel before");
  await open("#chs .c[data-id]", "right");
  await open("#chs .c[data-id] .star");
  await open("#gl .gr:nth-child(4) .g", "right");
  await page.click("#bSrc");
  for (const [id, text] of Object.entries({ xh: "http://127.0.0.1:9", xu: "zoe", xp: "-" }))
    await page.fill(`#${id}`, text);
  await page.click("#goX");
  // The error is waited for, since its text is what has to be looked at.
  await page.locator("#msg.err").waitFor();
  await look("a source that can't be reached");
  await press(page, "Escape");
  for (const id of ["lSort", "bProf", "bSrc", "bPal", "bGrid", "bEpg", "bRec"]) await open(`#${id}`);

  await page.click("#bSet");
  await page.locator("#setAdv").check();
  // Some of what opens takes the place of the settings.
  const tap = (button: Locator) => button.evaluate((el) => (el as HTMLElement).click());
  const sections = page.locator("#setnav button");
  for (let i = (await sections.count()) - 1; i >= 0; i--) {
    // tap() clicks through the DOM, which also reaches a button that lies under something else.
    // Playwright's own click would wait until it is uncovered.
    await tap(sections.nth(i));
    await look(`settings ${i}`);
    for (const button of await page.locator("#setpane [data-run]").all()) {
      const name = (await button.getAttribute("aria-label"))!;
      if (AGAIN.test(name)) continue;
      await tap(button);
      await look(name);
      // One open dialog is the settings themselves. Whatever lies above is closed, with three
      // presses at most.
      for (let n = 0; n < 3 && (await page.locator("dialog[open]").count()) > 1; n++)
        await press(page, "Escape");
    }
  }
  expect(found).toEqual([]);
});
