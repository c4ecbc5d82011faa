import {
  cleanName,
  cleanOnce,
  dropBrackets,
  isLeadTag,
  letters,
  oneSpace,
  plain,
  readName,
  spelt,
  type Text,
} from "./names";
import type { TmdbHit } from "./title/pages";

export {
  allocineHits,
  allocinePlot,
  bingSnippets,
  ddgSnippets,
  htmlText,
  type KnownTitle,
  metaDesc,
  type Portrait,
  pageTitle,
  pageYear,
  type Snippet,
  type TmdbPageHit,
  tmdbCastPhotos,
  tmdbCollId,
  tmdbCollParts,
  tmdbPageHits,
  tmdbPagePlot,
  wikiPhotos,
  wikiPlot,
  yearBeside,
} from "./title/pages";

/** What to look a film or series up by. */
export interface TitleInfo {
  title: string;
  /** Four digits, or empty. */
  year: string;
  /** Search forms, the most precise first. */
  variants: string[];
}

const TAG =
  "4k|[uf]?hd|sd|hdr(?:10\\+?)?|dolby\\s*vision|dv|hevc|h\\.?26[45]|x26[45]|multi|vostfr|vost|vf[fqi]?|truefrench|(?:1080|720|2160)p?|web-?dl|blu-?ray|b[dr]rip|webrip|dvdrip|hdtv|[57]\\.1|atmos";
/** In "The French Dispatch" the word is none. */
const TAGS = new RegExp(`\\b(?:${TAG}|french(?! (?!(?:${TAG})\\b)[a-z]))\\b`, "gi");

/** A code of 2 or 3 letters that still leads the title: "xy | Le Titre". "NYC: Taxi" keeps its own. */
function dropCode(title: string): string {
  const m = /^([a-z]{2,3}) ?[-–]? ?[|｜│:] ?/i.exec(title);
  return m && (isLeadTag(m[1]!) || /[-–|｜│]/.test(m[0])) ? title.slice(m[0].length) : title;
}

/** Title and year of a name without its leading tags. */
function bareTitle(name: string): Pick<TitleInfo, "title" | "year"> {
  const { title, year } = readName(name);
  const bare = oneSpace(dropBrackets(title).replace(TAGS, " "));
  return { title: dropCode(bare.replace(/ [-–|]$/, "")), year };
}

/** Title and year of a catalogue name, for a pass through the whole catalogue: nothing is remembered of it. */
export const titleOnce = (raw: Text): Pick<TitleInfo, "title" | "year"> =>
  bareTitle(cleanOnce(String(raw ?? "")));

/** Clean title, year and search forms of a catalogue name. */
export function titleInfo(raw: Text): TitleInfo {
  const { title, year } = bareTitle(cleanName(raw));
  const variants: string[] = [];
  const add = (text: string) => {
    const form = oneSpace(text);
    if (form.length > 1 && !variants.some((v) => v.toLowerCase() === form.toLowerCase())) variants.push(form);
  };
  add(title);
  const parts = title.split(/ ?[:–—] | - /).filter(Boolean);
  if (parts.length > 1) {
    add(parts[0]!);
    add(parts.slice(1).join(" "));
  }
  const episode = title.search(/ (?:s\d{1,2} ?e\d{1,3}|(?:saison|season) ?\d+)\b/i);
  if (episode >= 0) add(title.slice(0, episode));
  add(title.replace(/ \d+$/, ""));
  return { title: variants[0] ?? String(raw ?? "").trim(), year, variants };
}

/** "Wonder Woman 1984" of "Wonder Woman 1984 HD": the number may be the year or belong to the title. Else empty. */
export function numbered(raw: Text): string {
  const name = cleanName(raw);
  const { title, year } = bareTitle(name);
  const whole = `${title} ${year}`;
  // In "Dune 2021 (2021)" it is the year.
  return year && name.includes(whole) && name.indexOf(year) === name.lastIndexOf(year) ? whole : "";
}

/** A title to ask for; `whole` is what `numbered` says of its name. */
export interface Asked extends Pick<TitleInfo, "title" | "variants"> {
  year?: string | number;
  whole?: string;
}

/** What a title may be, in the order in which to ask: called after a number, or of that year. */
export function readings<T extends Asked>(asked: T): T[] {
  const { whole } = asked;
  const plain = { ...asked, whole: "" };
  return whole ? [{ ...plain, title: whole, variants: [whole], year: "" }, plain] : [plain];
}

const RELEASE = /\s*\b(?:4k|uhd|fhd|hd|sd|hevc|hdr|hdr10|multi|vostfr|vost|vff|vfq|vfi|vf|truefrench)\b/gi;

/** A title without its words of quality and language, and the brackets around them. Nothing is left of "HD". */
export const cleanTitle = (title: string): string =>
  oneSpace(title.replace(RELEASE, "").replace(/\s*(?:\[\s*\]|\(\s*\))/g, ""));

/** The simplified title: two spellings of one title have the same. */
export const titleKey = (text: Text): string =>
  plain(String(text ?? ""))
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();

/** The same of a person's name. One in another script, of which nothing would be left, keeps its own letters. */
export const personKey = (name: string): string => titleKey(name) || letters(name);

/** The text without a last remark in parentheses: "Dune (film)". */
function dropRemark(text: string): string {
  const t = text.trimEnd();
  if (!t.endsWith(")")) return t;
  const open = t.indexOf("(", t.lastIndexOf(")", t.length - 2) + 1);
  return open < 0 ? t : t.slice(0, open);
}

/** True when the title of a page or hit is the one sought. Unless `exact`, it may go on ("Dune" and "Dune Part Two"). */
export function sameTitle(query: string, found: string, exact = false): boolean {
  const a = titleKey(query);
  const b = titleKey(dropRemark(found));
  return !!a && !!b && (a === b || (!exact && b.startsWith(`${a} `)));
}

const ENGLISH = new Set(
  "the and of to in is his her with who that for as on by an after when their from are was must has he she they but".split(
    " ",
  ),
);
const FRENCH = new Set(
  "le la les des du de un une et est qui que dans pour sur son sa ses au aux avec il elle ils se ne pas par mais".split(
    " ",
  ),
);

/** True when a plot is most likely English and needs a translation. */
export function isEnglish(text: Text): boolean {
  const words =
    String(text ?? "")
      .toLowerCase()
      .match(/[a-zàâçéèêëîïôûùüÿ']+/g) ?? [];
  const english = words.filter((w) => ENGLISH.has(w)).length;
  const french = words.filter((w) => FRENCH.has(w)).length;
  return words.length > 5 && english > 2 && english > french * 1.5;
}

const tmdbKey = (text: Text): string =>
  spelt(String(text ?? "").replaceAll("&", " and ")).replace(/^(?:the|les?|la|l) /, "");

/** The hit that is the title sought; null rather than a doubtful one. `year` is 0 when unknown. */
export function tmdbBest<H extends TmdbHit>(
  hits: readonly H[] | null | undefined,
  kind: string,
  titles: readonly string[] | null | undefined,
  year: number,
): H | null {
  const wanted = new Set((titles ?? []).map(tmdbKey).filter(Boolean));
  const near = (name: string): boolean => {
    const bare = name.replace(/ \d{4}$/, "");
    return bare !== name && bare.length > 3 && wanted.has(bare);
  };
  const score = (hit: H): number => {
    if (hit.kind !== kind || (year && hit.year && Math.abs(hit.year - year) > 1)) return 0;
    const names = [tmdbKey(hit.name), tmdbKey(hit.slug)];
    const likeness = names.some((n) => wanted.has(n)) ? 2 : names.some(near) ? 1 : 0;
    return likeness && likeness + (year && hit.year === year ? 1 : 0);
  };
  let best: H | null = null;
  let top = 0;
  for (const hit of hits ?? []) {
    const points = score(hit);
    if (points > top) [best, top] = [hit, points];
  }
  return best;
}
