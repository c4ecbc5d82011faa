import { DAY } from "../lib/units";
import { opt, setOpt } from "../store";
import type { SyncTransport } from "../types/sync";
import { browser } from "./browser";
import { device, onDevice } from "./device";
import type { Way } from "./shell";

/* Where the account's document lies, and the copy of it that one device or another keeps there each week. */

/** How this device reaches the account. */
export const way = (): Way => (onDevice() ? device : browser);

/**
 * Keeps the document as it was read, when the last copy is a week old, whichever device made it: Drive keeps few. One
 * that fails is tried again a day later.
 */
async function weekly(text: string): Promise<void> {
  const copies = way().copies();
  if (!copies || !text || Math.abs(Date.now() - opt("gbkAt")) < 7 * DAY) return;
  void setOpt("gbkAt", Date.now());
  try {
    const [newest] = await copies.list();
    if (Date.now() - Date.parse(newest?.createdTime ?? "") < 6 * DAY) return;
    await copies.keep(text);
  } catch {
    void setOpt("gbkAt", Date.now() - 6 * DAY);
  }
}

/** The document of the account as it is signed in now: whoever signs in later has another. */
export function place(): SyncTransport {
  const { document } = way();
  return {
    id: "gdrive",
    read: () => document.read(),
    write: (text) => document.write(text),
    weekly,
  };
}
