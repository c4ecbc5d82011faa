import type { Offered } from "../types/ctx";

export type Shell = Pick<
  Offered,
  | "account"
  | "checkFavs"
  | "clearTrash"
  | "commit"
  | "epgVerify"
  | "openHelp"
  | "openPlan"
  | "openSrc"
  | "panels"
  | "recapOpen"
  | "refreshEPG"
  | "refreshSource"
  | "report"
  | "restartPlayer"
  | "selfTest"
  | "setSpeed"
  | "setTab"
>;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}

// Devices

export const android = (): boolean => !!globalThis.android;
export const phone = (): boolean => !!globalThis.android && !globalThis.android.tv;
export const pc = (): boolean => !globalThis.android;
/** The host has a window of its own, with all that belongs to one: a start with the session, a place in the tray. */
export const ownWindow = (): boolean => pc() && !!globalThis.appx?.zoom;
