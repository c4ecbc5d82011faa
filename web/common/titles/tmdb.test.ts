/*
 * Runs TMDB lookups through the real module, with requests going to services that live for the
 * whole run of these tests. Each test gets its own visit, whose `webGet` takes the host's place
 * and whose `asked()` tells which requests were made, so the tests check both the answers and
 * their cost. The module remembers lookups and a refused key, so it is imported anew each time,
 * together with the store that holds the key.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { TMDB_KEY } from "../../../test/outside/tmdb";

const services = await startOutside({ control: true });
afterAll(services.close);

let outside: Visit;
let tmdb: typeof import("./tmdb");
let S: typeof import("../../js/store")["S"];
let visits = 0;
const toast = vi.fn();

beforeEach(async () => {
  outside = visit(services, `t${visits++}`);
  vi.stubGlobal("appx", { webGet: outside.webGet });
  // Without this, a lookup or a refused key from an earlier test would still be remembered, and
  // the counts of requests would depend on the order of the tests.
  vi.resetModules();
  tmdb = await import("./tmdb");
  // Imported after the reset, so that this is the same `S` that the new `tmdb` reads. A store
  // imported at the top would be another instance, and the key set below wouldn't reach the
  // module.
  ({ S } = await import("../../js/store"));
  S.tmdb = TMDB_KEY;
  toast.mockClear();
  tmdb.init({ toast });
});
afterEach(() => vi.unstubAllGlobals());

const film = (title: string, year = "", serie = false) => ({ title, variants: [title], year, serie });
const IMAGE = "https://image.tmdb.org/t/p";

test("a title's whole record comes with two questions, once for all who ask", async () => {
  // Both calls start before an answer is in and ask for the same kind, title and year, so `lookup`
  // gives them one shared search.
  const [info] = await Promise.all([1, 2].map(() => tmdb.lookup(film("La Traversée d'Ostreval", "1982"))));
  expect(info).toMatchObject({
    plot: expect.stringMatching(/^À la mort de son père/),
    rating: expect.any(Number),
    genres: expect.stringMatching(/^[^,]+, [^,]+$/),
    year: "1982",
    poster: `${IMAGE}/w342/afficheF1036.jpg`,
    backdrop: `${IMAGE}/w1280/fondF1036.jpg`,
    logo: `${IMAGE}/w500/titreF1036_en.png`,
    coll: { id: "304", name: "La Traversée - Saga" },
  });
  // `cast` names six actors at most, while `castP` may hold ten, so nine is below its limit.
  expect([info!.cast.split(", ").length, info!.castP.length]).toEqual([6, 9]);
  expect(info!.castP[0]).toMatchObject({
    role: expect.any(String),
    photo: expect.stringContaining("/w185/"),
  });
  // One search with the year, and one request for the details with credits and images appended.
  // The French plot spares the English request, and also the second search without a year.
  expect(await outside.asked()).toHaveLength(2);
});

test("an English plot is better than none, and a year that nobody has finds nothing", async () => {
  // The plots of every fifth title aren't translated yet.
  expect((await tmdb.lookup(film("Le Phare des cigales", "2013")))!.plot).toMatch(/^After the death/);
  // The search is repeated without the year, but the hits are still weighed against 1990, so the
  // film of 2013 isn't taken.
  expect(await tmdb.lookup(film("Le Phare des cigales", "1990"))).toBeNull();
  expect((await tmdb.lookup(film("Le Phare des cigales", "", true)))!.poster).toContain("afficheS5000");
});

test("a title that may end with a number is asked for with it and without a year, then as one of that year", async () => {
  const named = (whole: string, title: string, year: string) => tmdb.lookup({ ...film(title, year), whole });
  // In the first case 2013 can only come from the whole name, as the shorter title carries 1984.
  // In the second the number at the end serves as the year.
  const [called, dated] = [
    await named("Le Phare des cigales", "Le Phare", "1984"),
    await named("Le Phare des cigales 2013", "Le Phare des cigales", "2013"),
  ];
  expect([called!.year, dated!.year]).toEqual(["2013", "2013"]);
});

test("without a usable key nothing is asked, and a refused one is announced once", async () => {
  S.tmdb = "";
  expect([await tmdb.lookup(film("Le Phare des cigales")), await tmdb.collectionParts(300)]).toEqual([
    null,
    [],
  ]);
  expect(await outside.asked()).toHaveLength(0);
  S.tmdb = "old-secret";
  for (const title of ["Le Phare des cigales", "Le Phare de pierre"])
    expect(await tmdb.lookup(film(title))).toBeNull();
  // The first refusal stores the key in `refusedKey`, so the second title returns null before
  // anything is asked: one message and one request for two lookups.
  expect(toast.mock.calls).toEqual([["TMDB : clé API refusée", "err"]]);
  expect([tmdb.keyRefused(), (await outside.asked()).length]).toEqual([true, 1]);
  // `test` hands its key over as the one being tried, so it asks even with a refused key, and it
  // fails without another toast.
  await expect(tmdb.test("old-secret")).rejects.toThrow("clé API refusée");
  expect(await tmdb.test(TMDB_KEY)).toBe(true);
  // The successful test above changed nothing for lookups, since the refused key is still
  // "old-secret". They work again because the stored key now differs from it.
  S.tmdb = TMDB_KEY;
  expect(await tmdb.lookup(film("Le Phare des cigales"))).not.toBeNull();
});

test("a failure is passed on without the key, and asked again", async () => {
  for (const [how, message] of [
    ["hangup", "connexion coupée"],
    ["page", "réponse illisible"],
    ["changed", "réponse inattendue"],
    ["refuse", "HTTP 429"],
  ] as const) {
    // Only one request fails each time. The same title is used in every round, so a remembered
    // failure would show up as the wrong message in the next one.
    await outside.fail({ how, status: 429, times: 1 } as never);
    // Anchored at both ends: a message that also carried the address, and the key with it,
    // wouldn't match.
    await expect(tmdb.lookup(film("Le Phare des cigales"))).rejects.toThrow(new RegExp(`^${message}$`));
  }
  expect(await tmdb.lookup(film("Le Phare des cigales"))).toMatchObject({ year: "2013" });
});

test("the films of a saga come under both their titles", async () => {
  const parts = await tmdb.collectionParts("300");
  // A film gives its French title, then its original one, so positions 2 and 3 are the pair of the
  // second film.
  expect(parts.slice(2, 4)).toEqual([
    { t: "Le Phare de pierre", y: "1980", serie: false },
    { t: "The Lighthouse of Stone", y: "1980", serie: false },
  ]);
});
