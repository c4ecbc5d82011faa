/*
 * An unwanted gesture reaches every device within minutes. So each keeps the account's document as it read it first
 * on each of the last seven days.
 */

/** One kept document, the day (UTC) it was read on, and the account that it is of: see `accountTag`. */
interface DailySnap {
  d: string;
  at: number;
  txt: string;
  who?: string;
}

export type Get = (key: string) => Promise<unknown>;
export type Set = (key: string, value: unknown) => Promise<unknown>;

const KEY = "gsnaps";
const DAYS = 7;
/** Days of all other accounts together: somebody may come back to his own. */
const OTHERS = 7;
/** No document is shorter. */
const SHORT = 20;

const stored = async (get: Get): Promise<DailySnap[]> => {
  const list = await get(KEY);
  return Array.isArray(list) ? list : [];
};

/** Keeps a document of the account `who` that was just read, when it is the first of its day. */
export async function keepSnap(
  get: Get,
  set: Set,
  txt: string,
  who: string,
  now = Date.now(),
): Promise<void> {
  if (!txt || txt.length < SHORT) return;
  const d = new Date(now).toISOString().slice(0, 10);
  const list = await stored(get);
  const own = list.filter((snap) => snap.who === who);
  if (own.some((snap) => snap.d === d)) return;
  const others = list.filter((snap) => snap.who !== who).slice(0, OTHERS);
  await set(KEY, [{ d, at: now, txt, who }, ...own.slice(0, DAYS - 1), ...others]);
}

/** The kept days of the account `who`, newest first. Another one's document would take the place of its own. */
export const listSnaps = async (get: Get, who: string): Promise<{ d: string; at: number; size: number }[]> =>
  (await stored(get)).flatMap((snap) =>
    snap.who === who ? { d: snap.d, at: snap.at, size: snap.txt.length } : [],
  );

/** The document kept at that time: another may have come before it since the list was read. */
export const snapText = async (get: Get, at: number): Promise<string> =>
  (await stored(get)).find((snap) => snap.at === at)?.txt ?? "";
