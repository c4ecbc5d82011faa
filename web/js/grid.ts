import type { Shell } from "./grid/view";
import { atLeisure } from "./pacing";
import { loadOnce, sleep } from "./util";

/*
 * "Programme TV": the guide of all channels, one above the other. It is loaded some time after the start: whoever opens
 * it first would wait behind all pictures that are on their way.
 */

let shell: Shell;
let view: typeof import("./grid/view") | undefined;

export function init(ctx: Shell): void {
  shell = ctx;
}

const load = loadOnce(async () => (view = await import("./grid/view")));

export async function start(): Promise<void> {
  await sleep(15_000);
  await atLeisure(5000);
  await load().catch(() => {});
}

export async function open(): Promise<void> {
  (await load()).open(shell);
}

export const gridShown = (): boolean => !!view?.isOpen();

/** Settles when the open grid can be drawn at once. */
export const gridReady = async (): Promise<void> => void (gridShown() && (await view!.askAhead()));

/** Draws the open grid anew, where it stands. */
export const renderGrid = (): void => view?.render();
