import { castPhotos, find, fr, type Synopsis, tmdbWebArt, tmdbWebLogo } from "../../common/titles/synopsis";
import { hasKey } from "../../common/titles/tmdb";
import { setBackdrop, softBg } from "../fiche";
import { castNames } from "../lib/actor";
import { backdropOf, ficheBadges, told } from "../lib/fiche";
import { type Portrait, titleKey } from "../lib/title";
import type { Row } from "../lib/told";
import { poster, loaded as whole } from "../poster";
import { afterPicture } from "../slices";
import { opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $, $$, draw, html, ic, initials, type Markup, make, sleep } from "../util";
import { type Facts, factsIn, niceDay, ratingIn, stars } from "./facts";
import { type Opening, shell } from "./shell";
import { collectionIn } from "./works";

/*
 * What a sheet learns after it has opened. Everything has its room already, and what comes for a title that is no
 * longer shown is dropped.
 */

// Facts

export function drawFacts({ c, D }: Opening, { date, genre, rating, dur }: Facts): void {
  const fact = (text: string, cls = "") => text && html`<span translate="no" class="${cls}">${text}</span>`;
  draw(
    $("#dfacts", D)!,
    html`${ficheBadges(c.name, c.group).map((b) => html`<em>${b}</em>`)}${[fact(niceDay(date)), fact(genre, "gen"), fact(rating && stars(rating)), fact(dur)]}`,
  );
}

// The plot

/** A shorter text tells nothing. */
const SHORT = 25;

export function drawPlot({ D }: Opening, content: Markup): void {
  const box = $("#dplot", D)!;
  box.classList.remove("all");
  draw(box, html`<div>${content}</div>`);
  // Only a text that is longer than its room can be opened.
  afterPicture(() => {
    const text = $("p", box);
    if (!text || $(":scope > button", box) || text.scrollHeight < text.clientHeight + 4) return;
    box.append(make(html`<button type="button" data-do="more">Lire la suite</button>`));
  });
}

const nothing = (why: string): Markup => html`<p class="wait">Aucun résumé trouvé pour ce titre.</p>
  <div><button type="button" class="btn" data-do="retry">${ic("refresh", 15)}Réessayer</button><button type="button" class="btn" data-do="web">${ic("search", 15)}Chercher sur le web</button></div>
  ${why && html`<small title="${why}">${why}</small>`}`;

// Pictures

const loaded = (url: string, width: number) => whole(shell.imgSrc(url, width));

async function setPoster({ D, alive }: Opening, url: string): Promise<void> {
  const img = url && (await loaded(url, 500));
  if (!img || !alive()) return;
  const box = $("#dpo", D)!;
  $("img", box)?.remove();
  box.prepend(img);
  box.classList.remove("noimg");
}

/** The title as its film writes it, in place of our letters. */
async function setLogo({ D, tt, alive }: Opening, url: string): Promise<void> {
  const img = url && (await loaded(url, 500));
  const name = $("#dname", D);
  if (!img || !alive() || !name || $("img", name)) return;
  img.alt = tt;
  draw(name, html`<span class="bn-lg"></span>`);
  name.firstElementChild!.append(img);
}

// The cast

/** An actor leads to his other films. */
function drawCast({ D }: Opening, names: readonly string[]): void {
  const person = (name: string) =>
    html`<span translate="no" class="ph">${initials(name)}</span><b translate="no">${name}</b>`;
  draw(
    $("#dcast", D)!,
    html`${
      names.length > 0 &&
      html`<h2>Avec</h2><ul>${names.map(
        (name) =>
          html`<li data-key="${titleKey(name)}"><button type="button" data-do="actor" data-name="${name}" title="Ses films et séries dans vos listes">${person(name)}</button></li>`,
      )}</ul>`
    }`,
  );
}

/** Comes last: while others wait for TMDB's pages, nobody is looked for there. */
async function photos(
  o: Opening,
  names: string[],
  known: readonly Portrait[] = [],
  others: Promise<unknown>,
): Promise<void> {
  if (!names.length || !opt("castPhotos")) return;
  await Promise.all([sleep(900), others]);
  if (!o.alive()) return;
  const { name } = o.c;
  const found = known.some((p) => p.photo) ? known : await castPhotos(name, { serie: o.serie, names });
  if (!o.alive()) return;
  const urls = new Map(found.map((p) => [titleKey(p.name), p.photo]));
  for (const person of $$("#dcast li", o.D)) {
    const url = urls.get(person.dataset["key"]!);
    if (url) void loaded(url, 160).then((img) => img && $(".ph", person)?.append(img));
  }
}

// The saga

const posterCard = (c: CatalogItem): Markup => {
  const name = shell.name(c);
  return html`<button type="button" class="hc" data-do="open" data-id="${c.id}" title="${name}">${poster(
    shell.imgSrc(c.logo, 220),
    name,
  )}<b translate="no">${name}</b></button>`;
};

async function saga(o: Opening, coll: Synopsis["coll"]): Promise<void> {
  const known = hasKey() ? coll : null;
  if (o.serie || (!known && !opt("cleanPoster"))) return;
  if (!known) await sleep(1200);
  const films = o.alive() ? await collectionIn(known, o.c) : [];
  if (!films.length || !o.alive()) return;
  draw(
    $("#dsaga", o.D)!,
    html`<h2 ${known?.name && html`translate="no"`}>${known?.name || "Dans la même saga"}</h2><div><div class="hscroll">${films.slice(0, 20).map(posterCard)}</div></div>`,
  );
}

// All of it

/** Fills the sheet with what the provider told, and with what others know. `fresh` asks these again. */
export async function fill(o: Opening, info: Row, fresh = false): Promise<void> {
  const { c, serie } = o;
  const own = told(info["plot"]) || told(info["description"]) || told(c.plot);
  const facts = factsIn(c, o.yr, info);
  const director = told(info["director"]);
  const by = director && html`<small>Réalisation : ${director}</small>`;
  let names = castNames(told(info["cast"]) || told(info["actors"]));
  const picture = backdropOf(info);
  const pictures = [setBackdrop(o.D, picture)];
  drawFacts(o, facts);
  drawCast(o, names);

  const plot = own.length < SHORT ? "" : await fr(own).catch(() => own);
  if (!o.alive()) return;
  const always = !!S.tmdb && opt("tmdbMode") === "always";
  const asks = (fresh || opt("autoSyn")) && (!plot || (!!S.tmdb && opt("tmdbMode") !== "off"));
  if (plot) drawPlot(o, html`<p translate="no">${plot}</p>${by}`);
  else if (asks) drawPlot(o, html`<p class="wait">Recherche du résumé…</p>`);

  const found = asks ? await find(c.name, { serie, fresh }) : undefined;
  if (!o.alive()) return;
  if (found) {
    if (always || !facts.rating) facts.rating = ratingIn(found.rating) || facts.rating;
    facts.genre ||= found.genres;
    facts.date ||= found.year;
    drawFacts(o, facts);
    // The provider's picture gives way to a better one only when that can be had.
    if (found.backdrop && found.backdrop !== picture)
      pictures.push(setBackdrop(o.D, found.backdrop).then((there) => there || setBackdrop(o.D, picture)));
    void setLogo(o, found.logo);
    if (!names.length) drawCast(o, (names = castNames(found.cast)));
    if (!c.logo && found.poster) void softBg(o.D, shell.imgSrc(found.poster, 220));
  }
  if (found?.plot && (always || !plot))
    drawPlot(
      o,
      html`<p translate="no">${found.plot}${found.src && html` <small>— ${found.src}</small>`}</p>${by}`,
    );
  else if (!plot) drawPlot(o, nothing(found?.why ?? ""));

  const pictured = Promise.all(pictures).then((all) => all.includes(true));
  const others = [saga(o, found?.coll), artwork(o, found, pictured)];
  void photos(o, names, found?.castP, Promise.all(others));
}

/** The official poster, and what else is missing, from public pages. */
async function artwork(o: Opening, found: Synopsis | undefined, pictured: Promise<boolean>): Promise<void> {
  const { c, serie } = o;
  const logo = !found?.logo && opt("titleLogo") && tmdbWebLogo(c.name, { serie });
  if (!c.logo) void setPoster(o, found?.poster ?? "");
  if (opt("cleanPoster")) {
    const { bd, po } = await tmdbWebArt(c.name, { serie });
    if (!o.alive()) return;
    void setPoster(o, po);
    void pictured.then((there) => !there && o.alive() && setBackdrop(o.D, bd));
  }
  void setLogo(o, (await logo) || "");
}
