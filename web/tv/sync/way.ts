import { begin, forgetPlaces, isAsked, type Way } from "../../common/account/exchange";
import { trueNow } from "../../common/account/truetime";
import { greetBy } from "../../common/people/greeted";
import { hear, tell } from "../../js/changes";
import { FOUND } from "../../js/lib/gestures";
import type { Bag } from "../../js/lib/objects";
import { RECENT } from "../../js/lib/resume";
import { gestureAt, type Options, setOpts } from "../../js/store";
import type { HistoryEntry } from "../../js/types/playback";
import { C } from "../ctx";
import {
  bringSource,
  changeSource,
  D,
  INDEXED,
  indexAhead,
  nameOf,
  opt,
  reindex,
  removeSource,
  S,
  setOpt,
  srcLabel,
} from "../data";
import { followed } from "../gconv";
import { beginWith, profiles } from "../profiles";
import { forgetRemoved, moveProfile } from "../profiles/who";
import { nativeSync } from "../remind";
import { toast, whenIdle } from "../ui";
import { parkedIds, parkedRecords, place, records, standing } from "./own";
import { isDated, JOINS, known, stamp, taking, wrote } from "./records";
import { email, signedIn } from "./status";
import { shelf, viewFor } from "./view";

/* What an exchange finds on a television: the records of the one profile that it follows. */

/** Profiles that were left since the account had all of them, and those that the last run was to tell it of. */
const left = new Set<string>();
let telling: string[] = [];

/** Notes that the profile that is followed has records of which nobody will tell once another one is. */
export const noteLeft = (): unknown => left.add(followed(records()));

// Under its new id, the account knows nothing of it.
hear("passed", ({ to }) => left.add(to));

/** The next run compares everything. It may be with another account, that knows of no profile here. */
export function resetSent(): void {
  forgetPlaces();
  for (const id of parkedIds()) left.add(id);
}

/** A channel that was watched on another device: the home offers to go on with it. */
function watchedElsewhere({ id, at }: HistoryEntry): void {
  if (Date.now() - at >= RECENT || opt("lastFrom")?.at === at) return;
  void setOpt("lastFrom", { id, at });
  const c = D.vis.has(id) && D.byId.get(id);
  if (c && opt("syncMsgs") && !isAsked())
    toast(`Regardée sur un autre appareil : ${nameOf(c)} (dans « Vos chaînes »)`, "ok", 6000);
}

/** The look of a television, by the names it travels under. */
const LOOK = { t: "tvTheme", a: "tvAccent", z: "tvSize", f: "tvFocus" } as const;

const way: Way = {
  // A new one gets its sources from the account.
  mayRun: () => true,
  // Who has left the account may come back, and a session that ended is renewed.
  isDating: () => signedIn() || isDated(records()),
  email,
  toast: (text) => toast(text, "ok", 7000),
  rests: () => whenIdle(800),

  ...{ shelf, standing },
  *dating() {
    const st = records();
    place(stamp(st, viewFor(st.ks), gestureAt()));
    yield;
  },
  parts: (file) => [file],
  *taking(file) {
    const st = records();
    const taken = yield* taking(wrote(st, file), file, viewFor(st.ks), trueNow());
    return () => {
      const from = opt("lastFrom");
      const before = from && opt("tvhT")[from.id];
      const [main] = profiles();
      place(taken.st);
      greetBy(profiles()[0], main);
      // The other device still plays it.
      const at = from && opt("tvhT")[from.id];
      if (at && before === from.at && at > before) void setOpt("lastFrom", { ...from, at });
      if (taken.lastFrom) watchedElsewhere(taken.lastFrom);
    };
  },
  prepare: async (news) => INDEXED.includes(news) && indexAhead(S.ch),
  held() {
    // Where the last run failed, the account hasn't heard of them.
    for (const id of telling) left.add(id);
    telling = [...left];
    left.clear();
    return [...telling, followed(records())];
  },
  known(id, { profiles }) {
    if (id === followed(records())) return known(records(), profiles, viewFor(records().ks));
    const parked = parkedRecords(id);
    if (!parked) return undefined;
    const view = viewFor(parked.ks);
    // In a backup of who had no account, nothing has a date.
    return known(isDated(parked) ? parked : stamp(parked, view, FOUND), profiles, view);
  },
  wrote(doc) {
    place(wrote(records(), doc));
    telling = [];
  },

  device: () => ({ kind: "tv", name: "TV", model: globalThis.android?.env().model || "TV" }),
  look: {
    key: "lookTv",
    on: () => opt("syncLook"),
    get: () => Object.fromEntries(Object.entries(LOOK).map(([k, name]) => [k, S.o[name] ?? ""])),
    set(look) {
      const said = Object.entries(LOOK).flatMap(([k, name]) => {
        const v = (look as Bag | null)?.[k];
        return v && typeof v === "string" ? [[name, v]] : [];
      });
      void setOpts(Object.fromEntries(said) as Partial<Options>);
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
  people: profiles,
  moveProfile,
  beginWith,
  onAccount() {
    forgetRemoved();
    // What was changed before was for another account, or for none.
    void setOpt("gProfEd", [JOINS]);
  },
  onPar: () => tell("profile"),
  shared({ reload }, { ord, rem }) {
    if (S.ord !== ord) reindex();
    if (S.rem !== rem) nativeSync();
    if (reload) C.loadGuide();
  },
};

begin(way);
