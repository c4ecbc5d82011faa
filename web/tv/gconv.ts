import { dateOf } from "../js/lib/gestures";
import { bare, same, sameSet } from "../js/lib/objects";
import { UNNAMED } from "../js/lib/profile";
import { epIdOf } from "../js/lib/resume";
import { applyLists, hiddenKeys, legacyHg, parseG, TYPES, unflag } from "../js/lib/synchide";
import { delocalize, type KeyIndex, localize, withKeys } from "../js/lib/synckeys";
import { isForgotten, mergeAll, mergeNames, POS_MAX } from "../js/lib/syncmerge";
import type { FavList, ItemId, ItemType } from "../js/types/catalog";
import type { HistoryEntry, ResumePoint } from "../js/types/playback";
import type { SeriesMarks } from "../js/types/series";
import type { DatedMarks, ListItems, ListNames, Profile, RenameMarks } from "../js/types/state";
import type { PortableKey, ProfileData, Profiles, SyncDoc } from "../js/types/sync";

/*
 * The television keeps what it watches in shapes of its own and follows one profile of the account. Here its records
 * become that profile's, and back. Nothing given is changed.
 */

/** What the television shares, as its state and options hold it. */
export interface TvSyncState {
  fav: ItemId[];
  lists: FavList[];
  pos: Record<string, ResumePoint>;
  /** Series in progress. */
  sp: SeriesMarks;
  /** Recent channels, newest first; when each was watched, and when the list last changed. */
  tvh: ItemId[];
  tvhT: DatedMarks;
  tvhAt: number;
  favAt: DatedMarks;
  favDel: DatedMarks;
  favOrd?: number;
  posDel: DatedMarks;
  histDel: DatedMarks;
  /** The profile that is followed, and the account's profiles as last received. */
  prof: string;
  profiles?: Profile[];
  hidAt: DatedMarks;
  shwAt: DatedMarks;
  tvHid: Partial<Record<ItemType, string[]>>;
  tvHidK: PortableKey[];
  renK: RenameMarks;
  grenK: RenameMarks;
  lm: ListNames;
  li: ListItems;
}

export const DEF_PROFILE: Readonly<Profile> = { id: "p0", name: UNNAMED, color: "#ff8a3d", kids: false };
const MAX_TVH = 30;
/** What lies between recent channels that were never dated. */
const STEP = 1000;

/** What the television calls an item. */
export type NameOf = (id: ItemId) => { n: string; logo: string } | undefined;

/** The id of that profile. */
export const followed = (st: Pick<TvSyncState, "prof">): string => st.prof || DEF_PROFILE.id;
const removedAt = (marks: DatedMarks | undefined, key: string, at: unknown): boolean =>
  !!marks && key in marks && dateOf(marks[key]) >= dateOf(at);

// To the account

function seriesOf(url: string, p: ResumePoint, sp: SeriesMarks, nameOf?: NameOf): ResumePoint["m"] {
  const id = p.sid || p.m?.id;
  if (!id) return p.m;
  const item = nameOf?.(id);
  const m: ResumePoint["m"] = { ...p.m, id, n: item?.n || p.m?.n || "", logo: item?.logo || p.m?.logo || "" };
  const ep = Object.hasOwn(sp, id) && sp[id]?.ep?.url === url ? sp[id].ep : undefined;
  if (ep?.s) m["s"] = ep.s;
  if (ep?.n) m["e"] = ep.n;
  if (ep?.title) m["et"] = ep.title;
  return m;
}

function posOf({ pos, posDel, sp }: TvSyncState, nameOf?: NameOf): Record<string, ResumePoint> {
  const out = bare<ResumePoint>();
  for (const [url, p] of Object.entries(pos)) {
    if (!p || !/^https?:\/\//i.test(url) || removedAt(posDel, url, p.at)) continue;
    const m = seriesOf(url, p, sp, nameOf);
    out[url] = { t: Math.floor(p.t) || 0, d: Math.floor(p.d) || 0, at: p.at || 0, ...(m && { m }) };
  }
  return out;
}

/** Its recent channels with their dates. */
export const histOf = ({ tvh, tvhT, tvhAt }: TvSyncState, nameOf?: NameOf): HistoryEntry[] =>
  tvh.map((id, i) => {
    const n = nameOf?.(id)?.n;
    return { id, at: tvhT[id] || Math.max(0, (tvhAt || 0) - i * STEP), ...(n && { n }) };
  });

/** This television alone, as the account would hold it. */
export function snapshot(st: TvSyncState, nameOf?: NameOf, idx?: KeyIndex | null): Profiles {
  const hist = histOf(st, nameOf);
  const d: ProfileData = {
    fav: [...st.fav],
    lists: st.lists.map((l) => ({ ...l, ids: [...(l.ids ?? [])] })),
    pos: posOf(st, nameOf),
    favAt: st.favAt,
    favDel: st.favDel,
    ...(st.favOrd && { favOrd: st.favOrd }),
    posDel: st.posDel,
    hist,
    histDel: st.histDel,
  };
  if (st.renK) d.renK = unflag(st.renK);
  if (st.grenK) d.grenK = st.grenK;
  if (st.lm) Object.assign(d, { lm: st.lm, li: unflag(st.li) });
  if (st.hidAt || st.shwAt)
    Object.assign(d, { hidAt: st.hidAt ?? {}, shwAt: st.shwAt ?? {}, hg: legacyHg(st.hidAt, st.shwAt) });
  if (hist[0]) d.last = { id: hist[0].id, at: hist[0].at };
  return {
    profiles: st.profiles?.length ? st.profiles : [DEF_PROFILE],
    data: { [followed(st)]: withKeys(d, idx) },
  };
}

/** The television's snapshot joined with the account's file, of which nothing is lost. The file lists the profiles. */
export function merge(
  local: Profiles,
  remote?: Partial<SyncDoc> | null,
  idx?: KeyIndex | null,
  now = Date.now(),
): Profiles {
  if (remote?.v !== 1 || !remote.data) return local;
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(remote.data)) data[id] = localize(d, idx);
  const profiles = remote.profiles?.length ? remote.profiles : local.profiles;
  const all = mergeAll({ profiles, data: local.data }, { data }, now);
  return all.profiles.length ? all : { ...all, profiles: [DEF_PROFILE] };
}

/** What the television writes: its merged record, in the ids that the file uses already. */
export function toDoc(
  merged: Profiles,
  remote?: Partial<SyncDoc> | null,
  idx?: KeyIndex | null,
  now = Date.now(),
): SyncDoc {
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(merged.data)) data[id] = delocalize(d, idx, remote?.data?.[id]);
  return { v: 1, at: now, app: "vyn-tv", profiles: merged.profiles, data };
}

// From the account

/** The television's state after a merge. */
export interface Applied {
  st: TvSyncState;
  /** Something that the television shows is different. */
  changed: boolean;
  /** A channel watched later on another device. */
  lastFrom?: HistoryEntry;
}

function takePos(st: TvSyncState, d: ProfileData): boolean {
  let changed = false;
  for (const url of Object.keys(st.posDel)) {
    const p = st.pos[url];
    if (!p || !removedAt(st.posDel, url, p.at)) continue;
    delete st.pos[url];
    // The mark may name the next episode, which has no position yet.
    const mark = p.sid ? st.sp[p.sid] : undefined;
    if (mark && (mark.ep?.url === url || dateOf(mark.at) <= dateOf(st.posDel[url]))) delete st.sp[p.sid!];
    changed = true;
  }
  for (const [url, p] of Object.entries(d.pos ?? {})) {
    const at = dateOf(p?.at);
    if (!p || removedAt(st.posDel, url, at)) continue;
    const sid = p.m?.id;
    const held = st.pos[url];
    // Of two points with one date every device takes the further one.
    if (!held || dateOf(held.at) < at || (dateOf(held.at) === at && held.t < p.t)) {
      st.pos[url] = { t: p.t, d: p.d, at, ...(p.m && { m: p.m }), ...(sid && { sid }) };
      changed = true;
    }
    if (!sid || (st.sp[sid] && dateOf(st.sp[sid].at) >= at)) continue;
    const { s, e, et } = p.m as { s?: number; e?: number; et?: string };
    // Others may send the episode alone.
    const known = st.sp[sid]?.ep.url === url ? st.sp[sid].ep : undefined;
    const ep = { s: s || known?.s || 0, n: e || known?.n || 0, title: et || known?.title || "" };
    st.sp[sid] = { at, ep: { id: epIdOf(url), url, ...ep } };
    changed = true;
  }
  const urls = Object.keys(st.pos);
  if (urls.length > POS_MAX) {
    urls.sort((x, y) => dateOf(st.pos[x]!.at) - dateOf(st.pos[y]!.at));
    for (const url of urls.slice(0, -POS_MAX)) delete st.pos[url];
  }
  return changed;
}

function takeHist(st: TvSyncState, d: ProfileData): Pick<Applied, "changed" | "lastFrom"> {
  const before = { first: st.tvh[0], ids: st.tvh, at: st.tvhT };
  let lastFrom: HistoryEntry | undefined;
  if (Array.isArray(d.hist)) {
    const dates = new Map<ItemId, number>();
    for (const h of d.hist) {
      const at = dateOf(h?.at);
      if (h?.id && at > (dates.get(h.id) ?? 0)) dates.set(h.id, at);
    }
    const recent = [...dates].sort(([, x], [, y]) => y - x).slice(0, MAX_TVH);
    st.tvh = recent.map(([id]) => id);
    st.tvhT = Object.assign(bare<number>(), Object.fromEntries(recent));
    const [first] = recent;
    if (first) {
      const [id, at] = first;
      st.tvhAt = at;
      if (id !== before.first && at !== before.at[id]) lastFrom = { id, at };
    }
  }
  // What older versions tell of the last channel only.
  const { last } = d;
  const at = dateOf(last?.at);
  if (last?.id && at > dateOf(st.tvhT[last.id]) && at > st.tvhAt && !isForgotten(last, st.histDel)) {
    st.tvh = [last.id, ...st.tvh.filter((id) => id !== last.id)].slice(0, MAX_TVH);
    st.tvhT = { ...st.tvhT, [last.id]: at };
    st.tvhAt = at;
    if (last.id !== before.first) lastFrom = last;
  }
  return { changed: !same(st.tvh, before.ids), ...(lastFrom && { lastFrom }) };
}

function takeHidden(st: TvSyncState, d: ProfileData): boolean {
  if (!d.hidAt && !d.shwAt) return false;
  const groups: Record<ItemType, string[]> = { live: [], film: [], serie: [] };
  const items: PortableKey[] = [];
  for (const key of hiddenKeys(d.hidAt, d.shwAt)) {
    const g = parseG(key);
    const type = TYPES.find((t) => t === g?.t);
    if (g && type) groups[type].push(g.name);
    else if (key.startsWith("C|")) items.push(key.slice(2));
  }
  // What is the same stays the same object: with tens of thousands, nobody wants to compare them again.
  const changed = {
    ...(TYPES.some((t) => !sameSet(groups[t], st.tvHid[t])) && { tvHid: groups }),
    ...(!sameSet(items, st.tvHidK) && { tvHidK: items }),
  };
  Object.assign(st, changed);
  return Object.keys(changed).length > 0;
}

/** The state with what the merged record says of the profile that the television follows. */
export function applyTo(old: TvSyncState, merged: Profiles, idx?: KeyIndex | null): Applied {
  const d = merged.data[followed(old)] ?? {};
  const st: TvSyncState = {
    ...old,
    fav: [...(d.fav ?? old.fav)],
    pos: bare(old.pos),
    sp: bare(old.sp),
    tvhAt: old.tvhAt || 0,
    favAt: d.favAt ?? old.favAt,
    favDel: d.favDel ?? old.favDel,
    ...(d.favOrd && { favOrd: d.favOrd }),
    posDel: d.posDel ?? old.posDel,
    histDel: d.histDel ?? old.histDel,
    hidAt: d.hidAt ?? old.hidAt,
    shwAt: d.shwAt ?? old.shwAt,
    profiles: merged.profiles ?? old.profiles,
    renK: mergeNames(old.renK, merged.data, "renK"),
    grenK: mergeNames(old.grenK, merged.data, "grenK"),
  };
  if (d.lm && idx)
    Object.assign(st, { lists: applyLists(d.lm, d.li, idx, old.lists), lm: d.lm, li: d.li ?? {} });
  else if (d.lists) st.lists = d.lists.map((l) => ({ ...l, ids: [...(l.ids ?? [])] }));
  const hist = takeHist(st, d);
  const changes = [
    !same(st.fav, old.fav),
    !same(st.lists, old.lists),
    takePos(st, d),
    hist.changed,
    takeHidden(st, d),
  ];
  return { ...hist, st, changed: changes.includes(true) };
}
