import { trueNow } from "../../common/account/truetime";
import { tell } from "../../js/changes";
import type { Bag } from "../../js/lib/bag";
import { childFirst, familyOf } from "../../js/lib/profile";
import { makeShared } from "../../js/lib/sharedengine";
import { gestureAt, isLocked, type Options, ROWS, SHARED_OPTS, setOpts } from "../../js/store";
import type { Profile } from "../../js/types/state";
import type { SharedData } from "../../js/types/sync";
import { bringSource, changeSource, opt, reindex, removeSource, S, srcLabel } from "../data";
import { beginWith, profiles } from "../profiles";
import { forgetRemoved } from "../profiles/who";
import { nativeSync } from "../remind";
import { toast } from "../ui";
import { email } from "./status";
import { readIndex } from "./view";

/* What belongs to the account as a whole: subscriptions, settings, the parental block, reminders, the look. */

/** The look of a television, by the names it travels under. */
const LOOK = { t: "tvTheme", a: "tvAccent", z: "tvSize", f: "tvFocus" } as const;

const engine = makeShared({
  S,
  now: gestureAt,
  trueNow,
  setOpts: (values) => void setOpts(values as Partial<Options>),
  email,
  srcsOn: () => opt("syncSrcs"),
  setsOn: () => opt("syncSet"),
  options: Object.fromEntries(SHARED_OPTS.map((k) => [k, ROWS[k].def])),
  look: {
    key: "lookTv",
    on: () => opt("syncLook"),
    get: () => Object.fromEntries(Object.entries(LOOK).map(([k, name]) => [k, S.o[name] ?? ""])),
    set(look) {
      const said = Object.entries(LOOK).flatMap(([k, name]) => {
        const v = (look as Bag | null)?.[k];
        return v && typeof v === "string" ? [[name, v]] : [];
      });
      void setOpts(Object.fromEntries(said));
    },
  },
  async addSrc(fields, secret) {
    const why = await bringSource(fields, secret);
    if (!why || !opt("syncMsgs")) return;
    const name = fields.name || fields.h || srcLabel({ ...fields, id: "", at: 0 });
    toast(`« ${name} » ajoutée depuis votre compte, mais indisponible : ${why}`, "warn", 7000);
  },
  removeSrc: removeSource,
  updateSrc: changeSource,
  locked: isLocked,
  toast: (text) => toast(text, "ok", 7000),
  log: (line) => globalThis.appx?.log?.([line]),
  onAccount: forgetRemoved,
  onPar: () => tell("profile"),
});

/** Dates what was done here to these since the last time. */
export const stampShared = async (): Promise<Partial<SharedData>> => engine.stamp(await readIndex());

/**
 * Joins the marks of this television with those of the account, and brings it to the result, which is answered. New
 * sources are loaded meanwhile: that takes minutes. The family's code is here before them, and `people` are its profiles.
 */
export async function applyShared(
  marks: Partial<SharedData>,
  remote: Partial<SharedData> | undefined,
  people: readonly Profile[] | undefined,
  reload: () => unknown,
): Promise<{ merged: SharedData; changed: boolean }> {
  const { ord, rem } = S;
  const idx = await readIndex();
  const before = familyOf(S.pin, profiles());
  const applied = engine.apply(marks, remote, idx);
  const child = childFirst(before, S.pin, people);
  if (child) void beginWith(child);
  const run = await applied;
  if (S.ord !== ord) reindex();
  if (S.rem !== rem) nativeSync();
  if (run.reload) reload();
  return run;
}
