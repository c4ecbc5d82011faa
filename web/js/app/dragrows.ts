import { pageZoom } from "../ui";
import { $$ } from "../util";

export interface DragOptions {
  /** Selector of the rows that can be moved. They stand together and are of one height. */
  rows: string;
  /** The part of a row by which a finger takes it; a mouse takes it anywhere but at `not`. */
  grip: string;
  not: string;
  start(): void;
  end(): void;
  /** The row was let go above `before`, or below the last row. */
  drop(row: HTMLElement, before: HTMLElement | null): void;
}

/** Pointer travel, px, from which a press is a drag. */
const SLACK = 5;
/** Height of the strips at the ends of the list that scroll it, px, and the speed there, px a frame. */
const EDGE = 56;
const SPEED = 14;
/** A row let go on another stands before it, unless it is this far down. */
const LOWER = 0.65;

function scroller(el: HTMLElement): HTMLElement {
  let at = el;
  while (at.parentElement && !/auto|scroll/.test(getComputedStyle(at).overflowY)) at = at.parentElement;
  return at;
}

/** Lets the rows of a list be moved by mouse or finger. The others make room where the row will stand. */
export function dragRows(list: HTMLElement, o: DragOptions): void {
  list.addEventListener("pointerdown", (e) => {
    const target = e.target as Element;
    const row = target.closest<HTMLElement>(o.rows);
    if (!row || e.button || !e.isPrimary || target.closest(o.not)) return;
    if (e.pointerType !== "mouse" && !target.closest(o.grip)) return;
    follow(list, row, e, o);
  });
}

function follow(list: HTMLElement, row: HTMLElement, from: PointerEvent, o: DragOptions): void {
  const stop = new AbortController();
  const on = { signal: stop.signal, capture: true };
  const view = scroller(list);
  const z = pageZoom();
  const rows = $$(o.rows, list);
  const home = rows.indexOf(row);
  const height = row.offsetHeight;
  /** Where the row would stand now. */
  let slot = home;
  let y = from.clientY;
  let ghost: HTMLElement | undefined;

  function take(): void {
    o.start();
    const box = row.getBoundingClientRect();
    ghost = row.cloneNode(true) as HTMLElement;
    ghost.classList.add("ghost");
    ghost.style.left = `${box.left / z}px`;
    ghost.style.top = `${box.top / z}px`;
    ghost.style.width = `${box.width / z}px`;
    list.append(ghost);
    row.classList.add("taken");
    document.body.classList.add("dragging");
    requestAnimationFrame(frame);
  }

  function frame(): void {
    if (!ghost || stop.signal.aborted) return;
    const { top, bottom } = view.getBoundingClientRect();
    if (y < top + EDGE) view.scrollTop -= SPEED;
    else if (y > bottom - EDGE) view.scrollTop += SPEED;
    ghost.style.transform = `translateY(${(y - from.clientY) / z}px)`;
    makeRoom();
    requestAnimationFrame(frame);
  }

  /** The slot under the pointer; its own while the pointer is above all rows. */
  function slotNow(): number {
    const at = ((y - list.getBoundingClientRect().top) / z - rows[0]!.offsetTop) / height;
    if (at < 0) return home;
    const before = Math.min(Math.floor(at) + (at % 1 > LOWER ? 1 : 0), rows.length);
    return before > home ? before - 1 : before;
  }

  function makeRoom(): void {
    const next = slotNow();
    if (next === slot) return;
    const [first, last] = [Math.min(home, slot, next), Math.max(home, slot, next)];
    slot = next;
    for (let i = first; i <= last; i++) {
      let by = 0;
      if (i === home) by = slot - home;
      else if (i > home && i <= slot) by = -1;
      else if (i < home && i >= slot) by = 1;
      rows[i]!.style.transform = by ? `translateY(${by * height}px)` : "";
    }
  }

  function end(drop: boolean): void {
    stop.abort();
    if (!ghost) return;
    if (drop) makeRoom();
    ghost.remove();
    for (const r of rows) if (r.style.transform) r.style.transform = "";
    row.classList.remove("taken");
    document.body.classList.remove("dragging");
    o.end();
    // The click that ends a drag is not one.
    const swallow = (e: Event) => e.stopPropagation();
    addEventListener("click", swallow, { capture: true, once: true });
    setTimeout(() => removeEventListener("click", swallow, true));
    if (drop && slot !== home) o.drop(row, rows[slot > home ? slot + 1 : slot] ?? null);
  }

  addEventListener(
    "pointermove",
    (e) => {
      if (e.pointerId !== from.pointerId) return;
      y = e.clientY;
      if (!ghost && Math.hypot(e.clientX - from.clientX, y - from.clientY) > SLACK) take();
    },
    on,
  );
  addEventListener("pointerup", (e) => e.pointerId === from.pointerId && end(true), on);
  addEventListener("pointercancel", () => end(false), on);
  addEventListener("blur", (e) => e.target === window && end(false), on);
  addEventListener(
    "keydown",
    (e) => {
      if (!ghost || e.key !== "Escape") return;
      e.preventDefault();
      e.stopPropagation();
      end(false);
    },
    on,
  );
}
