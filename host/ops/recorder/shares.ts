import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { ASIDE } from "./library";
import type { Tape } from "./tape";

interface Share {
  file: string;
  tape: Tape;
  /** Where in that its copy begins. */
  from: number;
  gone: AbortController;
  whole: Promise<boolean>;
  /** When somebody last waited for it. */
  wanted: number;
}

/** A copy for which nobody waits any more is dropped. The PC's page says that it does, once a minute while it is hidden. */
const WANTED = 150_000;

/**
 * Two programmes in a row on one channel have some minutes in common, because of their margins. The second gets its
 * copy while the first still runs: afterwards it would take so long that the second had a gap.
 */
export function makeShares() {
  /** By channel. */
  const all = new Map<string, Share>();

  async function drop(id: string): Promise<void> {
    const share = all.get(id);
    all.delete(id);
    share?.gone.abort();
    if (!(await share?.whole)) return;
    await rm(share!.file, { force: true }).catch(() => {});
  }

  return {
    /** Lets go of what nobody waits for, or of all. */
    async tidy(none = false): Promise<void> {
      const old = [...all].filter(([, s]) => none || performance.now() - s.wanted > WANTED);
      await Promise.all(old.map(([id]) => drop(id)));
    },

    /** Copies the last `ms` of a recording, and what it still gets. */
    begin(id: string, tape: Tape, ms: number): void {
      const wanted = performance.now();
      const known = all.get(id);
      if (known?.tape === tape) return void (known.wanted = wanted);
      void drop(id);
      // On several channels the next programmes begin at the same moment.
      const file = join(dirname(tape.file), `${ASIDE}${randomUUID()}.part`);
      const gone = new AbortController();
      const from = tape.since(ms);
      const whole = pipeline(tape.follow(from, gone.signal), createWriteStream(file, { flags: "wx" })).then(
        () => true,
        () => rm(file, { force: true }).then(() => false),
      );
      all.set(id, { file, tape, from, gone, whole, wanted });
    },

    /**
     * The copy of what `tape` had in common with its successor, when all of it is there. `marks` tell when that came: the
     * one after next may want a part of it too.
     */
    async take(
      id: string,
      tape: Tape,
    ): Promise<{ file: string; marks: ReturnType<Tape["marksFrom"]> } | undefined> {
      const share = all.get(id);
      if (share?.tape !== tape) return void (await drop(id));
      const whole = await share.whole;
      all.delete(id);
      return whole ? { file: share.file, marks: tape.marksFrom(share.from) } : undefined;
    },
  };
}
