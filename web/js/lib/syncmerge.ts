import type { FavList, ItemId } from "../types/catalog";
import type { HistoryEntry, ResumePoint } from "../types/playback";
import type { DatedMarks, ListNames, Profile, RenameMarks } from "../types/state";
import type { ProfileData, Profiles } from "../types/sync";
import { keepNewest } from "./cachegc";
import { after, dateOf, isPast, newest, overlay, without } from "./gestures";
import { bare } from "./objects";
import { goneProfiles } from "./profile";
import { legacyHg, mergeLists, mergeMarks, mergeRen } from "./synchide";
import { latestPlaces, placesIn } from "./synckeys";

/** How many resume points and recent channels outlive a merge. */
export const POS_MAX = 400;
export const HIST_MAX = 60;

const union = <T>(a: readonly T[] = [], b: readonly T[] = []): T[] => [...new Set([...a, ...b])];

/** Removals of both that are still remembered. */
const removals = (a: DatedMarks | undefined, b: DatedMarks | undefined, now: number): DatedMarks =>
  without(newest(a, b), (_, at) => isPast(at, now));

function mergePos(a: ProfileData, b: ProfileData, del: DatedMarks): Record<string, ResumePoint> {
  const later = (theirs: ResumePoint, mine?: ResumePoint) =>
    theirs && (!mine || dateOf(theirs.at) > dateOf(mine.at)) ? theirs : undefined;
  const out = without(
    overlay(a.pos, b.pos, later),
    (url, p) => !p || (url in del && dateOf(del[url]) >= dateOf(p.at)),
  );
  const urls = Object.keys(out);
  if (urls.length <= POS_MAX) return out;
  urls.sort((x, y) => dateOf(out[x]!.at) - dateOf(out[y]!.at));
  const oldest = new Set(urls.slice(0, -POS_MAX));
  return without(out, (url) => oldest.has(url));
}

/** Marks of removed positions: a playlist may bring new addresses for all that was begun with each load. */
export const DEL_MAX = 1000;

/**
 * Films and series stay in the history of the device where they were watched. The key of a playlist's film doesn't say so:
 * each face leaves those out itself.
 */
export const isTitle = (k?: string): boolean => /^[FS]\|/.test(k ?? "");

/** Under this mark every channel watched before its date is forgotten, also those that only the account lists. */
export const ALL = "|";

/** Whether a recent channel was taken out of the history since, under its id or its key, or with all others. */
export const isForgotten = ({ id, k, at }: HistoryEntry, del: DatedMarks): boolean =>
  [id, k, isTitle(k) ? "" : ALL].some((mark) => !!mark && mark in del && dateOf(del[mark]) >= dateOf(at));

/** An entry that a copy brings back: watched since it was taken out of the history, if it was. `k` is its key. */
export const regained = (h: HistoryEntry, del: DatedMarks = {}, k = h.k): HistoryEntry =>
  isForgotten({ ...h, k }, del) ? { ...h, at: after(dateOf(h.at), del[ALL], del[h.id], k && del[k]) } : h;

function mergeHist(a: ProfileData, b: ProfileData, del: DatedMarks): HistoryEntry[] {
  const out = new Map<ItemId, HistoryEntry>();
  for (const h of [...(a.hist ?? []), ...(b.hist ?? [])]) {
    if (!h?.id || isTitle(h.k) || isForgotten(h, del)) continue;
    const held = out.get(h.id);
    if (!held || dateOf(h.at) > dateOf(held.at)) out.set(h.id, { ...held, ...h });
  }
  return [...out.values()].sort((x, y) => dateOf(y.at) - dateOf(x.at)).slice(0, HIST_MAX);
}

/** For devices that know no `lm`: all others make their lists of `lm` and `li`. */
function mergeFavLists(a: readonly FavList[] = [], b: readonly FavList[] = []): FavList[] {
  const out = new Map<string, FavList>();
  for (const l of [...a, ...b]) {
    const held = out.get(l.id);
    out.set(l.id, { ...(held ?? l), ids: union(held?.ids, l.ids) });
  }
  return [...out.values()];
}

/** One profile of two devices: the latest gesture for each thing holds, and at equal dates what `a` says. */
export function mergeProfile(
  a: ProfileData | null | undefined,
  b: ProfileData | null | undefined,
  now = Date.now(),
): ProfileData {
  a ??= {};
  b ??= {};
  const out: ProfileData = { ...a };

  const favAt = newest(a.favAt, b.favAt);
  const favDel = removals(a.favDel, b.favDel, now);
  // A removal older than `KEPT` is gone from the marks: a device that was off for longer brings the favourite back.
  const isFav = (id: ItemId) => dateOf(favDel[id]) <= dateOf(favAt[id]);
  // The order in which somebody put them last. What it lacks follows as it stood.
  const [mine, theirs] = [dateOf(a.favOrd), dateOf(b.favOrd)];
  const all = theirs > mine ? union(b.fav, a.fav) : union(a.fav, b.fav);
  Object.assign(out, { favAt, favDel, fav: all.filter(isFav) });
  if (theirs > mine) out.favOrd = theirs;

  const newer = b.last?.id && (!a.last?.id || dateOf(b.last.at) > dateOf(a.last.at));
  out.last = (newer ? b.last : a.last) ?? null;

  if (a.hidAt || a.shwAt || b.hidAt || b.shwAt) {
    Object.assign(out, mergeMarks(a, b, now));
    out.hg = legacyHg(out.hidAt, out.shwAt);
  } else if (a.hg || b.hg) out.hg = union(a.hg, b.hg);

  out.lists = mergeFavLists(a.lists, b.lists);
  if (a.lm || b.lm) Object.assign(out, mergeLists(a, b));

  out.posDel = removals(a.posDel, b.posDel, now);
  if (Object.keys(out.posDel).length > DEL_MAX) keepNewest((out.posDel = bare(out.posDel)), DEL_MAX, dateOf);
  out.pos = mergePos(a, b, out.posDel);

  if (a.hist || b.hist || a.histDel || b.histDel) {
    out.histDel = removals(a.histDel, b.histDel, now);
    out.hist = mergeHist(a, b, out.histDel);
  }

  for (const f of ["renK", "grenK"] as const) if (a[f] || b[f]) out[f] = mergeRen(a[f], b[f]);
  // A channel keeps the name that the account was told first. Of where a playlist's entries are, the latest holds.
  const first = placesIn(b).filter(([id]) => !id.startsWith("@at|"));
  if (a.ks || b.ks) out.ks = latestPlaces(Object.assign(bare(b.ks), a.ks, Object.fromEntries(first)));
  return out;
}

/** What is compared of a mark: its date, and its value when the dates are equal. */
type Ranked = readonly [value: string | number, at: unknown, ...unknown[]];

const itself = <M extends Ranked>(mark: M): Ranked => mark;
const named = ({ n, at }: ListNames[string]): Ranked => [n, at];
const reached = ({ t, at }: ResumePoint): Ranked => [t, at];
const watched = ({ id, k, at }: HistoryEntry): Ranked => [k || id, at];
const lastIn = (d: ProfileData) => (d.last ? { last: d.last } : undefined);

/** The entries of `a`, with those of `b` that have the same date and a greater value. */
const concede = <T>(
  a: Record<string, T> | undefined,
  b: Record<string, T> | undefined,
  read: (v: T) => Ranked,
  join = (theirs: T, _: T): T => theirs,
): Record<string, T> | undefined =>
  a &&
  overlay(a, b, (theirs, mine) => {
    if (!theirs || !mine) return;
    const [[x, at], [y, since]] = [read(mine), read(theirs)];
    return y > x && dateOf(at) === dateOf(since) ? join(theirs, mine) : undefined;
  });

/**
 * `mergeProfile` keeps what is here when the dates are equal, so that two devices would differ for ever. Where they
 * do, the greater value holds on both.
 */
function conceding(a: ProfileData, b: ProfileData): ProfileData {
  return {
    ...a,
    renK: concede(a.renK, b.renK, itself),
    grenK: concede(a.grenK, b.grenK, itself),
    li: concede(a.li, b.li, itself),
    lm: concede(a.lm, b.lm, named, ({ n }, mine) => ({ ...mine, n })),
    pos: concede(a.pos, b.pos, reached),
    last: concede(lastIn(a), lastIn(b), watched)?.["last"],
  };
}

/** Whether `mine` has an entry that `theirs` lacks, has with an older date, or with a lesser value of the same date. */
function more<T>(
  mine: Readonly<Record<string, T>> | undefined,
  theirs: Readonly<Record<string, T>> | undefined,
  read: (v: T) => Ranked,
): boolean {
  if (mine === theirs) return false;
  for (const key in mine) {
    const held = theirs?.[key];
    if (held === undefined) return true;
    const [[value, at], [other, since]] = [read(mine[key]!), read(held)];
    if (dateOf(at) > dateOf(since) || (dateOf(at) === dateOf(since) && value > other)) return true;
  }
  return false;
}

/** Whether a record knows of a gesture that another doesn't. The order of things is none, but for the favourites'. */
export function adds(mine: ProfileData, theirs: ProfileData): boolean {
  if (mine === theirs) return false;
  const none = {};
  const dates = (f: "favAt" | "favDel" | "hidAt" | "shwAt" | "posDel" | "histDel") => {
    const held: DatedMarks = theirs[f] ?? none;
    if (mine[f] !== held)
      for (const key in mine[f]) if (dateOf(mine[f][key]) > dateOf(held[key])) return true;
    return false;
  };
  const history = (d: ProfileData) => Object.fromEntries((d.hist ?? []).map((h) => [h.id, h]));
  const fav = new Set(theirs.fav);
  return (
    !!mine.fav?.some((id) => !fav.has(id)) ||
    dateOf(mine.favOrd) > dateOf(theirs.favOrd) ||
    (["favAt", "favDel", "hidAt", "shwAt", "posDel", "histDel"] as const).some(dates) ||
    more(mine.li, theirs.li, itself) ||
    more(mine.renK, theirs.renK, itself) ||
    more(mine.grenK, theirs.grenK, itself) ||
    more(mine.lm, theirs.lm, named) ||
    more(mine.lm, theirs.lm, ({ del }) => [0, del]) ||
    more(mine.pos, theirs.pos, reached) ||
    more(history(mine), history(theirs), ({ at }) => [0, at]) ||
    more(lastIn(mine), lastIn(theirs), watched)
  );
}

/** Names given by the user belong to the device: those of all profiles are one. */
export function mergeNames(
  mine: RenameMarks | undefined,
  data: Readonly<Record<string, ProfileData>>,
  field: "renK" | "grenK",
): RenameMarks {
  let out = mine ?? bare();
  for (const { [field]: names } of Object.values(data)) {
    out = concede(out, names, itself) ?? out;
    out = mergeRen(out, names);
  }
  return out;
}

const later = (p: Profile, q: Profile): boolean =>
  dateOf(q.kidsAt) > dateOf(p.kidsAt) || (dateOf(q.kidsAt) === dateOf(p.kidsAt) && !!q.kids && !p.kids);

/** The profiles of `list`, each a child's or not, and removed or not, as the later change in either list made it. */
function mergeDates(list: readonly Profile[], others: readonly Profile[] = []): Profile[] {
  return list.map((p) => {
    const q = others.find((other) => other.id === p.id);
    if (!q) return p;
    const news: Partial<Profile> = later(p, q) ? { kids: !!q.kids, kidsAt: dateOf(q.kidsAt) } : {};
    for (const f of ["del", "back"] as const) if (dateOf(q[f]) > dateOf(p[f])) news[f] = dateOf(q[f]);
    return Object.keys(news).length ? { ...p, ...news } : p;
  });
}

/**
 * The profiles as the account's document is to have them: its own, with those of this device that it lacks and with the
 * entries that were changed here (`edited`). `mergeAll` makes the list of this device.
 */
export function layProfiles(
  list: readonly Profile[] = [],
  mine: readonly Profile[] = [],
  edited: readonly string[] = [],
): Profile[] {
  const own = (p: Profile) => (edited.includes(p.id) && mine.find((q) => q.id === p.id)) || p;
  const known = new Set(list.map((p) => p.id));
  const gone = goneProfiles(mine);
  const news = mine.filter((p) => !known.has(p.id) && !gone.has(p.id));
  return [...mergeDates(mergeDates(list.map(own), list), mine), ...news];
}

/** A last channel that was taken out of the history leaves its place to the one before. */
function unforgotten(d: ProfileData): ProfileData {
  const { last, histDel = {}, hist = [] } = d;
  return last && isForgotten(last, histDel) ? { ...d, last: hist[0] ?? null } : d;
}

/** All profiles of this device and of the document, each with what both know of it. */
export function mergeAll(local: Profiles, remote?: Partial<Profiles> | null, now = Date.now()): Profiles {
  const theirs = remote?.profiles ?? [];
  const known = new Set(local.profiles.map((p) => p.id));
  const profiles = [
    ...mergeDates(local.profiles, theirs),
    ...theirs.filter((p) => p?.id && !known.has(p.id)),
  ];
  const data = bare(local.data);
  for (const [id, d] of Object.entries(remote?.data ?? {}))
    data[id] = unforgotten(mergeProfile(conceding(data[id] ?? {}, d ?? {}), d, now));
  for (const id of goneProfiles(profiles)) delete data[id];
  return { profiles, data };
}
