/*
 * Turns clicks, keys and pointer movement inside `#chs` into actions on catalogue items. `init`
 * puts its listeners on the container rather than on rows, so each event first climbs to its row
 * and then looks up the item by `data-id` in `st.byId`. Clicks press a button of the row, tick the
 * item in edit mode or open it; keys move the focus, turn pages or end in the same click. The
 * hover card is separate: `onMove` starts a timer, `showCard` fills and places the card, and
 * `hideCard` undoes both through the shared `cardFor` and `cardTimer`.
 */
import { nextOf, nowOf } from "../../common/guide/programmes";
import { tell } from "../changes";
import { elapsed, minutesLeft } from "../lib/itemrules";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { pageZoom } from "../ui";
import { $, $$, draw, hours, html, timeFr } from "../util";
import { nextUp } from "./epg";
import { toggleFav } from "./favs";
import { dress, touch } from "./item";
import { itemMenu, remove, rename } from "./menus/item";
import { openItem } from "./open";
import { turnPage } from "./rows";
import { isLive, name, st } from "./state";
import { gridMode } from "./tabs";
import { curUrl, stage } from "./video";
import { typingNumber } from "./zap";

/* What the pointer and the keys do in the list. */

const chs = (): HTMLElement => $("#chs")!;
const rowOf = (target: EventTarget | null): HTMLElement | null =>
  (target as Element).closest<HTMLElement>(".c[data-id]");
/**
 * Undefined without a row, and also when the catalogue no longer holds the row's id; callers have
 * to check.
 */
const itemOf = (row: HTMLElement | null): CatalogItem | undefined => st.byId.get(row?.dataset["id"] ?? "");

// Clicks and keys in the list

function tick(c: CatalogItem): void {
  // `delete` tells whether the id was there, so one line ticks and unticks.
  if (!st.selC.delete(c.id)) st.selC.add(c.id);
  tell("ticks");
}

const BUTTONS: Record<string, (c: CatalogItem, button: Element) => void> = {
  m: (c, anchor) => itemMenu(c, { anchor }),
  f: (c, anchor) => toggleFav(c.id, anchor),
  r: rename,
  d: remove,
};

function onClick(e: MouseEvent): void {
  const row = rowOf(e.target);
  const c = itemOf(row);
  if (!row || !c) return;
  const target = e.target as Element;
  const button = target.closest<HTMLElement>("[data-a]");
  // A button with an unknown `data-a` does nothing, but still keeps the click from opening the
  // item.
  if (button) BUTTONS[button.dataset["a"]!]?.(c, button);
  else if (st.edit) tick(c);
  else openItem(c);
}

/** The row or poster that an arrow key leads to. */
function neighbour(row: HTMLElement, key: string): HTMLElement | null {
  const across = key === "ArrowLeft" || key === "ArrowRight";
  if (across && !gridMode()) return null;
  const side = key === "ArrowDown" || key === "ArrowRight" ? "nextElementSibling" : "previousElementSibling";
  // Up and down in a grid need the same left edge: with four posters to a line, ArrowDown from the
  // second passes three siblings and stops at the fourth. Left and right take the next poster,
  // even on another line.
  const fits = (el: HTMLElement) =>
    el.classList.contains("c") && (across || !gridMode() || el.offsetLeft === row.offsetLeft);
  let el = row[side] as HTMLElement | null;
  while (el && !fits(el)) el = el[side] as HTMLElement | null;
  return el;
}

/** Plays a channel, and hands the keyboard to the player, where it zaps. */
async function watch(c: CatalogItem): Promise<void> {
  // Kept before the await, because opening may replace `st.cur`. Afterwards a changed `st.cur`, or
  // the same channel chosen again, counts as playing; an opening that came to nothing leaves the
  // focus in the list.
  const before = st.cur;
  await openItem(c);
  const plays = curUrl() && (st.cur !== before || before?.id === c.id);
  if (plays && chs().contains(document.activeElement)) stage.focus({ preventScroll: true });
}

function onKey(e: KeyboardEvent): void {
  const row = e.target as HTMLElement;
  if (e.defaultPrevented || !row.matches(".c[data-id]") || e.ctrlKey || e.altKey || e.metaKey) return;
  // With a channel on, the other keys are the player's, and so is everything that a remote control presses.
  const goes = e.isTrusted && (e.key === "ArrowUp" || e.key === "ArrowDown");
  const free = goes || gridMode() || !curUrl();
  // Living-room mode has made a click of Enter already; while digits are typed, it ends the number.
  if (e.key === "Enter" ? typingNumber() : !free) return;
  const c = itemOf(row);
  // In edit mode Enter falls through to `row.click()`, so that `onClick` ticks the channel instead
  // of playing it.
  if (e.key === "Enter" && c && isLive(c) && !st.edit) void watch(c);
  else if (e.key === "Enter" || e.key === " ") row.click();
  else if (e.key.startsWith("Arrow")) {
    const to = neighbour(row, e.key);
    // At the edge the key stays unanswered, and listeners further up still get it.
    if (!to) return;
    to.focus();
  } else if (PAGES.has(e.key)) turnPage(row, e.key);
  else return;
  e.preventDefault();
  // Otherwise the page's own keydown listener on the window would act on the same press.
  e.stopPropagation();
}

const PAGES = new Set(["PageUp", "PageDown", "Home", "End"]);

// The card of a channel under the pointer

let card: HTMLElement | undefined;
/**
 * Id of the row whose card is shown or awaited. `onMove` compares with it, so moving within a row
 * doesn't restart the delay.
 */
let cardFor = "";
let cardTimer: ReturnType<typeof setTimeout> | undefined;
const CARD_WIDTH = 300;

function hideCard(): void {
  clearTimeout(cardTimer);
  cardFor = "";
  card?.classList.remove("on");
}

function showCard(row: HTMLElement): void {
  const c = itemOf(row);
  // The row may have left the page during the delay.
  if (!c || !isLive(c) || !row.isConnected) return;
  const now = nowOf(c);
  const next = now ? nextOf(c) : nextUp(c);
  if (!now && !next) return;
  if (!card) {
    card = Object.assign(document.createElement("div"), { id: "hov", ariaHidden: "true" });
    document.body.append(card);
  }
  draw(
    card,
    html`<b translate="no">${name(c)}</b>${
      now &&
      html`<div translate="no" class="hn">${now.t}</div><div class="mu">${hours(now)} · encore ${minutesLeft(now)} min</div><div class="hb"><i style="width:${elapsed(now)}%"></i></div>`
    }${next && html`<div class="hx">${now ? "Ensuite" : "À suivre"} ${timeFr(next.s)} · <span translate="no">${next.t}</span></div>`}`,
  );
  const z = pageZoom();
  const box = row.getBoundingClientRect();
  const right = box.right / z + 10;
  // Screen measures are divided by the zoom first. At zoom 1.25, a window of 1250 counts as 1000:
  // a row ending at 875 gives 710, and 710 + 300 exceeds 992, so the card goes to the left of the
  // row.
  const x = right + CARD_WIDTH > innerWidth / z - 8 ? Math.max(8, box.left / z - 10 - CARD_WIDTH) : right;
  // Keeps at least 140 free below the top edge: in a height of 800, a card 100 high starts at 660
  // at the lowest, one 200 high at 592. The height is read after `draw`, since it depends on the
  // content.
  const y = Math.max(8, Math.min(box.top / z, innerHeight / z - Math.max(140, card.offsetHeight + 8)));
  card.style.left = `${x}px`;
  card.style.top = `${y}px`;
  card.classList.add("on");
}

function onMove(e: MouseEvent): void {
  const row = rowOf(e.target);
  if (!row || row.dataset["id"] === cardFor) return;
  hideCard();
  if (!opt("hoverPrev") || globalThis.android || matchMedia("(hover: none)").matches) return;
  cardFor = row.dataset["id"]!;
  cardTimer = setTimeout(showCard, 650, row);
}

export function init(): void {
  const el = chs();
  el.addEventListener("click", onClick);
  el.addEventListener("keydown", onKey);
  el.addEventListener("contextmenu", (e) => {
    const c = itemOf(rowOf(e.target));
    if (!c) return;
    e.preventDefault();
    hideCard();
    // A right click opens the menu at the pointer; a menu asked for otherwise, as by the keyboard,
    // hangs on the row.
    itemMenu(c, e.button === 2 ? { x: e.clientX, y: e.clientY } : { anchor: rowOf(e.target)! });
  });
  const reach = (e: Event) => {
    const row = rowOf(e.target);
    if (row) dress(row);
  };
  el.addEventListener("pointerover", reach, { passive: true });
  el.addEventListener("focusin", reach);
  touch.addEventListener("change", () => $$(".c[data-id]", el).forEach(dress));
  el.addEventListener("mousemove", onMove, { passive: true });
  el.addEventListener("mouseleave", hideCard);
  el.addEventListener("scroll", hideCard, { passive: true });
  // Capturing hears the press even when an element below stops the event.
  addEventListener("pointerdown", hideCard, { capture: true, passive: true });
}
