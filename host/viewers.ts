import { accountOf } from "../web/js/lib/streams";

/* Whose streams are watched through this host, so that downloads can wait for the viewer. */

/** Players of a list, or of a film that they have in advance, ask again within this time. */
const NEXT = 12_000;

interface Reading {
  open: number;
  /** When the last request was over. */
  left: number;
}
const accounts = new Map<string, Reading>();

/** A player reads from here until `gone`. */
export function watch(url: string, gone: AbortSignal): void {
  // Some addresses carry a mark of their own each time.
  for (const known of accounts.keys()) if (!isWatched(known)) accounts.delete(known);
  const account = accountOf(url);
  const reading = accounts.get(account) ?? { open: 0, left: 0 };
  accounts.set(account, reading);
  reading.open++;
  gone.addEventListener("abort", () => {
    reading.open--;
    reading.left = performance.now();
  });
}

/** Somebody watches from this account. */
export function isWatched(account: string): boolean {
  const reading = accounts.get(account);
  return !!reading && (reading.open > 0 || performance.now() - reading.left < NEXT);
}
