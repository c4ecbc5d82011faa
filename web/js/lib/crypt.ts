import { isBag } from "./objects";
import { deriveKey, fromBase64, random, toBase64 } from "./seal";

/** A backup that only its password opens. The names are those of the files that people have. */
interface EncryptedBackup {
  ruderez: "enc1";
  /** Rounds of the key derivation. */
  it: number;
  /** Salt, vector and encrypted text. */
  s: string;
  iv: string;
  d: string;
}

/** Many on purpose: each guess at a password costs as much. */
const ROUNDS = 250_000;
/** A file may ask for its own number, but not for an hour of work. */
const MOST_ROUNDS = 10_000_000;

function read(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {}
}

const isEnvelope = (v: unknown): v is EncryptedBackup => isBag(v) && v["ruderez"] === "enc1";

export const isEncrypted = (text: string): boolean => isEnvelope(read(text));

export async function encrypt(text: string, pw: string): Promise<string> {
  const [salt, iv] = [random(16), random(12)];
  const key = await deriveKey(pw, salt, ROUNDS);
  const data = await crypto.subtle.encrypt({ name: "AES-GCM", iv }, key, new TextEncoder().encode(text));
  const file: EncryptedBackup = {
    ruderez: "enc1",
    it: ROUNDS,
    s: toBase64(salt),
    iv: toBase64(iv),
    d: toBase64(data),
  };
  return JSON.stringify(file);
}

/** The text of an encrypted backup. Its refusals are sentences for the user. */
export async function decrypt(text: string, pw: string): Promise<string> {
  const file = read(text);
  if (!isEnvelope(file)) throw new Error("fichier non chiffré");
  try {
    if (!(file.it <= MOST_ROUNDS)) throw new RangeError("rounds");
    const key = await deriveKey(pw, fromBase64(file.s), file.it);
    const iv = fromBase64(file.iv);
    const clear = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key, fromBase64(file.d));
    return new TextDecoder().decode(clear);
  } catch {
    throw new Error("mot de passe incorrect");
  }
}
