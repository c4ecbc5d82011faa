import { parseSubs } from "../lib/subs";
import type { Player } from "../player";
import type { Cue, ProbeTrack } from "../types/playback";

/* Subtitles inside a film, which the host's engine reads, for the players of both faces. */

export type Track = ProbeTrack & { i: number };

/** The tracks of the film that plays; nothing when nobody can tell now: another look may. */
export async function tracksOf(player: Player): Promise<Track[] | undefined> {
  const known = player.probeInfo();
  const info = known?.ok ? known : await globalThis.tx?.probe?.(player.curUrl()).catch(() => null);
  return info?.ok ? info.subs.map((t, i) => ({ ...t, i })) : undefined;
}

/** A track that is being read. */
export interface Reading {
  /** The picture is at `t`. Reading goes on there when the viewer has left what was read. */
  at(t: number): void;
  stop(): void;
}

/** Seconds before the viewer's place: a line may have begun there, and so may the picture. */
const BEFORE = 15;
/** A picture that is so much further on, s, didn't get there by playing. */
const JUMP = 5;
/** Jumps come in a row, ms. */
const ROW = 500;

interface Told {
  /** All lines so far, each time that some more were read. */
  lines(cues: Cue[]): void;
  /** There are none, or the reason why none came. */
  none(why?: Error): void;
}

/** Reads track `i` of the film at `url`, from the viewer's place `t` on: to reach its end takes minutes. */
export function readTrack(url: string, i: number, t: number, told: Told): Reading {
  const known = new Set<string>();
  let cues: Cue[] = [];
  /** What was read in one go: from, to the last line, and whether the track ends there. */
  let from = 0;
  let to = 0;
  let over = false;
  /** It was cut in the middle. */
  let broken = false;
  let place = t;
  let turn: ReturnType<typeof setTimeout> | undefined;
  let reading = new AbortController();

  function add(text: string): void {
    const fresh = parseSubs(text).filter((cue) => {
      to = Math.max(to, cue.s);
      const key = JSON.stringify(cue);
      return !known.has(key) && known.add(key);
    });
    if (!fresh.length) return;
    cues = [...cues, ...fresh].sort((a, b) => a.s - b.s);
    told.lines(cues);
  }

  async function receive(answer: Response, signal: AbortSignal): Promise<void> {
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    const parts = answer.body!.getReader();
    const decoder = new TextDecoder();
    let text = "";
    for (;;) {
      const { value, done } = await parts.read();
      if (signal.aborted) return;
      text += decoder.decode(value, { stream: !done });
      // The last line may go on.
      const last = Math.max(0, text.lastIndexOf("\n\n"));
      add(done || text.endsWith("\n") ? text : text.slice(0, last));
      if (done) return;
      text = text.slice(last);
    }
  }

  async function read(): Promise<void> {
    turn = undefined;
    reading.abort();
    reading = new AbortController();
    const { signal } = reading;
    from = to = Math.max(0, Math.floor(place) - BEFORE);
    over = broken = false;
    const before = known.size;
    const query = new URLSearchParams({ u: url, i: String(i), t: String(from) });
    let why: Error | undefined;
    try {
      await receive(await fetch(`/sub?${query}`, { signal }), signal);
    } catch (e) {
      why = e as Error;
    }
    if (signal.aborted) return;
    // What brings nothing isn't asked for again by itself.
    broken = !!why && known.size > before;
    over = !broken;
    if (!cues.length) told.none(why);
  }

  void read();
  return {
    at(t) {
      const jumped = Math.abs(t - place) > JUMP;
      place = t;
      const ahead = !over && t > to && (jumped || broken);
      if (t < from || ahead) turn ??= setTimeout(read, ROW);
    },
    stop() {
      clearTimeout(turn);
      reading.abort();
    },
  };
}
