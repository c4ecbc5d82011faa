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

const ROWS = 9;

/** A list beside the picture. Only the rows around the selection are drawn, however long it is. */
export class Side {
  list: SideList | undefined;
  private at = 0;

  constructor(private readonly el: HTMLElement) {}

  open(list: SideList): void {
    this.list = list;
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
    const { list } = this;
    const by = { up: -1, down: 1, pgup: 1 - ROWS, pgdn: ROWS - 1 }[name];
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
    const { list, at } = this;
    if (!list) return;
    const first = Math.max(0, Math.min(at - (ROWS >> 1), list.count - ROWS));
    const rows = Array.from({ length: Math.min(ROWS, list.count) }, (_, i) => {
      const { line, run } = list.row(first + i);
      return html`<li class="${!run && "hd"} ${first + i === at && "f"}">${line}</li>`;
    });
    draw(
      this.el,
      html`<h2>${list.title}</h2><ol>${rows}</ol>
        ${list.count > ROWS && !list.stays && html`<p>${at + 1} / ${list.count}</p>`}`,
    );
  }
}
