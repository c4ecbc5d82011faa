import { $, $$ } from "../util";

/*
 * The owner of the focus of the PC face. A mouse leaves it to the player, whose keys work wherever it is. By keyboard
 * it never falls to nothing: what is drawn anew hands it to who took its place, and what is covered gets it back.
 */

const FOCUSABLE = "a[href], button, input, select, textarea, summary, [contenteditable], [tabindex]";
/** After a click too these keep it. */
const FIELD = "input:not([type=checkbox], [type=range]), select, textarea, [contenteditable]";
/** So does everything in these, which lie over the page. */
const OVER = "dialog, .pop";
const LAYER = `${OVER}, #stage, #det, #mv`;

/** Where the focus was. */
interface Place {
  el: HTMLElement;
  /** What it lies in over the page, if anything. */
  layer: Element | null;
  /** The part of the page around it, and how it was called there. */
  part: HTMLElement;
  name: string;
  /** How many of the same name came before it, and how many of its like. */
  nth: number;
  at: number;
}

type Heir = (lost: HTMLElement) => HTMLElement | null | undefined;
const heirs = new Map<Element, Heir>();

/** Names who gets the focus when it is lost inside `part`, for a part that knows better than the page shows. */
export function setHeir(part: Element, heir: Heir): void {
  heirs.set(part, heir);
}

/** Those who had the focus before what lies over them, the last one last. */
const before: Place[] = [];
/** Where it was last, when nobody took it over. */
let left: Place | undefined;
/** A button that was pressed and waits disabled for what it has begun. It has the focus again with the next key. */
let resting: Place | undefined;
/** The user's hand is on the keyboard. */
let byKeys = false;
let home: () => HTMLElement | null | undefined = () => null;

const focused = (): HTMLElement | null =>
  document.activeElement === document.body ? null : (document.activeElement as HTMLElement | null);
const layerOf = (el: Element): Element | null => el.closest(LAYER);

/** True for an element that can have the focus now. */
const able = (el: HTMLElement): boolean =>
  el.matches(FOCUSABLE) &&
  !el.matches(":disabled, [inert] *") &&
  el.getClientRects().length > 0 &&
  getComputedStyle(el).visibility === "visible";

const named = (el: HTMLElement, withValues: boolean): string =>
  Array.from(el.attributes, ({ name, value }) =>
    name.startsWith("data-") ? `[${name}${withValues ? `="${CSS.escape(value)}"` : ""}]` : "",
  ).join("");

/** How an element is called within its part: the same after it was drawn anew. Empty for one without a name. */
function nameOf(el: HTMLElement, part: Element): string {
  if (el.id) return `#${CSS.escape(el.id)}`;
  let name = "";
  for (let at: HTMLElement | null = el; at && at !== part; at = at.parentElement) {
    const own = named(at, true);
    if (own) name = `${own} ${name}`;
  }
  return name && (named(el, false) ? name : name + el.localName);
}

const likeOf = (el: HTMLElement, part: Element): HTMLElement[] => $$(el.localName + named(el, false), part);

/** Who has the place now. */
function heirOf(place: Place): HTMLElement | null | undefined {
  const { el, name, nth, at } = place;
  if (able(el)) return el;
  const part = place.part.isConnected ? place.part : document.getElementById(place.part.id);
  if (!part) return;
  const own = heirs.get(part)?.(el);
  if (own) return own;
  const same = name && $$(name, part)[nth];
  if (same && able(same)) return same;
  const like = likeOf(el, part);
  return like.slice(at).find(able) ?? like.slice(0, at).reverse().find(able);
}

function take(el: HTMLElement | null | undefined): boolean {
  el?.focus({ preventScroll: true });
  return !!el && focused() === el;
}

/** Gives the focus back to who had it before. */
function giveBack(): void {
  // Behind an open dialog nobody can have it.
  const dialog = $$("dialog[open]").pop();
  const all = [...before];
  while (before.length && (!dialog || before.at(-1)!.layer === dialog))
    if (take(heirOf(before.pop()!))) return;
  const last = dialog ? $$(FOCUSABLE, dialog).find(able) : home();
  take(last);
  // The player hides the page: who had it there gets it back when the player goes.
  if (!dialog && last && layerOf(last)) before.splice(0, before.length, ...all);
}

/** What covered the page is about to go: the focus goes back, if it is there. */
export function leave(layer: Element): void {
  if (layer.contains(document.activeElement)) giveBack();
}

/**
 * What the user does leads him back, whatever his hand is on: the focus goes where he came from, also when nobody had
 * it in what he leaves.
 */
export function goingBack(go: () => unknown): void {
  byKeys = true;
  go();
  queueMicrotask(() => focused() || giveBack());
}

/** For a mode that the user can end again: the answered function gives the focus to who has it now, or had it last. */
export function fromHere(): () => void {
  const el = focused();
  const place = el ? placeOf(el) : left;
  return () => void (byKeys && place && take(heirOf(place)));
}

function placeOf(el: HTMLElement): Place {
  const part = el.parentElement?.closest<HTMLElement>(`[id], ${OVER}`) ?? document.body;
  // Once it has left the page, nobody knows any more what was around it.
  const name = nameOf(el, part);
  const nth = name ? $$(name, part).indexOf(el) : 0;
  return { el, layer: layerOf(el), part, name, nth, at: likeOf(el, part).indexOf(el) };
}

function onOut({ target, relatedTarget }: FocusEvent): void {
  const el = target as HTMLElement;
  const to = relatedTarget as Element | null;
  if (to && layerOf(to) === layerOf(el)) return;
  const place = placeOf(el);
  if (to) {
    before.push(place);
    return;
  }
  left = place;
  // Whoever is drawing may have a better idea.
  queueMicrotask(() => place === left && lost(place));
}

function lost(place: Place): void {
  // Somebody has it, the window went to the back, or it was let go on purpose.
  if (focused() || able(place.el)) return;
  if (place.el.matches(":disabled")) {
    resting = place;
    return;
  }
  before.push(place);
  if (byKeys || $("dialog[open]")) giveBack();
  else before.length = 0;
}

/** A layer that has the focus again has nothing left over it. */
function onIn({ target, relatedTarget }: FocusEvent): void {
  resting = undefined;
  const layer = layerOf(target as Element);
  const back = layer ? before.findIndex((place) => place.layer === layer) : 0;
  if (back >= 0) before.length = back;
  // A mouse has opened it, and left the focus to nobody.
  else if (!relatedTarget && left && left.layer !== layer) before.push(left);
}

function onKey(): void {
  byKeys = true;
  if (resting && !focused() && !(resting.el.isConnected && resting.el.matches(":disabled")))
    take(heirOf(resting));
}

function onMouse(e: MouseEvent): void {
  // A screen reader presses without a click to count, and reads on from what has the focus.
  if (!e.detail) {
    byKeys = true;
    return;
  }
  const target = e.target as Element;
  const el = target.closest<HTMLElement>(FOCUSABLE);
  if (!el || el.closest(OVER) || el.matches(FIELD) || el.matches("[type=range]")) return;
  // Texts are there to be copied.
  if (getComputedStyle(target).userSelect === "text") return;
  e.preventDefault();
  // The next Tab goes on from here.
  el.focus({ preventScroll: true });
  el.blur();
}

/** The parts of the page, as they stand beside each other. */
const PARTS = "#top, #groups, #lists, #view, .screen, #ab, #srcBan, #tips, #toasts";

/** Leads to the next part of the page: past a list of thousands there is no other way by keyboard. */
export function nextPart(step: 1 | -1): void {
  const doors = $$(PARTS).flatMap(
    (part) => $$(FOCUSABLE, part).find((el) => el.tabIndex >= 0 && able(el)) ?? [],
  );
  const here = focused()?.closest(PARTS);
  const at = doors.findIndex((el) => el.closest(PARTS) === here);
  // From nowhere the way back begins with the last part.
  doors.at(at < 0 && step < 0 ? -1 : (at + step) % doors.length)?.focus();
}

/** `home` names who has the focus when nobody else can. */
export function ownFocus(whenNobody: typeof home): void {
  home = whenNobody;
  addEventListener("keydown", onKey, true);
  addEventListener("pointerdown", () => (byKeys = false), true);
  addEventListener("mousedown", onMouse, true);
  addEventListener("focusout", onOut);
  addEventListener("focusin", onIn);
  // Nobody in it had the focus.
  addEventListener("close", () => byKeys && !focused() && giveBack(), true);
  // A slider must have it while it is drawn along.
  addEventListener("change", ({ target }) => {
    const el = target as HTMLElement;
    if (!byKeys && el.matches("[type=range]") && !el.closest(OVER)) el.blur();
  });
}
