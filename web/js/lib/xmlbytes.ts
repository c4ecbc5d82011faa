/*
 * Reads XML that is too big to become text: the bytes are searched as they are, and only what is wanted is decoded.
 * It knows as much XML as machines write: double quotes, and no comments around elements.
 */

import { older } from "./decode";

const QUOTE = 0x22;
const SLASH = 0x2f;
const GT = 0x3e;

/** Searches between two places and gives the first place found, or -1. */
export type Find = (bytes: Uint8Array, from: number, to: number) => number;

/** Searches a text. Most bytes are jumped over: the longer the text, the faster. */
export function finder(text: string): Find {
  const word = new TextEncoder().encode(text);
  const end = word.length - 1;
  // How far the text's end may move on from a byte that stands there; 0 when it may be the end itself.
  const jump = new Uint8Array(256).fill(word.length);
  for (let i = 0; i < end; i++) jump[word[i]!] = end - i;
  const again = jump[word[end]!]!;
  jump[word[end]!] = 0;
  return (bytes, from, to) => {
    for (let i = from + end; i < to; ) {
      const far = jump[bytes[i]!]!;
      if (far) {
        i += far;
        continue;
      }
      let n = 1;
      while (n <= end && bytes[i - n] === word[end - n]) n++;
      if (n > end) return i - end;
      i += again;
    }
    return -1;
  };
}

function next(bytes: Uint8Array, byte: number, from: number, to: number): number {
  for (let i = from; i < to; i++) if (bytes[i] === byte) return i;
  return -1;
}

export interface Span {
  from: number;
  to: number;
}

/** An element: its opening tag from `at` to `from`, what it holds from `from` to `to`. */
export interface XmlElement extends Span {
  at: number;
}

/** Searches an element that has a closing tag. */
export function element(name: string): (bytes: Uint8Array, from: number, to: number) => XmlElement | null {
  const open = finder(`<${name}`);
  const close = finder(`</${name}>`);
  return (bytes, from, to) => {
    let at = open(bytes, from, to);
    while (at >= 0) {
      const end = next(bytes, GT, at, to);
      if (end < 0) return null;
      if (bytes[end - 1] !== SLASH) {
        const last = close(bytes, end, to);
        return last < 0 ? null : { at, from: end + 1, to: last };
      }
      at = open(bytes, end, to);
    }
    return null;
  };
}

/** Searches an attribute and gives its value's place. */
export function attribute(name: string): (bytes: Uint8Array, from: number, to: number) => Span | null {
  const open = finder(`${name}="`);
  const length = name.length + 2;
  return (bytes, from, to) => {
    let at = open(bytes, from, to);
    // "start" is also the end of "pdc-start".
    while (at > 0 && bytes[at - 1]! > 0x20) at = open(bytes, at + length, to);
    if (at < 0) return null;
    const end = next(bytes, QUOTE, at + length, to);
    return end < 0 ? null : { from: at + length, to: end };
  };
}

const lenient = new TextDecoder("utf-8", { ignoreBOM: true });
const western = older("");
/** What stands for bytes that can't be read. Some guides hold it as such. */
const UNREAD = "\ufffd";
const cameAs = finder(UNREAD);

/**
 * The bytes as they stand, as text. What isn't UTF-8 is read as `old` says; but where that has signs of its own beside a
 * broken one, the text was only cut.
 */
export function rawText(bytes: Uint8Array, { from, to }: Span, old = western): string {
  const piece = bytes.subarray(from, to);
  const text = lenient.decode(piece);
  if (!text.includes(UNREAD) || /[^\p{ASCII}\ufffd]/u.test(text)) return text;
  return cameAs(bytes, from, to) < 0 ? old.decode(piece) : text;
}

/** Takes the marks off CDATA sections. One that never closes stays. */
function dropCdata(text: string): string {
  let out = "";
  let done = 0;
  for (;;) {
    const open = text.indexOf("<![CDATA[", done);
    const close = open < 0 ? -1 : text.indexOf("]]>", open);
    if (close < 0) return out + text.slice(done);
    out += text.slice(done, open) + text.slice(open + 9, close);
    done = close + 3;
  }
}

const NAMED: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

function character(whole: string, decimal?: string, hex?: string, name?: string): string {
  if (name) return NAMED[name.toLowerCase()]!;
  const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16);
  // Half of a surrogate pair is no character, and later steps throw on it.
  return code > 0x10ffff || (code >= 0xd800 && code < 0xe000) ? whole : String.fromCodePoint(code);
}

/** Text as a reader sees it: without CDATA marks, references resolved, trimmed. Unknown references stay. */
export function plainText(text: string): string {
  const bare = text.includes("<![CDATA[") ? dropCdata(text) : text;
  return (
    bare.includes("&") ? bare.replace(/&(?:#(\d+)|#x([\da-f]+)|(amp|lt|gt|quot|apos));/gi, character) : bare
  ).trim();
}
