import { execFileSync, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { build as bundle } from "vite";
import { build, ROOT, stale } from "./build.mjs";
import { DIST } from "./bundles.mjs";
import { chromium } from "./find.mjs";
import { icons } from "./icons.mjs";

/*
 * A tour of both faces, for whoever tidies or speeds up code: `node scripts/tour.mjs` keeps the texts and a picture of
 * every screen that it finds, `node scripts/tour.mjs <commit>` also says what looked otherwise then, and
 * `--only tv/plain/Réglages` takes one part. `--presses 150` looks more closely than the usual 35 for each part.
 * `test/tour` is what walks.
 */

const OUT = join(ROOT, ".cache/tour");

function fail(text) {
  console.error(text);
  process.exit(1);
}

const git = (...args) => execFileSync("git", args, { cwd: ROOT, encoding: "utf8" }).trim();

/** Builds the program of a commit, once. Its packages are those of this checkout, unless it had others. */
function buildOld(commit, folder) {
  const program = join(folder, "program");
  if (existsSync(join(program, "stamp"))) return;
  const source = mkdtempSync(join(tmpdir(), "vyn-tour-source-"));
  try {
    git("worktree", "add", "--detach", "--force", source, commit);
    const lock = "package-lock.json";
    let packages = ROOT;
    if (readFileSync(join(source, lock), "utf8") !== readFileSync(join(ROOT, lock), "utf8")) {
      mkdirSync(folder, { recursive: true });
      for (const file of ["package.json", lock]) cpSync(join(source, file), join(folder, file));
      execFileSync("npm", ["ci", "--no-audit", "--no-fund"], { cwd: folder, stdio: "inherit" });
      packages = folder;
    }
    symlinkSync(resolve(packages, "node_modules"), join(source, "node_modules"), "dir");
    execFileSync(process.execPath, ["-e", 'import("./scripts/build.mjs").then((m) => m.build())'], {
      cwd: source,
      stdio: "inherit",
      env: { ...process.env, VYN_DIST: program },
    });
  } finally {
    git("worktree", "remove", "--force", source);
  }
}

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { only: { type: "string", default: "" }, presses: { type: "string", default: "35" } },
});
if (!chromium()) fail("La visite demande Chromium : installez-le, ou donnez son chemin dans VYN_CHROMIUM.");
const [wanted] = positionals;
const commit = wanted && git("rev-parse", "--short", `${wanted}^{commit}`);

if (stale()) await build();
const albums = ["now", ...(commit ? [commit] : [])];
rmSync(join(OUT, "now"), { recursive: true, force: true });
cpSync(resolve(ROOT, DIST), join(OUT, "now/program"), { recursive: true });
if (commit) buildOld(commit, join(OUT, commit));

const walker = mkdtempSync(join(OUT, "walker-"));
process.once("exit", () => rmSync(walker, { recursive: true, force: true }));
const at = (name) => join(ROOT, "test/tour", `${name}.ts`);
await bundle({
  configFile: false,
  root: join(ROOT, "test"),
  logLevel: "warn",
  plugins: [icons()],
  build: {
    outDir: walker,
    emptyOutDir: true,
    target: "node20",
    ssr: true,
    minify: false,
    rollupOptions: {
      input: { main: at("main"), house: at("house") },
      output: { entryFileNames: "[name].js", chunkFileNames: "[name].js" },
    },
  },
});
/** Which tour it is: its own code, and the world around the programs. */
const mark = createHash("sha1");
for (const name of readdirSync(walker).sort()) mark.update(readFileSync(join(walker, name)));
const walk = spawn(
  process.execPath,
  [join(walker, "main.js"), OUT, values.only, mark.digest("hex").slice(0, 12), values.presses, ...albums],
  // What it leaves when it is ended goes with its own folder.
  { stdio: "inherit", env: { ...process.env, TMPDIR: walker } },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => walk.kill(signal));
process.exitCode = await new Promise((done) => walk.once("exit", (code) => done(code ?? 1)));
