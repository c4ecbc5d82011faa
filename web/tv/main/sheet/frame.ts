import { backdropOf, told, yearTold } from "../../../js/lib/fiche";
import { inLater } from "../../../js/lib/later";
import type { CatalogItem } from "../../../js/types/catalog";
import { draw, html, ic, initials, type Markup } from "../../../js/util";
import { C } from "../../ctx";
import { badges, groupLabel, imgSrc, isFav, S, titleOf, yearOf } from "../../data";
import { lite, lowMem } from "../../theme";
import { $, fitRow, Layer, Menu } from "../../ui";
import { favourite, later } from "../items";

type Info = Record<string, unknown>;

export interface Button {
  l: string;
  icon: string;
  /** The one that the sheet opens on. */
  pri?: boolean;
  /** Shown as chosen: a favourite, a title of the list. */
  set?: boolean;
  v(): unknown;
}

/**
 * What the sheets of films and series have in common: the picture behind, the poster, what the title is, and a bar
 * of buttons. It stands at once with what the catalogue knows; `tell` adds what the provider does.
 */
export class Sheet extends Layer {
  readonly c: CatalogItem;
  protected readonly bar: Menu;
  private buttons: Button[] = [];

  constructor(c: CatalogItem, kind: string, cls = "", below?: Markup) {
    const title = titleOf(c);
    const poster = c.logo ? imgSrc(c.logo, 600) : "";
    super(
      `det ${cls}`,
      html`<div class="bd">${c.logo && html`<img src="${imgSrc(c.logo, 40)}" alt="">`}</div>
        <div class="dc">
          <div class="dpo ${poster && "li"}"><span>${initials(title)}</span>${
            poster && html`<img src="${poster}" alt="" decoding="async">`
          }</div>
          <div class="dt">
            <p class="kick">${[kind, yearOf(c), groupLabel(c.group)].filter(Boolean).join(" · ")}</p>
            <h1 class="${title.length > 44 && "long"}">${title}</h1>
            <div class="meta">${badges(c).map((b) => html`<em>${b}</em>`)}<span class="chips"></span></div>
            <p class="plot wait">Chargement du résumé…</p>
            <p class="dir"></p>
            <div class="btns"></div>
          </div>
        </div>
        ${below}`,
    );
    this.c = c;
    this.bar = this.zone(
      "b",
      new Menu($(".btns", this.el)!, { sel: ".btn", dir: "h", ok: (i) => this.buttons[i]?.v() }),
    );
    this.entry = "b";
  }

  override shown(): void {
    C.curDet = this.c;
    document.body.classList.add("sheet");
  }
  override hidden(): void {
    if (C.curDet !== this.c) return;
    C.curDet = null;
    document.body.classList.remove("sheet");
  }
  override focusLayer(): void {
    this.refresh?.();
    super.focusLayer();
  }

  /** Draws the buttons: those of the sheet, then those that every title has. */
  protected show(own: Button[], more: Button[] = []): void {
    this.buttons = [...own, ...this.marks(), ...more];
    draw(
      this.bar.el,
      html`${this.buttons.map(
        ({ l, icon, pri, set }) =>
          html`<div class="btn ${pri && "pri"} ${set && "set"}">${ic(icon, 30)}<span>${l}</span></div>`,
      )}`,
    );
    this.bar.draw();
    fitRow(this.bar.el);
  }

  private marks(): Button[] {
    const { c } = this;
    const fav = isFav(c.id);
    const listed = inLater(S, c.id);
    const then = (f: (c: CatalogItem) => void) => () => {
      f(c);
      this.refresh?.();
    };
    return [
      {
        l: "Favoris",
        icon: fav ? "check" : "star",
        set: fav,
        v: then(favourite),
      },
      {
        l: "Plus tard",
        icon: listed ? "check" : "clock",
        set: listed,
        v: then(later),
      },
    ];
  }

  /** What the provider knows: `chips` are short facts, after the genres. */
  protected tell(info: Info, chips: string[]): void {
    this.plot(told(info["plot"]) || told(info["description"]) || told(this.c.plot));
    const genres = told(info["genre"])
      .split(/\s*[,/|]\s*/)
      .filter(Boolean)
      .slice(0, 3);
    const year = yearOf(this.c) ? "" : yearTold(info);
    const rate = Number(told(info["rating"])) || 0;
    const facts = [year, ...genres, ...chips, rate > 0 && `★ ${rate.toFixed(1).replace(".", ",")}`];
    draw($(".chips", this.el)!, html`${facts.filter(Boolean).map((f) => html`<b>${f}</b>`)}`);
    const director = told(info["director"]);
    $(".dir", this.el)!.textContent = director && `Réalisation : ${director}`;
    this.backdrop(backdropOf(info));
  }

  protected plot(text: string): void {
    const el = $(".plot", this.el)!;
    el.textContent = text || "Pas de résumé disponible.";
    el.classList.toggle("wait", !text);
  }

  private backdrop(address: string): void {
    if (!address) return;
    const img = new Image();
    img.className = "big";
    img.alt = "";
    img.onload = () => {
      $(".bd", this.el)!.append(img);
      // A frame later, so that it fades in.
      requestAnimationFrame(() => this.el.classList.add("hasbd"));
    };
    img.src = imgSrc(address, lite() || lowMem() ? 1280 : 1920);
  }
}
