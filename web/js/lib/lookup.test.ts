/*
 * Runs the searches over small catalogues and compares what they find, and in which order or at
 * which level. `lookUp` is run both with and without name blocks, since the blocks may only make
 * it faster, never change its results. `finish` gives the result of each generator.
 */
import { expect, test, vi } from "vitest";
import { NAMES, TYPED } from "../../../test/typed";
import type { CatalogItem } from "../types/catalog";
import { called, fitting, lookUp, nameBlock } from "./lookup";
import { prepMatch, searchName, searchNames, type Title } from "./names";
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
const titles = new Map<CatalogItem, Title>(items.map((c) => [c, prepMatch({ n: searchName(c.name) })]));

// Two results a type is the limit: for "la", La Nuit and Lac begin with it and take both film
// places, so Le Lac noir is left out, while Noir lac is live and still has room.
test.each([
  ["canal", ["0 Canal+ Sport", "0 Canal+ Série", "0 canal 2"]],
  ["lac noir", ["1 Le Lac noir", "2 Noir lac"]],
  ["ete", ["1 Un été"]],
  ["un ete", ["-1 Un été"]],
  ["lacnoir", ["2 Le Lac noir"]],
  ["la", ["0 La Nuit", "0 Lac", "1 Noir lac"]],
  ["lac", ["1 Noir lac", "1 Le Lac noir", "-1 Lac"]],
  ["zz", []],
])("a search for %s finds the same whether names are at hand as one text or not", (text, wanted) => {
  // With `few` at 0 any number of results is enough, so the pass for mistyped names never runs.
  const ways = {
    max: { live: 2, film: 2, serie: 2 },
    few: 0,
    typoMs: 0,
    title: (c: CatalogItem) => titles.get(c)!,
  };
  const all = items.map((c) => titles.get(c)!.nc!);
  // Blocks of three and five names: a place in the second must be moved on by 3 to find its item.
  const names = [nameBlock(all.slice(0, 3)), nameBlock(all.slice(3))];
  for (const way of [ways, { ...ways, names }]) {
    const { levels } = finish(lookUp(items, text, way));
    expect(Array.from(levels, ([c, level]) => `${level} ${c.name}`).sort()).toEqual([...wanted].sort());
  }
});

test("a name that is the text itself comes first, wherever the catalogue has it", () => {
  const named = [
    ...["Sawyer", "Chainsaw", "Saw II", "Saw 3D: Final"],
    ...["|FR| SAW (2004)", "Saw VOSTFR 2004", "Saw 4K"],
  ].map((name, i): CatalogItem => ({ id: String(i), name, group: "", tvg: "", logo: "", type: "film" }));
  const title = ({ name }: CatalogItem): Title => prepMatch({ n: searchName(name) });
  const shown = vi.fn(({ id }: CatalogItem) => id !== "6");
  for (const names of [undefined, [nameBlock(named.map((c) => title(c).nc!))]]) {
    // Both ways share the mock, so its calls are counted afresh.
    shown.mockClear();
    const ways = { max: { live: 9, film: 3, serie: 9 }, few: 0, typoMs: 0, title, names, shown };
    const { found } = finish(lookUp(named, "saw", ways));
    // Asked about are the three names that are the text itself, of which Saw 4K is refused, then
    // Sawyer, which takes the last of three places. With the films full, nobody asks about Saw II.
    expect(found.film.map((c) => c.name)).toEqual(["|FR| SAW (2004)", "Saw VOSTFR 2004", "Sawyer"]);
    // It takes long to tell.
    expect(shown).toHaveBeenCalledTimes(4);
  }
});

test.each(TYPED)("$typed finds what is there", ({ typed, found, first }) => {
  const text = searchName(typed);
  const title = (name: string): Title => prepMatch({ n: searchNames(name) });
  expect(finish(fitting(NAMES, text, title))).toEqual(found);

  // Without a type an item counts as live, the only type with room here.
  const all = NAMES.map((name): CatalogItem => ({ id: name, name, group: "", tvg: "", logo: "" }));
  const ways = {
    ...{ max: { live: 8, film: 0, serie: 0 }, few: 0, typoMs: 0 },
    title: (c: CatalogItem) => title(c.name),
  };
  for (const names of [undefined, [nameBlock(NAMES.map((name) => title(name).nc!))]]) {
    const { live } = finish(lookUp(all, text, { ...ways, names })).found;
    expect([live[0]?.name, live.length]).toEqual([first, Math.min(8, found.length)]);
  }
});

test("a thing is called by each of its names, however it is spaced, whatever its version", () => {
  const n = searchNames("Ma chaîne", "FR| BFM TV FHD");
  const says = ["BFMTV", "ma chaine", "BFM", "TV", "chaîne bfm", ""];
  // "BFM" leaves "tv", which is no mark; "chaîne bfm" would run from one name into the next; an
  // empty text calls nothing.
  expect(says.map((text) => called(searchName(text))({ n }))).toEqual([true, true, ...Array(4).fill(false)]);
  // What follows the text has letters beyond ASCII, so it can't pass for marks.
  expect(called("saw")({ n: "saw россия" })).toBe(false);
});
