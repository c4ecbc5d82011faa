import { timesTold } from "../changes";
import { asShown } from "../i18n";
import { afterBars, categoryName } from "../lib/catname";
import { UNSORTED } from "../lib/m3u";
import { commonPrefix, stripPrefix } from "../lib/names";
import { movedBeside } from "../lib/order";
import { finish } from "../lib/steps";
import { breathe, inTurns } from "../pacing";
import { opt, S } from "../store";
import type { CatalogItem, ItemType } from "../types/catalog";
import type { TabId } from "../types/ctx";
import { ensureIdx, hiddenDups, hiddenGroups, visibles } from "./catalog";
import { later } from "./ctx";
import { col, commit, st } from "./state";
import { listing, separators } from "./tabs";

/* The categories of a tab: which there are, how they are called, which are hidden. */

export type Category = readonly [name: string, items: number];

/** The items of the current tab, hidden ones too, in catalogue order. Don't write to the list. */
export const pool = (): readonly CatalogItem[] => listing()?.items() ?? [];

/** The categories of each tab since something changed. */
let known = { rev: -1, of: "", ord: S.ord, tabs: new Map<TabId, readonly Category[]>() };

/** Items between two stops. */
const STEP = 500;

function* counting(): Generator<void, readonly Category[]> {
  const counts = new Map<string, number>();
  const isDup = hiddenDups();
  const isTitle = separators();
  // A category whose items are all hidden is still there.
  const isListed = visibles(true);
  let n = 0;
  for (const c of pool()) {
    if (++n % STEP === 0) yield;
    if (!isDup(c)) counts.set(c.group, (counts.get(c.group) ?? 0) + Number(!isTitle(c) && isListed(c)));
  }
  const names =
    S.gsort === "a"
      ? [...counts.keys()].sort(col().compare)
      : new Set([...S.ord.filter((name) => counts.has(name)), ...counts.keys()]);
  return Array.from(names, (name) => [name, counts.get(name)!]);
}

/** What is known as things are now: another object after each change. */
function present(): typeof known {
  const rev = timesTold("catalogue");
  const of = [st.edit, S.gsort, S.prof, later.lockActive(), later.kids()].join("|");
  if (known.rev !== rev || known.of !== of || known.ord !== S.ord)
    known = { rev, of, ord: S.ord, tabs: new Map() };
  return known;
}

/** The categories of the current tab with the number of their items, in display order. Don't write to the list. */
export function groups(): readonly Category[] {
  const { tabs } = present();
  const list = tabs.get(st.tab) ?? finish(counting());
  tabs.set(st.tab, list);
  return list;
}

/** Counts them in turns, so that a long catalogue doesn't hold up the page. */
export async function countGroups(): Promise<void> {
  const now = present();
  const { tab } = st;
  if (now.tabs.has(tab)) return;
  const list = await inTurns(counting(), breathe);
  if (now === present()) now.tabs.set(tab, list);
}

/** Puts a category right before another of the tab, or right `after` it. Those that aren't shown now keep their places. */
export function moveGroup(group: string, other: string, after: boolean): void {
  const type = typeHere();
  const all = [...ensureIdx().types].flatMap(([name, types]) => (types.has(type) ? name : []));
  const order = S.gsort === "a" ? [...all.sort(col().compare), ...S.ord] : [...S.ord, ...all];
  S.ord = movedBeside(order, group, other, after);
  S.gsort = "o";
  commit();
  later.Sync.soon(2500);
}

// Hidden ones

const typeHere = (): ItemType => listing()?.type ?? "live";

/** Key of a category in the list of hidden ones. */
export const hgK = (group: string, type: string = typeHere()): string => `${type}|${group}`;

/** Names of the hidden categories of a type. */
export const hidSet = (type: string = typeHere()): ReadonlySet<string> => hiddenGroups(type);

let trashed: { of?: CatalogItem[]; types: Map<string, Set<ItemType>> } = { types: new Map() };

/** The types of the items in a category, those in the trash included. */
export function typesOfGroup(group: string): ItemType[] {
  if (trashed.of !== st.tr) {
    trashed = { of: st.tr, types: new Map() };
    for (const c of st.tr) {
      const types = trashed.types.get(c.group) ?? new Set();
      trashed.types.set(c.group, types.add(c.type || "live"));
    }
  }
  return [...new Set([...(ensureIdx().types.get(group) ?? []), ...(trashed.types.get(group) ?? [])])];
}

/** Hidden categories were once kept by name alone: each becomes one key for every type that it can mean. */
export function migrateHg(): void {
  const all: ItemType[] = ["live", "film", "serie"];
  const keys = (hg: string[]) => {
    const each = hg.filter(Boolean).flatMap((entry) => {
      if (/^(?:live|film|serie)\|./s.test(entry)) return entry;
      const types = typesOfGroup(entry);
      return (types.length ? types : all).map((type) => hgK(entry, type));
    });
    return [...new Set(each)];
  };
  S.hg = keys(S.hg);
  for (const parked of Object.values(S.pd)) if (parked.hg) parked.hg = keys(parked.hg);
}

// How they are called

let prefix: { of: unknown; type: string; text: string } | undefined;

/** The beginning that the tab's categories share, not shown unless the user wishes it. */
function catPre(): string {
  if (opt("catPrefix")) return "";
  const type = st.tab === "fav" ? "" : typeHere();
  const of = ensureIdx().types;
  if (prefix?.of !== of || prefix.type !== type) {
    const names = [...of].filter(([, types]) => !type || types.has(type)).map(([name]) => name);
    prefix = { of, type, text: commonPrefix(names) };
  }
  return prefix.text;
}

/** A category with what the column makes a badge of. */
export const catText = (group: string): string => afterBars(stripPrefix(group, catPre()));

/** A category in a line of ours, as the column calls it. `country`: where others of that name stand beside it. */
export function catLabel(group: string, country = false): string {
  // It also stands among names, which nobody translates.
  if (group === UNSORTED) return asShown(group);
  const { code, name } = categoryName(catText(group));
  return country && code ? `${code} · ${name}` : name;
}
