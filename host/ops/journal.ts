import { appendFile, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { localTime } from "../../web/js/lib/localtime";
import { redact, secretsFrom } from "../../web/js/lib/redact";
import { openOutside } from "../desktop";
import { makeFolder, move } from "../files";
import { list, type MakeRoom, str, strings } from "../room";

export interface Journal {
  folder: string;
  /** Lines, or entries with a time of their own. Credentials are masked, and each entry stays on one line. */
  add(entries: readonly (string | { t: number; m: string })[]): void;
  /** What was kept, oldest first. */
  read(): Promise<string>;
}

const stamp = (at: number): string => localTime(at).replace("T", " ");

/** A file that grows to `most` bytes, then makes room by becoming the previous one. */
export function openJournal(folder: string, most = 1_000_000): Journal {
  makeFolder(folder);
  const file = join(folder, "vyn-tv.log");
  const older = join(folder, "vyn-tv.1.log");
  let size = -1;
  let waiting = "";
  let work: Promise<void> = Promise.resolve();

  async function write() {
    const text = waiting;
    waiting = "";
    if (!text) return;
    if (size < 0) size = (await stat(file).catch(() => undefined))?.size ?? 0;
    if (size > most) {
      await move(file, older);
      size = 0;
    }
    await appendFile(file, text, { mode: 0o600 });
    size += Buffer.byteLength(text);
  }

  return {
    folder,
    add(entries) {
      for (const e of entries) {
        const [at, text] = typeof e === "string" ? [Date.now(), e] : [e.t, e.m];
        waiting += `${stamp(at)} ${redact(text)
          .replace(/\s*[\r\n]+\s*/g, " ⏎ ")
          .slice(0, 4000)}\n`;
      }
      // A full disk must not end the host: these lines are lost, the next ones are tried again.
      work = work.then(write).catch(() => {});
    },
    async read() {
      await work;
      const texts = await Promise.all([older, file].map((f) => readFile(f, "utf8").catch(() => "")));
      return texts.join("");
    },
  };
}

const entry = (v: unknown) =>
  str(v) || (typeof v === "object" && v !== null && "m" in v && "t" in v && str(v.m) && Number.isFinite(v.t));

export const room: MakeRoom = (host) => ({
  ops: {
    "log:add": {
      args: [(v): v is string[] => list(v) && v.length <= 1000 && v.every(entry)],
      run: host.journal.add,
    },
    "log:read": { args: [], run: host.journal.read },
    "log:hush": { args: [strings], run: (secrets) => secretsFrom(() => secrets) },
    ...(openOutside && { "log:open": { args: [], run: () => void openOutside?.(host.journal.folder) } }),
    "report:set": {
      args: [str],
      run(text) {
        host.report = redact(text).slice(0, 200_000);
      },
    },
  },
});
