/*
 * A child process runs the built demo while this one watches the sources. The watchers only raise
 * a flag; a loop looks at it, builds, then swaps the child. A failed build leaves the old child
 * running.
 */
import { spawn } from "node:child_process";
import { watch } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { build, INPUTS, ROOT } from "./build.mjs";

/** Runs the demo, and builds and starts it anew at each change of the sources. A page is loaded anew by hand. */
export async function dev(args) {
  const main = pathToFileURL(resolve(ROOT, process.env.VYN_DIST || "dist", "host/main.js")).href;
  const start = (more = []) => {
    const run = `import(${JSON.stringify(main)}).then(({ main }) => main(${JSON.stringify(["demo", ...args, ...more])}))`;
    return spawn(process.execPath, ["--enable-source-maps", "--input-type=module", "-e", run], {
      stdio: "inherit",
    });
  };
  let running = start();
  process.once("exit", () => running.kill());
  // Without a handler, a signal would end this process with no exit event, and so without killing
  // the child.
  for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit());
  let changed = false;
  for (const input of INPUTS) watch(join(ROOT, input), { recursive: true }, () => (changed = true));
  for (;;) {
    await sleep(300);
    if (!changed) continue;
    // Lowered before the build, so that a change during it starts another round.
    changed = false;
    try {
      await build({ maps: true });
    } catch (e) {
      console.error(e.message);
      continue;
    }
    // Listened for before the kill, so that the exit can't be missed.
    const ended = new Promise((done) => running.once("exit", done));
    if (running.exitCode === null && running.kill()) await ended;
    running = start(["--no-open"]);
  }
}
