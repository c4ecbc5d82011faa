import type { CatalogItem, ItemId, Source } from "../types/catalog";
import { wideHash } from "./hash";
import { hostName, sourceId } from "./sources";

/*
 * What a device remembers of deleted items. Source ids are given again, and addresses change with the port and the
 * password, so items are remembered with their account and by what stays of them.
 */

type Names = Record<ItemId, string>;

/** What hangs on the ids of one source: its part of the trash, and the user's names of its items. */
export interface Belongings {
  trash: CatalogItem[];
  names: Names;
}

export interface Deleted {
  /** The account that has each source id, or had it last. */
  owners: Map<string, string>;
  /** Marks of what was deleted for good, by account. */
  marks: Map<string, Float64Array>;
  /** What waits for its account to come back, for another one has its source id. */
  aside: Map<string, Belongings>;
}

export const nothingDeleted = (): Deleted => ({ owners: new Map(), marks: new Map(), aside: new Map() });

/** What names an account whatever its port and its password. A playlist from a file has nothing but its id. */
export function accountOf({ id, kind, h, u = "", url = "" }: Source): string {
  if (kind === "xt") return `xt|${hostName(h)}|${u}`;
  if (kind === "stk") return `stk|${hostName(url)}`;
  if (!url) return `file|${id}`;
  const query = url.replace(/^[^?#]*/, "").replace(/([?&])password=[^&#]*&?/i, "$1");
  return `m3u|${hostName(url)}${pathOf(url)}${query}`;
}

/** An Xtream account without its server. */
const loginOf = (account: string): string => account.replace(/^xt\|[^|]*/, "");

/** An address without server and query. */
const pathOf = (url = ""): string => /^[a-z][\w+.-]*:\/\/[^/?#]*([^?#]*)/i.exec(url)?.[1] ?? "";

/** What a query says of the stream itself: many panels serve all of them at one path. */
const streamIn = (url = ""): string =>
  (url.match(/[?&](?:stream(?:_?id)?|id|ch(?:annel)?)=[^&#]*/gi) ?? []).join("");

/** User and password in the path of a panel's stream, with or without the word that tells its type. */
const LOGIN = /^(\/(?:live|movie|series|timeshift))?\/[^/]+\/[^/]+(?=\/\d+(?:\.\w+)?$)/i;

/** True for an account whose items have no number of the provider's. */
export const isList = (account: string): boolean => /^(?:m3u|file)\|/.test(account);
const bareId = (id: ItemId, source: string): ItemId => (source === "a" ? id : id.slice(source.length + 1));

/** What a playlist's entry keeps when the server, the password or the token in its address changes. */
export const entryOf = (c: CatalogItem): string =>
  `${c._og ?? c.group}\n${c.name}\n${pathOf(c.url).replace(LOGIN, "$1")}${streamIn(c.url)}`;

/** A number that stands for an item of an account, whatever the source's id, port and password. */
export const markOf = (c: CatalogItem, account: string): number =>
  wideHash(isList(account) ? entryOf(c) : bareId(c.id, sourceId(c)));

const sourceOf = (id: ItemId): string => /^([a-z][a-z\d]*):/.exec(id)?.[1] ?? "a";

/** Parts what hangs on the ids of `source` from the rest. */
function part({ trash, names }: Belongings, source: string): [own: Belongings, rest: Belongings] {
  const own: Belongings = { trash: [], names: Object.create(null) };
  const rest: Belongings = { trash: [], names: Object.create(null) };
  for (const c of trash) (sourceId(c) === source ? own : rest).trash.push(c);
  for (const [id, name] of Object.entries(names)) (sourceOf(id) === source ? own : rest).names[id] = name;
  return [own, rest];
}

/** The same under the ids of another source. */
function moved({ trash, names }: Belongings, from: string, to: string): Belongings {
  const id = (old: ItemId) => (to === "a" ? "" : `${to}:`) + bareId(old, from);
  return {
    trash: trash.map((c) => ({ ...c, id: id(c.id), s: to })),
    names: Object.fromEntries(Object.entries(names).map(([old, name]) => [id(old), name])),
  };
}

const together = (a: Belongings, b?: Belongings): Belongings => ({
  trash: [...a.trash, ...(b?.trash ?? [])],
  names: Object.assign(Object.create(null), a.names, b?.names),
});

const isEmpty = ({ trash, names }: Belongings): boolean => !trash.length && !Object.keys(names).length;

/**
 * Settles whose the source's id is, before its items come; `taken` are the ids of all present sources. What was
 * deleted of an edited source stays deleted. Where a new one got the id of another account, that account's things are
 * put aside, and its own come back. Nothing is answered when all is as it was.
 */
export function settle(
  { owners, marks, aside }: Deleted,
  source: Source,
  taken: ReadonlySet<string>,
  have: Belongings,
): { deleted: Deleted; have: Belongings } | undefined {
  const account = accountOf(source);
  const before = owners.get(source.id);
  if (before === account) return undefined;
  const next: Deleted = { owners: new Map(owners), marks: new Map(marks), aside: new Map(aside) };
  // A removed account that comes back at its provider's new address has its id again.
  if (before && (source.at || loginOf(before) === loginOf(account))) {
    const old = marks.get(before);
    if (old) next.marks.set(account, added(marks.get(account), old));
  } else {
    for (const [id, owner] of owners) {
      if (id !== source.id && (owner !== account || taken.has(id))) continue;
      next.owners.delete(id);
      const [own, rest] = part(have, id);
      if (isEmpty(own)) continue;
      have = rest;
      next.aside.set(owner, together(moved(own, id, "a"), next.aside.get(owner)));
    }
    const back = next.aside.get(account);
    if (back) have = together(have, moved(back, "a", source.id));
    next.aside.delete(account);
  }
  next.owners.set(source.id, account);
  return { deleted: next, have };
}

export function added(a: ArrayLike<number> = [], b: ArrayLike<number>): Float64Array {
  const all = new Float64Array(a.length + b.length);
  all.set(a);
  all.set(b, a.length);
  return all;
}
