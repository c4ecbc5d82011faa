import { nowOf } from "../../common/guide/programmes";
import { allOff, emptyBox } from "../emptystate";
import { elapsed } from "../lib/itemrules";
import { titleOfList } from "../lib/later";
import { count } from "../lib/locale";
import { asIs } from "../lib/translate";
import { afterPicture } from "../pacing";
import { setHeir } from "../page/focus";
import { setStop } from "../page/stops";
import { openSrc } from "../srcui";
import { boot, opt, S } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { $, $$, draw, html, ic, insert, type Markup, make, setText } from "../util";
import { type Measures, mount, type WindowedList } from "../vlist";
import { catLabel, groups, hidSet } from "./categories";
import { catSheet } from "./categorysheet";
import { later } from "./ctx";
import { isDeadCh } from "./deadchannels";
import { favAll } from "./favs";
import { type Drawing, dress, ICONS, itemHTML, lineOf, markWatched, progress, spoken, tallest } from "./item";
import { forgetOld, list, quickFilter, setFilter } from "./list";
import { sortMenu } from "./menus/sort";
import { isLive, name, SORTL, SORTS, st } from "./state";
import { gridMode, listing, separates, separators } from "./tabs";
import { curUrl } from "./video";

/* The list of the current tab and category. */

/** The largest list that is drawn whole. */
const WHOLE = 300;
/** How many of its items are drawn first. The rest follows in the next frame. */
const FIRST = 40;

const chs = (): HTMLElement => $("#chs")!;

// Above the items

const CHIPS: [key: "lang" | "q" | "year", value: string, label: string][] = [
  ["lang", "vf", "VF"],
  ["lang", "vo", "VOSTFR"],
  ["q", "4K", "4K"],
  ["q", "FHD", "Full HD"],
  ["year", "2020+", "2020 et +"],
];

/** How the open category is called on the phone's category button. */
function groupLabel(): string {
  if (st.grp === "*") return st.tab === "fav" ? "Tous les favoris" : "Toutes les catégories";
  if (st.grp === "@recent") return "Récemment regardé";
  if (st.tab !== "fav") return asIs(catLabel(st.grp));
  const list = S.lists.find((l) => `F:${l.id}` === st.grp);
  return list ? titleOfList(list) : "Favoris";
}

function filterChips(): Markup {
  const filter = quickFilter();
  const chips = CHIPS.map(([key, value, label]) => {
    const on = filter?.[key] === value;
    return html`<button type="button" class="lchip ${on && "on"}" data-fk="${key}" data-fv="${value}" aria-pressed="${String(on)}">${label}</button>`;
  });
  const clear = html`<button type="button" class="lchip clr" data-fk="*">${ic("x", 14)}Effacer</button>`;
  return html`<div class="lchips">${chips}${filter && clear}</div>`;
}

function found(text: string, n: number): string {
  const [one, several] = listing()!.noun;
  return text && `« ${text} » : ${count(n)} ${n > 1 ? several : one}`;
}

/**
 * What was watched keeps its order, and an empty list has none: they have only what leads out of them, which is the
 * filter that leaves nothing and, on a phone, the categories.
 */
function listHead(): Markup | null {
  const some = st.curList.length > 0;
  const sorted = some && st.grp !== "@recent";
  const chips = gridMode() && (sorted || (!some && !!quickFilter()));
  const phone = document.body.classList.contains("narrow");
  if (!sorted && !chips && !phone) return null;
  const text = some ? st.q.trim() : "";
  const order = phone ? SORTS[S.sort] : html`Tri : <b>${SORTL[S.sort]}</b>`;
  return html`<div class="lhd ${phone && "ph"} ${chips && "wc"}">${[
    chips && filterChips(),
    phone &&
      html`<button type="button" id="lCat" class="lbtn" title="Choisir une catégorie">${ic("menu", 16)}<span>${groupLabel()}</span>${ICONS.down}</button>`,
    html`<span class="lhn">${found(text, st.curList.length)}</span>`,
    text &&
      html`<button type="button" id="lAll" class="btn pri" title="Chercher dans les chaînes, films, séries et programmes">${ic("search", 15)}Chercher partout</button>`,
    sorted &&
      html`<button type="button" id="lSort" class="lbtn" title="Changer l'ordre d'affichage">${ic("sort", 15)}<span>${order}</span>${ICONS.down}</button>`,
  ]}</div>`;
}

function pressChip({ dataset: { fk, fv } }: HTMLElement): void {
  if (fk === "*") setFilter(null);
  else setFilter({ [fk!]: quickFilter()?.[fk as "q"] === fv ? "" : fv });
}

/** Beyond the open category, and beyond the tab. */
const searchAll = (): void => later.openPalette(st.q.trim());

/** Everything in the list that is not an item. */
const PRESS: Record<string, (el: HTMLElement) => void> = {
  lSort: sortMenu,
  lCat: () => catSheet(),
  lAll: () => later.openPalette(st.q.trim()),
  emptyAll: searchAll,
  emptySrc: () => openSrc(),
};

function onPress(e: Event): void {
  const button = (e.target as Element).closest<HTMLElement>("button");
  if (!button) return;
  if (button.dataset["fk"]) pressChip(button);
  else PRESS[button.id]?.(button);
}

// The list

const skeleton = (): Markup =>
  html`${Array.from(
    { length: 12 },
    () =>
      html`<div class="c skel" aria-hidden="true"><div class="lg"></div><div class="t"><b></b><small></small></div></div>`,
  )}`;

function nothing(): Markup {
  const sources = (label: string) =>
    html`<button type="button" id="emptySrc" class="btn pri">${label}</button>`;
  if (!S.ch.length && st.loading && opt("skel")) return skeleton();
  if (S.srcs.length && S.srcs.every((s) => s.on === false)) return allOff(sources("Ouvrir Sources"));
  if (!S.ch.length && S.srcs.length)
    return emptyBox(
      "db",
      "Vos listes ne sont pas encore là",
      "Sources dit où elles en sont.",
      sources("Ouvrir Sources"),
    );
  if (!S.ch.length)
    return emptyBox(
      "plus",
      "Aucune chaîne",
      "Ajoutez une source pour commencer.",
      sources("Ajouter une source"),
    );
  const inCategory = st.grp !== "*" && st.tab !== "fav";
  const everywhere =
    !!st.q &&
    html`<button type="button" id="emptyAll" class="btn">${ic("search", 16)}Chercher partout</button>`;
  if (st.q && st.found)
    return emptyBox(
      "search",
      `${listing()!.none} à ce nom`,
      "Des programmes du guide correspondent : ils sont au-dessus.",
      everywhere,
    );
  if (st.tab === "fav" && !(st.q && favAll().size))
    return emptyBox(
      "star",
      "Aucun favori",
      "Cliquez sur l'étoile d'une chaîne ou d'un film pour le retrouver ici.",
      everywhere,
    );
  const advice = inCategory
    ? "Cette catégorie n'a rien à ce nom."
    : "Essayez une autre recherche, ou cherchez dans tous les onglets (Ctrl + K).";
  const allHidden = st.grp === "*" && !!groups().length && groups().every(([g]) => hidSet().has(g));
  const why =
    gridMode() && quickFilter()
      ? "Changez ou retirez le filtre."
      : allHidden
        ? "Toutes les catégories sont masquées : Éditer › Restaurer les réaffiche."
        : "Cette catégorie est vide.";
  return emptyBox("search", "Aucun résultat", st.q ? advice : why, everywhere);
}

let windowed: WindowedList | undefined;
/** Draws the items that the first frame of the list left out. */
let rest: (() => void) | undefined;
/** The settings with which the items of the windowed list were measured: their height depends on them. */
let sizes = "";
/** These settings with the tallest item. Another list with the same needs no measuring. */
let shape = "";
/** What was measured so far, by `shape` and what stands above the items. All of it is for the present width. */
const measured = new Map<string, Measures>();
/** What was drawn above the items. */
let above: Markup | null = null;
const sizesNow = (): string => [opt("poster"), opt("density"), opt("font"), S.z, opt("tvMode")].join();

/** Draws the rest of the list now, for somebody who can't wait for the next frame. */
export function wholeList(): void {
  rest?.();
  rest = undefined;
}

let noted: number | undefined;

/**
 * Notes how far the list is scrolled, before anything is drawn: to ask afterwards would force a layout. An empty list
 * isn't asked, for the same reason.
 */
export function noteTop(): void {
  const el = chs();
  noted = el.firstChild ? el.scrollTop : 0;
}

/** Draws the list of the current tab and category, where it stood. */
export function renderChs(): void {
  const el = chs();
  const top = noted ?? el.scrollTop;
  noted = undefined;
  fill(el, top);
}

/** While another screen is shown, lets go of a replaced catalogue: the list would keep all of it in memory. */
export function leaveRows(): void {
  forgetOld();
  const [first] = st.curList;
  if (!first || st.byId.get(first.id) === first) return;
  st.curList = [];
  windowed = undefined;
  rest = undefined;
}

/** An empty list of favourites has the whole page, unless something plays. */
function markEmpty(): void {
  const empty = !st.curList.length && st.tab === "fav" && !curUrl() && !globalThis.__andPlaying;
  document.body.classList.toggle("lempty", empty);
}

/**
 * Measures the items of the first list while the page still shows in their place that they are coming. The rows are
 * drawn in a later task: both in one would hold up the page.
 */
export function measureRows(): void {
  const el = chs();
  if (!st.curList.length && !gridMode() && !$("#vtop", el) && list().length > WHOLE) fill(el, 0, true);
}

/** Draws what stands above the items. False when it has another height: they have to be measured again. */
function changeHead(el: HTMLElement, head: Markup | null): boolean {
  const old = $(".lhd", el);
  if (!old || !head) return old === head;
  if (String(above) === String(head)) return true;
  const height = old.offsetHeight;
  const fresh = make(head);
  old.replaceWith(fresh);
  above = head;
  return fresh.offsetHeight === height;
}

/** Draws the list. With `stay` it only measures the items, and leaves what is shown in their place. */
function fill(el: HTMLElement, top: number, stay = false): void {
  const before = windowed;
  windowed = undefined;
  rest = undefined;
  const items = list();
  st.curList = items;
  const grid = gridMode();
  if (!items.length) {
    const waiting = boot.partial || (!S.ch.length && st.loading && opt("skel"));
    el.className = grid && !waiting ? "grid" : "";
    draw(el, boot.partial ? skeleton() : html`${S.ch.length > 0 && listHead()}${nothing()}`);
    if (boot.partial) return;
  }
  markEmpty();
  if (!items.length) return;

  const d: Drawing = { favs: favAll(), grid };
  const from = (i: number, j?: number) => html`${items.slice(i, j).map((c) => itemHTML(c, d))}`;
  const head = listHead();
  const sample = items.find((c) => !separates(c));
  const probe = sample && tallest(sample, d);
  const isTitle = separators();
  const part = { of: items, n: items.length, isSep: (i: number) => isTitle(items[i]!), html: from };
  const now = [grid, sizesNow(), probe].join();
  if (before && shape === now && changeHead(el, head)) {
    windowed = before;
    windowed.change(part, top);
    // What stays may have been brought up to date since it was drawn.
    return refreshRows();
  }
  el.className = grid ? "grid" : "";
  // The short list of a start has the long one in its place soon.
  if (probe && (items.length > WHOLE || boot.partial)) {
    if (!stay) draw(el, "");
    insert(el, "afterbegin", html`${head}<div class="vsp" id="vtop" hidden></div>`);
    insert(el, "beforeend", html`<div class="vsp" id="vbot" hidden></div>`);
    el.classList.add("virt");
    const key = [now, head].join();
    windowed = mount(el, { ...part, grid, probe }, measured.get(key));
    if (measured.size > 20) measured.clear();
    if (windowed) measured.set(key, windowed.measures);
    sizes = sizesNow();
    shape = now;
    above = head;
    if (stay) return;
    windowed?.scrollTo(top);
    if (windowed) return;
    el.classList.remove("virt");
  }
  draw(el, html`${head}${from(0, FIRST)}`);
  const more = () => insert(el, "beforeend", from(FIRST));
  rest = more;
  if (!top) return afterPicture(() => rest === more && wholeList());
  wholeList();
  el.scrollTo({ top, behavior: "instant" });
}

const rowOf = (id: ItemId): HTMLElement | null => $(`.c[data-id="${CSS.escape(id)}"]`, chs());

/** Scrolls an item of the list into view. Whoever is in the list with the keyboard goes there too. */
export function revealItem(c: CatalogItem): void {
  if (windowed) {
    const i = st.curList.findIndex((x) => x.id === c.id);
    if (i >= 0) windowed.reveal(i, $(".lhd", chs())?.offsetHeight);
  } else {
    wholeList();
    rowOf(c.id)?.scrollIntoView({ block: "nearest" });
  }
  if (chs().contains(document.activeElement)) rowOf(c.id)?.focus({ preventScroll: true });
  last = { id: c.id, list: new WeakRef(st.curList) };
}

/** The item that had the focus last, in the list of that moment. */
let last: { id: ItemId; list: WeakRef<readonly CatalogItem[]> } | undefined;

/** Who has the focus when its row is gone: the item itself, the one that took its place, or the first in view. */
function heir(lost: HTMLElement): HTMLElement | null | undefined {
  const id = lost.closest<HTMLElement>("[data-id]")?.dataset["id"];
  if (id === undefined) return;
  wholeList();
  const { curList } = st;
  const before = last?.id === id && last.list.deref();
  const at = before && before !== curList ? before.findIndex((c) => c.id === id) : -1;
  const next = at < 0 ? undefined : (curList.slice(at).find((c) => !separates(c)) ?? curList.at(-1));
  return rowOf(id) ?? (next && rowOf(next.id)) ?? inView();
}

function inView(): HTMLElement | undefined {
  if (windowed) {
    // The list is scrolling: to ask the page would cost a layout.
    const { a, b, origin, y, top } = windowed.info();
    for (let i = a; i < b; i++) {
      const row = origin + top(i) >= y && rowOf(st.curList[i]!.id);
      if (row) return row;
    }
    return;
  }
  const { top } = chs().getBoundingClientRect();
  return $$(".c[data-id]", chs()).find((row) => row.getBoundingClientRect().top >= top);
}

/** The row for a keyboard that comes to the list: what plays, else the first in view. */
export const entryRow = (): HTMLElement | null | undefined => (st.cur && rowOf(st.cur.id)) ?? inView();

/** Moves on from a row by a screen of the list, or to its end. */
export function turnPage(row: HTMLElement, key: string): void {
  const el = chs();
  const way = key === "PageUp" || key === "Home" ? -1 : 1;
  const by = way * (key.startsWith("Page") ? el.clientHeight - row.offsetHeight : el.scrollHeight);
  const top = row.offsetTop + by;
  wholeList();
  el.scrollBy({ top: by, behavior: "instant" });
  windowed?.sync();
  const far = (x: HTMLElement) => Math.abs(x.offsetTop - top);
  const rows = $$(".c[data-id]", el).filter((x) => !gridMode() || x.offsetLeft === row.offsetLeft);
  rows.reduce((a, b) => (far(b) < far(a) ? b : a), row).focus();
}

/** Where the items of a windowed list stand, else nothing. */
export const shownPart = (): ReturnType<WindowedList["info"]> | null => windowed?.info() ?? null;

/** Makes a row and throws it away: the very first takes as long as a screenful of later ones, and so comes early. */
export function warmRows(): void {
  const first = list().find((c) => !separates(c));
  if (first) itemHTML(first, { favs: favAll(), grid: gridMode() });
}

// What changes while the list stands

function onAir(row: HTMLElement, c: CatalogItem): void {
  const now = nowOf(c);
  const line = $("small", row)!;
  const { text, own } = lineOf(c, now);
  if (line.translate === own) line.translate = !own;
  setText(line, text);
  const called = spoken(name(c), now);
  if (row.ariaLabel !== called) row.ariaLabel = called;
  const bar = $(".bar", row);
  if (bar && now) $("i", bar)!.style.width = `${elapsed(now)}%`;
  else if (bar) bar.remove();
  else if (now) insert($(".t", row)!, "beforeend", progress(now));
}

/** Brings the rows up to date in place: what is on and what plays, stars, ticks, channels out of service. */
export function refreshRows(): void {
  markEmpty();
  const favs = favAll();
  const rows = !gridMode();
  for (const row of $$(".c[data-id]", chs())) {
    const c = st.byId.get(row.dataset["id"]!);
    if (!c) continue;
    const { classList } = row;
    const ticked = st.selC.has(c.id);
    classList.toggle("sel", c.id === st.cur?.id);
    classList.toggle("chk", ticked);
    const box = st.edit && $<HTMLInputElement>(".ck", row);
    if (box && box.checked !== ticked) box.checked = ticked;
    const star = $(".star", row)!;
    const on = favs.has(c.id);
    if (star.classList.contains("f") !== on) {
      star.classList.toggle("f", on);
      star.ariaPressed = String(on);
      if (on) dress(row);
    }
    if (!rows) markWatched(row, c);
    if (!rows || !isLive(c)) continue;
    classList.toggle("dead", isDeadCh(c));
    classList.toggle("recon", later.isRec(c));
    onAir(row, c);
  }
}

/** Draws a windowed list anew when a setting has changed the height of its items. */
export function remeasure(): void {
  if (windowed && sizes !== sizesNow()) renderChs();
}

export function init(): void {
  const el = chs();
  el.addEventListener("click", onPress);
  el.addEventListener(
    "scroll",
    () => {
      // The user was quicker than the drawing.
      noted = undefined;
      windowed?.sync();
    },
    { passive: true },
  );
  setHeir(el, heir);
  setStop(el, () => (last && rowOf(last.id)) ?? entryRow());
  el.addEventListener("focusin", (e) => {
    const id = (e.target as Element).closest<HTMLElement>("[data-id]")?.dataset["id"];
    last = id === undefined ? undefined : { id, list: new WeakRef(st.curList) };
  });
  new ResizeObserver(() => {
    const now = el.clientWidth;
    if (!now || now === windowed?.measures.width) return;
    // Also those that aren't shown now were measured in a column of the old width.
    measured.clear();
    if (!windowed || !listing()) return;
    shape = "";
    requestAnimationFrame(renderChs);
  }).observe(el);
}
