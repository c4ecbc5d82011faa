import type { InstallOutcome } from "../types/updates";
import { WEEK } from "./units";

/* Whether an update that was begun is really there at the next start: it may have been blocked, or called off. */

type Store = Pick<Storage, "getItem" | "setItem" | "removeItem">;

const KEY = "vynUpdPend";

/** Notes that version `ver` is being installed over `from`. */
export function markInstall(ver: string, from: string, store: Store = localStorage, now = Date.now()): void {
  if (!ver) return;
  try {
    store.setItem(KEY, JSON.stringify({ ver, from, at: now }));
  } catch {
    // Full: the next start has nothing to tell.
  }
}

function take(store: Store): { ver?: unknown; from?: unknown; at?: unknown } | null {
  try {
    const text = store.getItem(KEY);
    store.removeItem(KEY);
    return JSON.parse(text ?? "null");
  } catch {
    return null;
  }
}

/** How the update before this start ended, told once. Nothing when there was none within a week. */
export function afterBoot(
  current: string,
  store: Store = localStorage,
  now = Date.now(),
): InstallOutcome | undefined {
  const mark = take(store);
  const age = now - (Number(mark?.at) || 0);
  if (!mark?.ver || age > WEEK) return;
  const ver = String(mark.ver);
  const min = Math.round(age / 60_000);
  return { res: current === ver ? "ok" : "fail", ver, from: String(mark.from ?? ""), min };
}
