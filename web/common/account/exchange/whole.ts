import { tell } from "../../../js/changes";
import { dateOf } from "../../../js/lib/gestures";
import { childFirst, FIRST, familyOf, idAmong, UNNAMED } from "../../../js/lib/profile";
import {
  type Marks,
  makeShared,
  type SharedEngine,
  type SharedHooks,
  type SharedRun,
} from "../../../js/lib/sharedengine";
import type { ReadDoc } from "../../../js/lib/syncdoc";
import type { KeyIndex } from "../../../js/lib/synckeys";
import { gestureAt, isLocked, type Options, opt, ROWS, S, SHARED_OPTS, setOpts } from "../../../js/store";
import type { Profile } from "../../../js/types/state";
import type { SyncDoc } from "../../../js/types/sync";
import { trueNow } from "../truetime";
import { devId } from "./others";

/* What belongs to the account as a whole: subscriptions, settings, the parental block, reminders, the look. */

type Own =
  "look" | "addSrc" | "removeSrc" | "updateSrc" | "trying" | "shift" | "names" | "onAccount" | "onPar";

/** What each face does with it in its own way. */
export interface Whole extends Pick<SharedHooks, Own | "email" | "toast"> {
  people(): readonly Profile[];
  /** Gives one of them another id, with all that hangs on it. */
  moveProfile(from: string, to: string): void;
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
 * Whether the first profile of this device may be another person's than the account's. Once they have met, what becomes of it
 * there counts here too, and what somebody makes of it here, while the device joins, is meant for this device alone.
 */
function isOther(face: Whole, { alone }: Marks, { profiles, seen }: SyncDoc): boolean {
  const turned = (list: readonly Profile[]) => dateOf(list.find((p) => p.id === FIRST)?.kidsAt);
  return alone === 2 ? turned(face.people()) > turned(profiles) : !!alone && !seen?.[devId()];
}

/** Keeps the first profile of this device apart from somebody else's, and its likes, in the first account that it meets. */
function keepApart(face: Whole, { profiles, shared }: SyncDoc): void {
  const mine = face.people();
  const records = [S.fav, S.lists, S.hist, S.tvh ?? [], Object.keys(S.pos)];
  const used = mine.length > 1 || mine[0]?.name !== UNNAMED || records.some((all) => all.length);
  const id = idAmong(profiles, mine, used, gestureAt());
  if (id !== FIRST) {
    face.moveProfile(FIRST, id);
    // Somebody else may be watching: his records are put aside.
    for (const aside of [S.pd, S.tvPd]) {
      if (!aside?.[FIRST]) continue;
      aside[id] = aside[FIRST];
      delete aside[FIRST];
    }
    tell("passed", { from: FIRST, to: id });
  }
  // They stand in one list for all profiles: that of one side would take the place of the other's.
  const { likes } = S.o;
  if (likes && opt("syncSet")) void setOpts({ likes: { ...Object(shared?.set?.["likes"]?.[0]), ...likes } });
}

/**
 * Merges this device's account-wide marks with those of the document, and brings the device to the result. Where that
 * has new sources it takes minutes, for they are loaded. The parental code is in place before them.
 */
export async function mergeAccountWide(
  face: Whole,
  marks: Marks,
  { doc, accepted }: ReadDoc,
  idx: KeyIndex,
): Promise<SharedRun> {
  const { ord, rem } = S;
  const { first, par } = marks;
  if (accepted && isOther(face, marks, accepted)) {
    keepApart(face, accepted);
    marks = { ...marks, alone: 2 };
  }
  const before = familyOf(S.pin, face.people());
  const applied = accountWide(face).apply(marks, doc.shared, idx);
  // Who was with the account before has erased nothing: the code may be that of a device that has just joined.
  const child = par && !first ? undefined : childFirst(before, S.pin, accepted?.profiles);
  if (child) void face.beginWith(child);
  const run = await applied;
  face.shared(run, { ord, rem });
  return run;
}
