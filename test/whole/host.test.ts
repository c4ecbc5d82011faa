/*
 * Runs the host in this process, with a nearly empty page, and calls its objects from a real
 * browser. A small provider stands behind it, which gives one picture, breaks off at one address
 * and leaves all others without an answer. The tests share the page, the running host and the list
 * of what the provider was asked for, so they run in order. One of them replaces the host by a new
 * one on the same port, and the last one starts the built program in processes of its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { BrowserContext, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { home } from "../../host/files";
import { type Running, serve } from "../../host/server";

/* The host objects in a real browser, on a page with nothing else in it. */

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);
/**
 * An empty VYN_DIST counts as unset, because of the ||.
 */
const DIST = process.env["VYN_DIST"] || "dist";
const dir = mkdtempSync(join(tmpdir(), "vyn-whole-"));
let context: BrowserContext;
let page: Page;
let running: Running;
let provider: Server;
let url = "";
/**
 * Each path that the provider was asked for, in order. Tests count in it, or empty it first.
 */
const asked: string[] = [];

/**
 * Port 0 lets the system choose a free one. Whoever starts the host again passes the old port, so
 * that open tabs find it at the same address; the home folder is the same each time.
 */
const start = (port = 0) =>
  serve({ face: "pc", port, home: home("pc", { VYN_HOME: dir }), dist: join(dir, "dist") });

beforeAll(async () => {
  for (const folder of ["web", "page"]) mkdirSync(join(dir, "dist", folder), { recursive: true });
  // The title matters: a test further down changes it in open tabs, and takes its return to PC as
  // proof of a new load.
  writeFileSync(
    join(dir, "dist/web/desktop.html"),
    "<!doctype html><title>PC</title><!--host--><body></body>",
  );
  for (const file of ["page/pc.js", "stamp"]) copyFileSync(join(DIST, file), join(dir, "dist", file));
  provider = createServer((req, res) => {
    asked.push(req.url ?? "");
    // Whatever matches neither address gets no answer, and its connection stays open: that is what
    // the /never pictures need.
    if (req.url === "/a.png") res.end(PNG);
    else if (req.url === "/rude") req.socket.destroy();
  }).listen(0, "127.0.0.1");
  await once(provider, "listening");
  url = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  running = await start();
  context = await (await globalThis.ourBrowser!()).newContext();
  context.setDefaultTimeout(120_000);
  page = await context.newPage();
  await page.goto(running.host.origin);
});
afterAll(async () => {
  // Only the context is closed, as the browser itself comes from outside and isn't this file's to
  // end.
  await context.close();
  running.close();
  provider.close();
  // close() only stops new connections. The requests that were never answered are ended here.
  provider.closeAllConnections();
  rmSync(dir, { recursive: true, force: true });
});

test.each(["index", "desktop", "popout"])(
  "of the modules of %s.html the last one runs, and the others are only fetched",
  (name) => {
    const html = readFileSync(join(DIST, `web/${name}.html`), "utf8");
    // Reversed, the list begins with the tag that stands last in the page. From link, link, script
    // it makes last = script and others = link, link, which the Set folds into one. A second
    // module script among the others, or no preload at all, fails the comparison.
    const [last, ...others] = html.match(/(?<=<)(script type="module"|link rel="modulepreload")/g)!.reverse();
    expect([last, ...new Set(others)]).toEqual(['script type="module"', 'link rel="modulepreload"']);
  },
);

test("members exist for what this host does, and only for that", async () => {
  const found = await page.evaluate(() => [
    typeof appx?.cfgGet,
    typeof appx?.onPower,
    typeof appx?.cast,
    typeof appx?.voice,
    typeof appx?.zoom,
    typeof VynAndroid,
    typeof gsync,
    rec?.relay,
  ]);
  // The five in the middle are cast, voice, zoom, VynAndroid and gsync, which have to be missing
  // here.
  expect(found).toEqual(["function", "function", ...Array(5).fill("undefined"), true]);
  await expect(page.evaluate(() => appx?.syncRead?.("relative"))).rejects.toThrow("Arguments refusés");
});

test("secrets are answered at once, and asked for once", async () => {
  const requests: string[] = [];
  page.on("request", (r) => r.url().includes("/op/sec:") && requests.push(r.url()));
  const wrapped = await page.evaluate(() => {
    const once = appx?.secEnc?.("pässwörd");
    return [once, appx?.secEnc?.("pässwörd"), appx?.secDec?.(once ?? "")];
  });
  expect(wrapped).toEqual([expect.stringMatching(/^v1:/), wrapped[0], "pässwörd"]);
  // Three calls, one request: neither the second wrapping nor the unwrapping of what was just
  // wrapped asks the host again.
  expect(requests).toHaveLength(1);
  // A text with the right beginning that can't be unwrapped gives null, not an error.
  expect(await page.evaluate(() => appx?.secDec?.("v1:AAAA"))).toBeNull();
});

test("a provider that breaks off fails the request, and is asked once", async () => {
  // After round i the provider must have been asked i times in all. A silent second try would
  // already show as 2 in the first round.
  for (let i = 1; i < 4; i++) {
    const seen = await page.evaluate(async (to) => {
      await appx?.cfgGet?.();
      return fetch(__vynRelay + encodeURIComponent(to)).then(
        (r) => r.status,
        (e) => e.name,
      );
    }, `${url}/rude`);
    // fetch rejects with a TypeError when the connection fails, so the page sees a broken request
    // and no status.
    expect(seen).toBe("TypeError");
    expect(asked.filter((a) => a === "/rude")).toHaveLength(i);
  }
});

test("pictures that never come hold nothing up, and those that come can be read", async () => {
  const colour = await page.evaluate(async (from) => {
    const show = (name: string) => {
      const image = new Image();
      image.crossOrigin = "anonymous";
      image.src = `/img?u=${encodeURIComponent(from + name)}`;
      return image;
    };
    // Twelve are more than the six connections that Chromium opens to one host over HTTP/1.1. If
    // the open pictures held them all, cfgGet() below would wait forever.
    const stuck = Array.from({ length: 12 }, (_, i) => show(`/never${i}`));
    // Gives the pictures time to be asked for before the call that must get past them.
    await new Promise((r) => setTimeout(r, 200));
    await appx?.cfgGet?.();
    // A new src gives up the load that is still pending.
    for (const image of stuck) image.src = "";
    const image = show("/a.png");
    await image.decode();
    const pen = document.createElement("canvas").getContext("2d")!;
    pen.drawImage(image, 0, 0);
    // getImageData() throws on a canvas that a picture without permission has tainted, so getting
    // numbers at all shows that it can be read.
    return [...pen.getImageData(0, 0, 1, 1).data];
  }, url);
  expect(colour[0]).toBeGreaterThan(0);
  // Nor has the host given up on them meanwhile: it doesn't ask again for what gave no picture.
  let n = 0;
  await vi.waitFor(async () => {
    // n makes a new address for each try, so the browser can't answer from its own cache, while u
    // stays the same for the host. The first request for /never0 came from the pictures above,
    // hence more than 1 below.
    const src = `/img?u=${encodeURIComponent(`${url}/never0`)}&n=${++n}`;
    await page.evaluate((src) => void Object.assign(new Image(), { src }), src);
    expect(asked.filter((a) => a === "/never0").length).toBeGreaterThan(1);
  });
});

test("after the pictures were cleared, another address of one brings it anew", async () => {
  const load = (n: number) =>
    page.evaluate(
      (from) => Object.assign(new Image(), { src: `/img?${from}` }).decode(),
      `u=${encodeURIComponent(`${url}/a.png`)}&n=${n}`,
    );
  await load(1);
  // Emptied after the first load, so that only the second one counts. A picture that was still
  // kept would leave the list empty.
  asked.length = 0;
  await page.evaluate(() => globalThis.appx!.imgClear!());
  await load(2);
  expect(asked).toEqual(["/a.png"]);
});

test("every tab hears the host through one stream, and comes back when the host was started again", async () => {
  const streams: string[] = [];
  // Listens on the context and before the second tab opens, so that a stream opened by that tab
  // would be seen.
  context.on("request", (r) => r.url().includes("/events") && streams.push(r.url()));
  const second = await context.newPage();
  await second.goto(running.host.origin);
  const tabs = [page, second];
  for (const tab of tabs)
    await tab.evaluate(() => {
      document.title = "old";
      appx?.onPower?.((what) => {
        document.title = what;
      });
    });
  // Sent again at each try, because a tab that isn't listening yet would miss an event that came
  // once.
  await vi.waitFor(async () => {
    running.host.emit("power:event", "resume");
    expect(await Promise.all(tabs.map((t) => t.title()))).toEqual(["resume", "resume"]);
  });

  // No page has asked for /events since the second tab was opened, and yet both heard the host.
  expect(streams).toEqual([]);

  const port = Number(new URL(running.host.origin).port);
  running.close();
  // The port has to be free before the new host can take it.
  await running.closed;
  running = await start(port);
  for (const tab of tabs) {
    // The titles were set to resume above, so PC can only come from a page loaded anew.
    await tab.waitForFunction(() => document.title === "PC" && document.readyState === "complete");
    expect(await tab.evaluate(() => appx?.cfgGet?.())).toEqual({});
  }
  await second.close();
});

test("a second start finds the first, and another program on the port is told", async () => {
  // Runs the built program in a Node process and gives its exit status and what it wrote on both
  // outputs. The code in first runs ahead of the import and can change Node for that process. All
  // runs share the folder named second.
  const run = async (port: string, first = "") => {
    const args = ["start", "--no-open", "--port", port];
    const code = `${first}import(${JSON.stringify(resolve(DIST, "host/main.js"))}).then((m) => m.main(${JSON.stringify(args)}))`;
    const child = spawn(process.execPath, ["-e", code], {
      env: { ...process.env, VYN_HOME: join(dir, "second") },
    });
    let text = "";
    for (const out of [child.stdout, child.stderr]) out.on("data", (d) => (text += d));
    const [status] = await once(child, "exit");
    return [status, text];
  };
  const { origin } = running.host;
  expect(await run(new URL(origin).port)).toEqual([0, `Vyn TV est déjà ouvert : ${origin}\n`]);
  expect(await run(new URL(url).port)).toEqual([1, expect.stringContaining("pris par un autre programme")]);
  // Makes listen() fail as it may for a port that the user has no right to, whatever this machine
  // allows. The microtask lets listen() return first, so that handlers attached right after it
  // hear the error.
  const kept = `require("net").Server.prototype.listen = function () {
    queueMicrotask(() => this.emit("error", Object.assign(new Error(), { code: "EACCES" })));
  };`;
  expect(await run("80", kept)).toEqual([
    1,
    expect.stringContaining("ne laisse pas Vyn TV utiliser le port 80 :"),
  ]);
  // Whatever the port: one folder has one host.
  writeFileSync(join(dir, "second/pc/open"), new URL(origin).port);
  // The provider's port gave 1 above. Now the port in the file leads to the running host, and the
  // answer is 0.
  expect(await run(new URL(url).port)).toEqual([0, `Vyn TV est déjà ouvert : ${origin}\n`]);

  // The same version, built anew since.
  writeFileSync(join(dir, "dist/stamp"), "1");
  const dist = join(dir, "dist");
  // Started after the stamp was changed, so it differs in that from the build that run() starts.
  // It has a folder of its own, as the first host is still running.
  const old = await serve({ face: "pc", port: 0, home: home("pc", { VYN_HOME: join(dir, "old") }), dist });
  writeFileSync(join(dir, "second/pc/open"), new URL(old.host.origin).port);
  expect(await run(new URL(url).port)).toEqual([
    0,
    expect.stringContaining("Une version plus récente est prête"),
  ]);
  old.close();
});
