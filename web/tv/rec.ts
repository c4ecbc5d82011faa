import { hear } from "../js/changes";
import { C } from "./ctx";
import { followRecorder, recOk, recToggle } from "./rec/now";
import { applyRules, isScheduled, recPlan, recProgram } from "./rec/plan";
import { toast } from "./ui";

export {
  coming,
  heldWith,
  isRecording,
  isShared,
  REC,
  recOk,
  recordedWith,
  recRefresh,
  recToggle,
} from "./rec/now";
export { applyRules, isScheduled, recFromGuide, recPlan, recRule, schedule } from "./rec/plan";
export { type RecRow, recRow, recRows } from "./rec/rows";

const HOUR = 3_600_000;

/** Offers recordings everywhere in the application, where the host has a recorder. */
export function installRec(): void {
  if (!recOk()) return;
  Object.assign(C, {
    recToggle,
    recPlan,
    isScheduled: (c, p) => isScheduled(c.id, p),
    // The host's player wants its answer before the recorder can give one.
    scheduleRec(c, p) {
      void recProgram(c, p).then((ok) => ok || toast("Programmation impossible", "err"));
      return true;
    },
  } satisfies Partial<typeof C>);
  followRecorder();
  hear("guide", () => void applyRules());
  setInterval(applyRules, HOUR);
}
