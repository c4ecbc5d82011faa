import { type FileHandle, open, stat } from "node:fs/promises";
import { basename } from "node:path";
import { hold } from "../../../web/js/lib/objects";
import { firstPacket, PACKET } from "./splicer";

/*
 * A recording as a playlist of its own parts. MPEG-TS says neither how long it is nor where a moment stands in it: its
 * pictures tell their time, so some of them are looked at. Reading all of it would take minutes.
 */

/** Where a picture begins that needs no earlier one, and its time, in ticks. */
interface Start {
  at: number;
  time: number;
}

const TICKS = 90_000;
/** Times begin again after this many ticks. */
const ROUND = 2 ** 33;
const BLOCK = 512 << 10;
/** Pictures that can stand alone are closer than this, or the next one will do. */
const FAR = 12 << 20;
/** Length of a part, seconds, and how many there are at most. */
const LONG = 8;
const MANY = 600;
/** Two parts aren't so far apart, in ticks: there the recorder lost the channel, and another clock began. */
const JUMP = 300 * TICKS;

/** What a picture begins with that stands alone: the settings of H.264, HEVC or MPEG-2. */
const hasSettings = (b: Buffer): boolean => {
  for (let at = b.indexOf("\0\0\x01", 0, "latin1"); at >= 0; at = b.indexOf("\0\0\x01", at + 3, "latin1")) {
    const [kind = 0, next] = b.subarray(at + 3);
    if ((kind & 0x9f) === 7 || kind === 0xb3 || ((kind === 0x40 || kind === 0x42) && next === 1)) return true;
  }
  return false;
};

/** The time of what begins in the packet at `at`: a picture, or any sound when `sound`. `alone`: only one that needs no other. */
function timeAt(b: Buffer, at: number, sound: boolean, alone: boolean): number | undefined {
  const flags = b[at + 3]!;
  if (!(b[at + 1]! & 0x40) || !(flags & 0x10)) return;
  const extra = flags & 0x20 ? 1 + b[at + 4]! : 0;
  const body = at + 4 + extra;
  if (body + 14 > at + PACKET || b[body] || b[body + 1] || b[body + 2] !== 1 || !(b[body + 7]! & 0x80))
    return;
  const isPicture = (b[body + 3]! & 0xf0) === 0xe0;
  if (isPicture === sound) return;
  const stands = sound || (extra > 1 && b[at + 5]! & 0x40) || hasSettings(b.subarray(body + 14, at + PACKET));
  if (alone && !stands) return;
  const [a, c, d, e, f] = b.subarray(body + 9, body + 14) as unknown as [
    number,
    number,
    number,
    number,
    number,
  ];
  return (a & 0x0e) * 2 ** 29 + c * 2 ** 22 + (d & 0xfe) * 2 ** 14 + e * 2 ** 7 + (f >> 1);
}

async function block(file: FileHandle, at: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(BLOCK), 0, BLOCK, at);
  return buffer.subarray(0, bytesRead);
}

/** All that begin in a block which starts anywhere in the file. */
function* starts(b: Buffer, from: number, sound: boolean, alone: boolean): Generator<Start> {
  const first = firstPacket(b) ?? -1;
  if (first < 0) return;
  for (let at = first; at + PACKET <= b.length; at += PACKET) {
    const time = b[at] === 0x47 ? timeAt(b, at, sound, alone) : undefined;
    if (time !== undefined) yield { at: from + at, time };
  }
}

/** The first one from `from` on. */
async function find(file: FileHandle, from: number, sound: boolean): Promise<Start | undefined> {
  // Blocks overlap, so that no packet is missed between two of them.
  for (let at = from; at < from + FAR; at += BLOCK - PACKET) {
    const b = await block(file, at);
    for (const start of starts(b, at, sound, true)) return start;
    if (b.length < BLOCK) return;
  }
}

const ticks = (a: Start, b: Start): number => (b.time - a.time + ROUND) % ROUND;

interface Part {
  from: number;
  seconds: number;
  /** Another clock counts from here on. */
  anew: boolean;
}

async function partsOf(file: FileHandle, size: number): Promise<Part[]> {
  let sound = false;
  let first = await find(file, 0, sound);
  if (!first) first = await find(file, 0, (sound = true));
  if (!first) return [];
  const near = await find(file, first.at + Math.min(size / 2, 4 << 20), sound);
  const rate =
    near && ticks(first, near) < JUMP ? ((near.at - first.at) * TICKS) / (ticks(first, near) || 1) : 0;
  const step = Math.max(size / MANY, LONG * rate, BLOCK);

  const found = [first];
  for (let at = first.at + step; at < size; at += 8 * step) {
    const places = Array.from({ length: 8 }, (_, i) => Math.floor(at + i * step)).filter((to) => to < size);
    for (const start of await Promise.all(places.map((to) => find(file, to, sound))))
      if (start && start.at > found.at(-1)!.at) found.push(start);
  }

  const parts: Part[] = [];
  const add = ({ at }: Start, length: number, anew: boolean) =>
    parts.push({ from: at, seconds: Math.max(length / TICKS, 0.04), anew });
  let anew = false;
  for (const [i, start] of found.entries()) {
    const next = found[i + 1];
    if (!next) {
      const tail = Math.max(start.at, size - BLOCK);
      const times = [...starts(await block(file, tail), tail, sound, false)].map((last) =>
        ticks(start, last),
      );
      add(start, Math.max(0, ...times.filter((t) => t < JUMP)) + TICKS / 25, anew);
    } else if (ticks(start, next) < JUMP) {
      add(start, ticks(start, next), anew);
      anew = false;
    } else {
      // Both clocks are in this part: it ends where the other begins.
      let [before, after] = [start, next];
      while (after.at - before.at > BLOCK) {
        const middle = await find(file, Math.floor((before.at + after.at) / 2), sound);
        if (!middle || middle.at >= after.at) break;
        if (ticks(start, middle) < JUMP) before = middle;
        else after = middle;
      }
      add(start, ticks(start, before), anew);
      anew = true;
      if (after.at < next.at) {
        add(after, ticks(after, next), true);
        anew = false;
      }
    }
  }
  parts[0]!.from = 0;
  return parts;
}

const lists = new Map<string, Promise<string>>();

/** The playlist of a recording, empty when it is none of MPEG-TS. Its parts are ranges of `/rec`. */
export async function listOf(file: string): Promise<string> {
  const { size, mtimeMs } = await stat(file);
  const key = `${size} ${mtimeMs} ${file}`;
  const list = lists.get(key) ?? write(file, size);
  hold(lists, key, list, 20);
  list.catch(() => lists.delete(key));
  return list;
}

async function write(path: string, size: number): Promise<string> {
  const file = await open(path);
  const parts = await partsOf(file, size).finally(() => file.close());
  if (!parts.length) return "";
  const url = `rec?f=${encodeURIComponent(basename(path))}`;
  const entries = parts.map(({ from, seconds, anew }, i) => {
    const length = (parts[i + 1]?.from ?? size) - from;
    return `${anew ? "#EXT-X-DISCONTINUITY\n" : ""}#EXTINF:${seconds.toFixed(3)},\n#EXT-X-BYTERANGE:${length}@${from}\n${url}\n`;
  });
  const longest = Math.ceil(Math.max(...parts.map((part) => part.seconds)));
  return `#EXTM3U\n#EXT-X-VERSION:4\n#EXT-X-PLAYLIST-TYPE:VOD\n#EXT-X-TARGETDURATION:${longest}\n${entries.join("")}#EXT-X-ENDLIST\n`;
}
