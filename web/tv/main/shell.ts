import { note } from "../../js/lib/perf";
import type { CatalogItem } from "../../js/types/catalog";
import { draw, html, ic, timeFr } from "../../js/util";
import { C } from "../ctx";
import { D, opt, S } from "../data";
import { Live, type Page, Vod } from "../pages";
import { Sources } from "../settings";
import { lowMem } from "../theme";
import { tip } from "../tips";
import { $, $$, depth, hooks, Menu, onAnyKey, popLayer, setBase, top, whenIdle } from "../ui";
import { playing } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /* Members of features that may be missing. */
    /** The launcher's "continue watching" row follows. */
    watchNext?(): void;
    /** A children's profile or mode is on, and a parental PIN exists. */
    settingsLocked?(): boolean;
    /** True when the right PIN was given. */
    askPin?(label: string): Promise<boolean>;
  }
}

declare global {
  var __vynPages: Record<string, Page>;
  var __vynGo: (page: string) => void;
}

/** The left rail, in order: page, label, icon. What has no screen isn't shown. */
const RAIL = [
  ["search", "Rechercher", "search"],
  ["home", "Accueil", "home"],
  ["live", "Direct", "tv"],
  ["film", "Films", "film"],
  ["serie", "Séries", "series"],
  ["guide", "Guide TV", "cal"],
  ["fav", "Favoris", "star"],
  ["rec", "Enregistrements", "rec"],
  ["account", "Compte", "user"],
  ["settings", "Réglages", "gear"],
  ["sources", "Sources", "db"],
] as const;

/** The screens of this program, each built when it is first shown. */
export const make: Partial<Record<string, () => Page>> = {
  live: () => new Live(),
  film: () => new Vod("film"),
  serie: () => new Vod("serie"),
  sources: () => new Sources(),
};

export const PAGES: Record<string, Page> = {};

/** Between two questions for the PIN of the settings. */
const PIN_HOLDS = 5 * 60_000;

let rail: Menu;
let shown: Page | undefined;
/** The screen that the rail is about to show. */
let next: string | undefined;
let moving: ReturnType<typeof setTimeout> | undefined;
let deferred: ReturnType<typeof setTimeout> | undefined;
let soon: ReturnType<typeof setTimeout> | undefined;
let pinAt = 0;
const releasing = new Map<Page, ReturnType<typeof setTimeout>>();

export const current = (): Page | undefined => shown;

/** The screen that Back ends on. Without a subscription it is the one that welcomes. */
export function home(): string {
  if (make["home"]) return "home";
  return S.srcs.length ? "live" : "sources";
}
/** Where a page stands in for one that doesn't exist yet. */
const known = (n: string): string => (make[n] ? n : n === "settings" ? "sources" : home());

function buildRail(): void {
  const el = $("#rail")!;
  const entries = RAIL.filter(([id]) => make[id]);
  draw(
    el,
    html`<div class="brand"><img src="${new URL("../../icon.svg", import.meta.url).href}" alt=""><span>Vyn <em>TV</em></span></div>
      <div class="items">${entries.map(
        ([id, label, icon]) =>
          html`<div class="it" data-s="${id}">${ic(icon, 34)}<span>${label}</span></div>`,
      )}</div>`,
  );
  rail = new Menu($(".items", el)!, {
    scroll: false,
    move: (_, item) => {
      clearTimeout(moving);
      next = item.dataset["s"]!;
      moving = setTimeout(go, 260, next, false);
    },
    ok: (_, item) => go(item.dataset["s"]!),
  });
  // Whoever is quicker than the rail enters the screen that he chose, not the one still shown.
  onAnyKey((k) => {
    if (k !== "right" || !next || depth() > 1 || shown?.cur !== "rail") return false;
    go(next);
    return true;
  });
}

/** The screen `n`, built at its first use. */
export function getPage(n: string): Page {
  let page = PAGES[n];
  if (!page) {
    page = PAGES[n] = make[n]!();
    page.attach(rail);
    $("#view")!.append(page.el);
    page.dirty = true;
  }
  return page;
}

export function redraw(page: Page): void {
  page.dirty = false;
  page.drawn = true;
  page.refresh();
}

export function go(name: string, enter = true): void {
  const n = known(name);
  clearTimeout(moving);
  next = undefined;
  note("changement de page");
  if (n === "settings" && C.settingsLocked?.() && Date.now() - pinAt > PIN_HOLDS) {
    if (enter)
      void C.askPin?.("Code PIN pour ouvrir les réglages").then((right) => {
        if (!right) return;
        pinAt = Date.now();
        go(n, enter);
      });
    return;
  }
  if (D.quick && n !== "home") void D.loadFull?.();

  const page = getPage(n);
  if (page !== shown) show(page, enter);
  rail.i = rail.list().findIndex((el) => el.dataset["s"] === n);
  rail.draw();
  if (depth() > 1) return;
  if (!enter) {
    page.focus("rail");
    return;
  }
  page.enter();
  // A screen with nothing to select leaves the focus where keys still lead somewhere.
  if (!page.z[page.cur]?.can()) page.focus("rail");
  if (n === "live") tip("live", () => !!playing());
  else if (n === "film" || n === "serie") tip("vod", () => !!playing());
}

function show(page: Page, enter: boolean): void {
  const left = shown;
  shown = page;
  if (left) {
    left.el.classList.remove("vis");
    relLater(left);
  }
  page.el.classList.add("vis");
  if (page.id === "account" || page.id === "guide") page.dirty = true;
  clearTimeout(deferred);
  if (page.dirty && (enter || !page.drawn)) redraw(page);
  else if (page.dirty)
    deferred = setTimeout(async () => {
      await whenIdle(800);
      if (page === shown && page.dirty) redraw(page);
    }, 650);
  setBase(page);
  document.body.dataset["page"] = page.id;
  for (const el of rail.list()) el.classList.toggle("cur", el.dataset["s"] === page.id);
}

/** Gives back the pictures of a screen, which come again when it is next drawn. */
export function release(page: Page): void {
  for (const img of $$<HTMLImageElement>("img", page.el)) img.removeAttribute("src");
  page.dirty = true;
}

/** A small box gets back the memory of a screen that was left two minutes ago. */
function relLater(page: Page): void {
  if (!lowMem() || page.id === "home") return;
  clearTimeout(releasing.get(page));
  releasing.set(
    page,
    setTimeout(() => {
      const over = top();
      if (page !== shown && !(over && page.el.contains(over.el))) release(page);
    }, 120_000),
  );
}

function changed(): void {
  note("listes mises à jour");
  C.watchNext?.();
  for (const page of Object.values(PAGES)) {
    if (page !== shown) {
      page.dirty = true;
      continue;
    }
    redraw(page);
    const zone = page.z[page.cur];
    if (zone && !zone.can()) {
      const next = page.entryZone().find((name) => page.z[name]?.can()) ?? "rail";
      // Under a layer the screen only remembers where the focus is to return.
      if (top() === page) page.focus(next);
      else page.cur = next;
    } else if (top() === page) zone?.draw();
  }
  const layer = top();
  if (layer && layer !== shown) layer.refresh?.();
}

function changedSoon(): void {
  clearTimeout(soon);
  soon = setTimeout(() => requestAnimationFrame(() => setTimeout(() => C.changed())), 30);
}

function clock(): void {
  const el = $("#clock")!;
  el.hidden = !opt("tvClock");
  el.textContent = timeFr(Date.now());
}

/** Every layer closes, one by one, so that each can put its things away. */
export function closeLayers(): void {
  for (let left = depth(); left > 1; left--) popLayer();
}

/** The live screen shows a channel as selected, when that screen exists. */
export const selectLive = (c: CatalogItem): void => (PAGES["live"] as Live | undefined)?.select(c);

export function installShell(): void {
  buildRail();
  Object.assign(C, { go, home, changed, changedSoon, clock });
  hooks.layer = () => C.previewStop();
  globalThis.__vynPages = PAGES;
  globalThis.__vynGo = (n) => go(n);
}
