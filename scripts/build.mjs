import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const STAMP = resolve(ROOT, process.env.VYN_DIST || "dist", "stamp");
const INPUTS = [
  "web",
  "host",
  "scripts",
  "test/provider",
  "test/provider.ts",
  "test/outside",
  "test/outside.ts",
  "package.json",
  "package-lock.json",
];

function newest(path) {
  const s = statSync(path);
  if (!s.isDirectory()) return s.mtimeMs;
  return Math.max(s.mtimeMs, ...readdirSync(path).map((n) => newest(join(path, n))));
}

/** True when a source file is younger than the last build. */
export function stale() {
  try {
    return newestInput() > Number(readFileSync(STAMP, "utf8"));
  } catch {
    return true;
  }
}

const newestInput = () => Math.max(...INPUTS.map((p) => newest(join(ROOT, p))));

/** Pages, page scripts and host, into `dist/`. */
export async function build({ log = console.info } = {}) {
  const at = newestInput();
  const { build: bundle } = await import("vite");
  const { pages, classic, phone, host } = await import("./bundles.mjs");
  rmSync(STAMP, { force: true });
  const t0 = Date.now();
  await bundle(pages());
  await Promise.all([...[...classic(), ...phone()].map((c) => bundle(c)), bundle(host())]);
  writeFileSync(STAMP, String(at));
  log(`Application construite en ${((Date.now() - t0) / 1000).toFixed(1)} s.`);
}
