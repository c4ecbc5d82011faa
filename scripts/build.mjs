import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = fileURLToPath(new URL("..", import.meta.url));
const STAMP = resolve(ROOT, process.env.VYN_DIST || "dist", "stamp");
export const INPUTS = [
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

/**
 * Leaves in `folder` what the present build wrote and what the one before did, for pages that are still open. `list`
 * is where their names are kept. Two builds of the same sources count as one.
 */
export function tidy(folder, list, files) {
  const there = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath ?? entry.path, entry.name)).replaceAll("\\", "/"));
  // Without the list, what is there comes from the build before.
  let builds = [there];
  try {
    builds = JSON.parse(readFileSync(list, "utf8"));
  } catch {}
  const now = [...files].sort();
  if (String(builds[0]) !== String(now)) builds = [now, ...builds].slice(0, 2);
  const kept = new Set(builds.flat());
  for (const name of there) if (!kept.has(name)) rmSync(join(folder, name));
  writeFileSync(list, JSON.stringify(builds));
}

/** Pages, page scripts and host, into `dist/`; `maps`: with what leads a debugger to their sources. */
export async function build({ log = console.info, maps = false } = {}) {
  const at = newestInput();
  const vite = await import("vite");
  const bundle = (c) => vite.build({ ...c, build: { ...c.build, sourcemap: maps } });
  const { pages, classic, phone, host } = await import("./bundles.mjs");
  rmSync(STAMP, { force: true });
  const t0 = Date.now();
  const { output } = await bundle(pages());
  const dist = dirname(STAMP);
  tidy(
    join(dist, "web"),
    join(dist, "pages.json"),
    output.map(({ fileName }) => fileName),
  );
  await Promise.all([...[...classic(), ...phone()].map((c) => bundle(c)), bundle(host())]);
  writeFileSync(STAMP, String(at));
  log(`Application construite en ${((Date.now() - t0) / 1000).toFixed(1)} s.`);
}
