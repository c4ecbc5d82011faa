import { bare, same } from "../../js/lib/bag";
import { goneProfiles } from "../../js/lib/profile";
import { finish } from "../../js/lib/steps";
import {
  applyRen,
  dateOf,
  FOUND,
  flagLists,
  flagRen,
  foundLists,
  gKey,
  type HideMarks,
  parseG,
  reconcile,
  reconcileLists,
  reconcileRen,
  regainLists,
  regainRen,
  TYPES,
  without,
} from "../../js/lib/synchide";
import { type KeyIndex, keysOf, presentId, presentNames, settle } from "../../js/lib/synckeys";
import { entryText, layProfiles } from "../../js/lib/syncmerge";
import { isNew, type Memo } from "../../js/lib/whennew";
import type { ItemId } from "../../js/types/catalog";
import type { SeriesMarks } from "../../js/types/series";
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
  toDoc,
} from "../gconv";

/** All of the television's records that take part in a run. Nothing here waits: between two steps nobody zaps. */
export interface TvRecords extends TvSyncState {
  ren: Record<ItemId, string>;
  tvLast: ItemId;
  /** Keys of what the records cite. */
  ks: Record<ItemId, PortableKey>;
  /** Profiles that were made or changed here, until the account has them. */
  edited: string[];
  /** Whether what is done in this profile has its dates: not before the television shares anything. */
  dated: boolean;
}

export interface TvView {
  /** Another value whenever the catalogue has changed. */
  rev: unknown;
  /** The catalogue's index, with the `ks` of the records remembered. */
  idx: KeyIndex;
  /** Whether the catalogue has a category of this type, under the provider's name. */
  hasCategory(type: string, name: string): boolean;
  nameOf: NameOf;
}

/** The records with items under their present ids. */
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
  return { ...st, ...d, sp, tvhT, ren, tvh: [...new Set(st.tvh.map(to))], tvLast: to(st.tvLast) };
}

/** Whether what is done in the profile has its dates: older versions noted nothing but these. */
export const isDated = ({ dated, hidAt, shwAt, lm, li }: TvRecords): boolean =>
  dated || [hidAt, shwAt, lm, li].some((marks) => Object.keys(marks).length > 0);

const [idsOf, hidesOf, listsOf]: [Memo, Memo, Memo] = [new WeakMap(), new WeakMap(), new WeakMap()];

function stampHidden(st: TvRecords, { rev, idx, hasCategory }: TvView, now: number): HideMarks {
  if (!isNew(hidesOf, st.hidAt, [rev, st.tvHid, st.tvHidK, st.shwAt])) return st;
  const hidden = new Set(st.tvHidK.map((key) => `C|${key}`));
  for (const type of TYPES) for (const name of st.tvHid[type] ?? []) hidden.add(gKey(type, name));
  const known = (key: string) => {
    const g = parseG(key);
    return g ? hasCategory(g.t, g.name) : key.startsWith("C|") && !!idx.id(key.slice(2));
  };
  const marks = reconcile(hidden, known, st.hidAt, st.shwAt, isDated(st) ? now : FOUND);
  hidesOf.set(marks.hidAt, [rev, st.tvHid, st.tvHidK, marks.shwAt]);
  return marks;
}

/** What says the same stays the same object: by that it is known the next time. */
const kept = <T>(next: T, before: T): T => (same(next, before) ? before : next);

function stampLists(
  st: TvRecords,
  { rev, idx }: TvView,
  now: number,
): Pick<TvRecords, "lists" | "lm" | "li"> {
  if (!isNew(listsOf, st.li, [rev, st.lists, st.lm])) return st;
  const regained = regainLists(st.lists, idx, st.li);
  const marks = isDated(st)
    ? reconcileLists(regained, idx, st.lm, st.li, now)
    : foundLists(regained, idx, now);
  const lists = kept(regained, st.lists);
  const lm = kept(marks.lm, st.lm);
  const li = kept(flagLists(marks.li, idx), st.li);
  listsOf.set(li, [rev, lists, lm]);
  return { lists, lm, li };
}

/**
 * Dates what was done on this television since the last time: maps and lists that changed are other objects then. To be
 * called after a gesture, after the catalogue changed and before waiting for the account, so that everything has its
 * own date and not that of the answer; and again right before `take`.
 */
export function stamp(before: TvRecords, view: TvView, now = Date.now()): TvRecords {
  const { rev, idx } = view;
  const st = isNew(idsOf, before.hidAt, [rev]) ? current(before, idx) : before;
  const { hidAt, shwAt } = stampHidden(st, view, now);
  const { lists, lm, li } = stampLists(st, view, now);
  const ren = regainRen(st.ren, idx, st.renK);
  const renK = flagRen(reconcileRen(ren, idx, st.renK, isDated(before) ? now : FOUND), idx);
  idsOf.set(hidAt, [rev]);
  return remember({ ...st, hidAt, shwAt, lists, lm, li, ren, renK, dated: true }, idx);
}

/** The records with the keys of all that they cite: the catalogue may lose the items. */
function remember(st: TvRecords, idx: KeyIndex): TvRecords {
  const cited = [st.tvLast, ...st.fav, ...st.tvh, ...st.lists.flatMap((l) => l.ids)];
  for (const marks of [st.favAt, st.favDel, st.histDel, st.sp, st.ren]) cited.push(...Object.keys(marks));
  for (const p of Object.values(st.pos)) cited.push(p?.sid || p?.m?.id || "");
  return { ...st, ks: keysOf(cited, idx) };
}

/**
 * The file with the profiles of this television that it lacks, and those that were changed here. The one that every
 * television begins with is nobody's until it is changed.
 */
function laid(st: TvRecords, file?: SyncDoc | null): SyncDoc | null | undefined {
  const first = entryText(DEF_PROFILE);
  const mine = st.profiles?.filter((p) => p.kidsAt || entryText(p) !== first);
  return file && { ...file, profiles: layProfiles(file.profiles, mine, st.edited) };
}

/** The file as far as it concerns this television: its profile, and the names that all profiles share. */
function own(st: TvRecords, file?: SyncDoc | null): SyncDoc | null | undefined {
  if (!file) return file;
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(file.data))
    data[id] = id === followed(st) ? d : { renK: d.renK, grenK: d.grenK };
  return { ...file, data };
}

/** The records with what the account's file says. It stops now and then: what is done here meanwhile isn't in it. */
export function* taking(
  st: TvRecords,
  file: SyncDoc | null | undefined,
  { rev, idx, nameOf }: TvView,
  now = Date.now(),
): Generator<void, Applied & { st: TvRecords }> {
  const merged = merge(snapshot(st, nameOf, idx), own(st, laid(st, file)), idx, now);
  yield;
  const applied = applyTo(st, merged, idx);
  yield;
  const next = { ...st, ...applied.st };
  next.ren = applyRen(st.ren, idx, next.renK);
  next.renK = flagRen(next.renK, idx);
  next.li = flagLists(next.li, idx);
  // What is hidden now is what these say.
  hidesOf.set(next.hidAt, [rev, next.tvHid, next.tvHidK, next.shwAt]);
  const has = (id: ItemId) => idx.has(id);
  if (applied.lastFrom && has(applied.lastFrom.id)) next.tvLast = applied.lastFrom.id;
  // Another device had it forgotten.
  else if (st.tvh.includes(st.tvLast) && !next.tvh.includes(st.tvLast))
    next.tvLast = next.tvh.find(has) ?? "";
  return { ...applied, st: remember(current(next, idx), idx) };
}

export const take = (...from: Parameters<typeof taking>): Applied & { st: TvRecords } =>
  finish(taking(...from));

/** The records once the account holds `doc`: a profile that was changed again since waits for the next time. */
export function wrote(st: TvRecords, doc: Profiles): TvRecords {
  const held = new Set(doc.profiles.map(entryText));
  const edited = st.edited.filter((id) => st.profiles?.some((p) => p.id === id && !held.has(entryText(p))));
  return { ...st, edited };
}

/** What the television writes after that. */
export function written(
  st: TvRecords,
  file: SyncDoc | null | undefined,
  { idx, nameOf }: TvView,
  now = Date.now(),
): SyncDoc {
  const { profiles, data } = merge(snapshot(st, nameOf, idx), own(st, laid(st, file)), idx, now);
  const settled = bare<ProfileData>();
  for (const [id, d] of Object.entries(data)) if (id === followed(st)) settled[id] = settle(d, idx);
  const doc = toDoc({ profiles, data: settled }, file, idx, now);
  const gone = goneProfiles(profiles);
  return { ...doc, data: without({ ...file?.data, ...doc.data }, (id) => gone.has(id)) };
}
