import type { CatalogItem } from "../../types/catalog";
import { mix } from "../hash";

const DIGITS = Uint8Array.from("0123456789abcdefghijklmnopqrstuvwxyz", (c) => c.charCodeAt(0));
const ZERO = 48;
const HIGH = 36 ** 4;

/** The id of a playlist entry, "c" and the hash of its address and name. `toString` would take four times as long. */
export function idOf(code: number): string {
  const n = code >>> 0;
  const high = (n / HIGH) | 0;
  const low = (n - high * HIGH) | 0;
  const a = DIGITS[(high / 36 ** 2) | 0]!;
  const b = DIGITS[((high / 36) | 0) % 36]!;
  const c = DIGITS[high % 36]!;
  const d = DIGITS[(low / 36 ** 3) | 0]!;
  const e = DIGITS[((low / 36 ** 2) | 0) % 36]!;
  const f = DIGITS[((low / 36) | 0) % 36]!;
  const g = DIGITS[low % 36]!;
  if (a !== ZERO) return String.fromCharCode(99, a, b, c, d, e, f, g);
  if (b !== ZERO) return String.fromCharCode(99, b, c, d, e, f, g);
  return `c${n.toString(36)}`;
}

/** One bit for each of the 2^25 last parts that a code can have. */
const has = (bits: Int32Array, code: number): boolean => (bits[(code >>> 5) & 0xfffff]! & (1 << code)) !== 0;

/**
 * Gives entries whose ids are taken by earlier ones others, made of the same hash and a counter. Some are the same
 * entry twice; in long playlists different ones meet too. A table of bits finds the few codes that may be double: a
 * set of all would take a third of the whole parse.
 */
export function partTwins(list: CatalogItem[], codes: number[]): void {
  const bits = new Int32Array(1 << 20);
  const maybe = new Set<number>();
  for (let i = 0; i < codes.length; i++) {
    const code = codes[i]!;
    if (has(bits, code)) maybe.add(code);
    else bits[(code >>> 5) & 0xfffff]! |= 1 << code;
  }
  if (maybe.size) part(list, codes, bits, maybe);
}

function part(list: CatalogItem[], codes: number[], bits: Int32Array, maybe: Set<number>): void {
  /** The codes given so far, of those in question, with the last counter that each needed. */
  const given = new Map<number, number>();
  for (let i = 0; i < codes.length; i++) {
    const code = codes[i]!;
    if (!maybe.has(code)) continue;
    let n = given.get(code);
    if (n === undefined) {
      given.set(code, 0);
      continue;
    }
    let other = mix(`|${++n}`, code);
    while (given.has(other) || (has(bits, other) && codes.lastIndexOf(other, i - 1) >= 0))
      other = mix(`|${++n}`, code);
    given.set(code, n);
    given.set(other, 0);
    maybe.add(other);
    list[i]!.id = idOf(other);
  }
}
