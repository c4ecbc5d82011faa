import { NAMES } from "./countries";
import { isLeadTag, remember } from "./names/clean";

/** Words that stay small inside a title. */
const SMALL = new Set("de du des la le les et en au aux pour sur of the and".split(" "));

/** The text after the last bar that providers draw before a name; all of it when nothing follows. */
export const afterBars = (label: string): string => label.slice(label.lastIndexOf("║") + 1).trim() || label;

/** "FILMS DE GUERRE" as "Films de Guerre". Names that are not shouted, and short ones such as "TNT HD", stay. */
function calmDown(name: string): string {
  if (name.length < 4 || name !== name.toUpperCase() || !/\p{Lu}{4}/u.test(name)) return name;
  const word = (text: string, i: number): string => {
    const low = text.toLowerCase();
    const small = SMALL.has(low);
    const isShort = text.replace(/\P{L}/gu, "").length < 4 && !/['’]/.test(text);
    if (!/\p{L}/u.test(text) || /\d/.test(text) || (isShort && !small)) return text;
    if (small && i) return low;
    // "d'Action", "(France)"
    const [, lead = "", first = "", rest = ""] =
      /^(\P{L}*(?:[dl]['’](?=\p{L}))?)(\p{L}?)(.*)$/su.exec(low) ?? [];
    return (i ? lead : lead.toUpperCase()) + first.toUpperCase() + rest;
  };
  return name
    .split(/([\s\-/]+)/)
    .map(word)
    .join("");
}

function read(label: string): { readonly code: string; readonly name: string } {
  const text = afterBars(label);
  const m = /^\s*[|[(]?\s*([A-Z]{2,3})(?:[|\])]|\s*[-–:|←-⇿▶►➔-➾])\s*(\S.*)$/s.exec(text);
  // A hyphen without spaces also stands inside words: "SCI-FI", "TV-RÉALITÉ".
  const word = /^\s*[|[(]?\s*([A-Z]+)-\S/.exec(text)?.[1];
  if (!m || (word && !Object.hasOwn(NAMES, word) && !isLeadTag(word)))
    return { code: "", name: calmDown(text) };
  // "[EN-ACTION]"
  const name = /^\s*[[(][^\])]*[\])]\s*$/.test(text) ? m[2]!.replace(/\s*[\])]\s*$/, "") : m[2]!;
  return { code: m[1]!, name: calmDown(name) };
}

/** A category as it is shown: its country code apart, the name without decoration. */
export const categoryName = remember(10_000, read);
