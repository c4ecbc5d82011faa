import { tell } from "./changes";
import { isLent } from "./lib/themes";
import { opt, S, type State, save, setOpt } from "./store";

/** Changes colours of the page. Without an accent of its own a theme is worn with the user's. */
export function wear(colours: Partial<Pick<State, "acc" | "bg" | "tx" | "th">>): void {
  const own = (isLent(S) && opt("accOwn")) || S.acc;
  Object.assign(S, colours.bg && { acc: own }, colours);
  if (isLent(S)) void setOpt("accOwn", own);
  save();
  tell("look");
}
