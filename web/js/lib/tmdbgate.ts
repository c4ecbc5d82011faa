/*
 * TMDB's public pages refuse whoever asks too often, and then everybody behind the same address. So all requests for
 * them go through one gate: a few at a time, each page once, and none for a while after a refusal.
 */

export interface GateSettings {
  /** Requests at a time, and the least time between two starts, ms. */
  par?: number;
  gap?: number;
  /** How long a page is remembered, ms; how many are; and how long their texts may be. */
  keep?: number;
  memMax?: number;
  memBytes?: number;
  now?: () => number;
  sleep?: (ms: number) => Promise<unknown>;
}

export interface Gate {
  /** The page's text. It rejects with the download's own error, or with the gate's during a long pause. */
  (url: string): Promise<string>;
  /** What is left of a pause (ms), the requests that run or wait, and the refusals so far. */
  state(): { paused: number; busy: number; n429: number };
}

const FIRST_PAUSE = 30_000;
const LONGEST_PAUSE = 600_000;
/** A longer pause isn't waited for. */
const PATIENCE = 65_000;

const refused = (e: unknown): boolean => /\b429\b/.test(e instanceof Error ? e.message : String(e));

/** `load` downloads a page, and rejects with "429" in its message when the site refuses. */
export function makeGate(
  load: (url: string) => Promise<string>,
  {
    par = 3,
    gap = 200,
    keep = 600_000,
    memMax = 12,
    memBytes = 600_000,
    now = Date.now,
    sleep = (ms) => new Promise((done) => setTimeout(done, ms)),
  }: GateSettings = {},
): Gate {
  const pages = new Map<string, { text: string; at: number }>();
  const pending = new Map<string, Promise<string>>();
  const waiting: (() => void)[] = [];
  let running = 0;
  let started = Number.NEGATIVE_INFINITY;
  let pauseEnd = 0;
  let nextPause = FIRST_PAUSE;
  let n429 = 0;
  let waking = false;

  /** What is left until `end`. More than there can be comes from a clock that was set back, and holds nothing up. */
  const until = (end: number, most: number) => {
    const left = end - now();
    return left > most ? 0 : Math.max(0, left);
  };
  const paused = () => until(pauseEnd, LONGEST_PAUSE);

  function startNext(): void {
    while (running < par && waiting.length) {
      const wait = Math.max(paused(), until(started + gap, gap));
      if (wait > 0) {
        if (!waking) void sleep(wait).then(wake);
        waking = true;
        return;
      }
      running++;
      started = now();
      waiting.shift()!();
    }
  }
  function wake(): void {
    waking = false;
    startNext();
  }

  function remember(url: string, text: string): void {
    if (!text || text.length >= memBytes) return;
    pages.set(url, { text, at: now() });
    if (pages.size > memMax) pages.delete(pages.keys().next().value!);
  }

  async function ask(url: string, again = true): Promise<string> {
    const left = paused();
    if (left > PATIENCE) throw new Error(`HTTP 429 (TMDB en pause ${Math.ceil(left / 1000)} s)`);
    await new Promise<void>((start) => {
      waiting.push(start);
      startNext();
    });
    try {
      const text = await load(url);
      nextPause = FIRST_PAUSE;
      remember(url, text);
      return text;
    } catch (e) {
      if (!refused(e)) throw e;
      n429++;
      pauseEnd = now() + Math.max(paused(), nextPause);
      nextPause = Math.min(nextPause * 2, LONGEST_PAUSE);
      if (!again) throw e;
    } finally {
      running--;
      startNext();
    }
    return ask(url, false);
  }

  function gate(url: string): Promise<string> {
    const known = pages.get(url);
    if (known && now() - known.at < keep) return Promise.resolve(known.text);
    let answer = pending.get(url);
    if (!answer) {
      answer = ask(url).finally(() => pending.delete(url));
      pending.set(url, answer);
    }
    return answer;
  }
  return Object.assign(gate, { state: () => ({ paused: paused(), busy: running + waiting.length, n429 }) });
}
