/*
 * Passwords in the account's document are sealed under a key that is made of the account's e-mail address. An address
 * is no secret: the seal hides them from a casual look only. What guards them is the access to the account's folder.
 */

/** Both must be the same on every device of an account. A build may set its own. */
export const SEAL = { prefix: "vyn-tv:", salt: "vyn-tv/shared/one" };

const ROUNDS = 60_000;
const MARK = "g1:";

const keys = new Map<string, Promise<CryptoKey>>();

/** The account's key. Making it takes a moment: each address asks for it once. */
function keyOf(email: string): Promise<CryptoKey> {
  const address = email.trim().toLowerCase();
  let key = keys.get(address);
  if (!key) {
    key = deriveKey(SEAL.prefix + address, new TextEncoder().encode(SEAL.salt), ROUNDS);
    keys.set(address, key);
  }
  return key;
}

/** An AES-GCM key that is made of a pass phrase. */
export async function deriveKey(phrase: string, salt: BufferSource, iterations: number): Promise<CryptoKey> {
  const raw = await crypto.subtle.importKey("raw", new TextEncoder().encode(phrase), "PBKDF2", false, [
    "deriveKey",
  ]);
  return crypto.subtle.deriveKey(
    { name: "PBKDF2", hash: "SHA-256", salt, iterations },
    raw,
    { name: "AES-GCM", length: 256 },
    false,
    ["encrypt", "decrypt"],
  );
}

export function toBase64(bytes: ArrayBuffer | Uint8Array): string {
  const all = new Uint8Array(bytes);
  let text = "";
  // In parts: a text made letter by letter stops the page, and a call takes only so many arguments.
  for (let i = 0; i < all.length; i += 8192) text += String.fromCharCode(...all.subarray(i, i + 8192));
  return btoa(text);
}

export const fromBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (c) => c.charCodeAt(0));

export const random = (n: number): Uint8Array<ArrayBuffer> => crypto.getRandomValues(new Uint8Array(n));

/** A secret as it travels. Empty without an account, or where the page has no cryptography. */
export async function sealPw(secret: string, email: string): Promise<string> {
  if (!secret || !email || !globalThis.crypto?.subtle) return "";
  const iv = random(12);
  const data = new TextEncoder().encode(secret);
  const sealed = await crypto.subtle.encrypt({ name: "AES-GCM", iv }, await keyOf(email), data);
  return `${MARK}${toBase64(iv)}:${toBase64(sealed)}`;
}

/** The secret in a sealed text; empty when it was sealed under another account, or is damaged. */
export async function openPw(sealed: string | undefined, email: string): Promise<string> {
  if (!sealed?.startsWith(MARK) || !email || !globalThis.crypto?.subtle) return "";
  try {
    const [iv = "", data = ""] = sealed.slice(MARK.length).split(":");
    const key = await keyOf(email);
    const clear = await crypto.subtle.decrypt({ name: "AES-GCM", iv: fromBase64(iv) }, key, fromBase64(data));
    return new TextDecoder().decode(clear);
  } catch {
    return "";
  }
}
