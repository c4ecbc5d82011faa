import { spawn } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { CDPSession, Page } from "playwright-core";
import type { Face } from "../host/room";
import { startDevice } from "../test/program";
import { viewer } from "../test/provider";
import type { Account } from "../test/provider/types";
import { KEY } from "../web/js/store";
import { sleep } from "../web/js/util";

export interface App {
  /** Another one after each new start. */
  readonly page: Page;
  /** Milliseconds of processor time that scripts took while `act` and the frames after it were under way. */
  script(act: () => unknown, settle?: number): Promise<number>;
  /** The same, of all that the page did for it: it was styled, laid out and drawn too. */
  work(act: () => unknown, settle?: number): Promise<number>;
  /** Milliseconds of processor time of the longest piece of work that the page does, drawing included, during `act`. */
  heaviest(act: () => unknown): Promise<number>;
  /** The longest time, in ms, for which the page answered nothing since the last call. Under 50 it counts as 0. */
  longest(): Promise<number>;
  /** Waits until the page has done what it does after a start: guide, pictures, writes. Gives its longest stop. */
  calm(): Promise<number>;
  /**
   * Starts the application anew, in a new browser as a device does. Gives the milliseconds until there is an element for
   * `selector`. `before` is done while the page is still empty.
   */
  restart(selector: string, before?: (page: Page) => Promise<unknown>): Promise<number>;
  /** The same, and asks the page nothing before it has shown something: each question takes time from it. */
  startAlone(): Promise<void>;
}

const TRAILERS = "www.youtube-nocookie.com";

/** The sample provider and the outside world in a process of their own, as in life: they must not hold up the host. */
async function startWorld(
  size: number,
): Promise<{ account: Account; outside: Record<string, string>; close(): void }> {
  const module = (name: string) =>
    JSON.stringify(pathToFileURL(resolve(process.env["VYN_DIST"] || "dist", `host/${name}.js`)).href);
  const script = `const { startProvider } = await import(${module("provider")});
    const { startOutside, placesAt } = await import(${module("outside")});
    const { account } = await startProvider({ size: ${size}, ffmpeg: false, today: true });
    console.info(JSON.stringify({ account, outside: placesAt(await startOutside()) }));`;
  const child = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [line] = (await once(child.stdout, "data")) as [Buffer];
  return { ...JSON.parse(String(line)), close: () => child.kill() };
}

/**
 * One face of the built program in a browser, with the sample provider's account of `size` entries added. A PC shows its
 * lists, unless it is to begin at `home`.
 */
export async function withApp(
  face: Face,
  size: number,
  run: (app: App) => Promise<void>,
  atHome = false,
): Promise<void> {
  const { account, outside, close } = await startWorld(size);
  // Frames of another site have a process of their own in a PC's browser. Ports make no site.
  if (face === "pc") outside[TRAILERS] = outside[TRAILERS]!.replace("127.0.0.1", "localhost");
  const device = await startDevice(face, account, outside, atHome);
  const { running } = device;
  let page: Page;
  let cdp: CDPSession;
  // Somebody has watched television here: the home has something to show.
  if (face === "tv") running.past = viewer({ account, length: 600 });

  async function open(next: Page, watched = true): Promise<void> {
    page = next;
    page.setDefaultTimeout(180_000);
    cdp = await page.context().newCDPSession(page);
    if (!watched) return;
    // Lines for the console cost a page only while somebody watches it, as here.
    await page.addInitScript(() => {
      console.info = () => {};
    });
    await page.addInitScript(watchTasks);
    await cdp.send("Performance.enable", { timeDomain: "threadTicks" });
    await lookAway(page);
  }

  async function start(before?: (page: Page) => Promise<unknown>, watched = true): Promise<void> {
    await page.goto("about:blank");
    // What a page writes as it leaves may come late.
    await sleep(500);
    await open(await device.again(), watched);
    await before?.(page);
    await page.goto(running.host.origin, { waitUntil: "commit" });
  }

  async function spent(what: string, act: () => unknown, settle = 50): Promise<number> {
    const read = async () => {
      const { metrics } = await cdp.send("Performance.getMetrics");
      return metrics.find((m) => m.name === what)!.value * 1000;
    };
    const before = await read();
    await act();
    await sleep(settle);
    return (await read()) - before;
  }

  try {
    await open(device.page);
    await page!.goto(running.host.origin);
    await run({
      get page() {
        return page;
      },
      script: (act, settle) => spent("ScriptDuration", act, settle),
      work: (act, settle) => spent("TaskDuration", act, settle),
      heaviest: (act) => heaviest(page, cdp, act),
      longest: () => page.evaluate(() => globalThis.longestTask!()),
      async calm() {
        let most = 0;
        for (let quiet = 0; quiet < 5; ) {
          await sleep(1000);
          const ms = await page.evaluate(() => globalThis.longestTask!());
          quiet = ms ? 0 : quiet + 1;
          most = Math.max(most, ms);
        }
        return most;
      },
      async restart(selector, before) {
        await start(before);
        return page.evaluate(shown, selector);
      },
      async startAlone() {
        await start(undefined, false);
        await sleep(2000);
      },
    });
  } finally {
    await device.close();
    close();
  }
}

interface Session {
  send(method: string, params?: object): Promise<unknown>;
}

/**
 * Playwright has the browser keep a copy of every answer, decoded as text in one go when it is complete: the lists of a
 * provider then stop the page for as long as the program's own work may take in all. Only its own session can refuse.
 */
async function lookAway(page: Page): Promise<void> {
  const { toImpl } = (page as unknown as { _connection: { toImpl(page: Page): unknown } })._connection;
  const inside = toImpl(page) as { delegate: { _mainFrameSession: { _client: Session } } };
  const session = inside.delegate._mainFrameSession._client;
  await session.send("Network.disable");
  await session.send("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1 });
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds of processor time. */
  tdur?: number;
}

const MARK = "the page";

async function heaviest(page: Page, cdp: CDPSession, act: () => unknown): Promise<number> {
  const events: TraceEvent[] = [];
  const keep = ({ value }: { value: object[] }) => events.push(...(value as TraceEvent[]));
  cdp.on("Tracing.dataCollected", keep);
  await cdp.send("Tracing.start", {
    transferMode: "ReportEvents",
    traceConfig: { includedCategories: ["disabled-by-default-devtools.timeline", "blink.user_timing"] },
  });
  // Frames of other sites have main threads too.
  await page.evaluate((name) => void performance.mark(name), MARK);
  await act();
  const complete = new Promise((done) => cdp.once("Tracing.tracingComplete", done));
  await cdp.send("Tracing.end");
  await complete;
  cdp.off("Tracing.dataCollected", keep);
  const main = events.find((e) => e.name === MARK)!;
  const tasks = events.filter((e) => e.name === "RunTask" && e.pid === main.pid && e.tid === main.tid);
  return tasks.reduce((most, { tdur = 0 }) => Math.max(most, tdur), 0) / 1000;
}

/** Since the navigation, until the first frame with such an element. */
const shown = async (selector: string): Promise<number> => {
  while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
  return performance.now();
};

/** Until the whole catalogue was written: the next start finds it. */
export async function stored(page: Page): Promise<void> {
  const blocks = () =>
    page.evaluate(async (name) => {
      const open = indexedDB.open(name);
      await new Promise((done) => (open.onsuccess = done));
      const ask = open.result.transaction("k").objectStore("k").get("ch");
      await new Promise((done) => (ask.onsuccess = done));
      open.result.close();
      return ask.result?.blocks.length;
    }, KEY);
  while (!(await blocks())) await sleep(500);
}

declare global {
  var longestTask: (() => number) | undefined;
}

function watchTasks(): void {
  let longest = 0;
  const note = (tasks: PerformanceEntryList) => {
    for (const { duration } of tasks) longest = Math.max(longest, duration);
  };
  const observer = new PerformanceObserver((list) => note(list.getEntries()));
  observer.observe({ type: "longtask" });
  globalThis.longestTask = () => {
    note(observer.takeRecords());
    const found = longest;
    longest = 0;
    return found;
  };
}
