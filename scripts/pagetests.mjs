import { execFileSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { join, relative, resolve } from "node:path";
import { build } from "vite";
import { icons } from "./icons.mjs";

const IS_TEST = /\.page\.test\.ts$/;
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

/**
 * Gives page tests the program in one file. As hundreds of modules, each a request anew for each test file, it took them
 * longer to arrive than to be tested. A test that names a module by its address, or comes before
 * the modules, gets them as they are.
 */
export function oneProgram(root, define) {
  const dir = `.cache/page/${process.pid}`;
  const apart = (path) => /import\.meta\.url|vi\.hoisted/.test(readFileSync(path, "utf8"));
  let built;

  async function bundle() {
    process.once("exit", () => rmSync(join(root, dir), { recursive: true, force: true }));
    const files = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "*.page.test.ts"], {
      cwd: root,
    })
      .toString()
      .split("\n")
      .filter((path) => path && !apart(join(root, path)));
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
            minify: { compress: false, mangle: true, codegen: { removeWhitespace: true } },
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
  }

  return {
    name: "vyn-one-program",
    enforce: "pre",
    config: () => ({ server: { preTransformRequests: false } }),
    /** Vite would read its five megabytes once more, for what is in place already. */
    configureServer({ middlewares, moduleGraph }) {
      const program = new RegExp(`^/${dir}/chunks/program-[^?]*`);
      middlewares.use((req, res, next) => {
        // Nothing changes while tests run: what a page has, it needn't ask for again with its next test file.
        const { setHeader } = res;
        res.setHeader = (name, value) =>
          setHeader.call(res, name, value === "no-cache" ? "max-age=3600" : value);
        const [url] = program.exec(req.url) ?? [];
        if (!url) return next();
        const file = join(root, url);
        const code = readFileSync(file, "utf8");
        const module = moduleGraph.getModuleById(file);
        // Where a failure is shown, its place in the source is found by this.
        if (module) module.transformResult ??= { code: code.slice(-100), map: null };
        res.setHeader("content-type", "text/javascript");
        // What came once is read and compiled once.
        res.setHeader("cache-control", "max-age=3600");
        res.end(code);
      });
    },
    async load(id) {
      if (!IS_TEST.test(id) || apart(id)) return;
      await (built ??= bundle());
      return `import "/${dir}/${relative(root, id).replaceAll("\\", "/")}.js";`;
    },
  };
}

/**
 * Serves a module with all that it needs as one file, at "/alone/" and its path, to tests that load it into many frames:
 * each would ask for dozens of modules.
 */
export function alone(root, define) {
  const files = new Map();
  const make = async (path) => {
    const { output } = await build({
      configFile: false,
      root,
      logLevel: "error",
      define,
      plugins: [icons()],
      build: {
        write: false,
        minify: false,
        target: "esnext",
        modulePreload: false,
        rollupOptions: {
          input: resolve(root, path),
          preserveEntrySignatures: "strict",
          output: { codeSplitting: false },
        },
      },
    });
    return output[0].code;
  };
  return {
    name: "vyn-alone",
    configureServer({ middlewares }) {
      middlewares.use("/alone/", (req, res, next) => {
        const path = req.url.replace(/^\/|\?.*/g, "");
        if (!files.has(path)) files.set(path, make(path));
        files.get(path).then((code) => {
          res.setHeader("content-type", "text/javascript");
          res.setHeader("cache-control", "max-age=3600");
          res.end(code);
        }, next);
      });
    },
  };
}
