/*
 * Plays services that describe the same works and people in different shapes of JSON, and one that
 * draws portraits. The shop and the guide answer a search in one step. The encyclopedia takes two:
 * a search yields page numbers, and a second request turns one into an article. Its answers about
 * people hold picture addresses that `commons` serves, so the file names written in `portraits`
 * must fit the pattern of that route.
 */
import { portrait } from "../provider/pictures";
import { json, picture, type Service } from "./service";
import { byId, hasPhoto, people, type Work } from "./works";

/* Services that tell plots in JSON: a shop, an encyclopedia and a guide of series. */

/** The shop sells every third title only, and series by the season. */
const sold = (w: Work) => w.id % 3 === 0;

export const itunes: Service = {
  hosts: ["itunes.apple.com"],
  routes: [
    [
      /^\/search$/,
      ({ query: q, search }) => {
        const serie = q.get("media") === "tvShow";
        // Titles whose id isn't divisible by 3 drop out, so an empty list can also mean that the
        // work exists but isn't sold. For films `collectionName` is undefined, and
        // `JSON.stringify` leaves it out.
        const results = search(q.get("term") ?? "", serie)
          .filter(sold)
          .map((w) => ({
            ...(serie
              ? { wrapperType: "collection", collectionType: "TV Season" }
              : { wrapperType: "track", kind: "feature-movie", trackName: w.title }),
            artistName: w.director.name,
            collectionName: serie ? `${w.title}, Saison 1` : undefined,
            releaseDate: `${w.date}T07:00:00Z`,
            country: "FRA",
            primaryGenreName: w.genres[0]?.name,
            shortDescription: `${w.plot.fr.slice(0, 90)}…`,
            longDescription: w.plot.fr,
          }));
        // The real answers begin with blank lines too.
        const text = JSON.stringify({ resultCount: results.length, results }, null, 1);
        // The content type is that of a script and blank lines come first, but JSON parsers skip
        // such white space.
        return { body: `\n\n\n${text}`, type: "text/javascript; charset=utf-8" };
      },
    ],
  ],
};

/**
 * The order matters, because `knows` compares positions. Except for id 509, an actor with an even
 * id is known in "fr" alone, one with an odd id in "fr" and "en".
 */
const LANGUAGES = ["fr", "en", "pt", "es", "it", "de"];
const tongue = (host: string) => host.slice(0, 2);
/** Which encyclopedias know an actor: most the French one, and one only the German one. */
const knows = (language: string, id: number) =>
  id === 509 ? language === "de" : LANGUAGES.indexOf(language) <= id % 2;

/**
 * Packs id and kind into one number, as a film and a series may share an id: film 7 becomes 14,
 * series 7 becomes 15. The extracts request below unpacks it.
 */
const pageId = (w: Work) => w.id * 2 + Number(w.serie);
/**
 * Languages other than French get the original title and English words.
 */
const heading = (w: Work, french: boolean) =>
  `${french ? w.title : w.original} (${w.serie ? (french ? "série télévisée" : "TV series") : "film"})`;

/**
 * The plot ends where the next "==" heading begins. That is "Fiche technique" in French but "Cast"
 * in English, so a reader can't count on one fixed heading after it.
 */
function article(w: Work, french: boolean): string {
  const name = french ? w.title : w.original;
  return french
    ? `${name} est ${w.serie ? "une série télévisée créée" : "un film réalisé"} par ${w.director.name}, ${w.serie ? "diffusée" : "sorti"} en ${w.year}.\n\n\n== Synopsis ==\n${w.plot.fr}\n\n\n== Fiche technique ==\nTitre original : ${w.original}\n\n\n== Distribution ==\n${w.cast.map((p) => `${p.name} : ${p.role}`).join("\n")}`
    : `${name} is a ${w.year} ${w.serie ? "television series" : "film"} by ${w.director.name}.\n\n\n== Plot ==\n${w.plot.en}\n\n\n== Cast ==\n${w.cast.map((p) => `${p.name} as ${p.role}`).join("\n")}`;
}

/** Pictures of people, by the names of their pages. One of them is written about under another name. */
function portraits(language: string, titles: string[]) {
  const redirects = titles
    .filter((t) => t === "Nora Benzine")
    .map((from) => ({ from, to: `${from} (actrice)` }));
  const pages = titles.map((name, i) => {
    // Looked up by the name that was asked for, since the people don't carry the title to which a
    // redirect leads.
    const found = people.find((p) => p.name === name);
    const title = redirects.find((r) => r.from === name)?.to ?? name;
    // Missing pages get negative keys by their position in the question: the third title, if
    // missing, is "-3".
    if (!found || !knows(language, found.id)) return [String(-1 - i), { ns: 0, title, missing: "" }];
    const source = `https://upload.wikimedia.org/wikipedia/commons/thumb/0/00/P${found.id}.jpg/200px-P${found.id}.jpg`;
    return [
      String(found.id),
      {
        pageid: found.id,
        ns: 0,
        title,
        ...(hasPhoto(found) && { thumbnail: { source, width: 200, height: 267 } }),
        description: language === "de" ? "deutsche Schauspielerin" : "acteur ou actrice de cinéma",
      },
    ];
  });
  // Keys that are whole numbers from 0 up come first in an object, in rising order, so the pages
  // needn't follow the order of the titles. They have to be matched by title, by way of
  // `redirects` where there is one.
  return { ...(redirects.length && { redirects }), pages: Object.fromEntries(pages) };
}

export const wikipedia: Service = {
  hosts: LANGUAGES.map((l) => `${l}.wikipedia.org`),
  routes: [
    [
      /^\/w\/api\.php$/,
      ({ host, query: q, named, search }) => {
        const french = tongue(host) === "fr";
        if (q.get("list") === "search") {
          const words = q.get("srsearch") ?? "";
          // The kind is recognised by the words that the headings use too. Without them the search
          // is for a film.
          const serie = /série télévisée|TV series/.test(words);
          const best = named(words, serie);
          // The work that the words name comes first, followed by others that its title finds. It
          // is filtered out of those so that it isn't listed twice.
          const found = best ? [best, ...search(best.title, serie).filter((w) => w.id !== best.id)] : [];
          const hits = found.map((w) => ({
            ns: 0,
            title: heading(w, french),
            pageid: pageId(w),
            snippet: `<span class="searchmatch">${w.title}</span> …`,
          }));
          return json({ batchcomplete: "", query: { searchinfo: { totalhits: hits.length }, search: hits } });
        }
        if (q.get("prop") === "extracts") {
          const id = Number(q.get("pageids"));
          // Undoes `pageId`: 15 >> 1 is 7, and the odd number says series; 14 gives film 7.
          const w = byId(id >> 1, id % 2 === 1);
          const page = w
            ? { pageid: id, ns: 0, title: heading(w, french), extract: article(w, french) }
            : { missing: "" };
          return json({ batchcomplete: "", query: { pages: { [id]: page } } });
        }
        // Further properties may follow in the same parameter, as in "pageimages|description", so
        // the beginning decides.
        if (q.get("prop")?.startsWith("pageimages"))
          return json({
            batchcomplete: "",
            query: portraits(tongue(host), (q.get("titles") ?? "").split("|")),
          });
      },
    ],
  ],
};

/**
 * The width comes from the file name, while the height stays 267, as `portraits` states it for a
 * width of 200. "200px-P12.jpg" draws portrait 52.
 */
export const commons: Service = {
  hosts: ["upload.wikimedia.org"],
  routes: [
    [/\/(\d+)px-P(\d+)\.jpg$/, (_, width, id) => picture(portrait(Number(id) + 40, Number(width), 267))],
  ],
};

/**
 * The first hit alone has a summary and a rating. Later ones carry null there, which a reader must
 * accept, and their score falls by 0.1 each: 0.9, 0.8, 0.7.
 */
export const tvmaze: Service = {
  hosts: ["api.tvmaze.com"],
  routes: [
    [
      /^\/search\/shows$/,
      ({ query, search }) =>
        json(
          search(query.get("q") ?? "", true).map((w, i) => ({
            score: 0.9 - i / 10,
            show: {
              id: w.id,
              name: w.title,
              language: w.language === "fr" ? "French" : "English",
              genres: w.genres.map((g) => g.en),
              premiered: w.date,
              rating: { average: i ? null : w.rating },
              image: null,
              summary: i ? null : `<p>${w.plot.en}</p>`,
            },
          })),
        ),
    ],
  ],
};
