import type { Readable } from "node:stream";
import { whole } from "../../net";
import type { Host } from "../../room";
import { input } from "../tx/args";
import { openIntake } from "../tx/intake";
import { ffmpeg, hasFfmpeg } from "./ffmpeg";
import type { Source } from "./job";
import { isPlaylist, readPlaylist, readVariants } from "./playlist";
import { opened } from "./refusal";
import { makeSegments } from "./segments";
import { makeSplicer } from "./splicer";
import type { Tape } from "./tape";

/** A provider that sends nothing for so long is asked again. */
const SILENCE = 15_000;
/** Surely has the beginning of a picture in it. A whole number of packets. */
const TAIL = 188 * 20_000;
const textOf = async (body: Readable) => (await whole(body, 16 << 20)).toString();

type Intake = Awaited<ReturnType<typeof openIntake>>;

/** ffmpeg's door to the provider, opened when first needed. */
export function makeIntake(host: Host): () => Promise<Intake> {
  let intake: Promise<Intake> | undefined;
  return () => (intake ??= openIntake(host));
}

export interface Channel extends Source {
  /** Receives what a playlist names, of its best version. */
  follow(text: string, url: string, signal: AbortSignal): Promise<boolean>;
}

export interface ChannelOptions {
  host: Host;
  intake: () => Promise<Intake>;
  tape: Tape;
  /** ffmpeg asks the provider, for which it doesn't go through `host`. */
  asks(answer: Promise<unknown>): undefined;
  /** The address to ask now. */
  address(signal: AbortSignal): Promise<string>;
  /** So many ms of the stream are missing; fewer than was thought, below 0. */
  lost(ms: number): void;
  /** How old the end of the tape was when it was opened, ms. That much already counts as lost. */
  idle?: number;
  /** A segment is there. They are numbered: all that is missing before it was told, whatever the reason. */
  counted?(): void;
  /** A film: from its beginning to its end. */
  film?: { progress(part: number): void };
}

/**
 * What a channel sends, as one stream: MPEG-TS as it comes, and the segments of a playlist one after the other. Sound
 * that comes apart from its picture is put together by ffmpeg.
 */
export function makeChannel({
  host,
  intake,
  tape,
  asks,
  address,
  lost,
  idle = 0,
  counted,
  film,
}: ChannelOptions): Channel {
  /** How long nothing came when the present connection was there. */
  let away = 0;
  /** Until when it was told. While the disk takes nothing, the tape's own time stands still. */
  let told = 0;
  let listed = false;
  /** The file is of an earlier run: its end tells where the stream stopped. */
  let older = tape.size > 0;
  const begun = performance.now();
  const sinceEnd = older ? () => idle + performance.now() - begun : () => 0;
  const splicer = makeSplicer(() => {
    lost(away);
    told = performance.now();
  });
  const write = (part: Buffer) => tape.write(...splicer.push(part));
  const segments = makeSegments(host, {
    write,
    all: !!film,
    missed: () => sinceEnd() / 1000,
    found(seconds) {
      const late = performance.now() - begun;
      away = Math.max(0, away - seconds * 1000);
      lost(-Math.min(idle, Math.max(0, seconds * 1000 - late)));
    },
    async lost(seconds) {
      // What came of a segment that was given up doesn't go on in the next one.
      await tape.write(...splicer.cut(false));
      lost(seconds * 1000);
    },
    progress: film?.progress ?? counted,
  });

  /** ffmpeg reads the list of all versions, and takes the best one with every sound that belongs to it. */
  async function together(url: string, best: number, signal: AbortSignal): Promise<boolean> {
    const source = (await intake()).open(url, (_, answer) => asks(answer));
    await tape.write(...splicer.cut(false));
    const maps = best < 0 ? ["0:v?", "0:a?"] : [`0:p:${best}:v?`, `0:p:${best}:a?`];
    const args = [
      "-rw_timeout",
      String(SILENCE * 1000),
      // So many readings of a list without anything new are its end.
      "-m3u8_hold_counters",
      "8",
      ...input(source.url),
      ...maps.flatMap((m) => ["-map", m]),
      "-c",
      "copy",
    ];
    try {
      await ffmpeg([...args, "-f", "mpegts", "pipe:1"], signal, write);
    } finally {
      source.close();
    }
    return !!film && !source.broken && !source.status;
  }

  async function follow(text: string, url: string, signal: AbortSignal): Promise<boolean> {
    if (!listed) splicer.patient();
    listed = true;
    const variants = readVariants(text, url);
    const sorted = variants.toSorted((a, b) => b.rate - a.rate);
    if (sorted[0]?.apart && hasFfmpeg()) return together(url, variants.indexOf(sorted[0]), signal);
    if (sorted.length) {
      const best = sorted.find((v) => !v.apart);
      if (!best) throw new Error("le son vient à part : installez ffmpeg pour l'enregistrer");
      const answer = await host.ask(best.url, { signal, silence: SILENCE });
      text = await textOf((await opened(answer)).body);
      url = answer.url;
    }
    const fragments = readPlaylist(text, url).segments[0]?.map;
    return fragments && hasFfmpeg() ? together(url, -1, signal) : segments(text, url, signal);
  }

  return {
    follow,
    async receive(signal, met) {
      if (older) await write(await tape.back(TAIL));
      older = false;
      // A segment goes on where it broke off. Anything else may repeat what came before.
      if (!listed) await tape.write(...splicer.cut(true));
      const answer = await host.ask(await address(signal), { signal, silence: SILENCE });
      const { body, start } = await opened(answer);
      met();
      away = performance.now() - Math.max(tape.at, told);
      if (isPlaylist(start)) return follow(await textOf(body), answer.url, signal);
      for await (const part of body as AsyncIterable<Buffer>) await write(part);
      return !!film;
    },
    async end() {
      const held = splicer.end();
      lost(performance.now() - Math.max(tape.at, told));
      await tape.write(...held);
    },
  };
}
