import { createDecipheriv } from "node:crypto";
import type { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { hold } from "../../../web/js/lib/objects";
import { uptime } from "../../clock";
import { unpacked, whole } from "../../net";
import type { Host } from "../../room";
import { type Playlist, readPlaylist, type Segment } from "./playlist";
import { Refusal } from "./refusal";

/** A channel's segment that fails this often is given up. */
const TRIES = 4;
const SILENCE = 15_000;
/** A list that brings nothing new for so long is that of a server which got stuck. */
const STUCK = 15_000;

export interface SegmentsOptions {
  write(part: Buffer): Promise<void>;
  /** From its first segment on, in place of what is on now. */
  all: boolean;
  /** For how many seconds nobody received what the file goes on with. */
  missed(): number;
  /** So many of them are still in the list. */
  found(seconds: number): void;
  /** So many seconds will never come. */
  lost(seconds: number): Promise<void>;
  /** Of a list that is complete: how much of it is there, from 0 to 1. */
  progress?(part: number): void;
}

/**
 * Receives the segments of a list one after the other, also when the list moves on, and over cuts: what came of a
 * segment isn't written twice.
 */
export function makeSegments(host: Host, { write, all, missed, found, lost, progress }: SegmentsOptions) {
  /** The segment that is wanted, what of it is already written, and how often it failed. */
  let next = -1;
  let had = 0;
  let failures = 0;
  /** Readings in which the list stood before what we already have. */
  let behind = 0;
  /** The list got stuck: the next one may come from another server, which counts differently. */
  let anew = false;
  /** When the last segment was there. */
  let last = uptime();
  let map = "";
  const keys = new Map<string, Buffer>();

  async function ask(url: string, range: Segment["range"], signal: AbortSignal): Promise<Readable> {
    const headers = range && { range: `bytes=${range[0]}-${range[0] + range[1] - 1}` };
    const answer = await host.ask(url, { headers, signal, silence: SILENCE });
    if (answer.status < 400 && (!range || answer.status === 206)) return unpacked(answer);
    answer.body.destroy();
    throw new Refusal(answer.status);
  }

  async function keyOf({ key, n }: Segment, signal: AbortSignal) {
    if (!key) return;
    const known = keys.get(key.url) ?? (await whole(await ask(key.url, undefined, signal), 1024));
    hold(keys, key.url, known, 20);
    const iv = (key.iv?.replace(/^0x/i, "") ?? n.toString(16)).padStart(32, "0").slice(-32);
    return createDecipheriv("aes-128-cbc", known, Buffer.from(iv, "hex"));
  }

  async function receive(segment: Segment, signal: AbortSignal) {
    const head = segment.map && JSON.stringify(segment.map);
    if (segment.map && head !== map) {
      await write(await whole(await ask(segment.map.url, segment.map.range, signal), 16 << 20));
      map = head!;
    }
    const key = await keyOf(segment, signal);
    let seen = 0;
    const take = async (part: Buffer) => {
      const fresh = part.subarray(Math.max(0, had - seen));
      seen += part.length;
      if (!fresh.length) return;
      await write(fresh);
      had = seen;
    };
    for await (const part of (await ask(segment.url, segment.range, signal)) as AsyncIterable<Buffer>)
      await take(key ? key.update(part) : part);
    if (key) await take(key.final());
  }

  /** The segment in which the last `far` seconds of a list begin, and how many of them it has. */
  function lately(segments: Segment[], far: number): [i: number, seconds: number] {
    let seconds = 0;
    let i = segments.length;
    do seconds += segments[--i]!.seconds;
    while (i && seconds < far);
    return [i, seconds];
  }

  /** What is on now: a little in advance, as players want it, and before that what was missed. */
  function begin(segments: Segment[]): number {
    const [i, seconds] = lately(segments, missed());
    found(seconds);
    return segments[Math.max(0, i - 2)]!.n;
  }

  async function advance({ segments }: Playlist, signal: AbortSignal) {
    for (const [i, segment] of segments.entries()) {
      if (segment.n < next) continue;
      if (segment.n > next) {
        // The list has moved on without us.
        if (next >= 0) await lost(Math.min((segment.n - next) * segment.seconds, (uptime() - last) / 1000));
        next = segment.n;
        had = failures = 0;
      }
      try {
        await receive(segment, signal);
      } catch (e) {
        // A new reading of the list may bring a new address for it. A film isn't complete without it.
        if (signal.aborted || all || ++failures < TRIES) throw e;
        await lost(segment.seconds);
      }
      next++;
      last = uptime();
      had = failures = 0;
      progress?.((i + 1) / segments.length);
    }
  }

  /** Goes through the list and its later readings, until it is over. True when nothing of it is missing. */
  return async (text: string, url: string, signal: AbortSignal): Promise<boolean> => {
    let fresh = performance.now();
    for (;;) {
      const list = readPlaylist(text, url);
      if (list.locked) throw new Error("la chaîne est protégée contre l'enregistrement");
      const first = list.segments[0]?.n ?? 0;
      const newest = list.segments.at(-1)?.n ?? -1;
      if (next < 0 && list.segments.length) next = all ? first : begin(list.segments);
      // An old copy of the list is soon followed by a newer one; a stream that was started again isn't.
      behind = newest >= 0 && newest < next - 1 ? behind + 1 : 0;
      if (behind > (anew ? 0 : 3)) {
        const far = all ? Number.POSITIVE_INFINITY : (uptime() - last) / 1000;
        const [i, seconds] = lately(list.segments, far);
        await lost(Math.max(0, far - seconds));
        next = list.segments[i]!.n;
        had = 0;
      }
      const before = next;
      await advance(list, signal);
      if (next > before) fresh = performance.now();
      const longest = Math.max(...list.segments.map((s) => s.seconds));
      anew = performance.now() - fresh > Math.max(STUCK, longest * 3000);
      // A film's list may lack its end.
      if (list.over || anew) return all;
      await sleep((next > before ? list.target : list.target / 2) * 500, undefined, { signal });
      text = (await whole(await ask(url, undefined, signal), 16 << 20)).toString();
    }
  };
}
