/*
 * Holds the one shared `shell`, undefined until `use` has run: read it inside functions, not while
 * modules load.
 */
import type { Offered } from "../types/ctx";

/** What the home needs of the shell. */
export type Shell = Pick<
  Offered,
  | "itemMenu"
  | "leaveKidsMode"
  | "openDet"
  | "openGroup"
  | "openPlan"
  | "openSrc"
  | "play"
  | "recapOpen"
  | "refreshEPG"
  | "refreshSource"
  | "setEpCtx"
  | "setTab"
  | "stopAll"
  | "toggleReminder"
>;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
