import { hear } from "../../js/changes";
import { hasToday } from "../../js/lib/copies";
import { mine, S } from "../../js/store";

/* The copies that the host keeps of what this device remembers, one a day. */

/**
 * Whether today's may be made now, also in the place of one that is there. `last`: when this device made one. Without
 * that it may have lost its memory, and must not push out what the host remembers of it.
 */
export const mayCopy = async (last: unknown): Promise<boolean> =>
  S.srcs.length > 0 && mine() && (!!last || !(await hasToday()));

/** The parental code that the copies ask for. */
let known = S.pin;

/** Says that the present code came with a backup: the copies stay as they are. */
export function keepCopies(): void {
  known = S.pin;
}

/** Calls `renew` when there is another parental code: the copies made before it, also this morning's, ask for the old one. */
export function onNewCode(renew: () => unknown): void {
  // Whoever restores a backup says so right after the change.
  hear("profile", () =>
    queueMicrotask(() => {
      if (S.pin === known) return;
      known = S.pin;
      void renew();
    }),
  );
}
