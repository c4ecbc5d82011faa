/*
 * Follows a trailer from the clues to the final list: matching titles, ranking videos, wording
 * queries, reading TMDB's pages, then whole searches and captions. Small builders make the videos
 * and markup, and the searches get their downloads as functions, so nothing here needs the
 * network. `LOG` is shared by the searches and therefore emptied before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { cost } from "../../../test/cost";
import type { VideoHit, VideoSearch } from "../types/host";
import {
  bestHit,
  ccChoose,
  ccTrackFor,
  findTrailers,
  isVF,
  LOG,
  provHints,
  rankYoutube,
  type TrailerSearch,
  tmdbOrigTitle,
  tmdbPlayTrailer,
  tmdbVideos,
  ytQueries,
} from "./trailer";

/** A video's number, made from a short name. */
const vid = (name: string) => name.padEnd(11, "_");
const video = (name: string, title: string): VideoHit => ({ id: vid(name), title });

// What titles tell

test.each([
  [
    "Dune",
    "1984",
    [
      ["Dune", "2021"],
      ["Dune", "1984"],
    ],
    1,
  ],
  ["The Storm", "", [["Heart of the Storm", ""]], undefined],
  ["Le", "", [["Le", ""]], undefined],
  [
    "Dune",
    "2021",
    [
      ["Dune", "1984"],
      ["Dune : deuxième partie", "2021"],
    ],
    0,
  ],
])("%s (%s) is found among %j", (title, year, list, at) => {
  // Ids are positions in the list, so `at` names the expected row. The rows show that the year
  // decides between equal titles, that an equal title beats a longer one with the right year, and
  // that "Le" alone is too little to match even itself.
  const hits = (list as string[][]).map(([t = "", y = ""], i) => ({ id: String(i), title: t, year: y }));
  expect(bestHit(hits, title, year)?.id).toBe(at === undefined ? undefined : String(at));
});

// The year may be one off, as 2020 for 2021, but 1984 for 2021 is refused; 0 stands for a year
// that isn't known. A season in the title rules a video out for a film, not for a series.
test.each<[string, string, number, boolean, boolean]>([
  ["Dune - Bande-annonce VF (2021)", "Dune", 2021, false, true],
  ["Dune Trailer Reaction", "Dune", 2021, false, false],
  ["Dune Teaser (1984)", "Dune", 2021, false, false],
  ["Dune, la critique de la bande-annonce", "Dune", 0, false, false],
  ["Twilight : Éclipse - Bande annonce", "Twilight Éclipse", 2010, false, true],
  ["Lupin Saison 2 bande annonce", "Lupin", 0, false, false],
  ["Lupin Saison 2 bande annonce", "Lupin", 0, true, true],
  ["La Nuit du phare perdu - trailer", "La Nuit du phare", 0, false, true],
  ["Le Phare - trailer", "La Nuit du phare", 0, false, false],
  ["Le phare perdu du nord - trailer 2020", "Le phare perdu ailleurs", 2021, false, true],
])("« %s » as a trailer of %s (%d, series: %s): %s", (found, title, year, serie, is) => {
  expect(rankYoutube([video("a", found)], title, year, serie)).toHaveLength(is ? 1 : 0);
});

test("dubbed trailers come before those with subtitles, then the original ones, each once", () => {
  const list = [
    video("en", "Dune Official Trailer"),
    video("vost", "Dune - Bande-annonce VOSTFR"),
    video("tease", "Dune - Teaser VF"),
    video("vf", "Dune - Bande-annonce VF"),
    video("vf", "Dune - Bande-annonce VF"),
    video("year", "Dune - Bande-annonce (2021)"),
  ];
  // The French trailer that names the right year leads even the one marked VF, and a dubbed teaser
  // still comes before a trailer with subtitles. The second "vf" is dropped.
  expect(rankYoutube(list, "Dune", 2021, false).map((v) => v.id)).toEqual(
    ["year", "vf", "tease", "vost", "en"].map(vid),
  );
  // "VOSTFR" holds the letters of other marks but means subtitles, so it must not pass for dubbed.
  expect(
    ["Bande-annonce VFF", "Version française", "Bande-annonce VOSTFR"].map((title) => isVF({ title })),
  ).toEqual([true, true, false]);
});

test("the trailers' site is asked in the viewer's language first, then by the original title", () => {
  const texts = (...a: Parameters<typeof ytQueries>) => ytQueries(...a).map(({ q }) => q);
  expect(texts("Lupin", "2021", true)).toEqual([
    "Lupin 2021 série bande annonce vf",
    "Lupin série bande annonce",
    "Lupin 2021 série bande annonce vostfr",
    "Lupin 2021 series official trailer",
  ]);
  // An original title adds two queries. The short one stands second, so it still has a place when
  // only the first few are sent.
  expect(texts("Le Phare", "2023", false, "The Lighthouse")).toEqual([
    "Le Phare 2023 bande annonce vf",
    "The Lighthouse trailer",
    "Le Phare bande annonce",
    "Le Phare 2023 bande annonce vostfr",
    "Le Phare 2023 official trailer",
    "The Lighthouse 2023 trailer",
  ]);
});

// Rows give just the hints that differ from empty. An id has eleven characters, so the one with
// twelve is refused, and a `tmdb_id` must be a number other than 0. When `youtube_trailer` is
// null, `trailer` is read instead.
test.each([
  [{ youtube_trailer: "https://youtu.be/abcdefghi-_?t=3" }, { ytId: "abcdefghi-_" }],
  [{ trailer: "https://www.youtube.com/watch?v=abcdefghi-_&x=1" }, { ytId: "abcdefghi-_" }],
  [{ youtube_trailer: null, trailer: " abcdefghi-_ " }, { ytId: "abcdefghi-_" }],
  [{ trailer: "abcdefghi-_x", tmdb_id: "12ab", o_name: "X" }, {}],
  [{ tmdb_id: 0 }, {}],
  [
    { tmdb_id: 603, o_name: "The Lighthouse" },
    { tmdbId: "603", orig: "The Lighthouse" },
  ],
  [null, {}],
])("a provider's sheet %j hints at %j", (info, hints) =>
  expect(provHints(info)).toEqual({ ytId: "", tmdbId: "", orig: "", ...hints }),
);

// TMDB's pages

const link = (name: string, title: string, cls = "no_click play_trailer") =>
  `<a class="${cls}" href="#" data-site="YouTube" data-id="${vid(name)}" data-title="${title}"><span></span></a>`;

test("videos and the original title are read from TMDB's pages", () => {
  // The same id comes twice, and the first title wins; the Vimeo link must be passed over although
  // it is built alike.
  const page = `${link("a", "L&#39;aube &amp; la nuit")}${link("a", "Encore")}<a data-site="Vimeo" data-id="${vid("v")}" data-title="x"></a>`;
  expect(tmdbVideos(page)).toEqual([video("a", "L'aube & la nuit")]);
  // The class `play_trailer` marks the link to take, not its place on the page. An empty title
  // becomes "Bande-annonce".
  expect([tmdbPlayTrailer(link("x", "Making of", "card") + link("b", "")), tmdbPlayTrailer(null)]).toEqual([
    video("b", "Bande-annonce"),
    null,
  ]);
  // Here the link itself has no telling class: the play icon inside it marks the trailer.
  const older = link("o", "Ancienne", "card").replace("<span>", '<span class="glyphicons play">');
  expect(tmdbPlayTrailer(link("x", "Making of", "card") + older)).toEqual(video("o", "Ancienne"));
  const labels = ["<strong><bdi>Titre d&#39;origine</bdi></strong> ", "<b>Original Name</b>"];
  expect(labels.map((l) => tmdbOrigTitle(`<p>${l}The &amp; Lighthouse</p>`))).toEqual([
    "The & Lighthouse",
    "The & Lighthouse",
  ]);
  // Beginnings that are never completed, repeated to about a million characters. A pattern that
  // searched the rest of the page again from each of them would take time that grows with the
  // square of the length.
  for (const piece of [
    "<",
    '"',
    " ",
    "titre d'origine",
    "<a data-site=",
    '<a data-site="YouTube" data-id="',
  ]) {
    const page = piece.repeat((1 << 20) / piece.length);
    for (const read of [tmdbVideos, tmdbPlayTrailer, tmdbOrigTitle]) {
      const spent = cost(() => read(page));
      // The piece is given as the message, so a failure tells which text was slow.
      expect(spent, piece).toBeLessThan(2000);
    }
  }
});

// The whole search

const SITE = "https://www.themoviedb.org";
/**
 * The second span holds the original title in brackets, from which the search learns "The
 * Lighthouse".
 */
const heading = (path: string, name: string, year: string) =>
  `<a href="${path}?language=fr-FR"><h2><span>${name}</span><span> (The Lighthouse)</span></h2></a><span class="release_date">${year}</span>`;

/** Pages by their path and tab, as TMDB would give them; all others fail. */
const pages = (known: Record<string, string>) => async (url: string) => {
  const { origin, pathname, searchParams: q } = new URL(url);
  const tab = q.get("active_nav_item");
  // A page with a tab is known by path, tab and language, as in "/movie/7/videos Trailers fr-FR";
  // without a tab the language is left out of the key.
  const page = known[`${pathname}${tab ? ` ${tab} ${q.get("language")}` : ""}`];
  if (origin !== SITE || page === undefined) throw new Error("HTTP 404");
  return page;
};

/**
 * Shortens each trailer to source, language and id without its padding, "yt fr dub" for instance.
 * `orig` is a property of the list itself, so it is returned beside it.
 */
const found = async (o: Partial<TrailerSearch>) => {
  const list = await findTrailers({ title: "Le Phare", year: "2019", serie: false, ...o });
  return [list.map((t) => `${t.src} ${t.lang} ${t.id.replace(/_+$/, "")}`), list.orig];
};

beforeEach(() => {
  LOG.length = 0;
});

test("without a key: TMDB's pages, completed by the trailers' site, and the provider's own last", async () => {
  // Two films have the same name; the year 2019 must lead to number 7, the only one whose videos
  // are known here.
  const getText = pages({
    "/search/movie": `${heading("/movie/1-far", "Le Phare", "1950")}${heading("/movie/7-the-lighthouse", "Le Phare", "2019")}`,
    "/movie/7/videos Trailers fr-FR": link("sub", "Bande-annonce VOST"),
    "/movie/7/videos Trailers en-US": link("eng", "Official Trailer"),
  });
  const yt = vi.fn(async ({ qs }: VideoSearch) =>
    qs.length ? [video("us", "The Lighthouse Trailer"), video("dub", "Le Phare - Bande-annonce VF")] : [],
  );
  // Language goes before source: the dubbed video from the trailers' site passes TMDB's subtitled
  // one, and TMDB leads among the English ones.
  expect(await found({ getText, yt, hint: { ytId: vid("own"), tmdbId: "", orig: "" } })).toEqual([
    ["yt fr dub", "tmdb fr sub", "tmdb en eng", "yt en us", "prov vo own"],
    "The Lighthouse",
  ]);
  // One call with three queries, not three calls.
  expect(yt.mock.calls.map(([{ qs }]) => qs.length)).toEqual([3]);
  expect(LOG).toMatchObject([{ title: "Le Phare", orig: "The Lighthouse", n: 2, kept: 2, tmdb: 2, why: "" }]);
});

test("with a key: TMDB's interface; a dubbed trailer is enough", async () => {
  // The search is found by its path alone and the videos by path and language. English videos
  // aren't among the answers, so asking for them would be rejected.
  const answers: Record<string, unknown> = {
    "/3/search/tv": {
      results: [{ id: 9, name: "Le Phare", original_name: "灯台", first_air_date: "2019-01-02" }],
    },
    "/3/tv/9/videos fr-FR": {
      results: [
        { site: "YouTube", type: "Clip", key: vid("clip"), name: "Extrait" },
        { site: "YouTube", type: "Teaser", key: vid("vf"), name: "Teaser VF" },
        { site: "YouTube", type: "Trailer", key: vid("fr"), name: "Bande-annonce" },
      ],
    },
  };
  const getJson = async (url: string) => {
    const { pathname, searchParams: q } = new URL(url);
    return (
      answers[pathname] ??
      answers[`${pathname} ${q.get("language")}`] ??
      Promise.reject(new Error("HTTP 404"))
    );
  };
  const yt = vi.fn();
  // The clip is left out, and the teaser marked VF comes before the trailer that doesn't say so.
  // The original name in Japanese script isn't passed on.
  expect(await found({ serie: true, key: "k", getJson, yt })).toEqual([["tmdb fr vf", "tmdb fr fr"], ""]);
  expect(yt).not.toHaveBeenCalled();
});

test("whatever fails, the search ends, says why, and never tells the key", async () => {
  // The message repeats the address, as a real error may, so a key in it could reach the log
  // through `why`.
  const fail = async (url: string) => {
    throw new Error(`failed: ${url}`);
  };
  const yt = async () => {
    throw new Error("HTTP 429");
  };
  const hint = { ytId: vid("own"), tmdbId: "", orig: "The Lighthouse" };
  expect(await found({ key: "secret", getJson: fail, getText: fail, yt, hint })).toEqual([
    ["prov vo own"],
    "The Lighthouse",
  ]);
  await found({ key: "secret", getJson: fail });
  // Two searches for the same title leave a single entry.
  expect(LOG).toHaveLength(1);
  expect(LOG[0]?.why).toMatch(/^TMDB : failed/);
  expect(JSON.stringify(LOG)).not.toContain("secret");

  vi.useFakeTimers();
  // The search starts while the clock is faked, so the waits in it pass with the 900 ms below
  // instead of in real time.
  const down = found({ getText: fail });
  await vi.advanceTimersByTimeAsync(900);
  vi.useRealTimers();
  expect([await down, LOG[0]?.why]).toEqual([[[], ""], "TMDB injoignable"]);
});

test("a doubtful trailer is better than none, and worse than any other", async () => {
  const list = [video("odd", "La nuit du phare - scène et trailer")];
  const yt = vi.fn(async () => list);
  // The title lacks "bleu" and speaks of a scene, yet it is given, as nothing better was found.
  expect(await found({ title: "Nuit phare bleu", year: "", yt })).toEqual([["yt en odd"], ""]);
  expect(yt).toHaveBeenCalledTimes(2);
  // The known id leads straight to the film's page; a search page would fail here. With a trailer
  // from there, the doubtful one is left out.
  expect(
    await found({
      title: "Nuit phare bleu",
      year: "",
      yt,
      hint: { ytId: "", tmdbId: "7", orig: "" },
      getText: pages({ "/movie/7": link("tm", "Trailer") }),
    }),
  ).toEqual([["tmdb vo tm"], ""]);
});

// Captions

test.each([
  ["en fr*", null],
  ["pt*", "pt > fr"],
  ["en* pt", "pt > fr"],
  ["en fr-CA", "fr-CA"],
  ["", null],
])("of the captions « %s » French ones are made from « %s »", (tracks, chosen) => {
  // An asterisk marks captions made by speech recognition. French ones of either kind need no
  // translation, and among foreign ones written captions go before recognised ones: "en* pt" takes
  // "pt".
  const choice = ccChoose(tracks.split(" ").map((t) => ({ lc: t.replace("*", ""), asr: t.endsWith("*") })));
  const told = choice && `${choice.languageCode}${choice.translationLanguage ? " > fr" : ""}`;
  expect(told).toBe(chosen);
});

test("a video's captions are asked for once, also when that fails", async () => {
  // Without `ytcc` there is no answer, and that must not be remembered: "a" is asked for again
  // below and then has its track.
  expect(await ccTrackFor("a")).toBeUndefined();
  const ytcc = vi.fn(async (id: string) => {
    if (id === "b") throw new Error("HTTP 429");
    return [{ lc: "fr", asr: false }];
  });
  vi.stubGlobal("ytcc", ytcc);
  expect(await Promise.all(["a", "a", "b", "b"].map(ccTrackFor))).toEqual([
    { languageCode: "fr" },
    { languageCode: "fr" },
    undefined,
    undefined,
  ]);
  // Four requests for two videos make two calls; the failure of "b" is shared like an answer.
  expect(ytcc).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});
