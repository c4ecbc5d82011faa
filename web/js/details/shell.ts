import type { CatalogItem } from "../types/catalog";
import type { Offered } from "../types/ctx";

/** What the sheet of a title needs of the shell. */
export type Shell = Pick<
  Offered,
  "download" | "extOpen" | "laterToggle" | "openDet" | "play" | "playEp" | "setEpCtx" | "toggleFav" | "unlock"
>;

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}

/** One opening of the sheet. Whoever waited for something asks it first whether it still shows this title. */
export interface Opening {
  readonly c: CatalogItem;
  readonly D: HTMLElement;
  /** The title as it is shown. */
  readonly tt: string;
  readonly yr: string;
  /** In the words of the public sources; a series of a playlist is one too. */
  readonly serie: boolean;
  alive(): boolean;
}
