/** A clock that was set is put right soon: a PC that also runs Windows is hours off until the network corrects it. */
const SETTLED = 60_000;
/** Less than this is no jump. */
const LEAST = 5000;

export interface Clock {
  /** Notices a jump, and answers the time to decide by. Whoever keeps a clock calls it every few seconds. */
  look(): number;
  /** Whether this time has come. One that only a jump has brought near has to wait until the clock has settled. */
  due(at: number): boolean;
  /** Whether it has passed, also by the clock as it was before it was put back, until that has settled. */
  past(at: number): boolean;
  /** Whether it has passed for good, and may be forgotten. At a start nobody knows yet whether the clock is right. */
  over(at: number, settled?: number): boolean;
  /** The machine has slept: what `steady` missed meanwhile was no jump. */
  slept(): void;
}

/**
 * A clock that notices when the one on the wall is set. `steady` runs on whatever is done to the other; where it stands
 * still while the machine sleeps, somebody has to say so.
 */
export function makeClock(steady: () => number, wall = () => Date.now()): Clock {
  const begun = steady();
  /** How far apart the two are, and how far they lately were at the least. */
  let apart = wall() - begun;
  let least = apart;
  /** The same when the clock was last settled. */
  let before = apart;
  let until = begun;

  function look(): number {
    const now = steady();
    const is = wall() - now;
    if (Math.abs(is - apart) > LEAST) {
      if (now >= until) least = before = apart;
      least = Math.min(least, apart);
      until = now + SETTLED;
    }
    apart = is;
    return now + (now < until ? Math.min(least, is) : is);
  }

  const due = (at: number): boolean => at <= look();
  return {
    look,
    due,
    past: (at) => due(at) || (steady() < until && at <= steady() + before),
    over: (at, settled = SETTLED) => due(at) && steady() - begun >= settled,
    slept() {
      apart = wall() - steady();
      until = begun;
    },
  };
}
