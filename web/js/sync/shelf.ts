import { finish } from "../lib/steps";
import { gKey, parseG } from "../lib/synchide";
import { indexing, type KeyIndex, remembering } from "../lib/synckeys";
import { inTurns } from "../slices";
import { S, srcOf } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { CatalogSlice, ShellSlice } from "../types/ctx";
import type { PcView } from "./records";

/* The catalogue and the trash as a run needs them, kept until one of them is replaced. */

type Shell = Pick<ShellSlice & CatalogSlice, "byId" | "isLive" | "name" | "trash" | "itemKey">;

interface Shelf {
  items: readonly CatalogItem[];
  bin: readonly CatalogItem[];
  idx: KeyIndex;
  /** Marks of the categories that have items, by the provider's names. */
  groups: Set<string>;
  binIdx: KeyIndex;
  binGroups: Set<string>;
  /** Marks of what the trash hides. */
  trash: Set<string>;
}

let shell: Shell;
let shelf: Shelf | undefined;
let making: Promise<void> | undefined;

export function stand(ctx: Shell): void {
  shell = ctx;
}

export const isReady = (): boolean => shelf?.items === S.ch && shelf.bin === shell.trash();

/** The mark of an item's category. */
const groupOf = (c: CatalogItem): string => gKey(c.type, c._og ?? c.group);

/** The mark by which the trash hides an item: its whole category's when none of it is left. */
const binMark = (c: CatalogItem, groups: ReadonlySet<string>): string =>
  groups.has(groupOf(c)) ? `C|${shell.itemKey(c)}` : groupOf(c);

function* categories(items: readonly CatalogItem[]): Generator<void, Set<string>> {
  const out = new Set<string>();
  let n = 0;
  let [type, name]: (string | undefined)[] = [];
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const own = c._og ?? c.group;
    // Neighbours are mostly of one category.
    if (own === name && c.type === type) continue;
    [type, name] = [c.type, own];
    out.add(gKey(type, own));
  }
  return out;
}

function* make(items: readonly CatalogItem[], bin: readonly CatalogItem[]): Generator<void, Shelf> {
  const here = yield* indexing(items, srcOf);
  const groups = yield* categories(items);
  const binIdx = yield* indexing(bin, srcOf);
  // The records may cite what lies in the trash: without its key, others would take it for an item of theirs.
  const idx: KeyIndex = { ...here, k: (id) => here.k(id) || binIdx.k(id) };
  const binGroups = yield* categories(bin);
  const trash = new Set<string>();
  for (const c of bin) {
    const mark = binMark(c, groups);
    // Another copy with the same key was kept.
    if (!mark.startsWith("C|") || !here.id(mark.slice(2))) trash.add(mark);
  }
  trash.delete("C|");
  return { items, bin, idx, groups, binIdx, binGroups, trash };
}

/** Settles when `view` may be called. Whoever waits for anything else in between asks again. */
export async function ready(): Promise<void> {
  while (!isReady()) {
    making ??= inTurns(make(S.ch, shell.trash())).then((made) => {
      shelf = made;
      making = undefined;
    });
    await making;
  }
}

/** Whether a category has another name here, and which. */
export const shownAs = (own: string): string =>
  (S.grenK && Object.hasOwn(S.grenK, own) && S.grenK[own]![0]) || own;

let names: { of: unknown[]; own: Map<string, string[]> } = { of: [], own: new Map() };

/** The provider's names of categories, by the mark that the shown name would have. */
function ownNames(): ReadonlyMap<string, string[]> {
  if (names.of[0] === shelf && names.of[1] === S.grenK) return names.own;
  const own = new Map<string, string[]>();
  for (const mark of shelf!.groups) {
    const { t, name } = parseG(mark)!;
    const shown = gKey(t, shownAs(name));
    const held = own.get(shown);
    if (held) held.push(name);
    else own.set(shown, [name]);
  }
  names = { of: [shelf, S.grenK], own };
  return own;
}

/** The provider's names of all categories that are shown under a name, whatever their type. */
export function ownOf(shown: string): string[] {
  const here = ["live", "film", "serie"].flatMap((type) => ownNames().get(gKey(type, shown)) ?? []);
  if (here.length) return [...new Set(here)];
  const given = Object.keys(S.grenK ?? {}).filter((own) => shownAs(own) === shown && own !== shown);
  return given.length ? given : [shown];
}

let remembered: { of: unknown[]; idx: KeyIndex } | undefined;

/** The catalogue's index with the items that the records cite. */
function index(): KeyIndex {
  const of = [shelf, S.ks];
  if (!remembered?.of.every((part, i) => part === of[i]))
    remembered = { of, idx: remembering(shelf!.idx, S.ks) };
  return remembered.idx;
}

/** The catalogue and trash as they are now. Call it anew for each step: the records that it knows of change. */
export function view(): PcView {
  shelf ??= finish(make(S.ch, shell.trash()));
  const { idx, groups, binIdx, binGroups, trash } = shelf;
  return {
    rev: shelf,
    idx: index(),
    trash,
    known(key) {
      if (parseG(key)) return groups.has(key) || binGroups.has(key);
      const item = key.slice(2);
      return !!idx.id(item) || !!binIdx.id(item);
    },
    ownNames: (type, name) => ownNames().get(gKey(type, name)) ?? [],
    item(id) {
      const c = shell.byId.get(id);
      return c && { n: shell.name(c), live: shell.isLive(c) };
    },
  };
}

/** The items in the trash that marks name, alone or by their category. */
export function binned(marks: readonly string[]): CatalogItem[] {
  const wanted = new Set(marks);
  return shell.trash().filter((c) => wanted.has(binMark(c, shelf!.groups)));
}
