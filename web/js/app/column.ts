import { drawNow, tell } from "../changes";
import { categoryName } from "../lib/catname";
import { titleOfList } from "../lib/later";
import { fitting } from "../lib/lookup";
import { UNSORTED } from "../lib/m3u";
import { spelt } from "../lib/names";
import { finish } from "../lib/steps";
import { afterPicture, atLeisure, nextPicture } from "../pacing";
import { boot, S } from "../store";
import type { ItemId } from "../types/catalog";
import { $, $$, debounce, draw, html, ic, insert, type Markup, count as number } from "../util";
import { lockedGroup, visibles } from "./catalog";
import { catText, groups, hidSet, moveGroup } from "./categories";
import { later } from "./ctx";
import { dragRows } from "./dragrows";
import { favAll, newList } from "./favs";
import { recentList } from "./list";
import { groupMenu, toggleG } from "./menus/category";
import { openGroup } from "./nav";
import { type GroupId, st } from "./state";

/* The column of categories, or of favourite lists. */

const gl = (): HTMLElement => $("#gl")!;
const filterBox = (): HTMLInputElement | null => $<HTMLInputElement>("#gq");
/** What the categories are filtered by. */
export const groupFilter = (): string => filterBox()?.value.trim().toLowerCase() ?? "";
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
  const inside = [
    ticks && html`<i class="tick">${ic("check", 12)}</i>`,
    icon && ic(icon, 17),
    html`<span ${own && id !== UNSORTED && html`translate="no"`}>${label}</span>`,
    count !== undefined && html`<small>${number(count)}</small>`,
  ];
  const state =
    ticks && html`role="checkbox" aria-checked="false" aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"`;
  return html`<div class="gr ${cls}" data-g="${id}" ${ticks && html`data-move`}>${[
    html`<button type="button" class="g" tabindex="-1" ${title && html`title="${title}"`} ${state}>${inside}</button>`,
    menu &&
      st.edit &&
      html`<button type="button" class="gm" tabindex="-1" title="Options" aria-label="Options">${ic("more", 16)}</button>`,
    ticks && html`<i class="grip" title="Glisser pour déplacer (Alt + ↑ ou ↓)" aria-hidden="true"></i>`,
  ]}</div>`;
}

/** Rows in a block. The browser skips a whole block while it is out of sight (`content-visibility` of `.grs`). */
const BLOCK = 40;

/**
 * Puts rows into blocks: to check at each frame which of hundreds of single rows are in sight takes longer than the
 * frame. In the edit mode rows are dragged to other places, and stand alone.
 */
function inBlocks(rows: Row[]): Markup {
  if (st.edit) return html`${rows.map(row)}`;
  const block = (part: Row[]) => html`<div class="grs" style="--n:${part.length}">${part.map(row)}</div>`;
  return html`${Array.from({ length: Math.ceil(rows.length / BLOCK) }, (_, i) => block(rows.slice(i * BLOCK, (i + 1) * BLOCK)))}`;
}

function favRows(): Row[] {
  const isShown = visibles(true);
  /** Other devices, and sources that are gone, have more. */
  const held = (ids: Iterable<ItemId>) =>
    [...ids].reduce((n, id) => {
      const c = st.byId.get(id);
      return c && isShown(c) ? n + 1 : n;
    }, 0);
  return [
    { id: "*", label: "Tous les favoris", icon: "star", count: held(favAll()) },
    ...(S.lists.length ? [{ id: "F:", label: "Favoris", icon: "heart", count: held(S.fav) }] : []),
    ...S.lists.map((l) => ({
      id: `F:${l.id}`,
      label: titleOfList(l),
      icon: "list",
      count: held(l.ids),
      menu: true,
    })),
    { id: "@new", label: "Nouvelle liste", icon: "plus", cls: "new" },
  ];
}

const lockedNow = (): ((group: string) => boolean) => (later.lockActive() ? lockedGroup : () => false);

/** The categories that the user sees as the column is filtered now, or would if he scrolled. */
export function listedGroups(): string[] {
  const hidden = st.edit ? new Set() : hidSet();
  const barred = later.kids() ? lockedNow() : () => false;
  const open = groups().flatMap(([name]) => (barred(name) || hidden.has(name) ? [] : [name]));
  const filter = spelt(groupFilter());
  return filter ? finish(fitting(open, filter, (name) => ({ n: spelt(name) }))) : open;
}

function categoryRows(): Row[] {
  const hidden = hidSet();
  const locked = lockedNow();
  const listed = new Set(listedGroups());
  const recent = S.hist.length ? recentList().length : 0;
  let total = 0;
  const rows: Row[] = [];
  for (const [name, count] of groups()) {
    const shut = locked(name);
    const hid = hidden.has(name);
    if (!shut && !hid) total += count;
    if (!listed.has(name)) continue;
    const text = catText(name);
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

/** Rows that are drawn first where a column has hundreds. The rest follows in later frames. */
const FIRST = 30;
/** The same at a start, when the column was nearly empty: that frame has much else to draw. */
const FEW = 12;
/** The rest comes in growing blocks, one a frame. Rows in the first, and in one that follows a slow one. */
const LEAST = 5;
/** A block is slow when it takes this much longer than the quickest one, ms. */
const LONG = 25;

/**
 * What the column shows but for its numbers, in short: making all its markup to see that nothing changed takes as long as
 * drawing it.
 */
let drawn = "";
const summary = (rows: Row[], none: boolean): string =>
  JSON.stringify([st.edit, none, rows.map((r) => [r.id, r.title ?? r.label, r.icon, typeof r.count, r.cls])]);
/** What it was filled with. */
let filled: Row[] = [];
/** Counts how often the column was filled: rows that are still to come for an earlier filling are dropped. */
let filling = 0;
let dragging = false;
/** The tab in which categories were ticked: another one has others, some of the same name. */
let tickedIn = "";

const standing = (): number => $$(".gr", gl()).length;

function fill(markup: Markup): void {
  filling++;
  draw(gl(), markup);
}

/** Draws the first rows now, and the others in later frames. */
function drawFirst(rows: Row[]): void {
  const open = rows.findIndex((r) => r.id === st.grp) + 1;
  const first = standing() > FEW ? FIRST : Math.max(FEW, open);
  fill(html`${rows.slice(0, first).map(row)}`);
  const mine = filling;
  afterPicture(async () => {
    let block = LEAST;
    let usual = Number.POSITIVE_INFINITY;
    for (let next = first; next < rows.length; ) {
      // The items beside the column are drawn first.
      await atLeisure(100);
      if (mine !== filling) return;
      const from = performance.now();
      insert(gl(), "beforeend", inBlocks(rows.slice(next, (next += block))));
      await nextPicture();
      const took = performance.now() - from;
      usual = Math.min(usual, took);
      // Names in a script that wasn't shown before take many times as long as others.
      block = took - usual > LONG ? LEAST : Math.min(BLOCK, 2 * block);
    }
    markTicks();
  });
}

/** Writes the numbers that have changed. Rows that are still to come bring theirs. */
function recount(rows: Row[]): void {
  const standing = $$(".gr", gl());
  for (const [i, { count }] of rows.entries()) {
    if (count === undefined || count === filled[i]!.count) continue;
    filled[i]!.count = count;
    const at = standing[i] && $("small", standing[i]);
    if (at) at.textContent = number(count);
  }
}

/** Draws the column anew, when it shows something else than before. */
export function renderGroups(): void {
  // The short list of a start names but a few categories.
  if (dragging || boot.partial) return;
  const other = tickedIn !== st.tab;
  if (other) for (const ticked of [st.selG, st.selC]) ticked.clear();
  tickedIn = st.tab;
  const box = filterBox();
  const typed = groupFilter();
  const fav = st.tab === "fav";
  const rows = fav ? favRows() : categoryRows();
  if (box) box.parentElement!.hidden = fav || (!typed && groups().length < WORTH_FILTERING);
  const none = !!typed && !fav && !rows.some((r) => r.own);
  const now = summary(rows, none);
  if (now === drawn) recount(rows);
  else {
    drawn = now;
    filled = rows;
    const fresh = other || standing() <= FIRST;
    if (fresh && rows.length > 2 * FIRST && rows.findIndex((r) => r.id === st.grp) < FIRST) drawFirst(rows);
    else fill(html`${inBlocks(rows)}${none && html`<p class="gnone">Aucune catégorie ne correspond.</p>`}`);
  }
  markTicks();
  markOpen();
}

export function markTicks(): void {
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

// Pointer and keys

/** Moves a category past the next one listed, up or down. */
function stepGroup(row: HTMLElement, step: 1 | -1): void {
  const rows = $$(".gr[data-move]", gl());
  const next = rows[rows.indexOf(row) + step];
  if (!next) return;
  const group = row.dataset["g"]!;
  moveGroup(group, next.dataset["g"]!, step > 0);
  drawNow();
  $(`.gr[data-g="${CSS.escape(group)}"]`, gl())?.scrollIntoView({ block: "nearest" });
}

const rowOf = (target: EventTarget | null): HTMLElement | null =>
  (target as Element | null)?.closest<HTMLElement>(".gr") ?? null;

async function addList(): Promise<void> {
  const list = await newList();
  if (list) openGroup("fav", `F:${list.id}`);
}

/** The press fell on a block drawn so lately that the browser found no row in it yet. */
let blind = false;

function onClick(e: MouseEvent): void {
  const isBlind = blind && !rowOf(e.target);
  const target = isBlind ? document.elementFromPoint(e.clientX, e.clientY) : (e.target as Element);
  const row = rowOf(target);
  if (!row) return;
  const id = row.dataset["g"]!;
  const menu = target!.closest(".gm");
  if (menu) groupMenu(id, { anchor: menu });
  else if (id === "@new") void addList();
  else if ("move" in row.dataset) toggleG(id);
  else openGroup(st.tab, id);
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

/** The row in focus is the one that Tab comes back to. */
function onFocus(e: FocusEvent): void {
  const row = rowOf(e.target);
  if (!row) return;
  for (const el of $$("[tabindex='0']", gl())) el.tabIndex = -1;
  $(".g", row)!.tabIndex = 0;
}

export function init(): void {
  const el = gl();
  insert(
    el,
    "beforebegin",
    html`<label class="gq" hidden>${ic("search", 15)}<input id="gq" type="search" placeholder="Filtrer les catégories" aria-label="Filtrer les catégories" autocomplete="off" spellcheck="false"></label>`,
  );
  const filter = () => {
    renderGroups();
    // What can be ticked at once is what it leaves.
    tell("ticks");
  };
  filterBox()!.addEventListener("input", debounce(filter, 120));
  el.addEventListener("pointerdown", (e) => (blind = (e.target as Element).matches(".grs")));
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
    drop(row, before) {
      // Below the last row, it follows that one: a filter may hide others.
      const other =
        before ??
        $$(".gr[data-move]", el)
          .filter((r) => r !== row)
          .at(-1);
      if (other) moveGroup(row.dataset["g"]!, other.dataset["g"]!, !before);
      // It stays where it was let go.
      drawNow();
    },
  });
}
