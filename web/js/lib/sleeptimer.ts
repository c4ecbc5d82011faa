/** One that ran out so long ago did so while the machine slept, and was meant for another evening. */
const LATE = 2 * 60_000;

/**
 * A sleep timer for this hour: every second `tick` gets the ms that are left, and at last `end` whether the timer still
 * counts. Answers how to call it off.
 */
export function sleepAt(
  at: number,
  end: (counts: boolean) => void,
  tick: (left: number) => void = () => {},
): () => void {
  const ticking = setInterval(() => {
    const left = at - Date.now();
    if (left > 0) return tick(left);
    clearInterval(ticking);
    end(left >= -LATE);
  }, 1000);
  return () => clearInterval(ticking);
}
