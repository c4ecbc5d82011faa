/*
 * Starts Chromium as a process, sets a favourite and an account in the page, kills the browser and
 * looks for both in a new one with the same profile. The host runs on throughout. start() and
 * kill() share the browser variable, so each kill ends the browser started last.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { home } from "../../host/files";
import { type Running, serve } from "../../host/server";
import { chromium as program } from "../../scripts/find.mjs";
import { KEY, type State } from "../../web/js/store";

/* A television is unplugged, a browser crashes: what was set a moment before is there at the next start. */

interface Vyn {
  S: State;
  ctx: { saveNow(): boolean };
}

let running: Running;
let dir: string;
let browser: ChildProcess;

beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), "vyn-kill-"));
  const dist = process.env["VYN_DIST"] || "dist";
  running = await serve({ face: "pc", port: 0, home: home("pc", { VYN_HOME: dir }), dist });
});
afterAll(async () => {
  await kill();
  running.close();
  // Tried again for a while, as files of a browser just killed may still be busy.
  rmSync(dir, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

/** The page, in a browser that has the same profile each time. */
async function start(): Promise<Page> {
  const profile = `--user-data-dir=${join(dir, "profile")}`;
  // Chromium doesn't start as root with its sandbox. On Windows there is no getuid, and the flag
  // is left out.
  const root = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const args = ["--headless=new", ...root, "--disable-gpu", "--no-first-run", profile];
  browser = spawn(program()!, [...args, "--remote-debugging-port=0"], {
    stdio: ["ignore", "ignore", "pipe"],
    // A group of its own, which ends as a whole.
    detached: true,
  });
  // With port 0 Chromium chooses one itself and tells the address on stderr. If the output ends
  // without that line, the loop ends too and the error below is thrown.
  for await (const line of createInterface(browser.stderr!)) {
    const address = /^DevTools listening on (.*)/.exec(line)?.[1];
    if (!address) continue;
    // The first context is that of the profile. A new one would be private and leave nothing for
    // the next start.
    const page = await (await chromium.connectOverCDP(address)).contexts()[0]!.newPage();
    page.setDefaultTimeout(120_000);
    await page.goto(running.host.origin);
    await page.waitForFunction(() => "__vyn" in globalThis);
    return page;
  }
  throw new Error("Chromium did not start");
}

async function kill(): Promise<void> {
  const ended = once(browser, "exit");
  // A browser that has already ended sends no second exit event, and waiting for it would never
  // end.
  if (browser.exitCode !== null || browser.signalCode) return;
  // The minus sign means the whole group, which exists because of detached.
  process.kill(-browser.pid!, "SIGKILL");
  await ended;
}

/** The database answers once what was written before is on the disk: on a busy one that takes a while. */
const isKept = (name: string): Promise<boolean> =>
  new Promise((done) => {
    // This runs inside the page, so it can use only its argument and what the browser offers.
    const open = indexedDB.open(name);
    open.onsuccess = () => {
      const ask = open.result.transaction("k").objectStore("k").get("fav");
      ask.onsuccess = () => {
        open.result.close();
        done(ask.result === '["x1"]');
      };
    };
  });

test("a favourite and an account outlive the browser, in a state that it would write minutes later", async () => {
  const page = await start();
  await page.evaluate(() => {
    const { S, ctx } = (globalThis as unknown as { __vyn: Vyn }).__vyn;
    // Two million characters make the state a large one.
    S.syn = { long: "x".repeat(2_000_000) };
    S.fav = ["x1"];
    S.srcs = [{ id: "a", kind: "m3u", name: "Essai", at: 0, on: false }];
    ctx.saveNow();
  });
  // Without this wait the kill could come before the write has reached the disk.
  await page.waitForFunction(isKept, `${KEY}.state`);
  await kill();
  const found = await (await start()).evaluate(() => {
    const { S } = (globalThis as unknown as { __vyn: Vyn }).__vyn;
    return [S.fav, S.srcs[0]?.name];
  });
  expect(found).toEqual([["x1"], "Essai"]);
});
