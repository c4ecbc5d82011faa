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

/** For `app/offer` and `app/titles`, which fill it. */
export const provide = (slice: Partial<Ctx>): Partial<Ctx> => fill<Partial<Ctx>>(ctx, slice);

/** The same, as the files of the shell ask it for what features do. */
export const later: LaterSlice & KnownSlice = ctx;
