import type { Locator, Page } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import type { Face } from "../../host/room";
import { DICT, PAT } from "../../web/js/i18n.dict";
import { plain } from "../../web/js/lib/translate";
import { KEY } from "../../web/js/store";
import { type Program, press, startProgram } from "../program";

await import("../../web/tv/i18n.tv");

/* Both faces as a viewer walks through them in another language: no French is left, unless others wrote it. */

type Other = "en" | "nl";

// The walks are long: they go side by side.
const started: Program[] = [];
afterAll(() => Promise.all(started.map((program) => program.close())));

// What is still French

const words = (text: string): string[] => text.toLowerCase().match(/\p{L}{3,}/gu) ?? [];
const ours = new Set([...Object.keys(DICT), ...PAT.flatMap(({ fixed }) => fixed)].flatMap(words));
const wordsOf = (to: Other): Set<string> =>
  new Set([...Object.values(DICT), ...PAT].flatMap((said) => words(said[to].replace(/\{=?\d\}/g, " "))));
const others = { en: wordsOf("en"), nl: wordsOf("nl") };

/** A word that French texts have, and no text of the other language. */
const isFrench = (text: string, to: Other): boolean =>
  words(text).some((word) => ours.has(word) && !others[to].has(word));

/** What the page says, without the names and texts from outside that stand on it. */
const said = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const all = new Set<string>();
    const visit = (node: Node) => {
      if (node.nodeType === 3) all.add(node.nodeValue!);
      if (node instanceof Element) {
        if (/^(script|style|textarea|svg|code|pre)$/i.test(node.nodeName)) return;
        if (node.getAttribute("translate") === "no") return;
        for (const name of ["title", "placeholder", "aria-label"]) all.add(node.getAttribute(name) ?? "");
      }
      for (const child of node.childNodes) visit(child);
    };
    visit(document.body);
    // Some come again in tooltips and in the middle of lines.
    const names = [...document.querySelectorAll('[translate="no"], [translate="no"] *')]
      .map((el) => el.textContent.trim())
      .filter((name) => name.length > 3 && /\p{L}/u.test(name))
      .sort((a, b) => b.length - a.length);
    // So does what names stand in the middle of, between two signs that nobody sees.
    const own = (text: string) => text.replace(/\u2068[^\u2069]*\u2069/g, " ");
    return [...all].map(own).map((text) => names.reduce((rest, name) => rest.replaceAll(name, " "), text));
  });

/** Categories, genres and programmes of providers, folders, and the account of the tests. */
const ELSE = /\b(FR|VOSTFR|XXX) \||^\s*\| |\d:\d\d · |:\/\/|\/tmp\/|^drame$|Essai|Info Lumen/;

/** Looks at one place after the other, and lists what is still French there. */
function walk(page: Page, to: Other) {
  const seen = new Set<string>();
  const found: string[] = [];
  return {
    found,
    async look(place: string): Promise<void> {
      await page.waitForTimeout(150);
      for (const text of (await said(page)).map(plain)) {
        if (seen.has(text)) continue;
        seen.add(text);
        if (!ELSE.test(text) && isFrench(text, to)) found.push(`${place}: ${text}`);
      }
    },
  };
}

/** A face whose user has chosen a language before. */
async function startIn(lang: string, face: Face, user: string): Promise<Page> {
  const program = await startProgram(face, { user, size: 400, ffmpeg: false });
  started.push(program);
  const { page } = program;
  await page.addInitScript(
    ([key, lang]) => {
      const state = JSON.parse(localStorage.getItem(key) ?? '{"o":{}}');
      state.o.lang ??= lang;
      localStorage.setItem(key, JSON.stringify(state));
    },
    [KEY, lang] as const,
  );
  await page.goto(program.running.host.origin);
  return page;
}

/** Opens a screen of the television. */
async function go(page: Page, id: string): Promise<void> {
  await page.evaluate((id) => (globalThis as unknown as { __vynGo(id: string): void }).__vynGo(id), id);
  await page.locator(`#pg-${id}.vis`).waitFor();
}

/** What starts the application again, or sets it back to French. */
const AGAIN = /^(Re(load|start|set)|(App|Interface) opnieuw|Instellingen herstellen)/;

const LANGUAGES: readonly Other[] = ["en", "nl"];

test.concurrent.each(LANGUAGES)("the PC face is whole in %s", { timeout: 600_000 }, async (lang) => {
  const page = await startIn(lang, "pc", "demo");
  await page.waitForSelector("#chs .c[data-id]");
  await expect.poll(() => page.getAttribute("html", "lang")).toBe(lang);
  const { found, look } = walk(page, lang);
  const opened = page.locator("body.det, .pop, dialog[open]");
  const open = async (selector: string, button: "left" | "right" = "left") => {
    await page.locator(selector).first().click({ button });
    await opened.first().waitFor();
    await look(selector);
    // The first one may only end the trailer behind a sheet.
    for (let n = 0; n < 5 && (await opened.count()); n++) await press(page, "Escape");
  };

  await look("start");
  for (const tab of ["home", "film", "serie", "fav", "live"]) {
    await page.click(`#tabs [data-t="${tab}"]`);
    await look(tab);
    if (tab === "film" || tab === "serie") await open("#chs .c[data-id]");
  }
  await open("#chs .c[data-id]", "right");
  await open("#gl .gr:nth-child(4) .g", "right");
  for (const id of ["lSort", "bProf", "bSrc", "bPal", "bGrid", "bEpg", "bRec"]) await open(`#${id}`);

  await page.click("#bSet");
  await page.locator("#setAdv").check();
  // Some of what opens takes the place of the settings.
  const tap = (button: Locator) => button.evaluate((el) => (el as HTMLElement).click());
  const sections = page.locator("#setnav button");
  for (let i = (await sections.count()) - 1; i >= 0; i--) {
    await tap(sections.nth(i));
    await look(`settings ${i}`);
    for (const button of await page.locator("#setpane [data-run]").all()) {
      const name = (await button.getAttribute("aria-label"))!;
      if (AGAIN.test(name)) continue;
      await tap(button);
      await look(name);
      for (let n = 0; n < 3 && (await page.locator("dialog[open]").count()) > 1; n++)
        await press(page, "Escape");
    }
  }
  expect(found).toEqual([]);
});

test.concurrent.each(LANGUAGES)("the television is whole in %s", { timeout: 600_000 }, async (lang) => {
  const page = await startIn(lang, "tv", "demo-tv");
  await page.locator("#pg-home .on .cr .f").waitFor();
  const { found, look } = walk(page, lang);
  const open = page.locator("#layers > :not([inert]), dialog[open]");
  const close = async () => {
    for (let i = 0; i < 5 && (await open.count()); i++) await press(page, "Escape");
  };

  await look("home");
  for (const id of ["search", "live", "guide", "fav", "rec", "profiles", "serie", "film"]) {
    await go(page, id);
    await look(id);
  }
  await press(page, "ContextMenu");
  await look("menu of a film");
  await close();
  await press(page, "Enter");
  await look("details of a film");
  await close();

  await go(page, "settings");
  const rows = page.locator(".set-rows .it");
  const sections = await page.locator(".set-secs .it").count();
  for (let section = 1; section < sections; section++) {
    await press(page, "ArrowRight");
    for (let i = await rows.count(); i > 0; i--) {
      const row = page.locator(".set-rows .it.f");
      // Switches have nothing to say.
      if (!(await row.locator(".sw").count()) && !AGAIN.test(await row.innerText())) {
        await press(page, "Enter");
        await look(`settings ${section}, from below ${i}`);
        await close();
      }
      await press(page, "ArrowDown");
    }
    await press(page, "ArrowLeft", "ArrowDown");
  }
  expect(found).toEqual([]);
});

// These poll while a walk may end, which leaves the common `expect` without a test: they take their own.
test.concurrent("the PC face changes its language at once, comes back to the same French, and starts without a dictionary", async ({
  expect,
}) => {
  const page = await startIn("fr", "pc", "demo");
  await page.waitForSelector("#chs .c[data-id]");
  await page.click("#bSet");
  const tabs = () => page.locator("#tabs").innerText();
  const language = page.locator('[data-k="lang"]');
  const french = [await tabs(), await page.locator("#dSet").innerText()];
  await language.selectOption("nl");
  await expect.poll(tabs).toContain("Zenders");
  await language.selectOption("en");
  await expect.poll(tabs).toContain("Channels");
  expect(await page.locator("#dSet h2").innerText()).toBe("Settings");
  await language.selectOption("fr");
  expect([await tabs(), await page.locator("#dSet").innerText()]).toEqual(french);

  // Without the dictionary the next start is French.
  await language.selectOption("en");
  await page.route(/i18n\.dict/, (route) => route.abort());
  await page.reload();
  await page.waitForSelector("#chs .c[data-id]");
  await page.locator("#boot").waitFor({ state: "detached" });
  expect([await page.getAttribute("html", "lang"), await tabs()]).toEqual(["en", french[0]]);
});

test.concurrent("the television changes its language by the remote, and speaks it from the next start", async ({
  expect,
}) => {
  const page = await startIn("fr", "tv", "demo-tv");
  await page.locator("#pg-home .on .cr .f").waitFor();
  await go(page, "settings");
  const selected = (list: string) => page.locator(`.${list} .it.f`).innerText();
  await expect
    .poll(async () => {
      await press(page, "ArrowDown");
      return selected("set-secs");
    })
    .toContain("Apparence");
  await press(page, "ArrowRight");
  expect(await selected("set-rows")).toContain("Langue de l'interface");
  await press(page, "Enter", "ArrowDown", "Enter");
  const rail = () => page.locator("#rail").innerText();
  await expect.poll(rail).toContain("TV guide");
  await expect.poll(() => page.locator("#pg-settings h1").innerText()).toBe("Settings");

  await page.reload();
  await page.locator("body.ready").waitFor();
  expect(await rail()).toContain("TV guide");
});
