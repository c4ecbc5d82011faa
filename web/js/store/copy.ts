import { answer, base, KEY, tellUnsaved } from "./db";

/*
 * The state rests twice. What local storage is given reaches the disk when the browser sees fit, minutes later when
 * it is long; what a database is given is there at once, but not every window has one. Every write has a number, one
 * above the last, and a start takes the copy with the higher one.
 */

let refusal: unknown;
export const states = base(`${KEY}.state`, undefined, (error) => (refusal = error));

/** Number of the entry in local storage. That of the database stands under 0, beside the fields. */
const NUMBER = `${KEY}.n`;
/** Stands while the entry in local storage is the last state: when that is full, it can still be taken away. */
const CURRENT = `${KEY}.current`;
/** Ends a numbered entry. Older versions write theirs without, and leave the number as it was. */
const END = "\n";
/** A start with an entry that may well be the last state waits so long for the database, ms. */
const PATIENCE = 3000;
/** More writes than a database that wasn't read can be ahead. */
const AHEAD = 1_000_000;

let number = 0;

const orNull = <T>(what: Promise<T>): Promise<T | null> => what.catch(() => null);
/** What comes in time, or null. */
const soon = <T>(what: Promise<T>): Promise<T | null> =>
  Promise.race([orNull(what), new Promise<null>((done) => setTimeout(done, PATIENCE, null))]);

const join = (fields: Iterable<readonly [string, string]>): string =>
  `{${Array.from(fields, ([k, text]) => `${JSON.stringify(k)}:${text}`).join(",")}}`;

async function readFields(store: IDBObjectStore): Promise<string> {
  const fields = IDBKeyRange.lowerBound("");
  const [keys, texts] = await Promise.all([
    answer(store.getAllKeys(fields)),
    answer<string[]>(store.getAll(fields)),
  ]);
  return join(keys.map((k, i) => [String(k), texts[i]!]));
}

/** The state in local storage, or another entry of it. */
export function readEntry(key = KEY): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** The state in the database, when it is newer than the entry in local storage, or when that is `lost`. */
export async function readCopy(lost: () => boolean): Promise<string | undefined> {
  if (typeof document === "undefined") return;
  const [entry, numbered] = [readEntry(), readEntry(NUMBER)];
  const ours = Number(numbered);
  const old = entry !== null && readEntry(CURRENT) === null;
  const asked = states.read((store) => answer<number | undefined>(store.get(0)));
  // The next write makes final what is taken now.
  const theirs = await (old ? orNull : soon)(asked);
  number = theirs === null ? ours + AHEAD : Math.max(ours, theirs ?? 0);
  // Without an entry, everything was erased by an older version, or while the database was silent.
  if (!theirs || (entry === null && numbered !== null)) return;
  const behind = theirs > ours && (entry === null || entry.endsWith(END));
  if (behind || lost()) return (await orNull(states.read(readFields))) ?? undefined;
}

/**
 * What the database may hold: the last state that it took, and those that it hasn't answered yet. Undefined stands for
 * one that this page didn't write.
 */
let held: (ReadonlyMap<string, string> | undefined)[] = [undefined];
/** Whether the database took the last state. */
let copied = Promise.resolve(true);

async function writeCopy(fields: ReadonlyMap<string, string>): Promise<boolean> {
  const [before, n] = [held, number];
  held = [...before, fields];
  const done = await states.write((store) => {
    const known = before.flatMap((state) => state ?? []);
    const whole = known.length < before.length;
    if (whole) store.clear();
    for (const k of new Set(known.flatMap((state) => [...state.keys()]))) if (!fields.has(k)) store.delete(k);
    for (const [k, text] of fields)
      if (whole || known.some((state) => state.get(k) !== text)) store.put(text, k);
    store.put(n, 0);
  }, "strict");
  const later = held.slice(held.indexOf(fields) + 1);
  held = [done ? fields : undefined, ...later];
  return done;
}

/** Whether the database took the last state, once it has answered. */
export const isCopied = (): Promise<boolean> => copied;

/** Local storage had no room for the last state. The user is told when the database didn't take it either. */
export async function tellLost(): Promise<void> {
  const last = copied;
  if (!(await last) && last === copied) tellUnsaved(refusal);
}

/**
 * Writes the state, given as the text of each field, with stops between what takes long. It fails when local storage has
 * no room for it.
 */
export function* writing(fields: ReadonlyMap<string, string>): Generator<void, void> {
  const entry = join(fields) + END;
  // With another number, the database may hold what had no room here.
  if (localStorage.getItem(KEY) === entry && localStorage.getItem(NUMBER) === String(number)) return;
  yield;
  number++;
  // A film that plays saves every few seconds: only the fields that changed are written.
  refusal = undefined;
  copied = writeCopy(fields);
  localStorage.removeItem(CURRENT);
  yield;
  localStorage.setItem(KEY, entry);
  localStorage.setItem(NUMBER, String(number));
  localStorage.setItem(CURRENT, "1");
}

/** Empties the page's own storage for good. `gone` tells whether the database's copy is away too. */
export function forgetState(gone: boolean): void {
  localStorage.clear();
  sessionStorage.clear();
  // A number without an entry: the copy doesn't count any more.
  if (!gone) localStorage.setItem(NUMBER, "0");
  // Much of the page notes something when it is closed.
  Storage.prototype.setItem = () => {};
}
