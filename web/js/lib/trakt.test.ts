/*
 * Runs the Trakt client against a simulated outside world that is started once and shared by the
 * tests. Each test gets a visit of its own, so the failures it orders and the requests it reads
 * back belong to that visit. Tests that need an access first go through the device sign-in, then
 * call the client with the resulting configuration. Names, refusals, renewal, the history sent and
 * the watchlist are covered in turn.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Outside, startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { TRAKT_APP, WANTED } from "../../../test/outside/trakt";
import {
  addHistory,
  deviceCode,
  pollToken,
  seenOf,
  type TraktConfig,
  type TraktRequest,
  type TraktSeen,
  type TraktToken,
  token,
  watchlist,
} from "./trakt";
import { HOUR } from "./units";

const { id, secret } = TRAKT_APP;
const save = vi.fn<(token: TraktToken) => void>();

let outside: Outside;
let world: Visit;
let n = 0;
/**
 * Reads `world` at the moment of the call, so this one function serves whichever visit the current
 * test has.
 */
const req: TraktRequest = (method, url, headers, body) => world.webReq({ method, url, headers, body });

beforeAll(async () => {
  outside = await startOutside({ control: true });
  // Vitest runs a function returned from here once the tests are over.
  return () => outside.close();
});
beforeEach(() => {
  world = visit(outside, `trakt${++n}`);
  // The mock is shared, and the renewal test compares its whole list of calls.
  save.mockClear();
});
afterEach(() => vi.useRealTimers());

async function signedIn(): Promise<TraktConfig> {
  const { device_code } = await deviceCode(req, id);
  return { id, sec: secret, t: await pollToken(req, id, secret, device_code) };
}

// A year counts only at the very end: with "[4K]" after it, it is dropped from the title but not
// told. A name that is nothing but a number stays a title, and "Cap 2050 (2017)" loses only the
// last number.
test.each([
  ["FR - Dune (2021)", "Dune", "2021"],
  ["FR| Dune [MULTI] (2021)", "Dune", "2021"],
  ["Dune 2021", "Dune", "2021"],
  ["Dune [2021]", "Dune", "2021"],
  ["FR - Dune (2021) [4K]", "Dune", ""],
  ["Dune", "Dune", ""],
  ["FR - 1917 (2019)", "1917", "2019"],
  ["1917", "1917", ""],
  ["Cap 2050 (2017)", "Cap 2050", "2017"],
])("the film %s is %s of %j", (name, title, year) =>
  expect(seenOf({ name, type: "film" }, "", 5)).toEqual({ kind: "movie", title, year, at: 5 }),
);

test("of a series only an episode with its number is told, and of a channel nothing", () => {
  const serie = { name: "FR - Dark (2017)", type: "serie" } as const;
  expect(seenOf(serie, "Dark s02 E05 – Le tunnel", 5)).toEqual({
    ...{ kind: "ep", show: "Dark", year: "2017", at: 5 },
    ...{ s: 2, e: 5 },
  });
  expect(seenOf(serie, "S21E1071")).toMatchObject({ s: 21, e: 1071 });
  expect([seenOf(serie, "Le tunnel"), seenOf({ name: "Un", type: "live" }), seenOf(undefined)]).toEqual([
    null,
    null,
    null,
  ]);
});

// Null means that the user has not confirmed yet and polling may go on; the other statuses end it
// with an error.
test.each([
  [400, null],
  [429, null],
  [418, "connexion refusée sur Trakt"],
  [410, "code expiré : recommencez"],
  [503, "Trakt : erreur 503"],
])("a code that is answered with %i", async (status, what) => {
  const { device_code } = await deviceCode(req, id);
  // Ordered only after the code was obtained, so that it hits the poll alone.
  await world.fail({ how: "refuse", status });
  const answer = pollToken(req, id, secret, device_code);
  if (what) await expect(answer).rejects.toThrow(what);
  else expect(await answer).toBe(null);
});

test("only the service itself refuses an application", async () => {
  await expect(deviceCode(req, "autre")).rejects.toThrow("identifiant d'application Trakt refusé");
  // A 403 with a web page as its body did not come from the service, so it must not be blamed on
  // the application's id.
  const page: TraktRequest = async () => ({ ok: false, status: 403, body: "<!DOCTYPE html>" });
  await expect(deviceCode(page, id)).rejects.toThrow("Trakt injoignable (403)");
  await world.fail({ how: "hangup" });
  await expect(deviceCode(req, id)).rejects.toThrow("Trakt injoignable (0)");
  await world.heal();
  await world.fail({ how: "page" });
  await expect(deviceCode(req, id)).rejects.toThrow("Trakt : réponse illisible");
});

test("an access of a day is renewed in its second half, once for all who ask", async () => {
  // Only the date is faked: real timers keep running for the requests.
  vi.useFakeTimers({ toFake: ["Date"] });
  const config = await signedIn();
  vi.advanceTimersByTime(11 * HOUR);
  expect(await token(req, config, save)).toBe(config.t!.at);
  // Now 13 hours have passed, beyond the half of 24; at 11 the old access was still returned
  // without renewal.
  vi.advanceTimersByTime(2 * HOUR);
  // While Trakt is out of order, the old one does.
  await world.fail({ how: "refuse", status: 502, times: 1 });
  expect(await token(req, config, save)).toBe(config.t!.at);
  // Two callers at once must share one renewal: same access, and a single save.
  const [one, other] = await Promise.all([token(req, config, save), token(req, config, save)]);
  expect([one, save.mock.calls]).toEqual([other, [[expect.objectContaining({ at: one })]]]);
  expect(one).not.toBe(config.t!.at);
  // `save` is a mock and `config` still holds the old token, so this call tries to renew with it
  // again and is refused.
  await expect(token(req, config, save)).rejects.toThrow("reconnectez Trakt");
});

test("episodes go under their season, and seasons under their series", async () => {
  const ep = (s: number, e: number): TraktSeen => ({ kind: "ep", show: "Dark", year: "2017", s, e, at: 0 });
  const film: TraktSeen = { kind: "movie", title: "Dune", year: "", at: 0 };
  const config = await signedIn();
  // Nothing to add sends nothing: the single request expected below belongs to the next call.
  expect(await addHistory(req, config, save, [])).toBe(0);
  expect(await addHistory(req, config, save, [ep(2, 3), film, ep(1, 1), ep(2, 1)])).toBe(4);
  const sent = (await world.asked()).filter((q) => q.address.endsWith("/sync/history"));
  const watched_at = "1970-01-01T00:00:00.000Z";
  const of = (number: number) => ({ number, watched_at });
  // Seasons come out sorted though 2 was given first, while episodes keep the order given, 3
  // before 1. The film's empty year is left out, and the series' year becomes a number.
  expect(sent.map((q) => JSON.parse(q.body!))).toEqual([
    {
      movies: [{ title: "Dune", watched_at }],
      shows: [
        {
          title: "Dark",
          year: 2017,
          seasons: [
            { number: 1, episodes: [of(1)] },
            { number: 2, episodes: [of(3), of(1)] },
          ],
        },
      ],
    },
  ]);
});

test("a long list comes whole, and fails only when both of its halves do", async () => {
  const config = await signedIn();
  const { movies, shows } = WANTED;
  const list = async () => {
    const { titles, whole } = await watchlist(req, config, save);
    return [titles.filter((t) => !t.serie).length, titles.length, whole];
  };
  expect(await list()).toEqual([movies, movies + shows, true]);
  await world.fail({ how: "refuse", status: 500, at: "/shows" });
  expect(await list()).toEqual([movies, movies, false]);
  // The failure of the series still stands, so now both halves fail and the call rejects, with the
  // films' status.
  await world.fail({ how: "refuse", status: 429, at: "/movies" });
  await expect(list()).rejects.toThrow("Trakt : erreur 429");
});
