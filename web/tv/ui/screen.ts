import { draw, type Markup } from "../../js/util";

/** Where a key leads when its zone can't move further: the first zone named that can take the focus. */
type Destination = string | readonly string[] | (() => string | readonly string[] | null | undefined);

/** What every zone is told by its screen. `i` is the position, `item` what stands there. */
export interface ZoneOptions<T = unknown> {
  ok?(i: number, item: T): void;
  /** OK held, or the Menu key. Without it these keys go on to the screen. */
  menu?(i: number, item: T): void;
  /** After every change of the selection. */
  move?(i: number, item: T): void;
}

/**
 * A part of a screen in which the arrows move a selection. It never measures positions: a key changes an index,
 * and `draw` changes what differs. The class `on` marks the zone with the focus, `f` the selected element.
 */
export abstract class Zone<T = unknown, O = unknown> {
  readonly el: HTMLElement;
  readonly o: O;
  /** The selected position; it survives while the focus is elsewhere. */
  abstract i: number;
  name = "";
  scr?: Screen;

  constructor(el: HTMLElement, o: O) {
    this.el = el;
    this.o = o;
  }

  abstract get n(): number;
  abstract item(i: number): T;
  /** Shows the selection. `instant`: without transition, and measured anew. */
  abstract draw(instant?: boolean): void;
  /** True when the key was consumed. */
  abstract key(k: string, rep?: number): boolean;

  can(): boolean {
    return this.n > 0;
  }
  focus(): void {
    this.el.classList.add("on");
    this.draw();
  }
  blur(): void {
    this.el.classList.remove("on");
  }

  /** The keys that mean the same in every zone. */
  common(k: string): boolean {
    const o = this.o as ZoneOptions<T>;
    if (k === "ok") {
      o.ok?.(this.i, this.item(this.i));
      return true;
    }
    if ((k !== "long" && k !== "menu") || !o.menu) return false;
    o.menu(this.i, this.item(this.i));
    return true;
  }
  moved(): void {
    (this.o as ZoneOptions<T>).move?.(this.i, this.item(this.i));
  }
}

/** A set of zones, of which one has the focus. What `links` doesn't lead anywhere goes to `onKey`. */
export class Screen {
  readonly el: HTMLElement;
  z: Record<string, Zone> = {};
  /** Name of the zone with the focus. */
  cur = "";
  links: Record<string, Partial<Record<string, Destination>>> = {};
  /** Zones to try first when none has the focus. */
  entry = "";
  lastZone = "";

  constructor(el: HTMLElement) {
    this.el = el;
  }

  /** After each focus of a zone. */
  onFocus?(name: string): void;
  /** True when it consumed the key. */
  onKey?(k: string, rep: number): unknown;
  /** Back, asked of the top of the stack: true when it was of use. */
  back?(): unknown;
  /** For layers: after it was pushed, after it was popped. */
  shown?(): void;
  hidden?(): void;
  /** The data changed while it is shown. */
  refresh?(): void;

  zone<Z extends Zone>(name: string, zone: Z): Z {
    zone.name = name;
    zone.scr = this;
    this.z[name] = zone;
    return zone;
  }

  private able(names: string | readonly string[] | null | undefined): string | undefined {
    return (typeof names === "string" ? [names] : names)?.find((name) => name && this.z[name]?.can());
  }

  /** False, and nothing changes, when the zone is missing or has nothing to select. */
  focus(name: string): boolean {
    const zone = this.z[name];
    if (!zone?.can()) return false;
    if (this.cur !== name) this.z[this.cur]?.blur();
    this.cur = name;
    zone.focus();
    this.onFocus?.(name);
    return true;
  }

  key(k: string, rep = 0): boolean {
    if (!this.able(this.cur)) {
      const name = this.able([this.entry, this.lastZone, ...Object.keys(this.z)]);
      if (name) {
        this.focus(name);
        if (k !== "ok" && k !== "menu" && k !== "long") return true;
      }
    }
    if (this.z[this.cur]?.key(k, rep)) return true;
    const link = this.links[this.cur]?.[k];
    const to = this.able(typeof link === "function" ? link() : link);
    if (to && this.focus(to)) return true;
    return this.onKey?.(k, rep) === true;
  }

  blurLayer(): void {
    this.z[this.cur]?.blur();
  }
  focusLayer(): void {
    const name = this.able(this.cur);
    if (name) this.z[name]?.focus();
    else this.focus(this.able(Object.keys(this.z)) ?? "");
  }
}

/** A window above the page: a dialog, a title sheet. */
export class Layer extends Screen {
  constructor(cls: string, html: Markup) {
    const el = document.createElement("div");
    el.className = `layer ${cls}`.trim();
    draw(el, html);
    super(el);
  }
  /** True when Back is done with; else the layer closes. */
  onBack?(): unknown;
  override back(): unknown {
    return this.onBack?.() === true;
  }
}
