import type { Player } from "../player";
import type { Kept, Options } from "../store";
import type { AnswerSlice, DialogSlice, LaterSlice, Offered, Questions, StoreSlice } from "../types/ctx";
import type { logoImg } from "./images";

export type Ctx = StoreSlice<Options, Kept> &
  DialogSlice &
  Questions &
  AnswerSlice &
  Offered & { readonly player: Player; logoImg: typeof logoImg };

/**
 * What the shell offers to features: `app/offer` puts it together, and each feature receives it once, through its
 * `init`. The files of the shell import each other instead.
 */
export const ctx = {} as Ctx;

/** For a feature that adds members; accessors stay live. */
export function provide(slice: Partial<Ctx>): void {
  Object.defineProperties(ctx, Object.getOwnPropertyDescriptors(slice));
}

/** What the features offer each other, and the shell. */
export const later: LaterSlice = ctx;
