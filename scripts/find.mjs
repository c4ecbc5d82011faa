import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The full path of the first of these programs that this machine has. Windows adds an ending to their names. */
export function which(...names) {
  const all = process.platform === "win32" ? names.flatMap((name) => [name, `${name}.exe`]) : names;
  for (const name of all) {
    for (const dir of (process.env.PATH ?? "").split(delimiter)) {
      const file = join(dir, name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {}
    }
  }
}

/** A Chromium for tests, from VYN_CHROMIUM or the path. The one without a window of its own costs a third of the time. */
export const chromium = () =>
  process.env.VYN_CHROMIUM ||
  which("chromium-headless-shell", "chromium", "chromium-browser", "google-chrome", "google-chrome-stable");
