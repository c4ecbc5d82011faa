import type { GuideSlice, LaterSlice, PlaySlice, ShellSlice, SourceSlice } from "../types/ctx";

/** What the home needs of the shell. */
export type Shell = Pick<
  ShellSlice,
  "cur" | "epCtx" | "imgSrc" | "itemMenu" | "openGroup" | "setTab" | "tab"
> &
  Pick<SourceSlice, "openSrc" | "refreshSource"> &
  Pick<GuideSlice, "refreshEPG"> &
  Pick<PlaySlice, "isDeadCh" | "play" | "setEpCtx" | "stopAll"> &
  LaterSlice;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
