import { finish } from "./lib/steps";
import { inTurns, nextPicture } from "./pacing";
import type { Change, Changes } from "./types/changes";

/*
 * Whoever changes something says so once, and doesn't know who listens. Each change is the window event "vyn:" and
 * its name, because the host sends and hears some of them too.
 */

type Told<K extends Change> = Changes[K] extends undefined ? [] : [detail: Changes[K]];

const counts: Partial<Record<Change, number>> = {};

/** How often this was told so far. What was worked out under another number may be stale. */
export const timesTold = (what: Change): number => counts[what] ?? 0;

export function tell<K extends Change>(what: K, ...[detail]: Told<K>): void {
  counts[what] = timesTold(what) + 1;
  // Outside a page nobody listens.
  globalThis.dispatchEvent?.(new CustomEvent(`vyn:${what}`, { detail }));
}

/** Calls `f` at each of these changes, until the answered function is called. */
export function hear<K extends Change>(
  what: K | readonly K[],
  f: (detail: Changes[K], what: K) => void,
): () => void {
  const stop = new AbortController();
  for (const name of typeof what === "string" ? [what] : what)
    addEventListener(`vyn:${name}`, (e) => f((e as CustomEvent<Changes[K]>).detail, name), {
      signal: stop.signal,
    });
  return () => stop.abort();
}

/** Something on the screen, and what makes it old. */
export interface View {
  on: readonly Change[];
  /** One that isn't shown waits, and is drawn with the first change that finds it shown. */
  shown?(): boolean;
  draw(): void;
}

/** Pointer travel, px, from which a press is a drag: it clicks nothing, and shows its effect while it moves. */
const SLACK = 5;

/** A press that may still become a click: when and where it began. */
let press: { at: number; x: number; y: number } | undefined;
const release = () => (press = undefined);
const follow = (e: PointerEvent) =>
  press && Math.hypot(e.clientX - press.x, e.clientY - press.y) > SLACK && release();
globalThis.addEventListener?.(
  "pointerdown",
  (e) => (press = { at: performance.now(), x: e.clientX, y: e.clientY }),
  true,
);
globalThis.addEventListener?.("pointermove", follow, true);
for (const end of ["pointerup", "pointercancel"]) globalThis.addEventListener?.(end, release, true);

/** What is drawn anew under a finger or a mouse is never clicked, so that waits. One that stays holds nothing up. */
const isPressed = (): boolean => !!press && performance.now() - press.at < 500;

/** Settles once nothing is pressed, for those who draw in turns of their own. */
export async function released(): Promise<void> {
  while (isPressed()) await nextPicture();
}

let draw: (all?: boolean) => void = () => {};
let drawAll = async (): Promise<void> => {};

/** Draws at once what waits, for those who measure or move what they just changed; `all` draws everything. */
export const drawNow = (all?: boolean): void => draw(all);

/** Draws everything, in short turns: for a first picture that takes long. */
export const drawInTurns = (): Promise<void> => drawAll();

/**
 * Draws views when something changed that concerns them: in their order, and each at most once a frame. What a
 * change needs first is done by `ready`, in turns of its own; its views wait for that, and are drawn in turns too.
 */
export function drawViews(
  views: readonly View[],
  ready?: (what: Change) => Promise<unknown> | undefined,
): typeof drawNow {
  /** Drawn with the next frame, or once what they need is ready. */
  const old = new Set<View>();
  const waiting = new Set<View>();
  let frame = 0;
  function* drawing(): Generator<void, void> {
    cancelAnimationFrame(frame);
    frame = 0;
    for (const view of views) {
      if (!old.has(view) || view.shown?.() === false) continue;
      old.delete(view);
      waiting.delete(view);
      try {
        view.draw();
      } catch (e) {
        // One view that fails leaves the others as they should be.
        setTimeout(() => {
          throw e;
        });
      }
      yield;
    }
  }
  const drawOld = () => finish(drawing());
  const drawFrame = () => {
    if (isPressed()) frame = requestAnimationFrame(drawFrame);
    else drawOld();
  };
  const add = (marked: Iterable<View>) => {
    for (const view of marked) old.add(view);
  };
  hear([...new Set(views.flatMap((v) => v.on))], (_, what) => {
    const marked = views.filter((v) => v.on.includes(what));
    const first = ready?.(what);
    if (!first) {
      add(marked);
      frame ||= requestAnimationFrame(drawFrame);
      return;
    }
    for (const view of marked) waiting.add(view);
    void first.finally(async () => {
      await released();
      add(marked.filter((v) => waiting.has(v)));
      // What takes long to make ready takes long to draw. Each part is laid out before the next one is measured.
      return inTurns(drawing(), () => nextPicture().then(released));
    });
  });
  draw = (all) => {
    add(all ? views : waiting);
    drawOld();
  };
  drawAll = () => {
    add(views);
    return inTurns(drawing());
  };
  return draw;
}
