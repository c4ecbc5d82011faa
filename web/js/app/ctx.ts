import { fill } from "../lib/objects";
import type { pictures } from "../pictures";
import type { Player } from "../player";
import type { Kept, Options } from "../store";
import type {
  AnswerSlice,
  DialogSlice,
  KnownSlice,
  LaterSlice,
  Offered,
  Questions,
  StoreSlice,
} from "../types/ctx";

export type Ctx = StoreSlice<Options, Kept> &
  DialogSlice &
  Questions &
  AnswerSlice &
  Offered &
  KnownSlice & { readonly player: Player; logoImg: typeof pictures.logo };

/**
 * What the shell offers to features: `app/offer` puts it together, and each feature receives it once, through its
 * `init`. The files of the shell import each other instead.
 */
export const ctx = {} as Ctx;

/** For a feature that adds members. */
export const provide = (slice: Partial<Ctx>): Partial<Ctx> => fill<Partial<Ctx>>(ctx, slice);

/** What the features offer each other, and the shell. */
export const later: LaterSlice & KnownSlice = ctx;
