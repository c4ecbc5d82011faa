/*
 * Runs the quick filter and the saga search on small made-up catalogues. The filter cases share
 * one list, while the slice test copies its items because preparing writes on them. Saga cases go
 * from the key of a single name to the related titles found with it.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { filterVod, sagaKey, sagaPrep, sagaRelated } from "./vod";

const list = [
  "Alpha (2009)",
  "Beta 4K (2010)",
  "Gamma VOSTFR 1080p (2019)",
  "Delta HD (2020)",
  "Epsilon",
].map((name, i) => ({ id: `v${i}`, type: "film" as const, name, logo: "", group: "Films", tvg: "" }));
const kept = (f: Parameters<typeof filterVod>[1]) =>
  filterVod(list, f)
    .map((c) => c.name[0])
    .join("");

// Gamma's 1080p counts as FHD and doesn't match HD. Beta's 2010 is inside "2010-2019" but outside
// "<2010". Epsilon has no year, so these ranges drop it.
test.each([
  [{ year: "2020+" }, "D"],
  [{ year: "2010-2019" }, "BG"],
  [{ year: "<2010" }, "A"],
  [{ q: "HD" }, "D"],
  [{ q: "FHD" }, "G"],
  [{ lang: "vo" }, "G"],
  [{ lang: "vf", year: "2010-2019" }, "B"],
])("%j", (f, names) => expect(kept(f)).toBe(names));

test("where the name has no year, the provider's counts", () => {
  const series = { ...list[4]!, year: "2008" };
  expect(filterVod([series], { year: "<2010" })).toEqual([series]);
});

test("nothing asked for gives the list itself", () => {
  expect(filterVod(list, { year: "", q: "" })).toBe(list);
  expect(filterVod(list, null)).toBe(list);
});

// "Ali 2" loses its number, and "ali" is under four letters. Two words led by a common one give no
// key; three do, four are too many.
test.each([
  ["|FR| Mad Max 2 (1981) 4K", "mad max"],
  ["Dune: Part Two", "dune"],
  ["Alien - Covenant", "alien"],
  ["The Dark Knight", "the dark knight"],
  ["The Batman", ""],
  ["Les films 3", ""],
  ["Ali 2", ""],
  ["Le Seigneur des anneaux : Le retour", ""],
])("%s belongs to the saga « %s »", (name, key) => expect(sagaKey(name)).toBe(key));

test("a saga's other titles, each once, by year", () => {
  const title = (name: string, type: CatalogItem["type"] = "film"): CatalogItem => ({
    id: name,
    type,
    name,
    logo: "",
    group: "",
    tvg: "",
  });
  const alien = title("Alien (1979)");
  // "Aliens" holds the letters of the key but not the whole word. The 1979 VF is a version of the
  // title asked about.
  const all = [
    title("Alien : Romulus"),
    title("|FR| Alien 3 (1992) 4K"),
    title("Alien 3 VOSTFR (1992)"),
    title("Alien (1979) VF"),
    title("Aliens (1986)"),
    title("Un Alien (1980)"),
    title("Alien : Earth (2025)", "serie"),
    title("Alien - Le retour (1986)"),
    alien,
  ];
  const names = (max?: number) => sagaRelated(alien, all, max).map((c) => c.name);
  expect(names()).toEqual(["Alien - Le retour (1986)", "|FR| Alien 3 (1992) 4K", "Alien : Romulus"]);
  // The cut follows the sort, so the oldest stays although it stands late in the list.
  expect(names(1)).toEqual(["Alien - Le retour (1986)"]);
  expect(sagaRelated(title("Solo"), all)).toEqual([]);
});

test("names are prepared in slices", () => {
  const all = list.map((c, i) => ({ ...c, type: i ? c.type : ("live" as const) })) as CatalogItem[];
  // The names are read last, after both slices have run; the live item gets none.
  expect([sagaPrep(all, 0, 2), sagaPrep(all, 2), all.map((c) => c._nn)]).toEqual([
    2,
    5,
    [undefined, "beta", "gamma vostfr", "delta", "epsilon"],
  ]);
});
