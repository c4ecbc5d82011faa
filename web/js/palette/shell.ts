/*
 * Holds the functions that the palette's modules call, handed over through `use`.
 */
import type { Offered } from "../types/ctx";

/** What the palette needs of the shell. */
export type Shell = Pick<
  Offered,
  | "addRule"
  | "checkUpdate"
  | "itemMenu"
  | "openDet"
  | "openGuide"
  | "openPlan"
  | "openSrc"
  | "play"
  | "recapOpen"
  | "refreshEPG"
  | "refreshSource"
  | "report"
  | "screenshot"
  | "setMini"
  | "setTab"
  | "sleepMenu"
  | "toggleFs"
  | "toggleReminder"
>;

/**
 * Unset until `use` has run: read it when acting, not while modules load.
 */
export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
