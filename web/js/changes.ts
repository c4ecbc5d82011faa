import type { Change, Changes } from "./types/changes";

/*
 * Whoever changes something says so once, and doesn't know who listens. Each change is the window event "vyn:" and
 * its name, because the host sends and hears some of them too.
 */

type Told<K extends Change> = Changes[K] extends undefined ? [] : [detail: Changes[K]];

export function tell<K extends Change>(what: K, ...[detail]: Told<K>): void {
  dispatchEvent(new CustomEvent(`vyn:${what}`, { detail }));
}

/** Calls `f` at each of these changes, until the answered function is called. */
export function hear<K extends Change>(what: K | readonly K[], f: (detail: Changes[K]) => void): () => void {
  const names = (typeof what === "string" ? [what] : what).map((name) => `vyn:${name}`);
  const listen = (e: Event) => f((e as CustomEvent<Changes[K]>).detail);
  for (const name of names) addEventListener(name, listen);
  return () => {
    for (const name of names) removeEventListener(name, listen);
  };
}

/** Something on the screen, and what makes it old. */
export interface View {
  on: readonly Change[];
  /** One that isn't shown waits, and is drawn with the first change that finds it shown. */
  shown?(): boolean;
  draw(): void;
}

/**
 * Draws views when something changed that concerns them: in their order, and each at most once a frame. The answered
 * function draws at once what waits, for those who measure or move what was just drawn.
 */
export function drawViews(views: readonly View[]): () => void {
  const old = new Set<View>();
  let frame = 0;
  const draw = () => {
    cancelAnimationFrame(frame);
    frame = 0;
    for (const view of views) {
      if (!old.has(view) || view.shown?.() === false) continue;
      old.delete(view);
      try {
        view.draw();
      } catch (e) {
        // One view that fails leaves the others as they should be.
        reportError(e);
      }
    }
  };
  for (const change of new Set(views.flatMap((v) => v.on)))
    hear(change, () => {
      for (const view of views) if (view.on.includes(change)) old.add(view);
      frame ||= requestAnimationFrame(draw);
    });
  return draw;
}
