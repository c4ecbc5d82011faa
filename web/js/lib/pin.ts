import { isBag } from "./objects";

/*
 * The parental code. Every device of the account reads the same text, "salt:digest"; how often it was tried is counted
 * on each device, over restarts and for all its windows.
 */

type Shelf = Pick<Storage, "getItem" | "setItem" | "removeItem">;

const KEY = "vyn_pinlock";
/** After so many wrong codes in a row, none is taken for `PAUSE` ms. */
export const TRIES = 5;
export const PAUSE = 60_000;

/** What people may choose. */
export const isCode = (text: string): boolean => /^\d{4,8}$/.test(text);

async function digest(text: string): Promise<string> {
  const bytes = new TextEncoder().encode(text);
  const subtle = globalThis.crypto?.subtle;
  if (subtle)
    return Array.from(new Uint8Array(await subtle.digest("SHA-256", bytes)), (b) =>
      b.toString(16).padStart(2, "0"),
    ).join("");
  let h = 5381;
  for (const b of bytes) h = (Math.imul(h, 33) + b) | 0;
  return String(h);
}

const seal = async (salt: string, code: string): Promise<string> =>
  `${salt}:${await digest(`${salt}:${code}`)}`;

/** The text that stands for a new code. */
export function newPin(code: string): Promise<string> {
  const salt = Array.from(crypto.getRandomValues(new Uint8Array(8)), (b) => (b % 36).toString(36));
  return seal(salt.join(""), code);
}

interface Missed {
  /** Wrong codes in a row. */
  n: number;
  /** Until when none is taken. */
  until?: number;
}

function missed(shelf: Shelf): Missed {
  try {
    const kept: unknown = JSON.parse(shelf.getItem(KEY) ?? "");
    if (isBag(kept)) return { n: Number(kept["n"]) || 0, until: Number(kept["until"]) || 0 };
  } catch {}
  return { n: 0 };
}

function note(shelf: Shelf, record: Missed): void {
  try {
    shelf.setItem(KEY, JSON.stringify(record));
  } catch {}
}

/** Seconds until a code is taken again, 0 for at once. */
export function pinPause(shelf: Shelf, now = Date.now()): number {
  const left = (missed(shelf).until ?? 0) - now;
  // The clock was put back: the pause begins anew, instead of lasting until that time comes again.
  if (left > PAUSE) note(shelf, { n: 0, until: now + PAUSE });
  return Math.ceil(Math.max(0, Math.min(left, PAUSE)) / 1000);
}

/** Forgets the wrong codes: the owner was recognised. */
export function pinPassed(shelf: Shelf): void {
  try {
    shelf.removeItem(KEY);
  } catch {}
}

/** Tries a code: true when it is right, else how many tries are left. With the last one a pause begins. */
export async function tryPin(
  code: string,
  pin: string,
  shelf: Shelf,
  now = Date.now(),
): Promise<true | number> {
  const right = (await seal(pin.split(":", 1)[0]!, code.trim())) === pin;
  if (pinPause(shelf, now)) return 0;
  if (right) {
    pinPassed(shelf);
    return true;
  }
  const n = missed(shelf).n + 1;
  note(shelf, n < TRIES ? { n } : { n: 0, until: now + PAUSE });
  return Math.max(0, TRIES - n);
}
