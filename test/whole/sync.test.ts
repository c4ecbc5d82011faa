/*
 * Checks that two programs signed in as the same user exchange settings through one JSON file in a
 * temporary folder. Each test changes something on the first program, has it write the folder,
 * then has the second read it and looks at the state there; the first test also goes the other
 * way. Both tests share the two programs and the folder, and run in order: the second counts on
 * the favourites being empty again, as the first leaves them.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Ctx } from "../../web/js/app/ctx";
import { type Device, forgetNotices, type Program, startDesktop, startDevice, told } from "../program";

/* Two PCs of one household, with a folder that both can reach. */

declare global {
  // Typing alone: the callbacks given to evaluate are checked here but run in the browser, where
  // the page itself provides this global.
  var __vyn: { ctx: Ctx };
}

const dir = mkdtempSync(join(tmpdir(), "vyn-shared-"));
const file = join(dir, "vyn-iptv-sync.json");
const FOLDER = "Dossier de synchronisation : Choisir…";
const FILM = "http://films/1.mkv";

let study: Program;
let salon: Device;

beforeAll(async () => {
  study = await startDesktop({ user: "demo", size: 200, ffmpeg: false });
  const { account } = study.provider;
  // The same user on the same provider, so that a channel picked by name on one PC can be looked
  // up on the other.
  salon = await startDevice("pc", { ...account, u: "demo" });
  await salon.page.goto(salon.running.host.origin);
  await salon.page.waitForSelector("#chs .c[data-id]");
});
afterAll(async () => {
  await salon?.close();
  await study?.close();
  rmSync(dir, { recursive: true, force: true });
});

/** Opens the settings of the account and presses a button there; answers what the user is told. */
async function settings(page: Page, button: string, folder?: string): Promise<string> {
  // Older notices go first, or told could answer with the result of an earlier exchange.
  await forgetNotices(page);
  await page.click("#bSet");
  await page.click("#setnav [data-s=account]");
  await page.getByRole("button", { name: button, exact: true }).click();
  if (folder) {
    // The settings are an open dialog themselves, so the last one is the folder's, which lies over
    // them.
    await page.locator("dialog[open] input").last().fill(folder);
    await page.locator("dialog[open]").last().getByRole("button", { name: "Choisir", exact: true }).click();
  }
  // The prefix fits success and failure alike; which of them it was is for the caller to compare.
  const said = await told(page, "Synchronisation ");
  await page.evaluate(() => document.querySelector<HTMLDialogElement>("#dSet")!.close());
  return said;
}

const exchange = (page: Page) => settings(page, "Synchroniser maintenant : Synchroniser");

async function menu(page: Page, row: string, entry: string, text?: string): Promise<void> {
  await page.locator(row).first().click({ button: "right" });
  await page.locator(".pop").getByText(entry, { exact: true }).click();
  if (!text) return;
  await page.locator("dialog[open] input").fill(text);
  await page.keyboard.press("Enter");
}

/**
 * Compares the beginning, as the label goes on after the name with a comma and more; names cuts at
 * that same comma.
 */
const channel = (name: string) => `#chs .c[aria-label^="${name}"]`;
const names = (page: Page) =>
  page.locator("#chs .c[data-id]").evaluateAll((all) => all.map((el) => el.ariaLabel!.split(", ")[0]!));

test("what is done on one PC is there on the other, and can be taken back there", async () => {
  const [a, b] = [study.page, salon.page];
  expect(await settings(a, FOLDER, dir)).toBe("Synchronisation terminée");
  expect(await settings(b, FOLDER, dir)).toBe("Synchronisation terminée");

  const [one, two, three] = await names(a);
  const group = await a.locator("#gl .gr").nth(2).getAttribute("data-g");
  await menu(a, channel(one!), "Ajouter aux favoris");
  await menu(a, channel(two!), "Renommer…", "Ma chaîne");
  await menu(a, channel(three!), "Masquer");
  await menu(a, `#gl .gr[data-g="${group}"]`, "Masquer");
  // A position is looked up by its address, so this film need not be in the catalogue.
  await a.evaluate((url) => __vyn.ctx.setPos(url, 600, 6000), FILM);
  // The order matters: a has to write the folder before b reads it.
  expect(await exchange(a)).toBe("Synchronisation terminée");
  expect(await exchange(b)).toBe("Synchronisation terminée");

  const there = (page: Page) =>
    page.evaluate(
      ([url, group]) => {
        const { S, getPos, name, byId } = __vyn.ctx;
        const shown = S.fav.map((id) => name(byId.get(id)!));
        return { fav: shown, at: getPos(url!)?.t, group: S.hg.includes(`live|${group}`) };
      },
      [FILM, group] as const,
    );
  expect(await there(b)).toEqual({ fav: [one], at: 600, group: true });
  await b.locator(channel("Ma chaîne")).waitFor();
  // count does not wait. The renamed channel awaited just before shows that the list has already
  // been redrawn with what came from a.
  expect(await b.locator(channel(three!)).count()).toBe(0);

  await menu(b, channel(one!), "Retirer des favoris");
  await menu(b, channel("Ma chaîne"), "Rétablir le nom d'origine");
  // It leaves by itself.
  await expect.poll(() => JSON.parse(readFileSync(file, "utf8")).data.p0.fav).toEqual([]);
  await exchange(a);
  expect((await there(a)).fav).toEqual([]);
  await a.locator(channel(two!)).waitFor();
});

test("a damaged document is replaced and a refused one is told of, and nothing here is lost", async () => {
  const [a, b] = [study.page, salon.page];
  const [one] = await names(a);
  await menu(a, channel(one!), "Ajouter aux favoris");
  // Cut off after 500 characters, the JSON no longer parses. The exchange must still succeed and
  // leave a whole document behind.
  writeFileSync(file, readFileSync(file, "utf8").slice(0, 500));
  expect(await exchange(a)).toBe("Synchronisation terminée");
  expect(JSON.parse(readFileSync(file, "utf8")).v).toBe(1);

  await exchange(b);
  const favs = (page: Page) => page.evaluate(() => __vyn.ctx.S.fav.length);
  expect(await favs(b)).toBe(1);

  // A plain file now stands where the folder was, so nothing can be read or written beneath it.
  // The exchange has to say so, and b must keep its one favourite.
  rmSync(dir, { recursive: true });
  writeFileSync(dir, "");
  expect(await exchange(b)).toMatch(/^Synchronisation impossible\s: /);
  expect(await favs(b)).toBe(1);
});
