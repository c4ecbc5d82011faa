import { FIRST_DATE } from "../../js/lib/gestures";
import { mendDates } from "../../js/lib/syncdoc";
import { MINUTE } from "../../js/lib/units";
import { opt } from "../../js/store";
import type { SyncDoc } from "../../js/types/sync";
import { sleep } from "../../js/util";

/*
 * The time by which devices agree on how old something is. A device's own clock may be wrong by months, and what it
 * takes for old would be forgotten everywhere: so whoever answers from elsewhere is believed more.
 */

/** Changes when the clock is set, or stood still in a standby. */
const setting = (): number => Date.now() - performance.now();

let heard: { ahead: number; by: number } | undefined;

/** Whether somebody told the true time, and this device's clock has run on undisturbed since. */
export const isTimeKnown = (): boolean => !!heard && Math.abs(setting() - heard.by) < MINUTE;

/** Notes the time that somebody else has now: a number, or the `Date` of an answer. */
export function hearTime(time: number | string | null | undefined): void {
  const at = typeof time === "string" ? Date.parse(time) : time;
  if (at) heard = { ahead: Date.now() - at, by: setting() };
}

const PATIENCE = 3000;

/** The same from the host, which may not know the question. */
export async function askTime(ask?: () => Promise<number>): Promise<void> {
  if (ask) hearTime(await Promise.race([ask().catch(() => 0), sleep(PATIENCE).then(() => 0)]));
}

/** The true time as far as it is known, else this device's. Gestures go by `gestureAt`. */
export function trueNow(): number {
  const now = Date.now();
  if (isTimeKnown()) return now - heard!.ahead;
  // The clock was put back since: the true time has gone on all the same.
  if (heard && setting() < heard.by) return Math.max(now, performance.now() + heard.by - heard.ahead);
  return now < FIRST_DATE ? Math.max(now, opt("syncAt")) : now;
}

/** The same for the limits of children, who may set the clock. */
export const trueDate = (): Date => new Date(trueNow());

/** A document without the dates that a wrong clock left in it: the same object when there are none. */
export const mended = <D extends Partial<SyncDoc>>(doc: D): D =>
  isTimeKnown() ? mendDates(doc, trueNow()) : doc;
