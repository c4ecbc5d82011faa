/*
 * Plays the film database out of the sample catalogue: one service gives JSON to callers with the
 * key, the other draws pictures when they are asked for. Titles found by search, number or
 * popularity are put into shape by entry, and details adds what the view of a single title needs.
 * The names of pictures tell the kind and number of a title, and the picture service takes these
 * names apart again, so both sides must change together. Gaps such as missing logos or
 * translations follow from a title's number and so stay the same on each run.
 */
import { lettering, portrait, scene } from "../provider/pictures";
import { SHORT } from "../provider/words";
import { json, picture, type Service } from "./service";
import {
  byId,
  GENRES,
  hasPhoto,
  type Person,
  people,
  type Role,
  sagaAt,
  sagaOf,
  type Work,
  work,
} from "./works";

/* The database of films that everybody asks: its interface for those who have a key, and its pictures. */

/** What the interface takes as a key. */
export const TMDB_KEY = "0123456789abcdef0123456789abcdef";

export const kindOf = (w: Work) => (w.serie ? "tv" : "movie");

// Names of pictures say what is on them.
const pictureOf = (what: string, w: Work) => `${what}${w.serie ? "S" : "F"}${w.id}`;
export const poster = (w: Work) => `${pictureOf("affiche", w)}.jpg`;
export const backdrop = (w: Work) => `${pictureOf("fond", w)}.jpg`;
/**
 * Undefined for somebody without a photo: slashed turns that into null for the interface, and the
 * site leaves the picture out.
 */
export const photo = (p: Person) => (hasPhoto(p) ? `visage${p.id}.jpg` : undefined);
/**
 * Film 42 has "titreF42_fr.png". The language is there for the name alone, as the picture service
 * draws the same lettering for each.
 */
export const logo = (w: Work, language: string) => `${pictureOf("titre", w)}_${language}.png`;
/** Some titles have a logo in English only, and some none. */
export const logos = (w: Work) => [["fr", "en"], ["en"], []][w.id % 3] as string[];
/**
 * One episode in seven has no picture. For title 10 that is episode 4, since 10 + 4 divides by 7,
 * and then episode 11.
 */
export const still = (w: Work, season: number, episode: number) =>
  (w.id + episode) % 7 ? `${pictureOf("scene", w)}_${season}_${episode}.jpg` : undefined;
/**
 * A title with an odd number has just the English trailer. With an even one the French comes
 * first, and the order matters: the title page of the site shows the first of the list.
 */
export const trailers = (w: Work): [id: string, name: string, language: "fr" | "en"][] => [
  ...(w.id % 2 ? [] : [[videoId(w, 0), "Bande-annonce officielle [VF]", "fr"] as [string, string, "fr"]]),
  [videoId(w, 2), "Official Trailer", "en"],
];

/** YouTube's number of a title's trailer: dubbed (0), with French subtitles (1) or the original (2). */
export const videoId = (w: Work, version: number) =>
  `vyn${w.serie ? "S" : "F"}${String(w.id).padStart(5, "0")}-${version}`;

const slashed = (file?: string) => (file ? `/${file}` : null);

/** A title as lists of the interface have it: films and series name the same things differently. */
const entry = (w: Work, french = true) => ({
  adult: false,
  backdrop_path: slashed(backdrop(w)),
  genre_ids: w.genres.map((g) => g.id),
  id: w.id,
  original_language: w.language,
  overview: w.plot[french ? "fr" : "en"],
  popularity: 10 + (w.id % 90),
  poster_path: slashed(poster(w)),
  vote_average: w.rating,
  vote_count: 80 + w.id,
  ...(w.serie
    ? { first_air_date: w.date, name: w.title, original_name: w.original, origin_country: ["FR"] }
    : { release_date: w.date, title: w.title, original_title: w.original, video: false }),
});
/** The numbers of the genres asked for, of which a title needs one. */
export const inGenres = (wanted: string | null) => (w: Work) =>
  !wanted || !GENRES.some((g) => wanted === String(g.id)) || w.genres.some((g) => wanted === String(g.id));

/**
 * A missing or empty name finds nobody. Without that check an empty text would fit everyone, as it
 * is part of any name.
 */
export const peopleCalled = (name: string | null) =>
  people.filter((p) => name && p.name.toLowerCase().includes(name.toLowerCase()));

/** What somebody plays in, among what is popular. */
export const playedBy = (id: number): Work[] =>
  [...popular(false), ...popular(true)].filter((w) => w.cast.some((p) => p.id === id));

/** The age from which France lets one see a title. */
const certificate = (w: Work) => ["U", "12", "U", "16", "10"][w.id % 5];

/** Every other series goes on, a week after the day on which it is asked. */
function nextEpisode(w: Work) {
  // Must agree with the status in details, where an odd number is "Ended".
  if (w.id % 2) return null;
  // Seven days in milliseconds are added, and the first ten characters of the ISO form are kept,
  // so the day is counted in UTC.
  const air = new Date(Date.now() + 7 * 86_400_000).toISOString().slice(0, 10);
  return {
    air_date: air,
    episode_number: 4,
    season_number: w.seasons,
    id: 90_000 + w.id,
    name: "Épisode 4",
    overview: "",
    show_id: w.id,
    still_path: null,
  };
}

/**
 * All results go on one page, and the page number that a caller asks for isn't read.
 */
const list = (results: unknown[]) =>
  json({ page: 1, results, total_pages: 1, total_results: results.length });

const castEntry = (p: Role, order: number) => ({
  adult: false,
  id: p.id,
  known_for_department: "Acting",
  name: p.name,
  original_name: p.name,
  profile_path: slashed(photo(p)),
  character: p.role,
  order,
});

function details(w: Work, french: boolean, more: string[]) {
  const saga = sagaOf(w);
  const { genre_ids, overview, ...told } = entry(w, french);
  // Later keys win: the series part comes after status and puts its own in place of "Released". A
  // part that wasn't asked for spreads false, which adds no keys.
  return {
    ...told,
    // Some plots wait for their translation.
    overview: french && w.id % 5 === 0 ? "" : overview,
    genres: w.genres.map(({ id, name, en }) => ({ id, name: french ? name : en })),
    homepage: "",
    status: "Released",
    tagline: "",
    ...(w.serie
      ? {
          number_of_seasons: w.seasons,
          episode_run_time: [],
          next_episode_to_air: nextEpisode(w),
          status: w.id % 2 ? "Ended" : "Returning Series",
        }
      : { belongs_to_collection: saga ? { id: saga.id, name: saga.name } : null, runtime: 90 + (w.id % 50) }),
    ...(more.includes("credits") && {
      credits: {
        cast: w.cast.map(castEntry),
        crew: [{ id: w.director.id, name: w.director.name, department: "Directing", job: "Director" }],
      },
    }),
    ...(more.includes("images") && {
      images: {
        backdrops: [],
        logos: logos(w).map((l) => ({
          aspect_ratio: 2.5,
          height: 200,
          iso_639_1: l,
          file_path: `/${logo(w, l)}`,
          vote_average: 5.3,
          vote_count: 3,
          width: 500,
        })),
        posters: [],
      },
    }),
  };
}

const NOT_FOUND = {
  status_code: 34,
  status_message: "The resource you requested could not be found.",
  success: false,
};
const REFUSED: Record<number, unknown> = {
  401: {
    status_code: 7,
    status_message: "Invalid API key: You must be granted a valid key.",
    success: false,
  },
  429: {
    success: false,
    status_code: 25,
    status_message: "Your request count (#) is over the allowed limit of (40).",
  },
};
/**
 * A status that has no body of its own gets the one for "not found", but keeps its number.
 */
const refused = (status: number) => json(REFUSED[status] ?? NOT_FOUND, status);

/**
 * A fixed choice, so that lists keep their titles and their order. Series are counted back from
 * the end: 12 is number 12 for a film and SHORT - 13 for a series.
 */
export const popular = (serie: boolean) =>
  [12, 40, 3, 77, 105, 260, 31, 8].map((n) => work(serie ? SHORT - 1 - n : n, serie));
/**
 * Looks 14, 21, 35 and 49 numbers further on among titles of the same kind, so title 10 gives 24,
 * 31, 45 and 59. Numbers that aren't found become empty lists, which flatMap drops.
 */
export const alike = (w: Work) => [2, 3, 5, 7].flatMap((k) => byId(w.id + k * 7, w.serie) ?? []);

/**
 * The key check must stay the first route: with the right key it returns nothing, and the call
 * goes on to the route that really answers. Further down, the 401 would come too late.
 */
export const api: Service = {
  hosts: ["api.themoviedb.org"],
  refusal: refused,
  routes: [
    // Nothing is told without the key.
    [/^\/3\//, ({ query }) => (query.get("api_key") === TMDB_KEY ? undefined : refused(401))],
    [/^\/3\/configuration$/, () => json({ images: { secure_base_url: "https://image.tmdb.org/t/p/" } })],
    [
      /^\/3\/search\/(movie|tv)$/,
      ({ query: q, search }, kind) => {
        const year = Number(q.get("year") ?? q.get("first_air_date_year") ?? 0);
        // Handing entry itself to map would pass the index as its second argument, and the first
        // title, at index 0, would get its English plot.
        return list(search(q.get("query") ?? "", kind === "tv", year).map((w) => entry(w)));
      },
    ],
    [
      /^\/3\/search\/person$/,
      ({ query: q }) =>
        list(
          peopleCalled(q.get("query")).map(({ id, name }) => ({
            id,
            name,
            original_name: name,
            known_for: [],
          })),
        ),
    ],
    [
      /^\/3\/person\/(\d+)\/combined_credits$/,
      (_, id) => {
        // Somebody unknown gets an empty cast here, not a 404.
        return json({
          cast: playedBy(Number(id)).map((w) => ({ ...entry(w), media_type: kindOf(w) })),
          crew: [],
          id: Number(id),
        });
      },
    ],
    [
      /^\/3\/collection\/(\d+)$/,
      (_, id) => {
        const saga = sagaAt(Number(id));
        return saga && json({ id: saga.id, name: saga.name, parts: saga.parts.map((w) => entry(w)) });
      },
    ],
    [
      /^\/3\/(?:discover|trending)\/(movie|tv)/,
      ({ query: q }, kind) =>
        list(
          popular(kind === "tv")
            .filter(inGenres(q.get("with_genres")))
            .map((w) => ({ ...entry(w), media_type: kind })),
        ),
    ],
    [
      /^\/3\/(movie|tv)\/(\d+)(?:\/(\w+))?$/,
      ({ query: q }, kind, id, what) => {
        const w = byId(Number(id), kind === "tv");
        const language = q.get("language") ?? "en-US";
        // Returning nothing ends in the 404 of usual. So does a last part of the path that none of
        // the lines below knows.
        if (!w) return;
        if (what === "recommendations") return list(alike(w).map((one) => entry(one)));
        if (what === "release_dates")
          return json({
            id: w.id,
            results: [{ iso_3166_1: "FR", release_dates: [{ certification: certificate(w), type: 3 }] }],
          });
        if (what === "content_ratings")
          return json({ id: w.id, results: [{ iso_3166_1: "FR", rating: certificate(w) }] });
        if (what === "videos")
          return json({
            id: w.id,
            results: trailers(w)
              .filter((t) => language.startsWith(t[2]))
              .map(([key, name, l]) => ({
                iso_639_1: l,
                key,
                name,
                site: "YouTube",
                type: "Trailer",
                official: true,
              })),
          });
        if (!what)
          return json(details(w, language.startsWith("fr"), (q.get("append_to_response") ?? "").split(",")));
      },
    ],
  ],
};

/** How tall a picture is, for its width, when its size doesn't say it. */
const SHAPES: Record<string, number> = { affiche: 1.5, fond: 9 / 16, scene: 9 / 16, visage: 1.5 };

export const pictures: Service = {
  hosts: ["image.tmdb.org", "media.themoviedb.org"],
  routes: [
    [
      /^\/t\/p\/(?:w(\d+)(?:_and_h(\d+)\w*)?|original)\/([a-z]+)([FS]?)(\d+)(\w*)\.\w+$/,
      (_, width, height, what = "", kind, id, more) => {
        // "original" names no width and gets the cap of 1280.
        const w = Math.min(1280, Number(width ?? 1280));
        // A height in the size wins, as in "w94_and_h141_face". Otherwise the shape gives it: a
        // poster at "w500" is 500 * 1.5 = 750 tall.
        const h = Number(height) || Math.round(w * (SHAPES[what] ?? 1));
        // For a face this looks up a film with the person's number, but the result isn't used, as
        // portrait goes by the number alone. A title that isn't found is still drawn, with seed 0
        // and an empty title.
        const { n: seed = 0, title = "" } = byId(Number(id), kind === "S") ?? {};
        if (what === "affiche") return picture(scene(seed, w, h, title));
        if (what === "fond") return picture(scene(seed, w, Math.min(h, 720)));
        // Episodes of a title need different seeds. For "_1_4" the length 4 and the last digit 4
        // add 8 to a hundred times the title's seed.
        if (what === "scene") return picture(scene(seed * 100 + more.length + Number(more.slice(-1)), w, h));
        if (what === "visage") return picture(portrait(Number(id), w, h));
        if (what === "titre") return picture(lettering(seed, w, title));
      },
    ],
  ],
};
