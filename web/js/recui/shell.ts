import type { Player } from "../player";
import type { LaterSlice, PlaySlice, ShellSlice } from "../types/ctx";
import type { Rec } from "../types/host";

export type Shell = ShellSlice & PlaySlice & LaterSlice & { readonly player: Player };

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}

/** The host's recorder, where there is one. */
export const recorder = (): Rec | undefined => globalThis.rec;

/** A file without its folder. */
export const baseName = (file: string): string => file.replace(/^.*[\\/]/, "");
