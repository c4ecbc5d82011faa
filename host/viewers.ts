import { accountOf } from "../web/js/lib/streams";

/* Who asks providers for streams through this host: players, for which downloads wait, and the recorder. */

/** Players of a list, or of a film that they have in advance, ask again within this time. */
const NEXT = 12_000;
/** Requests are remembered for so long. Players of a list make the next one well before. */
const KEPT = 60_000;

/** Whoever watches, and what. He stays the same when he zaps. */
interface Player {
  title: string;
  open: number;
}
interface Reading {
  players: Player[];
  /** When the last request was over. */
  left: number;
}
const accounts = new Map<string, Reading>();

/**
 * When the stream begins for which somebody waits: it is only then that an older one is dropped for it. That lies ahead
 * until the answer is there, and never comes when there is none.
 */
export function beginning(answer: Promise<unknown>): { at: number } {
  const stream = { at: Number.POSITIVE_INFINITY };
  answer.then(
    () => void (stream.at = performance.now()),
    () => void (stream.at = Number.NEGATIVE_INFINITY),
  );
  return stream;
}

/** A player, or a recording by its job. */
type Reader = object;
let asked: { account: string; who: Reader; stream: { at: number } }[] = [];

/** `who` asks for a stream. `names`: what its account is called, by a portal and in the address that this gave. */
export function noteAsked(who: Reader, answer: Promise<unknown>, ...names: string[]): void {
  const now = performance.now();
  const stream = beginning(answer);
  asked = asked.filter((a) => now - a.stream.at < KEPT);
  for (const account of names) asked.push({ account, who, stream });
}

/** Who asked for streams since `who` last did, and when each began. */
export function askedSince(who: Reader, ...names: string[]): Map<Reader, number[]> {
  const others = new Map<Reader, number[]>();
  for (const a of asked) {
    if (!names.includes(a.account)) continue;
    if (a.who === who) others.clear();
    else others.set(a.who, [...(others.get(a.who) ?? []), a.stream.at]);
  }
  return others;
}

/** A player reads from here until `gone`. `title`: the address that names its account. Parts of a list rarely do. */
export function watch(title: string, gone: AbortSignal, answer: Promise<unknown>): void {
  // Some addresses carry another token each time: they would pile up.
  for (const known of accounts.keys()) if (!isWatched(known)) accounts.delete(known);
  const account = accountOf(title);
  const reading = accounts.get(account) ?? { players: [], left: 0 };
  accounts.set(account, reading);
  const { players } = reading;
  let player = players.find((p) => p.title === title) ?? players.find((p) => !p.open);
  if (!player) players.push((player = { title, open: 0 }));
  player.title = title;
  noteAsked(player, answer, account);
  player.open++;
  gone.addEventListener("abort", () => {
    player.open--;
    reading.left = performance.now();
  });
}

/** Somebody watches from this account. */
export function isWatched(account: string): boolean {
  const reading = accounts.get(account);
  return !!reading && (reading.players.some((p) => p.open) || performance.now() - reading.left < NEXT);
}
