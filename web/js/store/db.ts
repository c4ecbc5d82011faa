import { tell } from "../changes";

/** Name of the stored state and of the database of the lists. Installed devices have theirs under it: it never changes. */
export const KEY = "brontv";

/** A database that is silent for so long, ms, doesn't answer any more: one in many thousands never does. */
const SILENT = 15_000;

/** The answer of a request. It fails when the database does, or is silent. What else is being read goes on. */
export function answer<T>(ask: IDBRequest<T>): Promise<T> {
  return new Promise((done, fail) => {
    const timer = setTimeout(fail, SILENT, new Error("silent"));
    ask.onsuccess = () => {
      clearTimeout(timer);
      done(ask.result);
    };
    ask.onerror = (e) => {
      clearTimeout(timer);
      if (ask.transaction?.mode === "readonly") e.preventDefault();
      fail(ask.error);
    };
  });
}

const WARN_AGAIN = 600_000;
const warned = new Map<string, number>();

/** The error of a storage without room: the only one that making room helps against. */
export const FULL = "QuotaExceededError";
/** There is no room for one of the large lists. What the user changes is kept all the same. */
export const LISTS_FULL = "lists";

/** Tells the user why something isn't kept any more, and not too often. */
function tellUnkept(why: string): void {
  if (performance.now() - (warned.get(why) ?? Number.NEGATIVE_INFINITY) < WARN_AGAIN) return;
  warned.set(why, performance.now());
  tell("quota", why);
}

/** Tells the user that what he changes isn't kept any more. */
export const tellUnsaved = (error: unknown): void => tellUnkept((error as Error | undefined)?.name ?? "");

/** Failures that say nothing of the storage: a write that was called off, and a value that can't be stored. */
const OURS = ["AbortError", "DataCloneError"];

/** Calls a transaction off, when it is not too late. */
export function stop(tx: IDBTransaction): void {
  try {
    tx.abort();
  } catch {}
}

/** What one transaction does. It may wait for the answers to its own requests, and for nothing else. */
type Work<T> = (store: IDBObjectStore) => T | Promise<T>;

/** A database with one store, of values under their keys. */
export interface Base {
  /** What `work` answers, or null without a database. It fails when `work` does. */
  read<T>(work: Work<T>): Promise<T | null>;
  get<T>(key: string): Promise<T | undefined | null>;
  /** True once all that `work` asked for is done, false when none of it is. Only what is "strict" outlives a power cut. */
  write(work: Work<unknown>, durability?: IDBTransactionDurability): Promise<boolean>;
}

/** Room can be made. A damaged database isn't helped by deleting, and is tried again with the next write. */
function tellFull(error: Error): void {
  if (error.name === FULL) tellUnkept(LISTS_FULL);
  else console.error(error);
}

/**
 * Opens a database when it is first used, and again when the browser has closed it. The value of `first` is what the
 * start waits for: it is asked for at once. `refused` hears why the storage took a write back.
 */
export function base(name: string, first?: string, refused: (error: Error) => void = tellFull): Base {
  let opened: Promise<IDBDatabase | null> | undefined;
  /** The open database, at hand without a wait: a page that closes has no time for one. */
  let db: IDBDatabase | undefined;
  const lost = () => {
    opened = db = undefined;
  };

  function open(): Promise<IDBDatabase | null> {
    opened ??= new Promise((done) => {
      try {
        const ask = indexedDB.open(name, 1);
        ask.onupgradeneeded = () => ask.result.createObjectStore("k");
        ask.onerror = () => done(null);
        ask.onsuccess = () => {
          db = ask.result;
          // When the user clears the site's data, for instance.
          db.onclose = lost;
          db.onversionchange = () => {
            db?.close();
            lost();
          };
          done(db);
        };
        setTimeout(done, SILENT, null);
      } catch {
        done(null);
      }
    });
    return opened;
  }

  async function read<T>(work: Work<T>): Promise<T | null> {
    const at = db ?? (await open());
    return at && work(at.transaction("k").objectStore("k"));
  }
  const get = <T>(key: string) => read((store) => answer<T | undefined>(store.get(key)));
  /** That value, until it is taken or anything is written. */
  let early = first && typeof document !== "undefined" ? get(first) : undefined;
  early?.catch(() => {});

  return {
    read,
    get<T>(key: string) {
      const value = key === first && early;
      early = undefined;
      return value ? (value as Promise<T>) : get<T>(key);
    },
    async write(work, durability) {
      early = undefined;
      const at = db ?? (await open());
      if (!at) return false;
      let tx: IDBTransaction;
      try {
        tx = at.transaction("k", "readwrite", { durability });
      } catch {
        return false;
      }
      let failure: unknown;
      const end = new Promise<boolean>((done) => {
        tx.oncomplete = () => done(true);
        tx.onabort = () => {
          const error = tx.error ?? (failure as Error | undefined);
          if (error && !OURS.includes(error.name)) refused(error);
          done(false);
        };
      });
      try {
        const more = work(tx.objectStore("k"));
        if (more instanceof Promise) await more;
        // Now, and not when the page next breathes: it may be closing.
        tx.commit();
      } catch (e) {
        failure = e;
        stop(tx);
      }
      return end;
    },
  };
}

/** The database of the large lists. */
export const lists = base(KEY, "chq");
