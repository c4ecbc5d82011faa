/*
 * Draws the bar from the state, and turns clicks, arrow keys and drags back into changes of that
 * state. Tabs are rebuilt only when the offer changes, while their selection and the labels beside
 * them are brought up to date at each draw. Rows of the "more" menu mostly click the real buttons,
 * so that both ways share one action. The column lines write a width into the stored settings,
 * announce it at each move and save it once the gesture ends. The elements must be in the page
 * before the listeners are attached.
 */
import * as Account from "../account";
import { tell } from "../changes";
import { apply } from "../i18n";
import { openSrc } from "../srcui";
import { S, save } from "../store";
import { pageZoom } from "../ui";
import { $, $$, draw, html, ic, update } from "../util";
import { later } from "./ctx";
import { quickFilter } from "./list";
import { toggleLock } from "./lock";
import { type MenuRow, openMenu } from "./menu";
import { fltMenu } from "./menus/filter";
import { profileMenu } from "./menus/profile";
import { sortMenu } from "./menus/sort";
import { setTab, toggleEdit, toggleGroups } from "./nav";
import { SORTL, SORTS, st } from "./state";
import { gridMode, listing, tabOn, tabsOffered } from "./tabs";

/* The bar at the top with its tabs and buttons, and the lines between the columns. */

// What it shows

/** Draws the tabs, when others are offered than before. */
function drawTabs(): void {
  const bar = $("#tabs")!;
  const shown = tabsOffered();
  const key = shown.map((t) => t.id).join();
  // The ids in their order are kept on the bar itself. While they stay the same the buttons are
  // left alone, so a focused tab keeps its focus through a redraw.
  if (bar.dataset["k"] !== key) {
    bar.dataset["k"] = key;
    const tab = ({ id, label, icon }: (typeof shown)[number]) =>
      html`<button type="button" role="tab" data-t="${id}" title="${label}">${ic(icon)}<span>${label}</span></button>`;
    draw(bar, html`${shown.map(tab)}`);
    apply(bar);
  }
  for (const button of $$("button", bar)) {
    const on = button.dataset["t"] === st.tab;
    button.classList.toggle("on", on);
    button.ariaSelected = String(on);
  }
}

function text(selector: string, label: string): void {
  const el = $(selector);
  if (el) update(el, html`${label}`);
}

/** Draws the top bar, and gives the page the layout of the current tab. */
export function renderTop(): void {
  // One that is no longer offered gives way to the channels.
  if (!tabOn(st.tab)) return setTab("live");
  const { classList } = document.body;
  classList.toggle("edit", st.edit);
  classList.toggle("vod", gridMode());
  classList.toggle("solo", !listing());
  classList.toggle("seeks", !!st.q);
  for (const el of $$(".screen")) el.hidden = el.id !== st.tab;
  drawTabs();
  text("#here", tabsOffered().find((t) => t.id === st.tab)?.label ?? "");

  for (const button of $$("#bSort, #bEdit")) button.hidden = !listing();
  $("#bEdit")?.classList.toggle("on", st.edit);
  text("#bEditL", st.edit ? "Terminer" : "Éditer");
  text("#bSortL", `Tri : ${SORTS[S.sort]}`);
  $("#bSort")?.setAttribute("title", `Trier : ${SORTL[S.sort]}`);
  $("#bSrc")?.classList.toggle("pri", !S.srcs.length);
  // Only values that are set count: two of them and an empty one give "Filtres (2)". Without a
  // filter object the count is 0 and the plain label stays.
  const filters = Object.values(quickFilter() ?? {}).filter(Boolean).length;
  const button = $("#bFlt");
  if (button) {
    button.hidden = !gridMode();
    button.classList.toggle("on", filters > 0);
  }
  text("#bFltL", filters ? `Filtres (${filters})` : "Filtres");
}

// Its buttons

/** Presses a button of the bar that may not be there. */
const press = (id: string, label: string | (() => string), icon: IconName): MenuRow => ({
  when: () => $(`#${id}`),
  label,
  icon,
  // The row has no action of its own: it clicks the button, whose listeners do the work. Nothing
  // happens when the button is absent.
  run: () => $(`#${id}`)?.click(),
});

/** What the bar of half a screen has no room for. */
const folded = (id: string, label: string, icon: IconName): MenuRow => ({
  ...press(id, label, icon),
  // Comes after the spread, so it replaces the test for the button's presence: these rows depend
  // on the "fold" class of the page alone.
  when: () => document.body.classList.contains("fold"),
});

const MORE: readonly MenuRow[] = [
  folded("bGrid", "Programme TV (grille)", "layout"),
  folded("bEpg", "Sources du guide", "cal"),
  folded("bSrc", "Sources", "db"),
  press("bEdit", () => (st.edit ? "Terminer l'édition" : "Éditer les catégories et chaînes"), "edit"),
  press("bRec", () => $("#bRecL")?.textContent || "Enregistrements", "rec"),
  { label: "Mon abonnement", icon: "shield", run: Account.open },
  press("bPal", "Recherche globale et commandes (Ctrl + K)", "cmd"),
  { sep: true },
  { label: "Signaler un problème", icon: "warn", run: () => later.report() },
];

/**
 * Actions by the id of their button, which is handed to them as the anchor of a menu. Those of
 * `later` are wrapped so that they are looked up at the click and not while this module loads;
 * `openSrc` is wrapped so that it doesn't take the button for an argument.
 */
const BUTTONS: Record<string, (button: HTMLElement) => void> = {
  bEdit: toggleEdit,
  bSort: sortMenu,
  bFlt(button) {
    const { left: x, bottom } = button.getBoundingClientRect();
    fltMenu({ x, y: bottom + 4 });
  },
  bGrp: toggleGroups,
  bSrc: () => openSrc(),
  bSet: () => later.openSettings(),
  bPal: () => later.openPalette(""),
  bGrid: () => later.openGrid(),
  bMorePc: (anchor) => openMenu(MORE, undefined, { anchor }),
  bLock: toggleLock,
  bProf: profileMenu,
};

/**
 * Left and right move the focus among the tabs without choosing one; pressing the focused button
 * does that through its click.
 */
function onTabKey(e: KeyboardEvent): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[e.key];
  const tabs = $$("#tabs [data-t]");
  const at = tabs.indexOf(e.target as HTMLElement);
  if (!step || at < 0) return;
  e.preventDefault();
  // The player listens to these keys too.
  e.stopPropagation();
  // Wraps at both ends. With five tabs, right from the last gives 5 % 5 = 0, the first; left from
  // the first gives -1, which `at` counts from the end.
  tabs.at((at + step) % tabs.length)!.focus();
}

// The columns

const WIDEST = 700;

/**
 * Makes a line between columns movable by pointer and by keyboard. Its `data-s` tells which of the
 * two stored widths it changes.
 */
function resizer(bar: HTMLElement): void {
  const column = bar.dataset["s"] === "1" ? "w1" : "w2";
  const widen = (to: number) => {
    // Kept a whole number from 0 to 700: 240.6 becomes 241, and 730 becomes 700.
    S[column] = Math.round(Math.max(0, Math.min(WIDEST, to)));
    bar.ariaValueNow = String(S[column]);
    tell("look");
  };
  bar.tabIndex = 0;
  bar.ariaValueNow = String(S[column]);
  bar.ariaValueMax = String(WIDEST);
  bar.addEventListener("pointerdown", (e) => {
    if (e.button) return;
    e.preventDefault();
    const from = S[column];
    bar.setPointerCapture(e.pointerId);
    bar.classList.add("drag");
    // Reckoned from the width at the start of the drag, not from the last move, so rounding
    // doesn't add up. The pointer's way is divided by the zoom: 150 px at a zoom of 1.5 widen the
    // column by 100.
    bar.onpointermove = (move) => widen(from + (move.clientX - e.clientX) / pageZoom());
    // Capture is lost on release and on a cancelled gesture alike, so this one handler ends every
    // drag. The width is saved here and not at each move.
    bar.onlostpointercapture = () => {
      bar.onpointermove = bar.onlostpointercapture = null;
      bar.classList.remove("drag");
      save();
    };
  });
  bar.addEventListener("keydown", (e) => {
    const step = { ArrowLeft: -20, ArrowRight: 20 }[e.key];
    if (!step) return;
    e.preventDefault();
    e.stopPropagation();
    widen(S[column] + step);
    save();
  });
}

export function init(): void {
  // Listens on the bar, because its buttons are replaced when the offer changes. `closest` finds
  // the tab when the click lands on its icon or its word.
  $("#tabs")!.addEventListener("click", (e) => {
    const tab = (e.target as Element).closest<HTMLElement>("[data-t]")?.dataset["t"];
    if (tab) setTab(tab);
  });
  $("#tabs")!.addEventListener("keydown", onTabKey);
  for (const [id, act] of Object.entries(BUTTONS)) {
    // A button that this page doesn't have is passed over.
    const button = $(`#${id}`);
    button?.addEventListener("click", () => act(button));
  }
  for (const bar of $$(".sp")) resizer(bar);
}
