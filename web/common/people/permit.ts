import { S } from "../../js/store";

/** What an adult allows for a while. */
export interface Permit {
  give(ms: number): void;
  holds(): boolean;
  /** True when there was one. */
  end(): boolean;
}

/**
 * It is for the one who watches when it is given, and goes with the code that gave it. A clock that is put back makes it
 * no longer; a device that sleeps uses it up.
 */
export function permit(who: () => string): Permit {
  let given: { by: string; to: string; ms: number; since(): number } | undefined;
  return {
    give(ms) {
      const [date, ticks] = [Date.now(), performance.now()];
      const since = () => Math.max(Date.now() - date, performance.now() - ticks);
      given = { by: S.pin, to: who(), ms, since };
    },
    holds: () => !!given && given.by === S.pin && given.to === who() && given.since() < given.ms,
    end() {
      const was = !!given;
      given = undefined;
      return was;
    },
  };
}
