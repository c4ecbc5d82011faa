import { cellText, genreIn, isOn } from "../../js/lib/guidegrid";
import { HOUR } from "../../js/lib/units";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { draw, hours, html, ic, make, nameLine, setName, setText } from "../../js/util";
import { changeLogoSoon, logo, pct } from "../cards";
import { epgRange, nameOf } from "../data";
import { isRecording, isScheduled } from "../rec";
import { hasReminder } from "../remind";
import { VList, type ZoneOptions } from "../ui";

/** What the guide shows at a time. */
export const SPAN = 3 * HOUR;
/** Gaps shorter than this come from times that were rounded. */
export const GAP = 5 * 60_000;

/** A part of a channel's time; without a programme where the guide has none. */
interface Slot {
  s: number;
  e: number;
  p?: Programme;
}

const NEVER: Slot = { s: 0, e: 0 };

interface Cell {
  el: HTMLElement;
  slot: Slot;
  /** Where it stands, percent. */
  left?: number;
  width?: number;
}

const nameIn = (c: CatalogItem): string => (c._n ? `${c._n} · ${nameOf(c)}` : nameOf(c));

const CELL = make(html`<div><b></b><small></small><i class="bar"><i></i></i></div>`);

/** Shows a slot in a cell, which is changed as little as possible. */
function fillCell(cell: HTMLElement, c: CatalogItem, { p }: Slot, now: number): void {
  const [title, line, bar] = cell.children as unknown as HTMLElement[];
  if (title!.translate !== !p) title!.translate = !p;
  if (!p) {
    cell.className = "grid-none";
    setText(title!, "Programme non disponible");
    setText(line!, "");
    return;
  }
  const on = isOn(p, now);
  cell.className = `grid-${genreIn(p) || "other"} ${on ? "on" : p.e <= now ? "past" : ""}`;
  const bell = p.s > now && hasReminder(c, p.s);
  const recorded = p.e > now && (isScheduled(c.id, p) || (on && isRecording(c.id)));
  if (bell || recorded)
    draw(title!, html`${recorded && html`<i class="recdot"></i>`}${bell && ic("bell", 24)}${p.t}`);
  else setText(title!, p.t);
  setText(line!, cellText(p, hours(p), now));
  if (on) (bar!.firstElementChild as HTMLElement).style.width = `${pct(p)}%`;
}

/** The cells of a channel whose hours have changed, in an order in which most keep their programme. */
function turned(cells: Cell[], now: readonly Slot[]): Cell[] {
  const gone = cells.findIndex(({ slot }) => slot.s === now[0]!.s);
  const come = gone < 0 ? now.findIndex(({ s }) => s === cells[0]!.slot.s) : -gone;
  return [...cells.slice(-come), ...cells.slice(0, -come)];
}

/**
 * The channels with their programmes. Every second key along them moves the hours, and with these all that is shown: so
 * only rows in view have programmes, and their cells are changed, not made anew.
 */
export class Lanes extends VList<CatalogItem> {
  /** The moment at the left edge. */
  from = 0;
  /** The channel that a row shows, its programmes, and cells that it had more of. */
  private readonly lanes = new WeakMap<
    HTMLElement,
    { c: CatalogItem; cells: Cell[]; spare: HTMLElement[] }
  >();
  /** Rows that show what is known now. */
  private current = new WeakSet<HTMLElement>();
  /** Nothing but the hours has changed. */
  private turning = false;

  constructor(el: HTMLElement, o: ZoneOptions<CatalogItem> & { items(): readonly CatalogItem[] }) {
    super(el, {
      ...o,
      rowH: 108,
      render: (_, c) =>
        html`<div class="grid-chan">${logo(c)}<b translate="no" class="nl tall">${nameLine(nameIn(c))}</b></div><div class="grid-lane"></div>`,
      reuse(row, c) {
        const [box, name] = row.firstElementChild!.children as unknown as HTMLElement[];
        changeLogoSoon(box!, c);
        setName(name!, nameIn(c));
        return true;
      },
    });
  }

  /** The hours have changed, or more. */
  fill(turning = false): void {
    this.current = new WeakSet();
    this.turning = turning;
    this.drawn();
    this.turning = false;
  }

  protected override drawn(): void {
    const now = Date.now();
    this.inView((row, c) => {
      const before = this.lanes.get(row);
      const same = before?.c === c;
      if (same && this.current.has(row)) return;
      const slots = this.slots(c);
      const box = row.lastElementChild!;
      const there: Cell[] =
        before?.cells ?? Array.from(box.children, (el) => ({ el: el as HTMLElement, slot: NEVER }));
      const cells = same ? turned(there, slots) : there;
      const spare = before?.spare ?? [];
      while (cells.length > slots.length) {
        const { el } = cells.pop()!;
        el.hidden = true;
        spare.push(el);
      }
      for (const [i, slot] of slots.entries()) {
        const known = cells[i];
        const el = known?.el ?? spare.pop() ?? (box.appendChild(CELL.cloneNode(true)) as HTMLElement);
        // A copy of a row may have cells that the row didn't need.
        el.hidden = false;
        const left = this.place(slot.s);
        const width = Math.max(0.6, this.place(slot.e) - left);
        if (known?.left !== left) el.style.left = `${left}%`;
        if (known?.width !== width) el.style.width = `${width}%`;
        cells[i] = { el, slot, left, width };
        const stays = same && this.turning && known?.slot.p === slot.p;
        if (!known || !stays) fillCell(el, c, slot, now);
      }
      this.lanes.set(row, { c, cells, spare });
      this.current.add(row);
    });
  }

  /** Place of a moment between the edges, percent. */
  place(t: number): number {
    return Math.max(0, Math.min(100, ((t - this.from) / SPAN) * 100));
  }

  /** What a channel has between the edges, without a hole: whatever the moment, something can be selected. */
  private slots(c: CatalogItem): Slot[] {
    const to = this.from + SPAN;
    const slots: Slot[] = [];
    let end = this.from;
    for (const p of epgRange(c, this.from, to)) {
      if (p.s - end > GAP) slots.push({ s: end, e: p.s });
      slots.push({ s: p.s, e: p.e, p });
      end = p.e;
    }
    if (to - end > GAP || !slots.length) slots.push({ s: end, e: to });
    return slots;
  }

  /** What the selected channel has at a moment: the last that has begun, and its cell. */
  find(t: number): { p?: Programme; cell?: Element } {
    const c = this.n ? this.item(this.i) : undefined;
    if (!c) return {};
    const row = this.el.querySelector<HTMLElement>(".row.f");
    const lane = row && this.lanes.get(row);
    const cells = lane?.c === c ? lane.cells : [];
    const slots = cells.length ? cells.map(({ slot }) => slot) : this.slots(c);
    let i = slots.length - 1;
    while (i > 0 && slots[i]!.s > t) i--;
    return { p: slots[i]!.p, cell: cells[i]?.el };
  }
}
