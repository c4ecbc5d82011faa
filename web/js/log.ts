import { redact } from "./lib/redact";
import { whenQuiet } from "./pacing";

export interface PlayerLogEntry {
  t: number;
  m: string;
}

const KEEP = 250;
const BATCH = 25;
const FOLD_MS = 3000;

const lines: PlayerLogEntry[] = [];
let last = { t: 0, m: "" };
let repeats = 0;
/** Lines on their way to the host's journal. */
let batch: PlayerLogEntry[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * A line for the playback log, which every player of the page and the shell share. A text that comes again
 * within 3 s is counted, not written. Credentials are masked before anything is kept.
 */
export function log(text: unknown): void {
  const t = Date.now();
  const m = redact(text);
  if (m === last.m && t - last.t < FOLD_MS) {
    repeats++;
    last.t = t;
    return;
  }
  const folded = takeRepeats();
  if (folded) add(folded);
  last = { t, m };
  add({ t, m });
}

/** The log itself, oldest first. */
export const getLog = (): readonly PlayerLogEntry[] => lines;

function takeRepeats(): PlayerLogEntry | undefined {
  if (!repeats) return;
  const line = { t: last.t, m: `↳ répété ×${repeats + 1}` };
  repeats = 0;
  return line;
}

function add(line: PlayerLogEntry): void {
  lines.push(line);
  if (lines.length > KEEP) lines.shift();
  batch.push(line);
  if (batch.length >= BATCH) flush();
  // To hand them over takes longer than a key may.
  else timer ??= setTimeout(() => void whenQuiet().then(flush), 4000);
}

function flush(): void {
  clearTimeout(timer);
  timer = undefined;
  const folded = takeRepeats();
  if (folded) batch.push(folded);
  const ready = batch;
  batch = [];
  if (!ready.length) return;
  try {
    globalThis.appx?.log?.(ready);
  } catch {}
}

globalThis.addEventListener?.("pagehide", flush);
