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

/** What of it each face does in its own way. */
export interface Whole extends Pick<SharedHooks, Own | "email" | "toast"> {
  people(): readonly Profile[];
  /** Puts a child's profile in front, until an adult gives the code that has just come. */
  beginWith(child: Profile): unknown;
  /** All that has come is in place. `before` is what stood there. */
  shared(run: SharedRun, before: Pick<typeof S, "ord" | "rem">): void;
}

let engine: SharedEngine | undefined;

export const whole = (face: Whole): SharedEngine =>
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
 * Joins the marks of this device with those of the account, and brings it to the result. New sources are loaded
 * meanwhile: that takes minutes. The family's code is here before them.
 */
export async function share(
  face: Whole,
  marks: Partial<SharedData>,
  { doc, accepted }: ReadDoc,
  idx: KeyIndex,
): Promise<SharedRun> {
  const { ord, rem } = S;
  const before = familyOf(S.pin, face.people());
  const applied = whole(face).apply(marks, doc.shared, idx);
  const child = childFirst(before, S.pin, accepted?.profiles);
  if (child) void face.beginWith(child);
  const run = await applied;
  face.shared(run, { ord, rem });
  return run;
}
