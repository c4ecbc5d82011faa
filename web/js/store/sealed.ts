import { readEntry } from "./copy";
import { KEY, lists } from "./db";
import { mine } from "./page";

/*
 * What the user did, and nobody can make or fetch again, is not written over because it couldn't be read once. It
 * waits for the next start. What can't be read then either is begun anew.
 */

const PRECIOUS = ["trash", "deleted", "gsnaps"];
/** Names what couldn't be read when it was last asked for. */
const UNREAD = `${KEY}.unread`;

const noted = (): string[] => readEntry(UNREAD)?.split(" ").filter(Boolean) ?? [];
const before = noted();
const sealed = new Set<string>();

/** Whether a value rests that can't be read for now. */
export const isSealed = (key: string): boolean => sealed.has(key);

/** Whether the last start couldn't read it either. */
export const failedBefore = (key: string): boolean => before.includes(key);

/** Notes for the next start whether a value couldn't be read. */
export function note(key: string, unread: boolean): void {
  const was = noted();
  if (was.includes(key) === unread || !mine()) return;
  const now = unread ? [...was, key] : was.filter((k) => k !== key);
  try {
    localStorage.setItem(UNREAD, now.join(" "));
  } catch {}
}

/** The value of a key, undefined when there is none, or null when nobody can tell: the database may open later. */
export async function readKey<T>(key: string): Promise<T | undefined | null> {
  const get = () => lists.get<T>(key);
  try {
    // The database may lose a request.
    const value = await get().catch(get);
    if (!PRECIOUS.includes(key)) return value;
    if (value === null) sealed.add(key);
    else {
      sealed.delete(key);
      note(key, false);
    }
    return value;
  } catch {
    if (!PRECIOUS.includes(key)) return null;
    if (failedBefore(key)) return undefined;
    sealed.add(key);
    note(key, true);
    return null;
  }
}
