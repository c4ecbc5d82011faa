import { readdirSync, readFileSync } from "node:fs";
import { DICT, PAT } from "../web/js/i18n.dict";
import { type Dictionary, type Entry, GAP, type Pattern } from "../web/js/lib/translate";
import { sources, textsOf } from "./texts";

/* What the dictionaries still lack, and what is wrong in them. */

const TV = /^(web\/tv|host\/page\/tv|host\/ops\/google|web\/index)/;

/** A number that stands in a text may as well be filled in. */
const same = (text: string): string => text.replace(GAP, "{}").replace(/^\d+(?= \p{Ll})|\d+$/u, "{}");

/** What a dictionary answers: exactly these texts. */
const known = (dict: Dictionary, patterns: readonly Pattern[]): Set<string> =>
  new Set([...Object.keys(dict).map(same), ...patterns.map(({ fixed }) => fixed.join("{}"))]);

const main = known(DICT, PAT);
await import("../web/tv/i18n.tv");
const television = known(DICT, PAT);

export interface Missing {
  path: string;
  text: string;
  /** The code that fills each gap. */
  gaps: string[];
}

/** Every text without a translation, with the first file that says it. */
export function missing(): Missing[] {
  const found = new Map<string, Missing>();
  // What the PC face says too belongs to the main dictionary.
  for (const path of sources().sort((a, b) => Number(TV.test(a)) - Number(TV.test(b)))) {
    const has = TV.test(path) ? television : main;
    for (const [text, gaps] of textsOf(path))
      if (!has.has(same(text)) && !found.has(text)) found.set(text, { path, text, gaps });
  }
  return [...found.values()];
}

export const blocks = import.meta.glob<readonly Entry[]>(
  ["../web/js/i18n.dict/*.ts", "../web/tv/i18n.tv/*.ts"],
  { eager: true, import: "default" },
);

const gapsOf = (text: string): string[] => [...new Set(text.match(/\d(?=\})/g))].sort();

const asked = (text: string): string => (text.match(/=\d(?=\})/g) ?? []).sort().join();

/** What is wrong with an entry; nothing when it is well made. */
function fault([fr, en, nl]: Entry): string | undefined {
  if (!en || !nl) return "has no translation";
  if (gapsOf(fr).some((n, i) => Number(n) !== i + 1)) return "doesn't number its gaps from 1";
  for (const text of [en, nl]) {
    if (gapsOf(text).join() !== gapsOf(fr).join()) return "has other gaps in a translation";
    if (asked(text) !== asked(en)) return "translates other gaps in one language than in the other";
    if (/[«»]| [:;?!](?!\S)/.test(text)) return "keeps French signs or the space before them";
  }
  if (/\b(appara(at|ten)|applicatie|opnamen)\b/i.test(nl))
    return 'doesn\'t say "toestel", "app" or "opnames"';
  if (/[\u00a0\u202f’]|\.\.\./.test(fr + en + nl))
    return "has a tied space, ’ in place of ', or ... in place of …";
  return fr === fr.trim() ? undefined : "begins or ends with a space";
}

export function faults(): string[] {
  const before = new Set<string>();
  return Object.entries(blocks).flatMap(([path, entries]) =>
    entries.flatMap((entry) => {
      const [fr] = entry;
      const wrong = before.has(fr) ? "stands in another place too" : fault(entry);
      before.add(fr);
      return wrong ? `${path.slice(3)}: "${fr}" ${wrong}` : [];
    }),
  );
}

/** Words that style sheets write: nobody translates them there. */
export const styled = (): string[] =>
  (readdirSync("web", { recursive: true }) as string[])
    .filter((path) => path.endsWith(".css"))
    .flatMap((path) =>
      (readFileSync(`web/${path}`, "utf8").match(/\bcontent:[^;}]+/g) ?? [])
        .filter((rule) => /"[^"]*\p{L}[^"]*"/u.test(rule.replace(/\\[\da-f]+/gi, "")))
        .map((rule) => `web/${path}: ${rule}`),
    );

/** Entries that no source file says in these words: composed at run time, or mistyped. */
export function unsaid(): string[] {
  const said = new Set(sources().flatMap((path) => [...textsOf(path).keys()].map(same)));
  return Object.entries(blocks).flatMap(([path, entries]) =>
    entries.filter(([fr]) => !said.has(same(fr))).map(([fr]) => `${path.slice(3)}: "${fr}"`),
  );
}
