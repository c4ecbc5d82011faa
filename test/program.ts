import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import { home } from "../host/files";
import * as rooms from "../host/ops";
import type { Face, MakeRoom } from "../host/room";
import { type Running, serve } from "../host/server";
import type { Places } from "../web/js/lib/reroute";
import { KEY } from "../web/js/store";
import { launchIn } from "./browser";
import { type OutsideInfo, placesAt, startOutside } from "./outside";
import { type Provider, startProvider } from "./provider";
import type { Account, ProviderOptions } from "./provider/types";
import { standStill } from "./still";

/** The size of the screen that each face is made for. */
export const SCREEN = { pc: { width: 1440, height: 900 }, tv: { width: 1920, height: 1080 } };

export interface Device {
  running: Running;
  /** Still empty: `page.goto(running.host.origin)` starts the application. */
  page: Page;
  /** A page on a device of its own, such as a phone. It ends with this one at the latest. */
  beside(options?: BrowserContextOptions): Promise<Page>;
  /** Ends the browser and starts it anew, where it is this device's own. The page is still empty. */
  again(): Promise<Page>;
  close(): Promise<void>;
}

declare global {
  /** What the page has told its user: a notice goes after some seconds, or gives way to the next. */
  var notices: string[];
}

function noteNotices(): void {
  globalThis.notices = [];
  const note = new MutationObserver((changes) => {
    for (const { textContent } of changes.flatMap(({ addedNodes }) => [...addedNodes]))
      notices.push((textContent ?? "").replace(/[\u2068\u2069]/g, "").replace(/\s+/g, " "));
  });
  addEventListener("DOMContentLoaded", () => {
    const at = document.querySelector("#toasts, #toast");
    if (at) note.observe(at, { childList: true });
  });
}

/** What plays by itself does so, as where motion isn't reduced. What moves is still left out. */
function playByItself(): void {
  const { matchMedia } = globalThis;
  globalThis.matchMedia = (query) =>
    matchMedia.call(globalThis, query.replace("(prefers-reduced-motion: reduce)", "not all"));
}

/** A Chromium without a window listens for ever. One on a desktop soon says that its service doesn't answer. */
function hearNobody(): void {
  class Deaf extends EventTarget {
    start(): void {
      setTimeout(() => {
        this.dispatchEvent(Object.assign(new Event("error"), { error: "network" }));
        this.dispatchEvent(new Event("end"));
      });
    }
    abort(): void {}
  }
  Object.assign(globalThis, { SpeechRecognition: Deaf, webkitSpeechRecognition: Deaf });
}

/** Waits until the page has told its user so, however long ago. Answers with the whole notice, which counts once. */
export async function told(page: Page, text: string): Promise<string> {
  const notice = await page.waitForFunction((text) => {
    const i = notices.findIndex((notice) => notice.includes(text));
    return i >= 0 && notices.splice(i, 1)[0]!;
  }, text);
  return String(await notice.jsonValue());
}

/** Takes away what the page has told: the same is told anew then. */
export const forgetNotices = (page: Page): Promise<void> =>
  page.evaluate(() => {
    document.querySelector("#toasts")?.replaceChildren();
    notices.length = 0;
  });

/** A PC that starts where it was left, which is among its channels, and whose first questions were answered. */
const LISTS = JSON.stringify({ o: { startTab: "last", v548: 1, wizardDone: true, padHint: 1 } });

const ANSWERED = JSON.stringify({ o: { wizardDone: true } });

/**
 * One face of the built program as on a new device, in a browser. It adds `account`, if any, by itself, and finds the
 * services of the outside world at `outside`. A PC shows its lists first, unless it is to begin at `home`. `more` are
 * areas of the host that a PC hasn't.
 */
export async function startDevice(
  face: Face,
  account?: Account,
  outside?: Places,
  atHome = false,
  more?: Record<string, MakeRoom>,
): Promise<Device> {
  const dir = mkdtempSync(join(tmpdir(), "vyn-program-"));
  const dist = process.env["VYN_DIST"] || "dist";
  const running = await serve({
    face,
    port: 0,
    home: home(face, { VYN_HOME: dir }),
    dist,
    outside,
    rooms: { ...rooms, ...more },
  });
  if (account) running.demo = { kind: "xt", name: "Essai", ...account };
  const contexts: BrowserContext[] = [];
  const beside = async (options?: BrowserContextOptions) => {
    const browser = await globalThis.ourBrowser?.();
    // Nobody looks at what moves, and it is drawn without a graphics card.
    const context = await (browser
      ? browser.newContext({ reducedMotion: "reduce", ...options })
      : launchIn(join(dir, "browser"), options));
    contexts.push(context);
    // For what hangs: a busy machine may take a minute for a start.
    context.setDefaultTimeout(120_000);
    return context.pages()[0] ?? context.newPage();
  };
  const leave = () => Promise.all(contexts.splice(0).map((context) => context.close()));
  const open = () => beside({ viewport: SCREEN[face] });
  const page = await begin();

  async function begin(): Promise<Page> {
    const page = await open();
    // The speed table has the page as a user has it.
    if (globalThis.ourBrowser)
      for (const script of [noteNotices, hearNobody, standStill]) await page.addInitScript(script);
    if (!atHome)
      await page.addInitScript(
        ([key, state]) => {
          if (location.protocol === "http:" && !localStorage.getItem(key)) localStorage.setItem(key, state);
        },
        [KEY, face === "pc" ? LISTS : ANSWERED] as const,
      );
    return page;
  }

  return {
    running,
    page,
    beside,
    again: () => leave().then(open),
    async close() {
      await leave();
      running.close();
      // Pictures may still be on their way to the disk, also while it is emptied.
      for (let left = 50; existsSync(dir); left--)
        try {
          rmSync(dir, { recursive: true, force: true });
        } catch (e) {
          if (!left) throw e;
          await new Promise((done) => setTimeout(done, 200));
        }
    },
  };
}

/**
 * Presses keys one after the other. Each goes down and up in one go: on a busy machine the time between two messages
 * would make a long press of it.
 */
export async function press({ keyboard }: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await Promise.all([keyboard.down(key), keyboard.up(key)]);
}

/** Presses a key until `there`. Whoever isn't there after so many goes the wrong way. */
export async function pressUntil(
  page: Page,
  key: string,
  there: () => Promise<boolean>,
  most = 50,
): Promise<void> {
  for (let left = most; !(await there()); left--) {
    if (!left) throw new Error(`${most} × ${key} lead nowhere`);
    await press(page, key);
  }
}

/**
 * Loads the page anew, as it does itself. A moment after something was closed it takes a step back in the history, which
 * would call off what the browser is asked for from outside.
 */
export async function reload(page: Page): Promise<void> {
  await page.waitForLoadState();
  await Promise.all([
    page.waitForEvent("load"),
    page.evaluate(() => void setTimeout(() => location.reload())),
  ]);
}

export interface Program extends Device {
  provider: Provider;
  /** For `visit` of `outside/remote`, under the name "-". */
  outside: OutsideInfo;
}

export interface ProgramOptions extends ProviderOptions {
  /** The user whose account a page without any source adds. Without one, the first start is the user's. */
  user?: string;
  atHome?: boolean;
  /** What plays by itself does so, trailers above all. */
  lively?: boolean;
}

/** A device with the sample provider and the outside services beside it. */
/** What web views of that age lack, as far as it can be taken away: the pages fill in what they use. */
function beChromium90(): void {
  // The player of trailers is no page of ours.
  if (self !== top) return;
  const LATER: [owner: object, names: string][] = [
    [Object, "hasOwn groupBy"],
    [Map, "groupBy"],
    [Promise, "withResolvers try"],
    [URL, "canParse parse"],
    [Array, "fromAsync"],
    [Array.prototype, "at findLast findLastIndex toReversed toSorted toSpliced with"],
    [Uint8Array.prototype, "at"],
    [Object.getPrototypeOf(Uint8Array.prototype), "at findLast findLastIndex toReversed toSorted with"],
    [String.prototype, "at isWellFormed toWellFormed"],
    [
      Set.prototype,
      "union intersection difference symmetricDifference isSubsetOf isSupersetOf isDisjointFrom",
    ],
    [AbortSignal, "any timeout"],
    [AbortSignal.prototype, "reason throwIfAborted"],
    [Element.prototype, "checkVisibility"],
    [HTMLElement.prototype, "popover showPopover hidePopover togglePopover inert"],
    [HTMLInputElement.prototype, "showPicker"],
    [Crypto.prototype, "randomUUID"],
    [Response, "json"],
    [globalThis, "structuredClone scheduler Iterator"],
  ];
  for (const [owner, names] of LATER)
    for (const name of names.split(" ")) Reflect.deleteProperty(owner, name);
}

export async function startProgram(
  face: Face,
  { user, atHome, lively, ...options }: ProgramOptions = {},
): Promise<Program> {
  const provider = await startProvider(options);
  const outside = await startOutside({ control: true });
  const account = user ? { ...provider.account, u: user } : undefined;
  const device = await startDevice(face, account, placesAt(outside), atHome);
  await device.page.addInitScript(beChromium90);
  if (lively) await device.page.addInitScript(playByItself);
  return {
    ...device,
    provider,
    outside,
    async close() {
      await device.close();
      await provider.close();
      await outside.close();
    },
  };
}

/** The PC face with its first channels on the screen. */
export async function startDesktop(options: ProgramOptions): Promise<Program> {
  const program = await startProgram("pc", options);
  await program.page.goto(program.running.host.origin);
  await program.page.waitForSelector("#chs .c[data-id]");
  return program;
}
