/*
 * Uses the PC page by keyboard, by mouse and at several widths, and starts it anew under different
 * conditions. The tests share one page and run in order, so each puts back what the next one
 * needs: the channel tab, an empty search, the wide window. The restart tests compare the items in
 * memory with those before, and reach into IndexedDB through `stored` to wait for the saved
 * catalogue or to remove it. The last test opens its own browser at the same host, because
 * scrollbars have to be visible there.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { KEY } from "../../web/js/store";
import { launchIn } from "../browser";
import { type Program, reload, startDesktop } from "../program";

/* The PC and phone face as people use it: a start, the keyboard, a narrow window. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startDesktop({ user: "demo", size: 2000, ffmpeg: false });
  ({ page } = program);
});
afterAll(() => program?.close());

const tab = () => page.getAttribute("#tabs .on", "data-t");
const top = () => page.$eval("#chs", (el) => el.scrollTop);
const playing = () => page.locator("#chs .sel").getAttribute("aria-label");
const focused = () => page.evaluate(() => document.activeElement?.id);

test("a list is found where it was left, and a search begins at its top", async () => {
  // Scrolls again at each poll, since the list may not be tall enough yet to reach 3000. Without
  // "instant" a smooth scroll could be read halfway.
  const scroll = () => page.$eval("#chs", (el) => el.scrollTo({ top: 3000, behavior: "instant" }));
  await expect.poll(() => scroll().then(top)).toBe(3000);
  await page.keyboard.press("Control+3");
  expect([await tab(), await top()]).toEqual(["film", 0]);
  await page.keyboard.press("Control+2");
  // The films began at 0 and the channels are back at 3000, so each list keeps its own position.
  await expect.poll(top).toBe(3000);

  await page.keyboard.press("/");
  await page.keyboard.type("hd");
  await page.getByText("« hd »").waitFor();
  expect(await top()).toBe(0);
  // Escape leaves the field, not the search.
  await page.keyboard.press("Escape");
  expect([await focused(), await page.inputValue("#q")]).toEqual(["", "hd"]);
  // Clears the search, so that the following tests have the whole list again.
  await page.fill("#q", "");
  await page.getByText("« hd »").waitFor({ state: "detached" });
});

test("the keyboard alone opens a channel, zaps, comes back and closes what is on top first", async () => {
  const rows = page.locator("#chs .c[data-id]");
  // Labels are compared because `playing` reads the label of the selected row.
  const [first, second] = await rows.evaluateAll((all) => all.slice(0, 2).map((el) => el.ariaLabel));
  await rows.first().focus();
  await page.keyboard.press("Enter");
  await expect.poll(playing).toBe(first);
  await page.keyboard.press("ArrowDown");
  await expect.poll(playing).toBe(second);
  await page.keyboard.press("Backspace");
  await expect.poll(playing).toBe(first);
  // Past the list, however long it is.
  const part = () => page.evaluate(() => document.activeElement!.closest("main > *")?.id);
  await rows.first().focus();
  // `part` names the child of `main` that holds the focus, so any row counts as "lists". One key
  // has to leave the list, and its counterpart has to come back.
  await page.keyboard.press("F6");
  expect(await part()).toBe("view");
  await page.keyboard.press("Shift+F6");
  expect(await part()).toBe("lists");

  await page.click("#bEdit");
  await page.click("#lSort");
  // Two things are open, the menu and the edit mode. The first Escape may close only the menu; the
  // second ends the mode.
  await page.keyboard.press("Escape");
  expect(await page.locator(".pop").count()).toBe(0);
  expect(await page.locator("body.edit").count()).toBe(1);
  await page.keyboard.press("Escape");
  expect(await page.locator("body.edit").count()).toBe(0);
});

test("no key reaches the page behind a lock", async () => {
  // An empty element with this id is enough to count as the lock.
  await page.evaluate(() =>
    document.body.append(Object.assign(document.createElement("div"), { id: "alock" })),
  );
  const before = [await tab(), await playing()];
  for (const key of ["Control+3", "ArrowDown", "/"]) await page.keyboard.press(key);
  // Leaves time for an effect that comes with a delay; an immediate check could pass too early.
  await page.waitForTimeout(600);
  expect([await tab(), await playing()]).toEqual(before);
  expect(await focused()).not.toBe("q");
  await page.evaluate(() => document.querySelector("#alock")!.remove());
});

test("a title's sheet takes the keyboard, and gives it back to its poster", async () => {
  const at = () =>
    page.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
  await page.keyboard.press("Control+3");
  const poster = page.locator("#chs .c[data-id]").nth(3);
  const name = await poster.getAttribute("aria-label");
  // The sheet is left in two ways: by Escape, or by Enter on the "Retour" button, which has the
  // focus after Shift+Tab. Both must return the focus to the same poster.
  for (const leave of ["Escape", "Enter"]) {
    await poster.focus();
    await page.keyboard.press("Enter");
    await expect.poll(at).toBe("Lecture");
    // The button above the title, and no way further up to what is behind.
    await page.keyboard.press("Shift+Tab");
    expect(await at()).toBe("Retour");
    await page.keyboard.press(leave);
    await expect.poll(at).toBe(name);
  }
  await page.keyboard.press("Control+2");
});

test("a narrow window has the layout of a phone, and a wide one its bar back", async () => {
  const order = () => page.$$eval("#top > [id]", (all) => all.map((el) => el.id));
  // Remembered so that the end of the test can tell whether the elements of the bar are all back
  // in their old order.
  const wide = await order();
  await page.setViewportSize({ width: 390, height: 844 });
  await page.click("#lCat");
  // The sheet must close without a choice as well; it is then opened again to pick the third
  // group.
  await page.keyboard.press("Escape");
  expect(await page.locator("body.gsheet").count()).toBe(0);
  await page.click("#lCat");
  const group = page.locator("#gl .gr[data-move], #gl .gr").nth(2);
  const name = await group.getAttribute("data-g");
  await group.click();
  await page.waitForSelector("body:not(.gsheet)");
  // The mark sits on an element inside the group, so the name is read from its parent.
  expect(await page.locator("#gl .on").evaluate((el) => el.parentElement!.dataset["g"])).toBe(name);
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.waitForSelector("body:not(.narrow)");
  expect(await order()).toEqual(wide);
});

test("on half a screen the categories open over the list, and beside them is the way out", async () => {
  const column = page.locator("#groups");
  await page.setViewportSize({ width: 800, height: 900 });
  await column.waitFor({ state: "hidden" });
  await page.click("#bGrp");
  // In a window 800 wide this point lies beside the open column, and a click there has to close
  // it. Choosing a category, further down, closes it too.
  await page.mouse.click(700, 500);
  await column.waitFor({ state: "hidden" });
  await page.click("#bGrp");
  await column.locator(".g").nth(3).click();
  await column.waitFor({ state: "hidden" });
  await page.setViewportSize({ width: 1440, height: 900 });
  await column.waitFor();
});

const count = () =>
  page.evaluate(() => (globalThis as unknown as { __vyn: { S: { ch: unknown[] } } }).__vyn.S.ch.length);
/**
 * Tells whether the store has an entry `chq`, and with "remove" also deletes `ch`. The answer
 * comes only when the transaction is complete, so a reload right after it finds the deletion done.
 * The database is closed so that no connection stays open.
 */
const stored = (work: "look" | "remove") =>
  page.evaluate(
    (remove) =>
      new Promise<boolean>((done) => {
        indexedDB.open("brontv").onsuccess = (e) => {
          const db = (e.target as IDBOpenDBRequest).result;
          const tx = db.transaction("k", "readwrite");
          const quick = tx.objectStore("k").count("chq");
          if (remove) tx.objectStore("k").delete("ch");
          tx.oncomplete = () => {
            db.close();
            done(quick.result === 1);
          };
        };
      }),
    work === "remove",
  );

declare global {
  /** The rows that were seen first, and how many items there were by then. */
  var firstRows: { ids: string[]; of: number } | undefined;
}

test("a start begins with the top of the channels, which stays where it is when the rest comes", async () => {
  const all = await count();
  // The reload must wait for this entry to be written, or the start would have nothing to begin
  // with.
  await expect.poll(() => stored("look")).toBe(true);
  await page.addInitScript(() => {
    // Looks once per frame until rows exist, then keeps up to 20 ids and the number of items at
    // that moment. `__vyn` is not read before there are rows, as it may not exist yet.
    const look = () => {
      const rows = [...document.querySelectorAll<HTMLElement>("#chs .c[data-id]")].slice(0, 20);
      const { __vyn } = globalThis as unknown as { __vyn: { S: { ch: unknown[] } } };
      if (rows.length)
        globalThis.firstRows = { ids: rows.map((el) => el.dataset["id"]!), of: __vyn.S.ch.length };
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  await reload(page);
  await page.waitForSelector("#gl .gr");
  const { ids, of } = (await page.evaluate(() => globalThis.firstRows))!;
  // Fewer items than in the end proves that the first rows were drawn before the whole catalogue
  // was there.
  expect(of).toBeLessThan(all);
  expect(await count()).toBe(all);
  const now = await page.$$eval("#chs .c[data-id]", (rows) => rows.map((el) => el.getAttribute("data-id")));
  // The same ids at the top, in the same order: what came later went in below them.
  expect(now.slice(0, ids.length)).toEqual(ids);
});

test("whoever left among the radios finds them again, though only the whole catalogue has them", async () => {
  await page.evaluate(() => {
    Object.assign(__vyn.ctx.S.o, { radioTab: true });
    __vyn.ctx.commit();
  });
  await page.click("[data-t=radio]");
  await reload(page);
  await page.waitForSelector("#chs .c[data-id]");
  expect(await tab()).toBe("radio");
  // Back to the channels, where the following tests expect to start.
  await page.click("[data-t=live]");
});

test("a catalogue that was lost comes back from its source", async () => {
  const all = await count();
  await expect.poll(() => stored("look")).toBe(true);
  // Only `ch` goes. The other entry stays and may fill the first rows, so the count is polled
  // after the rows have appeared.
  await stored("remove");
  await reload(page);
  await page.waitForSelector("#chs .c[data-id]");
  await expect.poll(count).toBe(all);
});

test("a start leaves out what belongs to no source, as after a power cut while a backup came in", async () => {
  const all = await count();
  await page.evaluate(() => {
    const { S, commit } = __vyn.ctx;
    // The source gets a new id while the stored items still carry the old one. After the reload
    // the list must hold as many items as before, all of them with "b".
    S.srcs = S.srcs.map((source) => ({ ...source, id: "b" }));
    commit();
  });
  await reload(page);
  const sources = () => page.evaluate(() => __vyn.ctx.S.ch.map((c) => c.s));
  await expect.poll(sources).toEqual(Array(all).fill("b"));
});

test("scrollbars are pressed over all their width, and columns are no wider without one", async () => {
  // Playwright hides scrollbars in a headless browser by default; without that argument they take
  // up room and can be dragged.
  const browser = await launchIn("", {
    viewport: { width: 1366, height: 650 },
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  const [page] = browser.pages() as [Page];
  await page.addInitScript(
    (key) => localStorage.setItem(key, '{"o":{"startTab":"live","v548":1,"wizardDone":true}}'),
    KEY,
  );
  await page.goto(program.running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");

  // `clientWidth` leaves out the scrollbar. The same width with and without scrolling therefore
  // means that its room is kept free.
  const column = (id: string) =>
    page.$eval(id, (el) => ({ width: el.clientWidth, scrolls: el.scrollHeight > el.clientHeight }));
  const right = async () => (await page.locator("#groups").boundingBox())!.width;
  const drag = async (x: number, by: number, down: number) => {
    await page.mouse.move(x, 130);
    await page.mouse.down();
    await page.mouse.move(x + by, 130 + down, { steps: 3 });
    await page.mouse.up();
  };
  const edge = await right();
  // Pressed on the column's last pixel, the drag has to scroll and not resize. Four pixels beyond
  // the edge, the same gesture sideways makes the column 40 wider.
  await drag(edge - 1, 0, 200);
  await page.waitForFunction(() => document.querySelector("#groups")!.scrollTop);
  expect(await right()).toBe(edge);
  await drag(edge + 4, 40, 0);
  expect(await right()).toBe(edge + 40);

  const categories = await column("#groups");
  await page.fill("#gq", "sport");
  await expect.poll(() => column("#groups")).toEqual({ width: categories.width, scrolls: false });
  await page.click("#bSet");
  await page.waitForSelector("#setpane > section");
  const settings = await column("#setpane");
  await page.fill("#setq", "volume");
  await expect.poll(() => column("#setpane")).toEqual({ width: settings.width, scrolls: false });
  // Both columns did scroll before the search; otherwise the equal widths would prove nothing.
  expect([categories.scrolls, settings.scrolls]).toEqual([true, true]);
  await browser.close();
});
