/*
 * Runs benchmark code against a real Chromium, alone or with the project's sources served to it.
 * `withSources` starts a Vite server and then borrows `withBrowser` for its page, so things end
 * from the inside out: the browser closes first, then the server, even when the callback throws.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { createServer } from "vite";
import { chromium as program } from "../scripts/find.mjs";

const ARGS = [
  "--disable-gpu",
  "--disable-background-networking",
  "--no-first-run",
  "--autoplay-policy=no-user-gesture-required",
];

export async function withBrowser<T>(run: (browser: Browser) => Promise<T>): Promise<T> {
  const browser = await chromium.launch({ executablePath: program(), args: ARGS });
  try {
    return await run(browser);
  } finally {
    await browser.close();
  }
}

/** A blank page that can import the sources: `page.evaluate(() => import("/bench/column.ts"))`. */
export async function withSources<T>(run: (page: Page) => Promise<T>): Promise<T> {
  // Read where it stands: it finds its table beside itself.
  const plugin = pathToFileURL(resolve("scripts/icons.mjs")).href;
  const { icons } = (await import(/* @vite-ignore */ plugin)) as typeof import("../scripts/icons.mjs");
  // Port 0 lets the system choose a free one, so the number is read back after `listen` has
  // resolved. Without hot reload or file watching, an edited source cannot reload the page in the
  // middle of a measurement.
  const server = await createServer({
    configFile: false,
    root: process.cwd(),
    logLevel: "error",
    plugins: [icons()],
    define: { __VERSION__: '"bench"' },
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
    optimizeDeps: { include: ["hls.js", "mpegts.js"] },
  });
  await server.listen();
  const { port } = server.httpServer!.address() as { port: number };
  try {
    return await withBrowser(async (browser) => {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      await page.goto(`http://127.0.0.1:${port}/bench/blank.html`);
      return run(page);
    });
  } finally {
    await server.close();
  }
}
