import { existsSync, readFileSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { icons } from "./icons.mjs";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const at = (path) => resolve(ROOT, path);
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

/** The pages and the modules that they share, hashed. */
export const pages = () => ({
  ...common,
  plugins: [icons()],
  worker: { format: "es", plugins: () => [icons()] },
  build: {
    outDir: at(`${DIST}/web`),
    emptyOutDir: true,
    target: "chrome90",
    cssTarget: "chrome90",
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      input: Object.fromEntries(
        [
          ["index", "web/index.html"],
          ["desktop", "web/desktop.html"],
          // Built with the pages, because it shares their state.
          ["tvplayer", "host/page/tvplayer.ts"],
        ]
          .map(([name, p]) => [name, at(p)])
          .filter(([, p]) => existsSync(p)),
      ),
      // A PC's television asks for its player by name.
      output: {
        entryFileNames: ({ name }) => (name === "tvplayer" ? "[name].js" : "assets/[name]-[hash].js"),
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
  ]
    .filter(([, entry]) => existsSync(at(entry)))
    .map(([name, entry]) => script(name, entry));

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
