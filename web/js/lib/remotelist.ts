import type { RemoteChannel, RemoteState } from "../types/remote";

/** What a phone learns of a device that waits for a code, or for somebody to say that he watches. */
export const COVERED: RemoteState = {
  ...{ title: "", sub: "", live: false, id: "", playing: false },
  state: "locked",
};

/** A device with more channels tells a phone of as many as this. */
export const MOST_CHANNELS = 8000;

/** The most bytes of a backup that a phone sends a television. */
export const MOST_BACKUP = 12_000_000;

/**
 * The channels that a phone shows: favourites first, or those that fit what was typed, by name, number or category.
 * No more than `most`.
 */
export function phoneRows(list: readonly RemoteChannel[], typed: string, most = 200): RemoteChannel[] {
  const q = typed.trim().toLowerCase();
  const found: RemoteChannel[] = [];
  const take = (fits: (c: RemoteChannel) => boolean) => {
    for (const c of list) {
      if (found.length >= most) return;
      if (fits(c)) found.push(c);
    }
  };
  if (q)
    take(({ n, g, no }) => n.toLowerCase().includes(q) || String(no) === q || g.toLowerCase().includes(q));
  else {
    take(({ f }) => !!f);
    take(({ f }) => !f);
  }
  return found;
}
