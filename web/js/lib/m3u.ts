import type { CatalogItem, ItemType } from "../types/catalog";
import { type CatchupAttrs, cuInfo } from "./catchup";
import { ownLogo } from "./epglogos";
import { mix } from "./hash";
import { idOf, partTwins } from "./m3u/ids";
import { typeOf } from "./names";

/** True when a text says in its first lines that it is a playlist. */
export const isPlaylist = (text: string): boolean => /#EXTM3U|#EXTINF/i.test(text.slice(0, 4000));

/** How the packets of MPEG-TS and the frames of MP3 and AAC begin, one character a byte. */
const MEDIA = /^(?:G.{187}G|ID3|\xff[\xe0-\xff])/s;
/** What only the playlist of one stream holds, and what leads to such playlists. */
const SEGMENTS = /^#EXT-X-TARGETDURATION/m;
const VARIANTS = /^#EXT-X-STREAM-INF/m;

/** What the first bytes of an answer are when they are those of no list: a channel's stream, or any page. */
export function notList(head: Uint8Array): "channel" | "page" | undefined {
  const text = new TextDecoder().decode(head);
  if (SEGMENTS.test(text) || (VARIANTS.test(text) && !text.includes("#EXTINF"))) return "channel";
  if (isPlaylist(text)) return undefined;
  return MEDIA.test(new TextDecoder("latin1").decode(head.subarray(0, 200))) ? "channel" : "page";
}

/*
 * People bring 370,000 entries in one text of 80 MB. So the parser works with places in that text, looks for single
 * characters, cuts out only what it keeps, and guesses once what many entries share.
 */

type Key = "tvg-name" | "tvg-logo" | "tvg-id" | "tvg-chno" | "group-title" | keyof CatchupAttrs;

const KEYS: Key[] = [
  "tvg-name",
  "tvg-logo",
  "tvg-id",
  "tvg-chno",
  "group-title",
  "catchup",
  "catchup-type",
  "catchup-source",
  "catchup-days",
  "tvg-rec",
  "timeshift",
];

/** The attributes that mean something, by the code of their last letter. */
const BY_END = KEYS.reduce<Key[][]>((ends, key) => {
  (ends[key.charCodeAt(key.length - 1)] ??= []).push(key);
  return ends;
}, []);

const QUOTE = 34;
const HASH = 35;
const COMMA = 44;
const SLASH = 47;

const isDigit = (c: number): boolean => c >= 48 && c <= 57;
/** What attribute names are made of: letters, digits, "_" and "-". */
const inKey = (c: number): boolean =>
  (c >= 97 && c <= 122) || (c >= 65 && c <= 90) || isDigit(c) || c === 45 || c === 95;
const isBlank = (c: number): boolean =>
  c === 32 || (c >= 9 && c <= 13) || (c > 127 && /\s/.test(String.fromCharCode(c)));

/** The attribute whose name ends at `end`, in any case. */
function keyBefore(text: string, end: number): Key | undefined {
  const keys = BY_END[text.charCodeAt(end - 1) | 32];
  if (!keys) return;
  for (let i = 0; i < keys.length; i++) {
    const key = keys[i]!;
    const start = end - key.length;
    if ((text.charCodeAt(start) | 32) !== key.charCodeAt(0) || inKey(text.charCodeAt(start - 1))) continue;
    if (text.startsWith(key, start) || text.slice(start, end).toLowerCase() === key) return key;
  }
}

/** `slice` and `trim` in one: `trim` costs more than the rest of an entry's name. */
function cut(text: string, from: number, to: number): string {
  let at = from;
  let end = to;
  while (at < end && isBlank(text.charCodeAt(at))) at++;
  while (at < end && isBlank(text.charCodeAt(end - 1))) end--;
  return text.slice(at, end);
}

/** A character looked for in a text that is read forwards. */
interface Mark {
  readonly sign: string;
  at: number;
}

/** The next place of the mark. A far one is remembered, so that no stretch is searched twice. */
function next(text: string, mark: Mark, from: number): number {
  // The bits of -1 make a place behind any text.
  if (mark.at < from) mark.at = text.indexOf(mark.sign, from) & 0x3fffffff;
  return mark.at;
}

/** A category, with the types of its entries by what their addresses have in common. */
interface Shelf {
  readonly group: string;
  readonly types: Map<number, ItemType>;
}

interface Entry {
  name: string;
  logo: string;
  shelf: Shelf;
  tvg: string;
  num: number;
  cu: CatchupAttrs | null;
}

/** A playlist being read. The functions below share it: closures made for each playlist would start slowly. */
interface Reading {
  readonly text: string;
  readonly equals: Mark;
  readonly commas: Mark;
  readonly shelves: Map<string, Shelf>;
  /** The shelf of the entry before: most entries follow others of their category. */
  shelf: Shelf;
  /** The category of an "#EXTGRP:" line, for the next entry. */
  category: string;
  /** Catch-up as the header line offers it for all channels. */
  header: CatchupAttrs | null;
  readonly list: CatalogItem[];
  readonly codes: number[];
}

function shelfOf(r: Reading, group: string): Shelf {
  if (group === r.shelf.group) return r.shelf;
  let shelf = r.shelves.get(group);
  if (!shelf) {
    shelf = { group, types: new Map() };
    r.shelves.set(group, shelf);
  }
  r.shelf = shelf;
  return shelf;
}

function readEntry(r: Reading, at: number, to: number): Entry {
  const { text } = r;
  let name = "";
  let logo = "";
  let group = "";
  let tvg = "";
  let num = 0;
  let cu: CatchupAttrs | null = null;
  let from = at;
  for (let eq = next(text, r.equals, from); eq < to; eq = next(text, r.equals, from)) {
    from = eq + 1;
    if (text.charCodeAt(from) !== QUOTE || !inKey(text.charCodeAt(eq - 1))) continue;
    const value = from + 1;
    const end = text.indexOf('"', value);
    if (end < 0 || end >= to) break;
    from = end + 1;
    const key = keyBefore(text, eq);
    if (!key) continue;
    const given = text.slice(value, end);
    if (key === "tvg-name") name = given;
    else if (key === "tvg-logo") logo = ownLogo(given);
    else if (key === "group-title") group = given;
    else if (key === "tvg-id") tvg = given;
    else if (key === "tvg-chno") num = Number.parseInt(given, 10) || 0;
    else (cu ??= {})[key] = given;
  }
  let comma = text.charCodeAt(from) === COMMA ? from : -1;
  for (let c = next(text, r.commas, from + 1); c < to; c = next(text, r.commas, c + 1)) comma = c;
  if (comma < 0) comma = at + text.slice(at, to).lastIndexOf(",");
  return {
    name: (comma > at && cut(text, comma + 1, to)) || name || "Sans nom",
    logo,
    shelf: shelfOf(r, group || r.category || "Sans catégorie"),
    tvg,
    num,
    cu,
  };
}

function add(r: Reading, { name, logo, shelf, tvg, num, cu }: Entry, at: number, to: number): void {
  const { text, codes } = r;
  let file = to;
  while (file > at && text.charCodeAt(file - 1) !== SLASH) file--;
  let ending = file;
  while (ending < to && isDigit(text.charCodeAt(ending))) ending++;
  const folder = mix(text, undefined, at, file);
  const address = mix(text, folder, file, to);
  const url = text.slice(at, to);
  // Addresses that differ by their last number alone are of one type: any number counts as "0".
  const alike = ending > file ? mix(text, mix("0", folder), ending, to) : address;
  let type = shelf.types.get(alike);
  if (!type) {
    type = typeOf(url, shelf.group);
    shelf.types.set(alike, type);
  }
  const code = mix(name, mix("|", address));
  codes.push(code);
  const item: CatalogItem = {
    id: idOf(code),
    type,
    name,
    logo,
    group: shelf.group,
    tvg,
    num,
    url,
    seq: codes.length,
  };
  r.list.push(item);
  const offer = (cu || r.header) && cuInfo(cu ?? {}, r.header ?? {});
  if (!offer) return;
  item.cu = offer;
  item.arch = 1;
  item.ad = offer.days;
}

/** The entries of a playlist, in its order. Nothing in a text makes it fail: what it can't read is left out. */
export function parseM3U(text: string): CatalogItem[] {
  const r: Reading = {
    text,
    equals: { sign: "=", at: -1 },
    commas: { sign: ",", at: -1 },
    shelves: new Map(),
    shelf: { group: "", types: new Map() },
    category: "",
    header: null,
    list: [],
    codes: [],
  };
  const eol = text.includes("\n") ? "\n" : "\r";
  let entry: Entry | null = null;
  for (let line = 0; line < text.length; ) {
    let at = line;
    let to = text.indexOf(eol, at);
    if (to < 0) to = text.length;
    line = to + 1;
    while (at < to && isBlank(text.charCodeAt(at))) at++;
    while (at < to && isBlank(text.charCodeAt(to - 1))) to--;
    if (at === to) continue;
    if (text.charCodeAt(at) === HASH) {
      if (text.startsWith("#EXTINF", at)) entry = readEntry(r, at, to);
      else if (text.startsWith("#EXTGRP:", at)) r.category = cut(text, at + 8, to);
      else if (text.startsWith("#EXTM3U", at)) {
        const { cu } = readEntry(r, at, to);
        if (cu) r.header = { ...r.header, ...cu };
      }
    } else if (entry) {
      add(r, entry, at, to);
      entry = null;
      r.category = "";
    }
  }
  partTwins(r.list, r.codes);
  return r.list;
}
