import { afterBars, categoryName } from "../lib/catname";
import { commonPrefix, stripPrefix } from "../lib/names";
import { afterPicture, breathe } from "../slices";
import { opt, S, save, saveCh } from "../store";
import type { CatalogItem, ItemType } from "../types/catalog";
import type { MenuItem, MenuPlace, TabId } from "../types/ctx";
import { ask, pop, toast } from "../ui";
import { $, $$, debounce, draw, html, ic, insert, type Markup } from "../util";
import { ensureIdx, hiddenDup } from "./catalog";
import { ctx, provide } from "./ctx";
import { dragRows } from "./dragrows";
import { listName } from "./favs";
import { chChanged, col, commit, type GroupId, hgK, hidSet, st, tType } from "./state";

declare module "./ctx" {
  interface Core {
    /** The items of the current tab, hidden ones too, in catalogue order. Don't write to the list. */
    pool(): readonly CatalogItem[];
    /** The categories of the current tab with the number of their items, in display order. Don't write to the list. */
    groups(): readonly Category[];
    renderGroups(): void;
  }
}

export type Category = readonly [name: string, items: number];

// What there is

function pool(): readonly CatalogItem[] {
  const i = ensureIdx();
  if (st.tab === "fav") {
    const ids = ctx.favSetFor(st.grp);
    return S.ch.filter((c) => ids.has(c.id) && !i.off.has(c.s || "a"));
  }
  if (st.tab === "radio" || st.tab === "film" || st.tab === "serie") return i[st.tab];
  return opt("radioTab") ? i.live.filter((c) => !c._r) : i.live;
}

/** The categories of each tab since something changed. */
let known = { of: "", ord: S.ord, tabs: new Map<TabId, readonly Category[]>() };

function groups(): readonly Category[] {
  const of = `${st.rev}|${st.chRev}|${st.edit}|${S.gsort}`;
  if (known.of !== of || known.ord !== S.ord) known = { of, ord: S.ord, tabs: new Map() };
  let list = known.tabs.get(st.tab);
  if (!list) {
    const counts = new Map<string, number>();
    for (const c of pool()) if (!hiddenDup(c)) counts.set(c.group, (counts.get(c.group) ?? 0) + 1);
    const names =
      S.gsort === "a"
        ? [...counts.keys()].sort(col.compare)
        : new Set([...S.ord.filter((name) => counts.has(name)), ...counts.keys()]);
    list = Array.from(names, (name) => [name, counts.get(name)!]);
    known.tabs.set(st.tab, list);
  }
  return list;
}

let trashed: { of?: CatalogItem[]; types: Map<string, Set<ItemType>> } = { types: new Map() };

/** The types of the items in a category, those in the trash included. */
function typesOfGroup(group: string): ItemType[] {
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
function migrateHg(): void {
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

// How categories are called

let prefix: { key: string; text: string } | undefined;

/** The beginning that the tab's categories share, not shown unless the user wishes it. */
function catPre(): string {
  if (opt("catPrefix")) return "";
  const type = st.tab === "fav" ? "" : tType();
  const key = `${st.chRev}|${type}`;
  if (prefix?.key !== key) {
    const names = [...ensureIdx().types]
      .filter(([, types]) => !type || types.has(type))
      .map(([name]) => name);
    prefix = { key, text: commonPrefix(names) };
  }
  return prefix.text;
}

const catLabel = (group: string): string => afterBars(stripPrefix(group, catPre()));

// Renaming

/** Puts the new names wherever categories are kept by name. */
function follow(renamed: ReadonlyMap<string, string>): void {
  const now = (name: string) => renamed.get(name) ?? name;
  const key = (k: string) => {
    const bar = k.indexOf("|") + 1;
    return k.slice(0, bar) + now(k.slice(bar));
  };
  const each = (list: string[], change: (name: string) => string) => [...new Set(list.map(change))];
  S.ord = each(S.ord, now);
  S.lock = each(S.lock, now);
  S.hg = each(S.hg, key);
  for (const parked of Object.values(S.pd)) if (parked.hg) parked.hg = each(parked.hg, key);
  if (st.tab !== "fav") st.grp = now(st.grp);
  for (const tab of ["live", "radio", "film", "serie"] as const)
    if (st.tgrp[tab]) st.tgrp[tab] = now(st.tgrp[tab]);
}

function applyGren(items: CatalogItem[] = S.ch): number {
  const names = S.grenK ?? {};
  const renamed = new Map<string, string>();
  let n = 0;
  let from: string | undefined;
  let to = "";
  for (const c of items) {
    const own = c._og ?? c.group;
    if (own !== from) {
      from = own;
      to = (Object.hasOwn(names, own) && names[own]![0]) || own;
    }
    if (c.group !== to) {
      renamed.set(c.group, to);
      c.group = to;
      n++;
    }
    if (to !== own) c._og = own;
    else if (c._og !== undefined) delete c._og;
  }
  // Items just loaded have the provider's names, everything else the new ones: what is a new name stays.
  if (items !== S.ch) for (const name of [...renamed.values()]) renamed.delete(name);
  if (n) follow(renamed);
  if (n && items === S.ch) {
    chChanged();
    saveCh();
  }
  return n;
}

/** Renames a category here and, through the account, everywhere. The caller redraws. */
function renameGroup(group: string, name: string): void {
  // Providers name categories as they like: without a prototype, any name is a key like the others.
  const names: NonNullable<typeof S.grenK> = Object.assign(Object.create(null), S.grenK);
  for (const c of S.ch) {
    if (c.group !== group) continue;
    const own = c._og ?? c.group;
    names[own] = [own === name ? "" : name, Date.now()];
  }
  S.grenK = names;
  applyGren();
  ctx.Sync?.soon(1500);
}

// The order

/** Puts a category before another of the tab, or last. The categories of other tabs keep their order. */
function moveGroup(group: string, before: string | null): void {
  const here = groups().map(([name]) => name);
  const order = here.filter((name) => name !== group);
  order.splice(before === null ? order.length : order.indexOf(before), 0, group);
  const shown = new Set(here);
  S.ord = [...order, ...S.ord.filter((name) => !shown.has(name))];
  S.gsort = "o";
  st.rev++;
  save();
  ctx.Sync?.soon(2500);
  renderGroups();
}

/** Moves a category one row up or down. */
function stepGroup(row: HTMLElement, step: 1 | -1): void {
  const rows = $$(".gr[data-move]", gl());
  const at = rows.indexOf(row);
  const target = step < 0 ? rows[at - 1] : rows[at + 2];
  if (at < 0 || (step < 0 ? !target : at === rows.length - 1)) return;
  moveGroup(row.dataset["g"]!, target?.dataset["g"] ?? null);
  $(`.gr[data-g="${CSS.escape(row.dataset["g"]!)}"] > .g`, gl())?.focus();
}

// The column

/** Far faster than `toLocaleString`, for the thousands of counts of a column. */
export const { format: number } = new Intl.NumberFormat("fr-BE");
const gl = (): HTMLElement => $("#gl")!;
const filterBox = (): HTMLInputElement | null => $<HTMLInputElement>("#gq");
/** Fewer categories than this are seen at a glance. */
const WORTH_FILTERING = 12;

interface Row {
  id: GroupId;
  label: string | Markup;
  icon?: string;
  title?: string;
  count?: number;
  /** A category that can be ticked and moved. */
  own?: boolean;
  menu?: boolean;
  cls?: string;
}

const labels = new Map<string, Markup>();

function label(name: string): Markup {
  let made = labels.get(name);
  if (made) return made;
  const { code, name: text } = categoryName(name);
  made = html`${code && html`<em>${code}</em>`}${text}`;
  if (labels.size > 5000) labels.clear();
  labels.set(name, made);
  return made;
}

function row({ id, label, icon, title, count, own, menu, cls }: Row): Markup {
  const ticks = own && st.edit;
  return html`<div class="gr ${cls}" data-g="${id}" ${ticks && html`data-move`}>
    <button type="button" class="g" tabindex="-1" ${title && html`title="${title}"`} ${ticks && html`role="checkbox" aria-checked="false" aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"`}>
      ${ticks && html`<i class="tick">${ic("check", 12)}</i>`}${icon && ic(icon, 17)}<span>${label}</span>
      ${count !== undefined && html`<small>${number(count)}</small>`}
    </button>
    ${menu && st.edit && html`<button type="button" class="gm" tabindex="-1" title="Options" aria-label="Options">${ic("more", 16)}</button>`}
    ${ticks && html`<i class="grip" title="Glisser pour déplacer (Alt + ↑ ou ↓)" aria-hidden="true"></i>`}
  </div>`;
}

function favRows(): Row[] {
  return [
    { id: "*", label: "Tous les favoris", icon: "star", count: ctx.favAll().size },
    ...(S.lists.length ? [{ id: "F:", label: "Favoris", icon: "heart", count: S.fav.length }] : []),
    ...S.lists.map((l) => ({
      id: `F:${l.id}`,
      label: l.name,
      icon: "list",
      count: l.ids.length,
      menu: true,
    })),
    { id: "@new", label: "Nouvelle liste", icon: "plus", cls: "new" },
  ];
}

function categoryRows(filter: string): Row[] {
  const hidden = hidSet();
  const locked = ctx.lockActive?.() ? ctx.lockedGroup : () => false;
  const kids = !!ctx.kids?.();
  const recent = S.hist.length ? ctx.recentList().length : 0;
  let total = 0;
  const rows: Row[] = [];
  for (const [name, count] of groups()) {
    const shut = locked(name);
    const hid = hidden.has(name);
    if (!shut && !hid) total += count;
    if ((shut && kids) || (hid && !st.edit) || !name.toLowerCase().includes(filter)) continue;
    const text = catLabel(name);
    rows.push({
      id: name,
      label: label(text),
      title: text,
      own: true,
      menu: true,
      ...(shut ? { icon: "lock" } : { count }),
      ...(hid && { cls: "hid", icon: "eyeoff" }),
    });
  }
  return [
    { id: "*", label: "Toutes les catégories", icon: "grid", count: total },
    ...(recent ? [{ id: "@recent", label: "Récemment regardé", icon: "clock", count: recent }] : []),
    ...rows,
  ];
}

/** Rows that the first picture of a column needs. Where there are hundreds, the rest follows it. */
const FIRST = 50;
/** Rows of that rest that are drawn at once. */
const BLOCK = 250;

/** What the column shows, in short: making all its markup to see that nothing changed takes as long as drawing it. */
let drawn = "";
const summary = (rows: Row[], none: boolean): string =>
  JSON.stringify([st.edit, none, rows.map((r) => [r.id, r.title ?? r.label, r.icon, r.count, r.cls])]);
/** Counts what was drawn: a rest that comes too late is dropped. */
let drawing = 0;
let dragging = false;
/** The tab in which categories were ticked: another one has others, some of the same name. */
let tickedIn = "";

/** Draws the column anew; whoever was in it with the keyboard stays there. */
function refill(el: HTMLElement, markup: Markup): void {
  const focused = el.contains(document.activeElement)
    ? rowOf(document.activeElement)?.dataset["g"]
    : undefined;
  draw(el, markup);
  if (focused !== undefined)
    $(`.gr[data-g="${CSS.escape(focused)}"] > .g`, el)?.focus({ preventScroll: true });
}

function renderGroups(): void {
  if (dragging) return;
  const other = tickedIn !== st.tab;
  if (other) st.selG.clear();
  tickedIn = st.tab;
  const box = filterBox();
  const typed = box?.value.trim().toLowerCase() ?? "";
  const fav = st.tab === "fav";
  const rows = fav ? favRows() : categoryRows(typed);
  if (box) box.parentElement!.hidden = fav || (!typed && groups().length < WORTH_FILTERING);
  const none = !!typed && !fav && !rows.some((r) => r.own);
  const now = summary(rows, none);
  const el = gl();
  const mine = ++drawing;
  const fresh = other || el.childElementCount <= FIRST;
  if (fresh && rows.length > 2 * FIRST && rows.findIndex((r) => r.id === st.grp) < FIRST) {
    drawn = "";
    refill(el, html`${rows.slice(0, FIRST).map(row)}`);
    afterPicture(async () => {
      for (let i = FIRST; i < rows.length && mine === drawing; i += BLOCK) {
        insert(el, "beforeend", html`${rows.slice(i, i + BLOCK).map(row)}`);
        await breathe();
      }
      if (mine === drawing) drawn = now;
    });
  } else if (now !== drawn) {
    refill(el, html`${rows.map(row)}${none && html`<p class="gnone">Aucune catégorie ne correspond.</p>`}`);
    drawn = now;
  }
  markTicks();
  markOpen();
}

function markTicks(): void {
  for (const row of $$(".gr[data-move]", gl())) {
    const on = st.selG.has(row.dataset["g"]!);
    if (on === row.classList.contains("chk")) continue;
    row.classList.toggle("chk", on);
    $(".g", row)!.ariaChecked = String(on);
  }
}

/** Marks the open category: the one row that Tab stops at. */
function markOpen(): void {
  const el = gl();
  for (const g of $$(".g.on, .g[tabindex='0']", el)) {
    g.classList.remove("on");
    g.ariaCurrent = null;
    g.tabIndex = -1;
  }
  const open = $(`.gr[data-g="${CSS.escape(st.grp)}"] > .g`, el);
  open?.classList.add("on");
  if (open) open.ariaCurrent = "true";
  const stop = open ?? $(".g", el);
  if (stop) stop.tabIndex = 0;
}

function toggleG(group: string): void {
  if (!st.selG.delete(group)) st.selG.add(group);
  markTicks();
  ctx.bar();
}

// Menus

async function renameList(id: string): Promise<void> {
  const list = S.lists.find((l) => l.id === id);
  if (!list) return;
  const answer = await ask({ title: "Renommer la liste", value: list.name, ok: "Renommer" });
  const name = listName(answer ?? "");
  if (!name) return;
  list.name = name;
  save();
  ctx.render();
}

async function deleteList(id: string): Promise<void> {
  const list = S.lists.find((l) => l.id === id);
  const question = `Supprimer la liste « ${list?.name} » ? (les éléments ne sont pas supprimés)`;
  if (!list || !(await ctx.confirmDel(question))) return;
  S.lists = S.lists.filter((l) => l.id !== id);
  if (st.grp === `F:${id}`) st.grp = "*";
  commit();
}

async function askName(group: string): Promise<void> {
  const answer = await ask({ title: "Renommer la catégorie", value: group, ok: "Renommer" });
  const name = answer?.trim();
  if (!name || name === group) return;
  renameGroup(group, name);
  commit();
}

async function deleteGroup(group: string): Promise<void> {
  const question = `Supprimer la catégorie « ${group} » ? Elle sera placée dans la corbeille.`;
  if (!(await ctx.confirmDel(question))) return;
  await ctx.delGroups([group]);
  toast("Catégorie déplacée dans la corbeille", "ok");
  commit();
}

function toggleHidden(group: string): void {
  const key = hgK(group);
  const hide = !S.hg.includes(key);
  S.hg = hide ? [...S.hg, key] : S.hg.filter((k) => k !== key);
  ctx.Sync?.soon(2500);
  commit();
  if (hide && !st.edit)
    toast(`« ${group} » masquée sur tous vos appareils · Éditer › Restaurer pour la réafficher`, "ok");
}

function listEntries(id: string): MenuItem[] {
  return [
    { label: "Renommer…", icon: "edit", fn: () => void renameList(id) },
    { label: "Supprimer la liste", icon: "trash", cls: "dg2", fn: () => void deleteList(id) },
  ];
}

function categoryEntries(group: string): MenuItem[] {
  /** What is locked stays as it is until the PIN is given. */
  const free = (act: () => unknown) => async () => {
    if (!(ctx.lockActive?.() && ctx.lockedGroup(group)) || (await ctx.unlock?.())) act();
  };
  const ticked = st.selG.has(group);
  const hidden = S.hg.includes(hgK(group));
  return [
    ...(st.edit
      ? [{ label: ticked ? "Décocher" : "Cocher", icon: "check", fn: free(() => toggleG(group)) }]
      : []),
    {
      label: hidden ? "Afficher" : "Masquer",
      icon: hidden ? "eye" : "eyeoff",
      fn: free(() => toggleHidden(group)),
    },
    { sep: true },
    { label: "Renommer…", icon: "edit", fn: free(() => askName(group)) },
    { label: "Supprimer", icon: "trash", cls: "dg2", fn: free(() => deleteGroup(group)) },
  ];
}

function groupMenu(id: GroupId, place: MenuPlace): void {
  const fav = st.tab === "fav";
  if (fav ? !/^F:./.test(id) : id === "*" || id === "@recent") return;
  const open = { label: "Ouvrir", icon: "play", fn: () => ctx.openGroup(st.tab, id) };
  pop([open, ...(fav ? listEntries(id.slice(2)) : categoryEntries(id))], place);
}

// Pointer and keys

const rowOf = (target: EventTarget | null): HTMLElement | null =>
  (target as Element | null)?.closest<HTMLElement>(".gr") ?? null;

async function addList(): Promise<void> {
  const list = await ctx.newList();
  if (list) ctx.openGroup("fav", `F:${list.id}`);
}

function onClick(e: MouseEvent): void {
  const row = rowOf(e.target);
  if (!row) return;
  const id = row.dataset["g"]!;
  const menu = (e.target as Element).closest(".gm");
  // After a click the arrow keys go back to the channels.
  if (e.detail && !menu) (document.activeElement as HTMLElement | null)?.blur();
  if (menu) groupMenu(id, { anchor: menu });
  else if (id === "@new") void addList();
  else if ("move" in row.dataset) toggleG(id);
  else ctx.openGroup(st.tab, id);
}

function onMenu(e: MouseEvent): void {
  const row = rowOf(e.target);
  if (!row || row.dataset["g"] === "@new") return;
  e.preventDefault();
  groupMenu(row.dataset["g"]!, e.button === 2 ? { x: e.clientX, y: e.clientY } : { anchor: row });
}

const STEPS: Record<string, (at: number, n: number) => number> = {
  ArrowDown: (at, n) => Math.min(at + 1, n - 1),
  ArrowUp: (at) => Math.max(at - 1, 0),
  Home: () => 0,
  End: (_, n) => n - 1,
};

function onKey(e: KeyboardEvent): void {
  const row = rowOf(e.target);
  if (!row || e.ctrlKey || e.metaKey || e.defaultPrevented) return;
  if (e.altKey) {
    if (!("move" in row.dataset) || (e.key !== "ArrowUp" && e.key !== "ArrowDown")) return;
    e.preventDefault();
    stepGroup(row, e.key === "ArrowUp" ? -1 : 1);
  } else if (Object.hasOwn(STEPS, e.key)) {
    const all = $$(".g", gl());
    const from = all.indexOf($(".g", row)!);
    e.preventDefault();
    all[STEPS[e.key]!(from, all.length)]?.focus();
  } else if (e.key !== " ") return;
  // The player listens to these keys too.
  e.stopPropagation();
}

/** The row in focus is the one that Tab comes back to, with its menu. */
function onFocus(e: FocusEvent): void {
  const row = rowOf(e.target);
  if (!row) return;
  for (const el of $$("[tabindex='0']", gl())) el.tabIndex = -1;
  for (const el of $$("button", row)) el.tabIndex = 0;
}

export function installGroups(): void {
  const el = gl();
  insert(
    el,
    "beforebegin",
    html`<label class="gq" hidden>${ic("search", 15)}<input id="gq" type="search" placeholder="Filtrer les catégories" aria-label="Filtrer les catégories" autocomplete="off" spellcheck="false"></label>`,
  );
  filterBox()!.addEventListener("input", debounce(renderGroups, 120));
  el.addEventListener("click", onClick);
  el.addEventListener("contextmenu", onMenu);
  el.addEventListener("keydown", onKey);
  el.addEventListener("focusin", onFocus);
  dragRows(el, {
    rows: ".gr[data-move]",
    grip: ".grip",
    not: ".gm",
    start: () => (dragging = true),
    end() {
      dragging = false;
      renderGroups();
    },
    drop: (row, before) => moveGroup(row.dataset["g"]!, before?.dataset["g"] ?? null),
  });
}

provide({
  pool,
  groups,
  typesOfGroup,
  migrateHg,
  catLabel,
  applyGren(items) {
    const n = applyGren(items);
    // Items that are only being made ready aren't shown yet.
    if (n && !items) ctx.render();
    return n;
  },
  renderGroups,
});
