import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { relative } from "node:path";

/** A drive that doesn't answer for so long is silent. */
const PATIENCE = 30_000;

export const SILENT = "ESILENT";

/** What one drive is asked: the first question now, the others after it. */
interface Line {
  questions: { ask(): Promise<void>; giveUp(): void }[];
  silent: boolean;
}
const lines = new Map<string, Line>();

/** Where drives begin, as Linux lists them without asking any. Elsewhere each folder counts as a drive. */
function mounts(): string[] {
  try {
    const list = readFileSync("/proc/self/mounts", "utf8").split("\n");
    return list.map((line) => (line.split(" ")[1] ?? "").replace(/\\040/g, " ")).filter(Boolean);
  } catch {
    return [];
  }
}

/** All folders of a drive are silent together. On the user's own, each is known by itself. */
export function driveOf(folder: string, tops = mounts(), home = homedir()): string {
  const topOf = (path: string) =>
    tops
      .filter((top) => !relative(top, path).startsWith(".."))
      .reduce((a, b) => (b.length > a.length ? b : a), "");
  const top = topOf(folder);
  return top === topOf(home) ? folder : top;
}

async function work(drive: string, line: Line): Promise<void> {
  lines.set(drive, line);
  while (line.questions[0]) {
    const timer = setTimeout(() => {
      line.silent = true;
      for (const { giveUp } of line.questions) giveUp();
      line.questions.length = 1;
    }, PATIENCE);
    await line.questions[0].ask();
    clearTimeout(timer);
    line.silent = false;
    line.questions.shift();
  }
  lines.delete(drive);
}

/**
 * Asks something of a folder that isn't ours. Its drive may be switched off and answer nothing, not even with an error:
 * each question then holds one of the few threads that Node.js has for files. So one is asked at a time, and none while
 * the drive is silent. What a drive says after `gone` goes to `late`.
 */
export function askFolder<T>(
  folder: string,
  question: (gone: AbortSignal) => Promise<T>,
  late?: (answer: T) => Promise<unknown>,
): Promise<T> {
  const silence = () => Object.assign(new Error(`Le dossier ${folder} ne répond pas.`), { code: SILENT });
  const drive = driveOf(folder);
  const line = lines.get(drive) ?? { questions: [], silent: false };
  if (line.silent) return Promise.reject(silence());
  return new Promise((done, failed) => {
    const gone = new AbortController();
    line.questions.push({
      giveUp() {
        gone.abort();
        failed(silence());
      },
      async ask() {
        try {
          const answer = await question(gone.signal);
          if (gone.signal.aborted) await late?.(answer);
          else done(answer);
        } catch (e) {
          failed(e);
        }
      },
    });
    if (!lines.has(drive)) void work(drive, line);
  });
}
