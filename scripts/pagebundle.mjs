import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { workerData } from "node:worker_threads";
import { build } from "vite";
import { icons } from "./icons.mjs";
import { apart, IS_TEST } from "./pagefiles.mjs";

/* Builds the program with all page tests that can share it, in a thread of the test run. */

const { root, dir, define } = workerData;

/** Vitest has to see what speaks with it. */
const isOurs = (id) =>
  /^\0|node_modules/.test(id) || !/from "vitest\b/.test(readFileSync(id.split("?")[0], "utf8"));

/** Sheets come with the modules that name them, as they do from Vite's own server. */
const styles = {
  name: "vyn-styles",
  enforce: "pre",
  async resolveId(source, importer) {
    if (!importer || !source.endsWith(".css") || /\.css$|^\0/.test(importer)) return;
    const sheet = await this.resolve(source, importer, { skipSelf: true });
    return sheet && `\0${sheet.id}.js`;
  },
  load(id) {
    if (!id.startsWith("\0") || !id.endsWith(".css.js")) return;
    return `import css from ${JSON.stringify(`${id.slice(1, -3)}?inline`)};
      document.head.append(Object.assign(document.createElement("style"), { textContent: css }));`;
  },
};

const files = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "*.page.test.ts"], {
  cwd: root,
})
  .toString()
  .split("\n")
  // Git also names those that were moved or removed since the last commit.
  .filter((path) => path && existsSync(join(root, path)) && !apart(join(root, path)));
await build({
  configFile: false,
  root,
  base: `/${dir}/`,
  logLevel: "error",
  define,
  plugins: [icons(), styles],
  worker: { format: "es", plugins: () => [icons()] },
  build: {
    outDir: dir,
    minify: false,
    sourcemap: true,
    target: "esnext",
    assetsInlineLimit: 0,
    modulePreload: false,
    reportCompressedSize: false,
    rollupOptions: {
      input: Object.fromEntries(files.map((path) => [path, resolve(root, path)])),
      external: [/^vitest/],
      preserveEntrySignatures: "allow-extension",
      output: {
        entryFileNames: "[name].js",
        chunkFileNames: "chunks/[name]-[hash].js",
        // Each test begins the modules that it imports, and no others.
        strictExecutionOrder: true,
        codeSplitting: {
          groups: [
            // The cache of a page without a history takes no larger files.
            { name: "program", test: isOurs, maxSize: 900_000 },
            { name: "help", test: (id) => !IS_TEST.test(id) },
          ],
        },
      },
    },
  },
});
