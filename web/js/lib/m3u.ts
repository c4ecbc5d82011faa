import type { CatalogItem, ItemType } from "../types/catalog";
import { type CatchupAttrs, cuInfo } from "./catchup";
import { wholeMarks } from "./deleted";
import { ownLogo } from "./epglogos";
import { mix } from "./hash";
import { UNSORTED } from "./itemrules";
import { idOf, partTwins } from "./m3u/ids";
import { typeOf } from "./names";
import { portableKey } from "./synckeys";
import { cutName, LONGEST } from "./told";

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

/** Where a part of a text begins and ends without its blanks: `trim` costs more than the rest of an entry's name. */
function first(text: string, at: number, to: number): number {
  let i = at;
  while (i < to && isBlank(text.charCodeAt(i))) i++;
  return i;
}
function end(text: string, at: number, to: number): number {
  let i = to;
  while (i > at && isBlank(text.charCodeAt(i - 1))) i--;
  return i;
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
  /** The characters of its name: comparing two texts takes twice as long. */
  readonly chars: Uint16Array;
  readonly types: Map<number, ItemType>;
}

/** A playlist being read. The functions below share it: closures made for each playlist would start slowly. */
interface Reading {
  readonly text: string;
  /** What ends its lines. */
  readonly eol: string;
  readonly equals: Mark;
  readonly commas: Mark;
  readonly bars: Mark;
  readonly shelves: Map<string, Shelf>;
  /** The shelf of the last entry: most entries follow others of their category. */
  shelf: Shelf;
  /** The category of an "#EXTGRP:" line, for the next entry. */
  category: string;
  /** Whether the last entry names its category itself. */
  titled: boolean;
  /** Catch-up as the header line offers it for all channels, and as the last line read does. */
  header: CatchupAttrs | null;
  cu: CatchupAttrs | null;
  /** Where the name of the last entry stands. */
  nameAt: number;
  nameTo: number;
  /** Where the last entry's description ends, when a value in it goes on over several lines; else 0. */
  broken: number;
  /** The entries, with their codes, and how many there are. Both have room for all: growing would cost a tenth more. */
  readonly list: CatalogItem[];
  readonly codes: number[];
  count: number;
}

const NAMELESS = "Sans nom";

export { UNSORTED };

function shelfOf(r: Reading, group: string): Shelf {
  let shelf = r.shelves.get(group);
  if (!shelf) {
    const chars = Uint16Array.from({ length: group.length }, (_, i) => group.charCodeAt(i));
    shelf = { group, chars, types: new Map() };
    r.shelves.set(group, shelf);
  }
  return shelf;
}

/** The shelf whose name stands in the text. */
function shelfAt(r: Reading, at: number, to: number): Shelf {
  const { text } = r;
  const { chars } = r.shelf;
  let i = to - at === chars.length ? 0 : -1;
  while (i >= 0 && i < chars.length) i = text.charCodeAt(at + i) === chars[i] ? i + 1 : -1;
  return i < 0 ? shelfOf(r, text.slice(at, to)) : r.shelf;
}

/**
 * Where the line ends on which a value closes that began on an earlier one, which ends at `to`. 0 when its end is
 * missing: then the next quote is another entry's.
 */
function lineOfEnd({ text, eol }: Reading, to: number, close: number): number {
  const next = text.indexOf(`${eol}#`, to);
  if (close < 0 || (next >= 0 && next < close)) return 0;
  const line = text.indexOf(eol, close);
  return line < 0 ? text.length : line;
}

/** An entry as its line describes it. Its address comes on another one. */
function readEntry(r: Reading, at: number, to: number): CatalogItem {
  const { text } = r;
  r.broken = 0;
  let nameAt = 0;
  let nameTo = 0;
  let groupAt = 0;
  let groupTo = 0;
  let logo = "";
  let tvg = "";
  let num = 0;
  let cu: CatchupAttrs | null = null;
  let from = at;
  for (let eq = next(text, r.equals, from); eq < to; eq = next(text, r.equals, from)) {
    from = eq + 1;
    if (text.charCodeAt(from) !== QUOTE || !inKey(text.charCodeAt(eq - 1))) continue;
    const value = from + 1;
    const close = text.indexOf('"', value);
    if (close < 0 || close >= to) {
      const line = lineOfEnd(r, to, close);
      if (!line) break;
      r.broken = line;
      to = end(text, close, line);
    }
    from = close + 1;
    const key = keyBefore(text, eq);
    if (!key) continue;
    if (key === "tvg-name") {
      nameAt = value;
      nameTo = close;
    } else if (key === "group-title") {
      groupAt = value;
      groupTo = close;
    } else {
      const given = text.slice(value, close);
      if (key === "tvg-logo") logo = ownLogo(given);
      else if (key === "tvg-id") tvg = given;
      else if (key === "tvg-chno") num = Number.parseInt(given, 10) || 0;
      else (cu ??= {})[key] = given;
    }
  }
  let comma = text.charCodeAt(from) === COMMA ? from : -1;
  for (let c = next(text, r.commas, from + 1); c < to; c = next(text, r.commas, c + 1)) comma = c;
  if (comma < 0) comma = at + text.slice(at, to).lastIndexOf(",");
  const shown = comma > at ? first(text, comma + 1, to) : to;
  if (shown < to) {
    nameAt = shown;
    nameTo = end(text, shown, to);
  }
  r.nameAt = nameAt;
  r.nameTo = nameTo;
  r.cu = cu;
  r.titled = groupTo > groupAt;
  r.shelf = r.titled ? shelfAt(r, groupAt, groupTo) : shelfOf(r, r.category || UNSORTED);
  const name = text.slice(nameAt, nameTo) || NAMELESS;
  const { group } = r.shelf;
  return { id: "", type: "live", name, logo, group, tvg, num, url: "", seq: 0 };
}

/** Headers that some lists write behind an address, for the players that send them: "|User-Agent=VLC". */
const HEADERS = /\|[\w-]+=.*$/;

/** Addresses that are those of films and episodes, whatever their lists say of them. */
const VOD = /\/(?:movie|series)\/|\.(?:mkv|mp4|avi|mov)(?:\?|$)/i;

/**
 * Cuts from an entry what nobody can use. Its id is made of the whole, and so is what devices remember of it, here and
 * in the user's account.
 */
function shorten(item: CatalogItem, url: string): void {
  const bare = (name: string) => cutName(name.replace(/\s*[\r\n]\s*/g, " "));
  item._was = [item.group, UNSORTED].flatMap((group) => wholeMarks(item, group));
  item.name = bare(item.name);
  item.group = bare(item.group);
  item._k = portableKey(item);
  item.url = url;
}

/** Completes the entry read last, whose address has come. */
function add(r: Reading, item: CatalogItem, at: number, to: number): void {
  const { text, shelf, nameAt, nameTo, cu, header } = r;
  let file = to;
  while (file > at && text.charCodeAt(file - 1) !== SLASH) file--;
  let ending = file;
  while (ending < to && isDigit(text.charCodeAt(ending))) ending++;
  const folder = mix(text, undefined, at, file);
  const address = mix(text, folder, file, to);
  const whole = text.slice(at, to);
  const url = next(text, r.bars, at) < to ? whole.replace(HEADERS, "") : whole;
  // Addresses that differ by their last number alone are of one type: any number counts as "0".
  const alike = ending > file ? mix(text, mix("0", folder), ending, to) : address;
  let type = shelf.types.get(alike);
  if (!type) {
    type = typeOf(url, shelf.group);
    shelf.types.set(alike, type);
  }
  const start = mix("|", address);
  const code = nameTo > nameAt ? mix(text, start, nameAt, nameTo) : mix(NAMELESS, start);
  item.id = idOf(code);
  item.type = type;
  item.url = whole;
  r.codes[r.count] = code;
  r.list[r.count] = item;
  item.seq = ++r.count;
  if (url !== whole || r.broken || item.name.length > LONGEST || item.group.length > LONGEST)
    shorten(item, url);
  const offer = (cu || header) && cuInfo(cu ?? {}, header ?? {});
  if (!offer) return;
  // Whatever its category: films have no past. Other devices know it by the key that it had as one.
  if (type !== "live" && cu && cuInfo(cu, {}) && !VOD.test(url)) {
    item._k ??= portableKey(item);
    item.type = "live";
  }
  item.cu = offer;
  item.arch = 1;
  item.ad = offer.days;
}

/** How often a text has another in it. */
function occurrences(text: string, part: string): number {
  let n = 0;
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + 1)) n++;
  return n;
}

/** The entries of a playlist, in its order. Nothing in a text makes it fail: what it can't read is left out. */
export function parseM3U(text: string): CatalogItem[] {
  const eol = text.includes("\n") ? "\n" : "\r";
  const room = Math.min(occurrences(text, `${eol}#`) + 1, 1 << 22);
  const r: Reading = {
    text,
    eol,
    equals: { sign: "=", at: -1 },
    commas: { sign: ",", at: -1 },
    bars: { sign: "|", at: -1 },
    shelves: new Map(),
    shelf: { group: "", chars: new Uint16Array(), types: new Map() },
    category: "",
    titled: false,
    header: null,
    cu: null,
    nameAt: 0,
    nameTo: 0,
    broken: 0,
    list: new Array<CatalogItem>(room),
    codes: new Array<number>(room),
    count: 0,
  };
  let entry: CatalogItem | null = null;
  for (let line = 0; line < text.length; ) {
    let to = text.indexOf(eol, line);
    if (to < 0) to = text.length;
    const at = first(text, line, to);
    line = to + 1;
    if (at === to) continue;
    to = end(text, at, to);
    if (text.charCodeAt(at) === HASH) {
      if (text.startsWith("#EXTINF", at)) {
        entry = readEntry(r, at, to);
        if (r.broken) line = r.broken + 1;
      } else if (text.startsWith("#EXTGRP:", at)) {
        r.category = text.slice(first(text, at + 8, to), to);
        // Mostly it stands between the entry and its address, by which its type is told too.
        if (entry && !r.titled && r.category) {
          r.shelf = shelfOf(r, r.category);
          entry.group = r.category;
        }
      } else if (text.startsWith("#EXTM3U", at)) {
        // What is known of an entry that still waits for its address stays.
        const header = { ...r };
        readEntry(header, at, to);
        if (header.cu) r.header = { ...r.header, ...header.cu };
      }
    } else if (entry) {
      add(r, entry, at, to);
      entry = null;
      r.category = "";
    }
  }
  r.list.length = r.codes.length = r.count;
  partTwins(r.list, r.codes);
  return r.list;
}
