/*
 * Checks what a title's sheet shows when provider, catalogue and public sources tell different
 * things, then how actors get their photos. Most cases pass plain literals and compare whole
 * results, so no store or network is set up. Only the last one needs time to pass, and it runs on
 * fake timers.
 */
import { expect, test, vi } from "vitest";
import type { CatalogItem } from "../../js/types/catalog";
import { factsIn, portraits, stars, withPhotos } from "./facts";
import { BLANK } from "./synopsis/plots";

const film = (name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...{ id: "v1", type: "film", name, logo: "", group: "", tvg: "" },
  ...more,
});

// Seconds above zero win over the text: "45:10" with "7200" gives 2 h 00, while "0" leaves it at
// 45 min. Minutes are rounded, so 3599 s becomes a full hour.
test.each([
  ["01:59:05", 0, "1 h 59"],
  ["", 3599, "1 h 00"],
  ["45:10", "0", "45 min"],
  ["45:10", "7200", "2 h 00"],
  ["environ une heure", 0, "environ une heure"],
  ["00:00:00", 0, ""],
  ["0", 0, ""],
  ["0 min", 0, ""],
  [[], null, ""],
])("a duration told as %j and %j s is « %s »", (duration, duration_secs, shown) =>
  expect(factsIn(film("Le Phare"), { duration, duration_secs }).length).toBe(shown),
);

test.each([
  ["N/A", "", ""],
  ["0", "", ""],
  [null, "", ""],
  [7.456, "7.456", "★ 7,5"],
  ["7,5", "7,5", "★ 7,5"],
  ["75", "75", "★ 7,5"],
  ["Très bien", "Très bien", ""],
])("a rating told as %j is « %s » and « %s »", (told, rating, shown) => {
  const facts = factsIn(film("Le Phare"), { rating: told });
  expect([facts.rating, stars(facts.rating)]).toEqual([rating, shown]);
});

test("facts come from the provider, then from the catalogue, then from others", () => {
  const found = { ...BLANK, year: "2012", genres: "Drame, Guerre", rating: 8, cast: "Anne Morel" };
  const told = {
    release_date: "2014-05-06",
    genre: "Drame / Aventure|Mystère, Romance",
    actors: "Marc Olin",
  };
  const listed = film("Le Phare (2013)", { rating: 6, plot: "Un phare." });
  const facts = (...from: Parameters<typeof factsIn>) => {
    const { date, year, genres, rating, cast, plot } = factsIn(...from);
    return [date, year, genres.join("+"), rating, cast.join("+"), plot];
  };
  // The provider's 2014 beats the name's 2013, and its fourth genre is cut off. "none" counts as
  // silence, so the catalogue's 6 stands until `first` lets the 8 go before it. The last plot is
  // empty because `found` has no say in plots.
  expect([
    facts(listed, told, found),
    facts(listed, { rating: "none" }, found),
    facts(listed, {}, found, true),
    facts(film("Le Phare"), {}, found),
  ]).toEqual([
    ["2014-05-06", "2014", "Drame+Aventure+Mystère", "6", "Marc Olin", "Un phare."],
    ["2013", "2013", "Drame+Guerre", "6", "Anne Morel", "Un phare."],
    ["2013", "2013", "Drame+Guerre", "8", "Anne Morel", "Un phare."],
    ["2012", "2012", "Drame+Guerre", "8", "Anne Morel", ""],
  ]);
});

test("an actor whose name is in another script has no photo but his own", async () => {
  // One known photo is enough for `portraits` not to ask elsewhere. If both names came down to the
  // same key, the second actor would get the first one's face.
  const known = [{ name: "عادل إمام", photo: "http://p/1" }];
  expect(await portraits("Le Phare", {}, ["عادل إمام", "يسرا"], known)).toEqual([
    { name: "عادل إمام", photo: "http://p/1" },
    { name: "يسرا", photo: undefined },
  ]);
});

test("photos that are found once the sheet has closed aren't shown in the next one", async () => {
  vi.useFakeTimers();
  let isOpen = true;
  const ask = async () => {
    // The sheet closes while the answer is under way, so only the check after `ask` can stop the
    // photo.
    isOpen = false;
    return [{ name: "Zoé", photo: "http://tv/zoe.jpg" }];
  };
  const people = withPhotos(ask, () => isOpen);
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect([await people, isOpen]).toEqual([undefined, false]);
});
