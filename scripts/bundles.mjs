import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { normalizePath } from "vite";
import { icons } from "./icons.mjs";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
/** As Vite names its modules, with which some are compared: with "/" on Windows too. */
const at = (path) => normalizePath(resolve(ROOT, path));
/** Where a build goes: `dist`, or VYN_DIST for a trial beside it. */
export const DIST = process.env.VYN_DIST || "dist";

const { version } = JSON.parse(readFileSync(at("package.json"), "utf8"));

const common = {
  configFile: false,
  root: at("web"),
  logLevel: "warn",
  clearScreen: false,
  define: { __VERSION__: JSON.stringify(version) },
};

/**
 * Names the file of a module that some page needs at once, after all the pages that do, or may later: a start waits for
 * each file, and there would be sixty. What no page needs at once has files of its own.
 */
function startFiles(entries) {
  let users;
  return (id, graph) => {
    users ??= usersOf(entries, (module) => graph.getModuleInfo(module));
    const names = users.get(id) ?? [];
    return names.some((name) => !name.startsWith("_")) ? names.join("-") : null;
  };
}

function usersOf(entries, info) {
  const users = new Map();
  for (const [name, entry] of Object.entries(entries)) {
    const now = new Set([entry]);
    for (const module of now) for (const next of info(module)?.importedIds ?? []) now.add(next);
    const ever = new Set(now);
    for (const module of ever) {
      users.set(module, [...(users.get(module) ?? []), now.has(module) ? name : `_${name}`]);
      const { importedIds = [], dynamicallyImportedIds = [] } = info(module) ?? {};
      for (const next of [...importedIds, ...dynamicallyImportedIds]) ever.add(next);
    }
  }
  return users;
}

const PAGES = Object.fromEntries(
  [
    ["index", "web/index.html"],
    ["desktop", "web/desktop.html"],
    ["popout", "web/popout.html"],
    // Built with the pages, because it shares their state.
    ["tvplayer", "host/page/tvplayer.ts"],
  ].map(([name, p]) => [name, at(p)]),
);

/**
 * Of a page's modules the last one runs, and takes the others with it: they are only fetched beside it. Safari runs a
 * module of its own tag before what that one waits for is there.
 */
const oneModule = {
  name: "vyn-one-module",
  transformIndexHtml: {
    order: "post",
    handler: (page) =>
      page.replace(
        /<script type="module"( crossorigin) src="([^"]+)"><\/script>(?=.*?<script type="module")/gs,
        '<link rel="modulepreload"$1 href="$2">',
      ),
  },
};

/** Puts the modules of a page into its `<template id="program">`, if it has one: the page takes them out itself. */
const modulesLater = {
  name: "vyn-modules-later",
  transformIndexHtml: {
    order: "post",
    handler(page) {
      const place = /(?<=<template id="program">.*)(?=<\/template>)/;
      if (!place.test(page)) return;
      const tag = /\s*<(?:link rel="modulepreload".*?>|script type="module".*?<\/script>)/g;
      const modules = page.match(tag) ?? [];
      return page.replace(tag, "").replace(place, () => modules.join(""));
    },
  },
};

/** The MPEG-TS player would write its worker's script anew at each start, and keep each: it's told where one is. */
const tsWorker = {
  name: "vyn-ts-worker",
  transform(code, id) {
    if (!id.includes("mpegts.js/dist/")) return;
    const found = code.replace(
      /(function \w\(\w,(\w)\)\{if\(this\.TAG="Transmuxer".{0,120}?this\._worker=)(?=\w+\(\)\()/,
      "$1$2.workerPath?new Worker($2.workerPath):",
    );
    if (found === code) this.error("mpegts.js starts its worker in another way.");
    return { code: found, map: null };
  },
};

/** The pages and the modules that they share, hashed. */
export const pages = () => ({
  ...common,
  plugins: [icons(), oneModule, modulesLater, tsWorker],
  worker: { format: "es", plugins: () => [icons()] },
  build: {
    outDir: at(`${DIST}/web`),
    // An open page goes on loading files of the build that it came from.
    emptyOutDir: false,
    target: "chrome90",
    cssTarget: ["chrome90", "safari16.4"],
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      input: PAGES,
      // A PC's television asks for its player by name.
      output: {
        entryFileNames: ({ name }) => (name === "tvplayer" ? "[name].js" : "assets/[name]-[hash].js"),
        codeSplitting: {
          groups: [{ debugName: "start", name: startFiles(PAGES), includeDependenciesRecursively: false }],
        },
      },
    },
  },
});

const script = (name, entry) => ({
  ...common,
  build: {
    outDir: at(`${DIST}/page`),
    emptyOutDir: false,
    target: "chrome90",
    // The oldest web views don't know the short forms.
    minify: name !== "old-view",
    lib: { entry: at(entry), formats: ["iife"], name: "vynPage", fileName: () => `${name}.js` },
  },
});

/** Classic scripts that run before a page's modules, or in their place. */
export const classic = () =>
  [
    ["pc", "host/page/pc.ts"],
    ["tv", "host/page/tv.ts"],
    ["bridge", "web/android-bridge.ts"],
    ["instant", "web/instant.ts"],
    ["old-view", "web/old-view.ts"],
  ].map(([name, entry]) => script(name, entry));

/** One page with its style and script inside: a phone asks for nothing without the access code. */
const inOneFile = (name, source, words) => ({
  name: "vyn-one-file",
  enforce: "post",
  generateBundle(_, bundle) {
    const parts = Object.values(bundle);
    const style = parts.find((part) => part.fileName.endsWith(".css"));
    const code = parts.find((part) => part.type === "chunk").code;
    if (/\(\?<[=!]/.test(code))
      this.error("A pattern with a lookbehind leaves this page dead on iPhones before iOS 16.4.");
    const page = readFileSync(at(source), "utf8")
      .replace(/<!--(\w+)-->(.*?)<!--\/\1-->/gs, (_, face, text) => (face === words.face ? text : ""))
      .replace(/%(\w+)%/g, (_, word) => words[word])
      .replace("<!--style-->", () => `<style>${style.source}</style>`)
      .replace("<!--script-->", () => `<script>${code.replaceAll("</script", "<\\/script")}</script>`);
    for (const file of Object.keys(bundle)) delete bundle[file];
    this.emitFile({ type: "asset", fileName: `${name}.html`, source: page });
  },
});

/** The pages that the host gives to phones. */
export const phone = () =>
  [
    ["remote", "remote", {}],
    ["phone-add", "phone-add", { face: "pc", device: "PC", to: "au PC", the: "le PC" }],
    ["setup", "phone-add", { face: "tv", device: "TV", to: "à la TV", the: "la TV" }],
  ].map(([name, source, words]) => ({
    ...common,
    plugins: [icons(), inOneFile(name, `web/${source}.html`, words)],
    // A phone has good fonts of its own, and those of the application weigh ten times the page.
    resolve: { alias: [{ find: /^\.\/fonts\.css$/, replacement: at("web/css/nofont.css") }] },
    build: {
      outDir: at(`${DIST}/phone`),
      emptyOutDir: false,
      target: ["chrome90", "safari15"],
      lib: {
        entry: at(`web/${source}.ts`),
        formats: ["iife"],
        name: "vynPhone",
        fileName: () => `${name}.js`,
      },
    },
  }));

/** The PC host, and what plays the provider and the outside world in its demo. For Node.js; packages stay outside. */
export const host = () => ({
  ...common,
  root: at("host"),
  build: {
    outDir: at(`${DIST}/host`),
    emptyOutDir: true,
    target: "node20",
    ssr: true,
    minify: false,
    rollupOptions: {
      input: { main: at("host/main.ts"), provider: at("test/provider.ts"), outside: at("test/outside.ts") },
      output: { entryFileNames: "[name].js" },
    },
  },
});

/** The speed table, for Node.js. */
export const bench = () => ({
  ...common,
  root: at("bench"),
  plugins: [icons()],
  build: {
    outDir: at(`${DIST}/bench`),
    emptyOutDir: true,
    target: "node20",
    ssr: at("bench/main.ts"),
    minify: false,
    rollupOptions: { output: { entryFileNames: "main.js" } },
  },
});
