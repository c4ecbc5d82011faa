import { UNSORTED } from "../js/lib/m3u";
import { $, $$, draw, html, ic, insert } from "../js/util";
import { ask, Layer, Menu, pushLayer, toast, VList } from "./ui";

export interface TickOptions<T> {
  title: string;
  text?: string | undefined;
  icon?: IconName | undefined;
  items: readonly T[];
  label(item: T): string;
  /** The labels are names, which nobody translates. */
  own?: true;
  sub?: ((item: T) => string) | undefined;
  /** What a ticked and an unticked row say. */
  on?: string | undefined;
  off?: string | undefined;
  /** The row that it opens on. */
  at?: number | undefined;
  /** Said under the list. */
  status(): string;
  /** What is ticked is a proposal that OK accepts. */
  proposed?: boolean | undefined;
}

export interface TickButton {
  l(): string;
  icon?: IconName;
  /** The one that most people want in the end. */
  pri?: true;
  ok(): unknown;
}

/** The rows of a window with a list to tick, for its buttons. */
export interface Ticks<T> {
  /** Those that can be seen now. */
  shown: readonly T[];
  /** Draws all anew after something changed; `top`: it is another list. */
  redraw(top?: boolean): void;
  /** Moves the focus there, when there is something to tick. */
  enter(): void;
}

/**
 * A window with a list to tick. It changes `ticked`; what becomes of that is up to the buttons, which may end it with an
 * answer. Back answers nothing.
 */
export function tickList<T, A>(
  ticked: Set<T>,
  o: TickOptions<T>,
  buttons: (list: Ticks<T>, end: (answer?: A) => void) => readonly TickButton[],
): Promise<A | undefined> {
  const { icon = "check", on = "Coché", off = "" } = o;
  const layer = new Layer(
    "dlg cm",
    html`<div class="box wide tall">
      <header>${ic(icon, 34)}<div><h2>${o.title}</h2></div></header>
      ${o.text && html`<p class="tx">${o.text}</p>`}
      <div class="btns cma"></div>
      <div class="cml"></div>
      <div class="cms"></div>
    </div>`,
  );

  return ask<A>(layer, (end) => {
    const rows: Ticks<T> = {
      shown: o.items,
      redraw(top) {
        if (top) list.reset();
        else list.redraw();
        told();
      },
      enter: () => void layer.focus("list"),
    };
    const list = layer.zone(
      "list",
      new VList<T>($(".cml", layer.el)!, {
        rowH: 84,
        items: () => rows.shown,
        render: (_, item) => {
          const yes = ticked.has(item);
          const state = yes ? on : off;
          const label = o.label(item);
          return html`<div class="cmr ${!yes && "off"}">
            <i class="cb">${yes && ic("check", 26)}</i>
            <span><b ${o.own && label !== UNSORTED && html`translate="no"`}>${label}</b>${o.sub && html`<small>${o.sub(item)}</small>`}</span>
            ${state && html`<em class="st">${state}</em>`}
          </div>`;
        },
        ok: (i, item) => {
          if (!ticked.delete(item)) ticked.add(item);
          list.update(i);
          told();
        },
      }),
    );
    const acts = buttons(rows, end);
    const bar = $(".cma", layer.el)!;
    for (const { icon, pri } of acts)
      insert(
        bar,
        "beforeend",
        html`<div class="btn ${pri && "pri"} it">${icon && ic(icon, 30)}<span></span></div>`,
      );
    const menu = layer.zone("bar", new Menu(bar, { dir: "h", ok: (i) => acts[i]!.ok() }));
    function told(): void {
      for (const [i, label] of $$("span", bar).entries()) label.textContent = acts[i]!.l();
      draw($(".cms", layer.el)!, o.status());
    }
    layer.links = { bar: { down: "list" }, list: { up: "bar" } };

    pushLayer(layer);
    list.reset(o.at);
    told();
    if (o.proposed) menu.i = acts.findIndex(({ pri }) => pri);
    layer.focus(o.proposed || !o.items.length ? "bar" : "list");
  });
}

export interface PickOptions<T> extends Omit<TickOptions<T>, "status"> {
  /** Indices ticked at the start. */
  selected?: Iterable<number>;
  okLabel?: string;
  /** Something must be ticked: this is said to who hasn't, and the button tells how much is. */
  least?: string;
}

/** A list to tick. It answers the ticked indices, or nothing when cancelled. */
export function pickMany<T>({
  items,
  selected,
  okLabel = "Valider",
  least,
  ...o
}: PickOptions<T>): Promise<Set<number> | undefined> {
  const all = [...items.keys()];
  const ticked = new Set(selected);
  const full = () => ticked.size > 0 && ticked.size === items.length;
  return tickList<number, Set<number>>(
    ticked,
    {
      ...o,
      items: all,
      label: (i) => o.label(items[i]!),
      sub: o.sub && ((i) => o.sub!(items[i]!)),
      status: () => `${ticked.size} sélectionné${ticked.size > 1 ? "s" : ""} sur ${items.length}`,
    },
    (list, end) => [
      {
        l: () => (full() ? "Tout désélectionner" : "Tout sélectionner"),
        ok() {
          if (full()) ticked.clear();
          else for (const i of all) ticked.add(i);
          list.redraw();
        },
      },
      {
        l: () => (least && ticked.size ? `${okLabel} (${ticked.size})` : okLabel),
        pri: true,
        ok() {
          if (!least || ticked.size) return end(ticked);
          toast(least, "warn");
          list.enter();
        },
      },
      { l: () => "Annuler", ok: () => end() },
    ],
  );
}
