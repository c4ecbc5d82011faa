import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import {
  chmodSync,
  closeSync,
  fsyncSync,
  linkSync,
  openSync,
  readFileSync,
  rmSync,
  writeSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { explain } from "../files";
import { type MakeRoom, str } from "../room";

const FORM = "v1:";

/** Written aside and linked into place: whoever is first wins, and no half key is ever seen under this name. */
function makeKey(file: string): void {
  const aside = `${file}.${randomBytes(4).toString("hex")}`;
  try {
    const f = openSync(aside, "wx", 0o600);
    writeSync(f, `${randomBytes(32).toString("hex")}\n`);
    fsyncSync(f);
    closeSync(f);
    linkSync(aside, file);
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code !== "EEXIST") throw explain(e, dirname(file));
  } finally {
    rmSync(aside, { force: true });
  }
}

/**
 * The key of this device, made on the first start. A damaged one is left as it is: a new key in its place would
 * make every password that it wraps unreadable for good.
 */
export function openKey(file: string): Buffer {
  const read = () => {
    try {
      return readFileSync(file, "utf8");
    } catch (e) {
      if ((e as NodeJS.ErrnoException).code !== "ENOENT") throw explain(e, dirname(file));
    }
  };
  let text = read();
  if (text === undefined) {
    makeKey(file);
    text = read() ?? "";
  }
  if (!/^[0-9a-f]{64}\n?$/.test(text))
    throw new Error(
      `La clé qui protège les mots de passe est abîmée (${file}). Remettez ce fichier depuis une copie, ou supprimez-le et saisissez vos mots de passe à nouveau.`,
    );
  chmodSync(file, 0o600);
  return Buffer.from(text.trim(), "hex");
}

export function wrap(key: Buffer, text: string): string {
  const iv = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, iv);
  const sealed = [cipher.update(text, "utf8"), cipher.final()];
  return FORM + Buffer.concat([iv, cipher.getAuthTag(), ...sealed]).toString("base64");
}

/** Nothing for a text that this key didn't wrap, or that was changed since. */
export function unwrap(key: Buffer, text: string): string | null {
  if (!text.startsWith(FORM)) return null;
  const all = Buffer.from(text.slice(FORM.length), "base64");
  if (all.length < 28) return null;
  try {
    const decipher = createDecipheriv("aes-256-gcm", key, all.subarray(0, 12), { authTagLength: 16 });
    decipher.setAuthTag(all.subarray(12, 28));
    return Buffer.concat([decipher.update(all.subarray(28)), decipher.final()]).toString("utf8");
  } catch {
    return null;
  }
}

/** The address of the proxy as it was typed, with its user and password. It throws when `key` didn't wrap it. */
export function proxyOf(config: Readonly<Record<string, unknown>>, key: () => Buffer): string {
  const text = String(config.proxyHost ?? "").trim();
  const clear = text.startsWith(FORM) ? unwrap(key(), text) : text;
  if (clear === null) throw new Error("proxy: unknown key");
  return clear.trim();
}

export const room: MakeRoom = (host) => {
  const key = openKey(join(host.data, "key"));
  return {
    ops: {
      "sec:enc": { args: [str], run: (text) => wrap(key, text) },
      "sec:dec": { args: [str], run: (text) => unwrap(key, text) },
    },
  };
};
