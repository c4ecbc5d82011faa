import { clock } from "../../js/clock";
import { MINUTE } from "../../js/lib/units";
import { opt, S, save, setOpt } from "../../js/store";
import type { Reminder } from "../../js/types/state";

/* When reminders ring and when they are forgotten, on every device of the account. */

/** A programme that began longer ago isn't announced any more. */
export const LATE = 10 * MINUTE;
/** For so long a reminder outlives its start: the guide may show it hours off for a while. */
const KEPT = 24 * 60 * MINUTE;

/** How long before its start a programme is announced, ms. */
export const lead = (): number => (opt("remindLead") || 5) * MINUTE;

/**
 * Whether a programme that begins then is to be announced now. A minute after a start at the earliest: a clock that is
 * wrong until then would have it announced hours before, and not again.
 */
export const rings = (start: number): boolean => clock.over(start - lead()) && !clock.due(start + LATE);

/** Forgets what began a day ago. `startOf`: the start as shown. */
export function forgetOld(startOf: (r: Reminder) => number): void {
  const old = S.rem.filter((r) => clock.over(startOf(r) + KEPT));
  if (!old.length) return;
  S.rem = S.rem.filter((r) => !old.includes(r));
  // The account would take one that is still to come, by another clock or guide, for removed by the user.
  const rem = { ...opt("shared")?.rem };
  for (const { id } of old) if (Object.hasOwn(rem, id)) rem[id] = { ...rem[id]!, here: 0 };
  if (opt("shared")?.rem) void setOpt("shared", { ...opt("shared"), rem });
  save();
}
