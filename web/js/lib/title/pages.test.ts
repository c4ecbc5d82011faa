/*
 * Feeds small handmade pages and answers to the readers of film sites, an encyclopedia and web
 * searches, and compares what they extract. The samples mix wanted entries with near misses, such
 * as a poster among portraits or a link without an id, so a reader that takes too much fails as
 * well as one that finds too little. The last test gives many of the readers a megabyte of broken
 * markup and bounds what that costs them.
 */
import { expect, test } from "vitest";
import { cost } from "../../../../test/cost";
import {
  allocineHits,
  allocinePlot,
  bingSnippets,
  ddgSnippets,
  htmlText,
  metaDesc,
  pageTitle,
  pageYear,
  tmdbCastPhotos,
  tmdbCollId,
  tmdbCollParts,
  tmdbPageHits,
  tmdbPagePlot,
  wikiPhotos,
  wikiPlot,
} from "../title";

const PLOT = "Une gardienne de phare reçoit une lettre écrite dans cent ans.";

// The first row is encoded twice, so its apostrophe appears after a second decoding. In the
// second, 1114112 is one past the last Unicode code point and stays as written, like the named
// entity that isn't known.
test.each([
  ["<p>L&amp;#39;or &laquo;&nbsp;<b>fin</b>&nbsp;&raquo;</p>", "L'or « fin »"],
  ["&eacute; &#60;b&#62; &#128512; &#1114112;", "&eacute; <b> 😀 &#1114112;"],
  ["a < b", "a < b"],
  [null, ""],
])("the text of %j", (markup, text) => expect(htmlText(markup)).toBe(text));

test.each([
  ["Le Phare - Film 2025 - AlloCiné", "Le Phare"],
  ["Le Phare (TV Series 2025) | TMDB", "Le Phare"],
])("the page called %j is about %j", (title, name) => {
  expect(pageTitle(`<title>${title}</title>`)).toBe(name);
  // The `og:title` wins over the page's own title, and its attributes may come in either order.
  expect(pageTitle(`<meta content="${title}" property="og:title"><title>Autre</title>`)).toBe(name);
});

test("plots are found where each site has them, else in what the page says of itself", () => {
  const meta = `<meta name="description" content="Court"><meta content="${PLOT}" property="og:description">`;
  const other = "Un autre texte, assez long pour passer pour un résumé.";
  const overview = `<div class="overview" dir="auto">\n<p>${PLOT}</p></div><p>${other}</p>`;
  expect([overview, meta].map(tmdbPagePlot)).toEqual([PLOT, PLOT]);
  // A description as short as this counts as none, which is also why the plot in `meta` is found
  // behind it.
  expect(metaDesc('<meta name="description" content="Court">')).toBe("");
  // The first page has a long enough text ahead of the synopsis, which must not be taken for it.
  // In the last one the block is too short, so the page's description steps in.
  expect(
    [
      `<div class="content-txt">${other}</div><i id="synopsis-details"></i><div class="content-txt "><p>${PLOT}</p></div>`,
      `<p class="content-txt"><p class="x">${PLOT}</p>`,
      `<h2>Synopsis</h2> <div class="y">${PLOT}</div>`,
      `<div class="content-txt">Trop court pour un résumé.</div>${meta}`,
    ].map(allocinePlot),
  ).toEqual([PLOT, PLOT, PLOT, PLOT]);
});

test("an article's plot is its section, else its introduction, cut after a whole word", () => {
  const article = (plot: string) =>
    `Le Phare est un film.\r\nIl est long.\n\n== Fiche ==\n${PLOT} \n== Résumé  ==\n${plot}\n\n=== Suite ===\nFin`;
  // Paragraphs are joined by a space, and the next heading ends the section even when it is a
  // deeper one.
  expect(wikiPlot(article(`${PLOT}\n\nPuis une autre.`))).toBe(`${PLOT} Puis une autre.`);
  // "Bref." is too short for a plot, so the text before the first heading is used, with its line
  // ends made uniform.
  expect(wikiPlot(article("Bref."))).toBe("Le Phare est un film.\nIl est long.");
  // Of 90 × 12 = 1080 characters, 75 × 12 = 900 remain, less the space at the end, and an ellipsis
  // follows.
  expect(wikiPlot(article("douze chars ".repeat(90)))).toBe(`${"douze chars ".repeat(75).trim()}…`);
});

test("a search finds the pages of its results, however they are written, and no others", () => {
  // Writes a link as a class name: the path in base64 after a marker, with the marker put in once
  // more after the first Z. The reader has to take both out before decoding.
  const coded = (path: string, cls: string) =>
    `<span class="ACr${btoa(path).replace("Z", "ZACr")}${cls}">x</span>`;
  const [film, other, serie] = [
    "/film/fichefilm_gen_cfilm=51.html",
    "/film/fichefilm_gen_cfilm=7.html",
    "/series/ficheserie_gen_cserie=3.html",
  ];
  const page = `${coded(other, "")}${coded(serie, " meta-title-link")}${coded(film, " meta-title-link")}`;
  // The path without the title class is left out. The series stands first on the page, yet the
  // film leads unless series alone are asked for.
  expect([allocineHits(page), allocineHits(page, true)]).toEqual([[film, serie], [serie]]);
  // A plain link counts too, once however often it occurs, and a class that isn't base64 must not
  // throw.
  expect(
    allocineHits(`<a href="${film}">a</a><a href="${film}">b</a><i class="ACr%%% meta-title-link">`),
  ).toEqual([film]);
});

/** A result as TMDB lays it out: its picture and its heading both link to it. */
const card = (path: string, heading: string, date = "") =>
  `<a href="${path}?language=fr-FR"><img alt="Affiche"></a><a href="${path}?language=fr-FR"><h2 class="m-0">${heading}</h2></a>${
    date && `<span class="release_date w-full"><span class="glyphicons"></span> ${date}</span>`
  }<p>Paris, 1944.</p>`;

/**
 * Holds a link without an id, a series without slug or date, and a film that comes twice.
 */
const RESULTS = `<a href="/movie/now-playing">x</a>${card(
  "/movie/604-the-lighthouse",
  "<span>Le Phare &amp; moi</span><span> (The Lighthouse)</span>",
  "16 mai 2003",
)}${card("/tv/87", "Marée haute (2019)")}${card("/movie/604-the-lighthouse", "Encore")}`;

test("TMDB's results are told apart, each with its own title and year", () => {
  // The year comes from the release date: "(2019)" in a heading is cut from the name but leaves
  // the year at 0.
  expect(tmdbPageHits(RESULTS)).toEqual([
    {
      kind: "movie",
      id: "604",
      slug: "the lighthouse",
      name: "Le Phare & moi",
      orig: "The Lighthouse",
      year: 2003,
    },
    { kind: "tv", id: "87", slug: "", name: "Marée haute", orig: "", year: 0 },
  ]);
  // The film is listed under its name and again under its slug, and the series is left out.
  expect(tmdbCollParts(RESULTS)).toEqual([
    { t: "Le Phare & moi", y: "2003", serie: false },
    { t: "the lighthouse", y: "2003", serie: false },
  ]);
  expect(tmdbCollId('<a href="/collection/12-phares">')).toBe("12");
});

test("a cast page gives actors, not the poster, and 20 at most", () => {
  // The file is named after the length of the name as written: the apostrophe's entity has five
  // characters, so "L'Abbé" gets 10.jpg.
  const img = (name: string, cls = "profile", host = "https://media.test") =>
    `<img class="${cls}" src="${host}/t/p/w66_and_h66_face/${name.length}.jpg" alt="${name}">`;
  const page = `${img("Le Phare", "poster w-full")}${img("Ana Sol")}${img("ANA SOL")}<img alt="Sans photo">${img("L&#39;Abbé", "", "")}`;
  // The second spelling of Ana Sol is a repeat. Photos come back in a larger size, and a path
  // without a host gets the default one.
  expect(tmdbCastPhotos(page)).toEqual([
    { name: "Ana Sol", photo: "https://media.test/t/p/w185_and_h185_face/7.jpg" },
    { name: "L'Abbé", photo: "https://media.themoviedb.org/t/p/w185_and_h185_face/10.jpg" },
  ]);
  expect(tmdbCastPhotos(Array.from({ length: 30 }, (_, i) => img(`Acteur ${i}`)).join(""))).toHaveLength(20);
});

test("an encyclopedia's portrait goes to the name asked for, when it is that of an actor", () => {
  const page = (title: string, description: string, more = {}) => ({
    title,
    description,
    thumbnail: { source: `https://img.test/${title}.jpg?utm_source=x` },
    ...more,
  });
  // Two steps lead from the name asked for to the page: "ana sol" to "Ana sol", then to "Ana Sol".
  // The photo must come back under the first.
  const query = {
    normalized: [{ from: "ana sol", to: "Ana sol" }],
    redirects: [{ from: "Ana sol", to: "Ana Sol" }],
    pages: [
      page("Ana Sol", "comédienne belge"),
      page("Luc Roi", "footballeur français"),
      page("Max Or", "acteur", { missing: true }),
      page("Zoé Ti", "actrice", { thumbnail: undefined }),
      page("Eva Hof", "deutsche Schauspielerin"),
    ],
  };
  // The last three fail for one reason each: no actor, a missing page, no picture.
  const names = [" ana sol", "Luc Roi", "Max Or", "Zoé Ti"];
  const ana = [{ name: "ana sol", photo: "https://img.test/Ana Sol.jpg" }];
  const eva = { name: "Eva Hof", photo: "https://img.test/Eva Hof.jpg" };
  expect(wikiPhotos({ query }, [...names, eva.name])).toEqual([...ana, eva]);
  // The pages may also come as an object with ids for keys.
  expect(wikiPhotos({ query: { ...query, pages: { 1: query.pages[0] } } }, names)).toEqual(ana);
  expect([null, {}, { query: { pages: "x", redirects: 3 } }].map((a) => wikiPhotos(a, names))).toEqual([
    [],
    [],
    [],
  ]);
});

test("web searches give titles with their texts", () => {
  const found = [{ title: "Le Phare - Wiki", text: "Un film & un livre" }];
  // The second result has no text and is dropped.
  expect(
    bingSnippets(
      '<li class="b_algo" data-id="1"><h2><a href="/x">Le Phare - <b>Wiki</b></a></h2><p>Un film &amp; un livre</p></li><li class="b_algo"><h2>Sans texte</h2></li>',
    ),
  ).toEqual(found);
  expect(
    ddgSnippets(
      '<a rel="nofollow" class="result__a" href="/x">Le Phare - <b>Wiki</b></a><a class="result__url">wiki</a><a class="result__snippet" href="/x">Un film &amp; un livre</a>',
    ),
  ).toEqual(found);
});

/**
 * These can all be called with a page alone, so one test serves them.
 */
const READERS = {
  allocineHits,
  allocinePlot,
  bingSnippets,
  ddgSnippets,
  htmlText,
  pageTitle,
  pageYear,
  tmdbCastPhotos,
  tmdbCollId,
  tmdbPageHits,
  tmdbPagePlot,
  wikiPlot,
};

// A reader that searches to the end of the page from every unclosed piece would need time that
// grows with the square of its length.
test.each(Object.entries(READERS))("%s takes no longer for a page made to be slow", (_, read) => {
  for (const piece of [
    "<",
    '"',
    " ",
    "=",
    "== a\n",
    "&#1",
    "<a ",
    '<a class="',
    '<a href="/movie/1-',
    ' class="ACrA',
    '<h2 class="overview">',
    '<a class="result__a">',
    '<p class="content-txt" id="synopsis-details">',
    '<img src="/t/p/_face/',
  ]) {
    // `repeat` drops the fraction, so a page has at most 1,048,576 characters.
    const page = piece.repeat((1 << 20) / piece.length);
    const spent = cost(() => read(page));
    // The piece is passed as the message, so a failure tells which one was slow.
    expect(spent, piece).toBeLessThan(2000);
  }
});
