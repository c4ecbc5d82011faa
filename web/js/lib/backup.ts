import { decrypt, isEncrypted } from "./crypt";
import { type Bag, isBag } from "./objects";

/** Options that belong to the device and its sign-ins, not to what it remembers. */
const OWN = ["devId", "trakt", "gLast", "syncLost"] as const;

/** What it signs in with, each with its secret. A television keeps its own elsewhere, and others may never have had one. */
const CLIENTS = { gClient: "gSecret", traktId: "traktSecret" } as const;

/** A backup as it is read. `settings` are all that the device remembers, but for its lists. */
export interface Backup {
  settings: Bag;
  /** The host keeps it by itself. */
  kept?: unknown;
  /** Marks of deleted items, by account. */
  deleted?: unknown;
  /** What the playlists' entries that the records cite were last, by account. */
  cited?: unknown;
}

/** A parsed backup file; null for a file of another program. Files of any version are read. */
export function backupOf(file: unknown): Backup | null {
  const settings = isBag(file) ? file["settings"] : null;
  if (!isBag(settings)) return null;
  const { o, srcs, fav, src, xt } = settings;
  const isOurs = isBag(o) || Array.isArray(srcs) || Array.isArray(fav) || isBag(src) || isBag(xt);
  return isOurs ? { ...Object(file), settings } : null;
}

/** The same for a file's text, which may have been cut short. */
export function readBackup(text: string): Backup | null {
  try {
    return backupOf(JSON.parse(text));
  } catch {
    return null;
  }
}

/**
 * Reads a backup, asking for its password when it has one. Null when none was given. Throws a sentence for the user
 * when the file can't be read.
 */
export async function openBackup(
  text: string,
  password: () => Promise<string | null | undefined>,
): Promise<Backup | null> {
  let clear = text;
  if (isEncrypted(text)) {
    const pw = await password();
    if (!pw) return null;
    clear = await decrypt(text, pw);
  }
  const backup = readBackup(clear);
  if (!backup) throw new Error("fichier invalide");
  return backup;
}

/**
 * The state that a backup makes of this device's, `own`, to be put in place at one stroke once it is complete. The
 * catalogue, the sign-ins and the device's identity stay; `under` are the options for what the file doesn't say.
 */
export function restoredState(settings: Bag, own: Bag, under: Bag): Bag {
  const { ch, cloud, __proto__: _, ...fields } = settings;
  const { __proto__: __, ...said } = isBag(settings["o"]) ? settings["o"] : {};
  const o: Bag = { ...under, ...said };
  const mine = isBag(own["o"]) ? own["o"] : {};
  for (const k of OWN) {
    if (mine[k] === undefined) delete o[k];
    else o[k] = mine[k];
  }
  for (const [id, secret] of Object.entries(CLIENTS)) {
    // Another host has wrapped it.
    const isWhole = o[id] && o[secret] && !String(o[secret]).startsWith("v1:");
    if (!isWhole && mine[id]) Object.assign(o, { [id]: mine[id], [secret]: mine[secret] });
  }
  return { ...fields, ...("cloud" in own && { cloud: own["cloud"] }), o };
}
