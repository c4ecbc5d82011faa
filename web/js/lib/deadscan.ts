/** So many failures in a row may be those of the network. */
const DOUBTFUL = 5;
/** Between two looks whether it is back, ms, and how many there are. */
const PAUSE = 5000;
const LOOKS = 12;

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

/**
 * Tests one item after the other until all are done or it is stopped, which ends it at once. When what answered before
 * is silent too, the network is cut: the scan waits, and asks again all that failed meanwhile. `lost`: it didn't come back.
 */
export async function scan<T>(
  items: readonly T[],
  { at, pause, answers, told, stop }: Scan<T>,
): Promise<{ done: number; dead: T[]; lost: boolean }> {
  const todo = [...items];
  const dead: T[] = [];
  const alive: T[] = [];
  /** Those that failed since the last one that answered. */
  let row: T[] = [];
  let done = 0;
  let lost = false;
  let doubt: Promise<void> | undefined;

  const putBack = () => {
    for (const item of row) dead.splice(dead.indexOf(item), 1);
    done -= row.length;
    todo.unshift(...row);
    row = [];
    told(done, dead);
  };
  const settle = async () => {
    for (let look = 0; !stop.aborted; look++) {
      const answer = await answers(alive.at(-1 - (look % alive.length))!);
      // Tests that were under way ended in the same silence.
      if (look || answer === false) putBack();
      if (answer !== false) break;
      lost = look === LOOKS;
      if (lost) break;
      await new Promise((go) => setTimeout(go, PAUSE));
    }
    row = [];
    doubt = undefined;
  };

  const worker = async () => {
    while (!stop.aborted) {
      await doubt;
      const item = lost ? undefined : todo.shift();
      if (!item) return;
      const answer = await answers(item);
      if (stop.aborted) return;
      done++;
      if (answer === false) {
        dead.push(item);
        row.push(item);
      } else if (answer) {
        // It may have begun without a network.
        if (!alive.length && row.length >= DOUBTFUL) putBack();
        alive.push(item);
        row = [];
      }
      told(done, dead);
      if (alive.length && row.length >= DOUBTFUL) doubt ??= settle();
      if (pause) await new Promise((go) => setTimeout(go, pause));
    }
  };
  const stopped = new Promise<void>((end) => stop.addEventListener("abort", () => end(), { once: true }));
  await Promise.race([stopped, Promise.all(Array.from({ length: at }, worker))]);
  return { done, dead, lost };
}
