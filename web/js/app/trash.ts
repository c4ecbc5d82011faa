import { hostOf } from "../lib/synckeys";
import { DELETED, deleteForGood } from "../sources";
import { boot, S, save, saveCh, whenFull } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { toast } from "../ui";
import { $, draw, html, ic, type Markup } from "../util";
import { hiddenKeys, itemKey } from "./catalog";
import { ctx, provide } from "./ctx";
import { number } from "./groups";
import { chChanged, commit, hgK, st, touch } from "./state";

declare module "./ctx" {
  interface Core {
    /** Moves the current tab's items of these categories to the trash. */
    delGroups(names: string[]): Promise<void>;
    /** Draws the action bar of the edit mode. */
    bar(): void;
    /** Asks for a new PIN, twice. True when there is one now. */
    setupPin?(): Promise<boolean>;
  }
}

// Hidden items

/** Replaces the hidden keys and tells the account's other devices. The caller redraws. */
export function keepHidden(keys: Iterable<string>): void {
  S.hidK = [...keys];
  st.rev++;
  save();
  ctx.Sync?.soon(2500);
}

function setHiddenItems(items: readonly CatalogItem[], hide: boolean): void {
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

/** The catalogue and the trash are written together, so that no item can fall between them. */
function store(): void {
  chChanged();
  touch();
  save();
  saveCh({ trash: st.tr });
}

async function delChs(ids: ItemId[], quiet = false): Promise<void> {
  if (!ids.length) return;
  if (boot.partial) await whenFull();
  const gone = new Set(ids);
  const items = S.ch.filter((c) => gone.has(c.id));
  // Their source may be gone when the key is needed.
  items.forEach(itemKey);
  st.tr = [...st.tr, ...items];
  S.ch = S.ch.filter((c) => !gone.has(c.id));
  store();
  if (!quiet) ctx.Sync?.soon(2500);
}

async function delGroups(names: string[]): Promise<void> {
  const { tab } = st;
  const gone = new Set(names);
  const keys = new Set(names.map((group) => hgK(group)));
  if (boot.partial) await whenFull();
  const { off } = ctx.ensureIdx();
  const items = S.ch.filter((c) => gone.has(c.group) && ctx.inTab(c, tab) && !off.has(c.s || "a"));
  await delChs(items.map((c) => c.id));
  S.ord = S.ord.filter((group) => !gone.has(group));
  S.hg = S.hg.filter((key) => !keys.has(key));
  if (gone.has(st.grp)) st.grp = "*";
}

/** Items go back to the end of the catalogue, in sight. */
function bringBack(test: (c: CatalogItem) => boolean): number {
  const items = st.tr.filter(test);
  if (!items.length) return 0;
  const back = new Set(items);
  st.tr = st.tr.filter((c) => !back.has(c));
  S.ch = [...S.ch, ...items];
  unhideKeys(items);
  // Their categories may have another name by now.
  ctx.applyGren(S.ch);
  store();
  return items.length;
}

/** Restores the categories whose key, "type|name", passes. */
export function restore(test: (key: string) => boolean): void {
  S.hg = S.hg.filter((key) => !test(key));
  bringBack((c) => test(keyOf(c)));
  save();
}

function restoreIds(ids: ItemId[]): number {
  const wanted = new Set(ids);
  return bringBack((c) => wanted.has(c.id));
}

/** Empties the trash for good: its items stay away when their source is loaded again. */
async function clearTrash(): Promise<void> {
  if (boot.partial) await whenFull();
  if (!st.tr.length) return;
  const deleted = await deleteForGood(() => st.tr);
  st.tr = [];
  saveCh({ trash: st.tr, [DELETED]: deleted });
}

// The action bar

const plural = (n: number, noun: string): string => `${number(n)} ${noun}${n > 1 ? "s" : ""}`;

const button = (act: string, icon: string, label: string, cls = ""): Markup =>
  html`<button type="button" class="${cls}" data-a="${act}">${ic(icon, 16)}<span>${label}</span></button>`;

function selection(): Markup {
  const g = st.selG.size;
  const c = st.selC.size;
  if (!g && !c) return html`<span class="hint">Cochez des catégories ou des éléments</span>`;
  const count = [g && plural(g, "catégorie"), c && plural(c, "élément")].filter(Boolean).join(" + ");
  const locks = ctx.unlock && (S.pin || ctx.setupPin);
  return html`<b>${count}</b>${
    g > 0 && [
      button("hide", "eyeoff", "Masquer"),
      button("show", "eye", "Afficher"),
      locks && button("lock", "lock", "Verrouiller"),
    ]
  }${button("del", "trash", "Supprimer", "dg2")}${button("none", "x", "Désélectionner")}`;
}

function bar(): void {
  const el = $("#ab")!;
  el.hidden = !st.edit || st.tab === "home";
  if (el.hidden) return;
  const n = st.tr.length;
  const held = n ? `${number(n)} supprimés` : `${number(S.hg.length)} masquées`;
  const focused = el.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset["a"];
  draw(
    el,
    html`<div class="sel">${selection()}</div>
      <div class="all">
        ${st.tab !== "fav" && html`<button type="button" data-a="groups">Toutes les catégories</button>`}
        <button type="button" data-a="items">Tous les éléments</button>
        <button type="button" data-a="back">${ic("refresh", 15)}<span>Restaurer <i>(${held})</i></span></button>
      </div>`,
  );
  if (focused) ($(`[data-a="${focused}"]`, el) ?? $("button", el))?.focus();
}

const unselect = (): void => {
  st.selG.clear();
  st.selC.clear();
};

function hideTicked(hide: boolean): void {
  const keys = new Set(S.hg);
  for (const group of st.selG) {
    if (hide) keys.add(hgK(group));
    else keys.delete(hgK(group));
  }
  S.hg = [...keys];
  unselect();
  ctx.Sync?.soon(2500);
}

/** What each button of the bar does. False leaves everything as it was. */
const ACTIONS: Record<string, () => unknown> = {
  groups() {
    for (const [group] of ctx.groups()) st.selG.add(group);
  },
  items() {
    for (const c of ctx.list()) st.selC.add(c.id);
  },
  none: unselect,
  hide: () => hideTicked(true),
  show: () => hideTicked(false),
  async lock() {
    if (!S.pin && !(await ctx.setupPin?.())) return false;
    S.lock = [...new Set([...S.lock, ...st.selG])];
    chChanged();
    unselect();
    toast("Catégories verrouillées (code PIN requis pour y accéder)", "ok");
  },
  async del() {
    const names = [...st.selG];
    const ids = [...st.selC];
    const question = `Supprimer ${names.length + ids.length} sélection(s) ? Elles iront dans la corbeille.`;
    if (!(await ctx.confirmDel(question))) return false;
    if (boot.partial) await whenFull();
    const before = st.tr.length;
    await delGroups(names);
    await delChs(ids);
    toast(`${number(st.tr.length - before)} élément(s) déplacé(s) dans la corbeille`, "ok");
    unselect();
  },
  back() {
    ctx.openMgr();
    return false;
  },
};

async function onBar(e: Event): Promise<void> {
  const act = (e.target as Element).closest<HTMLElement>("[data-a]")?.dataset["a"];
  if (act && (await ACTIONS[act]!()) !== false) commit();
}

export function installTrash(): void {
  $("#ab")!.addEventListener("click", onBar);
}

provide({
  setHiddenItems,
  delChs,
  delGroups,
  restoreIds,
  restoreGroups: (keys) => restore((key) => keys.includes(key)),
  clearTrash,
  trashCount: () => st.tr.length,
  trash: () => st.tr,
  bar,
});
