import { type Shell, use } from "./settings/shell";
import { lockShown } from "./ui";

/* The settings. They are loaded while nothing goes on, so that they open at once. */

let view: typeof import("./settings/view") | undefined;

async function load(): Promise<typeof import("./settings/view")> {
  view ??= await import("./settings/view");
  return view;
}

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
