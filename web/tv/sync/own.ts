import type { Standing } from "../../common/account/exchange";
import { points } from "../../common/account/exchange/records";
import { MARKS } from "../../js/lib/faces";
import { LATER } from "../../js/lib/later";
import { type Bag, same } from "../../js/lib/objects";
import { type OptionKey, posChanged, save, setOpts } from "../../js/store";
import { opt, S } from "../data";
import { followed } from "../gconv";
import { dropParked, marks } from "../profiles/who";
import type { TvRecords } from "./records";

/* Where the television keeps the records that the account shares. */

/** Those in the state itself. */
const STATE = ["fav", "lists", "pos", "sp", "tvh", "tvHid", "tvHidK", "ren", "ks"] as const;
/** Those among the options, by their names there. */
export const OPTIONS = {
  tvhT: "tvhT",
  tvhAt: "tvhAt",
  tvLast: "tvLast",
  ...MARKS,
  renK: "gRenK",
  grenK: "gGrenK",
  prof: "gProf",
  profiles: "gProfiles",
  edited: "gProfEd",
  dated: "gDated",
} as const satisfies Partial<Record<keyof TvRecords, OptionKey>>;
const IN_OPTIONS = Object.entries(OPTIONS) as [keyof typeof OPTIONS, OptionKey][];

const EMPTY: Pick<TvRecords, (typeof STATE)[number]> = {
  fav: [],
  lists: [],
  pos: {},
  sp: {},
  tvh: [],
  tvHid: {},
  tvHidK: [],
  ren: {},
  ks: {},
};

export function read(state: Bag, option: (k: OptionKey) => unknown): TvRecords {
  const out: Bag = {};
  for (const k of STATE) out[k] = state[k] ?? EMPTY[k];
  for (const [k, name] of IN_OPTIONS) out[k] = option(name);
  return { ...out, pos: points(out["pos"] as typeof S.pos) } as unknown as TvRecords;
}

/** The records of the profile that is followed, and those of the device. */
export const records = (): TvRecords => read(S as unknown as Bag, opt);

/** The profiles that were followed here before. */
export const parkedIds = (): string[] => Object.keys(S.tvPd ?? {}).filter((id) => id !== followed(records()));

/** What all profiles of this television have in common. */
const COMMON: readonly OptionKey[] = ["gRenK", "gGrenK", "gProfiles", "gProfEd"];

/** The records of one of them, as it was left. Older versions parked less: it has nothing of the one in use. */
export function parkedRecords(id: string): TvRecords | undefined {
  const left = S.tvPd?.[id] as (Bag & { o?: Bag }) | undefined;
  if (!left) return;
  const none: Bag = { ...marks(), tvLast: "" };
  const option = (k: OptionKey) => (COMMON.includes(k) ? opt(k) : (left.o?.[k] ?? none[k]));
  return { ...read({ ...left, ren: S.ren }, option), prof: id };
}

/** How they stand. Positions count in minutes for who looks at the screens. */
export function standing(): Standing {
  const st = records();
  const text = JSON.stringify;
  const hide = [st.tvHid, st.tvHidK];
  const minutes = Object.entries(st.pos).map(([url, { t }]) => [url, Math.round(t / 60)]);
  return {
    catalogue: [...hide, st.ren, st.grenK],
    hide,
    profile: [text(st.profiles?.find((p) => p.id === followed(st)))],
    // Lists are changed in place.
    fav: [st.fav, ...st.lists.flatMap((l) => [l.id, l.name, l.ids, l.ids?.length])],
    lists: [text(st.lists.find((l) => l.id === LATER)?.ids)],
    history: [st.tvh, st.tvLast, text(minutes.sort()), text(Object.keys(st.sp).sort())],
    marks: [
      ...[S.tvPd, st.ks, ...IN_OPTIONS.map(([k]) => st[k])],
      ...[...Object.values(S.pos), ...Object.values(st.sp)],
    ],
  };
}

/** Of tens of thousands of marks there is another object only when they differ. */
const LARGE: readonly string[] = ["hidAt", "shwAt", "tvHid", "tvHidK"] satisfies (keyof TvRecords)[];

/** `next` with what says the same as in `before` left the object that it was: much is remembered by that. */
function settled(next: TvRecords, before: TvRecords): TvRecords {
  const out: Bag = { ...next };
  for (const k of [...STATE, ...IN_OPTIONS.map(([name]) => name)])
    if (next[k] !== before[k] && !LARGE.includes(k) && same(next[k], before[k])) out[k] = before[k];
  return out as unknown as TvRecords;
}

/** Puts records in place. */
export function place(next: TvRecords): void {
  const before = records();
  const now = settled(next, before);
  const isNew = (k: keyof TvRecords) => now[k] !== before[k];
  const state = STATE.filter(isNew);
  for (const k of state) Object.assign(S, { [k]: now[k] });
  const options = IN_OPTIONS.filter(([k]) => isNew(k)).map(([k, name]) => [name, now[k]]);
  if (isNew("pos")) posChanged();
  if (options.length) void setOpts(Object.fromEntries(options));
  else if (state.length) save();
  if (isNew("profiles")) dropParked();
}
