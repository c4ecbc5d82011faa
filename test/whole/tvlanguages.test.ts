/*
 * Drives a started television by the keys of its remote: it changes the language in the settings,
 * then goes through screens, menus and dialogs looking for text that stayed French. Both tests
 * share one program and one page, and each begins with the home screen loaded anew. Keys go to
 * whatever has the focus, so the order of steps matters, and a layer is closed before the next
 * screen is opened.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Program, press, pressUntil, reload, startProgram } from "../program";
import { AGAIN, rename, speak, walk } from "./french";

/* The television as its viewer walks through it in another language. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("tv", { user: "demo-tv", size: 400, ffmpeg: false, lively: true });
  ({ page } = program);
});
afterAll(() => program?.close());
beforeEach(async () => {
  await page.goto(program.running.host.origin);
  await page.locator("#pg-home .on .cr .f").waitFor();
});

const rail = () => page.locator("#rail").innerText();

/** Opens a screen of the television. */
async function go(id: string): Promise<void> {
  await page.evaluate((id) => (globalThis as unknown as { __vynGo(id: string): void }).__vynGo(id), id);
  await page.locator(`#pg-${id}.vis`).waitFor();
}

test("it changes its language by the remote, and speaks it from the next start", async () => {
  await go("settings");
  const selected = (list: string) => page.locator(`.${list} .it.f`).innerText();
  // Each try presses the key before it reads, so the poll itself moves down one section at a time
  // and stops on the wanted one. A try without the key press would read the same section until the
  // time is up.
  await expect
    .poll(async () => {
      await press(page, "ArrowDown");
      return selected("set-secs");
    })
    .toContain("Apparence");
  await press(page, "ArrowRight");
  expect(await selected("set-rows")).toContain("Langue de l'interface");
  await press(page, "Enter", "ArrowDown", "Enter");
  await expect.poll(rail).toContain("TV guide");
  await expect.poll(() => page.locator("#pg-settings h1").innerText()).toBe("Settings");

  // The choice must outlast the page. The rail is read only once here, without a poll, so it has
  // to be in the new language by the time the body is ready.
  await reload(page);
  await page.locator("body.ready").waitFor();
  expect(await rail()).toContain("TV guide");
});

test("no French is left in English and Dutch, and no name is translated", async () => {
  await rename(page);
  await speak(page, "en");
  await expect.poll(rail).toContain("TV guide");
  const { found, look } = walk(page);
  const open = () => page.evaluate(() => !!document.querySelector("#layers > :not([inert]), dialog[open]"));
  const close = async () => {
    // Layers can lie on each other, so Escape is repeated while one is open, but five times at
    // most. With nothing open no key is sent, and the screen below keeps its place.
    for (let i = 0; i < 5 && (await open()); i++) await press(page, "Escape");
  };

  await look("home");
  for (const id of ["search", "live", "guide", "fav", "rec", "profiles", "serie", "film"]) {
    await go(id);
    await look(id);
  }
  await go("live");
  await press(page, "ArrowRight", "ContextMenu");
  const entry = page.locator("#layers > :not([inert]) .it.f");
  const moves = /my favourites…|mijn favorieten…/;
  await pressUntil(page, "ArrowDown", async () => moves.test(await entry.innerText()));
  await press(page, "Enter");
  await look("a favourite to move");
  await close();
  await go("rec");
  await press(page, "Enter");
  await look("a recording to plan");
  await close();
  await press(page, "ArrowDown", "Enter");
  await look("what the recorder said");
  await close();
  await go("film");
  await press(page, "ContextMenu");
  await look("menu of a film");
  await close();
  await press(page, "Enter");
  await look("details of a film");
  await close();

  await go("settings");
  const rows = page.locator(".set-rows .it");
  const sections = await page.locator(".set-secs .it").count();
  for (let section = 1; section < sections; section++) {
    await press(page, "ArrowRight");
    // The rows are counted once, on entering the section, and i runs down: of five rows the first
    // is reported as 5 from below and the last as 1.
    for (let i = await rows.count(); i > 0; i--) {
      const row = page.locator(".set-rows .it.f");
      // Switches have nothing to say.
      const text = await row.innerText();
      // Each language has release notes of its own.
      const times = /new in this version|Nieuw in deze versie/.test(text) ? 2 : 1;
      for (let n = 0; n < times && !(await row.locator(".sw").count()) && !AGAIN.test(text); n++) {
        await press(page, "Enter");
        if (times > 1) await page.locator("#layers > :not([inert]) .rnotes").waitFor();
        await look(`settings ${section}, from below ${i}`);
        await close();
      }
      await press(page, "ArrowDown");
    }
    await press(page, "ArrowLeft", "ArrowDown");
  }
  // Compared as a whole list, so that a failure shows everything that was found and not just the
  // first.
  expect(found).toEqual([]);
});
