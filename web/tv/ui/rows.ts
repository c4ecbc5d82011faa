import { note } from "../../js/lib/perf";
import { nextPicture } from "../../js/pacing";
import { $, $$, draw, html, ic, insert, type Markup, make, update } from "../../js/util";
import { announce, speaks, textOf } from "./announce";
import { addCards } from "./images";
import { isFast, select, whenIdle } from "./nav";
import { Zone, type ZoneOptions } from "./screen";
import { askSize, watchSize } from "./size";

/** One horizontal row of cards. Further members may ride along for the screen that made it. */
export interface RowSpec<T = unknown> {
  /** The row's place and card are remembered by it when the rows change. */
  id: string;
  title: string;
  /** Shown after the title. */
  count?: number;
  items: readonly T[];
  card(item: T, i: number): Markup;
  /** Names an item: the selection follows it to its new place. Without, the item itself is looked for. */
  key?(item: T): unknown;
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

/** A row as it stands in the page. Of its cards only those exist that were in reach so far. */
interface Line<R extends RowSpec = RowSpec> {
  row: R;
  /** The selected card. */
  i: number;
  section: HTMLElement;
  track: HTMLElement;
  cards: HTMLElement[];
  looks: string[];
  /** Places of cards that were drawn before the row changed, those in view first. */
  old: Set<number>;
  /** From one card to the next; 0 while the row has not been laid out. */
  step: number;
  width: number;
  top: number;
  marked?: Element | undefined;
  shift: number;
}

/** Between two cards, as in the style sheet. */
const GAP = 24;
/** Cards drawn after the selected one: more than fit beside it. */
const AHEAD = 9;
/** The same once the user rests in the rows: the next arrows then find theirs. Most rows are shorter. */
const FAR = 4 * AHEAD;
/** Cards that are drawn for one picture while the rows fill. */
const AT_ONCE = 3;
/** What is out of view waits for this much time without a key, ms. */
const REST = 160;

/** Rows of cards above each other. Each keeps its own position. */
export class Rows<R extends RowSpec = RowSpec> extends Zone<unknown, RowsOptions<R>> {
  readonly inner = document.createElement("div");
  /** The current row. */
  r = 0;
  private lines: Line<R>[] = [];
  private last?: Line<R> | undefined;
  private y = 0;
  private filling = false;

  constructor(el: HTMLElement, o: RowsOptions<R> = {}) {
    super(el, o);
    el.classList.add("rows");
    this.inner.className = "rin";
    el.append(this.inner);
    const sized = () => el.clientWidth && this.draw(true);
    watchSize(el, sized);
    // Rows grow when their cards come.
    watchSize(this.inner, sized);
  }

  get rs(): R[] {
    return this.lines.map(({ row }) => row);
  }
  get i(): number {
    return this.lines[this.r]?.i ?? 0;
  }
  set i(card: number) {
    const line = this.lines[this.r];
    if (line) line.i = card;
  }
  get n(): number {
    return this.lines.reduce((sum, { row }) => sum + row.items.length, 0);
  }
  item(i: number): unknown {
    return this.lines[this.r]?.row.items[i];
  }
  /** The selected item. */
  cur(): unknown {
    return this.item(this.i);
  }
  /** The element of the selected card. */
  get card(): HTMLElement | undefined {
    return this.lines[this.r]?.cards[this.i];
  }

  /** Shows these rows. What looks as before stays as it is, and the selection stays on its row and card. */
  set(rows: readonly R[]): void {
    const moved = this.arrange(rows);
    // The selected card is right at once. Others of before may stand for some more pictures: to change one takes as
    // long as to make one.
    for (const [k, line] of this.near.entries())
      if (!line.cards[line.i]) fill(line);
      else if (!k) fill(line, AHEAD, AT_ONCE);
    this.show(moved);
    void nextPicture().then(() => this.fillAll());
  }

  /** The same where nobody waits for them: their cards come one by one, and it settles when they are there. */
  async grow(rows: readonly R[]): Promise<void> {
    this.arrange(rows);
    await nextPicture();
    await this.fillAll(1);
  }

  /** True when a row has another place than before, or cards of another size. */
  private arrange(rows: readonly R[]): boolean {
    note("rangées dessinées");
    const old = this.lines;
    const before = new Map(old.map((line) => [line.row.id, line]));
    const classes = old.map(({ row }) => row.cls);
    const id = this.lines[this.r]?.row.id;
    this.lines = rows
      .filter((row) => row.items.length)
      .map((row) => renew(row, before.get(row.id), row.id === id));
    const same = this.lines.findIndex(({ row }) => row.id === id);
    this.r = same < 0 ? Math.max(0, Math.min(this.r, this.lines.length - 1)) : same;
    this.place();
    // Rows that stand where they stood are measured when they grow: to ask the page now would have it laid out twice.
    return (
      old.length !== this.lines.length ||
      this.lines.some((line, k) => line !== old[k] || line.row.cls !== classes[k])
    );
  }

  /** Selects the first row, without telling `move`. */
  first(): void {
    this.r = 0;
    this.fillNear();
    this.show(true);
  }

  /** Shows the selection, and brings it to its place once the page is laid out: to ask it now would have that done twice. */
  private show(moved: boolean): void {
    if (moved || this.isFresh) askSize(this.inner);
    this.point(true, true);
  }

  /** Puts the rows in their order, and moves only those that stand elsewhere. */
  private place(): void {
    const { inner, lines } = this;
    const wanted = new Set<Element>(lines.map(({ section }) => section));
    for (const el of [...inner.children]) if (!wanted.has(el)) el.remove();
    for (const [k, { section }] of lines.entries())
      if (inner.children[k] !== section) inner.insertBefore(section, inner.children[k] ?? null);
  }

  /** The rows that are in view, the selected one first. */
  private get near(): Line<R>[] {
    return this.lines.slice(this.r, this.r + 2);
  }
  /** They have their cards at once. */
  private fillNear(): void {
    for (const line of this.near) fill(line);
  }
  /** The others have them in turns, while no key comes: the selected row first. */
  private async fillAll(most = AT_ONCE): Promise<void> {
    if (this.filling) return;
    this.filling = true;
    for (;;) {
      await whenIdle(REST);
      if (!this.fillSome(most)) break;
      // Laid out here, and not together with the next picture.
      void this.el.offsetWidth;
      await nextPicture();
    }
    this.filling = false;
  }
  private fillSome(most: number): boolean {
    const ahead = this.el.classList.contains("on") ? FAR : AHEAD;
    return [...this.lines.slice(this.r), ...this.lines].some((line) => fill(line, ahead, most));
  }

  key(k: string): boolean {
    const row = this.lines[this.r]?.row;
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
      if (r < this.lines.length - 1) this.go(r + 1);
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
    if (i !== undefined) this.i = i;
    this.fillNear();
    this.draw();
    void this.fillAll();
    // As the page says it: the title may have been translated there.
    const heading = () => $("h3", this.lines[this.r]?.section)?.firstChild?.nodeValue;
    if (speaks()) announce(() => `${heading()} : ${textOf(this.card)}`);
    this.moved();
  }
  override moved(): void {
    this.o.move?.(this.cur(), this.lines[this.r]?.row);
  }

  private measure(): void {
    for (const line of this.lines) {
      const width = line.cards[0]?.offsetWidth ?? 0;
      line.step = width && width + GAP;
      line.width = line.section.clientWidth;
      line.top = line.section.offsetTop;
    }
  }

  /** The selected row has not been laid out yet. */
  private get isFresh(): boolean {
    const line = this.lines[this.r];
    return !!line?.cards.length && !line.step;
  }

  draw(instant = false): void {
    const fresh = this.isFresh;
    if (instant || fresh) this.measure();
    this.point(instant || fresh, instant);
  }

  /** Shows the selection where the rows were when they were measured: in its own row, or in `all` that may have changed. */
  private point(all: boolean, instant: boolean): void {
    const { lines, inner } = this;
    const line = lines[this.r];
    if (all) {
      for (const each of lines) mark(each, each === line, instant);
    } else {
      if (this.last && this.last !== line) mark(this.last, false, false);
      if (line) mark(line, true, false);
    }
    this.last = line;
    const y = (line?.top ?? 0) - (this.o.topPad ?? 0);
    if (this.y === y) return;
    this.y = y;
    inner.classList.toggle("nt", instant);
    inner.style.transform = `translate(0, ${-y}px)`;
  }
}

/** A row in the place of the one before with its id. In one that the user hasn't been in, the first card stays selected. */
function renew<R extends RowSpec>(row: R, before: Line<R> | undefined, current: boolean): Line<R> {
  const line = before ?? empty(row);
  const { section } = line;
  section.className = `rw ${row.cls ?? ""} ${row.sec ? "rsx" : ""}`;
  update(
    section.firstElementChild!,
    html`${row.sec && html`<div class="rsec">${row.secIc && ic(row.secIc, 30)}${row.sec}</div>`}
      <h3>${row.title}${row.count ? html`<small>${row.count}</small>` : ""}</h3>`,
  );
  const { key = (item: unknown) => item, items } = row;
  const selected = line.row.items[line.i];
  const follows = selected !== undefined && (current || line.i > 0);
  const at = !follows ? -1 : items.findIndex((item) => key(item) === key(selected));
  line.i = at < 0 ? Math.min(line.i, items.length - 1) : at;
  line.row = row;
  const places = [...line.cards.keys()];
  line.old = new Set([...places.slice(line.i), ...places]);
  return line;
}

function empty<R extends RowSpec>(row: R): Line<R> {
  const section = make(
    html`<section><header></header><div class="rt"><div class="tr"></div></div></section>`,
  );
  const track = section.querySelector<HTMLElement>(".tr")!;
  return {
    ...{ row, section, track, cards: [], looks: [], old: new Set<number>() },
    ...{ i: 0, step: 0, width: 0, top: 0, shift: 0 },
  };
}

/** A card as it is compared with a later one. Whether its picture was there already doesn't count. */
const lookOf = (card: Markup): string =>
  String(card).replaceAll("<img data-src=", "<img src=").replaceAll("li ld", "li");

/**
 * Brings the cards of a row up to date and adds others, those that are in reach; or `most` of them, wherever they stand.
 * False when there was nothing to do.
 */
function fill<R extends RowSpec>(line: Line<R>, ahead = AHEAD, most?: number): boolean {
  const { row, cards, looks, track, old } = line;
  const { items } = row;
  const reach = line.i + 1 + ahead;
  const end = Math.min(items.length, Math.max(reach, cards.length));
  if (!old.size && cards.length === end) return false;
  for (const card of cards.splice(end)) card.remove();
  let left = most ?? Number.POSITIVE_INFINITY;
  for (const i of old) {
    if (!left) return true;
    if (!most && i >= reach) continue;
    old.delete(i);
    const card = i < end && row.card(items[i]!, i);
    const look = card && lookOf(card);
    if (!look || looks[i] === look) continue;
    looks[i] = look;
    draw(cards[i]!, card);
    left--;
  }
  const from = cards.length;
  const added = items.slice(from, Math.min(end, from + left));
  if (!added.length) return true;
  addCards({ el: track }, () => {
    const fresh = added.map((item, k) => row.card(item, from + k));
    for (const [k, card] of fresh.entries()) looks[from + k] = lookOf(card);
    insert(track, "beforeend", html`${fresh.map((card) => html`<div class="cardw">${card}</div>`)}`);
  });
  cards.push(...([...track.children].slice(cards.length) as HTMLElement[]));
  return true;
}

/** The selection of one row, and its track under it: one card stays in sight before the selected one. */
function mark(line: Line, current: boolean, instant: boolean): void {
  const { i, section, track, cards, step, width, row } = line;
  section.classList.toggle("cr", current);
  const card = cards[i]?.firstElementChild ?? undefined;
  select(line.marked, card);
  line.marked = card;
  if (!step) return;
  const shift = Math.max(0, Math.min((i - 1) * step, row.items.length * step - width + GAP));
  if (line.shift === shift) return;
  line.shift = shift;
  track.classList.toggle("nt", instant);
  track.style.transform = `translate(${-shift}px, 0)`;
}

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
