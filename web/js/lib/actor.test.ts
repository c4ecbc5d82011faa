import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { castNames, matchCatalog, mayBeOf, titlesOf } from "./actor";

test("actors are taken out of a cast text, without their parts", () => {
  expect(castNames("Anne Morel (Lise, la voix), Marc Olin et Sara Vidal / Paul Tessier | Li")).toEqual([
    "Anne Morel",
    "Marc Olin",
    "Sara Vidal",
    "Paul Tessier",
  ]);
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
    { t: "Le phare !", serie: false },
    { t: "千と千尋", serie: false },
    { t: "Cœurs", serie: false },
  ];
  const found = matchCatalog(items, titles);
  expect(found.map((c) => c.id)).toEqual(["vf", "oe"]);
  expect(items.filter((c) => mayBeOf(titles)(c.name)).map((c) => c.id)).toEqual([
    "live",
    "serie",
    "vf",
    "vo",
    "oe",
    "œ",
  ]);
});
