import { noteKey, poke } from "../../js/lib/perf";
import { KEYBOARD } from "../../js/lib/remotekeys";
import type { Screen } from "./screen";

/** A held key counts once in this time, however fast the remote repeats it. */
const REPEAT = 70;
/** It waits this long for the picture of the last time: behind a film, a device may draw none. */
const DRAWING = 300;
/** Keys closer than this are fast navigation, which ends this long after the last one. */
const FAST = 170;
const SLOW = 220;
/** One press opens one menu, one search, one voice bubble. */
const ONCE = new Set(["menu", "long", "voice", "search"]);

const stack: Screen[] = [];
const listeners: ((k: string, rep: number) => unknown)[] = [];

/** `layer` runs each time a layer opens. */
export const hooks: { layer?: ((layer: Screen) => void) | null } = {};

let last = 0;
let lastRepeat = 0;
/**
 * What the last repeat changed is yet to be shown. On a slow device those that came meanwhile would pile up, and the
 * selection would go on after the key is let go.
 */
let drawing = false;
/** How often the keyboard has repeated the key that is held. */
let repeats = 0;
let fast = false;
/** The zone in which keys follow each other quickly: there nothing slides. */
let hurried: Element | undefined;
let slowing: ReturnType<typeof setTimeout> | undefined;
/** What the open text field will answer. It is no layer, and its keys don't come this way. */
let field: Promise<unknown> | undefined;

/** Time of the last key, by the page's own clock; 0 before the first one. */
export const lastKey = (): number => last;

/** For keys that don't come this way: Back, and those of the host's player. */
export const keyed = (): void => void (last = performance.now());

/** A text field is open until this answers. */
export async function inField<T>(answer: Promise<T>): Promise<T> {
  field = answer;
  try {
    return await answer;
  } finally {
    if (field === answer) field = undefined;
    keyed();
  }
}

/** What opens now is seen before it is answered: nobody types, or is in the middle of pressing keys. */
export const handsOff = (): boolean => !field && performance.now() - last >= 1500;

/** Keys follow each other quickly: work that can wait should. */
export const isFast = (): boolean => fast;

/** Moves the mark of a selection. What is passed on the way neither grows nor shrinks. */
export function select(from?: Element, to?: Element): void {
  if (from === to) return;
  for (const el of [from, to]) el?.classList.toggle("hop", fast);
  from?.classList.remove("f");
  to?.classList.add("f");
}

/** A listener sees each key before the screens do, and consumes it with true. */
export const onAnyKey = (f: (k: string, rep: number) => unknown): void => void listeners.push(f);

/** Resolves once `ms` have passed without a key. */
export async function whenIdle(ms = 3000): Promise<void> {
  for (;;) {
    const wait = last + ms - performance.now();
    if (wait <= 0) return;
    await new Promise((done) => setTimeout(done, Math.min(wait + 50, 2000)));
  }
}

export const top = (): Screen | undefined => stack[stack.length - 1];
/** 1 when no layer is open. */
export const depth = (): number => stack.length;
export const isTop = (s: Screen): boolean => top() === s;

/** Makes a screen the ground on which layers stand. It does not move the focus there. */
export function setBase(s: Screen): void {
  if (stack[0] !== s) stack[0]?.blurLayer();
  stack[0] = s;
}

const markLayers = () => document.body.classList.toggle("layer-open", stack.length > 1);

/** Opens a layer. The caller then focuses one of its zones. */
export function pushLayer(layer: Screen): void {
  top()?.blurLayer();
  stack.push(layer);
  layer.el.removeAttribute("inert");
  markLayers();
  try {
    hooks.layer?.(layer);
  } catch {
    // The layer opens all the same.
  }
  if (!layer.el.isConnected) document.getElementById("layers")?.append(layer.el);
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      if (stack.includes(layer)) layer.el.classList.add("in");
    }),
  );
  layer.shown?.();
}

/** Closes a layer, the top one by default. The ground stays. */
export function popLayer(layer = top()): void {
  const at = layer ? stack.lastIndexOf(layer) : -1;
  if (!layer || at < 1) return;
  stack.splice(at, 1);
  markLayers();
  layer.hidden?.();
  layer.el.classList.remove("in");
  // As an attribute: old web views know no such property, and what closes is found by it.
  layer.el.setAttribute("inert", "");
  setTimeout(() => {
    if (!stack.includes(layer)) layer.el.remove();
  }, 200);
  top()?.focusLayer();
}

/** The Back key. False when nothing is left to close or leave: the application may go. */
export function back(): boolean {
  const on = top();
  const done = on?.back?.() === true;
  if (!on || on === stack[0]) return done;
  if (!done) popLayer(on);
  return true;
}

/** Every key goes through here, whether a remote or a keyboard sent it. */
function press(k: string, rep: number): void {
  const now = performance.now();
  noteKey(k);
  poke();

  const quick = rep > 0 || now - last < FAST;
  last = now;
  // An open field would have kept it.
  field = undefined;
  // Lists move by keys here: to whoever waits for the end of a scroll it is the same.
  globalThis.__scrollAt = now;
  setFast(quick);
  if (quick) slowing = setTimeout(setFast, SLOW, false);

  if (rep > 0) {
    if (ONCE.has(k) || now - lastRepeat < (drawing ? DRAWING : REPEAT)) return;
    lastRepeat = now;
    drawing = true;
    requestAnimationFrame(() => setTimeout(() => (drawing = false)));
  }
  for (const f of listeners) {
    try {
      if (f(k, rep) === true) return;
    } catch (e) {
      console.error(e);
    }
  }
  if (k === "play") {
    if (rep > 0) return;
    k = "ok";
  }
  top()?.key(k, rep);
}

function setFast(on: boolean): void {
  clearTimeout(slowing);
  fast = on;
  const now = on ? top() : undefined;
  const zone = now?.z[now.cur]?.el;
  if (zone === hurried) return;
  hurried?.classList.remove("fast");
  zone?.classList.add("fast");
  hurried = zone;
}

globalThis.__tvKey = (k, rep) => {
  try {
    press(String(k), Math.trunc(Number(rep)) || 0);
  } catch (e) {
    console.error(e);
  }
};

// For a page without a host. A device sends its keys itself, and on a PC host/page/tv/keys.ts reads the keyboard.
if (!globalThis.VynAndroid)
  addEventListener("keydown", (e) => {
    const rep = (repeats = e.repeat ? repeats + 1 : 0);
    if (/^\d$/.test(e.key)) return globalThis.__tvKey(`d${e.key}`, rep);
    const leave = e.key === "Escape" || e.key === "Backspace";
    const k = KEYBOARD.get(e.key);
    if (!leave && !k) return;
    e.preventDefault();
    if (leave) back();
    else globalThis.__tvKey(k!, rep);
  });
