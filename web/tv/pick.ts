import { $, $$, html, ic } from "../js/util";
import { ask, Layer, Menu, pushLayer, toast, VList } from "./ui";

export interface PickOptions<T> {
  title: string;
  text?: string;
  icon?: string;
  items: readonly T[];
  label(item: T): string;
  sub?(item: T): string;
  /** Indices ticked at the start. */
  selected?: Iterable<number>;
  /** The row that it opens on. */
  at?: number;
  okLabel?: string;
  /** Something must be ticked: this is said to who hasn't, and the button tells how much is. */
  least?: string;
  /** What a ticked and an unticked row say. */
  on?: string;
  off?: string;
}

/** A list to tick. It answers the ticked indices, or nothing when cancelled. */
export function pickMany<T>(o: PickOptions<T>): Promise<Set<number> | undefined> {
  const { items, icon = "check", okLabel = "Valider", least, on = "Coché", off = "" } = o;
  const ticked = new Set(o.selected);
  const layer = new Layer(
    "dlg cm",
    html`<div class="box wide tall">
      <header>${ic(icon, 34)}<div><h2>${o.title}</h2></div></header>
      ${o.text && html`<p class="tx">${o.text}</p>`}
      <div class="btns cma">
        <div class="btn it"></div><div class="btn pri it"></div><div class="btn it">Annuler</div>
      </div>
      <div class="cml"></div>
      <div class="cms"></div>
    </div>`,
  );
  const [all, ok] = $$(".cma .it", layer.el) as [HTMLElement, HTMLElement];
  const full = () => ticked.size > 0 && ticked.size === items.length;

  function status(): void {
    all.textContent = full() ? "Tout désélectionner" : "Tout sélectionner";
    ok.textContent = least && ticked.size ? `${okLabel} (${ticked.size})` : okLabel;
    const many = ticked.size > 1 ? "s" : "";
    $(".cms", layer.el)!.textContent = `${ticked.size} sélectionné${many} sur ${items.length}`;
  }

  return ask<Set<number>>(layer, (end) => {
    const list = layer.zone(
      "list",
      new VList<T>($(".cml", layer.el)!, {
        rowH: 84,
        items: () => items,
        render: (i, item) => {
          const yes = ticked.has(i);
          const state = yes ? on : off;
          return html`<div class="cmr ${!yes && "off"}">
            <i class="cb">${yes && ic("check", 26)}</i>
            <span><b>${o.label(item)}</b>${o.sub && html`<small>${o.sub(item)}</small>`}</span>
            ${state && html`<em class="st">${state}</em>`}
          </div>`;
        },
        ok: (i) => {
          if (!ticked.delete(i)) ticked.add(i);
          list.update(i);
          status();
        },
      }),
    );
    const actions = [
      () => {
        if (full()) ticked.clear();
        else for (const i of items.keys()) ticked.add(i);
        list.redraw();
        status();
      },
      () => {
        if (!least || ticked.size) return end(ticked);
        toast(least, "warn");
        layer.focus("list");
      },
      () => end(),
    ];
    layer.zone("bar", new Menu($(".cma", layer.el)!, { dir: "h", ok: (i) => actions[i]!() }));
    layer.links = { bar: { down: "list" }, list: { up: "bar" } };

    pushLayer(layer);
    list.reset(o.at);
    status();
    layer.focus(items.length ? "list" : "bar");
  });
}
