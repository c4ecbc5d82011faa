import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The full path of the first of these programs that this machine has. */
export function which(...names) {
  for (const name of names) {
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
