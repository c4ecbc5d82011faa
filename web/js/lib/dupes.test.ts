/*
 * Checks how versions of one channel or film are grouped, ranked and tied together through `_dups`
 * and `_alts`. Results are compared as joined ids, so order counts as much as membership. The
 * merges write into the items they are given, so a later merge within a test starts from what the
 * earlier one left.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { mergeLive, mergeVersions, qualityCap, versionOrder } from "./dupes";

const item = (id: string, name: string, tvg = "", type: CatalogItem["type"] = "live"): CatalogItem => ({
  id,
  name,
  tvg,
  type,
  group: "",
  logo: "",
});
const ids = (items: readonly CatalogItem[] = []) => items.map((c) => c.id).join(" ");

test("versions within the cap come first", () => {
  const names = ["SD", "4K", "", "HD", "FHD"].map((name) => ({ name }));
  const order = (cap?: number) => names.toSorted(versionOrder(cap)).map((c) => c.name);
  expect(order()).toEqual(["4K", "FHD", "HD", "", "SD"]);
  // Above cap 3, 4K sorts as +4 and lands last; the others sort by their negated rank, from -3 for
  // FHD up to 0 for SD.
  expect(order(3)).toEqual(["FHD", "HD", "", "SD", "4K"]);
  expect(order(2)).toEqual(["HD", "", "SD", "FHD", "4K"]);
  expect([qualityCap("hd"), qualityCap("fhd"), qualityCap("best"), qualityCap(undefined, true)]).toEqual([
    2, 3, 4, 3,
  ]);
});

test("live duplicates keep each other as backups; hiding leaves the best", () => {
  const live = [
    item("sd", "TF1 SD", "tf1"),
    item("m6", "M6 HD"),
    item("uhd", "TF1 4K", "TF1"),
    item("hd", "FR: TF1 HD", "tf1"),
    item("fhd", "TF1 FHD", "tf1"),
    item("other", "TF1 HD", "tf1.be"),
  ];
  const { list, hidden } = mergeLive(live, true, 3);
  // The prefix of `hd` and the guide id of `other` give them keys of their own, so only `sd`,
  // `uhd` and `fhd` compete.
  expect([ids(list), ids(hidden)]).toEqual(["m6 hd fhd other", "sd uhd"]);
  expect(live.map((c) => ids(c._dups))).toEqual(["fhd uhd", "", "fhd sd", "", "sd uhd", ""]);

  const shown = mergeLive(live, false);
  expect(shown).toEqual({ list: live, hidden: [] });
  expect(ids(live[0]!._dups)).toBe("uhd fhd");
  // A channel left alone must lose the backups of the earlier merge.
  mergeLive(live.slice(0, 1));
  expect(live[0]!._dups).toBeUndefined();
});

test("channels whose names say nothing are no versions of each other", () => {
  const live = ["⚽", "🎬", "### TF1 ###", "TF1"].map((name, i) => item(`${i}`, name));
  // Leftover backups prove that the group with the empty key is cleared, not just skipped.
  live[0]!._dups = [live[1]!];
  expect([ids(mergeLive(live).list), live[0]!._dups]).toEqual(["0 1 2 3", undefined]);
});

test("thousands of channels with one name don't fill the memory", () => {
  const live = Array.from({ length: 20_000 }, (_, i) => item(`c${i}`, "Sans nom"));
  const { list } = mergeLive(live);
  // The first is among the 101 best and skips itself; the last is not, so its list needs the
  // second cut to 100.
  expect([list.length, live[0]!._dups!.length, live.at(-1)!._dups!.length]).toEqual([1, 100, 100]);
});

test("one entry for a film, the most suitable version, at the place of the first", () => {
  const films = [
    item("vo", "Dune 4K VOSTFR (2021)", "", "film"),
    item("x", "قصة 2", "", "film"),
    item("old", "Dune (1984)", "", "film"),
    item("vf", "Dune HD VF (2021)", "", "film"),
    item("y", "فيلم 2", "", "film"),
    item("serie", "Dune (2021)", "", "serie"),
  ];
  expect(ids(mergeVersions(films, { lang: "fr" }))).toBe("vf x old y serie");
  expect(ids(films[3]!._alts)).toBe("vo");
  expect(ids(mergeVersions(films, { lang: "orig" }))).toBe("vo x old y serie");
  // `vf` led the first merge, so its old `_alts` must go once `vo` leads.
  expect([films[3]!._alts, ids(films[0]!._alts)]).toEqual([undefined, "vf"]);
});
