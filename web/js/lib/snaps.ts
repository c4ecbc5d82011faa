/*
 * An unwanted gesture reaches every device within minutes. So each keeps the account's document as it read it first
 * on each of the last seven days.
 */

/** One kept document, and the day (UTC) it was read on. */
interface DailySnap {
  d: string;
  at: number;
  txt: string;
}

export type Get = (key: string) => Promise<unknown>;
export type Set = (key: string, value: unknown) => Promise<unknown>;

const KEY = "gsnaps";
const DAYS = 7;
/** No document is shorter. */
const SHORT = 20;

const stored = async (get: Get): Promise<DailySnap[]> => {
  const list = await get(KEY);
  return Array.isArray(list) ? list : [];
};

/** Keeps a document that was just read, when it is the first of its day. */
export async function keepSnap(get: Get, set: Set, txt: string, now = Date.now()): Promise<void> {
  if (!txt || txt.length < SHORT) return;
  const d = new Date(now).toISOString().slice(0, 10);
  const list = await stored(get);
  if (list.some((snap) => snap.d === d)) return;
  await set(KEY, [{ d, at: now, txt }, ...list].slice(0, DAYS));
}

/** The kept days, newest first. */
export const listSnaps = async (get: Get): Promise<{ d: string; at: number; size: number }[]> =>
  (await stored(get)).map(({ d, at, txt }) => ({ d, at, size: txt.length }));

/** The document kept at that time: another may have come before it since the list was read. */
export const snapText = async (get: Get, at: number): Promise<string> =>
  (await stored(get)).find((snap) => snap.at === at)?.txt ?? "";
