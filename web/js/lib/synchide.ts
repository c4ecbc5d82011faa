import type { FavList, ItemId } from "../types/catalog";
import type { DatedMarks, ListItems, ListNames, RenameMarks } from "../types/state";
import type { PortableKey } from "../types/sync";
import { after, dateOf, FOUND, isPast, lacking, newest, overlay, without } from "./gestures";
import { TYPES } from "./itemrules";
import { LATER } from "./later";
import { bare } from "./objects";
import { type KeyIndex, SEP } from "./synckeys";

/*
 * Devices don't exchange what they show, but the gestures that led to it, each with its date; the latest gesture for
 * a key holds everywhere. `reconcile…` finds and dates what was done here since the last time, `merge…` joins the
 * marks of two devices, `apply…` makes of them what this device shows.
 */

export { TYPES };

// Hidden categories and items

/** Dates at which categories and items were hidden, and were shown again. */
export interface HideMarks {
  hidAt: DatedMarks;
  shwAt: DatedMarks;
}

/** The mark of a category. That of an item is "C|" and its portable key. */
export const gKey = (type: string | undefined, name: string): string => `G|${type ?? "live"}|${name}`;

export function parseG(key: string): { t: string; name: string } | null {
  const bar = key.indexOf("|", 2);
  return key.startsWith("G|") && bar > 0 ? { t: key.slice(2, bar), name: key.slice(bar + 1) } : null;
}

export const isHidden = (key: string, hidAt?: DatedMarks, shwAt?: DatedMarks): boolean =>
  dateOf(hidAt?.[key]) > dateOf(shwAt?.[key]);

export const hiddenKeys = (hidAt?: DatedMarks, shwAt?: DatedMarks): string[] =>
  Object.keys(hidAt ?? {}).filter((key) => isHidden(key, hidAt, shwAt));

/**
 * The marks with what was hidden or shown here since. `cur` is what is hidden here now. What this device doesn't
 * know stays as it is: its absence here is nobody's wish.
 */
export function reconcile(
  cur: ReadonlySet<string>,
  known: (key: string) => boolean,
  hidAt?: DatedMarks,
  shwAt?: DatedMarks,
  now = Date.now(),
): HideMarks {
  const hide = bare<number>();
  for (const key of cur) if (key && !isHidden(key, hidAt, shwAt)) hide[key] = after(now, shwAt?.[key]);
  const show = bare<number>();
  for (const key of hiddenKeys(hidAt, shwAt))
    if (!cur.has(key) && known(key)) show[key] = after(now, hidAt![key]);
  return { hidAt: overlay(hidAt, hide, (at) => at), shwAt: overlay(shwAt, show, (at) => at) };
}

export function mergeMarks(a: Partial<HideMarks>, b: Partial<HideMarks>, now = Date.now()): HideMarks {
  const shwAt = newest(a.shwAt, b.shwAt);
  const all = newest(a.hidAt, b.hidAt);
  // Much more is hidden than was ever shown again.
  const hidAt = lacking(
    all,
    Object.keys(shwAt).filter((key) => key in all && !isHidden(key, all, shwAt)),
  );
  return { hidAt, shwAt: without(shwAt, (key, at) => isPast(at, now) && !(key in hidAt)) };
}

const legacy = new WeakMap<DatedMarks, { shwAt: DatedMarks | undefined; names: string[] }>();

/** Names of the hidden categories, for devices that read nothing else. The maps are taken for unchanging. */
export function legacyHg(hidAt?: DatedMarks, shwAt?: DatedMarks): string[] {
  const known = hidAt && legacy.get(hidAt);
  if (known && known.shwAt === shwAt) return known.names;
  const names = new Set<string>();
  for (const key in hidAt) {
    const g = key.startsWith("G|") && isHidden(key, hidAt, shwAt) && parseG(key);
    if (g) names.add(g.name);
  }
  const list = [...names];
  if (hidAt) legacy.set(hidAt, { shwAt, names: list });
  return list;
}

/** Hidden categories as "type|name". Older versions kept the name alone: it then counts for the types that have it. */
export function fromLegacy(names: readonly string[], typesOf: (name: string) => readonly string[]): string[] {
  const typed = (name: string): string[] => {
    if (!name) return [];
    if (TYPES.some((type) => name.startsWith(`${type}|`))) return [name];
    const types = typesOf(name);
    return (types.length ? types : TYPES).map((type) => `${type}|${name}`);
  };
  return [...new Set(names.flatMap(typed))];
}

// Names given by the user

type Dated = readonly [unknown, unknown, ...unknown[]];
const isDated = (v: unknown): v is Dated => Array.isArray(v) && v.length > 1;

const isLater = (theirs: unknown, mine?: Dated): theirs is Dated =>
  isDated(theirs) && (!mine || dateOf(theirs[1]) > dateOf(mine[1]));

export const mergeRen = (a?: RenameMarks | null, b?: RenameMarks | null): RenameMarks =>
  overlay(a, b, (theirs, mine) =>
    isLater(theirs, mine) ? [String(theirs[0] ?? ""), dateOf(theirs[1])] : undefined,
  );

/** The marks with the names that were given or taken back here since. */
export function reconcileRen(
  ren: Readonly<Record<ItemId, string>>,
  idx: KeyIndex,
  renK?: RenameMarks,
  now = Date.now(),
): RenameMarks {
  const news = bare<RenameMarks[string]>();
  const seen = new Set<PortableKey>();
  for (const [id, name] of Object.entries(ren)) {
    const key = idx.k(id);
    // Two items with one key would take turns for ever.
    if (!key || seen.has(key)) continue;
    seen.add(key);
    if (renK?.[key]?.[0] !== name) news[key] = [name, after(now, renK?.[key]?.[1])];
  }
  for (const [key, [name, at]] of Object.entries(renK ?? {}))
    if (name && !seen.has(key) && idx.id(key)) news[key] = ["", after(now, at)];
  return overlay(renK, news, (mark) => mark);
}

export function applyRen(
  ren: Readonly<Record<ItemId, string>>,
  idx: KeyIndex,
  renK?: RenameMarks,
): Record<ItemId, string> {
  const out = bare(ren);
  const set = (id: ItemId, name: string) => {
    if (name) out[id] = name;
    else delete out[id];
  };
  // The user may have named another item with the key than the first.
  for (const id of Object.keys(ren)) {
    const mark = renK?.[idx.k(id)];
    if (mark) set(id, mark[0]);
  }
  for (const [key, [name]] of Object.entries(renK ?? {})) {
    const id = idx.id(key);
    if (id) set(id, name);
  }
  return out;
}

// Personal lists

export const listAlive = (mark?: ListNames[string]): boolean => !!mark && mark.at > mark.del;

/** An item without a key goes by its id, and is found only where that names an item without a key too. */
const keyIn = (id: ItemId, idx: KeyIndex): string => idx.k(id) || (idx.has(id) ? `#${id}` : "");

function idOf(key: string, idx: KeyIndex): ItemId {
  if (!key.startsWith("#")) return idx.id(key);
  const id = key.slice(1);
  return idx.has(id) && !idx.k(id) ? id : "";
}

const split = (mark: string): [list: string, key: string] => {
  const at = mark.indexOf(SEP);
  return [mark.slice(0, at), mark.slice(at + 1)];
};

export interface ListMarks {
  lm: ListNames;
  li: ListItems;
}

/** The items of a list by their dates: a list shows the oldest first, "À voir plus tard" the newest. */
const asDated = (list: string, keys: readonly string[]): readonly string[] =>
  list === LATER ? [...keys].reverse() : keys;

/** Dates the items of a list, in place, so that it keeps its order: they are shown by their dates. */
function orderMarks(li: ListItems, list: string, keys: readonly string[], now: number): void {
  let last = 0;
  for (const key of asDated(list, keys)) {
    const [, at] = li[list + SEP + key]!;
    last = at > last ? at : after(now, last);
    li[list + SEP + key] = [1, last];
  }
}

/**
 * Dates the items without a date that stand before a dated one: their source came later than that of the other. `marks` are
 * those of a list, the one to be dated first before the others.
 */
function dateLate(li: ListItems, marks: readonly string[]): void {
  let next: number | undefined;
  let isLate = false;
  for (const mark of [...marks].reverse()) {
    const held = li[mark];
    if (held?.[0]) next = held[1];
    else if (!held && next !== undefined) {
      li[mark] = [1, --next];
      isLate = true;
    }
  }
  if (!isLate) return;
  // Where no date is left in between, the others move on by no more than they must: nobody touched them.
  let last = 0;
  for (const mark of marks) {
    const held = li[mark];
    if (!held?.[0]) continue;
    last = Math.max(held[1], last + 1);
    if (held[1] !== last) li[mark] = [1, last];
  }
}

/** The marks with what was done to the personal lists here since. */
export function reconcileLists(
  lists: readonly FavList[],
  idx: KeyIndex,
  lm?: ListNames,
  li?: ListItems,
  now = Date.now(),
): ListMarks {
  const out: ListMarks = { lm: bare(lm), li: bare(li) };
  const here = new Map<string, Set<string>>();
  for (const { id, name, ids = [], moved } of lists) {
    if (!id) continue;
    const mark = out.lm[id];
    if (mark?.n !== name || !listAlive(mark))
      out.lm[id] = { n: name, at: after(now, mark?.at, mark?.del), del: mark?.del || 0 };
    const keys = new Set(ids.map((item) => keyIn(item, idx)));
    keys.delete("");
    here.set(id, keys);
    const marks = asDated(id, [...keys]).map((key) => id + SEP + key);
    dateLate(out.li, marks);
    let last = 0;
    for (const mark of marks) {
      const held = out.li[mark];
      // What came at one stroke has an order too.
      if (!held?.[0]) out.li[mark] = [1, (last = after(now, held?.[1], last))];
    }
    if (moved) orderMarks(out.li, id, [...keys], now);
  }
  for (const [mark, [on, at]] of Object.entries(out.li)) {
    const [list, key] = split(mark);
    const keys = here.get(list);
    if (on && keys && !keys.has(key) && idOf(key, idx)) out.li[mark] = [0, after(now, at)];
  }
  for (const [id, mark] of Object.entries(out.lm))
    if (listAlive(mark) && !here.has(id)) out.lm[id] = { ...mark, del: after(now, mark.at) };
  return out;
}

/** The first marks of a device. Its lists are new to the others; what is in them may have been taken out elsewhere. */
export const foundLists = (lists: readonly FavList[], idx: KeyIndex, now = Date.now()): ListMarks => ({
  lm: reconcileLists(lists, idx, {}, {}, now).lm,
  li: reconcileLists(lists, idx, {}, {}, FOUND).li,
});

export function mergeLists(a: Partial<ListMarks>, b: Partial<ListMarks>): ListMarks {
  const lm = bare<ListNames[string]>();
  for (const marks of [a.lm, b.lm]) {
    for (const [id, mark] of Object.entries(marks ?? {})) {
      if (!mark) continue;
      const [at, del, held] = [dateOf(mark.at), dateOf(mark.del), lm[id]];
      lm[id] = {
        ...(held && at <= held.at ? { n: held.n, at: held.at } : { n: String(mark.n ?? ""), at }),
        del: Math.max(del, held?.del ?? 0),
      };
    }
  }
  const later = (theirs: ListItems[string], mine?: ListItems[string]): ListItems[string] | undefined =>
    isLater(theirs, mine) ? [theirs[0] ? 1 : 0, dateOf(theirs[1])] : undefined;
  return { lm, li: overlay(a.li, b.li, later) };
}

/**
 * Items of a list whose source has never loaded here, as after a restored backup: no mark can tell of them, so they stay
 * where they stood.
 */
function withUnknown(ids: readonly ItemId[], before: readonly ItemId[], idx: KeyIndex): ItemId[] {
  const out = [...ids];
  let at = 0;
  for (const id of before) {
    const place = out.indexOf(id);
    if (place >= 0) at = place + 1;
    else if (!keyIn(id, idx)) out.splice(at++, 0, id);
  }
  return out;
}

/**
 * The personal lists as this device shows them: items that it lacks are left out, and keep their marks. `before` are the
 * lists that stood here.
 */
export function applyLists(
  lm: ListNames | undefined,
  li: ListItems | undefined,
  idx: KeyIndex,
  before: readonly FavList[] = [],
): FavList[] {
  const items = new Map<string, { id: ItemId; at: number }[]>();
  for (const [mark, [on, at]] of Object.entries(li ?? {})) {
    const [list, key] = split(mark);
    const id = on && listAlive(lm?.[list]) ? idOf(key, idx) : "";
    if (!id) continue;
    const held = items.get(list);
    if (held) held.push({ id, at });
    else items.set(list, [{ id, at }]);
  }
  const alive = Object.entries(lm ?? {}).filter(([, mark]) => listAlive(mark));
  alive.sort(([, a], [, b]) => a.at - b.at);
  return alive.map(([id, { n: name }]) => {
    const marks = (items.get(id) ?? []).sort(id === LATER ? (a, b) => b.at - a.at : (a, b) => a.at - b.at);
    const ids = [...new Set(marks.map((mark) => mark.id))];
    return { id, name, ids: withUnknown(ids, before.find((l) => l.id === id)?.ids ?? [], idx) };
  });
}

// What this device lacked

type Flagged<T> = Record<string, [value: T, at: number, away?: 1]>;

function flag<T>(marks: Flagged<T> | undefined, isHere: (key: string) => boolean): Flagged<T> {
  const other = bare<Flagged<T>[string]>();
  for (const key in marks) {
    const [value, at, flagged] = marks[key]!;
    const away = !!value && !isHere(key);
    if (away !== !!flagged) other[key] = away ? [value, at, 1] : [value, at];
  }
  return overlay(marks, other, (mark) => mark);
}

/** Notes, once lists were made of the marks, which items this device lacks: their absence is no removal. */
export const flagLists = (li: ListItems | undefined, idx: KeyIndex): ListItems =>
  flag(li, (mark) => !!idOf(split(mark)[1], idx));

/** The same for names. */
export const flagRen = (renK: RenameMarks | undefined, idx: KeyIndex): RenameMarks =>
  flag(renK, (key) => !!idx.id(key));

/** Marks as they leave the device. */
export const unflag = <T>(marks: Flagged<T> | undefined): Flagged<T> => flag(marks, () => true);

/** The lists with the items that this device lacked and has now. To be called before `reconcileLists`. */
export function regainLists(lists: readonly FavList[], idx: KeyIndex, li?: ListItems): FavList[] {
  const found = new Map<string, ItemId[]>();
  for (const [mark, [on, , away]] of Object.entries(li ?? {})) {
    if (!on || !away) continue;
    const [list, key] = split(mark);
    const id = idOf(key, idx);
    if (id) found.set(list, [...(found.get(list) ?? []), id]);
  }
  return lists.map((l) => {
    const back = found.get(l.id);
    if (!back) return l;
    const ids = [...new Set([...l.ids, ...back])];
    if (l.moved) return { ...l, ids };
    const dateIn = (id: ItemId) => li?.[l.id + SEP + keyIn(id, idx)]?.[1];
    // Each has the place that its date gives it. What has none yet stays before the next one, or came last.
    const dates = new Map(back.map((id) => [id, dateIn(id) ?? 0]));
    let next = Number.MAX_VALUE;
    for (const id of [...asDated(l.id, l.ids)].reverse()) dates.set(id, (next = dateIn(id) ?? next));
    const dated = [...asDated(l.id, ids)].sort((a, b) => dates.get(a)! - dates.get(b)!);
    return { ...l, ids: [...asDated(l.id, dated)] };
  });
}

/** The names with those of items that this device lacked and has now. To be called before `reconcileRen`. */
export function regainRen(
  ren: Readonly<Record<ItemId, string>>,
  idx: KeyIndex,
  renK?: RenameMarks,
): Record<ItemId, string> {
  const out = bare(ren);
  for (const [key, [name, , away]] of Object.entries(renK ?? {})) {
    const id = name && away ? idx.id(key) : "";
    if (id && !out[id]) out[id] = name;
  }
  return out;
}
