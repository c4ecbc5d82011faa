import { note } from "../../js/lib/perf";
import { nextPicture } from "../../js/pacing";
import { draw, html, insert, type Markup } from "../../js/util";
import { announce, speaks, textOf } from "./announce";
import { addCards, dropImgs, preImg } from "./images";
import { select, whenIdle } from "./nav";
import { Zone, type ZoneOptions } from "./screen";
import { watchSize } from "./size";

/** Give `items`, or `count` alone when the rows are drawn from their index. */
export interface ListOptions<T> extends ZoneOptions<T> {
  items?(): readonly T[];
  count?(): number;
  /** Height of a row in pixels. */
  rowH: number;
  render(i: number, item: T): Markup;
  /**
   * Has a row that leaves the view show another item, for less work than a new one. False when it can't: the row is
   * then thrown away.
   */
  reuse?(row: HTMLElement, item: T): boolean;
}

export interface GridOptions<T> extends ListOptions<T> {
  /** Asked at every key: take the grid's `width` for it, never the page's layout. */
  cols: number | (() => number);
  colW: number;
  /** Address of the picture worth fetching before an item comes into view. */
  pre?(item: T): string;
}

/** Without a key for this long, the remote rests, ms. */
const REST = 1500;

/** In what the two kinds of windowed zone differ. Lengths count in rows, `under` in pixels. */
interface Kind {
  cls: string;
  tag: string;
  /** Kept between the selection and the edges. */
  margin: number;
  /** Drawn above and below what is in view. */
  above: number;
  below: number;
  /** A longer way is taken without transition. */
  jump: number;
  /** Room under the last row. */
  under: number;
}

const ROWS: Kind = { cls: "row", tag: "nouvelles lignes", margin: 2, above: 2, below: 3, jump: 3, under: 0 };
const CELLS: Kind = {
  cls: "cell",
  tag: "nouvelles affiches",
  margin: 0.35,
  above: 1,
  below: 1,
  jump: 2,
  under: 40,
};

/** So many are drawn for one picture where nobody sees them yet. */
const UNSEEN = 6;

/** New rows are a probable cause of slow frames: noted once in a burst of work. */
const noted = new Set<string>();
function noteOnce(tag: string): void {
  if (noted.has(tag)) return;
  if (!noted.size) setTimeout(() => noted.clear());
  noted.add(tag);
  note(tag);
}

interface Cell {
  el: HTMLElement;
  /** The height from which it was placed. */
  floor?: number;
}

const clamp = (x: number, min: number, max: number): number => Math.max(min, Math.min(max, x));

/** Browsers place what is far away in steps that show. Before that, rows and track start from a new height, pixels. */
const FLOOR = 200_000;

/**
 * A collection of any length of which only what is in view exists. It moves as one, and a move never draws again what
 * is there already.
 */
abstract class Windowed<T, O extends ListOptions<T> = ListOptions<T>> extends Zone<T, O> {
  i = 0;
  /** Pixels above the first one shown; -1 when the next drawing is to find the place itself. */
  off = -1;
  /** Size of the zone as it was last measured, which a key never does. */
  height = 0;
  width = 0;

  private readonly track = document.createElement("div");
  private readonly cells = new Map<number, Cell>();
  private readonly kind: Kind;
  private marked?: HTMLElement;
  private shape = "";
  private rehearsing = false;
  /** The height from which the rows are placed. */
  private floor = 0;
  /** Rows without a place yet, for those that `reuse`. */
  private readonly spare: HTMLElement[] = [];

  constructor(el: HTMLElement, o: O, kind: Kind) {
    super(el, o);
    this.kind = kind;
    this.track.className = "track";
    el.append(this.track);
    watchSize(el, () => this.sized());
  }

  protected abstract get columns(): number;
  /** Width of a column; 0 for the whole width. */
  protected abstract get columnWidth(): number;

  get n(): number {
    return this.o.items ? this.o.items().length : (this.o.count?.() ?? 0);
  }
  item(i: number): T {
    return this.o.items ? this.o.items()[i]! : (i as T);
  }

  /** It is on a screen that isn't shown. */
  private get isUnseen(): boolean {
    return !!this.el.closest(".page:not(.vis)");
  }

  private inside(i: number): number {
    return clamp(i, 0, Math.max(0, this.n - 1));
  }

  /** Selects `i` and draws everything anew, without telling `move`. For a list that is another one. */
  reset(i = 0): void {
    this.i = this.inside(i);
    this.off = -1;
    this.redraw();
  }
  redraw(): void {
    // Out of sight a screen would be laid out for nothing: it hears of a new size when it is shown.
    if (!this.height || !this.isUnseen) this.measure();
    this.clear();
    this.show(true);
  }
  /** Draws the content of one item again, where it is in view. */
  update(i: number): void {
    const cell = this.cells.get(i);
    if (cell) draw(cell.el, this.o.render(i, this.item(i)));
  }
  /** Runs `f` for each item in view. */
  protected inView(f: (el: HTMLElement, item: T) => void): void {
    const { off, height, columns } = this;
    const rh = this.o.rowH;
    for (const [i, { el }] of this.cells) {
      const y = Math.floor(i / columns) * rh - off;
      if (y > -rh && y < height) f(el, this.item(i));
    }
  }
  set(i: number): void {
    const to = this.inside(i);
    if (to === this.i) return;
    this.i = to;
    this.draw();
    this.moved();
  }

  private clear(): void {
    this.cells.clear();
    this.track.replaceChildren();
  }
  private measure(): void {
    this.height = this.el.clientHeight;
    this.width = this.el.clientWidth;
  }
  private sized(): void {
    const { height, width } = this;
    const { clientHeight, clientWidth } = this.el;
    if (!clientHeight || (clientHeight === height && clientWidth === width)) return;
    this.measure();
    // With more or less room below, what is selected slides to its new place.
    this.show(!height || clientWidth !== width);
  }

  draw(instant = false): void {
    if (instant || !this.height) this.measure();
    this.show(instant);
  }

  private show(instant: boolean): void {
    const { n, track, kind, cells } = this;
    const rh = this.o.rowH;
    if (!n) {
      this.clear();
      return;
    }
    this.i = this.inside(this.i);
    const H = this.height || 700;
    const cols = this.columns;
    const width = this.columnWidth;
    if (this.shape !== (this.shape = `${cols} ${width} ${rh}`)) this.clear();

    const y = Math.floor(this.i / cols) * rh;
    const margin = Math.min(kind.margin * rh, (H - rh) / 2);
    const forgotten = this.off < 0;
    const before = forgotten ? y - margin : this.off;
    let off = before;
    if (y - off < margin) off = y - margin;
    else if (y - off > H - margin - rh) off = y - (H - margin - rh);
    const room = Math.max(0, Math.ceil(n / cols) * rh - H + kind.under);
    this.off = off = clamp(off, 0, room);
    this.el.classList.toggle("ft", off > 2);
    this.el.classList.toggle("fb", room - off > 2);
    const floor = off - (off % FLOOR);
    const far = floor !== this.floor || Math.abs(off - before) > kind.jump * rh;
    track.classList.toggle("nt", instant || forgotten || far);
    track.style.transform = `translate(0, ${floor - off}px)`;
    this.floor = floor;

    const first = Math.max(0, Math.floor(off / rh) - kind.above) * cols;
    const end = Math.min(n, (Math.ceil((off + H) / rh) + kind.below) * cols);
    const left: HTMLElement[] = [];
    for (const [i, { el }] of cells) {
      if (i >= first && i < end) continue;
      dropImgs(el);
      left.push(el);
      cells.delete(i);
    }
    const missing: number[] = [];
    let most = this.isUnseen ? UNSEEN : Number.POSITIVE_INFINITY;
    for (let i = first; i < end && most; i++) {
      if (cells.has(i)) continue;
      if (!this.reused(i, left)) missing.push(i);
      most--;
    }
    if (!most) void nextPicture().then(() => this.show(instant));
    for (const el of left) {
      el.remove();
      if (this.o.reuse && this.spare.length < this.spares) this.spare.push(el);
    }
    if (missing.length) this.add(missing, width);
    for (const [i, cell] of cells) {
      if (cell.floor === floor) continue;
      cell.floor = floor;
      cell.el.style.inset = `${Math.floor(i / cols) * rh - floor}px auto auto ${(i % cols) * width}px`;
    }
    this.mark(cells.get(this.i)?.el);
    this.drawn?.(first, end);
  }

  /** After each drawing, with the items that now exist. */
  protected drawn?(first: number, end: number): void;

  /** As many as are drawn above the view, and one row more: one is then cut at both edges. */
  private get spares(): number {
    return (this.kind.above + 1) * this.columns;
  }

  /** Shows an item in one of the rows that left. */
  private reused(i: number, left: HTMLElement[]): boolean {
    const rows = left.length ? left : this.spare;
    const el = rows[rows.length - 1];
    if (!el) return false;
    const fits = this.o.reuse?.(el, this.item(i));
    // One that doesn't would stand before the other spare ones for good.
    if (fits || rows === this.spare) rows.pop();
    if (!fits) return false;
    if (rows === this.spare) this.track.append(el);
    this.cells.set(i, { el });
    return true;
  }

  /** New rows, all parsed at once. */
  private add(missing: number[], width: number): void {
    noteOnce(this.kind.tag);
    const { cls } = this.kind;
    addCards(this, () =>
      insert(
        this.track,
        "beforeend",
        html`${missing.map((i) => html`<div class="${cls}">${this.o.render(i, this.item(i))}</div>`)}`,
      ),
    );
    const fresh = [...this.track.children].slice(-missing.length) as HTMLElement[];
    for (const [k, el] of fresh.entries()) {
      el.style.height = `${this.o.rowH}px`;
      if (width) el.style.width = `${width}px`;
      this.cells.set(missing[k]!, { el });
    }
    if (!this.o.reuse || this.rehearsing) return;
    this.rehearsing = true;
    setTimeout(() => void this.rehearse().finally(() => (this.rehearsing = false)), REST);
  }

  /**
   * Nothing is drawn above the head of a list, and to draw it anew takes the spare rows: those that the next steps
   * need are made now. It also means that the first row to show another item, which takes as long as ten later ones, is
   * one that nobody waits for.
   */
  private async rehearse(): Promise<void> {
    await whenIdle(REST);
    const { cls } = this.kind;
    while (this.spare.length < this.spares) {
      const row = this.cells.get(this.i)?.el.cloneNode(true) as HTMLElement | undefined;
      if (!row || !this.o.reuse?.(row, this.item(this.i))) return;
      row.className = cls;
      this.spare.push(row);
    }
  }

  private mark(el?: HTMLElement): void {
    select(this.marked, el);
    this.marked = el;
    if (el && speaks() && this.el.classList.contains("on")) announce(() => textOf(el));
  }
}

/** A vertical list of any length. A held arrow moves by more and more rows. */
export class VList<T = unknown> extends Windowed<T> {
  constructor(el: HTMLElement, o: ListOptions<T>) {
    super(el, o, ROWS);
    this.off = 0;
    el.classList.add("vl");
  }
  protected get columns(): number {
    return 1;
  }
  protected get columnWidth(): number {
    return 0;
  }

  key(k: string, rep = 0): boolean {
    const { n, i } = this;
    if (!n) return false;
    const step = rep >= 14 ? 6 : rep >= 6 ? 2 : 1;
    if (k === "up" && i > 0) this.set(i - step);
    else if (k === "down" && i < n - 1) this.set(i + step);
    else if (k === "pgup") this.set(i - 8);
    else if (k === "pgdn") this.set(i + 8);
    else return this.common(k);
    return true;
  }
}

/** A grid of any length: posters, channel tiles. */
export class Grid<T = unknown> extends Windowed<T, GridOptions<T>> {
  private warmed = 0;
  private readonly asked = new Set<string>();

  constructor(el: HTMLElement, o: GridOptions<T>) {
    super(el, o, CELLS);
    el.classList.add("gr");
  }
  protected get columns(): number {
    const { cols } = this.o;
    return Math.max(1, typeof cols === "function" ? cols() : cols);
  }
  protected get columnWidth(): number {
    return this.o.colW;
  }

  /** Fetches the pictures of the two rows that the user is about to reach. */
  protected override drawn(first: number, end: number): void {
    const { pre } = this.o;
    if (!pre) return;
    const ahead = 2 * this.columns;
    const down = this.i >= this.warmed;
    this.warmed = this.i;
    const from = down ? end : Math.max(0, first - ahead);
    const to = down ? Math.min(this.n, end + ahead) : first;
    for (let i = from; i < to; i++) {
      const url = pre(this.item(i));
      if (!url || this.asked.has(url)) continue;
      if (this.asked.size > 400) this.asked.clear();
      this.asked.add(url);
      preImg(url);
    }
  }

  key(k: string, _rep = 0): boolean {
    const { n, i } = this;
    if (!n) return false;
    const c = this.columns;
    const col = i % c;
    const lastRow = Math.floor((n - 1) / c);
    if (k === "left" && col) this.set(i - 1);
    else if (k === "right" && col < c - 1 && i < n - 1) this.set(i + 1);
    else if (k === "up" && i >= c) this.set(i - c);
    else if (k === "down" && Math.floor(i / c) < lastRow) this.set(i + c);
    else if (k === "pgup") this.set(Math.max(col, i - 3 * c));
    else if (k === "pgdn") this.set(i + 3 * c);
    else return this.common(k);
    return true;
  }
}
