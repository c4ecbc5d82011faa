import { DELETED, deleteForGood } from "../../common/sources";
import { forgetKeys } from "../lib/names";
import { hostOf } from "../lib/synckeys";
import { ofNow } from "../lib/xtream";
import { mayDo } from "../profiles";
import { boot, idbGet, isSealed, opt, S, saveCh, srcOf, whenFull } from "../store";
import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import { ask } from "../ui";
import { hiddenKeys, itemKey } from "./catalog";
import { hgK } from "./categories";
import { later } from "./ctx";
import { applyGren } from "./renames";
import { commit, st } from "./state";
import { listing } from "./tabs";

/* What the user hid, deleted and wants back. */

/** True once the user agrees to a deletion, or wishes not to be asked. */
export async function confirmDel(msg: string, ok = "Supprimer"): Promise<boolean> {
  return !opt("confirmDel") || !!(await ask({ title: "Confirmation", msg, ok, danger: true, kept: true }));
}

/** The same for what every profile loses: a child needs an adult for that. */
export const mayDelete = async (msg: string): Promise<boolean> => (await confirmDel(msg)) && mayDo("remove");

// Hidden items

/** Replaces the hidden keys, here and on the account's other devices. */
export function keepHidden(keys: Iterable<string>): void {
  S.hidK = [...keys];
  commit();
  later.Sync.soon(2500);
}

export function setHiddenItems(items: readonly CatalogItem[], hide: boolean): void {
  const keys = new Set(hiddenKeys());
  for (const c of items) {
    const key = itemKey(c);
    if (hide && key) keys.add(key);
    else keys.delete(key);
  }
  keepHidden(keys);
}

function unhideKeys(items: readonly CatalogItem[]): void {
  if (!S.hidK.length) return;
  const shown = new Set(items.map(itemKey));
  S.hidK = S.hidK.filter((key) => !shown.has(key));
}

/**
 * Hidden keys of a source that is gone. What the trash holds is not lost, nor is what a present source may bring
 * back: playlists and portals name their items without naming themselves.
 */
export function lostKeys(): string[] {
  if (!S.hidK.length) return [];
  const known = new Set([...S.ch, ...st.tr].map(itemKey));
  const hosts = new Set(S.srcs.filter((s) => s.kind === "xt").map((s) => hostOf(s.h)));
  const others = S.srcs.some((s) => s.kind !== "xt");
  return S.hidK.filter((key) => {
    if (key.startsWith("G|") || known.has(key)) return false;
    const host = /^[LFS]\|(.*)\|/.exec(key)?.[1];
    return host === undefined ? !others : !hosts.has(host);
  });
}

// The trash

/** Key of the category that an item is in. */
export const keyOf = (c: CatalogItem): string => hgK(c.group, c.type || "live");

/** Settles when the catalogue and the trash are in place. A trash that couldn't be read is asked for again. */
export async function whole(): Promise<void> {
  if (boot.partial) await whenFull();
  if (!isSealed("trash")) return;
  const rest = (await idbGet<CatalogItem[]>("trash")) ?? [];
  const here = new Set(st.tr.map((c) => c.id));
  st.tr = [...rest.filter((c) => !here.has(c.id)), ...st.tr];
}

/** The catalogue and the trash are written together, so that no item can fall between them. */
function store(): void {
  saveCh({ trash: st.tr });
  commit();
}

/** Moves items to the trash. `quiet`: the account's other devices know it already. */
export async function delChs(ids: ItemId[], quiet = false): Promise<void> {
  if (!ids.length) return;
  await whole();
  const gone = new Set(ids);
  const items = S.ch.filter((c) => gone.has(c.id));
  // Their source may be gone when the key is needed.
  items.forEach(itemKey);
  st.tr = [...st.tr, ...items];
  S.ch = S.ch.filter((c) => !gone.has(c.id));
  store();
  if (!quiet) later.Sync.soon(2500);
}

/** Categories of a tab, and its items in them. */
export interface Meant {
  type: ItemType;
  names: readonly string[];
  ids: ItemId[];
}

/** Settles what is meant before a question is asked: a phone or a reminder may change the tab before the answer. */
export async function meant(names: readonly string[], here = listing()): Promise<Meant> {
  if (boot.partial) await whenFull();
  const groups = new Set(names);
  const items = here?.items().filter((c) => groups.has(c.group)) ?? [];
  return { type: here?.type ?? "live", names, ids: items.map((c) => c.id) };
}

/** Moves categories to the trash. */
export async function delGroups({ type, names, ids }: Meant): Promise<void> {
  const gone = new Set(names);
  const keys = new Set(names.map((group) => hgK(group, type)));
  S.ord = S.ord.filter((group) => !gone.has(group));
  S.hg = S.hg.filter((key) => !keys.has(key));
  if (gone.has(st.grp) && listing()?.type === type) st.grp = "*";
  commit();
  await delChs(ids);
}

/** Items go back to the end of the catalogue, in sight. Those of a removed source come when it does. */
function bringBack(test: (c: CatalogItem) => boolean): number {
  const items = st.tr.filter(test);
  if (!items.length) return 0;
  const back = new Set(items);
  st.tr = st.tr.filter((c) => !back.has(c));
  // They may have lain there since names were read otherwise.
  items.forEach(forgetKeys);
  const here = items.filter(srcOf).map((c) => ofNow(c, srcOf(c)));
  S.ch = [...S.ch, ...here];
  unhideKeys([...items, ...here]);
  // Their categories may have another name by now.
  applyGren();
  store();
  return items.length;
}

/** Restores the categories whose key, "type|name", passes. */
export function restore(test: (key: string) => boolean): void {
  S.hg = S.hg.filter((key) => !test(key));
  if (!bringBack((c) => test(keyOf(c)))) commit();
}

export function restoreIds(ids: ItemId[]): number {
  const wanted = new Set(ids);
  return bringBack((c) => wanted.has(c.id));
}

/** Empties the trash for good: its items stay away when their source is loaded again. */
export async function clearTrash(): Promise<void> {
  await whole();
  if (!st.tr.length) return;
  const deleted = await deleteForGood(() => st.tr);
  st.tr = [];
  saveCh({ trash: st.tr, [DELETED]: deleted });
}
