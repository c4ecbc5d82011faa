import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { allNames, lookUp } from "./lookup";
import { normName, prepMatch, type Title } from "./names";
import { finish } from "./steps";

const items = [
  "Canal+ Sport",
  "La Nuit",
  "Le Lac noir",
  "Noir lac",
  "canal 2",
  "Un été",
  "Canal+ Série",
  "Lac",
].map(
  (name, i): CatalogItem => ({
    id: String(i),
    name,
    group: "",
    tvg: "",
    logo: "",
    type: i % 3 ? "film" : "live",
  }),
);
const titles = new Map<CatalogItem, Title>(items.map((c) => [c, prepMatch({ n: normName(c.name) })]));

test.each([
  ["canal", ["0 Canal+ Sport", "0 Canal+ Série", "0 canal 2"]],
  ["lac noir", ["1 Le Lac noir", "2 Noir lac"]],
  ["ete", ["1 Un été"]],
  ["lacnoir", ["2 Le Lac noir"]],
  ["la", ["0 La Nuit", "1 Le Lac noir", "1 Noir lac"]],
  ["lac", ["1 Noir lac", "1 Le Lac noir", "0 Lac"]],
  ["zz", []],
])("a search for %s finds the same whether names are at hand as one text or not", (text, wanted) => {
  const ways = {
    max: { live: 2, film: 2, serie: 2 },
    few: 0,
    typoMs: 0,
    title: (c: CatalogItem) => titles.get(c)!,
  };
  const names = allNames(items.map((c) => titles.get(c)!.nc!));
  for (const way of [ways, { ...ways, names }]) {
    const { levels } = finish(lookUp(items, text, way));
    expect(Array.from(levels, ([c, level]) => `${level} ${c.name}`).sort()).toEqual([...wanted].sort());
  }
});
