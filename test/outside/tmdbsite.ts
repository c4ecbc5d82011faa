/*
 * Writes the web pages of the film database for callers without a key. The routes read the
 * address, get titles, people or sagas from the same catalogue and helpers as the JSON service,
 * and hand them to the function that builds that page. Pages about one title are wrapped by about,
 * while the recommendations and the lists of popular titles are bare fragments without a head.
 * Titles, names and plots pass through esc once before they enter the markup. A route that finds
 * nothing returns undefined, which the server turns into a 404.
 */
import { EPISODES } from "../provider/catalogue";
import { esc, page, type Reply, type Service, slug, written } from "./service";
import {
  alike,
  backdrop,
  inGenres,
  kindOf,
  logo,
  logos,
  peopleCalled,
  photo,
  playedBy,
  popular,
  poster,
  still,
  trailers,
} from "./tmdb";
import { byId, type Person, people, type Saga, sagaAt, sagaOf, type Work } from "./works";

/* The same database for those who have no key: its pages, as a browser gets them. */

const MEDIA = "https://media.themoviedb.org/t/p";
/**
 * The routes go by the number and skip the slug, so a title whose slug comes out empty can still
 * be reached.
 */
const path = (w: Work) => `/${kindOf(w)}/${w.id}-${slug(w.original)}`;

/** A whole page of the site about a title: its head names its address, and so do the menus. */
const about = (w: Work, head: string, body: string): Reply =>
  page(`<!DOCTYPE html>
<html lang="fr">
<head>
<title>${esc(w.title)} (${w.year}) — The Movie Database (TMDB)</title>
<link rel="canonical" href="https://www.themoviedb.org${path(w)}">
${head}
</head>
<body>
<ul class="dropdown_menu"><li><a href="${path(w)}/cast">Distribution</a></li></ul>
${body}
</body>
</html>`);

/**
 * Gives an empty text when there is no file. Callers rely on that: the cast and season pages put a
 * placeholder after "||".
 */
const image = (name: string, size: string, file: string | undefined, alt = "") =>
  file ? `<img loading="lazy" class="${name}" src="${MEDIA}/${size}/${file}" alt="${esc(alt)}">` : "";

/**
 * One hit of a search, also used for the parts of a collection. The picture and the heading carry
 * the same link, so a reader of the page meets each title twice.
 */
function card(w: Work): string {
  const link = `data-media-type="${kindOf(w)}" data-media-adult="false" href="${path(w)}?language=fr-FR"`;
  // The original title is shown just when it differs, with its leading space inside the span, so
  // that the heading has no stray space without it.
  const original = w.original === w.title ? "" : `<span class="font-light"> (${esc(w.original)})</span>`;
  return `<div class="comp:media-card w-full tight"><div class="flex flex-nowrap"><div class="relative w-[94px]"><a class="flex w-full" ${link}><div class="image aspect-poster">${image("poster w-full block", "w94_and_h141_face", poster(w), w.title)}</div></a></div><div class="flex flex-wrap w-full p-3"><a class="font-normal hover:underline" ${link}><h2 class="font-semibold text-base/6 m-0 whitespace-normal"><span>${esc(w.title)}</span>${original}</h2></a><span class="release_date w-full font-light">${written(w.date)}</span><div class="mt-4 line-clamp-2"><p>${esc(w.plot.fr)}</p></div></div></div></div>`;
}

/**
 * The frame is written even around an empty list, so a search without hits still has all its
 * sections.
 */
const results = (kind: string, cards: string[]) =>
  `<div id="${kind}_results"><div class="search_results ${kind} "><div class="results flex">${cards.join("\n")}</div></div></div>`;

const personPath = (p: Person) => `/person/${p.id}-${slug(p.name)}`;
/**
 * Without a photo the first link stays but is empty; the name is then found in the second link
 * alone.
 */
const personCard = (p: Person) =>
  `<div class="item profile list_item"><div class="image_content"><a href="${personPath(p)}?language=fr-FR">${image("profile", "w90_and_h90_face", photo(p), p.name)}</a></div><div class="content"><p class="name"><a href="${personPath(p)}?language=fr-FR">${esc(p.name)}</a></p><p class="sub">Interprétation</p></div></div>`;

/** What somebody plays in, as a table by year. */
const filmography = (p: Person) =>
  page(
    `<!DOCTYPE html><html lang="fr"><head><title>${esc(p.name)} — The Movie Database (TMDB)</title><link rel="canonical" href="https://www.themoviedb.org${personPath(p)}"></head><body>
<section class="full_wrapper"><h3 class="zero">Interprétation</h3><table class="card credits"><tr><td><table class="credit_group">
${playedBy(p.id)
  .map(
    (w) =>
      `<tr><td class="year">${w.year}</td><td class="seperator"><span class="glyphicons_v2 circle-empty"></span></td><td class="role true account_adult_false"><a class="tooltip" href="${path(w)}?language=fr-FR"><bdi>${esc(w.title)}</bdi></a> <span class="group">en tant que <span class="character">${esc(w.cast.find((r) => r.id === p.id)?.role ?? "")}</span></span></td></tr>`,
  )
  .join("\n")}
</table></td></tr></table></section></body></html>`,
  );

/**
 * Opens the link and leaves it open, because the callers put different things inside: each must
 * write the closing tag itself. Of a trailer it uses the number and the name, and the language is
 * left to the caller.
 */
const player = ([id, name]: string[]) =>
  `<a class="no_click play_trailer" href="/video/play?key=${id}" data-site="YouTube" data-id="${id}" data-title="${esc(name ?? "")}">`;

function titlePage(w: Work): Reply {
  const saga = sagaOf(w);
  // Escaped here once for its three places below, so it must not be escaped again there. When the
  // number divides by 5, the page shows the English plot, for the same titles whose French
  // overview the JSON service leaves empty.
  const plot = esc(w.plot[w.id % 5 ? "fr" : "en"]);
  // The first trailer is the French one for even numbers and the English one for odd, whatever
  // language the page is asked in.
  const [trailer] = trailers(w);
  return about(
    w,
    `<meta name="description" content="${plot}">
<meta property="og:title" content="${esc(w.title)}">
<meta property="og:description" content="${plot}">
<meta property="og:image" content="${MEDIA}/w500/${poster(w)}">
<meta property="og:image" content="${MEDIA}/w780/${backdrop(w)}">
<style>div.header.large.first { background-image: url('${MEDIA}/w1920_and_h800_multi_faces/${backdrop(w)}'); }</style>`,
    `<section id="original_header" class="images inner">
<ul class="auto actions"><li class="video none">${trailer ? player(trailer) : "<a>"}<span class="glyphicons_v2 play"></span> Lire la bande-annonce</a></li></ul>
<div class="header_info"><h3 dir="auto">Synopsis</h3><div class="overview" dir="auto">
<p>${plot}</p>
</div></div></section>
${saga ? `<section class="panel collection"><h2>Fait partie de <a href="/collection/${saga.id}-${slug(saga.name)}?language=fr-FR">${esc(saga.name)}</a></h2></section>` : ""}
<section class="facts left_column"><p><strong><bdi>Titre d'origine</bdi></strong> ${esc(w.original)}</p></section>`,
  );
}

/**
 * The number in the heading is the length of the cast, and the list keeps the cast's order.
 * Somebody without a photo gets a placeholder in the same spot, so the entries are built alike.
 */
const castPage = (w: Work) =>
  about(
    w,
    "",
    `<div class="header">${image("poster w-full", "w58_and_h87_face", poster(w), w.title)}</div>
<section class="panel pad"><h3>Distribution <span>${w.cast.length}</span></h3><ol class="people credits ">
${w.cast
  .map((p) => {
    const link = `/person/${p.id}-${slug(p.name)}?language=fr-FR`;
    const face =
      image("profile w-full", "w66_and_h66_face", photo(p), p.name) ||
      `<div class="no_image_holder profile glyphicons user"></div>`;
    return `<li><a href="${link}"><div class="glyphicons picture">${face}</div></a><div class="info"><p><a href="${link}">${esc(p.name)}</a></p><p class="character">${esc(p.role)}</p></div></li>`;
  })
  .join("\n")}
</ol></section>`,
  );

/**
 * Each season gets the same EPISODES episodes. The index starts at 0 and the numbers at 1, hence i
 * + 1 in links, names and pictures.
 */
function seasonPage(w: Work, season: number): Reply {
  const episodes = Array.from({ length: EPISODES }, (_, i) => {
    const link = `href="${path(w)}/season/${season}/episode/${i + 1}?language=fr-FR"`;
    const name = `Épisode ${i + 1}`;
    // still gives nothing for one episode in seven, and image then returns an empty text, which
    // lets the placeholder through.
    const picture =
      image("backdrop w-full", "w227_and_h127_face", still(w, season, i + 1)) ||
      `<div class="no_image_holder backdrop glyphicons picture"></div>`;
    return `<div class="card"><div class="image"><a class="no_click open" data-episode-number="${i + 1}" data-season-number="${season}" ${link} title="${name}">${picture}</a></div><div class="info"><span class="episode_number">${i + 1}</span><div class="episode_title"><h3><a class="no_click open" data-episode-number="${i + 1}" ${link}>${name}</a></h3></div></div></div>`;
  });
  return about(w, "", `<div class="episode_list">${episodes.join("\n")}</div>`);
}

/**
 * The language must match exactly: "fr" finds the French logo and "fr-FR" none. A title without a
 * logo in that language still gets the page, with an empty list.
 */
const logosPage = (w: Work, language: string) =>
  about(
    w,
    "",
    `<ul class="images logos">${logos(w)
      .filter((l) => l === language)
      .map(
        (l) =>
          `<li class="card compact logo"><div class="image_content"><a href="https://image.tmdb.org/t/p/original/${logo(w, l)}">${image("logo", "w500", logo(w, l))}</a></div></li>`,
      )
      .join("")}</ul>`,
  );

/**
 * The tab for teasers is empty, and any other value shows the trailers. Here the language may be
 * longer, as "fr-FR" begins with "fr". With no language at all nothing is listed, whereas the JSON
 * service falls back to English.
 */
const videosPage = (w: Work, wanted: string, language: string) =>
  about(
    w,
    "",
    (wanted === "Teasers" ? [] : trailers(w))
      .filter((t) => language.startsWith(t[2]))
      .map(
        (t) =>
          `<div class="video card default"><div class="wrapper" style="background-image: url('https://i.ytimg.com/vi/${t[0]}/hqdefault.jpg');">${player(t)}<div class="play_background"><span class="glyphicons play"></span></div></a></div><div class="info"><h2>${esc(t[1])}</h2></div></div>`,
      )
      .join("\n"),
  );

const collectionPage = (saga: Saga) =>
  page(
    `<!DOCTYPE html><html lang="fr"><head><title>${esc(saga.name)} — The Movie Database (TMDB)</title></head><body><section class="collection">${saga.parts.map(card).join("\n")}</section></body></html>`,
  );

/**
 * "2003-05-16" becomes "05/16/2003". A text of another form comes back unchanged.
 */
const american = (date: string) => date.replace(/^(\d+)-(\d+)-(\d+)$/, "$2/$3/$1");

/**
 * Dates stand here with the month first, unlike the written French dates of the cards, and the
 * rating is shown as a percentage: 7 becomes 70.
 */
const likePanel = (w: Work) =>
  page(
    `<h3 dir="auto">Si vous avez aimé <em>${esc(w.title)}</em>…</h3> <div id="recommendation_scroller" class="scroller_wrap"> <div class="scroller"> ${alike(
      w,
    )
      .map((one) => {
        const link = `href="${path(one)}" title="${esc(one.title)}" alt="${esc(one.title)}"`;
        return `<div class="item mini backdrop mini_card"> <div class="image_content"> <a ${link}> ${image("backdrop w-full", "w250_and_h141_face", backdrop(one), one.title)} <div class="meta"> <span class="release_date"><span class="glyphicons calendar"></span> ${american(one.date)}</span> </div> </a> </div> <p class="movie flex"> <a class="title" ${link}><bdi>${esc(one.title)}</bdi></a> <span class="vote_average">${one.rating * 10}<span class="percent">%</span></span> </p> </div>`;
      })
      .join(" ")} </div> </div>`,
  );

/**
 * Shows popular titles in a grid of its own, with other markup than the cards of a search and
 * without the plot.
 */
const lists = (works: Work[]) =>
  page(
    `<div id="media-list" class="results grid"><div class="media-list-results contents">${works
      .map(
        (w) =>
          `<div class="w-full overflow-hidden"><a class="flex w-full" href="${path(w)}"><div class="image">${image("poster w-full block", "w220_and_h330_face", poster(w), w.title)}</div></a><a class="font-normal hover:underline" href="${path(w)}"><h2 class="font-semibold text-base/6 m-0">${esc(w.title)}</h2></a><span class="release_date w-full font-light">${written(w.date)}</span></div>`,
      )
      .join("\n")}</div></div>`,
  );

/**
 * No wording for refusals is given, so the server falls back to its plain page with the status. No
 * key is asked for either.
 */
export const site: Service = {
  hosts: ["www.themoviedb.org"],
  routes: [
    [
      /^\/search\/person$/,
      ({ query: q }) => page(results("person", peopleCalled(q.get("query")).map(personCard))),
    ],
    [
      /^\/person\/(\d+)[\w-]*$/,
      (_, id) => {
        // Searched among all people, so somebody who plays in nothing popular still has a page,
        // with an empty table.
        const person = people.find((p) => p.id === Number(id));
        return person && filmography(person);
      },
    ],
    [
      /^\/search(?:\/(movie|tv))?$/,
      ({ query: q, search }, only) => {
        // The year is cut off only when four digits end the query: "port y:2003" gives "port" and
        // "2003", while "port y:03" stays whole as words. The lookahead keeps the digits out of
        // the cut, so they survive as the second part. Without a year the search gets 0.
        const [words = "", year] = (q.get("query") ?? "").split(/ y:(?=\d{4}$)/);
        // A plain search asks for both kinds. With a kind in the path the other list is empty, but
        // its section is still written.
        const found = (kind: string) =>
          only && only !== kind ? [] : search(words, kind === "tv", Number(year ?? 0)).map(card);
        return page(
          `${results("movie", found("movie"))}\n${results("tv", found("tv"))}\n${results("collection", [])}\n${results("person", [])}`,
        );
      },
    ],
    [
      /^\/(movie|tv)$/,
      ({ query: q }, kind) => lists(popular(kind === "tv").filter(inGenres(q.get("with_genres")))),
    ],
    [
      /^\/(movie|tv)\/(\d+)[\w-]*(\/.*)?$/,
      ({ query: q }, kind, id, rest = "") => {
        // In "/tv/42-le-port/season/2" the number is 42, the slug is skipped and the rest is
        // "/season/2". The kind goes along with the number, as films and series are looked up
        // apart.
        const w = byId(Number(id), kind === "tv");
        if (!w) return;
        const season = /^\/season\/(\d+)$/.exec(rest);
        if (season) return seasonPage(w, Number(season[1]));
        // No rest means the title's own page. A rest that no line here knows returns nothing and
        // ends in a 404.
        if (!rest) return titlePage(w);
        if (rest === "/cast") return castPage(w);
        if (rest === "/images/logos") return logosPage(w, q.get("image_language") ?? "");
        if (rest === "/videos") return videosPage(w, q.get("active_nav_item") ?? "", q.get("language") ?? "");
        if (rest === "/remote/recommendations") return likePanel(w);
      },
    ],
    [
      /^\/collection\/(\d+)/,
      (_, id) => {
        // The pattern has no end mark, so whatever follows the number, such as the slug in links
        // from a title page, is ignored.
        const saga = sagaAt(Number(id));
        return saga && collectionPage(saga);
      },
    ],
  ],
};
