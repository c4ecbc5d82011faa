/*
 * Sets a code and a locked start, checks what is held back until the code is given, and then
 * restores the host's copy of the day in a second window. The tests build on each other: the
 * second reloads the page with the code and the lock that the first has stored, and so has to
 * enter the code before a copy can be made.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { newPin } from "../../web/js/lib/pin";
import { KEY } from "../../web/js/store";
import { type Program, reload, SCREEN, startProgram } from "../program";

/* A locked start, and the copy that the host keeps of each day. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { user: "locks", size: 300, ffmpeg: false });
  ({ page } = program);
  await page.goto(program.running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");
});
afterAll(() => program?.close());

test("nothing is seen or played before the code, and then the last channel comes", async () => {
  const pin = await newPin("1234");
  // The script is a text that the page evaluates, so the code goes into it as JSON. The first
  // channel shown is noted as the last one watched.
  await page.evaluate(`{
    const { S, ctx } = __vyn;
    const lastId = document.querySelector("#chs .c[data-id]").dataset.id;
    Object.assign(S, { pin: ${JSON.stringify(pin)} });
    Object.assign(S.o, { lockStart: true, resumeLast: true, lastId });
    ctx.saveNow();
  }`);
  await reload(page);
  await page.waitForSelector("#alock[open]");
  await page.waitForSelector("#dAsk[open]");
  // Two dialogs are open, the question and the lock behind it. Three presses are more than the
  // dialogs, and the lock still has to stand.
  for (const key of ["Escape", "Escape", "Escape"]) await page.keyboard.press(key);
  // Long enough for whatever would start behind it.
  await page.waitForTimeout(1500);
  const state = () => page.evaluate("[!!document.querySelector('#alock[open]'), !!__vyn.ctx.player.item]");
  // Locked, nothing in the player, and not one channel in the page, not even a hidden one.
  expect([await state(), await page.locator("#chs .c[data-id]").count()]).toEqual([[true, false], 0]);

  await page.getByText("Déverrouiller").click();
  await page.fill("#askI", "1234");
  await page.keyboard.press("Enter");
  await expect.poll(state).toEqual([false, true]);
});

test("the day's copy is there without being asked for", async () => {
  // While something plays, none is made.
  await page.evaluate(
    "{ const { S, saveNow, stopAll } = __vyn.ctx; stopAll(); S.o.resumeLast = false; saveNow(); }",
  );
  await reload(page);
  await page.fill("#askI", "1234");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#chs .c[data-id]");
  const folder = join(program.running.host.data, "sauvegardes");
  // Polled, as the copy comes some time after the start. There must be exactly one file, with the
  // day in its name.
  await expect.poll(() => readdir(folder)).toEqual([expect.stringMatching(/^auto-\d{4}-\d\d-\d\d\.json$/)]);
  const text = await readFile(join(folder, (await readdir(folder))[0]!), "utf8");
  // The host alone can read its passwords.
  expect(JSON.parse(text).settings.srcs).toMatchObject([{ kind: "xt", p: expect.stringMatching(/^v1:/) }]);

  // A private window knows no code, but the copy does.
  const other = await program.beside({ viewport: SCREEN.pc });
  // Writes only where nothing is stored yet, so that another load of this window keeps what it has
  // by then.
  await other.addInitScript(
    (key) =>
      localStorage.getItem(key) ??
      localStorage.setItem(key, '{"o":{"startTab":"live","v548":1,"wizardDone":true}}'),
    KEY,
  );
  await other.goto(program.running.host.origin);
  await other.waitForSelector("#chs .c[data-id]");
  const recordings = join(program.running.host.data, "enregistrements");
  await mkdir(recordings, { recursive: true });
  // An empty file will do, as only its name is looked for in the list.
  await writeFile(join(recordings, "Une chaîne Le film 2026-05-12 19h00.ts"), "");
  await other.click("#bRec");
  await other.click("#rLib >> text=Déverrouiller");
  await other.waitForSelector("#askI:visible");
  // Before the code not even the names of the recordings are in the page.
  expect(await other.locator("#rLib li").count()).toBe(0);
  await other.fill("#askI", "1234");
  await other.keyboard.press("Enter");
  await other.waitForSelector("#rLib >> text=Le film");
  await other.keyboard.press("Escape");
  await other.click("#bProf");
  await other.click(".pop >> text=Sauvegarde…");
  await other.click(".pop >> text=Restaurer une sauvegarde automatique");
  await other.click(".pop >> text=sauvegarde du jour");
  await other.click("#askO");
  await other.waitForSelector("#askI:visible");
  // Choosing the copy isn't enough: until its code is entered, this window has taken no code over
  // from it.
  expect(await other.evaluate("__vyn.S.pin")).toBe("");
  await other.fill("#askI", "1234");
  await other.keyboard.press("Enter");
  // The colon is part of a stored code, so the state now holds the one from the copy.
  await expect.poll(() => other.evaluate("__vyn.S.pin")).toMatch(/:/);
  await other.close();
});
