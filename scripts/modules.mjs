import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

const DAY = 24 * 60 * 60_000;

/**
 * The folder for the modules that Vitest has translated: the next run finds there what hasn't changed. Another one
 * whenever a file has come, gone or moved, since an import may then lead elsewhere.
 */
export function translated(root) {
  const names = ["web", "host", "test"].flatMap((dir) => readdirSync(join(root, dir), { recursive: true }));
  const all = join(root, ".cache/modules");
  const own = join(all, createHash("sha1").update(names.sort().join("\n")).digest("hex"));
  mkdirSync(own, { recursive: true });
  for (const name of readdirSync(all)) {
    const folder = join(all, name);
    // Another run may be using it.
    if (folder !== own && statSync(folder).mtimeMs < Date.now() - DAY)
      rmSync(folder, { recursive: true, force: true });
  }
  return own;
}
