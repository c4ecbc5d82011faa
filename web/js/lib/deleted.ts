import type { CatalogItem, ItemId, RemovedSource, Source } from "../types/catalog";
import { wideHash } from "./hash";
import { hostName, itemKey, openLink, sourceId } from "./sources";
import { streamIn } from "./synckeys";
import { TextMap } from "./textmap";
import { cutName } from "./told";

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
  /** Source ids that a backup gave to another account, with the one whose part of the trash is still there. */
  strays: Map<string, string>;
  /** Entries of playlists that the user's records cite and the catalogue lacks, by account, as if of source "a". */
  cited: Map<string, CatalogItem[]>;
}

export const nothingDeleted = (): Deleted => ({
  owners: new Map(),
  marks: new Map(),
  aside: new Map(),
  strays: new Map(),
  cited: new Map(),
});

/** What names an account whatever its port and its password. A playlist from a file has nothing but its id. */
export function accountOf({ id, kind, h, u = "", url = "" }: Source | RemovedSource): string {
  if (kind === "xt") return `xt|${hostName(h)}|${u}`;
  if (kind === "stk") return `stk|${hostName(url)}`;
  if (!url) return `file|${id}`;
  const query = openLink(url).replace(/^[^?#]*/, "");
  return `m3u|${hostName(url)}${pathOf(url)}${query}`;
}

/** An address without server and query. */
const pathOf = (url = ""): string => /^[a-z][\w+.-]*:\/\/[^/?#]*([^?#]*)/i.exec(url)?.[1] ?? "";

/** User and password in the path of a panel's stream, with or without the word that tells its type. */
const LOGIN = /^(\/(?:live|movie|series|timeshift))?\/[^/]+\/[^/]+(?=\/\d+(?:\.\w+)?$)/i;

/** True for an account whose items have no number of the provider's. */
export const isList = (account: string): boolean => /^(?:m3u|file)\|/.test(account);
const bareId = (id: ItemId, source: string): ItemId => (source === "a" ? id : id.slice(source.length + 1));
/** The source that an id is of. */
export const sourceOf = (id: ItemId): string => /^([a-z][a-z\d]*):/.exec(id)?.[1] ?? "a";
/** The id that the same number has in another source. */
export const idIn = (to: string, id: ItemId, from = sourceOf(id)): ItemId =>
  (to === "a" ? "" : `${to}:`) + bareId(id, from);

/** What an address says of the stream, whatever the server, the password and the token. */
export const streamOf = (url?: string): string => pathOf(url).replace(LOGIN, "$1") + streamIn(url);

const entry = (group: string, name: string, url?: string): string => `${group}\n${name}\n${streamOf(url)}`;

/** What a playlist's entry keeps when the server, the password or the token in its address changes. */
export const entryOf = (c: CatalogItem, group = c._og ?? c.group): string =>
  entry(cutName(group), cutName(c.name), c.url);

/**
 * A number that stands for an item of an account, whatever the source's id, port and password. For a playlist's entry it
 * is negative: see `olderMarks`.
 */
export const markOf = (c: CatalogItem, account: string, group?: string): number =>
  isList(account) ? -wideHash(entryOf(c, group)) : wideHash(bareId(c.id, sourceId(c)));

/**
 * The numbers, all positive, by which devices remember entries that they deleted long ago. The first ones left out the
 * query: what was deleted since must not take along all that has the same path. Whoever changes `entryOf` adds the form
 * that it had.
 */
export const olderMarks = (c: CatalogItem, group?: string): number[] => older(entryOf(c, group), c.url);

function older(entry: string, url?: string): number[] {
  const query = streamIn(url);
  return [entry, ...(query ? [entry.slice(0, -query.length)] : [])].map(wideHash);
}

/** All marks that devices may have of an entry from when they kept its names whole. Ask before they are cut. */
export function wholeMarks({ name, url }: CatalogItem, group: string): number[] {
  const whole = entry(group, name, url);
  return [-wideHash(whole), ...older(whole, url)];
}

// Another account in the place of one

/** Server and user. Empty where there is none: a portal knows the box, not the user. */
export interface Account {
  host: string;
  user: string;
}

/** What an account's name says. */
export function whereOf(account: string): Account {
  const [, kind, host = "", rest = ""] = /^(xt|stk|m3u)\|([^|/?#]*)(.*)$/s.exec(account) ?? [];
  const query = new URLSearchParams(/\?.*/s.exec(rest)?.[0]);
  return { host, user: kind === "xt" ? rest.slice(1) : (query.get("username") ?? "") };
}

/** Whether an account goes on in this source: at its server, or elsewhere with a user that no other one of `all` has. */
export function goesOn(account: string, source: Source, all: readonly (Source | RemovedSource)[]): boolean {
  const [was, is] = [whereOf(account), whereOf(accountOf(source))];
  if (was.host && was.host === is.host) return true;
  const others = all.filter((s) => s.id !== source.id);
  return !!is.user && was.user === is.user && !others.some((s) => whereOf(accountOf(s)).user === is.user);
}

/** Whether most items of a source that share a number with those of an old one share the name too. */
export function* shareNames(
  old: readonly CatalogItem[],
  list: readonly CatalogItem[],
  source: Source,
): Generator<void, boolean> {
  const byAddress = isList(accountOf(source));
  const numberOf = (c: CatalogItem) => (byAddress ? streamOf(c.url) : bareId(c.id, sourceOf(c.id)));
  const kept = new Set(old);
  const known = new TextMap<true>([], 2 * old.length);
  let n = 0;
  for (const c of old) {
    if (++n % 1000 === 0) yield;
    known.set(numberOf(c), true);
    known.set(`${numberOf(c)}\n${c.name}`, true);
  }
  let [numbers, names] = [0, 0];
  for (const c of list) {
    if (++n % 1000 === 0) yield;
    // Of a list that didn't come, the old items stay.
    if (kept.has(c) || !known.has(numberOf(c))) continue;
    numbers++;
    if (known.has(`${numberOf(c)}\n${c.name}`)) names++;
  }
  return names > numbers / 2;
}

/** Gives new items, in place, the ids that they have in the source `to`. It may not be known by that id yet. */
export function* renumber(list: readonly CatalogItem[], from: string, to: Source): Generator<void, void> {
  let n = 0;
  for (const c of list) {
    if (++n % 1000 === 0) yield;
    c.id = idIn(to.id, c.id, from);
    c.s = to.id;
    // What a playlist's entry is known by came with it, and can't always be made again.
    if (to.kind === "xt") c._k = undefined;
    itemKey(c, [to]);
  }
}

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
  const id = (old: ItemId) => idIn(to, old, from);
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
 * deleted of an account that `stays` there stays deleted. Where a new one got the id of another account, that account's
 * things are put aside, and its own come back. Nothing is answered when all is as it was.
 */
export function settle(
  { owners, marks, aside, strays, cited }: Deleted,
  source: Source,
  taken: ReadonlySet<string>,
  have: Belongings,
  stays: boolean,
): { deleted: Deleted; have: Belongings } | undefined {
  const account = accountOf(source);
  const before = owners.get(source.id);
  const stray = strays.get(source.id);
  if (before === account && !stray) return undefined;
  const next: Deleted = {
    owners: new Map(owners),
    marks: new Map(marks),
    aside: new Map(aside),
    strays: new Map(strays),
    cited: new Map(cited),
  };
  next.strays.delete(source.id);
  if (stray) {
    const [{ trash }, rest] = part(have, source.id);
    const own = moved({ trash, names: {} }, source.id, "a");
    next.aside.set(stray, together(own, next.aside.get(stray)));
    const back = next.aside.get(account);
    next.aside.delete(account);
    // The names came with the backup.
    return {
      deleted: next,
      have: { trash: [...rest.trash, ...(back ? moved(back, "a", source.id).trash : [])], names: have.names },
    };
  }
  if (before && stays) {
    const old = marks.get(before);
    if (old) next.marks.set(account, added(marks.get(account), old));
    const entries = [before, account].flatMap((name) => cited.get(name) ?? []);
    next.cited.delete(before);
    if (entries.length) next.cited.set(account, entries);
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
