import { keepWeekly } from "../../common/account/exchange";
import type { SyncTransport } from "../types/sync";
import { browser } from "./browser";
import { device, onDevice } from "./device";
import type { Way } from "./shell";

/* Where the account's document lies. */

/** How this device reaches the account. */
export const way = (): Way => (onDevice() ? device : browser);

/** The document of the account as it is signed in now: whoever signs in later has another. */
export function place(): SyncTransport {
  const { document, copies } = way();
  return {
    id: "gdrive",
    read: () => document.read(),
    write: (text) => document.write(text),
    weekly(text) {
      const beside = copies();
      if (beside) void keepWeekly(text, beside);
    },
  };
}
