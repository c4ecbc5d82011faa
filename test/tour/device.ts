import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import type { Face } from "../../host/room";
import { standStill } from "../still";
import { holdTime } from "./clock";
import { openEyes } from "./eyes";
import { NOW, stopDate, ZONE } from "./now";
import { ENDLESS, type Rest, restOf } from "./rest";
import { SCREENS, VARIANTS } from "./variants";

export interface Device {
  page: Page;
  rest: Rest;
  /** Loads the page anew, with what it remembered when it was first at rest. */
  again(): Promise<void>;
  close(): Promise<void>;
}

/** What a start does late, it has done by then, ms. */
const STARTED = 70_000;

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const { port } = server.address() as { port: number };
  await new Promise((done) => server.close(done));
  return port;
}

/** Chance falls the same way each time, whatever was asked of it before. */
function chance(): void {
  let seed = 1;
  const next = () => {
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff;
    return seed / 0x80000000;
  };
  Math.random = next;
  crypto.getRandomValues = (into) => {
    const bytes = new Uint8Array(into!.buffer, into!.byteOffset, into!.byteLength);
    for (let i = 0; i < bytes.length; i++) bytes[i] = next() * 256;
    return into;
  };
}

/**
 * A page has its steps back to itself: those of the browser take their own time, and the frames of other sites take part
 * in them, so that one too many leads out of the program.
 */
function ownSteps(): void {
  const states: unknown[] = [null];
  let at = 0;
  Object.defineProperty(history, "state", { get: () => states[at] });
  history.pushState = (state) => void states.splice(++at, states.length, state);
  history.replaceState = (state) => void (states[at] = state);
  history.go = (steps = 0) =>
    void setTimeout(() => {
      at = Math.min(states.length - 1, Math.max(0, at + steps));
      dispatchEvent(new PopStateEvent("popstate", { state: states[at] }));
    });
  history.back = () => history.go(-1);
}

/**
 * Runs in the page: copies its databases to others of the same origin, whose names begin so, or back from there. The
 * program keeps a copy of its state there too.
 */
async function copyBases(prefix: string, back: boolean): Promise<void> {
  const asked = <T>(request: IDBRequest<T>) =>
    new Promise<T>((done, fail) => {
      request.onsuccess = () => done(request.result);
      request.onerror = () => fail(request.error);
    });
  for (const { name = "", version } of await indexedDB.databases()) {
    if (name.startsWith(prefix) !== back) continue;
    const from = await asked(indexedDB.open(name, version));
    const to = back ? name.slice(prefix.length) : prefix + name;
    await asked(indexedDB.deleteDatabase(to));
    const open = indexedDB.open(to, version);
    open.onupgradeneeded = () => {
      for (const store of from.objectStoreNames) open.result.createObjectStore(store);
    };
    const into = await asked(open);
    for (const store of from.objectStoreNames) {
      const all = from.transaction(store).objectStore(store);
      const [keys, values] = await Promise.all([asked(all.getAllKeys()), asked(all.getAll())]);
      const put = into.transaction(store, "readwrite").objectStore(store);
      await Promise.all(keys.map((key, i) => asked(put.put(values[i], key))));
    }
    from.close();
    into.close();
  }
}

/** Starts the host of a device whose folder is `home`. It answers what ends it. */
async function startHost(home: string, args: string[]): Promise<() => Promise<unknown>> {
  const program = spawn(process.execPath, [fileURLToPath(new URL("./house.js", import.meta.url)), ...args], {
    env: { ...process.env, VYN_HOME: home, HOME: home, VYN_OPEN: "0", TZ: ZONE },
    stdio: ["pipe", "pipe", "inherit"],
  });
  const ended = new Promise((done) => program.once("exit", done));
  await new Promise<void>((done, fail) => {
    let said = "";
    program.stdout.on("data", (text) => (said += text).includes("http:") && done());
    program.once("exit", () => fail(new Error(`Le programme ne démarre pas : ${said}`)));
  });
  return () => {
    program.kill("SIGKILL");
    return ended;
  };
}

/** Starts the program in the folder `dist` as a device of its own, and waits until nothing happens any more. */
export async function startDevice(
  browser: Browser,
  dist: string,
  face: Face,
  variant: string,
): Promise<Device> {
  const home = mkdtempSync(join(tmpdir(), "vyn-tour-"));
  const kept = `${home}-kept`;
  const port = await freePort();
  const host = () => startHost(home, [join(dist, "host/main.js"), face, variant, `${port}`]);
  const context = await browser.newContext({
    ...SCREENS[VARIANTS[variant]!.phone ? "phone" : face],
    reducedMotion: "reduce",
    timezoneId: ZONE,
    locale: "fr-FR",
  });
  let end = await host();
  async function close(): Promise<void> {
    await context.close().catch(() => {});
    await end();
    for (const folder of [home, kept]) rmSync(folder, { recursive: true, force: true });
  }

  try {
    const page = await context.newPage();
    page.setDefaultTimeout(60_000);
    // A page that records asks before it goes.
    page.on("dialog", (dialog) => {
      const answer = dialog.type() === "beforeunload" ? dialog.accept() : dialog.dismiss();
      answer.catch(() => {});
    });
    await page.addInitScript(stopDate, NOW);
    for (const script of [holdTime, chance, ownSteps, standStill]) await page.addInitScript(script);
    await page.addInitScript(openEyes, ENDLESS.source);
    const rest = restOf(page);
    const origin = `http://127.0.0.1:${port}`;
    // Pictures that don't come aren't waited for.
    const go = (to: string) => page.goto(to, { waitUntil: "domcontentloaded" });
    const copy = async (back: boolean) => {
      // Streams that never come hold all connections to an address.
      await page.goto("about:blank");
      await go(`${origin}/nowhere`);
      await page.evaluate(`(${copyBases})("tour-", ${back})`);
    };
    const load = async () => {
      await go(origin);
      await rest.pass(STARTED);
    };
    await load();
    await page.addInitScript(
      (state) => {
        if (location.protocol !== "http:" || top !== self) return;
        localStorage.clear();
        Object.assign(localStorage, state);
      },
      await page.evaluate(() => ({ ...localStorage })),
    );
    await copy(false);
    await end();
    cpSync(home, kept, { recursive: true });
    end = await host();
    const again = async () => {
      await copy(true);
      await end();
      rmSync(home, { recursive: true, force: true });
      cpSync(kept, home, { recursive: true });
      end = await host();
      await load();
    };
    await again();
    return { page, rest, again, close };
  } catch (e) {
    await close();
    throw e;
  }
}
