import { accountOf, isList } from "../../js/lib/deleted";
import { UNSORTED } from "../../js/lib/m3u";
import { bare } from "../../js/lib/objects";
import { sourceId } from "../../js/lib/sources";
import { gKey } from "../../js/lib/synchide";
import { opt, S, setOpt } from "../../js/store";
import type { CatalogItem, ItemType, Source } from "../../js/types/catalog";
import type { DatedMarks, RenameMarks } from "../../js/types/state";
import { records } from "./hidden";

/*
 * Providers rename their categories: "FILMS 2025" is "FILMS 2026" one morning. What the user said of the old one holds
 * for the new one too, and is no younger for it: nobody made a gesture.
 */

interface Move {
  /** A playlist doesn't say what its entries are: another category may make films of them. */
  was: ItemType;
  type: ItemType;
  from: string;
  to: string;
  n: number;
}

const typeOf = (c: CatalogItem): ItemType => c.type ?? "live";
const ownGroup = (c: CatalogItem): string => c._og ?? c.group;

/** How many items of a source each category has, and the categories of all sources, by type and by name alone. */
function* tally(items: readonly CatalogItem[], id: string) {
  const sizes = new Map<string, number>();
  const names = new Set<string>();
  let last = { type: "" as ItemType, name: "", own: false, key: "" };
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const [type, name, own] = [typeOf(c), ownGroup(c), sourceId(c) === id];
    if (type !== last.type || name !== last.name || own !== last.own) {
      last = { type, name, own, key: gKey(type, name) };
      names.add(last.key).add(name);
    }
    if (own) sizes.set(last.key, (sizes.get(last.key) ?? 0) + 1);
  }
  return { names, size: (type: ItemType, name: string) => sizes.get(gKey(type, name)) ?? 0 };
}

/** The list with `to` right after `from`, where that is in it. */
const beside = <L extends string[] | undefined>(list: L, from: string, to: string): L =>
  list?.includes(from) && !list.includes(to)
    ? (list.flatMap((name) => (name === from ? [name, to] : [name])) as L)
    : list;

/** The map with the entry of `from` for `to` too, unless that has one. */
function alsoFor<M extends DatedMarks | RenameMarks>(marks: M, from: string, to: string): M {
  if (!marks || !Object.hasOwn(marks, from) || Object.hasOwn(marks, to)) return marks;
  return Object.assign(bare(marks as Record<string, unknown>), { [to]: marks[from] }) as M;
}

/** The name under which this face keeps a category in its lists. */
const shownAs = (own: string): string => (S.grenK && Object.hasOwn(S.grenK, own) && S.grenK[own]![0]) || own;

/** What belongs to the category as such: its name and place unless it is but a part of the old one, and its lock. */
function carryName({ from, to }: Move, isPart: boolean): void {
  if (!isPart) {
    if (S.grenK) S.grenK = alsoFor(S.grenK, from, to);
    const given = opt("gGrenK");
    const names = alsoFor(given, from, to);
    if (names !== given) void setOpt("gGrenK", names);
    S.ord = beside(S.ord, shownAs(from), shownAs(to));
  }
  S.lock = beside(S.lock, shownAs(from), shownAs(to));
  // These travel whole. Dated now, an old code would win over a new one of another device.
  const shared = opt("shared") ?? {};
  const { par, ord } = shared;
  const lock = beside(par?.[0].lock, from, to);
  const order = isPart ? ord?.[0] : beside(ord?.[0] ?? undefined, from, to);
  const next = { ...shared };
  if (par && lock && lock !== par[0].lock) next.par = [{ ...par[0], lock }, par[1] + 1];
  if (ord && order && order !== ord[0]) next.ord = [order, ord[1] + 1];
  if (next.par !== par || next.ord !== ord) void setOpt("shared", next);
}

/** Hides the new category from whom the old one was hidden. */
function carryHidden({ was, type, from, to }: Move): void {
  const [old, now] = [gKey(was, from), gKey(type, to)];
  for (const d of records()) {
    const { o } = d;
    // Another device has met the new one, and the user may have shown it again there.
    if ([d.hidAt, d.shwAt, o?.gHidAt, o?.gShwAt].some((marks) => marks && Object.hasOwn(marks, now)))
      continue;
    if (d.hidAt) d.hidAt = alsoFor(d.hidAt, old, now);
    if (d.shwAt) d.shwAt = alsoFor(d.shwAt, old, now);
    if (o?.gHidAt) o.gHidAt = alsoFor(o.gHidAt, old, now);
    if (o?.gShwAt) o.gShwAt = alsoFor(o.gShwAt, old, now);
    if (d.hg) d.hg = beside(d.hg, `${was}|${shownAs(from)}`, `${type}|${shownAs(to)}`);
    if (d.tvHid?.[was]?.includes(from))
      d.tvHid = { ...d.tvHid, [type]: [...new Set([...(d.tvHid[type] ?? []), to])] };
  }
}

/**
 * Collects the items of `source` that are in another category now. `apply` finds out which categories have got another
 * name. Those of a playlist may have come at last: then each is a part of what had none.
 */
export function categoryChanges(source: Source) {
  const moves = new Map<string, Move>();
  return {
    see(c: CatalogItem, old: CatalogItem): void {
      const [from, to] = [ownGroup(old), ownGroup(c)];
      if (from === to) return;
      const [was, type] = [typeOf(old), typeOf(c)];
      const key = [was, type, from, to].join("\n");
      const move = moves.get(key);
      if (move) move.n++;
      else moves.set(key, { was, type, from, to, n: 1 });
    },
    *apply(before: readonly CatalogItem[], now: readonly CatalogItem[]): Generator<void, void> {
      if (!moves.size) return;
      const then = yield* tally(before, source.id);
      const is = yield* tally(now, source.id);
      const isMost = (n: number, all: number) => n * 2 > all;
      for (const move of moves.values()) {
        const { was, type, from, to, n } = move;
        const isPart = from === UNSORTED && isList(accountOf(source));
        if (then.names.has(gKey(type, to)) || !isMost(n, is.size(type, to))) continue;
        if (!isPart && (is.size(was, from) || !isMost(n, then.size(was, from)))) continue;
        if (!then.names.has(to)) carryName(move, isPart);
        carryHidden(move);
      }
    },
  };
}
