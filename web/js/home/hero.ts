import { isSeries } from "../../common/home/offer";
import type { Sight } from "../../common/home/rows";
import { aboutOf, plotNow } from "../../common/titles/about";
import { find as findPlot, tmdbWebArt, tmdbWebLogo } from "../../common/titles/synopsis";
import { infoOf, softBg, titleYear } from "../fiche";
import { backdropOf } from "../lib/fiche";
import type { Piece } from "../patch";
import { pictures } from "../pictures";
import { loaded } from "../poster";
import { opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import { $, fmtDur, fmtT, html, ic } from "../util";
import { openTitle, share } from "./cards";
import { subOf } from "./resume";
import { shell } from "./shell";

/* The title at the top of the home: the one to go on with, else something new. */

export interface Hero {
  c: CatalogItem;
  label: string;
  /** Where it goes on. */
  p?: ResumePoint;
  sub?: string;
}

const toGo = ({ t, d }: ResumePoint): string => (d ? `Encore ${fmtDur(d - t)}` : `À ${fmtT(t)}`);

export const SURPRISE = html`<button type="button" class="btn" data-do="surprise">${ic("sparkles", 16)}<span>Surprends-moi</span></button>`;

/** What the home proposes first. Something new stays until the home is opened again, whatever comes meanwhile. */
export function chooseHero({ offer, begun: [first], news, recs }: Sight, before?: Hero): Hero | undefined {
  if (first?.it.logo && offer.find(first.it.id)) {
    const { it: c, p } = first;
    return { c, label: "Reprendre", p, sub: isSeries(c) ? subOf(first) : toGo(p) };
  }
  if (before && !before.p && offer.find(before.c.id) === before.c) return before;
  const c = [...news.film.items, ...news.serie.items].find((x) => x.logo && !recs.known.has(x));
  return c && { c, label: c.type === "serie" ? "Nouvelle série" : "Nouveau film" };
}

const PLOT = 220;

function plotOf(c: CatalogItem): string {
  const text = c.plot || plotNow(c);
  // Not every language has spaces between its words.
  return text.length > PLOT ? `${text.slice(0, PLOT).replace(/\s+\S{0,30}$/, "")}…` : text;
}

export function heroPiece({ c, label, p, sub }: Hero): Piece {
  const { tt } = titleYear(c);
  const seen = share(p);
  return {
    key: `hero ${c.id}`,
    look: html`<section class="home-hero" data-id="${c.id}" aria-label="${tt}"></section>`,
    parts: [
      { key: "art", look: html`<div class="home-art"></div>` },
      { key: "label", look: html`<small>${label}</small>` },
      { key: "title", look: html`<h2 translate="no" class="${tt.length > 34 && "long"}">${tt}</h2>` },
      { key: "about", look: html`<p ${!sub && html`translate="no"`}>${sub || plotOf(c)}</p>` },
      {
        key: "bar",
        look: html`<span class="bar" ${!seen && html`hidden`}><i style="width:${seen}%"></i></span>`,
      },
      {
        key: "buttons",
        look: html`<footer><button type="button" class="btn pri" data-do="hero">${ic("play", 19)}${
          p ? "Reprendre" : "Lecture"
        }</button><button type="button" class="btn" data-do="info">${ic("info", 19)}Plus d'infos</button>${SURPRISE}</footer>`,
      },
    ],
  };
}

/** Plays a film; the episodes of a series are in its sheet. */
export function playHero({ c, p }: Hero): void {
  if (isSeries(c) || p) return openTitle(c, p);
  shell.setEpCtx(null);
  void shell.play(c, { pos: 0 });
}

// Its pictures

/** A wide picture, from whoever has one: the provider, then those who are asked about titles anyway. */
async function widePicture(c: CatalogItem): Promise<string> {
  const info = await infoOf(c);
  const own = backdropOf(info);
  if (own) return own;
  const about = await aboutOf(c, async () => info);
  const found = S.tmdb && opt("tmdbMode") !== "off" && (await findPlot(c.name, about)).backdrop;
  return found || (opt("cleanPoster") ? (await tmdbWebArt(c.name, about)).bd : "");
}

async function showPicture(at: HTMLElement, c: CatalogItem): Promise<void> {
  const wide = await widePicture(c);
  const img = (wide && (await loaded(pictures.src(wide, 1280)))) || (await loaded(pictures.src(c.logo, 500)));
  if (!img) return;
  // A poster stands whole beside the text, on its own colours.
  img.className = img.naturalWidth > img.naturalHeight ? "wide" : "tall";
  $(".home-art", at)!.append(img);
}

/** The title as its film writes it, in place of our letters. */
async function showLogo(at: HTMLElement, c: CatalogItem): Promise<void> {
  const url = opt("titleLogo") && (await tmdbWebLogo(c.name, await aboutOf(c, () => infoOf(c))));
  const img = url && (await loaded(pictures.src(url, 500)));
  if (!img) return;
  const title = $("h2", at)!;
  img.alt = title.textContent!;
  title.replaceChildren(img);
}

/** A plot that was fetched ahead may have to wait until the provider has told of which film it is. */
async function showPlot(at: HTMLElement, c: CatalogItem): Promise<void> {
  await aboutOf(c, () => infoOf(c));
  const text = $("p", at)!;
  if (!text.textContent) text.textContent = plotOf(c);
}

const dressed = new WeakSet<Element>();

/** Gives the hero its pictures, as they come. Each has its place already. */
export function dress(at: HTMLElement, { c }: Hero): void {
  if (dressed.has(at)) return;
  dressed.add(at);
  void softBg(at, pictures.src(c.logo, 220));
  void showPicture(at, c);
  void showLogo(at, c);
  void showPlot(at, c);
}
