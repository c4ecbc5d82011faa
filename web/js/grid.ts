import type { Shell } from "./grid/view";

/* "Programme TV": the guide of all channels, one above the other. It is loaded when it is first opened. */

let shell: Shell;
let view: typeof import("./grid/view") | undefined;

export function init(ctx: Shell): void {
  shell = ctx;
}

export async function open(): Promise<void> {
  view ??= await import("./grid/view");
  view.open(shell);
}

export const gridShown = (): boolean => !!view?.isOpen();

/** Draws the open grid anew, where it stands. */
export const renderGrid = (): void => view?.render();
