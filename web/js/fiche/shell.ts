import type { PlaySlice, ShellSlice } from "../types/ctx";

/** What the sheets of titles need of the shell. */
export type Shell = Pick<ShellSlice, "imgSrc" | "safe"> &
  Pick<PlaySlice, "isPlaying"> & {
    readonly tel?: { ev(kind: string, data: Record<string, unknown>): void } | null;
  };

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
