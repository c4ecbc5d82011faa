/*
 * Checks the screen time of a day, the ages taken from certifications, TMDB and known titles, and
 * the words that mark children's content. Time is reckoned on plain records with a fixed date.
 * Ages go through a fake `getJson`: some note the address in `asked`, others reject, which shows
 * what is answered without the network. `aged` builds the known catalogue for `titleAge`.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import {
  addMinute,
  ageFromTmdb,
  ageOf,
  type Known,
  kidsContent,
  leftToday,
  minutesLeft,
  moreMinutes,
  titleAge,
  usedToday,
} from "./kids";

test("minutes are counted by day, and old days go", () => {
  const st = { "2024-03-03": { p0: 5 }, "2024-03-04": { p0: 6 }, "2024-03-10": { p0: 74, p1: 1 } };
  const now = new Date(2024, 2, 10, 23, 59);
  const next = addMinute(st, "p0", now);
  // Six days before the 10th is the 4th, which stays; the 3rd goes.
  expect(next).toEqual({ "2024-03-04": { p0: 6 }, "2024-03-10": { p0: 75, p1: 1 } });
  // The day's record is copied, so the one passed in still says 74.
  expect([st["2024-03-10"].p0, usedToday(next, "p9", now)]).toEqual([74, 0]);
  expect(addMinute(undefined, "p0", now)).toEqual({ "2024-03-10": { p0: 1 } });
  // 60 + 30 - 75 leaves 15; without the bonus it would be -15, which counts as 0.
  expect([
    leftToday(60, next, "p0", 30, now),
    leftToday(60, next, "p0", 0, now),
    leftToday(0, next, "p0"),
  ]).toEqual([15, 0, Number.POSITIVE_INFINITY]);
});

test("half an hour more is half an hour, also after the limit was lowered, and takes nothing from others", () => {
  const now = new Date(2024, 2, 10, 18);
  const day = {
    kidsMin: 60,
    st: { "2024-03-10": { p1: 60 } },
    stBonus: { "2024-03-10p2": 30, "2024-03-09p1": 30 },
  };
  const more = { ...day, stBonus: moreMinutes(day, "p1", now) };
  expect(more.stBonus).toEqual({ "2024-03-10p2": 30, "2024-03-10p1": 30 });
  expect([minutesLeft(more, "p1", now), minutesLeft(more, "p2", now)]).toEqual([30, 90]);
  const lower = { ...more, kidsMin: 15 };
  expect(minutesLeft(lower, "p1", now)).toBe(0);
  // With a limit of 15 and 60 minutes used, the profile is 45 over. That is more than the 30
  // granted before, so the bonus becomes 45 + 30 = 75, and 15 + 75 - 60 leaves 30.
  expect(minutesLeft({ ...lower, stBonus: moreMinutes(lower, "p1", now) }, "p1", now)).toBe(30);
});

test.each([
  ["-12", "FR", 12],
  [" tp ", "BE", 0],
  ["PG-13", "US", 13],
  ["TV-Y7", "US", 7],
  ["12", "DE", 12],
  ["TP", "US", null],
  ["NR", "US", null],
  ["", "FR", null],
])("certification %j in %s is from age %s", (text, country, age) => expect(ageOf(text, country)).toBe(age));

test("TMDB is asked by kind, and countries in turn", async () => {
  const asked: string[] = [];
  const tmdb = (found: object[], certified: object[]) => async (url: string) => {
    asked.push(url.replace(/^.*\/3/, ""));
    return { results: url.includes("/search/") ? found : certified };
  };
  const film = tmdb(
    [{ id: 7 }, { id: 8, adult: true }],
    [
      { iso_3166_1: "US", release_dates: [{ certification: "R" }] },
      { iso_3166_1: "FR", release_dates: [{ certification: "" }] },
      { iso_3166_1: "BE", release_dates: [{ certification: "" }, { certification: "12" }] },
    ],
  );
  // The first hit, 7, is taken. France has only an empty certification, so Belgium's first filled
  // one gives 12 before the United States are looked at.
  expect(await ageFromTmdb(film, "k&", "Là & ici", 2020)).toBe(12);
  expect(asked).toEqual([
    "/search/movie?api_key=k%26&language=fr-FR&query=L%C3%A0%20%26%20ici&year=2020",
    "/movie/7/release_dates?api_key=k%26",
  ]);
  const serie = tmdb([{ id: 9 }], [{ iso_3166_1: "US", rating: "TV-14" }]);
  expect(await ageFromTmdb(serie, "k", "x", "1999", true)).toBe(14);
  expect(asked.slice(2)).toEqual([
    "/search/tv?api_key=k&language=fr-FR&query=x&first_air_date_year=1999",
    "/tv/9/content_ratings?api_key=k",
  ]);
  // The adult mark of the first hit gives 18 without a look at certifications.
  expect(await ageFromTmdb(tmdb([{ id: 1, adult: true }], []), "k", "x")).toBe(18);
  expect(await ageFromTmdb(async () => null, "k", "x")).toBeNull();
});

const aged = (ages: Known["ages"], ...titles: CatalogItem[]): Known => ({
  ages,
  get: (id) => titles.find((c) => c.id === id),
  name: (c) => c.name,
});

test("an age that is known isn't asked for, and a failure tells none", async () => {
  const film = { id: "v1", name: "FR | Le Film (2020) 4K", type: "film" } as const;
  const fails = () => Promise.reject(new Error("HTTP 500"));
  // A stored null is an answer as well, so `fails` isn't called for either.
  expect([
    await titleAge(film, aged({ v1: null }), fails, "k"),
    await titleAge(film, aged({ v1: 12 }), fails, "k"),
  ]).toEqual([null, 12]);
  await expect(titleAge(film, aged({}), fails, "k")).rejects.toThrow("HTTP 500");
  const asked: string[] = [];
  // `void` makes the answer undefined, which reads as no results: only the address matters here.
  await titleAge(film, aged({}), async (url) => void asked.push(url), "k");
  expect(asked[0]).toContain("query=Le%20Film&year=2020");
  const episode = { id: "h1", name: "La Série S1E4", type: "film" } as const;
  // Cutting " S1E4" off changes the name, and that alone makes it a search for a series, though
  // the type says film.
  await titleAge(episode, aged({}), async (url) => void asked.push(url), "k");
  expect(asked[1]).toMatch(/\/search\/tv\?.*query=La%20S%C3%A9rie$/);
});

test.each([
  ["FR Le Film (2020) 4K", 16],
  ["Le Film", 16],
  ["La Série S1E4", 12],
  ["Le Film (1998)", null],
  ["Le Film 2", null],
])("without network the file %j has the age of its title: %s", async (name, age) => {
  const title = (id: string, name: string) => ({ id, name, logo: "", group: "", tvg: "" });
  // "v2" has no age and "gone" no title, so neither counts; 18 would win otherwise.
  const known = aged(
    { v1: 16, v2: null, s1: 12, gone: 18 },
    title("v1", "FR | Le Film (2020) 4K"),
    title("v2", "Le Film (2020)"),
    title("s1", "Série 12"),
  );
  // Both names count: "v1" is still found by its own, "s1" only by the given one.
  const given: Record<string, string> = { v1: "Dessin animé", s1: "La Série" };
  known.name = (c) => given[c.id] ?? c.name;
  const asked = titleAge({ id: "r1", name, type: "film" }, known, () => Promise.reject(new Error("")), "k");
  // Where no title matches, TMDB is asked and rejects, so null in the table means that nothing was
  // known.
  expect(await asked.catch(() => null)).toBe(age);
});

test("children's content is known by whole words", () => {
  const kids = (group: string) => kidsContent({ name: "x", group });
  const yes = "Dessins animés,Dessin animé,Séries animées,BÉBÉ,bebes,Canal J,CanalJ,Disney Junior,VOD|KIDS|";
  // Accented letters and the underscore touch a word like any letter, so "Éenfant" and "kids_2"
  // don't count, while the bars in "VOD|KIDS|" leave theirs whole.
  const no = "Kidz,Mangas,Animalier,Éenfant,Enfanté,kids_2,Sport";
  expect(yes.split(",").filter((g) => !kids(g))).toEqual([]);
  expect(no.split(",").filter(kids)).toEqual([]);
  expect([kidsContent({ name: "Gulli HD", group: "TNT" }), kidsContent(null)]).toEqual([true, false]);
  // What the user calls a category changes nothing.
  const renamed = (_og: string, group: string) => kidsContent({ name: "x", group, _og });
  // `_og` is read in place of `group`, so "famille" in the new name is not seen and "Kids" still
  // is.
  expect([renamed("Films", "Films famille"), renamed("Kids", "Les petits")]).toEqual([false, true]);
});
