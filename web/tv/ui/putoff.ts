/** Something that each key puts off anew. */
export interface PutOff {
  /** It is done in `ms`, whatever was said before. */
  in(ms: number): void;
  /** It isn't done any more. */
  stop(): void;
}

/**
 * Does `f` once nobody has put it off any more. Its timer runs on, and finds at its end how much is left: to set another
 * one takes a slow device longer than to move the selection, and one key puts off half a dozen things.
 */
export function putOff(f: () => unknown): PutOff {
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** When it is to be done, and when the timer ends, by the page's clock. */
  let due = 0;
  let end = 0;
  const run = (ms: number) => {
    end = due;
    timer = setTimeout(look, ms);
  };
  const look = () => {
    timer = undefined;
    // Timers know no parts of a millisecond.
    const left = Math.round(due - performance.now());
    if (left >= 1) run(left);
    else f();
  };
  const stop = () => {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
  };
  return {
    in(ms) {
      const now = performance.now();
      due = now + ms;
      // One that ends too late, or should have ended.
      if (end > due || end < now) stop();
      if (timer === undefined) run(ms);
    },
    stop,
  };
}
