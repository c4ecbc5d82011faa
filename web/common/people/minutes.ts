import { hear } from "../../js/changes";
import { addMinute, minutesLeft, moreMinutes } from "../../js/lib/kids";
import { MINUTE } from "../../js/lib/units";
import { onLeave, opt, setOpt } from "../../js/store";
import { trueDate } from "../account/truetime";
import { stopwatch } from "./permit";

/* The minutes of television that a child has each day. */

const day = () => ({ kidsMin: opt("kidsMin"), st: opt("st"), stBonus: opt("stBonus") });

/** Minutes that a profile has left today, infinite without a limit. */
export const minutesOf = (id: string): number => minutesLeft(day(), id, trueDate());

/** An adult adds half an hour. */
export const addMinutes = (id: string): unknown => setOpt("stBonus", moreMinutes(day(), id, trueDate()));

/** How a face knows what is watched. */
export interface Watch {
  /** The profile of the child who watches; nothing for anybody else. */
  child(): string | undefined;
  /** There is a picture that moves, wherever this device shows it. */
  plays(): boolean;
  /** Says that five minutes are left. */
  few(): unknown;
  /** The last one is over while something plays. */
  over?(): unknown;
}

/**
 * Answers what is to be called every few seconds: it counts all that played since. A hidden page may be called only once
 * a minute.
 */
export function countMinutes({ child, plays, few, over }: Watch): () => unknown {
  /** What played and is no whole minute yet, ms; less than nothing when that was counted as one. */
  let rest = 0;
  let since: (() => number) | undefined;

  function measure(): void {
    // A device that slept has shown nothing.
    if (since) rest += Math.min(since(), MINUTE);
    since = child() !== undefined && opt("kidsMin") && plays() ? stopwatch() : undefined;
  }

  function count(whole = MINUTE): unknown {
    measure();
    const id = child();
    if (rest < whole || id === undefined) return;
    rest -= MINUTE;
    void setOpt("st", addMinute(opt("st"), id, trueDate()));
    const left = minutesOf(id);
    if (left === 5) few();
    return left || !since ? undefined : over?.();
  }

  hear("playing", measure);
  // Whoever starts the application anew all the time would watch for nothing.
  onLeave(() => count(MINUTE / 2));
  return () => count();
}
