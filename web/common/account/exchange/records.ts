import { FOUND } from "../../../js/lib/gestures";
import { bare, same } from "../../../js/lib/objects";
import { goneProfiles } from "../../../js/lib/profile";
import {
  flagLists,
  flagRen,
  foundLists,
  type HideMarks,
  isHidden,
  reconcile,
  reconcileLists,
  reconcileRen,
  regainLists,
  regainRen,
} from "../../../js/lib/synchide";
import {
  delocalize,
  type KeyIndex,
  keysHere,
  localize,
  presentNames,
  settle,
  tells,
} from "../../../js/lib/synckeys";
import { adds, layProfiles, mergeAll } from "../../../js/lib/syncmerge";
import { isNew, type Memo } from "../../../js/lib/whennew";
import type { FavList, ItemId } from "../../../js/types/catalog";
import type { ResumePoint } from "../../../js/types/playback";
import type { ListItems, ListNames, RenameMarks } from "../../../js/types/state";
import type { PortableKey, ProfileData, Profiles } from "../../../js/types/sync";

/*
 * The records of a profile, in whatever shape a device keeps them: how gestures get their dates, and what of them the
 * account's document lacks. Nothing here waits, and nothing here knows a page.
 */

/** The catalogue as records see it. */
export interface Shelf {
  /** Another value whenever the catalogue or the trash has changed. */
  rev: unknown;
  /** The catalogue's index, with the `ks` of the records remembered. */
  idx: KeyIndex;
}

/** What is compared with its marks, and the marks: none until something is dated. All are replaced, never changed. */
export interface Marked extends Partial<HideMarks> {
  lists?: FavList[];
  lm?: ListNames;
  li?: ListItems;
}

/** A device at the moment when a profile's gestures are dated. */
export interface Sight extends Shelf {
  now: number;
  /** Brings all that the records cite to the present ids and keys of the items. */
  settle(): void;
  /** Marks of what is hidden here. */
  hidden(): ReadonlySet<string>;
  /** Whether it could be hidden here: what this device doesn't know, nobody has shown again. */
  known(mark: string): boolean;
  /** All that these are worked out from, besides the catalogue. */
  from: readonly unknown[];
}

// With tens of thousands of marks, each is looked at when there is something new.
const [ids, hides, lists]: [Memo, Memo, Memo] = [new WeakMap(), new WeakMap(), new WeakMap()];
const hidesBy = ({ shwAt }: Marked, { rev, from }: Sight) => [rev, shwAt, ...from];
const listsBy = ({ lists = [], lm }: Marked, { rev }: Shelf) => [
  rev,
  lm,
  ...lists.flatMap((l) => [l.id, l.name, l.ids, l.ids?.length]),
];

/** What says the same stays the same object: by that it is known the next time. */
const kept = <T>(next: T, before: T): T => (same(next, before) ? before : next);

function dateHidden(r: Marked, at: Sight): void {
  if (!isNew(hides, r.hidAt, hidesBy(r, at))) return;
  const since = r.hidAt || r.shwAt ? at.now : FOUND;
  Object.assign(r, reconcile(at.hidden(), at.known, r.hidAt, r.shwAt, since));
  hides.set(r.hidAt!, hidesBy(r, at));
}

function dateLists(r: Marked, at: Sight): void {
  if (!isNew(lists, r.li, listsBy(r, at))) return;
  const { idx, now } = at;
  const before = r.lists ?? [];
  const all = regainLists(before, idx, r.li);
  const marks = r.lm || r.li ? reconcileLists(all, idx, r.lm, r.li, now) : foundLists(all, idx, now);
  // Each stays the object that it is: somebody may be changing it right now.
  const dated = all.map((l) => {
    if (!l.moved) return l;
    const { moved, ...list } = l;
    return list;
  });
  r.lists = dated.some((l, i) => l !== before[i]) ? dated : before;
  r.lm = kept(marks.lm, r.lm);
  r.li = kept(flagLists(marks.li, idx), r.li);
  lists.set(r.li!, listsBy(r, at));
}

/**
 * Dates what was done to a profile's records since the last time, with a stop after each piece. Each is whole by
 * itself: what is done in between is found the next time. The device is looked at anew for each.
 */
export function* dating(r: Marked, see: () => Sight): Generator<void, void> {
  const { rev, idx, settle } = see();
  if (isNew(ids, r.hidAt, [rev])) {
    settle();
    const { hidAt, shwAt, li } = r;
    for (const [k, marks] of Object.entries(keysHere({ hidAt, shwAt, li }, idx)))
      if (marks) Object.assign(r, { [k]: marks });
  }
  yield;
  dateHidden(r, see());
  ids.set(r.hidAt!, [rev]);
  yield;
  dateLists(r, see());
  yield;
}

/**
 * Keys of hidden items as the items have them here. What came back may have been shown elsewhere, under another token:
 * then it isn't hidden any more.
 */
export function hiddenNow(keys: PortableKey[], marks: Partial<HideMarks>, idx: KeyIndex): PortableKey[] {
  const here = (key: PortableKey) => (key.startsWith("U|") && idx.here(key)) || key;
  if (keys.every((key) => here(key) === key)) return keys;
  const { hidAt, shwAt } = keysHere(marks, idx);
  const stays = (key: PortableKey) =>
    here(key) === key ||
    !isHidden(`C|${key}`, marks.hidAt, marks.shwAt) ||
    isHidden(`C|${here(key)}`, hidAt, shwAt);
  return [...new Set(keys.filter(stays).map(here))];
}

/** Notes that nothing is to be found among the hidden things as they are now: they were made of these marks. */
export function noteHidden(r: Marked, at: Sight): void {
  ids.set(r.hidAt!, [at.rev]);
  hides.set(r.hidAt!, hidesBy(r, at));
}

/** The same for the lists. */
export const noteLists = (r: Marked, at: Sight): unknown => lists.set(r.li!, listsBy(r, at));

/** Names of items by their present ids, and the marks of these names. `dated`: what is done here has its dates. */
export function dateNames(
  names: Readonly<Record<ItemId, string>>,
  marks: RenameMarks | undefined,
  idx: KeyIndex,
  now: number,
  dated = !!marks,
): { ren: Record<ItemId, string>; renK: RenameMarks } {
  const { renK } = keysHere({ renK: marks }, idx);
  const ren = regainRen(presentNames(names, idx), idx, renK);
  return { ren, renK: flagRen(reconcileRen(ren, idx, renK, dated ? now : FOUND), idx) };
}

/** Resume points as they are kept now: older versions stored the seconds alone. */
export function points(
  pos: Readonly<Record<string, ResumePoint | number>> = {},
): Record<string, ResumePoint> {
  const out = bare<ResumePoint>();
  for (const [url, p] of Object.entries(pos))
    if (p != null) out[url] = typeof p === "number" ? { t: p, d: 0, at: 0 } : p;
  return out;
}

/** The items that a profile's records cite. */
export function* cited({ fav = [], lists = [], hist = [], pos, ...d }: ProfileData): Generator<ItemId> {
  yield* fav;
  for (const { ids } of lists) yield* ids ?? [];
  for (const { id } of hist) yield id;
  for (const marks of [d.favAt, d.favDel, d.histDel]) yield* Object.keys(marks ?? {});
  for (const url in pos) yield pos[url]?.sid || pos[url]?.m?.id || "";
}

/** What a device knows of some profiles, as the account would hold it. */
export interface Mine extends Profiles {
  /** The profiles that were changed here: an entry is the account's until then. */
  edited: readonly string[];
  idx: KeyIndex;
}

/** The account's document, as it was `read`, with what a device knows. It stops now and then. */
export function* written(
  { profiles: mine, data: known, edited, idx }: Mine,
  read: Profiles | null | undefined,
  now = Date.now(),
): Generator<void, Profiles> {
  const data = bare(read?.data);
  for (const [id, d] of Object.entries(known)) {
    const held = read?.data[id];
    const theirs = held && localize(held, idx);
    yield;
    if (theirs && !adds(d, theirs) && !tells(d, theirs)) continue;
    yield;
    const remote = { data: theirs ? { [id]: theirs } : {} };
    const merged = mergeAll({ profiles: [], data: { [id]: d } }, remote, now);
    yield;
    data[id] = delocalize(settle(merged.data[id]!, idx), idx, held);
  }
  const profiles = layProfiles(read?.profiles, mine, edited);
  for (const gone of goneProfiles(profiles)) delete data[gone];
  return { profiles, data };
}
