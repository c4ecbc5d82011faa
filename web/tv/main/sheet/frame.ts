import { factsIn, stars } from "../../../common/titles/facts";
import { likeOf } from "../../../common/titles/recs";
import type { About, Synopsis } from "../../../common/titles/synopsis";
import { backdropOf, ficheBadges, yearTold } from "../../../js/lib/fiche";
import { inLater } from "../../../js/lib/later";
import { cleanTitle } from "../../../js/lib/title";
import type { Row } from "../../../js/lib/told";
import { afterPicture } from "../../../js/pacing";
import type { CatalogItem } from "../../../js/types/catalog";
import { draw, html, ic, initials, type Markup } from "../../../js/util";
import { hueOf, posterUrl } from "../../cards";
import { C } from "../../ctx";
import { groupNamed, imgSrc, isFav, S, titleOf, yearOf } from "../../data";
import { aboutOf, type BgTrailer, backdropSrc, bgTrailer, trailerPlayer, trailersOf } from "../../trailers";
import { $, fitRow, isTop, Layer, Menu, popLayer, pushLayer, toast } from "../../ui";
import { favourite, later } from "../items";
import { gated } from "../play";
import { cleanPoster, morePlot, tmdbExtra } from "./art";
import { showCast } from "./cast";
import { likeAsk, OPINIONS } from "./opinion";

declare module "../../ctx" {
  interface TvCtx {
    /** Offers another title than the one whose sheet opens next; nothing when it wasn't proposed. */
    supNext?: (() => void) | null;
  }
}

export interface Button {
  l: string;
  icon: string;
  /** The one that the sheet opens on. */
  pri?: boolean;
  /** Shown as chosen: a favourite, a title of the list. */
  set?: boolean;
  /** Its room is kept. */
  away?: boolean;
  v(): unknown;
}

/**
 * What the sheets of films and series have in common: the picture and the trailer behind, the poster, what the title
 * is, and a bar of buttons. It stands at once with what the catalogue knows. What comes later has its room already.
 */
export abstract class Sheet extends Layer {
  readonly c: CatalogItem;
  /** As the services are asked for it. */
  readonly about: Promise<About>;
  protected readonly bar: Menu;
  private buttons: Button[] = [];
  /** How many of them, the first, are the sheet's own. */
  private own?: number;
  private trailer: BgTrailer | null = null;
  private readonly another = C.supNext;
  /** Address of the picture behind. */
  private picture = "";

  constructor(c: CatalogItem, kind: string, cls = "", below?: Markup) {
    const name = titleOf(c);
    const title = cleanTitle(name) || name;
    // The card's own picture is there already.
    const small = posterUrl(c);
    super(
      `det ${cls}`,
      html`<div class="bd">${small && html`<img src="${small}" alt="">`}</div><div class="dtv"></div>
        <div class="dc">
          <div class="dpo ${small && "li"}"><span translate="no">${initials(name)}</span>${
            small &&
            html`<img src="${small}" alt=""><img src="${imgSrc(c.logo, 600)}" alt="" decoding="async">`
          }</div>
          <div class="dt">
            <h1 translate="no" class="headline ${title.length > 44 && "long"}"><span>${title}</span></h1>
            <p class="kick">${[kind, yearOf(c), groupNamed(c)].filter(Boolean).join(" · ")}</p>
            <div class="meta">${ficheBadges(c.name, c.group).map((b) => html`<em>${b}</em>`)}<span class="chips"></span><i class="bar big" hidden><i></i></i></div>
            <p class="plot wait">Chargement du résumé…</p>
            <div class="dwho"></div>
            <div class="btns"></div>
          </div>
        </div>
        ${below}`,
    );
    this.el.style.setProperty("--h", String(hueOf(name)));
    this.c = c;
    this.about = aboutOf(c);
    C.supNext = null;
    this.bar = this.zone(
      "b",
      new Menu($(".dt > .btns", this.el)!, { sel: ".btn", dir: "h", ok: (i) => this.buttons[i]?.v() }),
    );
    this.entry = "b";
  }

  /** Asks the provider, and tells what it knows. */
  protected abstract fill(): Promise<void>;
  abstract override refresh(): void;

  open(): void {
    this.trailer = bgTrailer(this, this.c);
    pushLayer(this);
    this.refresh();
    this.focus("b");
    void this.fill();
    void cleanPoster(this);
    afterPicture(() => void this.trailer?.start());
  }

  override shown(): void {
    C.curDet = this.c;
  }
  override hidden(): void {
    this.trailer?.stop();
    if (C.curDet === this.c) C.curDet = null;
  }
  override focusLayer(): void {
    this.refresh();
    super.focusLayer();
  }
  /** Something covers the sheet. */
  override blurLayer(): void {
    this.trailer?.stop();
    super.blurLayer();
  }
  override onFocus(): void {
    this.scene();
  }
  override onBack(): boolean {
    if (!this.trailer?.on) return false;
    this.trailer.stop();
    toast("Bande-annonce arrêtée", "info", 1800);
    return true;
  }

  /** With the buttons in front, a trailer has the screen for itself. What lies below rises when it is wanted. */
  private scene(): void {
    const { cur } = this;
    const { classList } = this.el;
    classList.toggle("low", cur === "m");
    classList.toggle("cine", !!this.trailer?.on && cur === "b");
    // It stays so for who goes up to another season, and back.
    if (cur !== "ss") classList.toggle("brief", cur === "eps");
  }

  /** Draws the buttons: those of the sheet, then those that every title has. */
  protected show(own: Button[], more: Button[] = []): void {
    const { bar } = this;
    const n = own.length;
    const before = this.own ?? n;
    // Those after them keep the selection when there are more or fewer.
    bar.i = bar.i < before ? Math.min(bar.i, n - 1) : bar.i + n - before;
    this.own = n;
    this.buttons = [...own, ...this.marks(), ...more, ...this.trailers()];
    draw(
      bar.el,
      html`${this.buttons.map(
        ({ l, icon, pri, set, away }) =>
          html`<div class="btn ${pri && "pri"} ${set && "set"} ${away && "dis away"}">${ic(icon, 30)}<span>${l}</span></div>`,
      )}`,
    );
    bar.draw();
    fitRow(bar.el);
    this.scene();
  }

  /** How far it was watched, 0 to 1. */
  protected begun(share: number): void {
    const bar = $(".meta > .bar", this.el)!;
    bar.hidden = !share;
    $("i", bar)!.style.width = `${Math.round(share * 100)}%`;
  }

  private marks(): Button[] {
    const { c, another } = this;
    const [fav, listed, opinion] = [isFav(c.id), inLater(S, c.id), likeOf(c)];
    const then = (f: (c: CatalogItem) => unknown) => async () => {
      await f(c);
      this.refresh();
    };
    const leave = () => {
      popLayer(this);
      setTimeout(another!, 80);
    };
    return [
      ...(another ? [{ l: "Autre chose", icon: "sparkles" as const, v: leave }] : []),
      { l: "Favoris", icon: fav ? "check" : "star", set: fav, v: then(favourite) },
      { l: "Plus tard", icon: listed ? "check" : "clock", set: listed, v: then(later) },
      { l: OPINIONS[opinion], icon: "heart", set: !!opinion, v: then(likeAsk) },
    ];
  }

  /** The trailer's own buttons have their room from the start: the others stay where they are when it appears. */
  private trailers(): Button[] {
    const { trailer } = this;
    const watch = () => this.watch();
    const always: Button = { l: "Bande-annonce", icon: "film", v: watch };
    if (!trailer) return [always];
    const { muted } = trailer;
    const away = !trailer.on;
    const mute = () => {
      trailer.mute();
      this.refresh();
    };
    return [
      always,
      { l: "Plein écran", icon: "full", away, v: watch },
      { l: muted ? "Son" : "Muet", icon: muted ? "vol" : "mute", away, v: mute },
      { l: "Arrêter", icon: "x", away, v: () => trailer.stop() },
    ];
  }

  /** The trailer over the whole screen. Parents have the same say in it as in the title. */
  private watch(): void {
    if (!globalThis.yt) return toast("Bande-annonce indisponible");
    gated(() => this.search())(this.c);
  }

  private async search(): Promise<void> {
    toast("Recherche de la bande-annonce…");
    const list = await trailersOf(this.c);
    if (!isTop(this) || C.isPlaying()) return;
    if (list.length) trailerPlayer(titleOf(this.c), list, () => this.search());
    else toast("Aucune bande-annonce trouvée", "warn");
  }

  /** What the provider knows. What it doesn't, others are asked for. `chips`: short facts, in place of the length. */
  protected async tell(info: Row, chips?: string[]): Promise<void> {
    const { c, el } = this;
    const facts = (found?: Synopsis) => {
      const told = factsIn(c, info, found);
      const { year, genres, length } = told;
      const all = [yearOf(c) ? "" : year, ...genres, ...(chips ?? [length])].filter(Boolean);
      const rate = stars(told.rating);
      draw(
        $(".chips", el)!,
        html`${all.map((f) => html`<b>${f}</b>`)}${rate && html`<b class="rate">${rate}</b>`}`,
      );
      return told;
    };
    const { plot, director, cast } = facts();
    void tmdbExtra(this, this.backdrop(backdropOf(info)));
    this.plot(plot || "Recherche du résumé…", !plot);
    const outside = plot ? undefined : morePlot(this, yearTold(info));
    const others = cast.length ? undefined : outside?.then((found) => factsIn(c, info, found).cast);
    void showCast(this, director, others ?? cast);
    if (!outside) return;
    const found = await outside;
    if (!el.isConnected) return;
    this.plot(found.plot || "Pas de résumé disponible.", !found.plot);
    facts(found);
  }

  /** `note`: the text stands in for a plot. */
  protected plot(text: string, note = false): void {
    const el = $(".plot", this.el)!;
    el.translate = note;
    draw(el, text);
    el.classList.toggle("wait", note);
  }

  /** Shows a picture behind, unless there is one or one is on its way. False when none comes. */
  async backdrop(address = ""): Promise<boolean> {
    if (!address || this.picture || !this.el.isConnected) return !!this.picture;
    this.picture = address;
    const img = new Image();
    img.className = "big";
    img.alt = "";
    img.src = backdropSrc(address);
    try {
      await img.decode();
    } catch {
      this.picture = "";
      return false;
    }
    $(".bd", this.el)!.append(img);
    // A frame later, so that it fades in.
    requestAnimationFrame(() => this.el.classList.add("hasbd"));
    return true;
  }
}
