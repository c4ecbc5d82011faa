/*
 * Gathers the profile modules behind one import path and ties them to the shell through the shared
 * context `C`. The shell can ask for codes and for the viewer once `installProfiles` has run;
 * while that question is open, `C.entering` holds its promise.
 */
import { hearRemoved } from "../common/people/removed";
import { tell } from "../js/changes";
import { freeMoment } from "./calm";
import { C } from "./ctx";
import { fetchGPhoto } from "./profiles/avatar";
import { pickProfile } from "./profiles/choose";
import { asks, mayDo } from "./profiles/lock";
import { profiles, removed } from "./profiles/who";
import { toast } from "./ui";

export { avatarName, avHtml, fetchGPhoto, gPhoto, person, pickAvatar } from "./profiles/avatar";
export { beginWith, manageProfiles, newProfile, onSwitch, pickProfile, switchTo } from "./profiles/choose";
export {
  askPin,
  asks,
  curfewBlocked,
  curfewMsg,
  filesShut,
  kids,
  lockActive,
  mayDo,
  mayFiles,
  mayJoin,
  mayOpen,
  mayReturn,
  pinSet,
  relock,
  removePin,
  setupPin,
  unlock,
  unlocked,
} from "./profiles/lock";
export { forAdults, kidsRows, kidsSwitch, parentRows } from "./profiles/rows";
export { cur, curId, profiles } from "./profiles/who";

declare module "./ctx" {
  interface TvCtx {
    /** Settles once somebody has said that he watches. Absent at any other time. */
    entering?: Promise<unknown>;
  }
}

/** Lets the shell ask who watches, and for the code. */
export function installProfiles(): void {
  C.settingsLocked = () => asks("settings");
  C.openSettings = () => mayDo("settings");
  C.askProfile = () => {
    C.entering = pickProfile(true).finally(() => {
      C.entering = undefined;
      tell("cover");
    });
    // `C.entering` is already set here, so whoever hears "cover" finds the promise; the second
    // call, in `finally`, comes once it is cleared, also after a failure.
    tell("cover");
    return C.entering;
  };
  hearRemoved(removed, async (text) => {
    await freeMoment();
    // Asked again after the wait: the profile may have been kept or left meanwhile, and the
    // message would be out of date.
    if (removed()) toast(text, "warn", 15_000);
  });
  setTimeout(() => profiles().some((p) => p.av === "@g") && fetchGPhoto(), 15_000);
}
