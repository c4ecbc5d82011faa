import { draw, html, type Markup } from "../../../web/js/util";

export interface SideRow {
  /** The line itself; rows without `run` are headings. */
  line: Markup;
  run?(): void;
}

export interface SideList {
  title: string;
  count: number;
  /** Where the selection starts. */
  at: number;
  row(i: number): SideRow;
  /** Stays open after a choice. */
  stays?: boolean;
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

  constructor(private readonly el: HTMLElement) {}

  open(list: SideList): void {
    this.list = list;
    this.rows = Math.max(4, Math.floor((this.el.clientHeight - AROUND) / ROW));
    this.at = Math.max(0, Math.min(list.at, list.count - 1));
    if (!list.row(this.at).run) this.step(1);
    this.el.classList.add("on");
    this.draw();
  }

  close(): void {
    this.list = undefined;
    this.el.classList.remove("on");
  }

  private step(by: number): void {
    const { list } = this;
    if (!list) return;
    const dir = Math.sign(by);
    let to = Math.max(0, Math.min(list.count - 1, this.at + by));
    // Headings are passed over; at an end the selection stays.
    while (to >= 0 && to < list.count && !list.row(to).run) to += dir;
    if (to >= 0 && to < list.count) this.at = to;
  }

  key(name: string): void {
    const { list, rows } = this;
    const by = { up: -1, down: 1, pgup: 1 - rows, pgdn: rows - 1 }[name];
    if (!list) return;
    if (by) this.step(by);
    else if (name === "ok" || name === "play") {
      const { run } = list.row(this.at);
      if (!list.stays) this.close();
      run?.();
    } else if (name === "left" || name === "right" || name === "menu") this.close();
    if (this.list) this.draw();
  }

  draw(): void {
    const { list, at, rows } = this;
    if (!list) return;
    const first = Math.max(0, Math.min(at - (rows >> 1), list.count - rows));
    const lines = Array.from({ length: Math.min(rows, list.count) }, (_, i) => {
      const { line, run } = list.row(first + i);
      return html`<li class="${!run && "hd"} ${first + i === at && "f"}">${line}</li>`;
    });
    draw(
      this.el,
      html`<h2>${list.title}</h2><ol>${lines}</ol>
        ${list.count > rows && !list.stays && html`<p>${at + 1} / ${list.count}</p>`}`,
    );
  }
}
