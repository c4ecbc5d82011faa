import { askedFor, broughtAll, pauseAfter, type RefreshState, wholeSince } from "../../js/lib/epgpolicy";
import { SECOND } from "../../js/lib/units";
import { opt, S, setOpt } from "../../js/store";

/* How the loads of the guide have gone since the start. Whether one may begin by itself depends on that. */

let lastTry = 0;
/** Loads in a row that brought nothing, and that lost a link. */
let fails = 0;
let lacking = 0;

/**
 * Notes that a load from these addresses begins, and answers the function to call at its end with what it brought and
 * whether it `lost` a link. That one answers after how many ms to try again; nothing when it isn't to be soon.
 */
export function beginLoad(urls: readonly string[]): (kept: number, lost: boolean) => number | undefined {
  lastTry = Date.now();
  const by = askedFor(urls, S.srcs);
  return (kept, lost) => {
    lacking = lost ? lacking + 1 : 0;
    fails = lost && !kept ? fails + 1 : 0;
    if (broughtAll(kept, lacking)) void setOpt("epgWhole", { by, at: Date.now(), kept });
    // A little later than a load by itself is allowed again.
    return fails && fails < 3 ? pauseAfter(fails) + 2 * SECOND : undefined;
  };
}

/** What `shouldAuto` has to know of them. */
export const loadsSoFar = (
  urls: readonly string[],
  hasGuide: boolean,
): Pick<RefreshState, "lastTry" | "fails" | "whole"> => ({
  lastTry,
  fails: fails || lacking,
  whole: wholeSince(opt("epgWhole"), askedFor(urls, S.srcs), hasGuide),
});
