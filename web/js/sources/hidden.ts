import { itemKey } from "../lib/sources";
import { S } from "../store";
import type { CatalogItem, ItemType } from "../types/catalog";

/*
 * A playlist doesn't say what its entries are, and one that was taken for a film may be known for a channel later.
 * What the user hid goes by type, and is to stay hidden.
 */

const follow = (list: string[], to: ReadonlyMap<string, string>): string[] =>
  list.some((key) => to.has(key)) ? [...new Set(list.flatMap((key) => [key, to.get(key) ?? key]))] : list;

/** Collects items whose type changes. `apply` then hides as the one what was hidden as the other. */
export function typeChanges() {
  const profiles = [S, ...Object.values(S.pd)];
  const some = [S.tvHidK, ...profiles.map((d) => d.hidK)].some((keys) => keys?.length);
  const groups = new Map<string, { name: string; from: ItemType; to: ItemType }>();
  const keys = new Map<string, string>();
  return {
    see(c: CatalogItem, old: CatalogItem): void {
      const [from, to] = [old.type ?? "live", c.type ?? "live"];
      if (from === to) return;
      groups.set(`${from}|${old.group}`, { name: old.group, from, to });
      if (some) keys.set(itemKey(old, S.srcs), itemKey(c, S.srcs));
    },
    apply(): void {
      if (!groups.size) return;
      const names = new Map([...groups].map(([key, { name, to }]) => [key, `${to}|${name}`]));
      for (const d of profiles) {
        if (d.hg) d.hg = follow(d.hg, names);
        if (d.hidK) d.hidK = follow(d.hidK, keys);
      }
      if (S.tvHidK) S.tvHidK = follow(S.tvHidK, keys);
      // The television keeps a list for each type.
      for (const { name, from, to } of groups.values())
        if (S.tvHid?.[from]?.includes(name))
          S.tvHid = { ...S.tvHid, [to]: [...new Set([...(S.tvHid[to] ?? []), name])] };
    },
  };
}
