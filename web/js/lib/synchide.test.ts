/*
 * Follows what a user hides, renames and puts into lists from local ids to dated marks under
 * portable keys, and back. The reconcile functions compare the local state with the last marks and
 * date the differences, the merge functions join the marks of two devices, and the apply functions
 * turn marks into local state again. The flag and regain functions keep apart what a device lacked
 * and what its user removed. An index with only some of the channels plays a device whose sources
 * haven't all loaded.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import {
  applyLists,
  applyRen,
  flagLists,
  flagRen,
  foundLists,
  fromLegacy,
  mergeLists,
  mergeMarks,
  mergeRen,
  parseG,
  reconcile,
  reconcileLists,
  reconcileRen,
  regainLists,
  regainRen,
} from "./synchide";
import { keyIndex } from "./synckeys";
import { DAY } from "./units";

const NOW = Date.UTC(2026, 5);

/** Channels 1 to 3, each with the id "x" and its number; "none" has no key. */
const index = (...numbers: number[]) => {
  const item = (o: Partial<CatalogItem>) => ({ id: "none", name: "", logo: "", group: "", tvg: "", ...o });
  return keyIndex([...numbers.map((x) => item({ id: `x${x}`, x })), item({})], () => ({
    kind: "xt",
    h: "h",
  }));
};
const all = index(1, 2, 3);
/**
 * A number is short for the key of that channel, so 2 becomes "L|h|2"; a text such as "#none" is
 * taken as it is.
 */
const mark = (list: string, n: number | string) => `${list}\u0001${typeof n === "number" ? `L|h|${n}` : n}`;

// The clock says 5, far before NOW. "b" is no longer hidden, so it is dated NOW + 1 to win over
// its old mark, and so is "c", which is hidden again. "gone" isn't known here and keeps its mark.
test("only what is known here can have been shown again here, and a slow clock dates after what it replaces", () => {
  const marks = { hidAt: { a: NOW, b: NOW, gone: NOW }, shwAt: { c: NOW } };
  const { hidAt, shwAt } = reconcile(
    new Set(["a", "c", ""]),
    (key) => key !== "gone",
    marks.hidAt,
    marks.shwAt,
    5,
  );
  expect(hidAt).toEqual({ a: NOW, b: NOW, gone: NOW, c: NOW + 1 });
  expect(shwAt).toEqual({ c: NOW, b: NOW + 1 });
  expect(marks).toEqual({ hidAt: { a: NOW, b: NOW, gone: NOW }, shwAt: { c: NOW } });
});

test("what was shown again is forgotten when nobody can miss it", () => {
  const [old, recent, dead] = [NOW - 121 * DAY, NOW - 119 * DAY, Date.UTC(1970, 0, 2)];
  const shwAt = { tie: recent, old, recent, hidden: old, dead };
  // The limit lies between 119 and 121 days. At equal dates, shown wins over hidden, as "tie"
  // tells. "hidden" keeps its old mark because there is still one of hiding beside it.
  const merged = mergeMarks({ hidAt: { tie: recent, hidden: NOW } }, { shwAt }, NOW);
  // A clock that stands in 1970 doesn't tell how old a mark is.
  expect(merged).toEqual({ hidAt: { hidden: NOW }, shwAt: { tie: recent, recent, hidden: old, dead } });
});

test("hidden categories of older versions", () => {
  expect(parseG("G|film|Kids | Cartoons")).toEqual({ t: "film", name: "Kids | Cartoons" });
  expect([parseG("G|film"), parseG("C|L|h|1")]).toEqual([null, null]);
  const typesOf = (name: string) => (name === "Ciné" ? ["film"] : []);
  // A name without a type gets the types that have such a category, and all three when none is
  // found. "film|Ciné" comes up twice but is listed once.
  expect(fromLegacy(["live|News", "Ciné", "", "film|Ciné", "?"], typesOf)).toEqual([
    "live|News",
    "film|Ciné",
    "live|?",
    "film|?",
    "serie|?",
  ]);
});

test("names: the later one holds, and only for what is here can one have been taken back", () => {
  const renK = reconcileRen(
    { x1: "Un", none: "?" },
    index(1, 2),
    { "L|h|2": ["Deux", 9], "L|h|3": ["Trois", 9] },
    5,
  );
  // Channel 2 is here without its name, so the name was taken back: an empty one, dated 9 + 1
  // because the clock is behind. Channel 3 isn't in this index, so its name stays.
  expect(renK).toEqual({ "L|h|1": ["Un", 5], "L|h|2": ["", 10], "L|h|3": ["Trois", 9] });
  const merged = mergeRen(renK, { "L|h|1": ["One", 5], "L|h|2": ["Two", 11], "L|h|3": "?" as never });
  expect(merged).toEqual({ "L|h|1": ["Un", 5], "L|h|2": ["Two", 11], "L|h|3": ["Trois", 9] });
  // An empty name removes the local one, as for x1, while x3 is kept because this index doesn't
  // know it.
  expect(applyRen({ x1: "old", x3: "kept" }, index(1, 2), { "L|h|1": ["", 1], "L|h|2": ["Two", 1] })).toEqual(
    {
      x2: "Two",
      x3: "kept",
    },
  );
});

test("personal lists: what was done to them here since", () => {
  const lm = {
    a: { n: "A", at: 9, del: 0 },
    dead: { n: "D", at: 3, del: 9 },
    gone: { n: "G", at: 9, del: 0 },
  };
  const li = { [mark("a", 1)]: [1, 9], [mark("a", 2)]: [1, 9], [mark("a", 7)]: [1, 9] } as never;
  const lists = [
    { id: "a", name: "A+", ids: ["x1", "x3", "none", "unknown"] },
    { id: "dead", name: "D", ids: [] },
  ];
  // "dead" is in the lists again, so it is dated after its removal, and "gone" is missing, so it
  // counts as removed. Channel 7 stays because no item here has its key. New entries get rising
  // dates, 5 and 6, which hold their order, and the id "unknown" gets no mark.
  const out = reconcileLists(lists, all, lm, li, 5);
  expect(out.lm).toEqual({
    a: { n: "A+", at: 10, del: 0 },
    dead: { n: "D", at: 10, del: 9 },
    gone: { n: "G", at: 9, del: 10 },
  });
  expect(out.li).toEqual({
    [mark("a", 1)]: [1, 9],
    [mark("a", 2)]: [0, 10],
    [mark("a", 7)]: [1, 9],
    [mark("a", 3)]: [1, 5],
    [mark("a", "#none")]: [1, 6],
  });
});

test("personal lists as they are shown: by date, watch later the newest first", () => {
  const { lm, li } = mergeLists(
    {
      lm: { b: { n: "B", at: 5, del: 0 }, off: { n: "Off", at: 4, del: 0 } },
      li: { [mark("b", 1)]: [1, 7] },
    },
    {
      lm: {
        b: { n: "old", at: 4, del: 0 },
        off: { n: "Off", at: 1, del: 4 },
        later: { n: "L", at: 2, del: 0 },
      },
      li: {
        [mark("b", 2)]: [1, 6],
        [mark("later", 1)]: [1, 1],
        [mark("later", 3)]: [1, 2],
        [mark("off", 1)]: [1, 1],
      },
    },
  );
  // "off" was added at 4 and removed at 4, and a tie counts as removed. Lists come by their date,
  // 2 before 5.
  expect(applyLists(lm, li, all)).toEqual([
    { id: "later", name: "L", ids: ["x3", "x1"] },
    { id: "b", name: "B", ids: ["x2", "x1"] },
  ]);
});

test.each(["a", "later"])("the list « %s » keeps the order that the user gives it", (id) => {
  const list = { id, name: "", ids: ["x1", "x2", "x3"] };
  const { lm, li } = foundLists([list], all, NOW);
  // Another device may get the marks one after the other, as its sources come.
  const shuffled = Object.fromEntries(Object.entries(li).sort(([a], [b]) => b.localeCompare(a)));
  for (const marks of [li, shuffled]) expect(applyLists(lm, marks, all)[0]!.ids).toEqual(list.ids);
  // `moved` says that the user changed the order, so the new one has to win over the dates of the
  // old marks.
  const moved = { ...list, ids: ["x3", "x1", "x2"], moved: 1 as const };
  const next = reconcileLists([moved], all, lm, li, NOW);
  expect(applyLists(next.lm, next.li, all)[0]!.ids).toEqual(moved.ids);
});

test.each(["a", "later"])("what comes back to the list « %s » has its old place", (id) => {
  const { lm, li } = foundLists([{ id, name: "", ids: ["x1", "x2", "x3"] }], all, NOW);
  const few = index(3, 2);
  // The index lacks x1, so applyLists leaves it out. The flagged marks let regainLists put it back
  // in front once it is known.
  const [list] = regainLists(applyLists(lm, li, few), all, flagLists(li, few));
  expect(list!.ids).toEqual(["x1", "x2", "x3"]);
  const moved = { id, name: "", ids: ["x3", "x2"], moved: 1 as const };
  // After the user's own sorting the old place no longer counts, and x1 goes to the end.
  expect(regainLists([moved], all, flagLists(li, few))[0]!.ids).toEqual(["x3", "x2", "x1"]);
});

test.each(["a", "later"])("the list « %s » keeps its order while sources come one after the other", (id) => {
  const list = { id, name: "", ids: ["x1", "x2", "x3"] };
  // Whichever channels load first, those that get their marks later must not slip to the end or
  // the front because of their later date.
  for (const first of [index(1), index(2), index(3), index(1, 3)]) {
    for (const some of [foundLists([list], first, NOW), reconcileLists([list], first, {}, {}, NOW)]) {
      const { lm, li } = reconcileLists([list], all, some.lm, some.li, NOW + 9);
      expect(applyLists(lm, li, all)[0]!.ids).toEqual(list.ids);
    }
  }
  // Another one comes back at the same time.
  const { li } = foundLists([{ ...list, ids: ["x2", "x3"] }], all, NOW);
  const [back] = regainLists([{ ...list, ids: ["x1", "x3"] }], all, flagLists(li, index(3)));
  // Only x1 and x3 are compared, so the place of x2 among them is left open.
  expect(back!.ids.filter((x) => x !== "x2")).toEqual(["x1", "x3"]);
});

test("what has no date yet, because its source has never loaded, stays in its list", () => {
  const list = { id: "a", name: "", ids: ["x1", "x2", "x3"] };
  const few = index(1, 3);
  const { lm, li } = foundLists([list], few, NOW);
  // The last argument is the list as it stands here: x2 has no item in this index and would
  // otherwise be lost.
  const taken = applyLists(lm, li, few, [list]);
  expect(taken[0]!.ids).toEqual(list.ids);
  const later = reconcileLists(taken, all, lm, li, NOW + 9);
  expect(applyLists(later.lm, later.li, all, taken)[0]!.ids).toEqual(list.ids);
  // What another device has taken out is known by its key.
  const out = reconcileLists([{ ...list, ids: ["x1", "x3"] }], all, later.lm, later.li, NOW + 20);
  expect(applyLists(out.lm, out.li, all, [list])[0]!.ids).toEqual(["x1", "x3"]);
});

test("what a device lacked is not what its user removed", () => {
  const lm = { a: { n: "A", at: 1, del: 0 } };
  const few = index(1);
  const li = flagLists({ [mark("a", 1)]: [1, 1], [mark("a", 2)]: [1, 2] }, few);
  const renK = flagRen({ "L|h|2": ["Deux", 3] }, few);

  // Regaining has to come before reconciling. Otherwise the missing x2 would be dated as a removal
  // and taken from the other devices too.
  const lists = regainLists(applyLists(lm, li, few), all, li);
  expect(lists).toEqual([{ id: "a", name: "A", ids: ["x1", "x2"] }]);
  expect(reconcileLists(lists, all, lm, li, 9).li).toEqual(li);
  const ren = regainRen({}, all, renK);
  expect(ren).toEqual({ x2: "Deux" });
  // A name that the user has given here meanwhile isn't overwritten by the regained one.
  expect(regainRen({ x2: "mine" }, all, renK)).toEqual({ x2: "mine" });
  expect(reconcileRen(ren, all, renK, 9)).toEqual(renK);
});
