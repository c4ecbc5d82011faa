import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { findRec, matchRecs, mergeRecs, norm, type RecEntry, titleIndex, tmdbApiRecs } from "./recmatch";
import { finish } from "./steps";
import { titleOnce } from "./title";

const film = (name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: name,
  type: "film",
  name,
  group: "",
  logo: "",
  tvg: "",
  ...more,
});
const entry = (t: string, y = 0, a = ""): RecEntry => ({ k: "movie", t, a, y });

let catalogue: CatalogItem[] = [];
function indexOf(items: CatalogItem[], titleOf = (name: string) => titleOnce(name).title) {
  catalogue = items;
  return finish(titleIndex(items, titleOf));
}
const same = (id: string, kind: string) =>
  catalogue.find((c) => c.id === id && (c.type === "serie") === (kind === "tv"));

test.each([
  ["L'Amour", "lamour"],
  ["The Office", "office"],
  ["Fast &amp; Furious", "fast et furious"],
  ["Les Évadés", "evades"],
  ["L Été", "ete"],
])("« %s » is compared as « %s »", (title, form) => {
  expect(norm(title)).toBe(form);
});

test.each<[what: string, names: string[], wanted: RecEntry, found?: string]>([
  ["the film of about that year", ["Dune (1984)", "Dune (2020)"], entry("Dune", 2021), "Dune (2020)"],
  ["no namesake", ["Dune (1984)"], entry("Dune", 2021)],
  ["the first, where no year is told", ["Dune (1984)", "Dune (2020)"], entry("Dune"), "Dune (1984)"],
  ["a long title without a year", ["Interstellar"], entry("Interstellar", 2014), "Interstellar"],
  ["no short one", ["Up"], entry("Up", 2009)],
  ["its original title", ["The Matrix (1999)"], entry("Matrice", 1999, "The Matrix"), "The Matrix (1999)"],
  ["no part of a title", ["Dune : Deuxième partie (2021)"], entry("Dune", 2021)],
])("an entry finds %s", (_, names, wanted, found) => {
  expect(findRec(wanted, indexOf(names.map((name) => film(name))), same)?.name).toBe(found);
});

test("a series is no film, and the year that the provider tells counts too", () => {
  const index = indexOf([
    film("Fargo", { id: "tv", type: "serie", year: "2014-04-15" }),
    film("Fargo", { id: "old", year: "1952" }),
    film("Fargo", { id: "film", year: "1996" }),
  ]);
  expect(findRec(entry("Fargo", 1996), index, same)?.id).toBe("film");
  expect(findRec({ ...entry("Fargo", 2014), k: "tv" }, index, same)?.id).toBe("tv");
});

test("a title is found behind a tag", () => {
  const names = ["VF | Dune", "[4K] Dune", "VOD: Dune", "FRENCH - Dune"];
  const index = indexOf(
    names.map((name) => film(name)),
    (name) => name,
  );
  expect(index.get("dune")).toEqual(names.slice(0, 3));
});

test("what several lists recommend leads, and each title comes once", () => {
  const index = indexOf(["Aube", "Brume", "Cendres", "Aube 4K"].map((name) => film(`${name} (2000)`)));
  const options = { index, propose: same };
  const [a, b, c] = ["Aube", "Brume", "Cendres"].map((t) => entry(t, 2000)) as [RecEntry, RecEntry, RecEntry];
  const names = (items: CatalogItem[]) => items.map(({ name }) => name[0]).join("");
  expect(names(matchRecs([b, a, entry("Rien"), a, c], options))).toBe("BAC");
  expect(names(matchRecs([b, a, c], { ...options, max: 2 }))).toBe("BA");
  expect(
    names(
      mergeRecs(
        [
          { recs: [a, b], w: 1 },
          { recs: [c, b], w: 0.9 },
        ],
        options,
      ),
    ),
  ).toBe("BAC");
});

test("of the interface's rows, only films and series count", () => {
  const rows = [
    { media_type: "person", name: "Quelqu'un" },
    { title: "", release_date: "2001-01-01" },
    { name: "Fargo", original_name: "Fargo", media_type: "tv", first_air_date: "2014-04-15" },
    { title: "Up", release_date: "" },
  ];
  expect(tmdbApiRecs(rows, "movie")).toEqual([
    { k: "tv", t: "Fargo", a: "Fargo", y: 2014 },
    { k: "movie", t: "Up", a: "", y: 0 },
  ]);
});
