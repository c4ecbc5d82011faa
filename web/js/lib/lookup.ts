import type { CatalogItem, ItemType } from "../types/catalog";
import { beginsMarked, makeMatcher, onlyMarks, spacedAnyhow, type Title, unmarked } from "./names";

export interface LookupWays {
  /** The most results of each type. */
  max: Readonly<Record<ItemType, number>>;
  /** Fewer results than this, and the user probably mistyped: for so many ms close names count too. */
  few: number;
  typoMs: number;
  /** What an item is found by. */
  title(c: CatalogItem): Title;
  /** The names of all items in their order, when they are at hand. */
  names?: readonly NameBlock[] | undefined;
  /** Whether the user may see an item. Only what fits is asked about. */
  shown?(c: CatalogItem): boolean;
}

/**
 * Names that follow each other in a catalogue, without their spaces, as one text. It is read many times faster than they
 * are. One text for a whole catalogue would take too long to make.
 */
export interface NameBlock {
  text: string;
  /** Where each name begins. */
  starts: Uint32Array;
}

export function nameBlock(names: readonly string[]): NameBlock {
  const starts = new Uint32Array(names.length);
  let at = 1;
  for (const [i, name] of names.entries()) {
    starts[i] = at;
    at += name.length + 1;
  }
  return { text: `\n${names.join("\n")}`, starts };
}

/** The places of the names that hold a word, or `begin` with it. */
function* holding({ text, starts }: NameBlock, word: string, begin: boolean): Generator<number> {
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
/** It begins with the text, but with other spaces: "tvp" is TVP before "TV Petite". */
const SPACED = 0.5;
/** What a matcher says, or another level for whatever fits; nothing when it doesn't. */
const matched = (level: number, as = level): number | undefined => (level < 0 ? undefined : as);
/** Behind those that fit as it was typed, before those that it may have meant. */
const UNMARKED = 2.5;

/** Ranks the names that begin with a text, however both are spaced: `SAME` when but its year and marks follow, else 0. */
function beginner(text: string): (title: Title) => number | undefined {
  const spaced = spacedAnyhow(text);
  const begins = new RegExp(`^${spaced}`, "m");
  const marked = beginsMarked(spaced);
  const whole = new RegExp(`^${spaced}(?: (.*))?$`);
  const isWhole = (name: string) => {
    const rest = whole.exec(name);
    return !!rest && (!rest[1] || (!/[^\0-\x7f]/.test(rest[1]) && onlyMarks(rest[1])));
  };
  return ({ n }) => {
    if (marked.test(n) && n.split("\n").some(isWhole)) return SAME;
    return begins.test(n) ? 0 : undefined;
  };
}

/** Tells whether something is called as the text says, as `searchName` gives it: its year, quality… may follow. */
export function called(text: string): (title: Title) => boolean {
  const rank = beginner(text);
  return (title) => !!text && rank(title) === SAME;
}

export interface Hits {
  found: Record<ItemType, CatalogItem[]>;
  /** How close each name came: see `makeMatcher`. That of a name which is the text itself is `SAME`. */
  levels: Map<CatalogItem, number>;
}

/** It stops now and then: after so many names, and after fewer while it looks for mistyped ones, which takes longer. */
const TURN = 1024;
const TYPO_TURN = 256;

/**
 * Looks up a text, as `searchName` gives it, in the names of a catalogue. Of each type come first the names that are the
 * text itself, then those that begin with it, then the others.
 */
export function* lookUp(
  items: readonly CatalogItem[],
  text: string,
  { max, few, typoMs, title, names, shown = () => true }: LookupWays,
): Generator<void, Hits> {
  const hits: Hits = { found: { live: [], film: [], serie: [] }, levels: new Map() };
  const { found, levels } = hits;
  if (!text) return hits;
  let room = max.live + max.film + max.serie;
  type Rank = (title: Title, c: CatalogItem) => number | undefined;
  const look = (c: CatalogItem, rank: Rank) => {
    const type = c.type ?? "live";
    if (found[type].length >= max[type] || levels.has(c)) return;
    const level = rank(title(c), c);
    if (level === undefined || !shown(c)) return;
    levels.set(c, level);
    found[type].push(c);
    room--;
  };

  function* pass(word: string, begin: boolean, rank: Rank) {
    for (let from = 0, n = 0; from < items.length && room; n++) {
      const block = names?.[n];
      const size = block?.starts.length ?? Math.min(TURN, items.length - from);
      for (const i of block ? holding(block, word, begin) : Array(size).keys()) look(items[from + i]!, rank);
      from += size;
      yield;
    }
  }
  for (const sought of new Set([text, unmarked(text)])) {
    if (sought !== text && levels.size >= Math.max(few, 1)) break;
    const match = makeMatcher(sought);
    const beginning = beginner(sought);
    const letters = sought.replaceAll(" ", "");
    const aside = sought === text ? undefined : UNMARKED;
    const begun: CatalogItem[] = [];
    yield* pass(letters, true, (of, c) => {
      const rank = beginning(of);
      if (rank === 0) begun.push(c);
      return rank === SAME ? matched(match(of), aside ?? rank) : undefined;
    });
    for (const c of begun) look(c, (of) => (match(of) === 0 ? (aside ?? 0) : undefined));
    for (const c of begun) look(c, (of) => matched(match(of), aside ?? SPACED));
    yield* pass(longestWord(sought), false, (of) => matched(match(of), aside));
  }
  if (levels.size >= few) return hits;
  const match = makeMatcher(text);
  const end = performance.now() + typoMs;
  for (let i = 0; i < items.length && room; i++) {
    if (i % TYPO_TURN === TYPO_TURN - 1) {
      if (performance.now() > end) break;
      yield;
    }
    look(items[i]!, (of) => matched(match(of, true)));
  }
  return hits;
}

/**
 * What fits a text, as `searchName` gives it, in the order of the list. Where nothing is of the quality or language that
 * it names, the others count. `also` adds what is found by other means.
 */
export function* fitting<T>(
  list: readonly T[],
  text: string,
  title: (item: T, i: number) => Title,
  also?: (item: T, i: number) => boolean,
): Generator<void, T[]> {
  let found: T[] = [];
  for (const sought of new Set([text, unmarked(text)])) {
    const match = makeMatcher(sought);
    found = [];
    for (let i = 0; i < list.length; i++) {
      if (i % TURN === TURN - 1) yield;
      const item = list[i]!;
      if (match(title(item, i)) >= 0 || also?.(item, i)) found.push(item);
    }
    if (found.length) break;
  }
  return found;
}
