import type { Offered } from "../types/ctx";
import type { Markup } from "../util";

/** What the palette needs of the shell. */
export type Shell = Offered & { logoImg(src: string | undefined): Markup | null };

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
