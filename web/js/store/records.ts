import { tell } from "../changes";
import { type Account, accountOf, whereOf } from "../lib/deleted";
import { after, clock } from "../lib/gestures";
import { localTime } from "../lib/localtime";
import { dropGone } from "../lib/profile";
import { addRecap } from "../lib/recap";
import { fileAt, seen } from "../lib/resume";
import { hostName } from "../lib/sources";
import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import type { ResumePoint, TrackChoice } from "../types/playback";
import type { ParkedProfile, Profile } from "../types/state";
import { save, saveNow, setOpts } from "./persist";
import { opt, S, srcOf } from "./state";

/**
 * The date of a gesture made now: later than all `known` dates of the same thing, and by the account's time when this
 * device's own is far behind it.
 */
export const gestureAt = (...known: unknown[]): number => after(clock(Date.now(), opt("syncAt")), ...known);

/** Keys of a map beyond its `keep` greatest by `rank`. */
function surplus<T>(map: Record<string, T>, keep: number, rank: (v: T) => number): string[] {
  const keys = Object.keys(map).sort((a, b) => rank(map[a]!) - rank(map[b]!));
  return keys.slice(0, Math.max(0, keys.length - keep));
}

/* Resume points */

const point = (p: ResumePoint | number): ResumePoint => (typeof p === "number" ? { t: p, d: 0, at: 0 } : p);

/** Whose title an address names, and which one. The server's port and the password may change. */
interface Vod extends Account {
  key: string;
}

const VOD = /^[a-z]+:\/\/[^/]+\/(?:.*\/)?(movie|series)\/([^/]+)\/[^/]+\/(\d+)\.\w+(?:[?#]|$)/i;

function vodOf(url: string): Vod | null {
  const m = VOD.exec(url);
  if (!m) {
    const key = fileAt(url);
    return key ? { key, host: hostName(url), user: "" } : null;
  }
  let user = m[2]!;
  try {
    user = decodeURIComponent(user);
  } catch {}
  return { key: `${m[1]!.toLowerCase()}:${m[3]}`, host: hostName(url), user };
}

/**
 * Whether the numbers of one account hold for the other: providers move, and give new logins. Another subscription gives
 * the same number to another title.
 */
function isSame(then: Account, now: Account): boolean {
  const is = (a: Account, b: Account) => a.host === b.host && a.user === b.user;
  if (is(then, now)) return true;
  const sources = S.srcs.map((s) => ({ ...whereOf(accountOf(s)), was: s.was ?? [] }));
  if (sources.some((s) => is(s, then))) return false;
  if (then.host === now.host || then.user === now.user) return true;
  return sources.some((s) => is(s, now) && s.was.some((account) => is(whereOf(account), then)));
}

/** Whether an address may be one that an item of this subscription had. */
export function wasOf(c: Pick<CatalogItem, "s">, url: string): boolean {
  const [then, source] = [vodOf(url), srcOf(c)];
  return !then || source?.kind !== "xt" || isSame(then, whereOf(accountOf(source)));
}

/**
 * Whether what is at an address now may have been at another one before. Another subscription gives the same number to
 * another title.
 */
export function wasAt(url: string, then: string): boolean {
  const [now, was] = [vodOf(url), vodOf(then)];
  return url === then || (!!now && now.key === was?.key && isSame(was, now));
}

/** Resume points by title, newest first. */
let index: Map<string, { vod: Vod; p: ResumePoint }[]> | null = null;
let indexed: { of: typeof S.pos; n: number } | null = null;

/** Call it after any change of `S.pos` that isn't made here. */
export function posChanged(): void {
  index = null;
}

function byTitle(key: string) {
  const n = Object.keys(S.pos).length;
  if (!index || indexed?.of !== S.pos || indexed.n !== n) {
    index = new Map();
    indexed = { of: S.pos, n };
    for (const [url, p] of Object.entries(S.pos)) {
      const vod = vodOf(url);
      if (!vod || p == null) continue;
      const held = index.get(vod.key);
      const entry = { vod, p: point(p) };
      if (held) held.push(entry);
      else index.set(vod.key, [entry]);
    }
    for (const list of index.values()) list.sort((a, b) => b.p.at - a.p.at);
  }
  return index.get(key);
}

/**
 * Where an address was left. A film or episode is found again after its server, login or password changed. With another
 * token than here, another device may have gone on since.
 */
export function getPos(url: string): ResumePoint | null {
  if (!url) return null;
  if (Object.hasOwn(S.pos, url) && !fileAt(url)) return point(S.pos[url]!);
  const vod = vodOf(url);
  return (vod && byTitle(vod.key)?.find((e) => isSame(e.vod, vod))?.p) ?? null;
}

/**
 * Records where an address was left, in seconds. `m` names the series that it belongs to; `when`: it was left there
 * before now, and after what is known.
 */
export function setPos(url: string, t: number, d: number, m?: ResumePoint["m"], when?: number): void {
  if (!url) return;
  const before = Object.hasOwn(S.pos, url) ? point(S.pos[url]!) : null;
  const title = m ?? before?.m;
  const at = when ?? gestureAt(before?.at, S.posDel?.[url]);
  const p: ResumePoint = { t: Math.floor(t) || 0, d: Math.floor(d) || 0, at };
  if (title) p.m = title;
  S.pos[url] = p;
  if (Object.keys(S.pos).length > 400)
    for (const k of surplus(S.pos, 300, (v) => point(v).at)) delete S.pos[k];
  posChanged();
  save();
  if (seen.counted({ t, d })) tell("watched", { url, m: title });
}

/* History, tracks, statistics */

/** The date of what is watched now: the latest of the history. */
export const watchedAt = (): number =>
  gestureAt(opt("lastAt"), ...S.hist.map((h) => h.at), ...Object.values(S.histDel ?? {}));

/** Puts an item first in the history. */
export function addHist(c: Pick<CatalogItem, "id">, at = watchedAt()): void {
  if (!opt("histOn") || !c?.id) return;
  S.hist = [{ id: c.id, at }, ...S.hist.filter((h) => h.id !== c.id)].slice(0, opt("histMax"));
  save();
  tell("history");
}

/** The remembered languages and sound delay of a channel, film or series. */
export const getTrk = (key: string): TrackChoice | null =>
  Object.hasOwn(S.trk, key) ? (S.trk[key] ?? null) : null;

/** Changes what `v` holds of a remembered choice, and keeps the rest. */
export function setTrk(key: string, v: TrackChoice): void {
  S.trk[key] = { ...getTrk(key), ...v, at: Date.now() };
  const n = Object.keys(S.trk).length;
  if (n > 400) for (const k of surplus(S.trk, n - 100, (c) => c.at || 0)) delete S.trk[k];
  save();
}

let statSaved = true;

/** Adds watched seconds to the statistics and to the profile's recap. Called every 10 seconds of playback. */
export function addStat(
  id: ItemId,
  group: string | null | undefined,
  type: ItemType | null | undefined,
  secs: number,
  prof = S.prof,
): void {
  if (!opt("statsOn") || !id || !(secs > 0)) return;
  S.recap = addRecap(S.recap, prof, id, group, type, secs);
  const { ch, day } = S.stats;
  const add = (map: Record<string, number>, key: string) => {
    map[key] = (Object.hasOwn(map, key) ? map[key]! : 0) + secs;
  };
  add(ch, id);
  add(day, localTime().slice(0, 10));
  add(ch, `g:${type || "live"}|${group ?? ""}`);
  const days = Object.keys(day);
  if (days.length > 120) for (const k of days.sort().slice(0, -90)) delete day[k];
  const n = Object.keys(ch).length;
  if (n > 600) for (const k of surplus(ch, n - 150, (s) => s)) delete ch[k];
  // Writing the whole state every 10 seconds made small boxes stutter.
  if (!statSaved) return;
  statSaved = false;
  setTimeout(() => {
    statSaved = true;
    save();
  }, 60_000);
}

/* Profiles */

const MAPS = ["pos", "favAt", "favDel", "posDel", "histDel"] as const;
/** Dates that are given only once the device shares something. Until then they are absent. */
const SHARED = ["hidAt", "shwAt", "lm", "li"] as const;
const LISTS = ["fav", "lists", "hist", "hg", "hidK"] as const;

/** The active profile. */
export const curProfile = (): Profile => S.profiles.find((p) => p.id === S.prof) ?? S.profiles[0]!;

/** Makes another profile active: its records take the place of the present one's, which are parked. */
export function switchProfile(id: string): boolean {
  if (id === S.prof || !S.profiles.some((p) => p.id === id)) return false;
  const records = S as ParkedProfile;
  const parked: Record<string, unknown> = {
    lastId: opt("lastId"),
    lastAt: opt("lastAt"),
    qhist: opt("qhist"),
  };
  for (const k of [...LISTS, ...MAPS, ...SHARED]) parked[k] = records[k];
  const next = (Object.hasOwn(S.pd, id) && S.pd[id]) || {};
  const { [id]: _, ...others } = S.pd;
  S.pd = { ...others, [S.prof]: parked };
  parked["favOrd"] = records.favOrd;
  const chosen: Record<string, unknown> = { favOrd: next.favOrd };
  for (const k of LISTS) chosen[k] = next[k] ?? [];
  for (const k of MAPS) chosen[k] = next[k] ?? Object.create(null);
  for (const k of SHARED) chosen[k] = next[k] ?? (records[k] && Object.create(null));
  Object.assign(S, chosen);
  void setOpts({ lastId: next.lastId ?? null, lastAt: next.lastAt || 0, qhist: next.qhist ?? [] });
  S.prof = id;
  dropGone(S);
  posChanged();
  saveNow();
  tell("profile");
  return true;
}
