import { tell } from "../../js/changes";
import { redact } from "../../js/lib/redact";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { SeriesInfo } from "../../js/types/series";

/**
 * What the host's player shows. An episode is told by its places in the series' information, and what is seen again of
 * a channel by its own address.
 */
export type Playing =
  | { kind: "film"; c: CatalogItem }
  | { kind: "replay"; c: CatalogItem; url: string; p: Programme }
  /** `all`: it plays beside these others. `from`: it was chosen among them, and Back returns there. */
  | { kind: "live"; c: CatalogItem; all?: readonly CatalogItem[]; from?: readonly CatalogItem[] }
  | { kind: "ep"; c: CatalogItem; info: SeriesInfo; si: number; ei: number };

let now: Playing | null = null;

/** Nothing when the user is in the interface. */
export const playing = (): Playing | null => now;
export function setPlaying(p: Playing | null): void {
  now = p;
  tell("playing");
}

/** Runs what must never hold up the start or the user; what fails is journalled. */
export async function guarded(name: string, f: () => unknown): Promise<void> {
  try {
    await f();
  } catch (e) {
    logErr(`${name} : ${(e as Error | undefined)?.message ?? e}`);
  }
}

let quiet = false;
/** One line in the host's journal, without credentials. */
export function logErr(message: string): void {
  if (quiet) return;
  quiet = true;
  try {
    globalThis.appx?.log?.([`[tv] ${redact(message).slice(0, 400)}`]);
  } catch {
    // Without a journal the message is lost.
  } finally {
    quiet = false;
  }
}
