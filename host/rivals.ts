import { hold } from "../web/js/lib/objects";
import { accountOf } from "../web/js/lib/streams";
import type { Host } from "./room";
import { beginning } from "./viewers";

/*
 * Some providers drop an account's older stream when there is one too many. Two windows that watch then cut each other
 * off without end, and players take that for a bad line. Only who sees both can tell.
 */

/** A stream that breaks off so soon after another one began may have been dropped for it. */
const SOON = 1500;
/** Cuts of so long ago tell nothing of now. */
const LATELY = 20_000;
/** A provider that restarts breaks off all streams at once, and may do so twice. */
const OFTEN = 2;

interface Account {
  /** When the stream of each address last began. */
  asked: Map<string, { at: number }>;
  /** What was dropped for another one. */
  dropped: { url: string; at: number }[];
}
const accounts = new Map<string, Account>();

/** A player asks for a stream. The answer is to be called when that breaks off, and not when the player leaves it. */
export function contend(host: Pick<Host, "emit">, url: string, answer: Promise<unknown>): () => void {
  const of = accountOf(url);
  const account = accounts.get(of) ?? { asked: new Map(), dropped: [] };
  hold(accounts, of, account, 50);
  const { asked } = account;
  const before = performance.now() - SOON;
  for (const [other, { at }] of asked) if (at < before) asked.delete(other);
  asked.set(url, beginning(answer));
  return () => {
    const now = performance.now();
    if (![...asked].some(([other, { at }]) => other !== url && now - at < SOON)) return;
    account.dropped = [...account.dropped.filter(({ at }) => now - at < LATELY), { url, at: now }];
    const urls = account.dropped.map((cut) => cut.url);
    const times = (one: string) => urls.filter((url) => url === one).length;
    if ([...new Set(urls)].filter((one) => times(one) >= OFTEN).length < 2) return;
    account.dropped = [];
    host.emit("watch:rivals", { of });
  };
}
