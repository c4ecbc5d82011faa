/*
 * Follows an actor from a cast text to catalogue items: names are split out, their titles are
 * asked for through a stubbed `getJson`, and those titles are matched with items by name, kind and
 * year. The matching cases also pin down which item wins when several share a name.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { castNames, matchCatalog, mayBeOf, titlesOf } from "./actor";

test("actors are taken out of a cast text, without their parts", () => {
  // Brackets go before the split, so the comma in "(Lise, la voix)" makes no extra name. "Li" is
  // dropped as too short, though two Chinese characters pass below.
  expect(castNames("Anne Morel (Lise, la voix), Marc Olin et Sara Vidal / Paul Tessier | Li")).toEqual([
    "Anne Morel",
    "Marc Olin",
    "Sara Vidal",
    "Paul Tessier",
  ]);
  // Repeats aren't merged here; twelve names are simply cut to eight.
  expect(castNames("Ana Sol; ".repeat(12))).toHaveLength(8);
  expect(castNames("عادل إمام، يسرا")).toEqual(["عادل إمام", "يسرا"]);
  expect(castNames("成龙、李连杰")).toEqual(["成龙", "李连杰"]);
});

test("an actor's titles come with their original names; an unknown actor has none", async () => {
  const asked: URL[] = [];
  const answers: Record<string, unknown> = {
    "/3/search/person": { results: [{ id: 7, name: "Ana Sol" }] },
    "/3/person/7/combined_credits": {
      cast: [
        { media_type: "movie", title: "Le Phare", original_title: "Lighthouse", release_date: "2019-05-01" },
        { media_type: "tv", name: "Marées", first_air_date: null },
        null,
      ],
    },
  };
  // Answers are found by path alone, so the query is checked afterwards from the recorded
  // addresses.
  const getJson = async (url: string) => {
    asked.push(new URL(url));
    return answers[new URL(url).pathname];
  };
  expect(await titlesOf(getJson, "a&b", "ana sol")).toEqual({
    who: "Ana Sol",
    titles: [
      { t: "Le Phare", serie: false, y: "2019" },
      { t: "Lighthouse", serie: false, y: "2019" },
      { t: "Marées", serie: true, y: "" },
    ],
  });
  // Unescaped, the key "a&b" would be read back as "a".
  expect(asked.map((url) => url.searchParams.get("api_key"))).toEqual(["a&b", "a&b"]);
  expect(await titlesOf(async () => ({ results: [] }), "k", "x")).toEqual({ who: null, titles: [] });
});

test("titles are matched with the catalogue, each kind with its own, each once", () => {
  const item = (id: string, name: string, type?: CatalogItem["type"]) =>
    ({ id, name, type, logo: "", group: "", tvg: "" }) satisfies CatalogItem;
  const items = [
    item("live", "Le Phare"),
    item("serie", "Le Phare", "serie"),
    item("vf", "|FR| Le Phare (2019) VF", "film"),
    item("vo", "Le Phare (2019) VOSTFR", "film"),
    item("other", "千と千尋", "film"),
    item("oe", "FR - Coeurs (2006)", "film"),
    item("œ", "Cœurs (2006)", "film"),
  ];
  const titles = [
    { t: "Le phare !", serie: false, y: "2019" },
    { t: "千と千尋", serie: false, y: "" },
    { t: "Cœurs", serie: false, y: "" },
  ];
  const found = matchCatalog(items, titles);
  // "vf" and "vo" are equally near to 2019, so the earlier wins. "Cœurs" has no year, which puts
  // both spellings 1.5 apart, and again the first in the catalogue is taken.
  expect([...found.keys()].map((c) => c.id)).toEqual(["vf", "oe"]);
  // `mayBeOf` sees only the name: kind, year and duplicates don't count, so it lets through more
  // than `matchCatalog` keeps.
  expect(items.filter((c) => mayBeOf(titles)(c.name)).map((c) => c.id)).toEqual([
    "live",
    "serie",
    "vf",
    "vo",
    "oe",
    "œ",
  ]);
});

// The smallest distance in years is served first, and 2 or more is refused. For Dune of 2021, an
// item of 2020 is 1 apart and beats one without a year, at 1.5. With two Screams, "Scream (1996)"
// takes its own title at 0, which leaves 2022 to the undated "Scream". In "Ostreval 1984 HD" the
// number belongs to the title, so the year counts as unknown and 2020 still fits.
test.each<[titles: [name: string, year: string][], names: string[], found: Record<string, string>]>([
  [[["Dune", "2021"]], ["Dune (1984)", "Dune (2021)"], { "Dune (2021)": "2021" }],
  [[["Dune", "2021"]], ["Dune (1984)"], {}],
  [[["Dune", "2021"]], ["Dune", "Dune (2020)", "Dune (2021)"], { "Dune (2021)": "2021" }],
  [[["Dune", "2021"]], ["Dune", "Dune (2020)"], { "Dune (2020)": "2021" }],
  [
    [
      ["Scream", "1996"],
      ["Scream", "2022"],
    ],
    ["Scream (2022)", "Scream (1996)"],
    { "Scream (2022)": "2022", "Scream (1996)": "1996" },
  ],
  [
    [
      ["Scream", "1996"],
      ["Scream", "2022"],
    ],
    ["Scream", "Scream 4K", "Scream (1996)"],
    { Scream: "2022", "Scream (1996)": "1996" },
  ],
  [
    [
      ["Dune", "2021"],
      ["Dune", "2021"],
      ["Dune", ""],
    ],
    ["Dune (2021) VF", "Dune (2021) VO"],
    { "Dune (2021) VF": "2021" },
  ],
  [[["Ostreval 1984", "2020"]], ["Ostreval 1984 HD"], { "Ostreval 1984 HD": "2020" }],
])("of films called alike %j are found by their years in %j, of series the first", (sought, names, years) => {
  const match = (type: "film" | "serie") =>
    matchCatalog(
      names.map((name) => ({ id: name, name, type, logo: "", group: "", tvg: "" })),
      sought.map(([t, y]) => ({ t, y, serie: type === "serie" })),
    );
  expect(Object.fromEntries([...match("film")].map(([c, { y }]) => [c.name, y]))).toEqual(years);
  // Series ignore the item's year, so all are 1.5 apart and the first listed wins, even "Dune
  // (1984)" for 2021. Two series of one name count as one title.
  expect([...match("serie").keys()].map((c) => c.name)).toEqual([names[0]]);
});
