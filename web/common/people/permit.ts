import { S } from "../../js/store";

/** What an adult allows for a while. */
export interface Permit {
  give(ms: number): void;
  holds(): boolean;
  /** True when there was one. */
  end(): boolean;
}

/**
 * Counts ms from now. A clock that is put back takes nothing from them, and the sleep of the device counts.
 */
export function stopwatch(): () => number {
  const [date, ticks] = [Date.now(), performance.now()];
  return () => Math.max(Date.now() - date, performance.now() - ticks);
}

/**
 * It is for the one who watches when it is given, and goes with the code that gave it. A clock that is put back makes it
 * no longer; a device that sleeps uses it up.
 */
export function permit(who: () => string): Permit {
  let given: { by: string; to: string; ms: number; since(): number } | undefined;
  return {
    give(ms) {
      given = { by: S.pin, to: who(), ms, since: stopwatch() };
    },
    holds: () => !!given && given.by === S.pin && given.to === who() && given.since() < given.ms,
    end() {
      const was = !!given;
      given = undefined;
      return was;
    },
  };
}
