import type { Offered } from "../types/ctx";
import type { Rec } from "../types/host";

export type Shell = Pick<Offered, "play" | "stopAll" | "stopPlayer">;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}

/** The host's recorder, where there is one. */
export const recorder = (): Rec | undefined => globalThis.rec;
/** Films and episodes can be kept on this device. */
export const canDl = (): boolean => !!recorder()?.start && !!(globalThis.android || globalThis.appx);

/** A file without its folder. */
export const baseName = (file: string): string => file.replace(/^.*[\\/]/, "");
