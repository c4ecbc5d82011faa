import type {
  CatalogSlice,
  DialogSlice,
  GuideSlice,
  LaterSlice,
  PlaySlice,
  ShellSlice,
  SourceSlice,
} from "../types/ctx";
import type { Markup } from "../util";

/** What the palette needs of the shell. */
export type Shell = DialogSlice &
  ShellSlice &
  CatalogSlice &
  SourceSlice &
  GuideSlice &
  PlaySlice &
  LaterSlice & { logoImg(src: string | undefined): Markup | null };

export let shell: Shell;

export function use(ctx: Shell): void {
  shell = ctx;
}
