/*
 * Plays two search engines that answer with HTML pages of results. Both take the question from
 * `q`, look for one work that it names, and put a result for that work before fixed ones that are
 * there in any case. The text under the title comes from `about`, so both engines tell the same of
 * a work, each in its own markup.
 */
import { esc, page, type Service } from "./service";
import type { Work } from "./works";

/* Search engines, with what they tell of a page under its title. */

const about = (w: Work) =>
  `${w.title} est ${w.serie ? "une série de" : "un film sorti en"} ${w.year} avec ${w.cast[0]?.name}. ${w.plot.fr.slice(0, 160)} ...`;
/** Something is always found. */
const ELSEWHERE =
  "Horaires, tarifs et réservation en ligne dans les salles de votre région, avec les séances du jour et du lendemain.";
/**
 * The word needs a blank on both sides: "Nom série 2020" asks for a series, while a question that
 * ends in "série" counts as one for a film.
 */
const isSeries = (question: string) => / série /.test(question);

export const bing: Service = {
  hosts: ["www.bing.com"],
  routes: [
    [
      /^\/search$/,
      ({ query, named }) => {
        // A missing `q` is treated as an empty question, not as an error.
        const words = query.get("q") ?? "";
        const w = named(words, isSeries(words));
        // Stays without a value when no work was found, and `found ?? ""` then leaves its place in
        // the list empty.
        const found =
          w &&
          `<li class="b_algo"><h2><a href="https://www.bing.com/ck/a?!&amp;p=x">${esc(w.title)} - <strong>Ciné-Fiches</strong></a></h2><div class="b_caption"><p>Mar 12, 2024 · ${esc(about(w))}</p></div></li>`;
        // The last result has no text under its title, so whoever reads the page has to cope with
        // a title alone.
        return page(`<ol id="b_results">
${found ?? ""}
<li class="b_algo"><h2><a href="https://www.bing.com/ck/a?!&amp;p=y">Cinémas</a></h2><div class="b_caption"><p>${ELSEWHERE}</p></div></li>
<li class="b_algo"><h2><a href="https://www.bing.com/search?q=plus">Plus de résultats</a></h2></li>
</ol>`);
      },
    ],
  ],
};

export const duckduckgo: Service = {
  hosts: ["html.duckduckgo.com"],
  // Whoever is taken for a robot gets 202 and a riddle.
  refusal: (status) =>
    page(
      `<html><body><form id="challenge-form" action="//duckduckgo.com/anomaly.js?sv=html&amp;cc=botnet">
<div class="anomaly-modal__title">Unfortunately, bots use DuckDuckGo too.</div></form></body></html>`,
      status,
    ),
  routes: [
    [
      /^\/html\/$/,
      ({ query, named }) => {
        const words = query.get("q") ?? "";
        const w = named(words, isSeries(words));
        // The title stands in the snippet as well, in bold and followed by " : ", so the
        // description doesn't begin at the start of the snippet.
        const found =
          w &&
          `<div class="result results_links web-result "><h2 class="result__title">
<a rel="nofollow" class="result__a" href="//duckduckgo.com/l/?uddg=x">${esc(w.title)} - <b>Ciné-Fiches</b></a>
</h2><a class="result__snippet" href="//duckduckgo.com/l/?uddg=x"><b>${esc(w.title)}</b> : ${esc(about(w))}</a></div>`;
        return page(
          `<div id="links" class="results">${found ?? ""}<div class="result"><a class="result__a" href="//duckduckgo.com/l/?uddg=y">Cinémas</a> <a class="result__snippet" href="//duckduckgo.com/l/?uddg=y">${ELSEWHERE}</a></div></div>`,
        );
      },
    ],
  ],
};
