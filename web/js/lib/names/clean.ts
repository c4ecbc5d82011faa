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

/**
 * The name to show: without the country, quality and language tags in front. Nothing is left of a name that is
 * all decoration ("|FR|").
 */
export function cleanOnce(raw: string): string {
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

/**
 * The same, remembered: for names that are shown again and again. What goes through the whole catalogue once must not
 * fill this memory.
 */
export const cleanName = remember(250_000, cleanOnce);

/** Whatever separates words, and the words that only tell the quality. */
const NOISE =
  /(?:[^a-z0-9+]+|\b(?:4k|[uf]?hd|sd|hevc|h26[45]|raw|[56]0fps|backup|multi|vip|(?:1080|720|480)p?)\b)+/g;
const VOD_NOISE =
  /(?:[^a-z0-9]+|\b(?:4k|[uf]?hd|sd|hevc|h26[45]|raw|[56]0fps|backup|multi|vip|(?:1080|720|480)p?|vostfr|vost|stfr|stvf|vf[fqi]?|truefrench|french|vo|hdr(?:10)?|dolby vision|dovi|dv|[57] 1|atmos|imax|x26[45]|h 26[45])\b)+/g;

/** True when what follows a title in a comparable name tells but its year, quality and language. */
export const onlyMarks = (rest: string): boolean =>
  /^\s*(?:(?:19|20)\d\d)?\s*$/.test(rest.replace(VOD_NOISE, " "));

const words = (name: string, noise: RegExp): string =>
  dropBrackets(plain(cleanOnce(name)).toLowerCase())
    .replace(noise, " ")
    .trim();

/** The name to compare: lower case, no accents, tags, brackets or punctuation. */
export const normOnce = (name: string): string =>
  words(name, NOISE) ||
  plain(name)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();

/** The same, remembered. */
export const normName = remember(250_000, normOnce);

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
  return unsaid(text, words(text, NOISE));
}

/** The code of 2 or 3 letters that leads a name or category, in capitals; empty when there is none. */
export function tagOf(text: Text): string {
  const m = /^(?:[|[(]\s*)?([a-z]{2,3})\s*[|\])\-:–]/i.exec(String(text ?? "").trimStart());
  return m ? m[1]!.toUpperCase() : "";
}

export const dupKey = (name: Text, category: Text): string =>
  `${tagOf(name) || tagOf(category)}|${normName(name)}`;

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

/**
 * Live channels with the same key are versions of one channel. The key stays on the item; `_dkn` changes when it
 * had to be worked out again. A channel whose name can't be compared has a key of its own unless the guide tells
 * what it is.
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

/** The year in brackets, else the one that ends the name; empty when there is none. */
export function yearIn(name: string): string {
  const m = /[([]\s*((?:19|20)\d\d)\s*[)\]]/.exec(name) ?? /\s((?:19|20)\d\d)\s*$/.exec(name);
  return m ? m[1]! : "";
}

/** "title|year", the same for every version of a film or series; empty when no title is left to compare. */
export function vodKey(name: Text): string {
  const raw = String(name ?? "");
  const title = words(raw, VOD_NOISE);
  return title && !unsaid(raw, title) ? `${title}|${yearIn(cleanOnce(raw))}` : "";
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
