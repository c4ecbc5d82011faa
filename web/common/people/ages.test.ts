/*
 * Runs one film, whose name two films share, through the age check of a child limited to 12 years.
 * A stubbed web lookup answers with both films or the one of the year asked for, while the
 * provider's answer varies by case. Each case checks the verdict and what was stored in `ageC`.
 */
import { expect, test, vi } from "vitest";
import { opt, S } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { type Catalogue, fillCatalogue } from "../catalogue";
import { aboutOf } from "../titles/about";
import { agesFor, type Viewer } from "./ages";

/** TMDB knows two films of one name, the remake first. */
const ROBOTS = [
  { id: 1, year: "2013", certification: "10" },
  { id: 2, year: "1987", certification: "16" },
];

async function webGet(address: string) {
  const { pathname, searchParams } = new URL(address);
  // No year leaves both films, the remake first; 1990 leaves none.
  const year = searchParams.get("year");
  const results = pathname.includes("/search/")
    ? ROBOTS.filter((film) => !year || film.year === year)
    : ROBOTS.filter(({ id }) => pathname.includes(`/${id}/`)).map((film) => ({
        iso_3166_1: "FR",
        release_dates: [film],
      }));
  return { ok: true, status: 200, body: JSON.stringify({ results }) };
}

const tells = (releasedate: string) => async () => ({ releasedate });

// `remembered` is undefined where the age must not be stored, so that a later answer can still
// correct it.
test.each<[how: string, info: Viewer["info"], age: number, remembered?: number, before?: string]>([
  ["of the year that its provider tells", tells("1987-07-17"), 16, 16],
  ["told by its name alone where he tells none", tells(""), 10, 10],
  ["told by it where he is wrong", tells("1990"), 10, 10],
  ["told by it for now where he doesn't answer", async () => null, 10, undefined],
  ["told by it for now where he keeps silent", () => new Promise<never>(() => {}), 10, undefined],
  ["of the year that he told before", async () => null, 16, 16, "1987-07-17"],
])("a film without a year in its name is %s", async (how, info, age, remembered, before) => {
  vi.useFakeTimers();
  vi.stubGlobal("appx", { webGet });
  for (const name of ["addEventListener", "dispatchEvent"]) vi.stubGlobal(name, () => true);
  Object.assign(S, { tmdb: "key" });
  Object.assign(S.o, { kidsAge: 12 });
  // The id differs by case, so no age stored earlier counts. Without a `vid` the age would be
  // stored even when the provider gives no answer.
  const c: CatalogItem = { id: how, vid: 1, name: "Le Robot", type: "film", logo: "", group: "", tvg: "" };
  fillCatalogue({ get: () => c, name: () => c.name } as Partial<Catalogue> as Catalogue);
  if (before) await aboutOf(c, tells(before));
  const nobody = { plays: () => undefined, waits: async () => true, asks: async () => false };
  const may = agesFor({ ...nobody, child: () => true, info }).mayWatch(c);
  // Passes the five seconds' patience, without which the silent provider's case would never end.
  await vi.runAllTimersAsync();
  // `asks` refuses, so 16 gives false and 10 gives true.
  expect([await may, opt("ageC")[c.id]]).toEqual([age < 12, remembered]);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
