/*
 * Checks what the catalogue index decides: which versions of a channel or film show, which numbers
 * channels get, and what locks, hiding and the children's mode keep away. Tests put items in
 * place, change S or the answers given through provide, then compare the ids that pass visible and
 * the results of numOf. Number lists follow the order of the items, with 0 for none. Changed
 * settings reach the index only after touch or a new catalogue.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { S } from "../store";
import type { CatalogItem } from "../types/catalog";
import {
  ensureIdx,
  hideVersions,
  indexAhead,
  lockedGroup,
  numOf,
  versions,
  visible,
  visibles,
} from "./catalog";
import { provide } from "./ctx";
import { setCatalogue, st, touch } from "./state";

const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  type: "live",
  name,
  logo: "",
  group: "FR | TNT",
  tvg: "",
  ...more,
});

const hold = (...items: CatalogItem[]): void => setCatalogue(items);
const shown = () => S.ch.filter(visible).map((c) => c.id);
const numbers = () => S.ch.map(numOf);

// S, st and the provided answers outlive a test, so what one changes is put back before the next.
beforeEach(() => {
  Object.assign(S, { srcs: [], hg: [], hidK: [], lock: [], bad: undefined, grenK: undefined });
  Object.assign(S.o, { merge: "hide", sdHide: true, mergeVod: false, prefQuality: "best", audioLang: "fr" });
  Object.assign(S.o, { kidsMode: false });
  st.edit = false;
  provide({ kids: () => false, lockActive: () => false });
});

/**
 * Three versions of one channel, and one kept apart by its tvg. New objects come with each call,
 * because the index stores keys on the items.
 */
const tf1 = () => [
  item("sd", "TF1 SD"),
  item("uhd", "TF1 4K"),
  item("fhd", "|FR| TF1 FHD"),
  item("other", "TF1 HD", { tvg: "tf1-suisse" }),
];

// Numbers stand in the order sd, uhd, fhd, other. In the first row uhd stands for its channel with
// 1 and other has 2. With merge off all four are numbered, yet sdHide still hides the SD one.
test.each([
  ["hide", "best", ["uhd", "other"], [0, 1, 0, 2]],
  ["hide", "fhd", ["fhd", "other"], [0, 0, 1, 2]],
  ["off", "best", ["uhd", "fhd", "other"], [1, 2, 3, 4]],
] as const)("versions of a channel with merge %s and quality %s", (merge, prefQuality, ids, nos) => {
  Object.assign(S.o, { merge, prefQuality });
  hold(...tf1());
  expect(shown()).toEqual(ids);
  expect(numbers()).toEqual(nos);
  // Read at each call of visible, so this needs no touch.
  st.edit = true;
  expect(shown()).toHaveLength(4);
});

test.each<[string, () => void, string[], string[]]>([
  ["in a hidden category", () => (S.hg = ["live|FR | HD"]), ["sd"], ["hd", "sd"]],
  ["in a locked category", () => provide({ lockActive: () => true }), ["sd"], ["sd"]],
  ["set aside", () => (S.bad = { hd: 1 }), ["sd"], ["sd"]],
  ["hidden by itself", () => (S.hidK = ["U|http://a/hd"]), [], []],
])("a version stands in only where it is shown itself: one %s", (_, act, alone, all) => {
  // Set in each row, but without effect until lockActive answers true.
  S.lock = ["FR | HD"];
  hold(
    item("hd", "TF1 HD", { group: "FR | HD", url: "http://a/hd" }),
    item("sd", "TF1 SD"),
    item("m6", "M6"),
  );
  expect([shown(), numbers()]).toEqual([
    ["hd", "m6"],
    [1, 0, 2],
  ]);
  act();
  touch();
  expect(shown()).toEqual([...alone, "m6"]);
  // The length is 1 or 0: sd has the channel's number 1 when it stands in, and none otherwise.
  expect(numOf(S.ch[1]!)).toBe(alone.length);
  expect(S.ch.filter(visibles(true)).map((c) => c.id)).toContain("sd");
  Object.assign(S.o, { merge: "show" });
  touch();
  expect(shown()).toEqual([...all, "m6"]);
});

test("the next version takes the place of a hidden one, but not of those hidden by older versions", () => {
  hold(...tf1().map((c) => ({ ...c, url: `http://a/${c.id}` })));
  S.hidK = ["U|http://a/uhd"];
  expect(shown()).toEqual(["fhd", "other"]);
  // The hidden uhd is the first of its versions, so the keys of fhd and sd join it, which makes
  // three.
  hideVersions();
  expect(shown()).toEqual(["other"]);
  expect(S.hidK).toHaveLength(3);
});

test("a title line stands for no channel, and names that say nothing are no versions", () => {
  hold(
    item("1", "### TF1 ###"),
    item("2", "TF1"),
    item("3", "⚽"),
    item("4", "🎬"),
    item("5", "-----"),
    item("6", "-----"),
  );
  expect(shown()).toEqual(["1", "2", "3", "4", "5", "6"]);
  // The title line and the dashes are separators without a number; TF1 and the two symbols count
  // as 1, 2 and 3.
  expect(numbers()).toEqual([0, 1, 2, 3, 0, 0]);
});

test("provider numbers hold when most channels have one; radios and sources that are off take none", () => {
  S.srcs = [{ id: "b", kind: "m3u", name: "", at: 0, on: false }];
  const channels = [
    item("off", "Un", { num: 7, s: "b" }),
    item("a", "Deux", { num: 7 }),
    item("b", "Trois", { num: 7 }),
    item("r", "Fun", { num: 1, group: "RADIOS FM" }),
  ];
  hold(...channels, item("c", "Quatre"));
  // Two of the three countable channels have a number, so the provider's hold. The first one keeps
  // 7, the second gets nothing.
  expect(numbers()).toEqual([0, 7, 0, 0, 0]);
  expect(ensureIdx().byNum.get(7)?.id).toBe("a");
  // Now it is two of five, less than half, so places count instead.
  hold(...channels, item("c", "Quatre"), item("d", "Cinq"), item("e", "Six"));
  expect(numbers()).toEqual([0, 1, 2, 0, 3, 4, 5]);
  expect(shown()).not.toContain("off");
});

test("films are grouped only on request, the wanted language first", () => {
  const films = [
    item("vo", "Dune 4K VOSTFR (2021)", { type: "film" }),
    item("vf", "Dune HD VF (2021)", { type: "film" }),
    item("serie", "Dune (2021)", { type: "serie" }),
  ];
  hold(...films);
  expect(shown()).toEqual(["vo", "vf", "serie"]);
  Object.assign(S.o, { mergeVod: true });
  hold(...films);
  expect(shown()).toEqual(["vf", "serie"]);
  // The wanted language outweighs quality: the HD film in French precedes the 4K one. The series
  // stays apart.
  expect(versions(films[0]!).map((c) => c.id)).toEqual(["vf", "vo"]);
});

test("what is locked, for adults, hidden or set aside doesn't show", () => {
  hold(
    item("1", "Un"),
    item("2", "Deux", { group: "Adultes 18+" }),
    item("3", "Trois", { group: "Soirée", _og: "XXX" }),
    item("4", "Quatre", { group: "Dessins animés" }),
    item("5", "Cinq", { url: "http://a/5" }),
    item("constructor", "Six"),
    item("7", "XXX Sept"),
    item("8", "Huit", { group: "VIP", adult: 1 }),
  );
  S.hidK = ["U|http://a/5"];
  S.bad = { 4: 1 };
  // The id "constructor" would be found in any plain object through its prototype; only own keys
  // of S.bad count.
  expect(shown()).toEqual(["1", "2", "3", "constructor", "7", "8"]);
  provide({ lockActive: () => true });
  // The lock goes by category: 3 falls under it through its original name, while 7 and 8 stay.
  expect(shown()).toEqual(["1", "constructor", "7", "8"]);
  S.bad = undefined;
  // A child sees what isn't locked, nor for adults wherever it stands; in his own mode only what is made for him.
  provide({ kids: () => true });
  // A child's view judges items singly, so 7 goes for its name and 8 for its adult mark.
  expect(shown()).toEqual(["1", "4", "constructor"]);
  expect(["FR | TNT", "VIP", "*"].map(lockedGroup)).toEqual([false, true, false]);
  Object.assign(S.o, { kidsMode: true });
  expect(shown()).toEqual(["4"]);
  expect(lockedGroup("FR | TNT")).toBe(true);
});

test("an index made ahead is the one used, unless what it depends on has changed", async () => {
  const next = tf1();
  await indexAhead(next);
  const read = vi.fn(() => "TF1 HD");
  // A rebuild would read this name, so an untouched getter proves that the prepared index was
  // used.
  Object.defineProperty(next[3]!, "name", { get: read });
  setCatalogue(next);
  expect(numbers()).toEqual([0, 1, 0, 2]);
  expect(read).not.toHaveBeenCalled();

  await indexAhead(next);
  // No index made so far had merge off, so a new one is built.
  Object.assign(S.o, { merge: "off" });
  touch();
  expect(numbers()).toEqual([1, 2, 3, 4]);
});
