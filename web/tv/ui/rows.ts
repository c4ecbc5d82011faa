import { note } from "../../js/lib/perf";
import { $$, draw, html, ic, type Markup } from "../../js/util";
import { announce, speaks, textOf } from "./announce";
import { isFast } from "./nav";
import { Zone, type ZoneOptions } from "./screen";
import { watchSize } from "./size";

/** One horizontal row of cards. Further members may ride along for the screen that made it. */
export interface RowSpec<T = unknown> {
  /** The row's place and card are remembered by it when the rows change. */
  id: string;
  title: string;
  /** Shown after the title. */
  count?: number;
  items: readonly T[];
  card(item: T, i: number): Markup;
  ok?(item: T, i: number): void;
  menu?(item: T, i: number): void;
  /** Further classes of the row. */
  cls?: string;
  /** A title, with its icon, that opens a new section above this row. */
  sec?: string;
  secIc?: string;
}

export interface RowsOptions<R extends RowSpec = RowSpec> {
  move?(item: unknown, row: R | undefined): void;
  /** Pixels left free above the current row. */
  topPad?: number;
}

interface Shape {
  section: HTMLElement;
  track: HTMLElement;
  cards: HTMLElement[];
  /** From one card to the next; 0 while the row has not been laid out. */
  step: number;
  width: number;
  top: number;
  marked?: Element;
  shift?: number;
}

/** Between two cards, as in the style sheet. */
const GAP = 24;

/** Rows of cards above each other. Each keeps its own position. */
export class Rows<R extends RowSpec = RowSpec> extends Zone<unknown, RowsOptions<R>> {
  readonly inner = document.createElement("div");
  rs: R[] = [];
  /** The current row. */
  r = 0;
  private at: number[] = [];
  private kept = new Map<string, number>();
  private shapes: Shape[] = [];
  private last = 0;

  constructor(el: HTMLElement, o: RowsOptions<R> = {}) {
    super(el, o);
    el.classList.add("rows");
    this.inner.className = "rin";
    el.append(this.inner);
    watchSize(el, () => el.clientWidth && this.draw(true));
  }

  get i(): number {
    return this.at[this.r] ?? 0;
  }
  set i(card: number) {
    this.at[this.r] = card;
  }
  get n(): number {
    return this.rs.reduce((sum, row) => sum + row.items.length, 0);
  }
  item(i: number): unknown {
    return this.rs[this.r]?.items[i];
  }
  /** The selected item. */
  cur(): unknown {
    return this.item(this.i);
  }

  set(rows: readonly R[]): void {
    const id = this.rs[this.r]?.id;
    this.rs = rows.filter((row) => row.items.length);
    this.at = this.rs.map((row) => Math.min(this.kept.get(row.id) ?? 0, row.items.length - 1));
    const same = this.rs.findIndex((row) => row.id === id);
    this.r = same < 0 ? Math.max(0, Math.min(this.r, this.rs.length - 1)) : same;
    this.keep();
    note("rangées dessinées");
    draw(this.inner, html`${this.rs.map(section)}`);
    this.draw(true);
  }

  private keep(): void {
    this.kept = new Map(this.rs.map((row, k) => [row.id, this.at[k] ?? 0]));
  }

  key(k: string): boolean {
    const row = this.rs[this.r];
    if (!row) return false;
    const { i, r } = this;
    if (k === "left") {
      if (!i) return false;
      this.go(r, i - 1);
    } else if (k === "right") {
      if (i < row.items.length - 1) this.go(r, i + 1);
    } else if (k === "up") {
      if (!r) return false;
      this.go(r - 1);
    } else if (k === "down") {
      if (r < this.rs.length - 1) this.go(r + 1);
    } else if (k === "ok") {
      row.ok?.(this.cur(), i);
    } else {
      if ((k !== "long" && k !== "menu") || !row.menu) return false;
      row.menu(this.cur(), i);
    }
    return true;
  }

  /** Moves to row `r`, at card `i` or where it was left. */
  go(r: number, i?: number): void {
    this.r = r;
    if (i !== undefined) this.at[r] = i;
    this.keep();
    this.draw();
    const row = this.rs[r];
    if (speaks()) announce(`${row?.title} : ${textOf(this.shapes[r]?.cards[this.i])}`);
    this.moved();
  }
  override moved(): void {
    this.o.move?.(this.cur(), this.rs[this.r]);
  }

  private measure(): void {
    this.shapes = $$(":scope > .rw", this.inner).map((section) => {
      const cards = $$(".cardw", section);
      const width = cards[0]?.offsetWidth ?? 0;
      return {
        section,
        track: section.querySelector<HTMLElement>(".tr")!,
        cards,
        step: width && width + GAP,
        width: section.clientWidth,
        top: section.offsetTop,
        marked: section.querySelector(".cardw > .f") ?? undefined,
      };
    });
  }

  draw(instant = false): void {
    const { shapes } = this;
    const stale = shapes.length !== this.rs.length || shapes.some((s) => s.cards.length && !s.step);
    const anew = instant || stale;
    if (anew) {
      this.measure();
      for (const k of this.rs.keys()) this.mark(k, instant);
    } else {
      if (this.last !== this.r) this.mark(this.last, false);
      this.mark(this.r, false);
    }
    this.last = this.r;
    this.inner.classList.toggle("nt", instant);
    const y = (this.shapes[this.r]?.top ?? 0) - (this.o.topPad ?? 0);
    this.inner.style.transform = `translate(0, ${-y}px)`;
  }

  /** The selection of one row, and its track under it: one card stays in sight before the selected one. */
  private mark(k: number, instant: boolean): void {
    const shape = this.shapes[k];
    if (!shape) return;
    const { section, track, cards, step, width } = shape;
    const i = this.at[k] ?? 0;
    section.classList.toggle("cr", k === this.r);
    const card = cards[i]?.firstElementChild ?? undefined;
    if (shape.marked !== card) {
      shape.marked?.classList.remove("f");
      card?.classList.add("f");
      shape.marked = card;
    }
    if (!step) return;
    const shift = Math.max(0, Math.min((i - 1) * step, cards.length * step - width + GAP));
    if (shape.shift === shift) return;
    shape.shift = shift;
    track.classList.toggle("nt", instant);
    track.style.transform = `translate(${-shift}px, 0)`;
  }
}

const section = (row: RowSpec, k: number): Markup => html`
  <section class="rw ${row.cls} ${row.sec ? "rsx" : ""}" data-r="${k}">
    ${row.sec && html`<div class="rsec">${row.secIc && ic(row.secIc, 30)}${row.sec}</div>`}
    <h3>${row.title}${row.count ? html`<small>${row.count}</small>` : ""}</h3>
    <div class="rt"><div class="tr">${row.items.map(
      (item, i) => html`<div class="cardw" data-i="${i}">${row.card(item, i)}</div>`,
    )}</div></div>
  </section>`;

export interface MenuOptions extends ZoneOptions<HTMLElement> {
  /** Selector of the choices. */
  sel?: string;
  /** "h" for a bar of buttons. */
  dir?: "h" | "v";
  /** False: never scrolls. */
  scroll?: boolean;
  /** The element that scrolls, when it isn't the zone's own. */
  scroller?: HTMLElement;
}

/** Room kept between the selected choice and the edge of what scrolls. */
const EDGE = 40;

/**
 * A small set of elements that are in the page already. They may be redrawn, hidden or disabled at any time: what
 * counts as a choice is read from attributes, never from the layout.
 */
export class Menu extends Zone<HTMLElement, MenuOptions> {
  i = 0;
  private planned = 0;

  constructor(el: HTMLElement, o: MenuOptions = {}) {
    super(el, o);
  }

  private get sel(): string {
    return this.o.sel ?? ".it";
  }
  private get across(): boolean {
    return this.o.dir === "h";
  }

  /** The choices that can be selected. */
  list(): HTMLElement[] {
    return $$(this.sel, this.el).filter((el) => !el.classList.contains("dis") && !el.closest("[hidden]"));
  }
  get n(): number {
    return this.list().length;
  }
  item(i: number): HTMLElement {
    return this.list()[i]!;
  }
  set(i: number): void {
    const to = Math.max(0, Math.min(i, this.n - 1));
    if (to !== this.i) this.select(to);
  }
  private select(i: number): void {
    this.i = i;
    this.draw(false);
    this.moved();
  }
  /** Selects an element of the page, without telling `move`. */
  focusEl(el: HTMLElement): void {
    const at = this.list().indexOf(el);
    if (at < 0) return;
    this.i = at;
    this.draw();
  }

  key(k: string): boolean {
    const list = this.list();
    if (!list.length) return false;
    this.i = Math.min(this.i, list.length - 1);
    const { i, across } = this;
    if (k === (across ? "left" : "up")) {
      if (!i) return false;
      this.select(i - 1);
    } else if (k === (across ? "right" : "down")) {
      if (i === list.length - 1) return false;
      this.select(i + 1);
    } else if (k === "up" || k === "down") {
      const to = otherLine(list, i, k);
      if (to < 0) return false;
      this.select(to);
    } else if (!across && (k === "pgup" || k === "pgdn")) {
      this.set(i + (k === "pgup" ? -6 : 6));
    } else return this.common(k);
    return true;
  }

  /** The choice is brought into view on the next frame, gliding there when `instant` is false. */
  draw(instant = true): void {
    const list = this.list();
    this.i = Math.max(0, Math.min(this.i, list.length - 1));
    const chosen = list[this.i];
    for (const el of $$(this.sel, this.el)) el.classList.toggle("f", el === chosen);
    if (!chosen) return;
    if (speaks() && this.el.classList.contains("on")) announce(() => textOf(chosen));
    if (this.o.scroll === false) return;
    cancelAnimationFrame(this.planned);
    this.planned = requestAnimationFrame(() => {
      if (chosen.isConnected) this.scrollTo(chosen, !instant && !isFast());
    });
  }

  scrollTo(el: HTMLElement, glide = false): void {
    const box = this.o.scroller ?? this.el;
    const from = el.getBoundingClientRect();
    const view = box.getBoundingClientRect();
    // Rectangles follow the scale of a page or of a layer that is still growing, scroll positions don't.
    const scale = box.offsetHeight ? view.height / box.offsetHeight : 1;
    const way = (a: number, z: number, A: number, Z: number) => {
      const edge = EDGE * scale;
      const px = a < A + edge ? a - A - edge : z > Z - edge ? z - Z + edge : 0;
      return px / scale;
    };
    const top = way(from.top, from.bottom, view.top, view.bottom);
    const left = this.across ? way(from.left, from.right, view.left, view.right) : 0;
    const { scrollTop, scrollHeight, clientHeight } = box;
    if (top || left) box.scrollBy({ top, left, behavior: glide ? "smooth" : "auto" });

    if (this.across || !box.classList.contains("list")) return;
    const room = scrollHeight - clientHeight;
    const at = Math.max(0, Math.min(scrollTop + top, room));
    box.classList.toggle("ft", room > 2 && at > 2);
    box.classList.toggle("fb", room > 2 && room - at > 2);
  }
}

/** The choice of the line above or below that is nearest to choice `i`, in a bar that took several lines. */
function otherLine(list: HTMLElement[], i: number, k: "up" | "down"): number {
  const rects = list.map((el) => el.getBoundingClientRect());
  const from = rects[i]!;
  const middle = (r: DOMRect) => r.left + r.width / 2;
  let best = -1;
  let least = Number.POSITIVE_INFINITY;
  for (const [j, r] of rects.entries()) {
    if (k === "down" ? r.top < from.bottom - 4 : r.bottom > from.top + 4) continue;
    const far = 4 * Math.abs(r.top - from.top) + Math.abs(middle(r) - middle(from));
    if (far >= least) continue;
    least = far;
    best = j;
  }
  return best;
}

/**
 * Makes a bar of buttons fit its width: first the secondary ones shrink to their icons (`cmp`), then the bar scrolls
 * with a faded edge (`ovf`).
 */
export function fitRow(row?: HTMLElement | null): void {
  if (!row?.isConnected) return;
  const tooWide = () => row.scrollWidth > row.clientWidth + 2;
  row.classList.remove("cmp", "ovf");
  if (!tooWide()) {
    row.scrollLeft = 0;
    return;
  }
  row.classList.add("cmp");
  if (tooWide()) row.classList.add("ovf");
}
