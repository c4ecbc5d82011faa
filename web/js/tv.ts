import { newTrack, type PadState, step } from "./lib/pad";
import { still } from "./lib/still";
import { log } from "./player";
import { playing } from "./playing";
import { opt, setOpt } from "./store";
import type { Offered } from "./types/ctx";
import { popOpen, toast } from "./ui";
import { $, $$ } from "./util";

/*
 * The page from the sofa: arrows go from one control to the nearest one on their side, and a gamepad presses the same
 * keys as a keyboard.
 */

type Shell = Pick<Offered, "flashOsd">;

let shell: Shell;

const CONTROLS = `button:not(:disabled, .hsa), [tabindex="0"]:not(#setpane, .grid-key), a[href], input:not([type=hidden], :disabled), select,
  .c, .g, .hc, .pr, .prof .pv`;
const TEXT = "input:not([type=checkbox], [type=radio], [type=button], [type=range]), textarea";
/** These act on Enter by themselves. */
const OWN_ENTER = "button, input, select, textarea, a[href]";

const { classList: page } = document.body;

// Where the focus may go

const topDialog = (): HTMLElement | undefined => $$("dialog[open]").pop();

const stage = (): HTMLElement => $("#stage")!;

/** The player is all there is to see. */
const inFront = (): boolean =>
  (page.contains("pl") || stage().matches(":fullscreen")) && !topDialog() && !popOpen();

/** What lies on top: the focus stays in it. A menu stands in the dialog that it was opened from. */
const root = (): HTMLElement =>
  $(".pop") ??
  topDialog() ??
  $("#alock, #curfew, #stime") ??
  (page.contains("mvon") ? $("#mv") : null) ??
  (inFront() ? stage() : document.body);

const sees = (el: Element): boolean => getComputedStyle(el).visibility === "visible";

const scrolls = (el: Element, dy: number): boolean =>
  (dy ? el.scrollHeight > el.clientHeight + 1 : el.scrollWidth > el.clientWidth + 1) &&
  /auto|scroll/.test(getComputedStyle(el).overflow);

/** The part around an element that can be scrolled this way: what is out of sight in it can be gone to as well. */
function scroller(el: Element | null, dy: number): Element | null {
  let at = el?.parentElement ?? null;
  while (at && !scrolls(at, dy)) at = at.parentElement;
  return at;
}

/** Shows more of what has nothing to go to, such as a long text. False at its end. */
function scroll(from: Element, dy: number): boolean {
  const at = scroller(from, dy);
  if (!at || !dy) return false;
  const left = dy > 0 ? at.scrollHeight - at.clientHeight - at.scrollTop : at.scrollTop;
  if (left > 1) at.scrollBy({ top: (dy * at.clientHeight) / 3, behavior: still() ? "instant" : "smooth" });
  return left > 1;
}

interface Spot {
  el: HTMLElement;
  x: number;
  y: number;
}

const centre = (el: HTMLElement, r = el.getBoundingClientRect()): Spot => ({
  el,
  x: r.left + r.width / 2,
  y: r.top + r.height / 2,
});

/** The controls that can be reached from `from`, in page order. The buttons of a row are reached from that row only. */
function spots(within: HTMLElement, from: HTMLElement | null, near: Element | null): Spot[] {
  const row = from?.closest(".c");
  const found: Spot[] = [];
  for (const el of $$(CONTROLS, within)) {
    const around = el.parentElement!.closest(".c");
    if (around && around !== row) continue;
    const r = el.getBoundingClientRect();
    if (r.width <= 2 || r.height <= 2) continue;
    const inWindow = r.bottom > 0 && r.top < innerHeight && r.right > 0 && r.left < innerWidth;
    if (inWindow || near?.contains(el)) found.push(centre(el, r));
  }
  return found;
}

/** A gamepad is no keyboard to a browser: after a click, it would leave the focus without its line. */
const SHOWN = { preventScroll: true, focusVisible: true };

function take(el: HTMLElement): void {
  el.focus(SHOWN);
  el.scrollIntoView({ block: "nearest", inline: "nearest" });
}

const ARROWS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Moves the focus to the nearest control on one side. False when there is nothing more. */
function move([dx, dy]: readonly [number, number]): boolean {
  const within = root();
  const active = document.activeElement as HTMLElement | null;
  const from =
    active && active !== document.body && active !== within && within.contains(active) ? active : null;
  const near = scroller(from, dy);
  const all = spots(within, from, near);
  if (!from) {
    const shown = all.filter(({ el }) => sees(el));
    const first = shown.find(({ el }) => el.matches("#chs .c, #home .hc, .mv-cell.on > .mv-pic")) ?? shown[0];
    if (first) take(first.el);
    return !!first;
  }
  const here = centre(from);
  /** Sideways leads into a row of the list, and out of it again. */
  const apart = (el: HTMLElement) =>
    (!el.contains(from) && !from.contains(el)) || (dx !== 0 && !!el.closest("#chs:not(.grid)"));
  /** Sideways leads to a slider in the same row only: in another one, the next arrow would change it unasked. */
  const strays = (el: HTMLElement, across: number) =>
    dx !== 0 && el.matches("[type=range]") && across > (el.offsetHeight + from.offsetHeight) / 2;
  /** The bar lies above everything: beside what is near it stands the next column. */
  const above = (el: HTMLElement) => dx !== 0 && !!el.closest("#top") && !from.closest("#top");
  const ahead: { el: HTMLElement; score: number }[] = [];
  for (const { el, x, y } of all) {
    const along = (x - here.x) * dx + (y - here.y) * dy;
    const across = Math.abs(dx ? y - here.y : x - here.x);
    // What was scrolled away comes before the bar that it went under.
    const beyond = near && !near.contains(el) ? 1e5 : 0;
    if (el !== from && along >= 4 && apart(el) && !strays(el, across) && !above(el))
      ahead.push({ el, score: along + 2.2 * across + beyond });
  }
  // Styles are asked for last: few have to be.
  const next = ahead.sort((a, b) => a.score - b.score).find(({ el }) => sees(el));
  if (next) take(next.el);
  return !!next || scroll(from, dy);
}

// Keys

/** The focus is on what lies over the picture. */
const onControls = (): boolean => !!document.activeElement?.closest("#stage button, #stage input");

/** There is text on that side of the caret, or one is selected. A gamepad has no use for a caret. */
const caretMoves = (
  { value, selectionStart: from, selectionEnd: to }: HTMLInputElement,
  by: number,
): boolean =>
  from === null || to === null ? !!value : from !== to || (by < 0 ? from > 0 : to < value.length);

/** An arrow in living-room mode. True when it was used. */
function onArrow(e: KeyboardEvent, way: readonly [number, number]): boolean {
  const el = e.target as HTMLElement;
  if (way[0] && el.matches?.("[type=range]")) return !e.isTrusted && turn(el, way[0]);
  if (way[0] && e.isTrusted && el.matches?.(TEXT)) {
    const field = el as HTMLInputElement;
    // Held, an arrow brings the caret to the end of the text, and no further.
    if (caretMoves(field, way[0]) || (e.repeat && field.value)) return false;
  }
  // The player's own, until OK has led to its buttons.
  if ((inFront() && !onControls()) || document.activeElement === $("#v")) return false;
  // Nothing on that side: the arrow must not change the channel that plays beside the list.
  return move(way) || (root() === document.body && !!playing.url());
}

const changed = (el: HTMLElement): void => {
  for (const name of ["input", "change"]) el.dispatchEvent(new Event(name, { bubbles: true }));
};

/** What an arrow of a keyboard does with a slider by itself. */
function turn(el: HTMLElement, by: number): boolean {
  (el as HTMLInputElement)[by > 0 ? "stepUp" : "stepDown"]();
  changed(el);
  return true;
}

/** The selection list that Enter has taken hold of, and its choice before. Until then arrows walk past it. */
let held: { el: HTMLSelectElement; was: number } | undefined;

function hold(el: HTMLSelectElement): void {
  held = { el, was: el.selectedIndex };
  el.classList.add("held");
  el.addEventListener("blur", () => letGo(false), { once: true });
}

function letGo(keep: boolean): void {
  if (!held) return;
  const { el, was } = held;
  held = undefined;
  el.classList.remove("held");
  if (!keep) el.selectedIndex = was;
  else if (el.selectedIndex !== was) changed(el);
}

const CHOICE: Readonly<Record<string, 1 | -1>> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

/** A key while a list is held: arrows choose, Enter settles, Escape drops it. */
function onHeld({ key }: KeyboardEvent): boolean {
  if (!held) return false;
  const { options, selectedIndex } = held.el;
  const by = CHOICE[key];
  let to = selectedIndex + (by ?? 0);
  while (by && options[to]?.disabled) to += by;
  if (by && options[to]) held.el.selectedIndex = to;
  if (key === "Enter" || key === "Escape") letGo(key === "Enter");
  // A browser would settle these at once: letters, Home and the like.
  return !!by || /^(?:Enter|Escape|Home|End|Page(?:Up|Down)|.)$/u.test(key);
}

/** Enter presses what has the focus. A browser does so with buttons, but only when it was a hand that pressed. */
function onEnter(e: KeyboardEvent): boolean {
  const el = e.target as HTMLElement;
  if (playing.awaitsNumber()) return false;
  if (el instanceof HTMLSelectElement) {
    hold(el);
    return true;
  }
  if (opt("tvMode") && inFront() && !onControls()) {
    shell.flashOsd();
    $("#cp")!.focus(SHOWN);
  } else if (el === document.body || el.matches(e.isTrusted ? OWN_ENTER : TEXT)) return false;
  else el.click();
  return true;
}

/** From the player's buttons back to its picture. */
function onEscape(): boolean {
  if (!inFront() || !onControls()) return false;
  stage().focus();
  return true;
}

function onKey(e: KeyboardEvent): void {
  if (e.ctrlKey || e.altKey || e.metaKey || e.isComposing || e.defaultPrevented) return;
  if (!(e.target instanceof HTMLElement)) return;
  const on = opt("tvMode");
  // Between pictures side by side arrows always move, but what lies over them has keys of its own.
  const way = Object.hasOwn(ARROWS, e.key) && (on || root().id === "mv") && ARROWS[e.key];
  if (onHeld(e) || (way && onArrow(e, way)) || (on && e.key === "Escape" && onEscape())) {
    e.preventDefault();
    e.stopPropagation();
  } else if (e.key === "Enter" && (on || !e.isTrusted) && onEnter(e)) e.preventDefault();
}

// The gamepad

const inUse = (): boolean => opt("gamepad") === "on" || (opt("gamepad") === "auto" && opt("tvMode"));
const firstPad = (): PadState | undefined =>
  [...(navigator.getGamepads?.() ?? [])].find((pad) => !!pad) ?? undefined;

/** Presses a key as a keyboard would, except that it isn't trusted. */
function press(key: string): void {
  log(`Manette : ${key}`);
  const at = document.activeElement ?? document.body;
  at.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
}

const track = newTrack();
let polling = 0;

function poll(): void {
  polling = 0;
  const pad = inUse() && firstPad();
  if (!pad) return;
  const { keys, stuck } = step(track, pad, performance.now());
  for (const key of keys) press(key);
  if (stuck.length)
    toast(
      `Manette : une touche semble bloquée (« ${stuck.join(", ")} »), elle est ignorée jusqu'à ce qu'elle soit relâchée.`,
      "warn",
      { ms: 8000 },
    );
  polling = requestAnimationFrame(poll);
}

function listen(): void {
  if (!polling && inUse() && firstPad()) polling = requestAnimationFrame(poll);
}

function onPad(): void {
  if (inUse()) {
    listen();
    toast("Manette détectée", "ok");
  } else if (!opt("padHint")) {
    void setOpt("padHint", 1);
    const how = "Réglages › Apparence › Manette pour l'activer";
    toast(`Manette ou volant détecté : il ne commande pas Vyn TV (${how}).`, "info", { ms: 7000 });
  }
}

const onPadGone = () => void (track.id = "");

let hears = false;

/** For who hears of them, a browser looks for gamepads hundreds of times a second: not where one changes nothing. */
function hearPads(): void {
  const wants = inUse() || !opt("padHint");
  if (wants === hears) return;
  hears = wants;
  const change = wants ? addEventListener : removeEventListener;
  change("gamepadconnected", onPad);
  change("gamepaddisconnected", onPadGone);
  onPadGone();
}

export function init(ctx: Shell): void {
  shell = ctx;
  addEventListener("keydown", onKey, true);
  hearPads();
  // Living-room mode may be turned on later.
  setInterval(() => {
    hearPads();
    listen();
  }, 2000);
}
