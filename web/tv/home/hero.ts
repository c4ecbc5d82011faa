import type { Spot } from "../../common/home/rows";
import { plotNow } from "../../common/titles/about";
import { type About, find, tmdbWebArt } from "../../common/titles/synopsis";
import { hear } from "../../js/changes";
import { backdropOf, epPlace, ownTitle } from "../../js/lib/fiche";
import { isLive } from "../../js/lib/itemrules";
import { hold } from "../../js/lib/objects";
import { note } from "../../js/lib/perf";
import { cleanTitle } from "../../js/lib/title";
import { asText } from "../../js/lib/told";
import { asIs } from "../../js/lib/translate";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { $, fmtDur, hours, html, type Markup, make, update } from "../../js/util";
import { bar, hueOf, logo, nowNext, pct, posterUrl, progImg } from "../cards";
import { C } from "../ctx";
import { ensureShort, groupNamed, nameOf, nowOf, opt, titleOf, yearOf } from "../data";
import { ambiance, titleLogo } from "../pages";
import { lite } from "../theme";
import { aboutOf, backdropSrc, infoOf, keyed, logoOf } from "../trailers";
import { silentTrailer } from "./trailer";

/** The selection rests for so long before its picture comes, and before its channel plays, ms. */
const PICTURE = 600;
const PREVIEW = 1000;
/** The key that ends a preview is answered first, ms. */
const ENDING = 120;

const ENTRANCE = [{ opacity: 0, transform: "translateX(-14px)" }, {}];
const still = matchMedia("(prefers-reduced-motion: reduce)");
/** After so long one picture has faded into the next, ms. */
const FADED = 700;

/** A title of more letters is written smaller. */
const LONG = 26;

/** What the hero says, from its top to its foot. */
interface Words {
  kick: readonly (string | number | false | undefined)[];
  title: string;
  /** Where it goes on, or what is on. */
  on?: Markup | false;
  plot?: string;
  /** These are words of ours, not names from outside. */
  ours?: boolean;
}

/** Its colours alone. They are blurred once: a filter would be worked out again for each picture of what moves above. */
function softened(img: HTMLImageElement): HTMLCanvasElement {
  const [width, height] = [160, 90];
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const pen = canvas.getContext("2d")!;
  const w = img.naturalWidth || width;
  const h = img.naturalHeight || height;
  // Larger than its place, so that no edge fades.
  const scale = 1.2 * Math.max(width / w, height / h);
  const [x, y] = [w * scale, h * scale];
  pen.filter = "blur(5px) saturate(1.2)";
  pen.drawImage(img, (width - x) / 2, (height - y) / 2, x, y);
  return canvas;
}

/** Plots that providers told since the start. */
const plots = new Map<ItemId, string>();

/** How far a title was watched, and where it goes on. */
function progress({ begun, sub }: Spot): Markup | false {
  const { ep, p } = begun ?? {};
  const { t = 0, d = 0 } = p ?? {};
  const name = ownTitle(ep?.title);
  const episode = !!epPlace(ep) && `Saison ${ep!.s} · Épisode ${ep!.n}${name && ` – ${name}`}`;
  const what = episode || sub;
  const left = t > 0 && d > t && `${what ? "encore" : "Encore"} ${fmtDur(d - t)}`;
  const text = [what, left].filter(Boolean).join(" · ");
  return !!text && html`<b>${text}</b>${!!left && bar(Math.round((100 * t) / d), "big")}`;
}

function aboutTitle(spot: Spot, star: boolean): Words {
  const { c } = spot;
  const name = titleOf(c);
  const kind = c.type === "serie" ? "Série" : "Film";
  return {
    kick: [star && "★ À la une", kind, yearOf(c), !star && groupNamed(c)],
    title: cleanTitle(name) || name,
    on: progress(spot),
    plot: asText(c.plot) || plots.get(c.id) || plotNow(c),
  };
}

const aboutChannel = (c: CatalogItem): Words => ({
  kick: [`Chaîne ${c._n ?? ""}`, groupNamed(c)],
  title: nameOf(c),
  on: nowNext(c),
});

/** A programme that was chosen for itself: its channel is only where it is. */
function aboutProgramme({ c, p }: Required<Pick<Spot, "c" | "p">>): Words {
  const on = p.s <= Date.now();
  return {
    kick: [on ? "En ce moment" : "À venir", asIs(nameOf(c))],
    title: p.t,
    on: html`<b>${hours(p)}</b>${on && bar(pct(p), "big")}`,
    plot: p.d,
  };
}

function wordsFor(spot: Spot, star: boolean): Words {
  const { c, p } = spot;
  if (p) return aboutProgramme({ c, p });
  return isLive(c) ? aboutChannel(c) : aboutTitle(spot, star);
}

/** The selected title or channel, large: what it is, its picture behind, its trailer or the channel itself. */
export class Hero {
  readonly el = make(html`<section class="home-hero">
    <div class="home-art"></div><div class="home-film"></div><div class="home-tv"></div>
    <div class="home-about"><p class="kick"></p><h1></h1><div class="home-on"></div><p translate="no" class="home-plot"></p></div>
  </section>`);
  private readonly art = $(".home-art", this.el)!;
  private readonly tv = $(".home-tv", this.el)!;
  private readonly about = $(".home-about", this.el)!;

  private shown?: Spot | undefined;
  /** It stands there by itself, and not because it is selected. */
  private star = false;
  private dressing?: ReturnType<typeof setTimeout> | undefined;
  /** Ends what moves, or is about to; a channel can be hidden first, and end later. */
  private end?: ((later: boolean) => void) | undefined;
  private ending?: ReturnType<typeof setTimeout> | undefined;
  /** Address of the picture behind, and how many were asked for: only the last one is wanted. */
  private src = "";
  private pictures = 0;

  constructor() {
    // The same card has another heading then, or another light.
    hear("option", (k) => {
      if (k === "titleLogo" || k === "tvAmbiance") this.shown = undefined;
    });
  }

  /** Shows a card. `now`: its pictures come at once. `star`: nobody selected it. */
  show(spot: Spot, now = false, star = false): void {
    const { c, p } = spot;
    const other = this.shown?.c.id !== c.id || this.shown.p?.s !== p?.s;
    const live = isLive(c);
    this.shown = spot;
    this.star = star;
    this.say(other);
    if (other) {
      this.rest();
      this.pictures++;
      clearTimeout(this.dressing);
      this.el.classList.toggle("live", live);
      this.el.classList.toggle("chan", live && !p);
      this.el.style.setProperty("--h", String(hueOf(titleOf(c))));
      ambiance(this.el, c);
    }
    if (live) return this.scene(spot);
    if (!other) return;
    this.art.classList.add("dim");
    this.dressing = setTimeout(() => void this.dress(c), now ? 0 : PICTURE);
  }

  /** Says why there is nothing to select. */
  explain(title: string, plot: string): void {
    this.rest();
    clearTimeout(this.dressing);
    this.shown = undefined;
    void this.picture();
    this.el.classList.remove("live", "chan");
    this.write({ kick: [], title, plot, ours: true }, false);
  }

  /** The selection rests: the channel, or a trailer, may play after a while. */
  play(): void {
    const { c, p } = this.shown ?? {};
    if (this.end || !c) return;
    if (!isLive(c)) {
      this.end = silentTrailer($(".home-film", this.el)!, c);
    } else if (!p && opt("tvHomePv")) {
      const timer = setTimeout(() => C.preview(c, this.tv, { mute: true }), PREVIEW);
      this.end = (later) => {
        clearTimeout(timer);
        if (later) C.previewHold();
        else C.previewStop();
      };
    }
  }

  /** The selection moves. To end a stream takes longer than a key may: it is hidden now, and ends soon after. */
  hold(): void {
    if (!this.end || this.ending) return;
    this.end(true);
    this.ending = setTimeout(() => this.rest(), ENDING);
  }

  /** Nothing moves any more: another card is selected, or something covers the home. */
  rest(): void {
    clearTimeout(this.ending);
    this.end?.(false);
    this.end = this.ending = undefined;
  }

  // Words

  private say(other = false): void {
    if (this.shown) this.write(wordsFor(this.shown, this.star), other);
  }

  /** What reads as before stays as it is, with the picture that may have taken the place of the title. */
  private write({ kick, title, on, plot, ours = false }: Words, other: boolean): void {
    const [first, heading, middle, text] = this.about.children as unknown as HTMLElement[];
    update(first!, html`${kick.filter(Boolean).join(" · ")}`);
    // A new one for each: a written title that comes late finds its own gone.
    if (other || heading!.dataset["t"] !== title)
      heading!.replaceWith(
        make(
          html`<h1 ${!ours && html`translate="no"`} data-t="${title}" class="headline ${title.length > LONG && "long"}"><span>${title}</span></h1>`,
        ),
      );
    update(middle!, html`${on}`);
    if (text!.translate !== ours) text!.translate = ours;
    update(text!, html`${plot}`);
    if (other && !lite() && !still.matches)
      this.about.animate(ENTRANCE, { duration: 260, easing: "ease-out" });
  }

  // Pictures

  /** What a channel shows, as a picture: on its screen, and as light behind. */
  private scene({ c, p }: Spot): void {
    const scene = progImg(p ?? nowOf(c));
    const coming = this.picture(scene, true);
    const mine = this.pictures;
    // One that can't be had leaves nothing of the title before.
    void coming.then((there) => !there && mine === this.pictures && this.picture());
    update(this.tv, html`${logo(c, "lg xl")}${scene && html`<img src="${scene}" alt="">`}`);
    if (!p && !nowOf(c)) ensureShort(c, () => this.say());
  }

  /** Gives a title what others know of it: plot, written title and picture. Each has its place already. */
  private async dress(c: CatalogItem): Promise<void> {
    note("accueil : grande image");
    const here = () => this.shown?.c.id === c.id;
    const about = aboutOf(c);
    void logoOf(c, about).then((address) => here() && titleLogo($("h1", this.about), address, titleOf(c)));
    const info = await infoOf(c).catch(() => null);
    // From now on a plot that was fetched ahead is known for that of this film.
    await about;
    const plot = asText(info?.["plot"]) || asText(info?.["description"]);
    if (plot) hold(plots, c.id, plot, 300);
    if (!here()) return;
    this.say();
    await this.backdrop(c, info, about, here);
    if (!here() || wordsFor({ c }, false).plot || !opt("autoSyn")) return;
    await find(c.name, await about);
    if (here()) this.say();
  }

  /** The widest picture that anybody has, else the poster's colours. */
  private async backdrop(
    c: CatalogItem,
    info: Awaited<ReturnType<typeof infoOf>>,
    about: Promise<About>,
    here: () => boolean,
  ) {
    const ways = [
      () => backdropOf(info),
      async () => (await keyed(c, about))?.backdrop,
      async () => (await tmdbWebArt(c.name, await about)).bd,
    ];
    for (const ask of ways) {
      const address = await ask();
      if (!here() || (address && (await this.picture(backdropSrc(address))))) return;
    }
    if (!(await this.picture(posterUrl(c), true)) && here()) await this.picture();
  }

  /**
   * Puts a picture, or its colours alone, in the place of the one behind; none without an address. False when it can't
   * be had.
   */
  private async picture(src = "", soft = false): Promise<boolean> {
    const mine = ++this.pictures;
    const img = Object.assign(new Image(), { alt: "" });
    if (src && src !== this.src) {
      img.src = src;
      const there = await img.decode().then(
        () => true,
        () => false,
      );
      if (!there || mine !== this.pictures) return there;
    }
    this.art.classList.remove("dim");
    if (src === this.src) return true;
    this.src = src;
    const before = [...this.art.children];
    const next = src && soft ? softened(img) : img;
    if (src) this.art.append(next);
    // A frame later, so that they fade.
    requestAnimationFrame(() => {
      next.classList.add("in");
      for (const old of before) old.classList.remove("in");
    });
    setTimeout(() => {
      for (const old of before) old.remove();
    }, FADED);
    return true;
  }
}
