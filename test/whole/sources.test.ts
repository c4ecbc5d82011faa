import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { KEY } from "../../web/js/store";
import { type Program, reload, startProgram } from "../program";
import type { Provider } from "../provider";

/* A first start, from the welcome to a catalogue that is there the next day. */

let program: Program;
let provider: Provider;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { size: 60, ffmpeg: false });
  ({ provider, page } = program);
});
afterAll(() => program?.close());

/** Of how many sources the lists are on the disk. */
const kept = (name: string) =>
  new Promise<number>((done) => {
    const open = indexedDB.open(name);
    open.onsuccess = () => {
      const ask = open.result.transaction("k").objectStore("k").get("ch");
      ask.onsuccess = () => {
        open.result.close();
        done(new Set((ask.result?.runs ?? []).map(([source]: [string]) => source)).size);
      };
    };
  });

const loaded = () => page.waitForFunction(() => /^Source/.test(document.querySelector("#msg")!.textContent!));

test("an account and a portal are added at the first start, and are there at the next", async () => {
  await page.goto(program.running.host.origin);
  const { h, u, p } = provider.account;
  await page.fill("#xh", "http://127.0.0.1:9");
  await page.fill("#xu", u);
  await page.fill("#xp", p);
  await page.click("#goX");
  await page.getByText("Échec : serveur injoignable (il refuse la connexion) — vérifiez l'adresse").waitFor();
  await page.fill("#xh", h);
  await page.click("#goX");
  await loaded();

  // The first one has led to the channels.
  await page.click("#bSrc");
  await page.click('[data-p="stk"]');
  await page.fill("#kh", provider.portal.url);
  await page.fill("#km", "00-1a-79-00-00-ff");
  await page.click("#goK");
  await page.getByText("Échec : portail : adresse MAC refusée ou bloquée").waitFor();
  await page.fill("#km", "001a79123456");
  await page.click("#goK");
  await loaded();
  const lines = await page.locator("#srcList li").allInnerTexts();
  expect(lines).toEqual([expect.stringContaining("Xtream"), expect.stringContaining("Portail MAG")]);
  expect(lines[1]).toMatch(/[1-9]\d* chaînes · 0 film ·/);

  // The state is written at the latest when the page closes; what was lost of the lists would come anew.
  await expect.poll(() => page.evaluate(kept, KEY)).toBe(2);
  await reload(page);
  await page.click("#bSrc");
  await expect.poll(() => page.locator("#srcList li").allInnerTexts()).toEqual(lines);
});
