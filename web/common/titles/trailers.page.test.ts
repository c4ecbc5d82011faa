/*
 * Follows `seekTrailers` from the question to the lists kept in memory and in the store. Until the
 * last test calls `init`, the search has only the stubbed `yt` and the provider's `info` to go by.
 * Module and store are shared by all the tests, so each uses a title of its own: a list found
 * earlier would otherwise be returned without a search.
 */
import { afterEach, expect, inject, test, vi } from "vitest";
import { visit } from "../../../test/outside/remote";
import { trKey } from "../../js/lib/trcache";
import { S } from "../../js/store";
import type { VideoSearch } from "../../js/types/host";
import { init, type Sought, seekTrailers } from "./trailers";

const world = visit(inject("outside"), "trailers");
/**
 * `webGet` reports a refusal as an answer, while the search expects a rejection, so this turns one
 * into the other.
 */
const getText = async (url: string) => {
  const { ok, status, body } = await world.webGet(url);
  if (!ok) throw new Error(`HTTP ${status}`);
  return body;
};
const ways = {
  getText,
  getJson: async (url: string) => JSON.parse(await getText(url)),
  tmdbKnownId: () => "",
};
afterEach(() => void vi.unstubAllGlobals());

const film = (title: string, more: Partial<Sought> = {}): Sought => ({
  name: `${title} (2019)`,
  title,
  year: "2019",
  serie: false,
  ...more,
});
const video = (title: string) => ({ id: "abcdefghijk", title });

test("a title is looked for once, by all who ask, and kept on the device with its original name", async () => {
  const yt = vi.fn(async () => [video("Le Phare - Bande-annonce VF")]);
  vi.stubGlobal("yt", yt);
  const info = vi.fn(async () => ({ o_name: "The Lighthouse" }));
  const [a, b] = await Promise.all([
    seekTrailers(film("Le Phare", { info })),
    seekTrailers(film("Le Phare")),
  ]);
  // Identity, not equality: the second caller joins the search that is already running and gets
  // its very list.
  expect(a).toBe(b);
  // Case and the space at the end don't count in the key, and the list comes back as the same
  // object because none of its videos is gone.
  expect(await seekTrailers(film("le phare "))).toBe(a);
  expect([a.length, a.orig, yt.mock.calls.length]).toEqual([1, "The Lighthouse", 1]);
  expect(S.trc?.[trKey("Le Phare", "2019", false)]).toMatchObject({ L: [{ title: a[0]?.title }] });
  expect(S.otit?.["le phare"]).toEqual(["The Lighthouse", expect.any(Number)]);
});

test("a title without trailers is looked for again, and a provider that fails or is silent costs nothing", async () => {
  const yt = vi.fn(async () => [] as ReturnType<typeof video>[]);
  vi.stubGlobal("yt", yt);
  const failing = async () => {
    throw new Error("HTTP 500");
  };
  // The provider's error becomes null within `patiently`, and the empty list isn't kept, so the
  // same title is searched again below.
  expect(await seekTrailers(film("La Marée", { info: failing }))).toHaveLength(0);
  yt.mockResolvedValue([video("La Marée trailer")]);
  // This promise never settles. The search goes on without it after the 2.5 seconds of `PATIENCE`,
  // which pass in real time here.
  expect(await seekTrailers(film("La Marée", { info: () => new Promise(() => {}) }))).toHaveLength(1);
});

test("films that share a name have trailers of their own, by the years that their providers tell", async () => {
  // The title repeats the year that the search was given, so each list shows which year it was
  // made for.
  vi.stubGlobal("yt", async ({ yr }: VideoSearch) => [video(`Les Jumeaux trailer ${yr}`.trim())]);
  const trailers = async (info: Sought["info"]) =>
    (await seekTrailers({ ...film("Les Jumeaux"), name: "Les Jumeaux", year: "", info })).map((t) => t.title);
  const silent = vi.fn(() => new Promise<null>(() => {}));
  expect(await trailers(silent)).toEqual(["Les Jumeaux trailer"]);
  // Whoever waited for its year doesn't wait again for the rest.
  expect(silent).toHaveBeenCalledOnce();
  // The date gives the year, and the year is part of the key: the list for 1984 isn't handed out
  // for 2021, nor the one found without a year for either.
  for (const year of ["1984", "2021"])
    expect(await trailers(async () => ({ releasedate: `${year}-05-12` }))).toEqual([
      `Les Jumeaux trailer ${year}`,
    ]);
});

test("TMDB's pages are read by the number that is already known", async () => {
  const tmdbKnownId = vi.fn(async () => 1000);
  init({ ...ways, tmdbKnownId });
  const list = await seekTrailers(film("Un titre inconnu de tous", { idYear: "2020" }));
  // `idYear` goes before the title's own year, so TMDB's number is asked for with 2020 although
  // the name says 2019.
  expect(tmdbKnownId).toHaveBeenCalledWith("Un titre inconnu de tous (2019)", { year: "2020", serie: false });
  expect(list.map((t) => t.src)).toContain("tmdb");
  expect(
    (await world.asked()).some((q) => q.address.startsWith("www.themoviedb.org/movie/1000/videos")),
  ).toBe(true);
});
