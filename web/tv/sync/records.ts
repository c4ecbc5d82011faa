import {
  cited,
  dateNames,
  dating,
  hiddenNow,
  type Mine,
  noteHidden,
  type Shelf,
  type Sight,
} from "../../common/account/exchange/records";
import { dateOf } from "../../js/lib/gestures";
import { bare } from "../../js/lib/objects";
import { entryText } from "../../js/lib/profile";
import { finish } from "../../js/lib/steps";
import { applyRen, flagLists, flagRen, gKey, parseG, TYPES } from "../../js/lib/synchide";
import { type KeyIndex, keysOf, presentId, presentNames, settle } from "../../js/lib/synckeys";
import { layProfiles } from "../../js/lib/syncmerge";
import type { ItemId } from "../../js/types/catalog";
import type { SeriesMarks } from "../../js/types/series";
import type { Profile } from "../../js/types/state";
import type { PortableKey, ProfileData, Profiles, SyncDoc } from "../../js/types/sync";
import {
  type Applied,
  applyTo,
  DEF_PROFILE,
  followed,
  merge,
  type NameOf,
  snapshot,
  type TvSyncState,
} from "../gconv";

/** All of the television's records that take part in a run. Nothing here waits: between two steps nobody zaps. */
export interface TvRecords extends TvSyncState {
  ren: Record<ItemId, string>;
  tvLast: ItemId;
  /** Keys of what the records cite. */
  ks: Record<ItemId, PortableKey>;
  /** Profiles that were made or changed here, until the account has them; `JOINS` among them. */
  edited: string[];
  /** Whether what is done in this profile has its dates: not before the television shares anything. */
  dated: boolean;
}

export interface TvView extends Shelf {
  /** Whether the catalogue has a category of this type, under the provider's name. */
  hasCategory(type: string, name: string): boolean;
  nameOf: NameOf;
}

/** The records with items under their present ids and keys. */
function current(st: TvRecords, idx: KeyIndex): TvRecords {
  const to = (id: ItemId) => presentId(id, idx);
  const { fav, favAt, favDel, histDel, lists, pos } = st;
  const d = settle({ fav, favAt, favDel, histDel, lists, pos }, idx) as TvSyncState;
  for (const [url, p] of Object.entries(d.pos)) if (p?.sid) d.pos[url] = { ...p, sid: to(p.sid) };
  const sp: SeriesMarks = bare();
  for (const [id, mark] of Object.entries(st.sp)) {
    const held = sp[to(id)];
    if (!held || dateOf(mark.at) > dateOf(held.at)) sp[to(id)] = mark;
  }
  const tvhT = bare<number>();
  for (const [id, at] of Object.entries(st.tvhT)) tvhT[to(id)] = Math.max(at, tvhT[to(id)] ?? 0);
  const ren = presentNames(st.ren, idx);
  const tvHidK = hiddenNow(st.tvHidK, st, idx);
  return { ...st, ...d, sp, tvhT, ren, tvHidK, tvh: [...new Set(st.tvh.map(to))], tvLast: to(st.tvLast) };
}

/** Whether what is done in the profile has its dates: older versions noted nothing but these. */
export const isDated = ({ dated, hidAt, shwAt, lm, li }: TvRecords): boolean =>
  dated || [hidAt, shwAt, lm, li].some((marks) => Object.keys(marks).length > 0);

const NONE = { hidAt: undefined, shwAt: undefined, lm: undefined, li: undefined };

/** The records as they are to be dated. */
const sight = (st: TvRecords, { rev, idx, hasCategory }: TvView, now = 0): Sight => ({
  ...{ rev, idx, now },
  settle: () => void Object.assign(st, current(st, idx)),
  hidden() {
    const hidden = new Set(st.tvHidK.map((key) => `C|${key}`));
    for (const type of TYPES) for (const name of st.tvHid[type] ?? []) hidden.add(gKey(type, name));
    return hidden;
  },
  known(key) {
    const g = parseG(key);
    return g ? hasCategory(g.t, g.name) : key.startsWith("C|") && !!idx.id(key.slice(2));
  },
  from: [st.tvHid, st.tvHidK],
});

/**
 * Dates what was done on this television since the last time. Maps and lists that changed are other objects then. To be
 * called after a gesture, after the catalogue changed and before waiting for the account, so that everything has its
 * own date and not that of the answer; and again right before `take`.
 */
export function stamp(before: TvRecords, view: TvView, now = Date.now()): TvRecords {
  const { idx } = view;
  const isOld = isDated(before);
  const st = { ...before, ...(!isOld && NONE) } as TvRecords;
  finish(dating(st, () => sight(st, view, now)));
  return remember({ ...st, ...dateNames(st.ren, st.renK, idx, now, isOld), dated: true }, idx);
}

/** The records with the keys of all that they cite: the catalogue may lose the items. */
function remember(st: TvRecords, idx: KeyIndex): TvRecords {
  const ids = [st.tvLast, ...st.tvh, ...Object.keys(st.sp), ...Object.keys(st.ren)];
  return { ...st, ks: keysOf(new Set([...ids, ...cited(st)]), idx) };
}

const FIRST = entryText(DEF_PROFILE);

/** The profiles that are this television's to tell of: the one that each begins with is nobody's until it is changed. */
const told = ({ profiles }: TvRecords): Profile[] | undefined =>
  profiles?.filter((p) => p.kidsAt || entryText(p) !== FIRST);

/** Stands for the first profile until a new account has said who that is. Where it doesn't know, this television does. */
export const JOINS = "?";

/**
 * The records with what the account's file says, as far as it concerns this television: its profile, and the names that
 * all profiles share. It stops now and then: what is done here meanwhile isn't in it.
 */
export function* taking(
  st: TvRecords,
  file: SyncDoc,
  view: TvView,
  now = Date.now(),
): Generator<void, Applied & { st: TvRecords }> {
  const { idx, nameOf } = view;
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(file.data))
    data[id] = id === followed(st) ? d : { renK: d.renK, grenK: d.grenK, ks: d.ks };
  const profiles = layProfiles(file.profiles, told(st), st.edited);
  const mine = snapshot(st, nameOf, idx);
  yield;
  const merged = merge(mine, { ...file, profiles, data }, idx, now);
  yield;
  for (const id in merged.data) merged.data[id] = settle(merged.data[id]!, idx);
  const applied = applyTo(st, merged, idx);
  yield;
  const next = { ...st, ...applied.st };
  next.ren = applyRen(st.ren, idx, next.renK);
  next.renK = flagRen(next.renK, idx);
  next.li = flagLists(next.li, idx);
  // What is hidden now is what these say.
  noteHidden(next, sight(next, view));
  const has = (id: ItemId) => idx.has(id);
  if (applied.lastFrom && has(applied.lastFrom.id)) next.tvLast = applied.lastFrom.id;
  // Another device had it forgotten.
  else if (st.tvh.includes(st.tvLast) && !next.tvh.includes(st.tvLast))
    next.tvLast = next.tvh.find(has) ?? "";
  return { ...applied, st: remember(current(next, idx), idx) };
}

/** The records once the account holds `doc`: a profile that was changed again since waits for the next time. */
export function wrote(st: TvRecords, doc: Profiles): TvRecords {
  const held = new Set(doc.profiles.map(entryText));
  const ids = st.edited.map((id) => (id === JOINS && held.has(FIRST) ? DEF_PROFILE.id : id));
  const edited = ids.filter((id) => st.profiles?.some((p) => p.id === id && !held.has(entryText(p))));
  return { ...st, edited };
}

/** What the television knows of its profile, to be told to an account that has the profiles `theirs`. */
export function known(st: TvRecords, theirs: readonly Profile[], { idx, nameOf }: TvView): Mine {
  const { profiles, data } = snapshot(st, nameOf, idx);
  return { profiles: (theirs.length && told(st)) || profiles, data, edited: st.edited, idx };
}
