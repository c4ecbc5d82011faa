/*
 * Clicks and presses keys on one desktop page, then reads back which element is active, what plays
 * and how many steps the history holds. The tests share that page and run in order, so later ones
 * meet the tab, sorting and favourites that earlier ones left, and the last leaves the application
 * for about:blank. What settles late is polled; a plain `expect` right after a key states what
 * must already hold. The last two tests compare the history's steps with the layers still open.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, press, startDesktop } from "../program";

/* Who has the keyboard on the PC face: the player after a click, and somebody after every redraw. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startDesktop({ user: "demo", size: 2000, ffmpeg: false });
  ({ page } = program);
});
afterAll(() => program?.close());

const row = (i: number) => page.locator("#chs .c[data-id]").nth(i);
const idOf = (i: number) => row(i).getAttribute("data-id");
/** The element with the focus, by what it is about. */
const who = () =>
  page.evaluate(() => {
    const el = document.activeElement as HTMLElement;
    // The first data attribute wins, then the id, then the tag name: a row answers with its
    // data-id, the film tab with "film", and a page where nothing has the focus with "body".
    return Object.values(el.dataset)[0] ?? (el.id || el.localName);
  });
const paused = () => page.$eval("video", (v: HTMLVideoElement) => v.paused);
const favourites = () => page.locator("#chs .star.f").count();
const tab = (id: string) => page.locator(`#tabs [data-t="${id}"]`);

test("after a click the keys are the player's", async () => {
  await row(2).click();
  await expect.poll(paused).toBe(false);
  await row(3).hover();
  await row(3).locator(".star").click();
  await expect.poll(favourites).toBe(1);
  expect(await who()).toBe("body");
  // Had the star kept the focus, the space would press it again and the favourite would go.
  // Instead the video pauses and the count stays at 1.
  await press(page, "+", " ");
  await expect.poll(paused).toBe(true);
  expect(await favourites()).toBe(1);

  await page.mouse.move(1000, 300);
  await page.click("#cfs");
  await page.waitForFunction(() => document.fullscreenElement);
  await press(page, " ");
  await expect.poll(paused).toBe(false);
  expect(await page.evaluate(() => !!document.fullscreenElement)).toBe(true);
  await page.evaluate(() => document.exitFullscreen());

  // What is written in keeps it, and a menu has it while it is open.
  await page.click("#q");
  expect(await who()).toBe("q");
  await page.click("#lSort");
  expect(await page.evaluate(() => document.activeElement!.role)).toBe("menuitem");
  // A menu opened with the mouse hands the keys back to the page, not to its button. Opened with
  // Enter, as in a later test, it returns the focus to `#lSort`.
  await page.getByRole("menuitem", { name: "A → Z" }).first().click();
  expect(await who()).toBe("body");
});

test("arrows go through the list while a channel plays; the player that Enter opens has them for itself", async () => {
  const playing = () => page.locator("#chs .c.sel").getAttribute("data-id");
  await row(4).focus();
  await press(page, "Enter");
  await expect.poll(who).toBe("stage");
  // On the stage the arrow changes the channel, from row 4 to row 5. With the focus in the list,
  // the next two arrows only move it, to row 7, while row 5 plays on.
  await press(page, "ArrowDown");
  await expect.poll(playing).toBe(await idOf(5));
  await row(5).focus();
  await press(page, "ArrowDown", "ArrowDown");
  expect([await who(), await playing()]).toEqual([await idOf(7), await idOf(5)]);

  // To Tab, the list is one stop.
  await press(page, "Tab");
  expect(await page.evaluate(() => !!document.activeElement!.closest("#chs"))).toBe(false);
  // Coming back lands on row 7, where the focus was, and not on the first row or the one that
  // plays.
  await page.keyboard.press("Shift+Tab");
  expect(await who()).toBe(await idOf(7));

  await page.click("#q");
  await page.keyboard.type("a");
  await press(page, "ArrowDown");
  // Matches among the programmes, if there are some, come before the channels, so either may be
  // the first stop below the field.
  expect(await page.evaluate(() => document.activeElement!.matches("#qprog .hc:first-child, #chs .c"))).toBe(
    true,
  );
  // The tests that follow need the whole list again.
  await page.fill("#q", "");
});

test("on the home up and down change rows, and Tab stops once at each", async () => {
  await tab("home").click();
  await page.waitForSelector(".home-row .hc");
  await press(page, "ArrowDown");
  expect(await page.evaluate(() => !!document.activeElement!.closest("#home"))).toBe(true);
  const at = () =>
    page.evaluate(() => {
      const el = document.activeElement!;
      return el.matches(".hc")
        ? [...document.querySelectorAll(".home-row")].indexOf(el.closest(".home-row")!)
        : -1;
    });
  // This button stands above the rows, so three presses down give 0, 1 and 2. `at` gives -1 when
  // the focus is not on a card.
  await page.locator('[data-do="surprise"]').focus();
  for (const i of [0, 1, 2]) {
    await press(page, "ArrowDown");
    expect(await at()).toBe(i);
  }
  // A step sideways must not upset the rows: up from row 2 is still row 1. Tab then has to leave
  // that row, not go to its next card.
  await press(page, "ArrowRight", "ArrowUp");
  expect(await at()).toBe(1);
  await press(page, "Tab");
  expect(await at()).not.toBe(1);
  await tab("live").click();
});

test("a channel opened from elsewhere has the keys, and the list shows where it stands", async () => {
  await tab("home").click();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Glacier");
  await page.locator("#dPal", { hasText: "Savoir Glacier" }).waitFor();
  await press(page, "Enter");
  await expect.poll(who).toBe("stage");
  const shown = () =>
    page.evaluate(() => {
      const row = document.querySelector("#chs .c.sel")?.getBoundingClientRect();
      return !!row && row.top >= 0 && row.bottom <= innerHeight;
    });
  await expect.poll(shown).toBe(true);
});

test("what is drawn anew keeps the focus, and what goes leaves it to the next", async () => {
  await tab("film").focus();
  await press(page, "Enter");
  await page.waitForSelector("#chs.grid");
  expect(await who()).toBe("film");

  const chip = page.locator('[data-fv="4K"]');
  await chip.focus();
  await press(page, "Enter");
  await page.waitForSelector('[data-fv="4K"][aria-pressed="true"]');
  expect(await who()).toBe("q");
  // This Enter switches the filter off only if the redrawn chip still has the focus.
  await press(page, "Enter");
  await page.waitForSelector('[data-fv="4K"][aria-pressed="false"]');

  await page.locator("#lSort").focus();
  await press(page, "Enter", "ArrowDown", "Enter");
  await page.waitForFunction(() => document.querySelector("#lSort")?.textContent?.includes("Z → A"));
  expect(await who()).toBe("lSort");

  // Read before the deletion: the row after the deleted one moves up into its place, and must have
  // the focus there.
  const next = await idOf(2);
  await row(1).focus();
  await press(page, "ContextMenu", "End", "Enter");
  // End and Enter pick the last entry of the menu, which asks first. The next Enter must not come
  // before that question is there.
  await page.getByRole("button", { name: "Supprimer" }).waitFor();
  await press(page, "Enter");
  await expect.poll(() => idOf(1)).toBe(next);
  expect(await who()).toBe(next);
});

test("a film that closes, a list that turns its pages and a favourite that goes leave somebody with the focus", async () => {
  const film = await idOf(1);
  await row(1).focus();
  await press(page, "Enter");
  await page.waitForSelector("body.det");
  // Whoever leaves the player finds the sheet that led there.
  await press(page, "Enter");
  await page.waitForSelector("body.pl:not(.det)");
  await press(page, "Escape");
  await page.waitForSelector("body.det:not(.pl)");
  await press(page, "Escape");
  await expect.poll(who).toBe(film);

  // Far enough down, the film's row is taken out of the document. The focus must have moved on to
  // a row that stands wholly in view, or it would be lost with the old one.
  for (let i = 0; i < 12; i++) await press(page, "PageDown");
  await page.locator(`#chs [data-id="${film}"]`).waitFor({ state: "detached" });
  const inView = await page.evaluate(() => {
    const { top, bottom } = document.activeElement!.getBoundingClientRect();
    return document.activeElement!.matches(".c") && top >= 0 && bottom <= innerHeight;
  });
  expect(inView).toBe(true);
  await press(page, "Home");
  expect(await who()).toBe(await idOf(0));

  // A dispatched event needs no hover and moves no pointer, so the star is pressed even where it
  // is not displayed.
  for (const i of [0, 1]) await row(i).locator(".star").dispatchEvent("click");
  await tab("fav").click();
  await page.waitForSelector("#chs:not(.grid)");
  const [first, second] = [await idOf(0), await idOf(1)];
  await row(0).focus();
  await press(page, "ContextMenu");
  await page.getByRole("menuitem", { name: "Retirer des favoris" }).focus();
  await press(page, "Enter");
  await page.locator(`#chs [data-id="${first}"]`).waitFor({ state: "detached" });
  await expect.poll(who).toBe(second);
});

/** The browser's own way back: the side button of a mouse, held as long as by a hand. */
async function back(): Promise<void> {
  // Playwright's own mouse knows only left, middle and right, so the back button is sent through
  // the DevTools protocol.
  const cdp = await page.context().newCDPSession(page);
  for (const type of ["mousePressed", "mouseReleased"] as const) {
    await cdp.send("Input.dispatchMouseEvent", { type, x: 700, y: 5, button: "back", clickCount: 1 });
    await page.waitForTimeout(150);
  }
  await cdp.detach();
}
/** How many steps back the browser knows of: they follow what opens and closes a moment later. */
const steps = () => page.evaluate(() => history.state?.over);
/**
 * Lists menus and open dialogs first, then the body's states in a fixed order. An empty string
 * means that nothing is open.
 */
const over = () =>
  page.evaluate(() =>
    [...document.querySelectorAll(".pop, dialog[open]")]
      .map((el) => el.id || el.className)
      .concat(["pl", "det", "edit"].filter((name) => document.body.classList.contains(name)))
      .join(" "),
  );

test("steps back that come while something closes take off one thing each", async () => {
  await tab("film").click();
  await page.waitForSelector("#chs.grid");
  await row(1).click();
  await page.click("#drow .pri");
  await page.waitForSelector("body.pl:not(.det)");
  await page.click("#stage", { position: { x: 700, y: 300 } });
  await press(page, "c");
  await page.waitForSelector(".pop");
  // One step each for the sheet, the player and the menu.
  await expect.poll(steps).toBe(3);
  // A finger closes the menu, and goes on to the browser's own gesture.
  await page.mouse.move(700, 5);
  await page.mouse.down();
  await page.waitForTimeout(300);
  // The press has already closed the menu, and this Back arrives for the same gesture. Together
  // they may take only one step, from 3 to 2, so the player stays.
  await page.evaluate(() => history.back());
  await expect.poll(steps).toBe(2);
  await page.mouse.up();
  expect(await over()).toBe("pl");

  await press(page, "f");
  await page.waitForFunction(() => document.fullscreenElement);
  await expect.poll(steps).toBe(3);
  // The second Back comes 5 ms later, before leaving fullscreen need be finished. One ends
  // fullscreen and the other the player, which leaves the sheet.
  await page.evaluate(() => {
    history.back();
    setTimeout(() => history.back(), 5);
  });
  await expect.poll(over).toBe("det");
  await page.waitForFunction(() => !document.fullscreenElement);
  await back();
  await expect.poll(over).toBe("");
});

test("the browser's Back takes off one thing after the other, and leads to what the mouse had pressed", async () => {
  await tab("film").click();
  await page.waitForSelector("#chs.grid");
  const film = await idOf(1);
  // Editing is switched on and off again. It must leave no step behind, or the count below would
  // be 4 instead of 3.
  await page.click("#bEdit");
  await page.click("#bEdit");
  await row(1).click();
  await page.click("#drow .pri");
  await page.waitForSelector("body.pl:not(.det)");
  await press(page, "c");
  await page.waitForSelector(".pop");
  await expect.poll(steps).toBe(3);
  // What remains after each Back: the menu goes first, then the player, then the sheet.
  for (const rest of ["pl", "det", ""]) {
    await back();
    await expect.poll(over).toBe(rest);
  }
  await expect.poll(who).toBe(film);

  // What was closed another way needs no Back any more.
  await page.click("#bEdit");
  await page.keyboard.press("Control+k");
  await page.waitForSelector("#dPal[open]");
  await press(page, "Escape");
  await expect.poll(over).toBe("edit");
  // The palette closed with Escape has given its step back, so only editing still counts.
  await expect.poll(steps).toBe(1);
  await back();
  await expect.poll(over).toBe("");
  expect(await who()).toBe("bEdit");
  // With nothing left open, one Back must leave the application. A step left over would be used up
  // here, and the address would stay.
  await back();
  await page.waitForURL("about:blank");
});
