import { timesTold } from "../changes";
import { curProfile, opt, S } from "../store";
import { unlocked } from "./pin";

let known = { at: -1, kids: false, pin: false };

/** What every item of the catalogue is asked by: looked up again when somebody has told of a change. */
function rules(): typeof known {
  const at = timesTold("profile") + timesTold("option") + timesTold("catalogue");
  if (known.at !== at) known = { at, kids: !!curProfile().kids || opt("kidsMode"), pin: !!S.pin };
  return known;
}

/** A child watches: protected things stay hidden, whatever anybody types. */
export const kids = (): boolean => rules().kids;

/** What is protected stays hidden now. */
export function lockActive(): boolean {
  const { kids, pin } = rules();
  return kids || (pin && !unlocked());
}
