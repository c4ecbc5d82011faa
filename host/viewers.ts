import { accountOf } from "../web/js/lib/streams";

/* Who asks providers for streams through this host: players, for which downloads wait, and the recorder. */

/** Players of a list, or of a film that they have in advance, ask again within this time. */
const NEXT = 12_000;
/** Requests are remembered for so long. Players of a list make the next one well before. */
const KEPT = 60_000;

interface Reading {
  open: number;
  /** When the last request was over. */
  left: number;
}
const accounts = new Map<string, Reading>();

/** A player by the title that it reads, a recording by its job. */
type Reader = string | object;
let asked: { account: string; who: Reader; at: number }[] = [];

/** `who` is about to ask for a stream. `names`: what its account is called, by a portal and in the address that this gave. */
export function noteAsked(who: Reader, ...names: string[]): void {
  const at = performance.now();
  asked = [...asked.filter((a) => at - a.at < KEPT), ...names.map((account) => ({ account, who, at }))];
}

/** Who asked for streams since `who` last did, and when. */
export function askedSince(who: Reader, ...names: string[]): Map<Reader, number[]> {
  const others = new Map<Reader, number[]>();
  for (const a of asked) {
    if (!names.includes(a.account)) continue;
    if (a.who === who) others.clear();
    else others.set(a.who, [...(others.get(a.who) ?? []), a.at]);
  }
  return others;
}

/** A player reads from here until `gone`. `title`: the address that names its account. Parts of a list rarely do. */
export function watch(title: string, gone: AbortSignal): void {
  // Some addresses carry another token each time: they would pile up.
  for (const known of accounts.keys()) if (!isWatched(known)) accounts.delete(known);
  const account = accountOf(title);
  const reading = accounts.get(account) ?? { open: 0, left: 0 };
  accounts.set(account, reading);
  noteAsked(title, account);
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
