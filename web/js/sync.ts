import { compactDoc } from "./lib/syncdoc";
import { devId } from "./sync/device";
import {
  applyMerged,
  begin,
  firstRun,
  forgetLocalMarks,
  instead,
  keepLocalMarks,
  localizeDoc,
  type Shell,
  snapshot,
  syncWith,
  whenFree,
} from "./sync/engine";
import { lastError, lastSync, onLocalChange, restart, run, soon } from "./sync/folder";
import * as Forget from "./sync/forget";
import type { SyncEngine } from "./types/sync";

/* The same on every device: what was watched, liked, hidden and named goes through a document that all share. */

export { revive } from "./sync/engine";
export { start } from "./sync/folder";
export { forgetHist, forgetPos } from "./sync/forget";

export function init(ctx: Shell): void {
  begin(ctx);
  Forget.init(ctx);
}

export const Sync: SyncEngine = {
  syncWith,
  firstRun,
  whenFree,
  instead,
  run,
  lastError,
  lastSync,
  restart,
  soon,
  onLocalChange,
  forgetLocalMarks,
  keepLocalMarks,
  devId,
  snapshot,
  localizeDoc,
  applyMerged,
  compactDoc,
};
