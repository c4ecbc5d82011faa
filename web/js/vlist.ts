import { covers, type Geometry, heightOf, listOffsets, type Range, rangeFor, topOf } from "./lib/vwin";
import { afterPicture } from "./pacing";
import { drop } from "./poster";
import { pageZoom } from "./ui";
import { $, html, insert, type Markup } from "./util";

export interface ListItems {
  /** What they were made from: while it is the same, they have the same separators. */
  of?: unknown;
  n: number;
  isSep(i: number): boolean;
  /** Markup of the items i to j − 1, one element each. */
  html(i: number, j: number): Markup;
}

export interface ListOptions extends ListItems {
  /** Tiles in columns, else one column of rows. */
  grid: boolean;
  /** The tallest item that there can be. */
  probe: Markup;
}

export interface WindowedList {
  /** For another list of the same shape. */
  readonly measures: Measures;
  /** Brings the page in line with the scroll position; most calls change nothing. */
  sync(force?: boolean): void;
  /** Shows a new list at a scroll position, also one far below what was shown so far. It stands at its top. */
  scrollTo(y: number): void;
  /** Shows other items of the same size, at scroll position `top`. Those that look as before stay in the page. */
  change(items: ListItems, top: number): void;
  /** Scrolls item `i` into view, below a sticky header of that height. */
  reveal(i: number, header?: number): void;
  /** The shown range, where items stand inside the scrolled content, and how far that was scrolled when last drawn. */
  info(): { a: number; b: number; origin: number; y: number; n: number; top(i: number): number };
}

export interface Measures {
  geometry(items: ListItems): Geometry;
  rowH: number;
  gap: number;
  origin: number;
  /** Of the visible part. */
  width: number;
  view: number;
}

/**
 * Measures the items with invisible probes. Nothing when there is no height, as in a hidden list. What it answers lasts
 * longer than the items, and holds none of them.
 */
function measure(el: HTMLElement, above: Element, { grid, probe }: ListOptions): Measures | undefined {
  el.style.removeProperty("--vrh");
  const style = grid ? getComputedStyle(el) : undefined;
  const cols = style?.gridTemplateColumns.split(" ").length ?? 1;
  const gap = Number.parseFloat(style?.rowGap ?? "") || 0;

  const rows = Array.from({ length: grid ? 2 * cols : 2 }, () => probe);
  const sep = html`<div class="csep vprobe">X</div>`;
  const count = grid ? rows.length : 4;
  insert(above, "afterend", html`${rows}${!grid && [sep, probe]}`);
  const probes: HTMLElement[] = [];
  for (let p = above.nextElementSibling; probes.length < count; p = p!.nextElementSibling)
    probes.push(p as HTMLElement);

  // Not before: the first answer after a change has the page styled anew.
  const z = pageZoom();
  const height = (p: HTMLElement) => (p.classList.contains("c") ? p.getBoundingClientRect().height / z : 0);
  const rowH = Math.ceil(Math.max(...probes.map(height)));
  for (const p of probes) p.style.setProperty("--vrh", `${rowH}px`);

  const tops = probes.map((p) => p.getBoundingClientRect().top / z);
  const origin = tops[0]! - el.getBoundingClientRect().top / z + el.scrollTop;
  const step = grid ? tops[cols]! - tops[0]! || rowH + gap : tops[1]! - tops[0]!;
  // What a separator adds between two rows: its margins may merge with theirs.
  const sepStep = grid ? step : tops[3]! - tops[1]! - step;
  const { clientWidth: width, clientHeight: view } = el;
  for (const p of probes) p.remove();

  if (!rowH || step <= 0 || sepStep <= 0) return;
  const geometry = ({ n, isSep }: ListItems) =>
    grid ? { n, cols, rowStep: step } : { n, off: listOffsets(n, isSep, step, sepStep) };
  return { geometry, rowH, gap, origin, width, view: view || 600 };
}

/**
 * Keeps only the items near the visible part of `el` in the page. `el` holds, after its header, the hidden
 * spacers `vtop` and `vbot`. Nothing when the items can't be measured: the caller then draws them all. `known` saves
 * the measuring.
 */
export function mount(el: HTMLElement, o: ListOptions, known?: Measures): WindowedList | undefined {
  const above = $("#vtop", el);
  const below = $("#vbot", el);
  const measures = known ?? (above && measure(el, above, o));
  if (!measures || !below) return;
  const { geometry, rowH, gap, origin } = measures;
  el.style.setProperty("--vrh", `${rowH}px`);
  let { view } = measures;
  let items: ListItems = o;
  let g = geometry(o);
  let shown: Range = [0, 0];
  let y = 0;
  /** What is in the page of each shown item, as it was drawn. */
  let drawn: Markup[] = [];
  /** How far the first shown item would stand from its computed place; the same at every scroll position. */
  let drift: number | undefined;

  const make = (a: number, b: number): Markup[] =>
    Array.from({ length: Math.max(0, b - a) }, (_, i) => items.html(a + i, a + i + 1));

  function replace([a, b]: Range, made = make(a, b)): void {
    while (above!.nextElementSibling !== below) drop(above!.nextElementSibling!);
    drawn = made;
    insert(below!, "beforebegin", html`${drawn}`);
  }

  function shift([a, b]: Range): void {
    const [oldA, oldB] = shown;
    for (let i = oldA; i < a; i++) drop(above!.nextElementSibling!);
    for (let i = b; i < oldB; i++) drop(below!.previousElementSibling!);
    const [before, after] = [make(a, oldA), make(oldB, b)];
    if (before.length) insert(above!, "afterend", html`${before}`);
    if (after.length) insert(below!, "beforebegin", html`${after}`);
    drawn = [...before, ...drawn.slice(Math.max(0, a - oldA), b - oldA), ...after];
  }

  const isOther = (m: Markup, i: number): boolean => String(m) !== String(drawn[i - shown[0]]);

  /** Draws the shown items again that don't look as they did. */
  function renew(made: Markup[]): void {
    let el = above!.nextElementSibling!;
    for (const [i, m] of made.entries()) {
      const next = el.nextElementSibling!;
      if (isOther(m, shown[0] + i)) {
        insert(el, "beforebegin", m);
        drop(el);
      }
      el = next;
    }
    drawn = made;
  }

  const size = (spacer: HTMLElement, height: number) => {
    spacer.style.height = `${Math.max(0, height)}px`;
  };

  function space([a, b]: Range): void {
    above!.hidden = a === 0;
    size(above!, topOf(g, a) - gap - (drift ?? 0));
    below!.hidden = b >= g.n;
    size(below!, heightOf(g) - topOf(g, b) - gap);
    const first = above!.nextElementSibling!;
    if (drift !== undefined || a === 0 || !first.classList.contains("c")) return;
    const top = first.getBoundingClientRect().top - el.getBoundingClientRect().top;
    drift = top / pageZoom() + el.scrollTop - origin - topOf(g, a);
    if (drift) size(above!, topOf(g, a) - gap - drift);
  }

  /** Measures the drift while the list is at its top and laid out: once it scrolls, that would cost a whole layout. */
  function learnDrift(): void {
    const first = above!.nextElementSibling!;
    if (drift !== undefined || shown[0] || !first.classList.contains("c")) return;
    const place = () => first.getBoundingClientRect().top / pageZoom();
    const before = place();
    above!.hidden = false;
    size(above!, rowH);
    drift = place() - before - rowH - gap;
    above!.hidden = true;
  }

  /** Draws `screens` more of the list above and below the visible part, once there is less than 0.7. */
  function sync(force = false, screens = 1.2): void {
    view = el.clientHeight || 600;
    y = el.scrollTop;
    const top = y - origin;
    const near = (screens: number) => rangeFor(g, top, top + view, screens * view);
    if (!force && covers(...shown, ...near(0.7))) return;
    const wanted = near(screens);
    const [a, b] = wanted;
    if (force || b <= shown[0] || a >= shown[1]) replace(wanted);
    else shift(wanted);
    shown = wanted;
    space(wanted);
  }

  const jump = (top: number) => el.scrollTo({ top, behavior: "instant" });

  /** Draws what is not seen yet with the next pictures, half of it with each. */
  function more(): void {
    afterPicture(() => {
      if (!above!.isConnected) return;
      sync(false, 0.6);
      afterPicture(() => {
        if (!above!.isConnected) return;
        learnDrift();
        sync();
      });
    });
  }

  return {
    measures,
    sync,
    scrollTo(top) {
      if (top) {
        // The position must not be cut short by what is shown so far.
        below.hidden = false;
        size(below, heightOf(g));
        jump(top);
        sync(true, 0.1);
      } else {
        // To ask where it stands would cost a layout.
        y = 0;
        replace((shown = rangeFor(g, -origin, view - origin, 0.1 * view)));
        space(shown);
      }
      more();
    },
    change(now, top) {
      if (!now.of || now.of !== items.of) g = geometry(now);
      items = now;
      const seenFrom = Math.min(top - origin, Math.max(0, heightOf(g) - view));
      y = seenFrom + origin;
      const seen = rangeFor(g, seenFrom, seenFrom + view, 0.1 * view);
      const [from, to] = seen;
      const [a, b] = shown;
      const made = make(from, to);
      const others = made.filter((m, i) => isOther(m, from + i)).length;
      // Where most is new, only what is seen of it comes at once.
      if (b <= g.n && covers(a, b, from, to) && others * 2 <= made.length)
        renew([...make(a, from), ...made, ...make(to, b)]);
      else replace((shown = seen), made);
      space(shown);
      more();
    },
    reveal(i, header = 0) {
      const t = origin + topOf(g, i);
      if (t - header < el.scrollTop) jump(t - header);
      else if (t + rowH > el.scrollTop + el.clientHeight) jump(t + rowH - el.clientHeight);
      sync();
    },
    info: () => ({ a: shown[0], b: shown[1], origin, y, n: g.n, top: (i) => topOf(g, i) }),
  };
}
