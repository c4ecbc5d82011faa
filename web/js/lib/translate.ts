import type { Language } from "./locale";

/*
 * French texts in other languages. Most are looked up whole. One with variable parts has a gap for each:
 * ["Encore {#1} min", "{1} min left", "Nog {1} min"]. {#1} is a number, {1} anything. What fills a gap stays as it is,
 * since it may be a name; where it is a text of ours, the translation asks for it as {=1}.
 */

export type Entry = readonly [fr: string, en: string, nl: string];

export type Said = Record<Exclude<Language, "fr">, string>;

/** By the French text. It has no prototype: any text of the page is looked up in it. */
export type Dictionary = Record<string, Said>;

export interface Pattern extends Said {
  /** What stands before, between and after the gaps. */
  fixed: readonly string[];
  /** Which gaps hold a number. */
  numbers: readonly boolean[];
}

export const GAP = /\{#?\d\}/g;
/** A number or an hour: "1 234,5", "20:50". */
const NUMBER = /^[−+-]?\d[\d\s.,:]*$/;

/** Adds a block of entries. */
export function addBlock(dict: Dictionary, patterns: Pattern[], block: readonly Entry[]): void {
  for (const [fr, en, nl] of block) {
    const gaps = fr.match(GAP);
    if (gaps) patterns.push({ fixed: fr.split(GAP), numbers: gaps.map((gap) => gap.includes("#")), en, nl });
    else dict[fr] = { en, nl };
  }
}

/** A text of the page as the dictionaries have it: without tied spaces, and without the line ends of its template. */
export const plain = (text: string): string => text.replace(/\u00a0|\s*\n {2,}/g, " ").trim();

/**
 * A name or title from outside, for a line or tooltip of ours: it stays as it is, also when it is one of our words, and
 * keeps its own direction of writing. In markup, translate="no" says the same of an element.
 */
export const asIs = (name: string): string => name && `\u2068${name}\u2069`;
const OUTSIDE = /^\u2068[^\u2069]*\u2069$/;
const NAMES = /\u2068[^\u2069]*\u2069/g;

/** Parts of a text that are texts of their own, with what separates them between. */
export const partsOf = (text: string): string[] => text.split(/((?:^| +)·(?: +|$)|\n+)(?![^\u2068]*\u2069)/);

/** What fills the gaps, or nothing when the text is another. */
function fill(text: string, { fixed, numbers }: Pattern): string[] | undefined {
  const last = fixed.length - 1;
  if (!text.startsWith(fixed[0]!) || !text.endsWith(fixed[last]!)) return;
  const end = text.length - fixed[last]!.length;
  const gaps: string[] = [];
  let at = fixed[0]!.length;
  for (let i = 1; i <= last; i++) {
    const next = i < last ? text.indexOf(fixed[i]!, at + 1) : end;
    if (next <= at || next > end) return;
    gaps.push(text.slice(at, next));
    at = next + fixed[i]!.length;
  }
  return gaps.every((gap, i) => !numbers[i] || NUMBER.test(gap)) ? gaps : undefined;
}

/** A pattern without the endings of a plural: both forms have the same. */
const stem = ({ fixed }: Pattern): string => fixed.join("{}").replace(/[sx](?!\p{L})/gu, "");
/** French counts none, and a part of one, as one. The other languages don't. */
const hasNone = (gaps: readonly string[]): boolean => {
  const numbers = gaps.filter((gap) => NUMBER.test(gap));
  return numbers.length === 1 && /^0(?:[.,]|$)/.test(numbers[0]!);
};

const weight = ({ fixed }: Pattern): number => fixed.join("").length;

export type Translate = (text: string, to: keyof Said) => string | undefined;

/**
 * Answers French texts in a language; nothing for one that it doesn't know. Of the patterns that fit, the one that
 * says most is meant, and of equal ones the first.
 */
export function translator(dict: Dictionary, patterns: readonly Pattern[]): Translate {
  const ranked = [...patterns].sort((a, b) => weight(b) - weight(a));
  /** The longest with each stem: the plural. */
  const plurals = new Map([...ranked].reverse().map((pattern) => [stem(pattern), pattern]));
  const filled = (text: string, to: keyof Said): string | undefined => {
    for (const pattern of ranked) {
      const gaps = fill(text, pattern);
      if (!gaps) continue;
      const form = hasNone(gaps) ? plurals.get(stem(pattern))! : pattern;
      return form[to].replace(/\{(=?)(\d)\}/g, (_, ours, i) => {
        const gap = gaps[i - 1] ?? "";
        return (ours && within(gap, to)) || gap;
      });
    }
  };
  /** A reason may end the sentence around it. */
  const within: Translate = (gap, to) => {
    const said = translate(gap, to);
    if (said || !gap.endsWith(".")) return said;
    const whole = translate(gap.slice(0, -1), to);
    return whole && `${whole}.`;
  };
  const translate: Translate = (text, to) => {
    const known = dict[text]?.[to];
    if (known) return known;
    const parts = partsOf(text);
    const said = parts.map((part, i) =>
      i % 2 || OUTSIDE.test(part) ? undefined : dict[part]?.[to] || filled(part, to),
    );
    return said.some(Boolean) ? parts.map((part, i) => said[i] ?? part).join("") : undefined;
  };
  return (text, to) => {
    // Words in a name would be taken for those of the text around it.
    const names = text.match(NAMES);
    if (!names) return translate(text, to);
    let i = 0;
    const said = translate(
      text.replace(NAMES, () => asIs(String(i++))),
      to,
    );
    return said?.replace(NAMES, (at) => names[Number(at.slice(1, -1))]!);
  };
}
