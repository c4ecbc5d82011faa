import { type Browser, type BrowserContext, chromium } from "playwright-core";
import type { Environment } from "vitest/runtime";
import { chromium as program } from "../scripts/find.mjs";

declare global {
  /** The browser of this worker, which its test files share. */
  var ourBrowser: (() => Promise<Browser>) | undefined;
}

const HOW = {
  executablePath: program(),
  args: ["--no-sandbox", "--disable-gpu", "--no-first-run", "--autoplay-policy=no-user-gesture-required"],
};
/**
 * For pages that nobody looks at, and that live for seconds: the processor draws a quarter of the points, and makes no
 * program faster that will soon be over.
 */
const BRIEF = ["--force-device-scale-factor=0.5", "--js-flags=--no-opt --no-maglev"];
export const launch = (): Promise<Browser> => chromium.launch({ ...HOW, args: [...HOW.args, ...BRIEF] });

/** A browser that finds what the one before has left in the folder. "" is a new one. */
export const launchIn = (
  folder: string,
  options?: Parameters<typeof chromium.launchPersistentContext>[1],
): Promise<BrowserContext> => chromium.launchPersistentContext(folder, { ...HOW, ...options });

/** The surroundings of whole-program tests: to start Chromium costs more than two new devices in it. */
export default {
  name: "browser",
  viteEnvironment: "ssr",
  setup() {
    let browser: Promise<Browser> | undefined;
    globalThis.ourBrowser = async () => {
      if (browser && !(await browser).isConnected()) browser = undefined;
      return (browser ??= launch());
    };
    return { teardown: async () => (await browser)?.close() };
  },
} satisfies Environment;
