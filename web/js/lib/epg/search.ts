import type { CatalogItem } from "../../types/catalog";
import type { ChannelProgramme, GuideOffset, Programme } from "../../types/guide";
import { placeAt } from "../epgtidy";
import { normName } from "../names";
import { DAY } from "../units";
import { shiftP } from "./time";

const WEEK = 7 * DAY;

/** For each letter that takes accents, its forms. */
let forms: Map<string, string> | undefined;

function allForms(): Map<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of [
    [0xc0, 0x24f],
    [0x1e00, 0x1eff],
  ] as const) {
    for (let code = first; code <= last; code++) {
      const form = String.fromCharCode(code);
      const letter = form.normalize("NFD")[0]!.toLowerCase();
      if (letter >= "a" && letter <= "z") found.set(letter, (found.get(letter) ?? letter) + form);
    }
  }
  return found;
}

/** Finds a word of comparable letters in a text as written. */
function written(word: string): RegExp {
  const known = (forms ??= allForms());
  const signs = [...word].map((sign) => {
    const all = known.get(sign);
    // An accent may also follow its letter.
    return all ? `[${all}][\\u0300-\\u036f]*` : `[${sign}]`;
  });
  return new RegExp(signs.join(""), "i");
}

/** Finds titles that hold this text, however it is written. Nothing under 3 letters. */
export function titleFinder(text: string): ((title: string) => boolean) | undefined {
  const query = normName(text);
  if (query.length < 3) return undefined;
  // Comparable names are dear, and a guide has half a million titles: most are ruled out as they are written.
  const words = query.split(" ").map(written);
  return (title) => words.every((w) => w.test(title)) && normName(title).includes(query);
}

export interface SearchWays {
  /** The channel's tidy list, guide time. */
  listOf(c: CatalogItem): readonly Programme[];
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

/** It stops after so many channels: there are thousands, with hundreds of programmes each. */
const TURN = 64;

/** Programmes of the next 7 days by their title, soonest first, in shown time. Nothing under 3 letters. */
export function* searchGuide(
  channels: Iterable<CatalogItem>,
  text: string,
  { listOf, now, off, max = 40, enough = 400, once = false }: SearchWays,
): Generator<void, ChannelProgramme[]> {
  const fits = titleFinder(text);
  if (!fits) return [];
  /** What each list has. The versions of a channel share one. */
  const read = new Map<readonly Programme[], Programme[]>();
  const found: ChannelProgramme[] = [];
  for (const c of channels) {
    const list = listOf(c);
    let hits = read.get(list);
    if (hits && once) continue;
    if (!hits) {
      read.set(list, (hits = []));
      if (read.size % TURN === 0) yield;
      for (let i = placeAt(list, now); i < list.length && list[i]!.s < now + WEEK; i++) {
        const p = list[i]!;
        if (p.e <= now || !fits(p.t)) continue;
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
