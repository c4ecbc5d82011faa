import { called } from "../../js/lib/lookup";
import { makeMatcher, searchName, type Title, unmarked } from "../../js/lib/names";
import type { CatalogItem } from "../../js/types/catalog";
import { searched } from "./searched";

/** One way to write the name that was said, and what it finds. */
export interface Written {
  query: string;
  items: readonly CatalogItem[];
}

/** Tells whether something is called as was said. It needn't have the quality or language that was named too. */
export function calledSo(query: string): (title: Title) => boolean {
  const text = searchName(query);
  const tests = [called(text), called(unmarked(text))];
  return (title) => tests.some((is) => is(title));
}

const CALLED_SO = -1;
/** Farther than any level of `makeMatcher`. */
const FAR = 9;

function distance({ query, items }: Written): number {
  const is = calledSo(query);
  const match = makeMatcher(searchName(query));
  const levels = items.map((c) => {
    const title = searched(c);
    const level = match(title);
    return is(title) ? CALLED_SO : level < 0 ? FAR : level;
  });
  return Math.min(FAR, ...levels);
}

/**
 * Of the ways to write a name, the one that fits best what it finds; the first one when in doubt. Nothing is asked of
 * `ways` once something is called so.
 */
export function bestWritten<T extends Written>(ways: Iterable<T>): T | undefined {
  let best: T | undefined;
  let least = FAR;
  for (const way of ways) {
    const far = distance(way);
    if (!best || far < least) [best, least] = [way, far];
    if (least === CALLED_SO) break;
  }
  return best;
}
