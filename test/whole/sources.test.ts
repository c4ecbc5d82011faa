import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { home } from "../../host/files";
import { type Running, serve } from "../../host/server";
import { chromium as program } from "../../scripts/find.mjs";
import { type Provider, startProvider } from "../provider";

/* A first start, from the welcome to a catalogue that is there the next day. */

const dir = mkdtempSync(join(tmpdir(), "vyn-sources-"));
let provider: Provider;
let running: Running;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  provider = await startProvider({ size: 60, ffmpeg: false });
  running = await serve({
    face: "pc",
    port: 0,
    home: home("pc", { VYN_HOME: dir }),
    dist: process.env["VYN_DIST"] || "dist",
  });
  browser = await chromium.launch({ executablePath: program(), args: ["--no-sandbox"] });
  page = await browser.newPage();
  page.setDefaultTimeout(15_000);
});
afterAll(async () => {
  await browser?.close();
  running?.close();
  await provider?.close();
  rmSync(dir, { recursive: true, force: true });
});

const loaded = () => page.waitForFunction(() => /^Source/.test(document.querySelector("#msg")!.textContent!));

test("an account and a portal are added at the first start, and are there at the next", async () => {
  await page.goto(running.host.origin);
  const { h, u, p } = provider.account;
  await page.fill("#xh", h);
  await page.fill("#xu", u);
  await page.fill("#xp", p);
  await page.click("#goX");
  await loaded();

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
  expect(lines[1]).toMatch(/[1-9]\d* chaînes · 0 films/);

  // Both the state and the lists are written a moment later, and at the latest when the page closes.
  await page.waitForTimeout(1500);
  await page.reload();
  await page.click("#bSrc");
  await expect.poll(() => page.locator("#srcList li").allInnerTexts()).toEqual(lines);
});
