import { type Shell, use } from "./settings/shell";
import { lockShown } from "./ui";
import { loadOnce } from "./util";

/* The settings. They are loaded while nothing goes on, so that they open at once. */

let view: typeof import("./settings/view") | undefined;

const load = loadOnce(async () => (view = await import("./settings/view")));

/** Opens the settings, at a section or where they were left. Behind a lock they stay closed. */
export async function openSettings(section?: string): Promise<void> {
  if (lockShown()) return;
  (await load()).open(section);
}

export const settingsShown = (): boolean => !!view?.isOpen();

export const renderSettings = (): void => view?.refresh();

export function init(ctx: Shell): void {
  use(ctx);
}

export function start(): void {
  setTimeout(load, 4000);
}
