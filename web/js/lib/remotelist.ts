import type { RemoteChannel, RemoteState } from "../types/remote";
import { called, fitting } from "./lookup";
import { makeMatcher, searchName, searchNames, spelt, type Title } from "./names";
import { finish } from "./steps";

/** What a phone learns of a device that waits for a code, or for somebody to say that he watches. */
export const COVERED: RemoteState = {
  ...{ title: "", sub: "", live: false, id: "", playing: false },
  state: "locked",
};

/** A device with more channels tells a phone of as many as this. */
export const MOST_CHANNELS = 8000;

/** The most bytes of a backup that a phone sends a television. */
export const MOST_BACKUP = 12_000_000;

const titles = new WeakMap<RemoteChannel, Title>();

function titleOf(c: RemoteChannel): Title {
  let title = titles.get(c);
  if (!title) titles.set(c, (title = { n: `${searchNames(c.n, c.o ?? c.n)}\n${spelt(c.g)}` }));
  return title;
}

/**
 * The channels that a phone shows: favourites first, or those that fit what was typed, by name, number or category.
 * No more than `most`.
 */
export function phoneRows(list: readonly RemoteChannel[], typed: string, most = 200): RemoteChannel[] {
  const text = searchName(typed);
  if (text) {
    const found = finish(fitting(list, text, titleOf, ({ no }) => String(no) === text));
    if (found.length <= most) return found;
    const fits = makeMatcher(text);
    const isIt = called(text);
    const rank = (title: Title) => (isIt(title) ? -1 : fits(title));
    return found.sort((a, b) => rank(titleOf(a)) - rank(titleOf(b))).slice(0, most);
  }
  const first = list.filter(({ f }) => f).slice(0, most);
  return [...first, ...list.filter(({ f }) => !f).slice(0, most - first.length)];
}
