import { finish } from "../lib/steps";
import { gestureAt, S, saveCh } from "../store";
import type { CatalogItem } from "../types/catalog";
import { later } from "./ctx";
import { chChanged, st } from "./state";

/* Categories under the names that the user gave them. */

/**
 * Puts the new names wherever categories are kept by name. Those that had one name may part: each name has all that took
 * its place. Under those in `left` something has stayed.
 */
function follow(renamed: ReadonlyMap<string, ReadonlySet<string>>, left: ReadonlySet<string>): void {
  const now = (name: string) => [...(renamed.get(name) ?? [])].at(-1) ?? name;
  /** Nobody knows which of those that part was meant to be locked or hidden: all are. */
  const all = (name: string) => [...(left.has(name) ? [name] : []), ...(renamed.get(name) ?? [name])];
  const each = (list: string[], change: (name: string) => string | string[]) => [
    ...new Set(list.flatMap(change)),
  ];
  const hidden = (k: string) => {
    const bar = k.indexOf("|") + 1;
    return all(k.slice(bar)).map((name) => k.slice(0, bar) + name);
  };
  S.ord = each(S.ord, now);
  S.lock = each(S.lock, all);
  S.hg = each(S.hg, hidden);
  st.selG = new Set([...st.selG].map(now));
  for (const parked of Object.values(S.pd)) if (parked.hg) parked.hg = each(parked.hg, hidden);
  // Those of favourites are lists, not categories.
  if (st.tab !== "fav") st.grp = now(st.grp);
  for (const [tab, group] of Object.entries(st.tgrp)) if (tab !== "fav") st.tgrp[tab] = now(group);
}

/** Applies the names, to another list than the catalogue when one is given. Tells how many items changed. */
export const applyGren = (items: CatalogItem[] = S.ch): number => finish(renaming(items));

/** The same for a list that is to become the catalogue. It stops now and then. */
export function* renaming(items: CatalogItem[]): Generator<void, number> {
  const names = S.grenK ?? {};
  const renamed = new Map<string, Set<string>>();
  const left = new Set<string>();
  let n = 0;
  let from: string | undefined;
  let to = "";
  let seen = 0;
  for (const c of items) {
    if (++seen % 1000 === 0) yield;
    const own = c._og ?? c.group;
    if (own !== from) {
      from = own;
      to = (Object.hasOwn(names, own) && names[own]![0]) || own;
      if (c.group === to) left.add(to);
    }
    if (c.group !== to) {
      const others = renamed.get(c.group);
      if (others) others.add(to);
      else renamed.set(c.group, new Set([to]));
      c.group = to;
      n++;
    }
    if (to !== own) c._og = own;
    else if (c._og !== undefined) delete c._og;
  }
  // Items just loaded have the provider's names, everything else the new ones: what is a new name stays.
  if (items !== S.ch)
    for (const name of [...renamed.values()]
      .flatMap((to) => [...to])
      .concat(Object.values(names).map(([given]) => given)))
      renamed.delete(name);
  if (n) follow(renamed, left);
  if (n && items === S.ch) {
    chChanged();
    saveCh();
  }
  return n;
}

/** Renames a category here and, through the account, everywhere. */
export function renameGroup(group: string, name: string): void {
  // Providers name categories as they like: without a prototype, any name is a key like the others.
  const names: NonNullable<typeof S.grenK> = Object.assign(Object.create(null), S.grenK);
  for (const c of S.ch) {
    const own = c._og ?? c.group;
    if (c.group === group) names[own] = [own === name ? "" : name, gestureAt(S.grenK?.[own]?.[1])];
    // Whoever has no catalogue couldn't tell that a lock on the name is meant for this one too.
    else if (own === name && c.group === name) names[own] ??= [name, gestureAt()];
  }
  S.grenK = names;
  applyGren();
  later.Sync.soon(1500);
}
