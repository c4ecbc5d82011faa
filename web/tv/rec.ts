import { hear } from "../js/changes";
import { HOUR } from "../js/lib/units";
import { C } from "./ctx";
import { followRecorder, recOk, recToggle } from "./rec/now";
import { applyRules, isScheduled, recPlan, recProgram, unrecord } from "./rec/plan";
import { recordingMenu } from "./rec/rows";
import { say } from "./say";

export { isRecording, recordedWith } from "../common/recorder/running";
export {
  hasRoom,
  heldWith,
  isClaimed,
  isShared,
  REC,
  recOk,
  recRefresh,
  recToggle,
} from "./rec/now";
export {
  applyRules,
  isScheduled,
  programmeActs,
  recFromGuide,
  recPlan,
  recProgram,
  recRule,
  unrecord,
} from "./rec/plan";
export { type RecRow, recRow, recRows } from "./rec/rows";

/** What the host's player has planned or called off: one after the other, as it was pressed. */
let planned: Promise<unknown> = Promise.resolve();

/** Offers recordings everywhere in the application, where the host has a recorder. */
export function installRec(): void {
  if (!recOk()) return;
  Object.assign(C, {
    recToggle,
    recPlan,
    recordingMenu,
    isScheduled: (c, p) => isScheduled(c.id, p),
    // The host's player wants its answer before the recorder can give one.
    scheduleRec(c, p) {
      planned = planned
        .then(() => recProgram(c, p))
        .then((ok) => ok || say("Programmation impossible", "err"));
      return true;
    },
    unscheduleRec(c, p) {
      planned = planned.then(() => unrecord(c, p));
    },
  } satisfies Partial<typeof C>);
  followRecorder();
  hear("guide", () => void applyRules());
  setInterval(applyRules, HOUR);
}
