import { $, draw, html, type Markup, make } from "../../../web/js/util";

export interface SideRow {
  /** The line itself; rows without `run` are headings. */
  line: Markup;
  /** Names it in a list that is drawn anew: the selection follows it to its new place. */
  name?: string;
  run?(): void;
}

export interface SideList {
  /** Names from outside come as markup: texts are translated. */
  title: string | Markup;
  count: number;
  /** Where the selection starts. */
  at: number;
  row(i: number): SideRow;
  /** Stays open after a choice. */
  stays?: boolean;
  /** Opens the list again that this one was opened from. */
  from?(): void;
}

/** Height of a row, and of all that stands around the rows. */
const ROW = 92;
const AROUND = 237;

/** A list beside the picture. Only the rows around the selection are drawn, however long it is. */
export class Side {
  list: SideList | undefined;
  private at = 0;
  /** How many rows the screen has room for, which depends on the size of the interface. */
  private rows = 9;
  /** Those drawn so far, by place. */
  private readonly lines = new Map<number, HTMLElement>();

  constructor(private readonly el: HTMLElement) {}

  open(list: SideList): void {
    this.list = list;
    this.lines.clear();
    this.rows = Math.max(4, Math.floor((this.el.clientHeight - AROUND) / ROW));
    this.at = Math.max(0, Math.min(list.at, list.count - 1));
    this.el.classList.add("on");
    this.draw();
    if (!list.row(this.at).run) this.step(1);
  }

  close(): void {
    this.list = undefined;
    this.el.classList.remove("on");
  }

  /** One list back, or out. */
  back(): void {
    const from = this.list?.from;
    this.close();
    from?.();
  }

  /** Moves the selection. Headings are passed over; at an end it stays. */
  step(by: number): void {
    const { list } = this;
    if (!list) return;
    const dir = Math.sign(by);
    const edge = Math.max(0, Math.min(list.count - 1, this.at + by));
    let to = edge;
    while (to >= 0 && to < list.count && !list.row(to).run) to += dir;
    // A page may end on a heading, with nothing behind it.
    if (to < 0 || to >= list.count) for (to = edge; to !== this.at && !list.row(to).run; ) to -= dir;
    if (to >= 0 && to < list.count) this.at = to;
    this.show();
  }

  page(dir: 1 | -1): void {
    this.step(dir * (this.rows - 1));
  }

  choose(): void {
    const { list } = this;
    if (!list) return;
    const { run } = list.row(this.at);
    if (!list.stays) this.close();
    run?.();
    this.draw();
  }

  /** Draws the list anew: what its rows say may have changed. */
  draw(): void {
    const { list, rows, at, lines } = this;
    if (!list) return;
    const name = lines.get(at)?.dataset["name"];
    if (name) this.at = [at, ...Array(list.count).keys()].find((i) => list.row(i).name === name) ?? at;
    lines.clear();
    draw(this.el, html`<h2>${list.title}</h2><ol></ol><p></p>`);
    $("p", this.el)!.hidden = list.count <= rows || !!list.stays;
    this.show();
  }

  /** Brings the rows around the selection. Those that are there stay, with their pictures. */
  private show(): void {
    const { list, at, rows, lines } = this;
    if (!list) return;
    const first = Math.max(0, Math.min(at - (rows >> 1), list.count - rows));
    const shown = Array.from({ length: Math.min(rows, list.count) }, (_, i) => {
      const line = lines.get(first + i) ?? this.line(first + i);
      line.classList.toggle("f", first + i === at);
      return line;
    });
    $("ol", this.el)!.replaceChildren(...shown);
    $("p", this.el)!.textContent = `${at + 1} / ${list.count}`;
  }

  private line(i: number): HTMLElement {
    const { line, name, run } = this.list!.row(i);
    const el = make(html`<li class="${!run && "hd"}" data-name="${name}">${line}</li>`);
    this.lines.set(i, el);
    return el;
  }
}
