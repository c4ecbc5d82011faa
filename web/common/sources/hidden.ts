import { accountOf, isList, streamOf } from "../../js/lib/deleted";
import { hostName, itemKey, sourceId } from "../../js/lib/sources";
import { besideKey, hostOf, portableKey, streamIn } from "../../js/lib/synckeys";
import { TextMap } from "../../js/lib/textmap";
import { S, type State } from "../../js/store";
import type { CatalogItem, ItemType, Source } from "../../js/types/catalog";
import type { DatedMarks } from "../../js/types/state";

/*
 * What the user hid goes by type and by key. A playlist doesn't say what its entries are, and one that was taken for a
 * film may be known for a channel later; keys hold the provider's address. What is hidden is to stay hidden.
 */

type Records = Partial<
  Pick<State, "hg" | "hidK" | "hidAt" | "shwAt" | "tvHid" | "tvHidK" | "pos" | "posDel">
> & {
  o?: { gPosDel?: Readonly<DatedMarks>; gHidAt?: Readonly<DatedMarks>; gShwAt?: Readonly<DatedMarks> };
};

/** Those of every profile, on either face. */
export const records = (): Records[] => [
  S,
  ...Object.values(S.pd),
  ...(Object.values(S.tvPd ?? {}) as Records[]),
];

/** An address without what each load may bring anew, as a token in its query. */
const place = (url = ""): string => /^[^?#]*/.exec(url)![0] + streamIn(url);

const itemsOf = ({ hidK = [], tvHidK = [] }: Records): string[] => [...hidK, ...tvHidK];

const follow = (list: string[], to: ReadonlyMap<string, string>): string[] =>
  to.size && list.some((key) => to.has(key))
    ? [...new Set(list.flatMap((key) => [key, to.get(key) ?? key]))]
    : list;

/** The keys with those that items of an account have at its present address, where they are at `server`. */
function movedKeys(keys: string[], server: string, h?: string): string[] {
  const here = hostOf(h);
  // Only the port may be another. Then what was shown again since the last time is to stay so.
  if (server === hostName(h) && keys.some((key) => key.includes(`|${here}|`))) return keys;
  const moved = keys.flatMap((key) => {
    const [, letter, host = "", number] = /^([LFS])\|(.*)\|([^|]*)$/.exec(key) ?? [];
    return host && host !== here && hostName(host) === server ? [`${letter}|${here}|${number}`] : [];
  });
  return moved.length ? [...new Set([...keys, ...moved])] : keys;
}

/**
 * Collects items of `source` that have another type or key now. `apply` then hides what was hidden as the old ones.
 * Where there is no old item to compare with, `server` is the one that the account had last.
 */
export function hiddenChanges(source: Source, server = "") {
  const isEntry = isList(accountOf(source));
  const some = records().some((d) => d.hidK?.length || d.tvHidK?.length);
  let hidden: TextMap<true> | undefined;
  const isHidden = (key: string): boolean => {
    hidden ??= new TextMap(records().flatMap((d) => itemsOf(d).map((k) => [k, true] as const)));
    return hidden.has(key);
  };
  const groups = new Map<string, { name: string; from: ItemType; to: ItemType }>();
  const keys = new Map<string, string>();
  /** The keys of hidden entries that are at another address by now, and the entries that weren't there. */
  const left = new TextMap<true>();
  const news: CatalogItem[] = [];
  /** Versions of a channel, which have one key, are hidden together. Entries are by chance where another one was. */
  const isPlace = (key: string): boolean => key.startsWith("U|") && isHidden(key);
  let old: TextMap<true> | undefined;
  /** Whether that was hidden here: another device may have hidden the entry itself, where it is now. */
  const wasHere = (key: string): boolean => {
    old ??= new TextMap(
      S.ch.flatMap((c) => {
        const k = sourceId(c) === source.id ? itemKey(c, S.srcs) : "";
        return isPlace(k) ? [[k, true] as const] : [];
      }),
    );
    return old.has(key);
  };
  const note = (c: CatalogItem): void => {
    if (some && c._k && isPlace(c._k) && c._k !== portableKey(c, source)) left.set(c._k, true);
  };
  return {
    see(c: CatalogItem, old: CatalogItem): void {
      const [from, to] = [old.type ?? "live", c.type ?? "live"];
      const isThere = (old._og ?? old.group) === (c._og ?? c.group);
      if (from !== to && isThere) groups.set(`${from}|${old.group}`, { name: old.group, from, to });
      if (old._k?.startsWith("W|")) {
        c._k = old._k;
        return;
      }
      if (isEntry && c.url === old.url && c.name === old.name && c.tvg === old.tvg) {
        if (old._k !== undefined) c._k = old._k;
        return note(c);
      }
      // A playlist's entry goes by the key that it had: else each load would add one, here and in the account.
      if (isEntry && (old._k?.startsWith("T|") || place(c.url) === place(old.url))) {
        c._k = itemKey(old, S.srcs);
        return note(c);
      }
      if (!some) return;
      const [was, is] = [itemKey(old, S.srcs), itemKey(c, [source])];
      if (!isHidden(was)) {
        if (isEntry && isPlace(is) && wasHere(is)) c._k = besideKey(c);
      } else if (isEntry && streamOf(c.url) !== streamOf(old.url)) {
        // Its number is another one's by now, or its token nobody's.
        c._k = was;
        note(c);
      } else if (was !== is) keys.set(was, is);
    },
    /** Sees an item that wasn't there. */
    meet(c: CatalogItem): void {
      if (isEntry && some) news.push(c);
    },
    /** Parts what is hidden from what is new where that was. */
    *part(): Generator<void, void> {
      let n = 0;
      for (const c of left.size ? news : []) {
        if (++n % 1000 === 0) yield;
        if (left.has(itemKey(c, [source]))) c._k = besideKey(c);
      }
    },
    apply(): void {
      const names = new Map([...groups].map(([key, { name, to }]) => [key, `${to}|${name}`]));
      for (const d of records()) {
        if (d.hg) d.hg = follow(d.hg, names);
        if (d.hidK) d.hidK = follow(d.hidK, keys);
        if (d.tvHidK) d.tvHidK = follow(d.tvHidK, keys);
        if (server && source.kind === "xt") {
          if (d.hidK) d.hidK = movedKeys(d.hidK, server, source.h);
          if (d.tvHidK) d.tvHidK = movedKeys(d.tvHidK, server, source.h);
        }
        // The television keeps a list for each type.
        for (const { name, from, to } of groups.values())
          if (d.tvHid?.[from]?.includes(name))
            d.tvHid = { ...d.tvHid, [to]: [...new Set([...(d.tvHid[to] ?? []), name])] };
      }
    },
  };
}
