import { timesTold } from "../../js/changes";
import { hostCode } from "../../js/lib/copies";
import { MINUTE } from "../../js/lib/units";
import { opt, S } from "../../js/store";

/*
 * A page may not know the code of what its host keeps: a private window at the same address, a device that has forgotten
 * everything. A code of its own doesn't count.
 */

/** A copy may be large. */
const KEPT = 10 * MINUTE;
let seen: { at: number; who: number; pin: string } | undefined;

/** The code that the host's files ask for on this page; empty where it knows that code, or there is none. */
export async function strangeCode(anew = false): Promise<string> {
  const who = timesTold("profile");
  if (anew || seen?.who !== who || performance.now() - seen.at > KEPT)
    seen = { at: performance.now(), who, pin: await hostCode() };
  // Copies follow a new code a little later.
  return [S.pin, opt("pinWas")].includes(seen.pin) ? "" : seen.pin;
}
