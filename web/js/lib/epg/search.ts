import type { CatalogItem } from "../../types/catalog";
import type { ChannelProgramme, GuideOffset, Programme } from "../../types/guide";
import { placeAt } from "../epgtidy";
import { spelt } from "../names";
import { WEEK } from "../units";
import { shiftP } from "./time";

/** What may be written where these letters are typed. */
let forms: Map<string, string> | undefined;

function allForms(): Map<string, string> {
  const found = new Map([["plus", "+"]]);
  for (const [first, last] of [
    [0xc0, 0x24f],
    [0x1e00, 0x1eff],
  ] as const) {
    for (let code = first; code <= last; code++) {
      const form = String.fromCharCode(code);
      const letters = spelt(form);
      if (/^[a-z]+$/.test(letters)) found.set(letters, (found.get(letters) ?? "") + form);
    }
  }
  return found;
}

/** Finds a typed word of the letters a to z in a text as written. */
function written(word: string): RegExp {
  const known = (forms ??= allForms());
  // An accent may also follow its letter.
  const letter = (sign: string) => `[${sign}${known.get(sign) ?? ""}][\\u0300-\\u036f]*`;
  const several = [...known.keys()].filter((letters) => letters.length > 1).join("|");
  const source = word.replace(new RegExp(`${several}|.`, "g"), (part) => {
    const spelt = Array.from(part, letter).join("");
    return part.length > 1 ? `(?:${spelt}|[${known.get(part)}])` : spelt;
  });
  return new RegExp(source, "i");
}

/** Parts the titles of a list, which are read many times faster as one text. No title holds it. */
const END = "\0";
const texts = new WeakMap<readonly Programme[], string>();

function titlesOf(list: readonly Programme[]): string {
  let text = texts.get(list);
  if (text === undefined) texts.set(list, (text = list.map((p) => p.t).join(END)));
  return text;
}

type Test = (text: string) => boolean;

/** Whether a title holds this text, however it is written, and whether any of several does. Nothing under 3 letters. */
function finder(text: string): { fits: Test; inAny: Test } | undefined {
  const query = spelt(text);
  if (query.length < 3) return undefined;
  // To spell a title out is dear, and a guide has half a million: most are ruled out as they are written.
  const words = query
    .split(" ")
    .filter((word) => /^[a-z0-9]+$/.test(word))
    // The longest is in the fewest titles.
    .sort((a, b) => b.length - a.length)
    .map(written);
  const fits: Test = (title) => words.every((w) => w.test(title)) && spelt(title).includes(query);
  const longest = words[0] && new RegExp(words[0], "gi");
  const inAny: Test = (titles) => {
    if (!longest) return titles.split(END).some(fits);
    longest.lastIndex = 0;
    while (longest.test(titles)) {
      const end = titles.indexOf(END, longest.lastIndex);
      const from = titles.lastIndexOf(END, longest.lastIndex - 1) + 1;
      if (fits(titles.slice(from, end < 0 ? undefined : end))) return true;
      if (end < 0) return false;
      longest.lastIndex = end;
    }
    return false;
  };
  return { fits, inAny };
}

/** Finds titles that hold this text, however it is written. Nothing under 3 letters. */
export const titleFinder = (text: string): Test | undefined => finder(text)?.fits;

export interface SearchWays {
  /** The channel's tidy list, guide time. */
  listOf(c: CatalogItem): readonly Programme[];
  /** All that there are: mostly none has it, and thousands of channels needn't be asked for theirs. */
  lists?: Iterable<readonly Programme[]>;
  /** Whether the user may see a channel. */
  shown?(c: CatalogItem): boolean;
  /** Guide time. */
  now: number;
  /** What leads to shown time. */
  off: GuideOffset;
  /** Results, 40 unless told otherwise. */
  max?: number;
  /** The search ends after the channel that brings it above this many matches, 400 unless told otherwise. */
  enough?: number;
  /** Channels that share a list are searched once, and the search ends at the very match above `enough`. */
  once?: boolean;
}

/** It stops after so many lists, of hundreds of programmes each, and after so many channels that share theirs. */
const TURN = 64;
const CHANNELS = 1024;

/** Programmes of the next 7 days by their title, soonest first, in shown time. Nothing under 3 letters. */
export function* searchGuide(
  channels: Iterable<CatalogItem>,
  text: string,
  { listOf, lists, shown = () => true, now, off, max = 40, enough = 400, once = false }: SearchWays,
): Generator<void, ChannelProgramme[]> {
  const sought = finder(text);
  if (!sought) return [];
  /** What each list has. The versions of a channel share one. */
  const read = new Map<readonly Programme[], Programme[]>();
  const found: ChannelProgramme[] = [];
  let n = 0;
  let isThere = !lists;
  for (const list of lists ?? []) {
    if (++n % TURN === 0) yield;
    isThere = sought.inAny(titlesOf(list));
    if (isThere) break;
    read.set(list, []);
  }
  if (!isThere) return [];
  for (const c of channels) {
    if (++n % CHANNELS === 0) yield;
    if (!shown(c)) continue;
    const list = listOf(c);
    let hits = read.get(list);
    if (hits && once) continue;
    if (!hits) {
      read.set(list, (hits = []));
      if (read.size % TURN === 0) yield;
      if (!sought.inAny(titlesOf(list))) continue;
      for (let i = placeAt(list, now); i < list.length && list[i]!.s < now + WEEK; i++) {
        const p = list[i]!;
        if (p.e <= now || !sought.fits(p.t)) continue;
        hits.push(p);
        if (once && found.length + hits.length > enough) break;
      }
    }
    for (const p of hits) found.push({ c, p });
    if (found.length > enough) break;
  }
  return found
    .sort((a, b) => a.p.s - b.p.s)
    .slice(0, max)
    .map(({ c, p }) => ({ c, p: shiftP(p, off) }));
}
