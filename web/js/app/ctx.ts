import type { Kept, Options } from "../store";
import type {
  CatalogSlice,
  DialogSlice,
  GuideSlice,
  LaterSlice,
  PlaySlice,
  ShellSlice,
  SourceSlice,
  StoreSlice,
} from "../types/ctx";

/**
 * Members that only the files of this folder use among themselves. Each file declares its own by merging into
 * this interface.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by merging
export interface Core {}

export type Ctx = DialogSlice &
  StoreSlice<Options, Kept> &
  ShellSlice &
  CatalogSlice &
  SourceSlice &
  GuideSlice &
  PlaySlice &
  LaterSlice;

/**
 * The shell as everyone sees it. The files of this folder need each other in circles, so they meet here: each
 * puts its members in with `provide` while it is loaded, and looks the others up when it calls them. Features
 * receive the same object once, through their `init`.
 */
export const ctx = {} as Ctx & Core;

/** Adds members; accessors stay live. */
export function provide(slice: Partial<Ctx & Core>): void {
  Object.defineProperties(ctx, Object.getOwnPropertyDescriptors(slice));
}
