import { tell } from "../../js/changes";
import { type Bag, bare, same, sameSet } from "../../js/lib/bag";
import { LATER } from "../../js/lib/later";
import { TYPES } from "../../js/lib/synchide";
import { type OptionKey, posChanged, save, setOpts } from "../../js/store";
import type { FavList } from "../../js/types/catalog";
import type { Change } from "../../js/types/changes";
import type { ResumePoint } from "../../js/types/playback";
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
  favAt: "gFavAt",
  favDel: "gFavDel",
  favOrd: "gFavOrd",
  posDel: "gPosDel",
  histDel: "gHistDel",
  hidAt: "gHidAt",
  shwAt: "gShwAt",
  lm: "gLm",
  li: "gLi",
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

/** Lists are changed in place, and whoever dates the changes knows them by their objects. */
let lists: { of: unknown[]; copy: FavList[] } = { of: [], copy: [] };

function ownLists(): FavList[] {
  const of = S.lists.flatMap((l) => [l.id, l.name, l.ids, l.ids?.length]);
  if (!isSame(of, lists.of)) lists = { of, copy: S.lists.map((l) => ({ ...l, ids: [...(l.ids ?? [])] })) };
  return lists.copy;
}

export const isSame = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((v, i) => v === b[i]);

export function read(state: Bag, option: (k: OptionKey) => unknown): TvRecords {
  const out: Bag = {};
  for (const k of STATE) out[k] = state[k] ?? EMPTY[k];
  for (const [k, name] of IN_OPTIONS) out[k] = option(name);
  const pos = bare<ResumePoint>();
  for (const [url, p] of Object.entries(out["pos"] as typeof S.pos))
    if (p) pos[url] = typeof p === "number" ? { t: p, d: 0, at: 0 } : p;
  return { ...out, pos } as unknown as TvRecords;
}

/** The records of the profile that is followed, and those of the device. */
export const records = (): TvRecords => ({ ...read(S as unknown as Bag, opt), lists: ownLists() });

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

/** What the screens show of the records, by the change that makes them old. Positions count in minutes. */
const SHOWN: Partial<Record<Change, (st: TvRecords) => readonly unknown[]>> = {
  catalogue: ({ tvHid, tvHidK, ren, grenK }) => [tvHid, tvHidK, ren, grenK],
  hide: ({ tvHid, tvHidK }) => [tvHid, tvHidK],
  profile: (st) => [st.profiles?.find((p) => p.id === followed(st))],
  fav: ({ fav, lists }) => [fav, lists],
  lists: (st) => [st.lists.find((l) => l.id === LATER)?.ids],
  history: ({ tvh, tvLast, pos, sp }) => [
    tvh,
    tvLast,
    Object.keys(pos)
      .sort()
      .map((url) => [url, Math.round(pos[url]!.t / 60)]),
    Object.keys(sp).sort(),
  ],
};

/** True while the screens are told of what came from the account: that is no gesture. */
export let isTelling = false;

/** `next` with what says the same as in `before` left the object that it was: much is remembered by that. */
function settled(next: TvRecords, before: TvRecords): TvRecords {
  const out: Bag = { ...next };
  const alike: Partial<Record<keyof TvRecords, (a: never, b: never) => boolean>> = {
    tvHidK: sameSet,
    tvHid: (a: TvRecords["tvHid"], b: TvRecords["tvHid"]) => TYPES.every((type) => sameSet(a[type], b[type])),
    // Tens of thousands of marks: they are other objects only when they differ.
    hidAt: Object.is,
    shwAt: Object.is,
  };
  for (const k of [...STATE, ...IN_OPTIONS.map(([name]) => name)])
    if (next[k] !== before[k] && (alike[k] ?? same)(next[k] as never, before[k] as never)) out[k] = before[k];
  return out as unknown as TvRecords;
}

/** Puts records in place. Answers what is to be told then: what is different for who looks at the screens. */
export function place(next: TvRecords): Change[] {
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
  // Of a record itself it is known already whether it says the same.
  const known = new Set<unknown>(Object.values(now));
  return (Object.keys(SHOWN) as Change[]).filter((change) => {
    const shown = SHOWN[change]!(before);
    return SHOWN[change]!(now).some((v, i) => v !== shown[i] && (known.has(v) || !same(v, shown[i])));
  });
}

/** Tells the screens what came from the account. */
export function say(change: Change): void {
  isTelling = true;
  try {
    tell(change as "fav");
  } finally {
    isTelling = false;
  }
}

/** Puts records in place, and tells the screens. */
export const keep = (next: TvRecords): void => place(next).forEach(say);
