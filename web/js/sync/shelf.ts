import { indexed, keeper } from "../../common/account/exchange/shelf";
import { catalogue } from "../catalogue";
import { isLive, TYPES } from "../lib/itemrules";
import { gKey, isHidden, parseG } from "../lib/synchide";
import { type KeyIndex, remembering } from "../lib/synckeys";
import { S } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { PcView } from "./records";

/* The catalogue and the trash as a run needs them. */

const own = (c: CatalogItem): string => c._og ?? c.group;

/**
 * Marks of the categories that were deleted whole: nothing of them is left. Where others know all that lies in the trash to
 * be deleted alone, the category has only got another name.
 */
function deletedWhole(bin: readonly CatalogItem[], groups: ReadonlySet<string>): Set<string> {
  const records = [S, ...Object.values(S.pd)];
  const isAlone = (mark: string) => records.some((r) => isHidden(mark, r.hidAt, r.shwAt));
  const whole = new Set<string>();
  for (const c of bin) {
    const group = gKey(c.type, own(c));
    if (!groups.has(group) && !whole.has(group) && !isAlone(`C|${catalogue.itemKey(c)}`)) whole.add(group);
  }
  return whole;
}

/** The mark by which the trash hides an item: its category's when that was deleted `whole`. */
function binMark(c: CatalogItem, whole: ReadonlySet<string>): string {
  const group = gKey(c.type, own(c));
  return whole.has(group) ? group : `C|${catalogue.itemKey(c)}`;
}

let made = 0;

function* make() {
  const [items, bin] = [S.ch, catalogue.trash()];
  const here = yield* indexed(items, own);
  const there = yield* indexed(bin, own);
  // The records may cite what lies in the trash: without its key, others would take it for an item of theirs.
  const idx: KeyIndex = {
    ...here.idx,
    k: (id) => here.idx.k(id) || there.idx.k(id),
    here: (key) => here.idx.here(key) || there.idx.here(key),
    at: (place) => here.idx.at(place) || there.idx.at(place),
    renamed: new Map([...there.idx.renamed, ...here.idx.renamed]),
  };
  const whole = deletedWhole(bin, here.groups);
  yield;
  /** Marks of what the trash hides. */
  const trash = new Set<string>();
  for (const c of bin) {
    const mark = binMark(c, whole);
    // Another copy with the same key was kept.
    if (!mark.startsWith("C|") || !here.idx.id(mark.slice(2))) trash.add(mark);
  }
  trash.delete("C|");
  return { rev: ++made, items, bin, idx, groups: here.groups, there, whole, trash };
}

export const shelf = keeper(({ items, bin }) => items === S.ch && bin === catalogue.trash(), make);

/** Whether a category has another name here, and which. */
export const shownAs = (own: string): string =>
  (S.grenK && Object.hasOwn(S.grenK, own) && S.grenK[own]![0]) || own;

let names: { of: unknown[]; own: Map<string, string[]> } = { of: [], own: new Map() };

/** The provider's names of categories, by the mark that the shown name would have. */
function ownNames(): ReadonlyMap<string, string[]> {
  const { rev, groups } = shelf.now();
  if (names.of[0] === rev && names.of[1] === S.grenK) return names.own;
  const own = new Map<string, string[]>();
  for (const mark of groups) {
    const { t, name } = parseG(mark)!;
    const shown = gKey(t, shownAs(name));
    const held = own.get(shown);
    if (held) held.push(name);
    else own.set(shown, [name]);
  }
  names = { of: [rev, S.grenK], own };
  return own;
}

/** The provider's names of all categories that are shown under a name, whatever their type. */
export function ownOf(shown: string): string[] {
  const here = TYPES.flatMap((type) => ownNames().get(gKey(type, shown)) ?? []);
  if (here.length) return [...new Set(here)];
  const given = Object.keys(S.grenK ?? {}).filter((own) => shownAs(own) === shown && own !== shown);
  return given.length ? given : [shown];
}

let remembered: { of: unknown[]; idx: KeyIndex } | undefined;

/** The catalogue's index with the items that the records cite. */
function index(): KeyIndex {
  const { rev, idx } = shelf.now();
  const of = [rev, S.ks];
  if (!remembered?.of.every((part, i) => part === of[i])) remembered = { of, idx: remembering(idx, S.ks) };
  return remembered.idx;
}

/** The catalogue and trash as they are now. Call it anew for each step: the records that it knows of change. */
export function view(): PcView {
  const { rev, groups, there, trash } = shelf.now();
  const idx = index();
  return {
    ...{ rev, idx, trash },
    known(key) {
      if (parseG(key)) return groups.has(key) || there.groups.has(key);
      const item = key.slice(2);
      return !!idx.id(item) || !!there.idx.id(item);
    },
    ownNames: (type, name) => ownNames().get(gKey(type, name)) ?? [],
    item(id) {
      const c = catalogue.get(id);
      return c && { n: catalogue.name(c), live: isLive(c) };
    },
  };
}

/** The items in the trash that marks name, alone or by their category. */
export function binned(marks: readonly string[]): CatalogItem[] {
  const wanted = new Set(marks);
  return catalogue.trash().filter((c) => wanted.has(binMark(c, shelf.now().whole)));
}
