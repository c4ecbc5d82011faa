/** How a scan is done. */
export interface Scan<T> {
  /** Tests at once. */
  at: number;
  /** Between two tests of one worker, ms. */
  pause: number;
  /** Whether something came. Nothing, when that can't be known. */
  answers(item: T): Promise<boolean | undefined>;
  /** Told after each test: how many are done, and which didn't answer. */
  told(done: number, dead: readonly T[]): void;
  stop: AbortSignal;
}

/** Tests one item after the other until all are done or it is stopped, which ends it at once. */
export async function scan<T>(
  items: readonly T[],
  { at, pause, answers, told, stop }: Scan<T>,
): Promise<{ done: number; dead: T[] }> {
  const dead: T[] = [];
  let next = 0;
  let done = 0;
  const worker = async () => {
    while (next < items.length && !stop.aborted) {
      const item = items[next++]!;
      const answer = await answers(item);
      if (stop.aborted) return;
      done++;
      if (answer === false) dead.push(item);
      told(done, dead);
      if (pause) await new Promise((go) => setTimeout(go, pause));
    }
  };
  const stopped = new Promise<void>((end) => stop.addEventListener("abort", () => end(), { once: true }));
  await Promise.race([stopped, Promise.all(Array.from({ length: at }, worker))]);
  return { done, dead };
}
