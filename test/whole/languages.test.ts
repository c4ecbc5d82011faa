import { existsSync, readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { DICT, PAT } from "../../web/js/i18n.dict";
import { addBlock, type Entry, plain, translator } from "../../web/js/lib/translate";
import { type Program, press, startProgram } from "../program";
import { KEY } from "../texts";

await import("../../web/tv/i18n.tv");

/* Both faces as a viewer walks through them: what each says is in the dictionaries, unless others wrote it. */

let program: Program;
let page: Page;
afterEach(() => program?.close());

/** What the page says, but for names and texts from outside, which are marked. */
const said = (): Promise<string[]> =>
  page.evaluate(() => {
    const all = new Set<string>();
    const visit = (node: Node) => {
      if (node.nodeType === 3) all.add(node.nodeValue!);
      if (node instanceof Element) {
        if (/^(script|style|textarea|svg|code|pre)$/i.test(node.nodeName)) return;
        if (node.getAttribute("translate") === "no") return;
        // Rows and cards are called by what stands in them.
        const named = node.matches("[data-id], [data-g], .g") || !!node.querySelector('[translate="no"]');
        for (const name of named ? [] : ["title", "placeholder", "aria-label"])
          all.add(node.getAttribute(name) ?? "");
      }
      for (const child of node.childNodes) visit(child);
    };
    visit(document.body);
    return [...all];
  });

const known = translator(DICT, PAT);

/** Texts that still wait for their translation. */
function waiting(): typeof known {
  const [dict, patterns] = [Object.create(null), []];
  const file = "test/untranslated.txt";
  const texts = existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : [];
  const entries = texts.map((text): Entry => [text, "?", "?"]);
  addBlock(dict, patterns, entries);
  return translator(dict, patterns);
}
const waits = waiting();

/** Addresses, dates, and what providers call categories and genres in the middle of a line. */
const ELSE =
  /^(\S+:)?\/|^[\w.-]+\.com$|^(FR|EN|VOSTFR) \| |^drame$|^ex\. |\d+ (janv|févr|mars|avr|mai|juin|juil|août|sept|oct|nov|déc)/;

/** Looks at one place after the other; what is found there and is in no dictionary, by place. */
function walk() {
  const seen = new Set<string>();
  const found: string[] = [];
  return {
    found,
    async look(place: string): Promise<void> {
      await page.waitForTimeout(250);
      for (const text of (await said()).map(plain)) {
        if (seen.has(text)) continue;
        seen.add(text);
        const ours = /\p{L}{3}/u.test(text) && !KEY.test(text) && !ELSE.test(text);
        if (ours && !known(text, "en") && !waits(text, "en")) found.push(`${place}: ${text}`);
      }
    },
  };
}

test("the PC face says nothing that has no translation, and comes back to the same French", async () => {
  program = await startProgram("pc", { user: "demo", size: 400, ffmpeg: false });
  ({ page } = program);
  await page.goto(program.running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");
  const { found, look } = walk();
  const open = async (selector: string, button: "left" | "right" = "left") => {
    await page.locator(selector).first().click({ button });
    await look(selector);
    await page.keyboard.press("Escape");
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
  await page.locator("#chs .c[data-id]").first().click();
  await look("playing");

  await page.click("#bSet");
  await page.locator("#setAdv").check();
  const sections = page.locator("#setnav button");
  for (let i = (await sections.count()) - 1; i >= 0; i--) {
    await sections.nth(i).click();
    await look(`settings ${i}`);
  }
  expect(found).toEqual([]);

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

test("the television says nothing that has no translation, and speaks English from the start", async () => {
  program = await startProgram("tv", { user: "demo-tv", size: 400, ffmpeg: false });
  ({ page } = program);
  await page.goto(program.running.host.origin);
  await page.locator("#pg-home .on .cr .f").waitFor();
  const { found, look } = walk();
  await look("home");
  const go = async (id: string) => {
    await page.evaluate((id) => (globalThis as unknown as { __vynGo(id: string): void }).__vynGo(id), id);
    await page.locator(`#pg-${id}.vis`).waitFor();
  };
  for (const id of ["search", "live", "guide", "fav", "rec", "profiles", "serie", "film"]) {
    await go(id);
    await look(id);
  }
  await press(page, "ContextMenu");
  await look("menu of a film");
  await press(page, "Escape", "Enter");
  await look("details of a film");
  await press(page, "Escape");
  await go("settings");
  for (let i = 0; i < 12; i++) {
    await press(page, "ArrowDown");
    await look(`settings ${i}`);
  }
  expect(found).toEqual([]);

  const selected = (list: string) => page.locator(`.${list} .it.f`).innerText();
  // The walk has left it at its last section.
  await expect
    .poll(async () => {
      await press(page, "ArrowUp");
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
