/*
 * Builds up a device with many kinds of changes, saves a backup, erases the device, and puts the
 * backup in again there and on a second one. `memory` takes a comparable picture of what a page
 * remembers, and the one taken before the export is the measure for all later ones. `restore`
 * answers the messages shown, since the program must say what it could not bring back. `home` and
 * `other` are separate programs, and `file` carries the backup between them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Ctx } from "../../web/js/app/ctx";
import { type Device, type Program, startDevice, startProgram, told } from "../program";

/* What a device remembers is taken out, and put in again there and on another one. */

declare global {
  var __vyn: { ctx: Ctx };
}

const dir = mkdtempSync(join(tmpdir(), "vyn-restore-"));
const folder = join(dir, "films");
const file = join(dir, "sauvegarde.json");
/**
 * Three channels in one group, given as a file. There is no address to load them from again, which
 * matters after a restore.
 */
const LIST = {
  name: "maison.m3u",
  mimeType: "audio/x-mpegurl",
  buffer: Buffer.from(
    `#EXTM3U\n${[1, 2, 3].map((n) => `#EXTINF:-1 group-title="Maison",Caméra ${n}\nhttp://tv/${n}.ts`).join("\n")}`,
  ),
};

let home: Program;
let other: Device;

beforeAll(async () => {
  mkdirSync(folder);
  writeFileSync(join(folder, "Le film.ts"), "G");
  home = await startProgram("pc", { size: 200, ffmpeg: false });
  other = await startDevice("pc");
});
afterAll(async () => {
  await other?.close();
  await home?.close();
  rmSync(dir, { recursive: true, force: true });
});

/**
 * An open modal dialog keeps clicks from the page behind it, so this clears the way for the next
 * step without answering anything.
 */
const close = (page: Page) =>
  page.evaluate(() => {
    for (const dialog of document.querySelectorAll<HTMLDialogElement>("dialog[open]")) dialog.close();
  });

async function setting(page: Page, section: string, button: string): Promise<void> {
  await page.click("#bSet");
  await page.click(`#setnav [data-s=${section}]`);
  await page.getByRole("button", { name: button }).first().click();
}

/** Chooses from the menu of a row, and answers what it asks. */
async function menu(page: Page, row: string, entry: string, text?: string): Promise<void> {
  await page.locator(row).first().click({ button: "right" });
  await page.locator(".pop").getByText(entry, { exact: true }).click();
  // Renaming brings a text, deleting asks only for a yes, and the other entries used here act at
  // once, with nothing to confirm.
  if (text) await page.fill("#askI", text);
  if (text || entry === "Supprimer") await page.click("#askO");
}

async function addList(page: Page): Promise<void> {
  await page.click("#bSrc");
  await page.setInputFiles("#fM3u", LIST);
  // Waits for the channels themselves, so that callers can use them or compare the memory at once.
  await page.waitForFunction(() => __vyn.ctx.S.ch.some((c) => c.name === "Caméra 1"));
  await close(page);
}

/**
 * Matches the beginning of the label only, as more may follow the name.
 */
const channel = (name: string) => `#chs .c[aria-label^="${name}"]`;

/**
 * What the device remembers, and the names in its catalogue. When its sources were loaded, and whether it has looked
 * for accidents since its start, is no matter.
 */
const memory = (page: Page) =>
  page.evaluate(() => {
    const { ch, srcs, o, ...rest } = __vyn.ctx.S;
    const sources = srcs.map(({ id, kind, name, h, u, p, on }) => ({ id, kind, name, h, u, p, on }));
    // Named only to be left out of `state`; they differ between runs without anything being
    // forgotten.
    const { elast, reports, ...state } = rest;
    const options = Object.entries(o).filter(([k]) => !k.startsWith("epg"));
    // The names are sorted, so the order in which sources were loaded doesn't count. The trip
    // through JSON leaves plain data to compare.
    return JSON.parse(JSON.stringify({ state, sources, options, names: ch.map((c) => c.name).sort() }));
  });

async function restore(page: Page): Promise<string[]> {
  await close(page);
  // The wait begins before the click that opens the chooser, or the event could pass unheard.
  const choosing = page.waitForEvent("filechooser");
  await setting(page, "data", "Importer une sauvegarde");
  await (await choosing).setFiles(file);
  await told(page, "éléments chargés");
  await close(page);
  // Messages already fading out, marked `.out`, belong to earlier steps and are not counted.
  return page.locator("#toasts .toast:not(.out) span").allTextContents();
}

test("a device that was erased, and another one, remember all of a backup but what they say", async () => {
  const { page, provider, running } = home;
  await page.goto(running.host.origin);
  const { h, u, p } = provider.account;
  await page.fill("#xh", h);
  await page.fill("#xu", u);
  await page.fill("#xp", p);
  await page.click("#goX");
  await page.waitForSelector("#chs .c[data-id]");
  await addList(page);
  // The two rows are pinned by their ids. By position, a selector could point at another row once
  // one is renamed or hidden.
  const [first, second] = await page
    .locator("#chs .c[data-id]")
    .evaluateAll((rows) => rows.map((row) => `#chs .c[data-id="${(row as HTMLElement).dataset["id"]}"]`));
  await menu(page, first!, "Renommer…", "Ma chaîne");
  await menu(page, second!, "Masquer");
  await menu(page, '#gl .gr[data-g="FR | SPORT"]', "Supprimer");
  await page.click('#gl .gr[data-g="Maison"]');
  await menu(page, channel("Caméra 1"), "Ajouter aux favoris");
  await menu(page, channel("Caméra 2"), "Renommer…", "Jardin");
  await menu(page, channel("Caméra 3"), "Supprimer");
  await setting(page, "rec", "Dossier des enregistrements");
  await page.fill("#askI", folder);
  await page.click("#askO");
  await close(page);
  await page.click("#bProf");
  await page.locator(".pop").getByText("Ajouter un profil…").click();
  await page.fill("#askI", "Zoé");
  await page.click("#askO");
  await page.waitForFunction(() => __vyn.ctx.S.profiles.length === 2);

  const before = await memory(page);
  // Makes sure that the folder and the favourite were really stored; otherwise the later
  // comparisons could succeed on a device where nothing was set.
  expect(before.state).toMatchObject({ rdir: folder, fav: [expect.stringMatching(/^b:/)] });
  const saving = page.waitForEvent("download");
  await setting(page, "data", "Exporter mes réglages : Exporter");
  await (await saving).saveAs(file);
  await page.getByRole("button", { name: /^Tout effacer/ }).click();
  // The question that closes must not call the new start off, however long that takes.
  const start = `${running.host.origin}/`;
  await page.route(start, (route) => void setTimeout(() => route.continue(), 500));
  await Promise.all([page.waitForEvent("load"), page.click("#askO")]);
  await page.unroute(start);
  await page.waitForSelector("#dSrc[open]");

  const list = expect.stringContaining("Votre liste vient d'un fichier");
  // Channels from a file can't be loaded again by the restore, so the names are expected without
  // the cameras until `addList` gives the file once more.
  const names = before.names.filter((name: string) => !name.startsWith("Caméra"));
  const said = await restore(page);
  expect(said).toContainEqual(list);
  expect(said).not.toContainEqual(expect.stringContaining("dossier"));
  expect(await memory(page)).toEqual({ ...before, names });
  await addList(page);
  // With the file back, everything must be equal, including the changes made to its channels
  // before the export.
  expect(await memory(page)).toEqual(before);
  await page.click("#bRec");
  await page.locator("#rLib").getByText("Le film").waitFor();
  await close(page);

  // Where a file stands there can't be a folder.
  rmSync(folder, { recursive: true });
  writeFileSync(folder, "");
  await other.page.goto(other.running.host.origin);
  await other.page.waitForSelector("#dSrc[open]");
  const there = await restore(other.page);
  expect(there).toEqual(expect.arrayContaining([list, expect.stringContaining("dossier habituel")]));
  // The second device can't use the recording folder, so `rdir` is empty there and a message says
  // so. All else must match, again without the cameras.
  expect(await memory(other.page)).toEqual({ ...before, names, state: { ...before.state, rdir: "" } });
});
