/*
 * Compares the project's guide reader with one built on saxes, over the same generated XMLTV
 * blocks, in time and in programmes kept. The blocks are made in advance and held in memory for
 * both. Our reader runs first, with its memory sampled on the way, and its result then feeds the
 * timing of the recording rules.
 */
import { SaxesParser } from "saxes";
import { xmltv } from "../test/provider";
import { guideReader } from "../web/common/guide/parse";
import { airings } from "../web/js/lib/recrules";
import { titleKey } from "../web/js/lib/title";
import type { GuideParseResult, Programme } from "../web/js/types/guide";
import { type Bench, time } from "./table";

const CHANNELS = 3000;
const PROGRAMMES = 750_000;
const DAYS = 3 * 86_400_000;

/** Blocks as the network gives them, made beforehand so that only the readers are timed. */
function blocks(now: number): Uint8Array[] {
  const bytes = new TextEncoder();
  const out: Uint8Array[] = [];
  let text = "";
  for (const piece of xmltv(CHANNELS, PROGRAMMES, { now })) {
    text += piece;
    // Pieces are gathered up to a million characters. A block can have more bytes than that, as
    // accented letters take several in UTF-8.
    if (text.length < 1_000_000) continue;
    out.push(bytes.encode(text));
    text = "";
  }
  // The rest, shorter than a full block, which also holds the end of the document.
  out.push(bytes.encode(text));
  return out;
}

/**
 * Reads the digits by position: "202403051830" becomes 5 March 2024, 18:30 UTC. Months count from
 * 0 in `Date.UTC`, hence the minus one. Seconds and a zone offset after them are ignored.
 */
const stamp = (s: string): number =>
  Date.UTC(+s.slice(0, 4), +s.slice(4, 6) - 1, +s.slice(6, 8), +s.slice(8, 10), +s.slice(10, 12));

/** What a page would write with a general XML reader: the same titles and times, of the same days. */
function withSaxes(file: Uint8Array[], now: number): number {
  const guide = new Map<string, { s: number; e: number; t: string }[]>();
  const parser = new SaxesParser();
  let cur: { id: string; s: number; e: number; t: string } | undefined;
  let inTitle = false;
  parser.on("opentag", ({ name, attributes: a }) => {
    if (name === "programme") {
      cur = {
        id: String(a.channel).toLowerCase(),
        s: stamp(String(a.start)),
        e: stamp(String(a.stop)),
        t: "",
      };
    } else inTitle = name === "title";
  });
  parser.on("text", (t) => {
    // Text is appended, since a parser fed in blocks may hand over one title in several pieces.
    if (inTitle && cur) cur.t += t;
  });
  parser.on("closetag", ({ name }) => {
    if (name === "title") inTitle = false;
    if (name !== "programme" || !cur) return;
    const { id, ...p } = cur;
    // Keeps what is still running or begins within three days. A programme that ends exactly at
    // `now` is dropped.
    if (p.e > now && p.s < now + DAYS) {
      const list = guide.get(id);
      if (list) list.push(p);
      else guide.set(id, [p]);
    }
    cur = undefined;
  });
  const text = new TextDecoder();
  // In stream mode the decoder holds back the bytes of a character cut by the end of a block and
  // completes it with the next one.
  for (const block of file) parser.write(text.decode(block, { stream: true }));
  parser.close();
  let n = 0;
  for (const list of guide.values()) n += list.length;
  return n;
}

const bench: Bench = async (add) => {
  const now = Date.now();
  const file = blocks(now);
  const mb = file.reduce((n, b) => n + b.length, 0) / 1e6;
  let guide!: GuideParseResult;
  // Taken once the blocks exist, so that the file itself does not count as memory of the reader.
  const before = process.memoryUsage().rss;
  let peak = 0;
  const ours = await time(() => {
    const reader = guideReader({ now, off: 0, ar: [] });
    for (const block of file) {
      reader.push(block);
      // Sampled after each block, because the peak may be gone by the end.
      peak = Math.max(peak, process.memoryUsage().rss);
    }
    guide = reader.end();
  });
  // Worked out before saxes runs, so its memory has no part in the figure.
  const memory = (peak - before) / 1e6;
  let n = 0;
  const theirs = await time(() => (n = withSaxes(file, now)));
  add({
    what: `Lire un guide de ${mb.toFixed(0)} Mo, ${PROGRAMMES} programmes`,
    value: ours / 1000,
    unit: "s",
    note: `${guide.kept} gardés`,
  });
  add({ what: "… saxes, mêmes titres et heures", value: theirs / 1000, unit: "s", note: `${n} gardés` });
  add({ what: "… fois plus vite", value: theirs / ours, unit: "×", limit: 3 });
  add({ what: "… mémoire prise pendant la lecture", value: memory, unit: "MB", limit: 400 });

  const lists = Object.values(guide.E).slice(0, 50);
  const planned = await time(() => {
    for (const list of lists) {
      // The rule takes the title of the list's own first programme, so there is an airing to
      // compare with and the search does not run on a foreign title.
      const [{ t }] = list as [Programme];
      const rule = { id: "", cid: "", key: titleKey(t), title: t, name: "" };
      airings(rule, list.slice(0, 80), titleKey, now);
    }
  });
  add({ what: "50 règles d'enregistrement, 80 programmes chacune", value: planned, unit: "ms", limit: 50 });
};

export default bench;
