import { childFirst, familyOf } from "../../../js/lib/profile";
import {
  makeShared,
  type SharedEngine,
  type SharedHooks,
  type SharedRun,
} from "../../../js/lib/sharedengine";
import type { ReadDoc } from "../../../js/lib/syncdoc";
import type { KeyIndex } from "../../../js/lib/synckeys";
import { gestureAt, isLocked, type Options, opt, ROWS, S, SHARED_OPTS, setOpts } from "../../../js/store";
import type { Profile } from "../../../js/types/state";
import type { SharedData } from "../../../js/types/sync";
import { trueNow } from "../truetime";

/* What belongs to the account as a whole: subscriptions, settings, the parental block, reminders, the look. */

type Own =
  "look" | "addSrc" | "removeSrc" | "updateSrc" | "trying" | "shift" | "names" | "onAccount" | "onPar";

/** What each face does with it in its own way. */
export interface Whole extends Pick<SharedHooks, Own | "email" | "toast"> {
  people(): readonly Profile[];
  /** Puts a child's profile in front, until an adult gives the code that has just come. */
  beginWith(child: Profile): unknown;
  /** Called once all that came is in place. `before`: the order of categories and the reminders that stood here. */
  shared(run: SharedRun, before: Pick<typeof S, "ord" | "rem">): void;
}

let engine: SharedEngine | undefined;

/** The engine that dates, compares and merges it. It is made with the first call. */
export const accountWide = (face: Whole): SharedEngine =>
  (engine ??= makeShared({
    ...face,
    S,
    now: () => gestureAt(),
    trueNow,
    setOpts: (values) => void setOpts(values as Partial<Options>, true),
    srcsOn: () => opt("syncSrcs"),
    setsOn: () => opt("syncSet"),
    options: Object.fromEntries(SHARED_OPTS.map((k) => [k, ROWS[k].def])),
    locked: isLocked,
    log: (line) => globalThis.appx?.log?.([line]),
  }));

/**
 * Merges this device's account-wide marks with those of the document, and brings the device to the result. Where that
 * has new sources it takes minutes, for they are loaded. The parental code is in place before them.
 */
export async function mergeAccountWide(
  face: Whole,
  marks: Partial<SharedData>,
  { doc, accepted }: ReadDoc,
  idx: KeyIndex,
): Promise<SharedRun> {
  const { ord, rem } = S;
  const before = familyOf(S.pin, face.people());
  const applied = accountWide(face).apply(marks, doc.shared, idx);
  const child = childFirst(before, S.pin, accepted?.profiles);
  if (child) void face.beginWith(child);
  const run = await applied;
  face.shared(run, { ord, rem });
  return run;
}
