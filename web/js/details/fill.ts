/*
 * Fills a sheet that is already open, in two rounds. `fill` draws what the provider told, then
 * asks public sources and draws again where they know more. Saga, logo, poster and backdrop load
 * beside each other, and the actors' photos wait for the saga and the artwork. The user may move
 * to another title during any wait, so `o.alive()` is asked again before results are drawn.
 */
import { yearFor } from "../../common/titles/about";
import { type Facts, factsIn, portraits, stars, withPhotos } from "../../common/titles/facts";
import { type About, find, fr, type Synopsis, tmdbWebArt, tmdbWebLogo } from "../../common/titles/synopsis";
import { hasKey } from "../../common/titles/tmdb";
import { catalogue } from "../catalogue";
import { setBackdrop, softBg } from "../fiche";
import { backdropOf, ficheBadges } from "../lib/fiche";
import type { Row } from "../lib/told";
import { afterPicture } from "../pacing";
import { pictures } from "../pictures";
import { poster, loaded as whole } from "../poster";
import { opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $, $$, draw, html, ic, initials, type Markup, make, sleep } from "../util";
import { niceDay } from "./facts";
import type { Opening } from "./shell";
import { collectionIn } from "./works";

/*
 * What a sheet learns after it has opened. Everything has its room already, and what comes for a title that is no
 * longer shown is dropped.
 */

// Facts

export function drawFacts({ c, D }: Opening, { date, genres, rating, length }: Facts): void {
  // An empty text yields no element, so unknown facts leave no gap.
  const fact = (text: string, cls = "") => text && html`<span translate="no" class="${cls}">${text}</span>`;
  draw(
    $("#dfacts", D)!,
    html`${ficheBadges(c.name, c.group).map((b) => html`<em>${b}</em>`)}${[fact(niceDay(date)), fact(genres.join(", "), "gen"), fact(stars(rating) || rating), fact(length)]}`,
  );
}

// The plot

/** A shorter text tells nothing. */
const SHORT = 25;

/**
 * May run several times for one sheet: waiting text, provider's plot, then a better one. Each call
 * replaces the whole box, along with any button to read on.
 */
export function drawPlot({ D }: Opening, content: Markup): void {
  const box = $("#dplot", D)!;
  box.classList.remove("all");
  draw(box, html`<div>${content}</div>`);
  // Only a text that is longer than its room can be opened.
  afterPicture(() => {
    // Looked up only now, since the box may have been drawn again meanwhile. Two calls in a row
    // leave two of these callbacks, and the check for a button keeps the second from adding
    // another. With 60 px of room, a text of 63 px gets none and one of 64 does.
    const text = $("p", box);
    if (!text || $(":scope > button", box) || text.scrollHeight < text.clientHeight + 4) return;
    box.append(make(html`<button type="button" data-do="more">Lire la suite</button>`));
  });
}

const nothing = (why: string): Markup => html`<p class="wait">Aucun résumé trouvé pour ce titre.</p>
  <div><button type="button" class="btn" data-do="retry">${ic("refresh", 15)}Réessayer</button><button type="button" class="btn" data-do="web">${ic("search", 15)}Chercher sur le web</button></div>
  ${why && html`<small title="${why}">${why}</small>`}`;

// Pictures

const loaded = (url: string, width: number) => whole(pictures.src(url, width));

async function setPoster({ D, alive }: Opening, url: string): Promise<void> {
  // The new poster is loaded completely before the old one goes, so a failed address leaves the
  // box as it was.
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
  // The first logo to arrive stays.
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
          html`<li><button type="button" data-do="actor" data-name="${name}" title="Ses films et séries dans vos listes">${person(name)}</button></li>`,
      )}</ul>`
    }`,
  );
}

/** Comes last: while others wait for TMDB's pages, nobody is looked for there. */
async function photos(
  o: Opening,
  about: About,
  names: readonly string[],
  known: Synopsis["castP"],
  others: Promise<unknown>,
): Promise<void> {
  if (!names.length || !opt("castPhotos")) return;
  const ask = async () => {
    // The wait can be long, so `alive` is asked before any request is made for a sheet that has
    // gone.
    await others;
    return o.alive() ? portraits(o.c.name, about, names, known) : [];
  };
  const people = await withPhotos(ask, o.alive);
  if (!people) return;
  // People and places are matched by position: the list must come back in the order of the names
  // drawn.
  for (const [i, place] of $$("#dcast .ph", o.D).entries()) {
    const url = people[i]?.photo;
    if (url) void loaded(url, 160).then((img) => img && place.append(img));
  }
}

// The saga

const posterCard = (c: CatalogItem): Markup => {
  const name = catalogue.name(c);
  return html`<button type="button" class="hc" data-do="open" data-id="${c.id}" title="${name}">${poster(
    pictures.src(c.logo, 220),
    name,
  )}<b translate="no">${name}</b></button>`;
};

async function saga(o: Opening, { year }: About, coll: Synopsis["coll"]): Promise<void> {
  // A collection that is already known counts only with a key; otherwise `collectionIn` has to
  // find it from the title and year.
  const known = hasKey() ? coll : null;
  if (o.serie || (!known && !opt("cleanPoster"))) return;
  // Holds this search back by 1.2 s; who has left the sheet by then causes none.
  if (!known) await sleep(1200);
  const films = o.alive() ? await collectionIn(known, o.c, year) : [];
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
  const own = factsIn(c, info);
  const by = own.director && html`<small>Réalisation : ${own.director}</small>`;
  const picture = backdropOf(info);
  // Each entry tells later whether a backdrop could be shown; `pictured` below sums them up.
  const behind = [setBackdrop(o.D, picture)];
  drawFacts(o, own);
  drawCast(o, own.cast);

  // A plot under 25 characters counts as missing. If `fr` fails, the provider's own words are
  // shown.
  const plot = own.plot.length < SHORT ? "" : await fr(own.plot).catch(() => own.plot);
  if (!o.alive()) return;
  const always = !!S.tmdb && opt("tmdbMode") === "always";
  // With a plot from the provider, others are asked only when there is a key and the mode isn't
  // "off". `fresh` stands in for the `autoSyn` option but doesn't lift that condition.
  const asks = (fresh || opt("autoSyn")) && (!plot || (!!S.tmdb && opt("tmdbMode") !== "off"));
  if (plot) drawPlot(o, html`<p translate="no">${plot}</p>${by}`);
  else if (asks) drawPlot(o, html`<p class="wait">Recherche du résumé…</p>`);

  const about = { year: await yearFor(o.yr, serie, async () => info), serie };
  const found = asks ? await find(c.name, { ...about, fresh }) : undefined;
  if (!o.alive()) return;
  const facts = factsIn(c, info, found, always);
  if (found) {
    drawFacts(o, facts);
    // The provider's picture gives way to a better one only when that can be had.
    if (found.backdrop && found.backdrop !== picture)
      behind.push(setBackdrop(o.D, found.backdrop).then((there) => there || setBackdrop(o.D, picture)));
    // The provider's cast has precedence, even where the public one is longer.
    if (!own.cast.length) drawCast(o, facts.cast);
    if (!c.logo && found.poster) void softBg(o.D, pictures.src(found.poster, 220));
  }
  // A plot that was found replaces the provider's only in the mode "always"; otherwise it just
  // fills a gap.
  if (found?.plot && (always || !plot))
    drawPlot(
      o,
      html`<p translate="no">${found.plot}${found.src && html` <small>— ${found.src}</small>`}</p>${by}`,
    );
  else if (!plot) drawPlot(o, nothing(found?.why ?? ""));

  // True if at least one attempt worked: `[false, true]` gives true, `[false, false]` leaves the
  // place to the backdrop from `artwork`.
  const pictured = Promise.all(behind).then((all) => all.includes(true));
  const others = [saga(o, about, found?.coll), artwork(o, about, found, pictured)];
  // Not awaited, so `fill` is done while pictures are still on their way.
  void photos(o, about, facts.cast, found?.castP, Promise.all(others));
}

/** The official poster, and what else is missing, from public pages. */
async function artwork(
  o: Opening,
  about: About,
  found: Synopsis | undefined,
  pictured: Promise<boolean>,
): Promise<void> {
  const { c } = o;
  const logo = opt("titleLogo") ? found?.logo || tmdbWebLogo(c.name, about) : "";
  // The logo is either a known address or a promise of one; `Promise.resolve` treats both alike,
  // and the poster doesn't wait for it.
  void Promise.resolve(logo).then((url) => setLogo(o, url));
  if (!c.logo) void setPoster(o, found?.poster ?? "");
  if (opt("cleanPoster")) {
    const { bd, po } = await tmdbWebArt(c.name, about);
    if (!o.alive()) return;
    // Replaces even the provider's poster, but only if the official one loads.
    void setPoster(o, po);
    void pictured.then((there) => !there && o.alive() && setBackdrop(o.D, bd));
  }
}
