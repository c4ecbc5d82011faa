import type { CatalogItem, ItemType } from "../types/catalog";
import { makeMatcher, onlyMarks, type Title } from "./names";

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
  let at = 1;
  for (const [i, name] of names.entries()) {
    starts[i] = at;
    at += name.length + 1;
  }
  return { text: `\n${names.join("\n")}`, starts };
}

/** The places of the names that hold a word, or `begin` with it. */
function* holding({ text, starts }: AllNames, word: string, begin = false): Generator<number> {
  const sought = begin ? `\n${word}` : word;
  const before = Number(begin);
  for (let i = 0; i < starts.length; ) {
    const at = text.indexOf(sought, starts[i]! - before);
    if (at < 0) return;
    while (i < starts.length && starts[i]! <= at + before) i++;
    yield i - 1;
  }
}

/** What holds a text holds this word of it, which rules out most of the rest. */
export const longestWord = (text: string): string =>
  text.split(" ").reduce((a, b) => (b.length > a.length ? b : a));

const SAME = -1;

export interface Hits {
  found: Record<ItemType, CatalogItem[]>;
  /** How close each name came: see `makeMatcher`. That of a name which is the text itself is `SAME`. */
  levels: Map<CatalogItem, number>;
}

/** It stops now and then: after so many names, and after fewer while it looks for mistyped ones, which takes longer. */
const TURN = 4096;
const TYPO_TURN = 512;

/**
 * Looks a comparable text up in the names of a catalogue: of each type the names that are the text itself, then what
 * comes first.
 */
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
  const isSame = ({ n }: Title) =>
    n === text || (n.startsWith(`${text} `) && onlyMarks(n.slice(text.length)));
  const look = (c: CatalogItem, levelOf: (title: Title) => number | undefined) => {
    const type = c.type ?? "live";
    if (found[type].length >= max[type] || levels.has(c)) return;
    const level = levelOf(title(c));
    if (level === undefined || !shown(c)) return;
    levels.set(c, level);
    found[type].push(c);
    room--;
  };
  const near = (typo: boolean) => (of: Title) => {
    const level = match(of, typo);
    return level < 0 ? undefined : level;
  };

  let looked = 0;
  for (const i of names ? holding(names, text.replaceAll(" ", ""), true) : items.keys()) {
    if (!room) return hits;
    if (++looked % TURN === 0) yield;
    look(items[i]!, (of) => (isSame(of) ? SAME : undefined));
  }
  for (const i of names ? holding(names, longestWord(text)) : items.keys()) {
    if (!room) return hits;
    if (++looked % TURN === 0) yield;
    look(items[i]!, near(false));
  }
  if (levels.size >= few) return hits;
  const end = performance.now() + typoMs;
  for (let i = 0; i < items.length && room; i++) {
    if (i % TYPO_TURN === TYPO_TURN - 1) {
      if (performance.now() > end) break;
      yield;
    }
    look(items[i]!, near(true));
  }
  return hits;
}
