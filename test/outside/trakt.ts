/*
 * Plays a service that keeps watched titles, in memory: one host serves the watchlist and takes
 * the history, the other hands out tokens. They are tied by the sets in this module, since token()
 * records what the sign-in host issues and the /sync/ check accepts only what is recorded there.
 * Guards stand first among the routes and return undefined to let a request go on, so a request
 * without the right headers gets its 403 before its token matters.
 */
import { type Call, json, page, type Reply, type Service } from "./service";
import { type Work, work } from "./works";

/* Where people keep what they watched. A code counts as typed at once, unless the test has it refused for a while. */

/** The user's application, as he registered it. */
export const TRAKT_APP = { id: "vyn-essai", secret: "secret-essai" };

/** What it wants to see of every request: a guard before it turns all others away. */
const GUARD = page(
  `<!DOCTYPE html><html lang="en-US"><head><title>Access denied</title></head><body></body></html>`,
  403,
);
const nothing = (status: number): Reply => ({ body: "", type: "application/json", status });

const SAID: Record<number, Reply> = {
  400: nothing(400),
  429: { body: "error code: 1015", type: "text/plain", status: 429, headers: { "retry-after": "143" } },
};
/**
 * A status without an entry in SAID gets an empty body: 503 becomes nothing(503).
 */
const refusal = (status: number) => SAID[status] ?? nothing(status);

const DAY = 86_400;
/**
 * Shared by device codes and tokens, so a first sign-in takes 1 for `appareil-1` and then 2 for
 * `acces-2` and `suite-2`. Don't expect tokens to start at 1.
 */
let made = 0;
/**
 * Entries are only ever added here, so a renewal leaves the earlier access token working.
 */
const accesses = new Set<string>();
/** Each works once. */
const renewals = new Set<string>();

function token(): Reply {
  const n = ++made;
  accesses.add(`acces-${n}`);
  renewals.add(`suite-${n}`);
  return json({
    access_token: `acces-${n}`,
    token_type: "bearer",
    expires_in: DAY,
    refresh_token: `suite-${n}`,
    scope: "public",
    created_at: Math.floor(Date.now() / 1000),
  });
}

/**
 * An empty body reads as an empty object: its fields are then undefined and fail the checks that
 * follow, instead of the parse failing.
 */
const told = ({ body }: Call) => JSON.parse(body || "{}");
const isApp = (about: Record<string, unknown>) =>
  about["client_id"] === TRAKT_APP.id && about["client_secret"] === TRAKT_APP.secret;

/** Undefined when the request may pass. */
function guard({ headers }: Call): Reply | undefined {
  if (!headers["user-agent"]) return GUARD;
  const own = headers["trakt-api-version"] === "2" && headers["trakt-api-key"] === TRAKT_APP.id;
  return own ? undefined : nothing(403);
}

const MOST = 250;

/**
 * The details stand under a key that repeats `type`. Ranks start at 1, so the ninth title is the
 * first without a year (9 % 9 is 0). `tmdb` carries the work's own number, which links the entry
 * to the other services.
 */
const entry = (w: Work, rank: number) => ({
  rank,
  id: 5000 + rank,
  listed_at: "2026-03-01T20:15:00.000Z",
  notes: null,
  type: w.serie ? "show" : "movie",
  [w.serie ? "show" : "movie"]: {
    title: w.original,
    // What isn't out yet has none.
    year: rank % 9 ? w.year : null,
    ids: { trakt: rank, slug: `titre-${rank}`, imdb: null, tmdb: w.id },
  },
});

/** How many titles the user wants to watch: more than one page of films. */
export const WANTED = { movies: 130, shows: 4 };

/**
 * With no limit given, the 130 films make two pages: page 2 is slice(100, 200), which holds the
 * last 30. A page past the end is an empty list with the same totals.
 */
function watchlist({ query }: Call, part: keyof typeof WANTED): Reply {
  // A missing, unreadable or zero limit becomes 100, because Number gives 0 or NaN for them. One
  // of 1000 is cut to 250, and the header tells the limit really used.
  const limit = Math.min(MOST, Number(query.get("limit")) || 100);
  const at = Number(query.get("page")) || 1;
  const all = Array.from({ length: WANTED[part] }, (_, n) => entry(work(n, part === "shows"), n + 1));
  return {
    ...json(all.slice((at - 1) * limit, at * limit)),
    headers: {
      "x-pagination-page": String(at),
      "x-pagination-limit": String(limit),
      "x-pagination-page-count": String(Math.ceil(all.length / limit)),
      "x-pagination-item-count": String(all.length),
    },
  };
}

interface Seen {
  movies?: { title: string }[];
  shows?: { seasons: { episodes: unknown[] }[] }[];
}

export const trakt: Service = {
  hosts: ["api.trakt.tv"],
  refusal,
  routes: [
    [/./, guard],
    [
      /^\/sync\//,
      ({ headers }) =>
        accesses.has(String(headers.authorization).replace("Bearer ", "")) ? undefined : nothing(401),
    ],
    [/^\/sync\/watchlist\/(movies|shows)$/, (call, part) => watchlist(call, part as keyof typeof WANTED)],
    [
      /^\/sync\/history$/,
      (call) => {
        // Nothing is stored: the answer only counts what was sent, and a title sent twice counts
        // twice. A list left out counts as empty.
        const { movies = [], shows = [] }: Seen = told(call);
        // Episodes are counted through their seasons: a show with seasons of 3 and 2 episodes adds
        // 5.
        const episodes = shows.flatMap((s) => s.seasons).reduce((n, s) => n + s.episodes.length, 0);
        const none = { movies: 0, episodes: 0 };
        return json(
          {
            added: { movies: movies.length, episodes },
            updated: none,
            not_found: { movies: [], shows: [], seasons: [], episodes: [] },
          },
          201,
        );
      },
    ],
  ],
};

export const traktSignIn: Service = {
  hosts: ["auth.trakt.tv"],
  refusal,
  routes: [
    [/./, guard],
    [
      /^\/oauth\/device\/code$/,
      () =>
        json({
          device_code: `appareil-${++made}`,
          user_code: "7KDP42QX",
          verification_url: "https://trakt.tv/activate",
          expires_in: 600,
          interval: 5,
        }),
    ],
    [
      /^\/oauth\/device\/token$/,
      (call) => {
        const about = told(call);
        // A missing code is tested as the text "undefined", so it fails the pattern and gets the
        // 404 too.
        return isApp(about) && /^appareil-/.test(about.code) ? token() : nothing(404);
      },
    ],
    [
      /^\/oauth\/token$/,
      (call) => {
        const about = told(call);
        // delete() is true only if the entry was there, so one step both checks the token and uses
        // it up. The application is tested first: a wrong secret doesn't cost the user his
        // renewal.
        if (isApp(about) && renewals.delete(about.refresh_token)) return token();
        return json({ error: "invalid_grant", error_description: "The grant was used or revoked." }, 400);
      },
    ],
  ],
};
