import type { CatalogItem, ItemId, Source } from "../types/catalog";
import type { PortableKey, ProfileData, SharedData } from "../types/sync";
import { after, newest, overlay } from "./gestures";
import { bare } from "./objects";
import { sourceId } from "./sources";
import { portableKey } from "./synckeys";
import { regained } from "./syncmerge";
import { alive } from "./syncshared";

/*
 * A backup brings its marks along, and they are older than what was removed since: the account would remove it again
 * within a minute. So what is back counts as added now. Nothing is removed for it: what was added since stays with the
 * account, and comes from there.
 */

type Marks<T> = Readonly<Record<string, T>> | undefined;

/** The marks of what was added and removed. `before` are those that the backup replaced. */
const added = <M extends { at: number; del: number }>(marks: Marks<M>, before: Marks<M>, now: number) =>
  overlay(marks, before, (gone, mine) =>
    alive(mine) && !alive(gone) ? { ...mine!, at: after(now, gone.del) } : undefined,
  );

type Valued<V> = [value: V, at: number, away?: 1];

/** The same where a mark has a value, such as a name, and an empty one for none. */
export const valued = <V>(marks: Marks<Valued<V>>, before: Marks<Valued<V>>, now: number) =>
  overlay<Valued<V>>(marks, before, ([value, at], mine) =>
    mine?.[0] && !value ? [mine[0], after(now, at)] : undefined,
  );

/** Finds the key of an item. */
export type KeyOf = (id: ItemId) => PortableKey | undefined;

/** The keys that items have by the sources `srcs`: in a backup others may stand under the same ids. */
export const keysBy =
  (srcs: readonly Source[], get: (id: ItemId) => CatalogItem | undefined): KeyOf =>
  (id) => {
    const c = get(id);
    const source = c && srcs.find((s) => s.id === sourceId(c));
    return c && (c._k ?? portableKey(c, source));
  };

/** The marks, resume points and history of a profile. What it hides will be compared with the last marks, and dated. */
export function profileBack(d: ProfileData, before: ProfileData, now: number, keyOf: KeyOf) {
  const favAt = bare(d.favAt);
  const held = new Set(before.fav);
  for (const id of d.fav ?? []) if (!held.has(id)) favAt[id] = after(now, favAt[id], before.favDel?.[id]);
  const pos = bare(d.pos);
  for (const url in before.posDel)
    if (pos[url]) pos[url] = { ...pos[url], at: after(pos[url].at, before.posDel[url]) };
  // The order too is that of the backup again.
  const favOrd = before.favOrd ? after(now, before.favOrd) : d.favOrd;
  return {
    favAt,
    ...(favOrd && { favOrd }),
    pos,
    ...(d.hist && { hist: d.hist.map((h) => regained(h, before.histDel, h.k || keyOf(h.id))) }),
    hidAt: d.hidAt && newest(d.hidAt, before.hidAt),
    shwAt: d.hidAt && newest(d.shwAt, before.shwAt),
    lm: added(d.lm, before.lm, now),
    li: valued(d.li, before.li, now),
  };
}

/**
 * The marks of what belongs to the account as a whole. Settings are compared with the last marks, but for those that
 * are newer than the backup. The parental code stays that of the account: other devices are locked by it.
 */
export function sharedBack<M extends Partial<SharedData>>(marks: M, before: M, now: number): M {
  const { ord = marks.ord, lookTv = marks.lookTv, lookApp = marks.lookApp } = before;
  return {
    // An older file may not say with which account its marks were exchanged.
    ...("who" in before && { who: before.who }),
    // Who had no account has no marks of settings: what he chose would count as merely found.
    ...(!marks.set && "met" in before && { met: before.met }),
    ...marks,
    ...{ ord, lookTv, lookApp },
    srcs: added(marks.srcs, before.srcs, now),
    rem: added(marks.rem, before.rem, now),
    set: overlay(marks.set, before.set, (last, mine) => mine && last),
  };
}
