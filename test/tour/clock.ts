/*
 * The time of a page. It passes only when the tour says so: whatever the machine has to do besides, the same timers run
 * in the same order.
 */

declare global {
  /**
   * Lets so many ms pass, and then shows a picture. It stops when the page has to wait for something, and answers how
   * many are left. `blind`: neither.
   */
  var tourPass: (ms: number, blind?: boolean) => Promise<number>;
}

/** Runs in each page before its own scripts. */
export function holdTime(): void {
  const { setTimeout: soon, requestAnimationFrame: frame } = globalThis;
  interface Timer {
    at: number;
    every?: number;
    run(): void;
  }
  const timers = new Map<number, Timer>();
  let now = 0;
  let last = 0;
  const add = (ms: number, run: () => void, every?: number) => {
    timers.set(++last, { at: now + Math.max(1, Number(ms) || 0), run, every });
    return last;
  };
  const drop = (id?: number) => void timers.delete(id!);

  const page = globalThis as unknown as Record<string, unknown>;
  type Act = (...args: unknown[]) => void;
  page["setTimeout"] = (f: Act, ms = 0, ...args: unknown[]) => add(ms, () => f(...args));
  page["setInterval"] = (f: Act, ms = 0, ...args: unknown[]) => add(ms, () => f(...args), Math.max(1, ms));
  page["requestAnimationFrame"] = (f: Act) => add(16 - (now % 16), () => f(now));
  page["requestIdleCallback"] = (f: Act) => add(50, () => f({ didTimeout: false, timeRemaining: () => 20 }));
  for (const name of ["clearTimeout", "clearInterval", "cancelAnimationFrame", "cancelIdleCallback"])
    page[name] = drop;
  performance.now = () => now;

  /** The page does what a picture, or an answer to itself, sets off. */
  const { port1, port2 } = new MessageChannel();
  const turn = () =>
    new Promise<void>((done) => {
      port1.onmessage = () => done();
      port2.postMessage(0);
    });
  const picture = () => new Promise<void>((done) => frame(() => soon(done)));

  globalThis.tourPass = async (ms, blind) => {
    const end = now + ms;
    for (;;) {
      let next: [number, Timer] | undefined;
      for (const one of timers) if (one[1].at <= end && !(next && next[1].at <= one[1].at)) next = one;
      if (!next) break;
      const [id, timer] = next;
      now = Math.max(now, timer.at);
      if (timer.every) timer.at = now + timer.every;
      else timers.delete(id);
      try {
        timer.run();
      } catch (e) {
        console.error(e);
      }
      await turn();
      if (blind || !tourEyes.busy()) continue;
      await picture();
      return end - now;
    }
    now = end;
    if (!blind) await picture();
    return 0;
  };
}
