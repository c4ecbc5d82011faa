import {
  cited,
  dateNames,
  dating,
  hiddenNow,
  noteHidden,
  noteLists,
  points,
  type Shelf,
  type Sight,
} from "../../common/account/exchange/records";
import type { Standing } from "../../common/account/exchange/run";
import { dateOf } from "../lib/gestures";
import { alike, bare, same, sameSet } from "../lib/objects";
import { dropGone, entryText, profileOf, profilesBack, UNNAMED } from "../lib/profile";
import { finish } from "../lib/steps";
import { type KeyOf, profileBack, valued } from "../lib/syncback";
import {
  applyLists,
  applyRen,
  flagLists,
  flagRen,
  gKey,
  type HideMarks,
  hiddenKeys,
  isHidden,
  legacyHg,
  parseG,
  unflag,
} from "../lib/synchide";
import { hasLate, type KeyIndex, keysOf, localize, presentId, settle, withKeys } from "../lib/synckeys";
import { ALL, adds, isForgotten, isTitle, mergeAll, mergeNames } from "../lib/syncmerge";
import type { ItemId } from "../types/catalog";
import type { HistoryEntry } from "../types/playback";
import type { FeatureState, ParkedProfile, Profile, ProfileRecords } from "../types/state";
import type { ProfileData, Profiles, SyncDoc, SyncTransport } from "../types/sync";

/** How many recent channels a PC or phone tells the others. */
const HIST_SYNC = 40;

/**
 * What of the state of a PC or phone takes part in a run. The records of the active profile stand at the top, those
 * of the others in `pd`. The functions below change it in place and never wait: between two of their lines nobody
 * presses a key.
 */
export interface PcRecords
  extends ProfileRecords,
    Pick<FeatureState, "renAt" | "grenK" | "ks" | "profK" | "profF" | "profGone"> {
  ren: Record<ItemId, string>;
  profiles: Profile[];
  prof: string;
  pd: Record<string, ParkedProfile>;
}

/** The last live channel of the active profile, which the state keeps among its options. */
export interface LastChannel {
  lastId: ItemId | null;
  lastAt: number;
}

export interface PcView extends Shelf {
  /** Marks of what the trash hides. */
  trash: ReadonlySet<string>;
  /** Whether catalogue or trash have what a mark names; categories by the provider's name. */
  known(key: string): boolean;
  /** The provider's names of the categories of a type that are shown under `name`. */
  ownNames(type: string, name: string): readonly string[];
  item(id: ItemId): { n: string; live: boolean } | undefined;
}

type Place = SyncTransport["id"];

/** Where the entries of the profiles are kept as each place holds them: what one says is news to the other. */
const ENTRIES = { gdrive: "profK", folder: "profF" } as const satisfies Record<Place, keyof PcRecords>;

/** Kinds of records that this device keeps as they are. */
export type Refused = Partial<Record<"fav" | "pos" | "hist" | "ren", boolean>>;

/** The records of every profile, the active one last. */
function* records(S: PcRecords): Generator<[id: string, r: ParkedProfile]> {
  for (const [id, parked] of Object.entries(S.pd)) if (parked && id !== S.prof) yield [id, parked];
  yield [S.prof, S];
}

/** The name under which a category is shown here. Between devices it goes by the provider's. */
const shownName = (S: PcRecords, name: string): string =>
  (S.grenK && Object.hasOwn(S.grenK, name) && S.grenK[name]![0]) || name;

/** The marks of the categories that are shown as one; none when they aren't here to be told from each other. */
function marksOf(S: PcRecords, type: string, name: string, view: PcView): string[] {
  const own = view.ownNames(type, name);
  const given = !own.length && Object.values(S.grenK ?? {}).some((mark) => mark[0] === name);
  return (own.length || given ? own : [name]).map((n) => gKey(type, n));
}

/** Brings the items of a profile's records to their present ids and keys. */
function refresh(r: ParkedProfile, idx: KeyIndex): void {
  const { fav, favAt, favDel, histDel, lists, hist } = r;
  const d = settle({ fav, favAt, favDel, histDel, lists, hist, pos: points(r.pos) } as ProfileData, idx);
  for (const [k, v] of Object.entries(d)) if (v !== undefined) Object.assign(r, { [k]: v });
  if (r.hidK) r.hidK = hiddenNow(r.hidK, r, idx);
}

function hiddenHere(S: PcRecords, r: ParkedProfile, view: PcView): Set<string> {
  const hidden = new Set((r.hidK ?? []).map((key) => `C|${key}`));
  for (const key of r.hg ?? []) {
    const g = parseG(`G|${key}`);
    if (g) for (const mark of marksOf(S, g.t, g.name, view)) hidden.add(mark);
  }
  if (r === S) for (const key of view.trash) hidden.add(key);
  return hidden;
}

/** A profile's records as they are to be dated. */
const sight = (S: PcRecords, r: ParkedProfile, view: PcView, now = 0): Sight => ({
  ...{ rev: view.rev, idx: view.idx, now },
  settle: () => refresh(r, view.idx),
  hidden: () => hiddenHere(S, r, view),
  known(key) {
    // The trash belongs to the device: what lies in it says nothing of the other profiles.
    if (!view.known(key) || (r !== S && view.trash.has(key))) return false;
    const g = parseG(key);
    // A category that is shown with others can't be hidden here alone.
    return (
      !g || marksOf(S, g.t, shownName(S, g.name), view).every((mark) => isHidden(mark, r.hidAt, r.shwAt))
    );
  },
  from: [r === S, S.grenK, r.hidK, r.hidK?.length, r.hg, r.hg?.length],
});

/**
 * Dates what was done on this device since the last time, with a stop after each piece; the rest is asked anew then.
 * To be done after a gesture, after the catalogue changed and before waiting for the account, so that everything has its
 * own date and not that of the answer; and again right before `take`. Answers the last channel under its present id.
 */
export function* stamping(
  S: PcRecords,
  last: () => LastChannel,
  view: () => PcView,
  now: () => number,
): Generator<void, LastChannel> {
  for (const [, r] of records(S)) yield* dating(r, () => sight(S, r, view(), now()));
  const { idx } = view();
  const { ren, renK } = dateNames(S.ren, S.renAt, idx, now());
  Object.assign(S, { ren, renAt: renK });
  for (const k of Object.values(ENTRIES)) {
    const held = bare(S[k]);
    for (const p of S.profiles) held[p.id] ??= entryText(p);
    if (!alike(held, S[k])) S[k] = held;
  }
  const { lastId, lastAt } = last();
  const present = { lastId: lastId && presentId(lastId, idx), lastAt };
  remember(S, present, view());
  return present;
}

/** The same at once. */
export const stamp = (S: PcRecords, last: LastChannel, view: PcView, now = Date.now()): LastChannel => {
  const [then, here, at] = [() => last, () => view, () => now];
  return finish(stamping(S, then, here, at));
};

/** Keeps the keys of all that the records cite: the catalogue may lose the items. */
function remember(S: PcRecords, last: LastChannel, { idx }: PcView): void {
  const ids = new Set([last.lastId ?? "", ...Object.keys(S.ren)]);
  for (const [, r] of records(S)) {
    ids.add(r.lastId ?? "");
    for (const id of cited(r as ProfileData)) ids.add(id);
  }
  const ks = keysOf(ids, idx);
  if (!alike(ks, S.ks)) S.ks = ks;
}

/** What stands in the records, by the change to tell when it is different. */
export function standing(S: PcRecords, last: LastChannel): Standing {
  const text = JSON.stringify;
  const marks: unknown[] = [S.renAt, text(S.profGone)];
  const parked: unknown[] = [];
  for (const [id, r] of records(S)) {
    marks.push(id, r.hidAt, r.shwAt, r.lm, r.li, text([r.favAt, r.favDel, r.favOrd, r.posDel, r.histDel]));
    if (r !== S) parked.push(r.hidK, text([id, r.fav, r.lists, r.pos, r.hist, r.hg, r.lastId, r.lastAt]));
  }
  const fav = [text([S.fav, S.lists])];
  return {
    profile: [text(S.profiles.map(profileOf))],
    catalogue: [S.hidK, text([S.hg, S.ren]), S.grenK],
    ...{ fav, lists: fav },
    history: [text([S.pos, S.hist, last])],
    parked,
    marks,
  };
}

/** Dates what a backup has brought back, once it stands in the place of `before`. */
export function revive(S: PcRecords, before: PcRecords, now: number, keyOf: KeyOf): void {
  // Who never shared anything has no removals that others know of.
  if (!before.hidAt) return;
  const replaced = new Map(records(before));
  for (const [id, r] of records(S)) {
    const was = replaced.get(id);
    if (!was) continue;
    // A file from before the account has no marks. What hides nothing may be of a device that hides elsewhere.
    const hidAt = r.hidAt ?? (r.hg?.length || r.hidK?.length ? {} : undefined);
    const d = { ...r, pos: points(r.pos), ...(hidAt && { hidAt }) };
    Object.assign(r, profileBack(d, { ...was, pos: {} }, now, keyOf));
  }
  S.renAt = valued(S.renAt, before.renAt, now);
  S.grenK = valued(S.grenK, before.grenK, now);
  // Names and faces too: what they are now was changed by it.
  for (const k of Object.values(ENTRIES)) S[k] = before[k];
  S.profiles = profilesBack([...S.profiles, ...(S.profGone ?? [])], before.profGone ?? [], now);
  dropGone(S);
}

/** The profiles that have records here, the active one last. */
export const held = (S: PcRecords): string[] => Array.from(records(S), ([id]) => id);

/** This device alone, as the account would hold it, with the records of all profiles or of those in `only`. */
export function local(S: PcRecords, last: LastChannel, view: PcView, only?: readonly string[]): Profiles {
  const data = bare<ProfileData>();
  for (const [id, r] of records(S)) {
    if (only && !only.includes(id)) continue;
    const { lastId, lastAt } = id === S.prof ? last : r;
    const hist = (r.hist ?? []).flatMap((h): HistoryEntry[] => {
      const item = view.item(h.id);
      const n = item?.n || h.n;
      return item && !item.live ? [] : [{ id: h.id, at: h.at || 0, ...(n && { n }), ...(h.k && { k: h.k }) }];
    });
    const d: ProfileData = {
      ...{ fav: r.fav ?? [], favAt: r.favAt ?? {}, favDel: r.favDel ?? {} },
      ...(r.favOrd && { favOrd: r.favOrd }),
      ...{ lists: r.lists ?? [], lm: r.lm ?? {}, li: unflag(r.li) },
      ...{ pos: points(r.pos), posDel: r.posDel ?? {} },
      ...{ hist: hist.slice(0, HIST_SYNC), histDel: r.histDel ?? {} },
      ...{ hidAt: r.hidAt ?? {}, shwAt: r.shwAt ?? {} },
      hg: r.hidAt ? legacyHg(r.hidAt, r.shwAt) : (r.hg ?? []),
      ...{ renK: unflag(S.renAt), grenK: unflag(S.grenK) },
      last: lastId ? { id: lastId, at: lastAt || 0 } : null,
    };
    data[id] = withKeys(d, view.idx);
  }
  return { profiles: [...S.profiles, ...(S.profGone ?? [])].map(profileOf), data };
}

/** Profiles that were changed here, until the account has them so, or the folder. */
export function edited(S: PcRecords, place: Place = "gdrive"): string[] {
  const held = S[ENTRIES[place]];
  return S.profiles.flatMap((p) => ([undefined, entryText(p)].includes(held?.[p.id]) ? [] : p.id));
}

/** The account's file with its items under their ids here. */
export function localizeDoc<D extends Partial<SyncDoc>>(doc: D, idx: KeyIndex): D {
  if (!doc.data) return doc;
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(doc.data)) data[id] = localize(d, idx);
  return { ...doc, data };
}

/** A file with one profile's records only, to go through one after the other. */
export const part = <D extends Profiles>(file: D, id: string): D => ({
  ...file,
  data: file.data[id] ? { [id]: file.data[id] } : {},
});

export interface Taking {
  refused?: Refused;
  histMax: number;
  /** Where the file lies. */
  from?: Place | undefined;
  /** Whoever writes there gave no code: those who are children here stay so. */
  anybody?: boolean;
  /** Gives the categories their names, once `grenK` has changed. */
  applyGren(): void;
}

export interface Taken {
  last: LastChannel;
  /** The last channel, when another device watched it. */
  elsewhere?: HistoryEntry;
  /** Marks of what lies in the trash here and was shown again elsewhere. */
  restore: string[];
}

/**
 * Works out what the records and the account's file (in the ids used here) say together. A file with some of its
 * profiles' records changes only these. It stops now and then, and changes nothing: that does the function that it
 * ends with, to be called while the records stand as they stood at the beginning.
 */
export function* taking(
  S: PcRecords,
  last: LastChannel,
  file: Profiles,
  view: PcView,
  how: Taking,
  now = Date.now(),
): Generator<void, () => Taken> {
  const { idx } = view;
  const mine = local(S, last, view, Object.keys(file.data));
  const news = Object.entries(file.data).filter(([id, d]) => {
    const held = mine.data[id] ?? {};
    return adds(d, held) || hasLate(held, d, idx);
  });
  yield;
  const merged = mergeAll(mine, { profiles: file.profiles, data: Object.fromEntries(news) }, now);
  yield;
  const records = bare<ProfileData>();
  for (const [id] of news) {
    // It is missing when the profile was removed.
    const d = merged.data[id] && settle(merged.data[id], idx);
    if (d) records[id] = { ...d, li: flagLists(d.li, idx) };
  }
  yield;
  return () => {
    takeNames(S, merged, view, how);
    takeProfiles(S, merged.profiles, file.profiles, how);
    return takeRecords(S, last, records, view, how);
  };
}

function takeNames(S: PcRecords, { data }: Profiles, view: PcView, { refused, applyGren }: Taking): void {
  if (refused?.ren) return;
  S.renAt = flagRen(mergeNames(S.renAt, data, "renK"), view.idx);
  S.ren = applyRen(S.ren, view.idx, S.renAt);
  const grenK = mergeNames(S.grenK, data, "grenK");
  if (same(grenK, S.grenK ?? {})) return;
  S.grenK = grenK;
  applyGren();
  // Two categories may have one name now: what was hidden of them is known by its marks alone.
  for (const [, r] of records(S)) if (r.hidAt) takeHidden(S, r, r, view);
}

function takeRecords(
  S: PcRecords,
  last: LastChannel,
  arrivals: Readonly<Record<string, ProfileData>>,
  view: PcView,
  { refused = {}, histMax }: Taking,
): Taken {
  const out: Taken = { last, restore: [] };
  for (const [id, d] of Object.entries(arrivals)) {
    const active = id === S.prof;
    const no = active ? refused : {};
    if (!active) S.pd = { ...S.pd, [id]: { hist: [], lastId: null, ...S.pd[id] } };
    const r: ParkedProfile = active ? S : S.pd[id]!;
    if (!no.fav) {
      const { fav, favAt, favDel, favOrd, lists, lm = {}, li } = d;
      const before = r.lists;
      Object.assign(r, { fav, favAt, favDel, ...(favOrd && { favOrd }), lists, lm, li });
      // The file may know of no gestures in lists.
      if (d.lm) {
        r.lists = applyLists(lm, li, view.idx, before);
        noteLists(r, sight(S, r, view));
      }
    }
    if (!no.pos) Object.assign(r, { pos: d.pos, posDel: d.posDel });
    takeHidden(S, r, d, view);
    if (active)
      for (const mark of view.trash)
        if (r.shwAt?.[mark] && !isHidden(mark, r.hidAt, r.shwAt)) out.restore.push(mark);
    if (no.hist) continue;
    const before = active ? last : { lastId: r.lastId ?? null, lastAt: r.lastAt || 0 };
    const next = takeHist(r, d, before, view, histMax);
    if (!active) Object.assign(r, next);
    else {
      out.last = next;
      if (next.lastId && next.lastId === d.last?.id && next.lastId !== last.lastId) out.elsewhere = d.last;
    }
  }
  remember(S, out.last, view);
  return out;
}

function takeProfiles(
  S: PcRecords,
  merged: readonly Profile[],
  theirs: readonly Profile[],
  { anybody, from }: Taking,
): void {
  const nameless = (p: Profile) =>
    p.name === UNNAMED && !p.lock && S.profiles.some((q) => q.id === p.id && q.name !== UNNAMED);
  // Where nobody has named or locked it yet, nothing is known of who it is.
  const own = new Set([...edited(S, from), ...theirs.filter(nameless).map((p) => p.id)]);
  // Each stays the object that it is: somebody may be changing it right now.
  S.profiles = merged.map((p) => {
    const here: Partial<Profile> = S.profiles.find((q) => q.id === p.id) ?? {};
    const { kids, kidsAt } = here;
    const said = (!own.has(p.id) && theirs.find((q) => q.id === p.id)) || p;
    return Object.assign(here, p, entryFor(here, said, from), anybody && kids && { kids, kidsAt });
  });
  dropGone(S);
  wrote(S, theirs, from, own);
}

/** What a place says of a profile that is `here`. Whoever writes to a folder gave no code: he takes no lock off. */
const entryFor = (here: Partial<Profile> | undefined, { name, color, av, lock }: Profile, from?: Place) => ({
  ...{ name, color, av },
  lock: !!lock || (from === "folder" && !!here?.lock),
});

/**
 * Notes how a place holds the profiles. To be called with those of each document written. A lock that it lacks is one
 * that it took off, unless the profile is among those changed here (`own`): then it hasn't heard of it yet.
 */
export function wrote(
  S: PcRecords,
  profiles: readonly Profile[],
  place: Place = "gdrive",
  own: ReadonlySet<string> = new Set(edited(S, place)),
): void {
  const k = ENTRIES[place];
  const held = bare(S[k]);
  for (const p of profiles) {
    const here = S.profiles.find((q) => q.id === p.id);
    if (here) held[p.id] = entryText(own.has(p.id) ? p : { ...p, ...entryFor(here, p, place) });
  }
  if (!alike(held, S[k])) S[k] = held;
}

function takeHidden(S: PcRecords, r: ParkedProfile, d: Partial<HideMarks>, view: PcView): void {
  const { hidAt = {}, shwAt = {} } = d;
  const groups = new Set<string>();
  const items: string[] = [];
  for (const key of hiddenKeys(hidAt, shwAt)) {
    if (key.startsWith("C|")) items.push(key.slice(2));
    const g = parseG(key);
    const name = g && shownName(S, g.name);
    if (g && name && marksOf(S, g.t, name, view).every((mark) => isHidden(mark, hidAt, shwAt)))
      groups.add(`${g.t}|${name}`);
  }
  Object.assign(r, { hidAt, shwAt, hg: [...groups] });
  // The same list as long as it holds the same keys: what is worked out from it stays.
  if (!sameSet(items, r.hidK)) r.hidK = items;
  // What is hidden now is what the marks say.
  noteHidden(r, sight(S, r, view));
}

function takeHist(
  r: ParkedProfile,
  d: ProfileData,
  last: LastChannel,
  view: PcView,
  histMax: number,
): LastChannel {
  const histDel = d.histDel ?? {};
  const forgotten = (id: ItemId, at: number, del = histDel) =>
    isForgotten({ id, at, k: view.idx.k(id) }, del);
  const stays = ({ id, k }: HistoryEntry) => view.item(id)?.live === false || isTitle(k ?? view.idx.k(id));
  // Titles stay when another device forgets all of its channels.
  const { [ALL]: _, ...single } = histDel;
  const mine = (r.hist ?? []).filter((h) => stays(h) && !forgotten(h.id, h.at, single));
  // Older versions had them travel, and come back beside the own ones.
  const own = new Map(mine.map((h) => [h.id, h])).values();
  const hist = [...(d.hist ?? []).filter((h) => !stays(h)), ...own]
    .sort((a, b) => dateOf(b.at) - dateOf(a.at))
    .slice(0, histMax);
  Object.assign(r, { hist, histDel });
  if (d.last?.id) return { lastId: d.last.id, lastAt: d.last.at || 0 };
  return last.lastId && forgotten(last.lastId, last.lastAt) ? { ...last, lastId: null } : last;
}
