import { categoryName } from "../lib/catname";
import { isSep, posterBadges, qualBadges, sepLabel } from "../lib/names";
import { afterPicture } from "../slices";
import { boot, getPos, opt, S, save } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { Programme } from "../types/guide";
import { $, draw, fmtDur, html, ic, initials, insert, type Markup } from "../util";
import { mount, type WindowedList } from "../vlist";
import { ctx, provide } from "./ctx";
import { quickFilter } from "./list";
import { isLive, name, SORTL, SORTS, st } from "./state";
import { TABS } from "./tabs";

declare module "./ctx" {
  interface Core {
    /** Draws the list of the current tab and category. With `keepScroll` it stays where it was. */
    renderChs(keepScroll?: boolean): void;
    /** Where the items of a windowed list stand, else nothing. */
    readonly vw: ReturnType<WindowedList["info"]> | null;
    /** Scrolls an item of the list into view. */
    revealItem(c: CatalogItem): void;
    /** Draws at once what follows the first picture of a list. */
    wholeList(): void;
    /** Makes a row that nobody sees. The first one ever takes as long as a screen of others. */
    warmRows(): void;
    /** The home screen. */
    renderHome?(): void;
    refreshBadge?(): void;
    openPalette?(text: string): void;
  }
}

declare module "../types/state" {
  interface FeatureState {
    /** Series with new episodes, and since when. */
    newEp?: Record<ItemId, number>;
  }
}

/** The largest list that is drawn whole. */
const WHOLE = 300;
/** Of these, the items that the first picture at the top needs. The rest follows it. */
const FIRST = 40;
const DAY = 86_400_000;

const chs = (): HTMLElement => $("#chs")!;

/** Posters in a grid, on the tabs of films and series; rows elsewhere. */
export const gridMode = (): boolean => st.tab === "film" || st.tab === "serie";

// One item

/** How much of a programme is over, in whole percent. */
export const elapsed = (p: Programme, now = Date.now()): number =>
  Math.max(0, Math.min(100, Math.round(((now - p.s) / (p.e - p.s)) * 100)));

export const progress = (p: Programme): Markup =>
  html`<div class="bar"><i style="width:${elapsed(p)}%"></i></div>`;

function newBadge(c: CatalogItem): Markup | false {
  const episode = c.type === "serie" && S.newEp?.[c.id];
  if (episode && Date.now() - episode < 14 * DAY) return html`<span class="nw nep">Nouvel épisode</span>`;
  return ctx.isNew(c) && html`<span class="nw">Nouveau</span>`;
}

/** Beside a row's name: of a channel only the best picture, of a title what sets it apart. */
function chips(c: CatalogItem): Markup[] {
  if (!opt("qBadges")) return [];
  const all = qualBadges(c.name, c.group);
  const shown = isLive(c) ? all.filter((b) => b === "4K") : all.filter((b) => b !== "HD" && b !== "FHD");
  return shown.map((b) => html`<em class="qc">${b}</em>`);
}

/** The resume point of a title, as far as its length is known. */
function seen(c: CatalogItem): { t: number; d: number } | null {
  const at = c.url ? getPos(c.url) : null;
  return at && at.d > 0 ? at : null;
}

function watched(c: CatalogItem): Markup | null {
  const at = seen(c);
  if (!at) return null;
  const share = at.t / at.d;
  if (share > 0.92) return html`<span class="vu" title="Déjà vu">${ICONS.check}Vu</span>`;
  return html`<div class="pb"><i style="width:${Math.min(100, Math.round(share * 100))}%"></i></div>`;
}

/** Rating and duration under a poster. */
function posterMeta(c: CatalogItem): Markup | false {
  if (!opt("posterMeta")) return false;
  const rating = Number(c.rating) || 0;
  const seconds = seen(c)?.d ?? 0;
  const parts = [
    rating > 0 &&
      html`<span class="rt">★ ${(rating > 10 ? rating / 10 : rating).toFixed(1).replace(".", ",")}</span>`,
    seconds > 600 && fmtDur(seconds),
  ].filter(Boolean);
  return parts.length > 0 && html`<small class="pm">${parts[0]}${parts[1] && html` · ${parts[1]}`}</small>`;
}

/** Drawn once: every item has them. */
const ICONS = {
  play: ic("play", 22),
  star: ic("star", 17),
  check: ic("check", 12),
  edit: ic("edit", 16),
  trash: ic("trash", 16),
  more: ic("more", 16),
  down: ic("down", 14),
};

const button = (act: string, label: string, icon: Markup, more?: Markup): Markup =>
  html`<button type="button" data-a="${act}" title="${label}" aria-label="${label}" ${more}>${icon}</button>`;

const editButtons = (): Markup =>
  html`<span class="act">${[
    button("r", "Renommer", ICONS.edit),
    button("d", "Supprimer", ICONS.trash),
  ]}</span>${button("m", "Options", ICONS.more, html`class="mo"`)}`;

function star(on: boolean): Markup {
  const state = html`class="star ${on && "f"}" aria-pressed="${String(on)}"`;
  return button("f", "Favori", ICONS.star, state);
}

/** How a list is drawn: worked out once for all its items. */
interface Drawing {
  favs: ReadonlySet<ItemId>;
  grid: boolean;
  /** Invisible items of the greatest height that there is. */
  probe?: boolean;
}

const separates = (c: CatalogItem): boolean => !gridMode() && !st.edit && isLive(c) && isSep(c);

/** One row, separator line or poster. Clicks, menus and marks find their way by its classes and attributes. */
export function itemHTML(c: CatalogItem, d: Drawing): Markup {
  const { grid, probe } = d;
  if (!probe && separates(c))
    return html`<div class="csep" role="heading" aria-level="3">${sepLabel(c.name) || "—"}</div>`;
  const shown = name(c);
  const live = isLive(c);
  const group = live && !grid ? ctx.versions(c) : [];
  const leads = group.length > 1 && group[0] === c;
  const ticked = st.selC.has(c.id);
  const cls = [
    "c",
    probe && "vprobe",
    c.id === st.cur?.id && "sel",
    ticked && "chk",
    !grid && live && ctx.isDeadCh(c) && "dead",
    !grid && ctx.isRec?.(c) && "recon",
  ];
  const id = !probe && html`data-id="${c.id}"`;
  const title =
    leads && html`title="${group.length} versions de cette chaîne · bascule automatique si l'une coupe"`;
  const tick = html`<input type="checkbox" class="ck" aria-label="Sélectionner" tabindex="${st.edit ? 0 : -1}" ${ticked && html`checked`}>`;
  const inside = grid ? poster(c, shown, probe) : row(c, shown, leads ? group.length : 0, probe);
  return html`<div class="${cls.filter(Boolean).join(" ")}" tabindex="0" role="button" aria-label="${shown}" ${id} ${title}>${[
    tick,
    inside,
    st.edit && editButtons(),
    star(d.favs.has(c.id)),
  ]}</div>`;
}

function poster(c: CatalogItem, shown: string, probe?: boolean): Markup {
  const badges = opt("qBadges") ? posterBadges(c.name, c.group) : [];
  const picture = [
    ctx.logoImg(c.logo),
    html`<span class="ini">${shown}</span><span class="pl">${ICONS.play}</span>`,
    !probe && newBadge(c),
    badges.length > 0 && html`<span class="qb">${badges.map((b) => html`<i>${b}</i>`)}</span>`,
    watched(c),
  ];
  return html`<div class="po ${!c.logo && "noimg"}">${picture}</div><div class="t"><b>${shown}</b>${posterMeta(c)}</div>`;
}

function row(c: CatalogItem, shown: string, versions: number, probe?: boolean): Markup {
  const live = isLive(c);
  const now = probe ? { s: 0, e: 1, t: "." } : ctx.nowOf(c);
  const hides = versions > 0 && opt("merge") === "hide" && !st.edit && opt("showVer");
  const about = `${versions} versions de cette chaîne : bascule automatique si le flux coupe`;
  return html`${[
    live && !ctx.isRadio(c) && html`<i class="no">${ctx.numOf(c) || ""}</i>`,
    html`<div class="lg ${!live && "art"} ${!c.logo && "noimg"}">${ctx.logoImg(c.logo)}<span class="ini">${initials(shown)}</span></div>`,
    html`<div class="t"><b><span>${shown}</span>${chips(c)}</b><small>${ctx.subOf(c, now)}</small>${live && now && progress(now)}</div>`,
    !probe && newBadge(c),
    hides && html`<span class="dn" title="${about}">×${versions}</span>`,
  ]}`;
}

/** The tallest item that a list like this may hold. */
function tallest(sample: CatalogItem, d: Drawing): Markup {
  const long = "Titre suffisamment long pour tenir sur deux lignes sous l'affiche";
  const c: CatalogItem = { ...sample, id: "", logo: "", ...(d.grid && { name: long, rating: 7.5 }) };
  return itemHTML(c, { ...d, probe: true });
}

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
  if (st.tab !== "fav") return categoryName(ctx.catLabel(st.grp)).name;
  return S.lists.find((l) => `F:${l.id}` === st.grp)?.name ?? "Favoris";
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
  const [one, several] = TABS.find((t) => t.id === st.tab)!.noun;
  return text && `« ${text} » : ${n.toLocaleString("fr-BE")} ${n > 1 ? several : one}`;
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
      ctx.openPalette &&
      html`<button type="button" id="lAll" class="btn pri" title="Chercher dans les chaînes, films, séries et programmes">${ic("search", 15)}Chercher partout</button>`,
    sorted &&
      html`<button type="button" id="lSort" class="lbtn" title="Changer l'ordre d'affichage">${ic("sort", 15)}<span>${order}</span>${ICONS.down}</button>`,
  ]}</div>`;
}

function setFilter(chip: HTMLElement): void {
  const { fk, fv } = chip.dataset;
  const filter: Record<string, unknown> = { ...quickFilter() };
  if (fk === "*") S.flt = null;
  else {
    filter[fk!] = filter[fk!] === fv ? "" : fv;
    S.flt = Object.values(filter).some(Boolean) ? filter : null;
  }
  save();
  chs().scrollTop = 0;
  ctx.render();
}

/** Everything in the list that is not an item. */
const PRESS: Record<string, (el: HTMLElement) => void> = {
  lSort: (el) => ctx.sortMenu(el),
  lCat: () => ctx.catSheet(),
  lAll: () => ctx.openPalette?.(st.q.trim()),
  emptyAll: () => ctx.openPalette?.(st.q.trim()),
  emptySrc: () => ctx.openSrc(),
};

function onPress(e: Event): void {
  const button = (e.target as Element).closest<HTMLElement>("button");
  if (!button) return;
  if (button.dataset["fk"]) setFilter(button);
  else PRESS[button.id]?.(button);
}

// The list

const skeleton = (): Markup =>
  html`${Array.from(
    { length: 12 },
    () =>
      html`<div class="c skel" aria-hidden="true"><div class="lg"></div><div class="t"><b></b><small></small></div></div>`,
  )}`;

const emptyBox = (icon: string, title: string, text: string, button: Markup | false | undefined): Markup =>
  html`<div class="empty">${ic(icon, 40)}<b>${title}</b><p>${text}</p>${button}</div>`;

function nothing(): Markup {
  const sources = (label: string) =>
    html`<button type="button" id="emptySrc" class="btn pri">${label}</button>`;
  if (!S.ch.length && st.loading && opt("skel")) return skeleton();
  if (S.ch.length && S.srcs.length && S.srcs.every((s) => s.on === false))
    return emptyBox(
      "eyeoff",
      "Toutes vos sources sont désactivées",
      "Réactivez-en une dans Sources pour retrouver vos chaînes, films et séries.",
      sources("Ouvrir Sources"),
    );
  if (!S.ch.length)
    return emptyBox(
      "plus",
      "Aucune chaîne",
      "Ajoutez une source pour commencer.",
      sources("Ajouter une source"),
    );
  const everywhere =
    !!st.q &&
    !!ctx.openPalette &&
    html`<button type="button" id="emptyAll" class="btn">${ic("search", 16)}Chercher partout</button>`;
  if (st.tab === "fav")
    return emptyBox(
      "star",
      "Aucun favori",
      "Cliquez sur l'étoile d'une chaîne ou d'un film pour le retrouver ici.",
      everywhere,
    );
  const advice = ctx.openPalette
    ? "Essayez une autre recherche, ou cherchez dans tous les onglets (Ctrl + K)."
    : "Essayez une autre recherche.";
  return emptyBox("search", "Aucun résultat", st.q ? advice : "Cette catégorie est vide.", everywhere);
}

let windowed: WindowedList | undefined;
/** Draws the items that the first picture left out. */
let rest: (() => void) | undefined;
/** The width that the windowed list was measured at. */
let width = 0;

function wholeList(): void {
  rest?.();
  rest = undefined;
}

function renderChs(keepScroll = false): void {
  drawList(chs().scrollTop, keepScroll);
}

/** Draws the list; whoever was in it with the keyboard stays there. */
function drawList(top: number, keepScroll: boolean): void {
  const el = chs();
  const focused = el.contains(document.activeElement)
    ? document.activeElement!.closest<HTMLElement>("[data-id]")?.dataset["id"]
    : undefined;
  fill(el, top, keepScroll);
  if (!focused) return;
  wholeList();
  $(`[data-id="${CSS.escape(focused)}"]`, el)?.focus({ preventScroll: true });
}

function fill(el: HTMLElement, top: number, keepScroll: boolean): void {
  windowed = undefined;
  rest = undefined;
  const items = ctx.list();
  st.curList = items;
  const grid = gridMode();
  if (!items.length) {
    const waiting = boot.partial || (!S.ch.length && st.loading && opt("skel"));
    el.className = grid && !waiting ? "grid" : "";
    draw(el, boot.partial ? skeleton() : html`${S.ch.length > 0 && listHead()}${nothing()}`);
    if (boot.partial) return;
  }
  document.body.classList.toggle(
    "lempty",
    !items.length && st.tab === "fav" && !ctx.curUrl() && !globalThis.__andPlaying,
  );
  $("#bSrc")?.classList.toggle("pri", !S.srcs.length);
  if (!items.length) return;

  const d: Drawing = { favs: ctx.favAll(), grid };
  const from = (i: number, j?: number) => html`${items.slice(i, j).map((c) => itemHTML(c, d))}`;
  el.className = grid ? "grid" : "";
  if (items.length > WHOLE) {
    const sample = items.find((c) => !separates(c));
    draw(
      el,
      html`${listHead()}<div class="vsp" id="vtop" hidden></div><div class="vsp" id="vbot" hidden></div>`,
    );
    el.classList.add("virt");
    windowed =
      sample &&
      mount(el, {
        n: items.length,
        grid,
        isSep: (i) => separates(items[i]!),
        html: from,
        probe: tallest(sample, d),
      });
    width = Math.round(el.clientWidth);
    windowed?.scrollTo(top);
    if (windowed) return;
    el.classList.remove("virt");
  }
  draw(el, html`${listHead()}${from(0, FIRST)}`);
  const more = () => insert(el, "beforeend", from(FIRST));
  rest = more;
  if (top) wholeList();
  else afterPicture(() => rest === more && wholeList());
  if (keepScroll) el.scrollTo({ top, behavior: "instant" });
}

function revealItem(c: CatalogItem): void {
  if (!windowed) {
    wholeList();
    $(`[data-id="${CSS.escape(c.id)}"]`, chs())?.scrollIntoView({ block: "nearest" });
    return;
  }
  const i = st.curList.findIndex((x) => x.id === c.id);
  if (i >= 0) windowed.reveal(i, $(".lhd", chs())?.offsetHeight);
}

/** Draws the current tab anew. Most changes end here. */
function render(): void {
  if (!ctx.tabOn(st.tab)) {
    ctx.setTab("live");
    return;
  }
  // Read before anything changes: afterwards it would cost a layout.
  const top = chs().scrollTop;
  const home = st.tab === "home";
  const vod = gridMode();
  const { classList } = document.body;
  classList.toggle("edit", st.edit);
  classList.toggle("vod", vod);
  classList.toggle("home", home);
  ctx.renderTabs();

  const text = (id: string, label: string) => {
    const el = $(id);
    if (el && el.textContent !== label) el.textContent = label;
  };
  $("#bEdit")?.classList.toggle("on", st.edit);
  text("#bEditL", st.edit ? "Terminer" : "Éditer");
  text("#bSortL", `Tri : ${SORTS[S.sort]}`);
  $("#bSort")?.setAttribute("title", `Trier : ${SORTL[S.sort]}`);
  const filters = Object.values(quickFilter() ?? {}).filter(Boolean).length;
  const button = $("#bFlt");
  if (button) {
    button.hidden = !vod;
    button.classList.toggle("on", filters > 0);
  }
  text("#bFltL", filters ? `Filtres (${filters})` : "Filtres");

  ctx.refreshBadge?.();
  if (home) ctx.renderHome?.();
  else {
    ctx.renderGroups();
    drawList(top, false);
  }
  ctx.bar();
}

export function installRows(): void {
  const el = chs();
  el.addEventListener("click", onPress);
  el.addEventListener("scroll", () => windowed?.sync(), { passive: true });
  new ResizeObserver(() => {
    const now = Math.round(el.clientWidth);
    if (now && now !== width && windowed && st.tab !== "home") requestAnimationFrame(() => renderChs(true));
  }).observe(el);
}

provide({
  render,
  renderChs,
  wholeList,
  revealItem,
  warmRows() {
    const first = ctx.list().find((c) => !separates(c));
    if (first) itemHTML(first, { favs: ctx.favAll(), grid: gridMode() });
  },
  get vw() {
    return windowed?.info() ?? null;
  },
});
