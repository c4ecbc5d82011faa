import type { CatalogItem, ItemType } from "../types/catalog";
import { makeMatcher, type Title } from "./names";

export interface LookupWays {
  /** The most results of each type. */
  max: Readonly<Record<ItemType, number>>;
  /** Fewer results than this, and the user probably mistyped: for so many ms close names count too. */
  few: number;
  typoMs: number;
  /** The comparable name of an item. */
  title(c: CatalogItem): Title;
  /** The names of all items in their order, when they are at hand. */
  names?: AllNames | undefined;
  /** Whether the user may see an item. Only what fits is asked about. */
  shown?(c: CatalogItem): boolean;
}

/** The comparable names of a catalogue, without their spaces, as one text. It is read many times faster than they are. */
export interface AllNames {
  text: string;
  /** Where each name begins. */
  starts: Uint32Array;
}

export function allNames(names: readonly string[]): AllNames {
  const starts = new Uint32Array(names.length);
  for (let i = 1; i < names.length; i++) starts[i] = starts[i - 1]! + names[i - 1]!.length + 1;
  return { text: names.join("\n"), starts };
}

/** The places of the names that hold a word. */
function* holding({ text, starts }: AllNames, word: string): Generator<number> {
  for (let i = 0; i < starts.length; ) {
    const at = text.indexOf(word, starts[i]);
    if (at < 0) return;
    while (i < starts.length && starts[i]! <= at) i++;
    yield i - 1;
  }
}

/** What holds a text holds this word of it, which rules out most of the rest. */
export const longestWord = (text: string): string =>
  text.split(" ").reduce((a, b) => (b.length > a.length ? b : a));

export interface Hits {
  found: Record<ItemType, CatalogItem[]>;
  /** How close each name came: see `makeMatcher`. */
  levels: Map<CatalogItem, number>;
}

/** It stops now and then: after so many names, and after fewer while it looks for mistyped ones, which takes longer. */
const TURN = 4096;
const TYPO_TURN = 512;

/** Looks a comparable text up in the names of a catalogue: of each type what comes first. */
export function* lookUp(
  items: readonly CatalogItem[],
  text: string,
  { max, few, typoMs, title, names, shown = () => true }: LookupWays,
): Generator<void, Hits> {
  const hits: Hits = { found: { live: [], film: [], serie: [] }, levels: new Map() };
  const { found, levels } = hits;
  if (!text) return hits;
  const match = makeMatcher(text);
  let room = max.live + max.film + max.serie;
  const look = (c: CatalogItem, typo: boolean) => {
    const type = c.type ?? "live";
    if (found[type].length >= max[type] || levels.has(c)) return;
    const level = match(title(c), typo);
    if (level < 0 || !shown(c)) return;
    levels.set(c, level);
    found[type].push(c);
    room--;
  };

  let looked = 0;
  for (const i of names ? holding(names, longestWord(text)) : items.keys()) {
    if (!room) return hits;
    if (++looked % TURN === 0) yield;
    look(items[i]!, false);
  }
  if (levels.size >= few) return hits;
  const end = performance.now() + typoMs;
  for (let i = 0; i < items.length && room; i++) {
    if (i % TYPO_TURN === TYPO_TURN - 1) {
      if (performance.now() > end) break;
      yield;
    }
    look(items[i]!, true);
  }
  return hits;
}
