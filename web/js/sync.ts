import { devId, firstRun, syncWith, whenFree } from "../common/account/exchange";
import { compactDoc } from "./lib/syncdoc";
import { lastError, lastSync, onLocalChange, restart, run, soon } from "./sync/folder";
import * as Way from "./sync/way";
import type { SyncEngine } from "./types/sync";

/* The same on every device: what was watched, liked, hidden and named goes through a document that all share. */

export { start } from "./sync/folder";
export { forgetHist, forgetPos } from "./sync/forget";
export { init, revive } from "./sync/way";

const { forgetLocalMarks, keepLocalMarks, snapshot, localizeDoc, applyMerged } = Way;

export const Sync: SyncEngine = {
  ...{ syncWith, firstRun, whenFree, devId, compactDoc },
  ...{ run, lastError, lastSync, restart, soon, onLocalChange },
  ...{ forgetLocalMarks, keepLocalMarks, snapshot, localizeDoc, applyMerged },
};
