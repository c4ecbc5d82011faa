/*
 * Answers searches and title pages with HTML made from the sample works. The search route puts
 * films and series into sections of cards; the other finds one work by the number in its address
 * and draws its sheet. Both are wrapped by `whole`. `pathOf` writes the addresses that the second
 * route's pattern reads, so the two must change together.
 */
import { esc, page, type Service, written } from "./service";
import { byId, type Work } from "./works";

/*
 * The French film site. Its own scripts turn many links back into addresses: until then the path is base64 with
 * "ACr" strewn in, in the class of a `span`. The header of every page has some that belong to no search.
 */

const pathOf = (w: Work) =>
  w.serie ? `/series/ficheserie_gen_cserie=${w.id}.html` : `/film/fichefilm_gen_cfilm=${w.id}.html`;

function hidden(path: string): string {
  // "/series/" is "L3Nlcmllcy8=" in base64 and becomes "ACrL3NACrlcmllcy8=": one mark in front,
  // one after the third character.
  const packed = Buffer.from(path).toString("base64");
  return `ACr${packed.slice(0, 3)}ACr${packed.slice(3)}`;
}

/**
 * These carry the numbers 900000 to 900003 in the same form as a film that was found, so the path
 * alone doesn't tell them from results.
 */
const ADVERTISED = ["L'Écume des cimes", "Vent debout", "La Fille du sémaphore", "Overland"]
  .map(
    (name, i) =>
      `<span class="${hidden(`/film/fichefilm_gen_cfilm=${900_000 + i}.html`)}">${esc(name)}</span>`,
  )
  .join(", ");

const whole = (title: string, head: string, body: string) =>
  page(`<!DOCTYPE html>
<html lang="fr">
<head><meta charset="UTF-8" /><title>${title}</title>
<meta property="og:site_name" content="AlloCiné" />
${head}
</head>
<body class=" allocine logged-out">
<header id="header-main" class="header-main js-header-main">
<span class="${hidden("/series/")} header-main-nav-link ">Séries</span>
<div class="header-main-asset-container"><span>Ex:</span> ${ADVERTISED}</div>
</header>
<main id="content-layout" class="content-layout cf" role="main">
${body}
</main>
</body>
</html>`);

/**
 * The hidden path stands twice, on the picture and on the title, so each work found gives two
 * equal links.
 */
const card = (w: Work) => `<li class="mdl">
<div class="card entity-card entity-card-list cf">
  <figure class="thumbnail "><span class="${hidden(pathOf(w))} thumbnail-container thumbnail-link" title="${esc(w.title)}"></span></figure>
  <div class="meta  ">
    <h2 class="meta-title">
      <span class="${hidden(pathOf(w))} meta-title-link">${esc(w.title)}</span>
    </h2>
    <div class="meta-body"><div class="meta-body-item meta-body-info"><span class="date">${written(w.date)}</span></div></div>
  </div>
  <div class="synopsis"><div class="content-txt ">
    ${esc(w.plot.fr)}
  </div></div>
</div>
</li>`;

/**
 * Without works the whole section is missing, not just its cards: a search that finds nothing
 * leaves a main part with no section.
 */
const section = (name: string, works: Work[]) =>
  works.length
    ? `<section class="section ${name}-results"><ul>${works.map(card).join("\n")}</ul></section>`
    : "";

function sheet(w: Work) {
  const kind = w.serie ? `Série TV ${w.year}` : `film ${w.year}`;
  return whole(
    `${esc(w.title)} - ${kind} - AlloCiné`,
    `<meta property="og:title" content="${esc(w.title)}" />`,
    `<div class="titlebar-title titlebar-title-xl">${esc(w.title)}</div>
<section class="section ovw ovw-synopsis" id="synopsis-details">
  <div class="titlebar section-title"><h2 class="titlebar-title titlebar-title-md">Synopsis</h2></div>
  <div class="content-txt ">
<p class="bo-p">${esc(w.plot.fr)}</p>
  </div>
</section>`,
  );
}

export const allocine: Service = {
  hosts: ["www.allocine.fr"],
  routes: [
    [
      /^\/rechercher\/$/,
      ({ query, search }) => {
        // A request without `q` searches for empty text and still gets a page.
        const words = query.get("q") ?? "";
        const found = section("movies", search(words, false)) + section("series", search(words, true));
        return whole(`${esc(words)} - AlloCiné`, "", found);
      },
    ],
    [
      /^\/(?:film\/fichefilm_gen_cfilm|series\/(ficheserie)_gen_cserie)=(\d+)\.html$/,
      (_, serie, id) => {
        // The group catches "ficheserie" in a series' address and is undefined in a film's, so
        // `!!serie` says which kind the number belongs to. When no work is found, no sheet is
        // drawn and the empty result is passed on.
        const w = byId(Number(id), !!serie);
        return w && sheet(w);
      },
    ],
  ],
};
