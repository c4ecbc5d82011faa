import { cellText, genreIn, isOn } from "../../js/lib/guidegrid";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { draw, hours, html, ic, make } from "../../js/util";
import { changeLogoSoon, logo, pct, setText } from "../cards";
import { epgRange, nameOf } from "../data";
import { isRecording, isScheduled } from "../rec";
import { hasReminder } from "../remind";
import { VList, type ZoneOptions } from "../ui";

/** What the guide shows at a time. */
export const SPAN = 3 * 3_600_000;
/** Gaps shorter than this come from times that were rounded. */
const GAP = 5 * 60_000;

/** A part of a channel's time; without a programme where the guide has none. */
interface Slot {
  s: number;
  e: number;
  p?: Programme;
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

/**
 * The channels with their programmes. Every second key along them moves the hours, and with these all that is shown: so
 * only rows in view have programmes, and their cells are changed, not made anew.
 */
export class Lanes extends VList<CatalogItem> {
  /** The moment at the left edge. */
  from = 0;
  /** The channel whose programmes a row shows, and these. */
  private shown = new WeakMap<HTMLElement, { of: CatalogItem; slots: Slot[] }>();

  constructor(el: HTMLElement, o: ZoneOptions<CatalogItem> & { items(): readonly CatalogItem[] }) {
    super(el, {
      ...o,
      rowH: 108,
      render: (_, c) =>
        html`<div class="grid-chan">${logo(c)}<b translate="no">${nameIn(c)}</b></div><div class="grid-lane"></div>`,
      reuse(row, c) {
        const [box, name] = row.firstElementChild!.children as unknown as HTMLElement[];
        changeLogoSoon(box!, c);
        setText(name!, nameIn(c));
        return true;
      },
    });
  }

  /** The hours or the programmes have changed. */
  fill(): void {
    this.shown = new WeakMap();
    this.drawn();
  }

  protected override drawn(): void {
    const now = Date.now();
    this.inView((row, c) => {
      if (this.shown.get(row)?.of === c) return;
      const lane = row.lastElementChild!;
      const slots = this.slots(c);
      this.shown.set(row, { of: c, slots });
      while (lane.children.length > slots.length) lane.lastElementChild!.remove();
      for (const [i, slot] of slots.entries()) {
        const cell = (lane.children[i] ?? lane.appendChild(CELL.cloneNode(true))) as HTMLElement;
        const left = this.place(slot.s);
        cell.style.left = `${left}%`;
        cell.style.width = `${Math.max(0.6, this.place(slot.e) - left)}%`;
        fillCell(cell, c, slot, now);
      }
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
    const known = row && this.shown.get(row);
    const slots = known?.of === c ? known.slots : this.slots(c);
    let i = slots.length - 1;
    while (i > 0 && slots[i]!.s > t) i--;
    return { p: slots[i]!.p, cell: row?.lastElementChild?.children[i] };
  }
}
