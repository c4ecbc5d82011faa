import type { CatalogItem } from "../../types/catalog";
import { TextMap } from "../textmap";

/** What providers put where a name belongs. */
export type Text = string | number | null | undefined;

/** A map of 250,000 texts takes 40 ms to grow, and as long to forget them all. */
const PARTS = 16;

/** Remembers the answers of `work`, in parts. A full part starts again from nothing. */
export function remember<T>(max: number, work: (text: string) => T): (text: Text) => T {
  const parts = Array.from({ length: PARTS }, () => new TextMap<T>());
  return (input) => {
    const text = String(input ?? "");
    const { length } = text;
    const sign = length + 3 * text.charCodeAt(length - 1) + 7 * text.charCodeAt(length >> 1);
    const part = sign % PARTS || 0;
    let known = parts[part]!;
    let answer = known.get(text);
    if (answer === undefined) {
      answer = work(text);
      if (known.size >= max / PARTS) known = parts[part] = new TextMap();
      known.set(text, answer);
    }
    return answer;
  };
}

/** The text without its accents. */
export const plain = (text: string): string =>
  /[^\0-\x7f]/.test(text) ? text.normalize("NFD").replace(/[\u0300-\u036f]/g, "") : text;

/** Its letters and figures alone: what a file name keeps of a title, however it was written. */
export const letters = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, "").toLowerCase();

/** Each bracketed part becomes a space. The two kinds of brackets may be mixed; one never closed stays. */
export function dropBrackets(text: string): string {
  // Beyond the last closing bracket there is nothing to find, and looking for it would take for ever in "((((…".
  const end = Math.max(text.lastIndexOf(")"), text.lastIndexOf("]")) + 1;
  return end ? text.slice(0, end).replace(/[([][^)\]]*[)\]]/g, " ") + text.slice(end) : text;
}

/** Texts whose spaces are single ones stay as they are: most do, and this is asked of whole catalogues. */
export const oneSpace = (text: string): string => text.replace(/[^\S ]\s*| \s+/g, " ").trim();

/** Country, language and quality codes that providers write before a name. */
const LEAD_TAGS = new Set(
  (
    "FR BE CH CA QC LU MC EN US UK GB DE ES IT NL PT BR AR TR MA DZ TN AF EU EX INT VO 4K UHD FHD HD SD HDR " +
    "HDR10 HDR10+ DV DVISION DOLBY VISION IMAX ATMOS HEVC H265 MULTI VOSTFR VOST VF VFF VFQ VFI 3D STFR " +
    "FRENCH TRUEFRENCH NEW VOD DVI"
  ).split(" "),
);
/** Of these, the ones that no title begins with: they prove that a row of capitals is a row of tags. */
const STRONG_TAG =
  /^(?:4K|UHD|FHD|HDR|HDR10|DV|DVI|DVISION|HEVC|H265|MULTI|VF[FQI]|VOSTFR|VOST|TRUEFRENCH|FRENCH|3D|IMAX|ATMOS)$/;
const LONE_TAG = /^(?:MULTI|VF[FQI]|VOSTFR|VOST|TRUEFRENCH|FRENCH)$/;
const BAR_TAG = /^(?:[A-Z]{2,6}|4K|3D|HDR10\+?|DVISION|TRUEFRENCH)$/;

/** True for a code of the closed list, written in capitals. */
export const isLeadTag = (token: string): boolean => LEAD_TAGS.has(token);

// Every pattern below expects a name without white space before it, and reads only its start.
const IN_BRACKETS = /^[|[]\s*[a-z]{2,8}(?:-?(?:4K|UHD|FHD|HD))?\s*[|\]]\s*/i;
const BARE =
  /^[A-Z]{2,3}(?:(?:[-\s]+(?:4K|[UF]?HD|SD|HDR(?:10\+?)?|DV|HEVC|MULTI|VOSTFR|VOST|VF|3D))+\s*[|:–-]|\s*\|)\s*/;
const BEFORE_BAR = /^([A-Z0-9+.\- \xa0]{1,18}?)\s*[|\uff5c\u2502\xa6\u2758\u2223]\s*/;
const BEFORE_COLON = /^([A-Z0-9+.\- \xa0]{1,28}?)(?:\s*:|\s+[-–]\s)\s*/;
const RUN = /^(?:[A-Z0-9+]{2,10}[-\s]+){1,6}(?=\S)/;

const tokens = (text: string): string[] => text.split(/[-.\s]+/).filter(Boolean);

function dropBeforeBar(name: string): string {
  const m = BEFORE_BAR.exec(name);
  const tags = m ? tokens(m[1]!) : [];
  return tags.length && tags.every((t) => BAR_TAG.test(t)) ? name.slice(m![0].length) : name;
}

function dropBeforeColon(name: string): string {
  const m = BEFORE_COLON.exec(name);
  if (!m || name.length - m[0].length < 2) return name;
  const tags = tokens(m[1]!);
  return tags.length && tags.every(isLeadTag) ? name.slice(m[0].length) : name;
}

function dropRun(name: string): string {
  const run = RUN.exec(name)?.[0];
  if (!run || name.length - run.length < 2) return name;
  const tags = tokens(run);
  if (!tags.every(isLeadTag)) return name;
  if (!(tags.length > 1 ? tags.some((t) => STRONG_TAG.test(t)) : LONE_TAG.test(tags[0]!))) return name;
  const rest = name.slice(run.length);
  return isLeadTag(/^[^\s:]*/.exec(rest)![0]) ? name : rest;
}

/** All that is left of a title in brackets, "[Rec] (2007)", when it is taken for a tag. */
const ONLY_YEAR = /^[([]\s*(?:19|20)\d\d\s*[)\]]\s*$/;

/** The name without the country, quality and language tags in front. */
function untagged(raw: string): string {
  let name = raw.trimStart();
  // Most names begin like a word. Only these begin like a tag.
  for (let pass = 0; pass < 3 && /^(?:[|[.-]|[A-Z0-9]{2})/.test(name); pass++) {
    const before = name;
    name = dropRun(dropBeforeColon(dropBeforeBar(name.replace(IN_BRACKETS, "").replace(BARE, ""))));
    if (name === before) break;
    if (ONLY_YEAR.test(name)) {
      name = before;
      break;
    }
  }
  return name.replace(/^[\s|:\-–.]+/, "");
}

const QUALITY = "4k|[uf]?hd|sd|hevc|h26[45]|raw|[56]0fps|backup|multi|vip|(?:1080|720|480)p?";
const VERSION = `${QUALITY}|vostfr|vost|stfr|stvf|vf[fqi]?|truefrench|french|vo|hdr(?:10)?|dolby vision|dovi|dv|[57] 1|atmos|imax|x26[45]|h 26[45]`;
/** Whatever separates words, and the words that only tell the quality. */
const NOISE = new RegExp(`(?:[^a-z0-9+]+|\\b(?:${QUALITY})\\b)+`, "g");
const VOD_NOISE = new RegExp(`(?:[^a-z0-9]+|\\b(?:${VERSION})\\b)+`, "g");

/** Finds what begins so and goes on with marks, if with anything: see `onlyMarks`. Thousands of names begin with "la". */
export const beginsMarked = (begin: string): RegExp =>
  new RegExp(`^${begin}(?:$| [^a-z0-9+]*(?:$|\\d|(?:${VERSION})\\b))`, "m");

/** True when what follows a title in a comparable name tells but its year, rating, quality and language. */
export const onlyMarks = (rest: string): boolean =>
  /^\s*(?:(?:19|20)\d\d(?: \d\d? \d)?)?\s*$/.test(rest.replace(VOD_NOISE, " "));

const isYear = (text: string): boolean => /^(?:19|20)\d\d$/.test(text);
const isRating = (text: string): boolean => /^\d\d?\.\d$/.test(text);
const isTag = (text: string): boolean => text.split(/[\s-]+/).every((word) => !word || isLeadTag(word));

/** "PRIME| 1917": a mark that is glued to its bar leaves the year as the name. "DUNE | 2021" is a title. */
const GLUED = /^\s*[A-Z]{2,6}\|\s+\d{4}\s*$/;

/** "Karla | 2025 | 8.3 | BACKUP" as "Karla (2025)": a bar before a year or a rating ends the title. */
function unbarred(raw: string): string {
  if (!/\|\s*\d/.test(raw) || GLUED.test(raw)) return raw;
  const parts = raw.split("|").map((part) => part.trim());
  // In "FR | 1917" it hasn't begun yet.
  const begin = parts.findIndex((part) => !isTag(part));
  const end = parts.findIndex((part, i) => i > begin && (isYear(part) || isRating(part)));
  const about = parts.slice(end);
  // What else may stand there tells one programme from another: "F1 | 2025 | Monaco". With year and rating it is a film,
  // and only a number still says something: "Dark | 2017 | 8.7 | S01E02".
  const isFilm = about.some(isYear) && about.some(isRating);
  const isMark = (part: string) =>
    isRating(part) || isTag(part) || onlyMarks(part.toLowerCase()) || (isFilm && !/\d/.test(part));
  if (end < 0 || !about.every(isMark)) return raw;
  const year = about.find(isYear);
  return parts.slice(0, end).join(" | ") + (year ? ` (${year})` : "");
}

/** A point that two signs of a word stand beside, as a space. One that begins or ends the name stays. */
function spaced(point: string, at: number, name: string): string {
  const last = name.length - 1;
  const isWord = (i: number) => i >= 0 && i < last && name[i] !== "." && name[i + 1] !== ".";
  return at > 0 && at < last && (isWord(at - 2) || isWord(at + 1)) ? " " : point;
}

/**
 * The name to show: title, year and marks, without the country, quality and language tags in front. Nothing is left of
 * a name that is all decoration ("|FR|").
 */
export function cleanOnce(raw: string): string {
  let name = untagged(raw);
  // Most names are ready.
  if (!/^\d|[|.]/.test(name)) return name;
  name = untagged(unbarred(raw));
  // The first bar of "|FR-4K DV| Dune" is gone: now the rest reads like any other.
  if (name.includes("|") && /^\s*\|/.test(raw)) name = untagged(name);
  // Where no space stands, points are spaces, but not those of "S.W.A.T." and "Racing.com".
  return /[\s/]|^[^.]+\.com$/i.test(name) ? name : name.replace(/\./g, spaced);
}

/**
 * The same, remembered: for names that are shown again and again. What goes through the whole catalogue once must not
 * fill this memory.
 */
export const cleanName = remember(250_000, cleanOnce);

// What a name is made of: its region (`tagOf`), title and year, its rating, and the marks of its version (`marks.ts`)

const YEAR = /[([]\s*((?:19|20)\d\d)\s*[)\]]/;
/** The year that ends a name, but for its marks. */
const LAST_YEAR = new RegExp(
  `\\s((?:19|20)\\d\\d)(?![\\p{L}\\d])(?:[^\\p{L}\\d]|\\b(?:${VERSION}|h\\.26[45]|[57]\\.1|(?:2160|576|540)p?|web(?:-?dl|rip)?|blu-?ray|b[dr]rip|dvd(?:rip)?|hdtv)\\b)*$`,
  "iu",
);
/** Years after the next one are no years: "Blade Runner 2049". The clock of a television may stand in the past. */
const isToCome = (year: string): boolean => year > "2027" && Number(year) > new Date().getFullYear() + 1;

const findYear = (text: string): RegExpExecArray | null =>
  YEAR.exec(text) ?? (/\s(?:19|20)\d\d/.test(text) ? LAST_YEAR.exec(text) : null);

/** Title and year of a name as `cleanName` gives it. The year is empty when there is none. */
export function readName(text: string): { title: string; year: string } {
  const found = findYear(text);
  const year = found?.[1] ?? "";
  const isBare = !!found && /\s/.test(text[found.index]!);
  if (!found || (isBare && isToCome(year))) return { title: text, year: "" };
  // "Dune - 2021"
  if (isBare) return { title: text.slice(0, found.index).replace(/\s[-–|]$/, ""), year };
  // Some say it twice: "Dune 2021 (2021)".
  const title = text.replace(found[0], " ");
  const rest = title.includes(year) && readName(title);
  return rest && rest.year === year ? rest : { title, year };
}

/** What a playlist rates a title: it has no other place for that. */
export const ratingOf = (name: string): string => /\|\s*(\d\d?\.\d)\s*(?:\||$)/.exec(name)?.[1] ?? "";

/** The year in brackets, else the one that ends the name but for its marks; empty when there is none. */
export const yearIn = (text: string): string => readName(text).year;

// Names to compare

const words = (text: string, noise: RegExp): string =>
  dropBrackets(plain(text).toLowerCase()).replace(noise, " ").trim();

/**
 * The name to compare: lower case, no accents, tags, brackets or punctuation. Rules of recordings and guides are kept
 * under it: what it answers must stay.
 */
export const normOnce = (name: string): string =>
  words(untagged(name), NOISE) ||
  plain(name)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();

/** The same, remembered. */
export const normName = remember(250_000, normOnce);

// Names to search

/** Letters that aren't another one with a mark, and a sign that people say, as they are typed where a key lacks them. */
const SPELT: Record<string, string> = {
  ...{ œ: "oe", æ: "ae", ß: "ss", ø: "o", ł: "l", đ: "d", ı: "i", ς: "σ" },
  "+": " plus ",
};
/** Marks that people leave out when they type, in the scripts in which they do. */
const MARKS = /[\u0300-\u036f\u0591-\u05c7\u0640\u064b-\u065f\u0670]/g;

/** The letters and digits of a text, of whatever script, as anybody would type them: "Cœur à cœur" is "coeur a coeur". */
export function spelt(text: string): string {
  if (!/[^\0-\x7f]/.test(text))
    return text
      .toLowerCase()
      .replaceAll("+", " plus ")
      .replace(/[^a-z0-9]+/g, " ")
      .trim();
  return text
    .normalize("NFKD")
    .replace(MARKS, "")
    .toLowerCase()
    .replace(/[œæßøłđıς+]/g, (sign) => SPELT[sign]!)
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim();
}

/**
 * A name to search, and what is typed to find it: without the tags in front, with all that follows. What has neither
 * letters nor digits stays as it is.
 */
export const searchName = (text: string): string =>
  spelt(cleanOnce(text)) || spelt(text) || text.trim().toLowerCase();

/** Before a name it is a land, "PL - TVN", or a part of it. */
const MAYBE_LAND = /^\s*([A-Z]{2})(?:\s+[-–]|\s*:)\s/;

function withoutLand(name: string): string {
  const line = searchName(name);
  const [, code] = MAYBE_LAND.exec(name) ?? [];
  return code && line.startsWith(`${code.toLowerCase()} `) ? `${line}\n${line.slice(3)}` : line;
}

/** The same for all names of one thing, each on a line of its own, also without what may be a land. */
export const searchNames = (first: string, ...others: string[]): string =>
  others.length ? [...new Set([first, ...others].map(withoutLand))].join("\n") : withoutLand(first);

const MARK = new RegExp(`^(?:${VERSION}|backup|et|and|en)$`);

/**
 * What is typed, without the words for the quality and language that one may wish, and without "and": a name needn't say
 * them, or has a sign for it.
 */
export const unmarked = (text: string): string =>
  text
    .split(" ")
    .filter((word) => !MARK.test(word))
    .join(" ") || text;

/** True when `left`, what a name leaves to compare, says nothing because the name is in another script. */
const unsaid = (name: string, left: string): boolean =>
  /[^\0-\u024f]/.test(name) &&
  /[^\P{L}A-Za-z]/u.test(name) &&
  !left.split(" ").some((w) => /[a-z]/.test(w) && !isLeadTag(w.toUpperCase()));

/**
 * True when a name is written in Arabic, Cyrillic, Greek… Comparable names keep a to z only, so they are no ground
 * to take two such names for the same.
 */
export function otherScript(name: Text): boolean {
  const text = String(name ?? "");
  return unsaid(text, words(untagged(text), NOISE));
}

/** The code of 2 or 3 letters that leads a name or category, in capitals; empty when there is none. */
export function tagOf(text: Text): string {
  // "Oak | 2025" is a title.
  const name = unbarred(String(text ?? "")).trimStart();
  const m = /^(?:[|[(]\s*)?([a-z]{2,3})\s*[|\])\-:–←-⇿▶►➔-➾]/i.exec(name);
  return m ? m[1]!.toUpperCase() : "";
}

/** What brackets may say of one and the same channel. */
const SAME = new RegExp(
  `(?:[^a-z0-9+]+|\\b(?:(?:backup|bk)\\W?\\d*|${QUALITY}|8k|\\d{3,4}[pi]|hdr(?:10)?|dv|[hl]q|drm|(?:key|en)?crypted|token|geo(?:\\W?(?:b?lock|restrict)\\w*)?|not 24.7)\\b)+`,
  "g",
);

/** Country and name of a channel, without what tells its versions apart: "Bally Sports (Arizona)" isn't "(Detroit)". */
export function dupKey(name: Text, category: Text): string {
  const raw = String(name ?? "");
  const region = tagOf(raw) || tagOf(category);
  const text = cleanOnce(raw);
  const own = text
    .match(/[([][^()[\]]*[)\]]/g)
    ?.map((part) => plain(part).toLowerCase().replace(SAME, " ").trim())
    .filter((said) => said && said.toUpperCase() !== region);
  const title = [words(text, NOISE), ...(own ?? [])].join(" ").trim();
  return `${region}|${title || normOnce(raw)}`;
}

/** The letters that comparable names leave out: "CGTN Русский" and "CGTN العربية" differ by nothing else. */
const otherLetters = (name: Text): string =>
  /[^\0-\u024f]/.test(String(name))
    ? (String(name).match(/[^\P{L}\p{Script=Latin}\p{Script=Common}]+/gu) ?? []).join("").toLowerCase()
    : "";

export const tvgKey = (tvg: Text): string =>
  String(tvg ?? "")
    .trim()
    .toLowerCase();

type Named = Pick<CatalogItem, "name" | "_dk" | "_dkn">;

/** What is kept on an item of its name's reading is worked out anew when it is asked for. */
export function forgetKeys(item: CatalogItem): void {
  item._dk = item._dkn = item._sp = undefined;
}

/**
 * Live channels with the same key are versions of one channel. The key stays on the item: raise `RULES` in
 * `common/sources/keys.ts` when it comes to be made otherwise. `_dkn` changes when it had to be worked out again. A
 * channel whose name can't be compared has a key of its own unless the guide tells what it is.
 */
export function liveKeyOf(item: Named & Pick<CatalogItem, "id" | "group" | "tvg">): string {
  const letters = otherLetters(item.name);
  // The letters are named apart, so that keys stored without them are worked out anew.
  const from = `${item.name ?? ""}\u0001${item.group ?? ""}\u0001${item.tvg ?? ""}${letters && `\u0001${letters}`}`;
  if (item._dk === undefined || item._dkn !== from) {
    const tvg = tvgKey(item.tvg);
    const other = (!tvg || !!letters) && otherScript(item.name);
    item._dk =
      !tvg && other
        ? `${tagOf(item.name) || tagOf(item.group)}|#${item.id}|`
        : `${dupKey(item.name, item.group)}${other ? "" : letters}|${tvg}`;
    item._dkn = from;
  }
  return item._dk;
}

const versionKey = (raw: string, text: string, year = ""): string => {
  const title = words(text, VOD_NOISE);
  return title && !unsaid(raw, title) ? `${title}|${year}` : "";
};

/** "title|year", the same for every version of a film or series; empty when no title is left to compare. */
export function vodKey(name: Text): string {
  const raw = String(name ?? "");
  const text = cleanOnce(raw);
  const found = findYear(text);
  // A year without brackets may belong to the title, and stays in it as well. The key doesn't ask for today's date.
  const title = found && /\s/.test(text[found.index]!) ? text.slice(0, found.index + 5) : text;
  return versionKey(raw, title, found?.[1]);
}

/** Names that once had another version key. */
const READ_ANEW = /\|\s*\d|^\s*\||^\S+$|\s(?:19|20)\d\d[^\d)\]]/;

/** The version key that a title had in earlier versions, if it was another one: marks are kept under it. */
export function formerKey(name: string): string {
  if (!READ_ANEW.test(name)) return "";
  const text = untagged(name);
  return versionKey(name, text, (YEAR.exec(text) ?? /\s((?:19|20)\d\d)\s*$/.exec(text))?.[1]);
}

/** `vodKey` of a film or series, kept on the item like the key of a channel. */
export function vodKeyOf(item: Named): string {
  const from = String(item.name ?? "");
  if (item._dk === undefined || item._dkn !== from) {
    item._dk = vodKey(from);
    item._dkn = from;
  }
  return item._dk;
}
