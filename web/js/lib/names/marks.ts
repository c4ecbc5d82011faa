import type { CatalogItem, ItemType } from "../../types/catalog";
import { plain, remember, type Text } from "./clean";

const both = (name: Text, category: Text): string => `${name ?? ""} ${category ?? ""}`;

const RANKS: [RegExp, number][] = [
  [/\b(?:4k|uhd|2160p?)\b/i, 4],
  [/\b(?:fhd|1080p?)\b/i, 3],
  [/\b(?:hd|720p?)\b/i, 2],
  [/\b(?:sd|480p?)\b/i, 0],
];

/** 4 for 4K, 3 for Full HD, 2 for HD, 0 for SD; 1 when the name says nothing. */
export function qualityRank(name: Text): number {
  const text = String(name ?? "");
  return RANKS.find(([pattern]) => pattern.test(text))?.[1] ?? 1;
}

/** What a version is chosen by: the wanted sound ("fr", "orig" or another language) and the quality cap. */
export interface VersionPref {
  lang?: string;
  maxRank?: number;
}

export function versionLang(name: Text, category?: Text): "vo" | "vf" | "" {
  const text = both(name, category);
  if (/\b(?:vostfr|vost|stfr|stvf|vo)\b/i.test(text)) return "vo";
  if (/\b(?:vf[fqi]?|multi|truefrench|french)\b/i.test(text)) return "vf";
  return /^\s*[|[]?(?:fr\b|be[-\s|\]])/i.test(text) ? "vf" : "";
}

/** How well a version suits, higher is better. The wanted language outweighs any quality. */
export function versionScore(name: Text, category: Text, { lang = "fr", maxRank = 4 }: VersionPref): number {
  const rank = qualityRank(name);
  const quality = rank > maxRank ? maxRank * 10 - (rank - maxRank) * 4 : rank * 10;
  const wanted = lang === "orig" ? "vo" : lang === "fr" ? "vf" : "";
  const has = versionLang(name, category);
  const language = !wanted || !has ? 0 : has === wanted ? 45 : 8;
  return quality + language + (/\bmulti\b/i.test(String(name ?? "")) ? 3 : 0);
}

const QUALITIES: [RegExp, string][] = [
  [/\b(?:4k|uhd|2160p?)\b/i, "4K"],
  [/\b(?:fhd|1080p?)\b/i, "FHD"],
  [/\b(?:hd|720p?)\b/i, "HD"],
];
const EXTRAS: [RegExp, string][] = [
  [/\b(?:hdr(?:10)?|dolby\s*vision|dv|dvi)\b/i, "HDR"],
  [/\b(?:hevc|h\.?265|x265)\b/i, "HEVC"],
  [/\b(?:[57]\.1|atmos|dts|truehd)\b/i, "5.1"],
];
const SOUNDS: [RegExp, string][] = [
  [/\bmulti\b/i, "MULTI"],
  [/\b(?:vostfr|vost)\b/i, "VOST"],
];
const LANGUAGES: [RegExp, string][] = [
  [/\bmulti\b/i, "MULTI"],
  [/\b(?:vostfr|vost|stfr)\b/i, "VOSTFR"],
  [/\b(?:vf[fqi]?|truefrench|french)\b/i, "VF"],
];

const first = (table: [RegExp, string][], text: string): string[] => {
  const row = table.find(([pattern]) => pattern.test(text));
  return row ? [row[1]] : [];
};

/** Up to 3 of "4K", "FHD", "HD", "HDR", "HEVC", "5.1", "MULTI" and "VOST". */
export function qualBadges(name: Text, category?: Text): string[] {
  const text = both(name, category);
  const extras = EXTRAS.filter(([pattern]) => pattern.test(text)).map(([, badge]) => badge);
  return [...first(QUALITIES, text), ...extras, ...first(SOUNDS, text)].slice(0, 3);
}

/** "MULTI", "VOSTFR", "VF" or nothing. */
export const langBadge = (name: Text, category?: Text): string =>
  first(LANGUAGES, both(name, category))[0] ?? "";

/** The badges on the poster of a film or series: up to 2 of the picture, then the language. */
export function posterBadges(name: Text, category?: Text): string[] {
  const picture = qualBadges(name, category).filter((b) => !["MULTI", "VOST", "HEVC", "5.1"].includes(b));
  const language = langBadge(name, category);
  return language ? [...picture.slice(0, 2), language] : picture.slice(0, 2);
}

/** The marks that end a name, three at most, with a number beside them: " FHD", " [4K] HEVC", " HD 2", " 3 HD". */
const END_MARKS =
  /(?: \d{1,2})?(?:[\s|([:·-]{1,3}(?:4k|8k|[uf]?hd|sd|(?:2160|1080|720|576|480)[pi]?|hdr(?:10)?\+?|hevc|[hx]\.?26[45]|[56]0 ?fps|raw|vip|backup|multi|vostfr|vost|vf[fqi]?|vo|low|\+\d|[ᴬ-ᵂᶠⱽ⁰-⁹⁺]{2,5})[)\]|]?){1,3}(?: #?\d)?\s*$/i;

/** The last word of a name, where what is read from the right doesn't have to stay in one piece. */
const LAST_WORD = /\s[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\d'’+-]+$/u;
/** No line has room for names that are longer. */
const LONG = 32;

/**
 * A name's beginning, which may be cut, and its end: the marks that tell its versions apart, often none. The last word of
 * a long name stays with them, since it may be all that tells two channels apart: "… du Nord Est", "… du Nord Ouest".
 */
export function splitMarks(name: string): [start: string, marks: string] {
  // Longer ends would leave no room for the name.
  const from = Math.max(0, name.length - 24);
  const at = name.slice(from).search(END_MARKS);
  const marks = at < 0 || !(from + at) ? name.length : from + at;
  const near = name.length - 16;
  const last = marks > LONG ? name.slice(near, marks).search(LAST_WORD) : -1;
  const end = last < 0 ? marks : near + last;
  return [name.slice(0, end), name.slice(end)];
}

const ADULT =
  /\b(?:adult(?:es?|s)?|xxx|porno?|eroti(?:ca?|que)|sex[ey]?|playboy|hustler|brazzers|x-?rated|nsfw)\b|(?:^|[^a-z0-9])(?:18\s*\+|\+\s*18)(?![a-z0-9])/i;

/** True for a name or category of adult content. */
export const isAdultName = remember(60_000, (text) => ADULT.test(plain(text)));

export function isRadioGroup(category: Text): boolean {
  return /(?<![a-z])(?:radios?|fm)(?![a-z])/i.test(plain(String(category ?? "")));
}

const SERIES = /\/series\/|s[ée]ries?\b/i;
const FILMS = /\/movie\/|\b(?:films?|movies?|vod|cin[ée]ma)\b/i;
const FILM_FILE = /\.(?:mkv|mp4|avi|mov)(?:\?.*)?$/is;
/** A panel's address of a channel: user, password and number, where films and series have a word before them. */
const LOGIN = /^\/([^/?#]+\/[^/?#]+)\/\d+(?:\.(?:ts|m3u8))?(?:\?.*)?$/is;

/** True for an address that says by itself that it is a channel's. */
function saysLive(path: string): boolean {
  if (/\/(?:movie|series)\//i.test(path) || FILM_FILE.test(path)) return false;
  const login = LOGIN.exec(path)?.[1];
  return /\/live\//i.test(path) || (!!login && !SERIES.test(login) && !FILMS.test(login));
}

/** What a playlist entry is, by its address and category. A server's name tells nothing. */
export function typeOf(address: Text, category: Text): ItemType {
  const path = String(address ?? "").replace(/^[a-z][\w+.-]*:\/\/[^/?#]*/i, "");
  if (saysLive(path)) return "live";
  const text = both(path, category);
  if (SERIES.test(text)) return "serie";
  return FILMS.test(text) || FILM_FILE.test(path) ? "film" : "live";
}

const DECO = "▼▲▽△●○★☆◆◇♦■□►◄▶◀═━─*#=~•▀-▟⭐🌟✦-✰";
const DECORATION = new RegExp(`[${DECO}|\\ufe0f]+|-{2,}|_{3,}`, "gu");
/** Three ornaments. What follows some of them only asks for their colours. */
const ORNAMENTS = `(?:[${DECO}_-]\\ufe0f?\\s*){3}`;
const FRAMED = [new RegExp(`^\\s*${ORNAMENTS}`, "u"), new RegExp(`${ORNAMENTS}$`, "u")];

/** True for the titles that providers put between their channels: "--- SPORTS ---". */
export const isSeparatorName = (name: Text): boolean => FRAMED.every((side) => side.test(String(name ?? "")));

/** `isSeparatorName` of a live item, kept on it. */
export function isSep(item: Pick<CatalogItem, "name" | "_sp">): boolean {
  item._sp ??= isSeparatorName(item.name) ? 1 : 0;
  return item._sp === 1;
}

/** The section title in a separator line; may be empty. */
export function sepLabel(name: Text): string {
  const words = String(name ?? "")
    .replace(/[|[(┃]\s*[A-Z]{2,3}\s*[|\])┃]/g, " ")
    .replace(DECORATION, " ")
    .split(/\s+/)
    .filter(Boolean);
  const framed = words.length > 2 && words[0] === words[words.length - 1] && /^[A-Z]{2,3}$/.test(words[0]!);
  return (framed ? words.slice(1, -1) : words).join(" ");
}

const COUNTRY_ONLY = /^\s*[|[(┃]?\s*[A-Z]{2,3}\s*[|\])┃]?\s*[-:|‖»•]?$/;

/**
 * The beginning that most of the names share ("PRIME | "), to be hidden from them; empty when there is none. A
 * country code alone is no such beginning.
 */
export function commonPrefix(names: Iterable<string>): string {
  const distinct = new Set(names);
  distinct.delete("");
  const counts = new Map<string, number>();
  for (const name of distinct) {
    const sign = name.slice(0, 25).search(/[‖|:»┃•\-–—]\s/);
    if (sign < 1) continue;
    const rest = name.slice(sign + 1).trimStart();
    const prefix = name.slice(0, name.length - rest.length);
    if (rest.length < 2 || COUNTRY_ONLY.test(name.slice(0, sign + 1))) continue;
    counts.set(prefix, (counts.get(prefix) ?? 0) + 1);
  }
  let best = "";
  for (const [prefix, n] of counts) if (n > (counts.get(best) ?? 0)) best = prefix;
  const n = counts.get(best) ?? 0;
  return n >= 3 && n * 5 >= distinct.size * 3 ? best : "";
}

export const stripPrefix = (name: string, prefix: string): string =>
  prefix && name.startsWith(prefix) ? name.slice(prefix.length).trim() : name;
