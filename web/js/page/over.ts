import { hear } from "../changes";
import { goingBack } from "./focus";

/*
 * The one way back. What lies over the page is a pile, and whatever means Back takes its top one off: Escape, the Back
 * key of a device, the browser's button and the side button of a mouse.
 */

/** A kind of thing that lies over the page, or a mode that the page is in. */
export interface Layer {
  /** How many steps back lead through it now. */
  steps(): number | boolean;
  takeOff(): unknown;
}

let pile: readonly Layer[] = [];

/** Takes off what is on top, and only that: the focus is where it came from again. False when nothing lies there. */
export function takeTop(): boolean {
  const top = pile.find((layer) => layer.steps());
  if (top) goingBack(() => top.takeOff());
  return !!top;
}

// The browser's Back

/** So long the pile has to be lower before the browser hears of it: menus lead to dialogs, and questions to others. */
const CALM = 100;
/**
 * A page that is still there so long after it was to be left, ms, stays: what came was a file, for instance. And what
 * was pressed so long ago has been let go, if only outside the page.
 */
const LEAVING = 10_000;

const height = (): number => pile.reduce((sum, layer) => sum + Number(layer.steps()), 0);
/** What the entry of the browser's history that is shown now has below it. */
const below = (): number => Number(history.state?.over ?? 0);

/**
 * The user has pressed something since he last went back. What a page adds to the history without that, the browser's
 * button skips, and everything else of the page with it.
 */
let pressed = false;
/** A step of our own is under way. */
let going = false;
let timer: ReturnType<typeof setTimeout> | undefined;
/** When the page was last about to be left or loaded anew: a step in the history would call that off. */
let left = Number.NEGATIVE_INFINITY;
/** When a button or finger went down that still is: it may be about to go back itself. */
let down = Number.NEGATIVE_INFINITY;

/** Gives everything on the pile an entry of its own in the history, and takes away those of what has gone. */
function settle(): void {
  clearTimeout(timer);
  if (going) return;
  const more = height() - below();
  if (more < 0) timer = setTimeout(forget, CALM);
  if (pressed) for (let i = 0; i < more; i++) history.pushState({ over: below() + 1 }, "");
}

function forget(): void {
  const gone = below() - height();
  if (gone <= 0) return settle();
  const stays = Math.max(left, down) + LEAVING - performance.now();
  if (stays > 0) {
    timer = setTimeout(forget, stays);
    return;
  }
  going = true;
  history.go(-gone);
  // A frame of another site may have taken the step.
  timer = setTimeout(arrived, 1000);
}

function arrived(): void {
  going = false;
  settle();
}

function onPop(): void {
  down = Number.NEGATIVE_INFINITY;
  if (going) return arrived();
  pressed = false;
  for (let n = height() - below(); n > 0; n--) takeTop();
  settle();
}

function onRelease(): void {
  down = Number.NEGATIVE_INFINITY;
  settle();
}

function onPress(e: Event): void {
  if (pressed || !e.isTrusted || (e as KeyboardEvent).key === "Escape") return;
  pressed = true;
  settle();
}

/** `layers`: what can lie over the page, in the order in which it is taken off. */
export function ownBack(layers: typeof pile): void {
  pile = layers;
  // There the device has a Back of its own.
  if (globalThis.android) return;
  for (const press of ["pointerup", "keydown"]) addEventListener(press, onPress, true);
  addEventListener("pointerdown", () => (down = performance.now()), true);
  for (const release of ["pointerup", "touchend", "dragend"]) addEventListener(release, onRelease, true);
  addEventListener("popstate", onPop);
  addEventListener("beforeunload", () => (left = performance.now()));
  hear(["over", "cover"], settle);
  for (const change of ["close", "fullscreenchange"]) document.addEventListener(change, settle, true);
  new MutationObserver(settle).observe(document.body, { attributes: true, attributeFilter: ["class"] });
  // Loaded anew, the page has nothing over it.
  settle();
}
