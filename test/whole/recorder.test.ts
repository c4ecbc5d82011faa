/*
 * Checks recordings against a real provider process and real files. The first test runs the
 * program as a child process, kills it in the middle of a scheduled recording, examines the file,
 * and starts it again on the same `dir` and port to see the recording go on. The second uses a
 * television page: it records a portal's channel, watches it through the program's relay, then
 * plays the finished file. `provider` serves both tests, while `child` is the process started
 * last.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { which } from "../../scripts/find.mjs";
import type { PlayerRequest } from "../../web/js/types/playback";
import type { RunningRecording } from "../../web/js/types/recording";
import { client, type HostClient } from "../host";
import { startDevice } from "../program";
import { type Provider, startProvider } from "../provider";

/* Recordings over the death of the program, and as a television uses them. */

const dir = mkdtempSync(join(tmpdir(), "vyn-killed-"));
/**
 * The path is pasted into code as a string, so `JSON.stringify` adds the quotes and escapes. `||`
 * makes an empty `VYN_DIST` count as unset.
 */
const main = JSON.stringify(resolve(process.env["VYN_DIST"] || "dist", "host/main.js"));
let provider: Provider;
let child: ChildProcess;

/**
 * Starts the program in a process that can be killed without ending the tests, and answers a
 * client once it says that it is ready. Output comes in pieces, so `said` gathers it and a message
 * cut in two is still found.
 */
async function start(port: number): Promise<HostClient> {
  const code = `import(${main}).then((m) => m.main(["tv", "--no-open", "--port", "${port}"]))`;
  child = spawn(process.execPath, ["-e", code], { env: { ...process.env, VYN_HOME: dir } });
  let said = "";
  child.stdout?.on("data", (b) => (said += b));
  await vi.waitUntil(() => said.includes("est prêt"), { timeout: 40_000 });
  return client(`http://127.0.0.1:${port}`);
}

/**
 * Listening on port 0 lets the system pick a free port, which is given back so that the program
 * can take it.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

beforeAll(async () => {
  provider = await startProvider();
});
afterAll(async () => {
  child?.kill("SIGKILL");
  await provider.close();
  rmSync(dir, { recursive: true, force: true });
});

test("a scheduled recording opens in any player after the program was killed, and goes on at the next start", async () => {
  const port = await freePort();
  let host = await start(port);
  const user = "unusual-name";
  const url = `${provider.url}/live/${user}/demo/${provider.samples.live}.ts`;
  const now = Date.now();
  // Began one second ago and ends in ten minutes, so it is due at once and still due after the
  // kill and the second start.
  const plan = { cid: "c", url, name: "La Une", title: "Film", s: now - 1000, e: now + 600_000 };
  expect(await host.call("rec:schedAdd", plan)).toMatchObject({ ok: true });
  // Reads `host` at each call, so after the restart the same function asks the new program.
  const recording = async () => ((await host.call("rec:list")) as RunningRecording[])[0];
  await vi.waitUntil(async () => ((await recording())?.bytes ?? 0) > 1_500_000, { timeout: 40_000 });
  const { file } = (await recording())!;
  child.kill("SIGKILL");
  // Once the process has gone it can write no more, so the size read next is final, and its port
  // is free for the second start.
  await once(child, "exit");

  const { size } = statSync(file);
  // Counts the packets by reading the whole file. A line such as `video,250` yields 250; without a
  // video line the result is `NaN`, which fails the comparison too.
  const probe = ["-v", "error", "-count_packets", "-show_entries", "stream=codec_type,nb_read_packets"];
  const { stdout, stderr } = await promisify(execFile)(which("ffprobe")!, [...probe, "-of", "csv=p=0", file]);
  expect(stderr).toBe("");
  expect(Number(/video,(\d+)/.exec(stdout)?.[1])).toBeGreaterThan(25);
  // The account's name and password are readable nowhere.
  for (const path of readdirSync(dir, { recursive: true, encoding: "utf8" }))
    if (statSync(join(dir, path)).isFile())
      expect(readFileSync(join(dir, path)).includes(user), path).toBe(false);

  host = await start(port);
  await vi.waitFor(async () => expect(await recording()).toMatchObject({ id: "c", file }));
  // Growth beyond the size at the kill shows that the second program adds to the same file instead
  // of beginning it anew.
  await vi.waitUntil(() => statSync(file).size > size + 500_000, { timeout: 40_000 });
  await host.call("rec:stop", "c");
  // What the user stopped stays stopped, although its time isn't over.
  expect(await host.call("rec:sched")).toMatchObject([{ cid: "c", on: 1 }]);
  // The plan is still on and its time still runs, so this gives a recording that wrongly began
  // again the time to show up.
  await new Promise((r) => setTimeout(r, 1500));
  expect(await recording()).toBeUndefined();
});

test("a television records a portal's channel, watches it on the same connection, and plays the file", async () => {
  const { running, page, close } = await startDevice("tv");
  const { url, mac } = provider.portal;
  const command = `ffmpeg http://localhost/ch/${provider.samples.live}_`;
  // Address, MAC and command are encoded one by one, so a `|` inside one of them becomes `%7C` and
  // can't be taken for a separator.
  const ref = `stalker:${[url, mac, command].map(encodeURIComponent).join("|")}`;
  // The flag is passed as an argument because the inner function runs in the page and can't see
  // variables from here. Only a file must report a length above one second; a live stream needn't.
  const playing = (live: boolean) =>
    page.waitForFunction((live) => {
      const video = document.querySelector<HTMLVideoElement>(".tvp.full video:not(.spare)");
      return video && video.currentTime > 0 && video.readyState > 2 && (live || video.duration > 1);
    }, live);
  try {
    await page.goto(running.host.origin);
    await page.waitForFunction(() => globalThis.__stkAsk && globalThis.rec?.start);
    expect(await page.evaluate(() => rec?.relay)).toBe(true);
    const start = { id: "p/1", url: ref, name: "Portail", ms: 600_000 };
    const { file = "" } = (await page.evaluate((o) => rec?.start?.(o), start)) ?? {};
    await page.evaluate(() => {
      const item = {
        id: "p/1",
        name: "",
        url: `${location.origin}/recrelay/p%2F1.ts`,
        live: true,
        type: "live",
      };
      android?.play({ item, list: [], pos: 0 } as unknown as PlayerRequest);
    });
    await playing(true);
    // Recording and picture run at once, yet the provider counts one connection, since the player
    // reads from `/recrelay/`.
    expect(await provider.open(mac)).toBe(1);
    const bytes = () => page.evaluate(async () => (await rec?.list?.())?.[0]?.bytes);
    await expect.poll(bytes).toBeGreaterThan(2_000_000);
    await page.evaluate(() => {
      android?.stop();
      return rec?.stop?.("p/1");
    });
    // The recorder is given the bare file name, without its folder.
    await page.evaluate((name) => rec?.open?.(name), basename(file));
    await playing(false);
  } finally {
    await close();
  }
});
