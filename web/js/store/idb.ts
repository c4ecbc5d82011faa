import { fallSilent, mine } from "./page";
import { resetHost } from "./persist";
import { KEY } from "./state";

/*
 * The large lists, each one value under its key: "ch" the catalogue, "chq" its quick list, "trash", "epg" the guide,
 * and what features add.
 */

let opened: Promise<IDBDatabase | null> | undefined;
/** The open database, at hand without a wait: a page that closes has no time for one. */
let db: IDBDatabase | undefined;

const lost = (): void => {
  opened = db = undefined;
};

function open(): Promise<IDBDatabase | null> {
  opened ??= new Promise((done) => {
    try {
      const ask = indexedDB.open(KEY, 1);
      ask.onupgradeneeded = () => ask.result.createObjectStore("k");
      ask.onerror = () => done(null);
      ask.onsuccess = () => {
        db = ask.result;
        // The browser may close it, when the user clears the site's data for instance.
        db.onclose = lost;
        db.onversionchange = () => {
          db?.close();
          lost();
        };
        done(db);
      };
    } catch {
      done(null);
    }
  });
  return opened;
}

/** Runs `work` in one transaction. True once all of it is on the disk, false when none of it is. */
async function write(work: (store: IDBObjectStore) => void): Promise<boolean> {
  const at = db ?? (await open());
  if (!at) return false;
  return new Promise((done) => {
    try {
      const tx = at.transaction("k", "readwrite");
      tx.oncomplete = () => done(true);
      tx.onabort = () => done(false);
      try {
        work(tx.objectStore("k"));
        // Now, and not when the page next breathes: it may be closing.
        tx.commit();
      } catch {
        tx.abort();
      }
    } catch {
      done(false);
    }
  });
}

/** The value of a key. Undefined when there is none or it can't be read, null without a database. */
export async function idbGet<T = unknown>(key: string): Promise<T | undefined | null> {
  const at = db ?? (await open());
  if (!at) return null;
  return new Promise((done) => {
    try {
      const ask = at.transaction("k").objectStore("k").get(key);
      ask.onsuccess = () => done(ask.result);
      ask.onerror = () => done(undefined);
    } catch {
      done(undefined);
    }
  });
}

/** Writes every key of the map, or none of them. Answers whether it did. */
export async function idbSetMany(map: Record<string, unknown>): Promise<boolean> {
  if (!mine()) return false;
  return write((store) => {
    for (const [key, value] of Object.entries(map)) store.put(value, key);
  });
}

/** Writes one key, soon. What must not be lost goes through `idbSetMany`, which answers. */
export function idbSet(key: string, value: unknown): void {
  void idbSetMany({ [key]: value });
}

/** Deletes a key. Settles when it is gone, or can't be deleted. */
export async function idbDel(key: string): Promise<void> {
  if (mine()) await write((store) => store.delete(key));
}

/**
 * Forgets everything that this device remembers. From then on this page writes nothing, so that its memory can't
 * bring anything back: reload it.
 */
export async function erase(): Promise<void> {
  fallSilent();
  const forget = () => localStorage.clear();
  forget();
  // Journals write what they hold when the page closes.
  addEventListener("pagehide", forget);
  await Promise.all([write((store) => store.clear()), resetHost()]);
}

if (typeof indexedDB !== "undefined") {
  void open();
  // An imported playlist is nowhere else: the browser must not clear it for want of room.
  navigator.storage?.persist?.().catch(() => {});
}
