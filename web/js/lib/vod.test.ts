import { expect, test } from "vitest";
import { filterVod } from "./vod";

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

test.each([
  [{ year: "2020+" }, "D"],
  [{ year: "2010-2019" }, "BG"],
  [{ year: "<2010" }, "A"],
  [{ q: "HD" }, "D"],
  [{ q: "FHD" }, "G"],
  [{ lang: "vo" }, "G"],
  [{ lang: "vf", year: "2010-2019" }, "B"],
])("%j", (f, names) => expect(kept(f)).toBe(names));

test("nothing asked for gives the list itself", () => {
  expect(filterVod(list, { year: "", q: "" })).toBe(list);
  expect(filterVod(list, null)).toBe(list);
});
