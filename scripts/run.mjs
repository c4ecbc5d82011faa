import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath, pathToFileURL } from "node:url";
import { chromium, which } from "./find.mjs";

/*
 * The one door of every command: installs what is missing, builds when stale, then does what was asked.
 * It needs nothing but Node.js.
 */
const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
process.chdir(ROOT);

const [what = "start", ...rest] = process.argv.slice(2);

function fail(text) {
  console.error(text);
  process.exit(1);
}

const run = (cmd, args, options = {}) => spawnSync(cmd, args, { stdio: "inherit", ...options }).status ?? 1;

/** Commands may be started side by side: the first one installs and builds, the others wait for it. */
async function prepare(act) {
  const mark = join(ROOT, ".cache/preparing");
  /** By a command that was ended in the midst of it. */
  const abandoned = () => {
    try {
      if (Date.now() - statSync(mark).mtimeMs > 15 * 60_000) return true;
      process.kill(Number(readFileSync(mark, "utf8")), 0);
      return false;
    } catch (e) {
      return e.code === "ESRCH";
    }
  };
  const free = () => rmSync(mark, { force: true });
  mkdirSync(dirname(mark), { recursive: true });
  for (let told = false; ; ) {
    try {
      writeFileSync(mark, String(process.pid), { flag: "wx" });
      break;
    } catch (e) {
      if (e.code !== "EEXIST") throw e;
    }
    if (abandoned()) free();
    else {
      if (!told) console.info("Une autre commande prépare l'application : un instant…");
      told = true;
      await sleep(300);
    }
  }
  process.once("exit", free);
  await act();
  free();
  process.off("exit", free);
}

function installed() {
  const done = join(ROOT, "node_modules/.package-lock.json");
  return existsSync(done) && statSync(done).mtimeMs >= statSync("package-lock.json").mtimeMs - 1000;
}

function packages() {
  console.info("Installation des dépendances…");
  // Windows has npm as a script, which only a shell starts, and a shell takes no list of arguments.
  if (run("npm ci --no-audit --no-fund", [], { shell: true }) !== 0)
    fail(
      "Les dépendances n'ont pas pu être installées : vérifiez la connexion Internet, puis relancez la commande.",
    );
}

/** Chromium and ffmpeg come from Debian, where this user may install them. */
function debian(needs) {
  const missing = needs.filter(([, found]) => !found());
  if (!missing.length) return;
  const names = missing.map(([name]) => name);
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !which("apt-get")) return;
  console.info(`Installation de ${names.join(" et ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["-qq", "update"], { env, stdio: "ignore" });
  run("apt-get", ["-qq", "install", "-y", "--no-install-recommends", ...names], {
    env,
    stdio: ["ignore", "ignore", "inherit"],
  });
}

const [major, minor] = process.versions.node.split(".").map(Number);
if (major < 20 || major === 21 || (major === 20 && minor < 19) || (major === 22 && minor < 12))
  fail("Vyn TV demande Node.js 20.19, 22.12 ou plus récent.");

/** In a process of its own: the builder's memory would be kept for as long as the application runs. */
function build(maps) {
  const code = `import { build } from "./scripts/build.mjs"; await build({ maps: ${maps} });`;
  if (run(process.execPath, ["--input-type=module", "-e", code]) !== 0) process.exit(1);
}

const { stale } = await import("./build.mjs");
const always = what === "build" || what === "dev";
if (always || !installed() || stale())
  await prepare(async () => {
    if (!installed()) packages();
    if (always || stale()) build(what === "dev");
  });

if (what === "start" || what === "tv" || what === "demo") {
  const { main } = await import(
    pathToFileURL(resolve(ROOT, process.env.VYN_DIST || "dist", "host/main.js")).href
  );
  await main([what, ...rest]);
} else if (what === "dev") {
  await (await import("./dev.mjs")).dev(rest);
} else if (what === "test" || what === "bench") {
  debian([
    ["chromium-headless-shell", () => process.env.VYN_CHROMIUM || which("chromium-headless-shell")],
    ["ffmpeg", () => which("ffmpeg")],
  ]);
  if (!chromium()) debian([["chromium", chromium]]);
  if (!chromium())
    fail("Les essais demandent Chromium : installez-le, ou donnez son chemin dans VYN_CHROMIUM.");
  process.exit(await (what === "test" ? test() : bench()));
}

async function bench() {
  const { build: bundle } = await import("vite");
  await bundle((await import("./bundles.mjs")).bench());
  const main = resolve(process.env.VYN_DIST || "dist", "bench/main.js");
  return run(process.execPath, ["--expose-gc", "--max-old-space-size=8192", main, ...rest]);
}

/** What a program has against the project, if anything. */
function complaint(program, ...args) {
  return new Promise((done) => {
    const child = spawn(process.execPath, [`node_modules/${program}`, ...args]);
    let said = "";
    for (const out of [child.stdout, child.stderr]) out.on("data", (text) => (said += text));
    child.on("close", (code) => done(code === 0 ? "" : said || `${program} ended with ${code}.`));
  });
}

async function test() {
  const report = join(ROOT, ".cache/tests.json");
  // Tests that end before they report must not show the last ones.
  rmSync(report, { force: true });
  const tests = spawn(
    process.execPath,
    [
      "node_modules/vitest/vitest.mjs",
      "run",
      "--reporter=default",
      "--reporter=json",
      `--outputFile.json=${report}`,
      ...rest,
    ],
    { stdio: "inherit" },
  );
  const ended = new Promise((done) => tests.on("close", done));
  // The checks run beside the tests, and end them when something is wrong.
  const complaints = await Promise.all([
    complaint("@biomejs/biome/bin/biome", "check", "--error-on-warnings", "."),
    complaint("typescript/bin/tsc", "--noEmit"),
  ]);
  const wrong = complaints.filter(Boolean);
  if (wrong.length) {
    tests.kill();
    await ended;
    console.error(wrong.join("\n"));
    return 1;
  }
  const code = (await ended) ?? 1;
  try {
    const r = JSON.parse(readFileSync(report, "utf8"));
    console.info(`\n${r.numPassedTests} passed, ${r.numFailedTests} failed, ${r.numPendingTests} skipped`);
    for (const { name, assertionResults } of r.testResults)
      for (const t of assertionResults) {
        // A test that passed keeps what its earlier tries failed with.
        const [why] = t.status === "passed" ? t.failureMessages : [];
        if (!why) continue;
        // With what the browser waited for, and where the test was.
        const lines = why.split("\n").filter((line) => !line.includes("node_modules"));
        const about = `Only at a second try: "${t.title}", ${relative(ROOT, name)}`;
        console.warn([about, ...lines.slice(0, 20)].join("\n  "));
      }
  } catch {}
  return code;
}
