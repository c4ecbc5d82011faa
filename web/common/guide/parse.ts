import { older } from "../../js/lib/decode";
import { iconUrl } from "../../js/lib/epglogos";
import { tidy } from "../../js/lib/epgtidy";
import { genreOf } from "../../js/lib/genre";
import { normName } from "../../js/lib/names";
import { DAY, HOUR, MINUTE } from "../../js/lib/units";
import {
  attribute,
  element,
  finder,
  plainText,
  rawText,
  type Span,
  type XmlElement,
} from "../../js/lib/xmlbytes";
import type { GuideParseRequest, GuideParseResult, Programme } from "../../js/types/guide";

const MIB = 1024 * 1024;
/** Of an element that grows beyond this, only the last part stays: the next one may begin there. */
const LONGEST = 8_000_000;
const REMAINDER = 1_000_000;
/** What a small packed file can grow to has no end: beyond these bytes a guide counts as cut short. */
const MOST = 4096 * MIB;
const MOST_OF_CHANNEL = 20_000;

const CHANNEL = element("channel");
const PROGRAMME = element("programme");
const NAME = element("display-name");
const TITLE = element("title");
const CATEGORY = element("category");
const DESC = element("desc");
const ICON = finder("<icon");
const RATINGS = [element("rating"), element("star-rating")];
const SRC = attribute("src");
const START = attribute("start");
const STOP = attribute("stop");
const WHOSE = attribute("channel");
const GT = 0x3e;
const ROOT = finder("<tv");
const ROOT_END = finder("</tv");

/** How many digits stand from `from` on, up to `max`. */
function digits(bytes: Uint8Array, from: number, to: number, max: number): number {
  let n = 0;
  while (n < max && from + n < to && bytes[from + n]! >= 0x30 && bytes[from + n]! <= 0x39) n++;
  return n;
}

let lastDay = 0;
let lastDate = 0;

/** Most times are of the same day as the one before. */
function midnight(date: number): number {
  if (date !== lastDate) {
    lastDay = Date.UTC(Math.floor(date / 10_000), (Math.floor(date / 100) % 100) - 1, date % 100);
    lastDate = date;
  }
  return lastDay;
}

/** A time as "20240131203000 +0100", in UTC ms; without a zone it is UTC. 0 when it is none. */
function timeIn(bytes: Uint8Array, { from, to }: Span): number {
  let at = from;
  for (let n = digits(bytes, at, to, 14); n < 14; n = digits(bytes, at, to, 14)) {
    at += n + 1;
    if (at >= to) return 0;
  }
  const two = (i: number) => bytes[at + i]! * 10 + bytes[at + i + 1]! - 528;
  const day = midnight(two(0) * 1_000_000 + two(2) * 10_000 + two(4) * 100 + two(6));
  const time = day + two(8) * HOUR + two(10) * MINUTE + two(12) * 1000;
  at += 14;
  while (at < to && bytes[at]! <= 0x20) at++;
  const sign = bytes[at] === 0x2b ? 1 : bytes[at] === 0x2d ? -1 : 0;
  // "+0100", and as others write it "+01:00".
  const minutes = bytes[at + 3] === 0x3a ? 4 : 3;
  if (!sign || digits(bytes, at + 1, to, 2) < 2 || digits(bytes, at + minutes, to, 2) < 2) return time;
  return time - sign * (two(1) * HOUR + two(minutes) * MINUTE);
}

/** Remembers what a text gave by its bytes, so that one that comes back is not decoded again. */
function recall<T>(read: (text: string) => T, textIn = rawText): (bytes: Uint8Array, span: Span) => T {
  const known = new Map<number, { raw: Uint8Array; value: T }>();
  return (bytes, span) => {
    const { from, to } = span;
    let place = 0;
    for (let i = from; i < to; i++) place = Math.imul(place ^ bytes[i]!, 0x01000193);
    const hit = known.get(place);
    if (hit?.raw.length === to - from) {
      let i = from;
      while (i < to && hit.raw[i - from] === bytes[i]) i++;
      if (i === to) return hit.value;
    }
    const value = read(textIn(bytes, span));
    if (known.size >= 50_000) known.clear();
    known.set(place, { raw: bytes.slice(from, to), value });
    return value;
  };
}

/** The address of the first icon. The signs of age and of stars are none. */
function iconIn(bytes: Uint8Array, from: number, to: number): string {
  let at = ICON(bytes, from, to);
  for (const rating of at < 0 ? [] : RATINGS)
    for (let x = rating(bytes, from, to); x && x.at < at; x = rating(bytes, x.to, to))
      if (at < x.to) at = ICON(bytes, x.to, to);
  const src = at < 0 ? null : SRC(bytes, at, to);
  return src ? iconUrl(plainText(rawText(bytes, src))) : "";
}

function description(raw: string): string {
  const text = plainText(raw).replace(/\s\s+|[^\S ]/g, " ");
  return text.length > 220 ? `${text.slice(0, 217)}…` : text;
}

interface Channel {
  id: string;
  /** Its programmes are wanted. */
  kept: boolean;
  /** Its provider keeps the past, and so does the guide. */
  archived: boolean;
  names: string[];
  list?: Programme[];
}

export interface GuideReader {
  /** The next bytes of the document, cut anywhere. */
  push(bytes: Uint8Array): void;
  /** The document has ended. It fails with the `damage` that ended it before its last tag. */
  end(damage?: unknown): GuideParseResult;
}

/**
 * Reads a guide block by block. Guides have hundreds of megabytes, most of them for channels and days that nobody
 * asked for: the channel is looked at first, then the times, and only what stays becomes text.
 */
export function guideReader(request: Omit<GuideParseRequest, "buf" | "lazy">): GuideReader {
  const { now } = request;
  const past = now - HOUR - Math.max(0, request.off);
  const want = new Set(request.want);
  const wantNames = new Set(request.wnames);
  const archives = new Set(request.ar);
  const archiveNames = new Set(request.arnames);
  const filtered = want.size > 0;

  const channels = new Map<string, Channel>();
  /** Those that the document has introduced, in its order. */
  const introduced = new Set<Channel>();
  const I: GuideParseResult["I"] = Object.create(null);
  let total = 0;
  let kept = 0;
  let skipped = 0;

  /** How texts are written that aren't UTF-8: as the first line says. */
  let old: TextDecoder | undefined;
  const textIn = (bytes: Uint8Array, span: Span) => rawText(bytes, span, old);

  function channelOf(raw: string): Channel {
    const id = plainText(raw).toLowerCase();
    let c = channels.get(id);
    if (!c) {
      c = { id, kept: !filtered || want.has(id), archived: archives.has(id), names: [] };
      channels.set(id, c);
    }
    return c;
  }
  const channelAt = recall(channelOf, textIn);
  const categoryAt = recall((raw) => {
    const text = plainText(raw);
    return { text: text.length < 40 ? text : "", genre: genreOf("", text) };
  }, textIn);

  function readChannel(bytes: Uint8Array, { at, from, to }: XmlElement): void {
    const id = /^<channel\s+id="([^"]*)"/.exec(textIn(bytes, { from: at, to: from }))?.[1];
    const c = channelOf(id ?? "");
    if (!c.id) return;
    introduced.add(c);
    for (let x = NAME(bytes, from, to); x; x = NAME(bytes, x.to, to)) {
      const name = normName(plainText(textIn(bytes, x)));
      c.names.push(name);
      c.kept ||= wantNames.has(name);
      c.archived ||= archiveNames.has(name);
    }
    const icon = iconIn(bytes, from, to);
    if (icon) I[c.id] = icon;
  }

  function readProgramme(bytes: Uint8Array, { at, from, to }: XmlElement): void {
    total++;
    const whose = WHOSE(bytes, at, from);
    const c = whose && channelAt(bytes, whose);
    if (!c?.id) return;
    if (introduced.size && !c.kept && !c.archived) {
      c.list ??= [];
      skipped++;
      return;
    }
    const start = START(bytes, at, from);
    const s = start ? timeIn(bytes, start) : 0;
    if (s <= 0 || s > now + 3 * DAY) return;
    const stop = STOP(bytes, at, from);
    const e = stop ? timeIn(bytes, stop) : 0;
    // One without an end is judged by its start; tidying closes it.
    const last = Math.max(s, e);
    if (last < past && !(c.archived && last > now - 5 * DAY)) return;

    const title = TITLE(bytes, from, to);
    const category = CATEGORY(bytes, from, to);
    const known = category && categoryAt(bytes, category);
    const p: Programme = { s, e: e > s ? e : 0, t: title ? plainText(textIn(bytes, title)) : "" };
    if (known?.genre) p.g = known.genre;
    if (s < past + 18 * HOUR) {
      const icon = iconIn(bytes, from, to);
      if (icon) p.i = icon;
      const desc = last > past && s < past + 8 * HOUR ? DESC(bytes, from, to) : null;
      const text = desc && description(textIn(bytes, desc));
      if (text) p.d = text;
      if (known?.text) p.c = known.text;
    }
    c.list ??= [];
    c.list.push(p);
    kept++;
    // In a week there are fewer slots: most of these stand in the same ones.
    if (c.list.length > MOST_OF_CHANNEL) c.list = tidy(c.list);
  }

  const work = new Uint8Array(LONGEST + 4 * MIB);
  let length = 0;
  /** How much of it was searched before, in vain. */
  let carried = 0;
  let rooted = false;

  /** Gives the place where the last of them ends. */
  function readChannels(from: number, to: number): number {
    let done = from;
    for (let x = CHANNEL(work, from, to); x; x = CHANNEL(work, done, to)) {
      readChannel(work, x);
      done = x.to;
    }
    return done;
  }

  function read(): void {
    old ??= older(rawText(work, { from: 0, to: 1 + work.subarray(0, 200).indexOf(GT) }));
    rooted ||= ROOT(work, 0, length) >= 0;
    const programmes: XmlElement[] = [];
    let done = 0;
    for (let x = PROGRAMME(work, 0, length); x; x = PROGRAMME(work, done, length)) {
      readChannels(done, x.at);
      programmes.push(x);
      done = x.to;
    }
    done = readChannels(done, length);
    // The channels come first: their names tell which programmes are wanted.
    for (const x of programmes) readProgramme(work, x);
    if (length - done > LONGEST) done = length - REMAINDER;
    work.copyWithin(0, done, length);
    carried = length -= done;
  }

  return {
    push(bytes) {
      for (let at = 0; at < bytes.length; ) {
        const piece = bytes.subarray(at, at + work.length - length);
        work.set(piece, length);
        length += piece.length;
        at += piece.length;
        // Unpacked guides come in small pieces.
        if (length - carried >= MIB) read();
      }
    },
    end(damage) {
      read();
      const whole = ROOT_END(work, 0, length) >= 0;
      if (damage && !whole) throw damage;
      const E: GuideParseResult["E"] = Object.create(null);
      const N: GuideParseResult["N"] = Object.create(null);
      for (const c of channels.values()) if (c.list) E[c.id] = tidy(c.list);
      for (const c of introduced) for (const n of c.names) if (n && c.list) N[n] ??= c.id;
      const cut = rooted && !whole;
      return { E, N, I, total, kept, skipped, ...(cut && { cut }) };
    },
  };
}

/** The document's bytes in blocks, unpacked when they are gzip. */
export async function* chunks(doc: ArrayBuffer | Blob): AsyncGenerator<Uint8Array, void, void> {
  const size = doc instanceof Blob ? doc.size : doc.byteLength;
  const piece = async (from: number, to: number) =>
    doc instanceof Blob
      ? new Uint8Array(await doc.slice(from, to).arrayBuffer())
      : new Uint8Array(doc, from, Math.min(to, size) - from);

  const [a, b] = size > 1 ? await piece(0, 2) : [];
  if (a !== 0x1f || b !== 0x8b || typeof DecompressionStream === "undefined") {
    for (let at = 0; at < size; at += 4 * MIB) yield piece(at, at + 4 * MIB);
    return;
  }
  let at = 0;
  // Small pieces: each is unpacked at once, and may grow a thousandfold. The last are smaller still: bytes behind the
  // document's end fail, and take along what else their piece held.
  const packed = new ReadableStream<Uint8Array<ArrayBuffer>>({
    async pull(stream) {
      if (at >= size) return stream.close();
      stream.enqueue(await piece(at, (at += size - at > 262_144 ? 65_536 : 1024)));
    },
  });
  const reader = packed.pipeThrough(new DecompressionStream("gzip")).getReader();
  const next = () =>
    reader.read().catch(() => {
      throw new Error("fichier compressé abîmé");
    });
  for (let x = await next(); !x.done; x = await next()) yield x.value;
}

/** Reads a whole guide. It fails when a packed guide is damaged, but not by what some servers put behind its end. */
export async function parseGuide(request: GuideParseRequest, most = MOST): Promise<GuideParseResult> {
  const reader = guideReader(request);
  let size = 0;
  try {
    for await (const bytes of chunks(request.buf)) {
      reader.push(bytes);
      if ((size += bytes.length) > most) break;
    }
  } catch (e) {
    return reader.end(e);
  }
  return reader.end();
}
