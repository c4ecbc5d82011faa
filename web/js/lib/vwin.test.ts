/*
 * Checks the arithmetic that tells which items of a long list or grid to show. Both layouts are
 * shared: a list whose item 2 is a 20 px separator among 50 px rows, and ten tiles in four rows of
 * three.
 */
import { expect, test } from "vitest";
import { covers, heightOf, indexAt, listOffsets, rangeFor, topOf } from "./vwin";

const off = listOffsets(6, (i) => i === 2, 50, 20);
const list = { n: 6, off };
const grid = { n: 10, cols: 3, rowStep: 100 };

test("separator lines take their own height", () => {
  expect([...off]).toEqual([0, 50, 100, 120, 170, 220, 270]);
  expect([topOf(list, 3), topOf(list, 99), heightOf(list)]).toEqual([120, 270, 270]);
  expect([topOf(grid, 5), heightOf(grid)]).toEqual([100, 400]);
});

// An item owns its top but not its bottom: 119 is still the separator, 120 the next row.
test.each([
  [-10, 0],
  [99.9, 1],
  [100, 2],
  [119, 2],
  [120, 3],
  [9999, 5],
])("at height %d stands item %d", (y, i) => expect(indexAt(off, y)).toBe(i));

// Ranges leave out their end. In the grid, 150 to 210 touches rows 1 and 2, hence items 3 to 8.
test.each([
  ["a band inside", list, 110, 130, 0, [2, 4]],
  ["a margin", list, 110, 130, 20, [1, 4]],
  ["above everything", list, -500, -400, 0, [0, 1]],
  ["below everything", list, 900, 999, 0, [5, 6]],
  ["whole rows of a grid", grid, 150, 210, 0, [3, 9]],
  ["the short last row", grid, 250, 900, 0, [6, 10]],
  ["an empty list", { n: 0, off: listOffsets(0, () => false, 1, 1) }, 0, 600, 300, [0, 0]],
])("the range for %s", (_, g, top, bottom, margin, range) => {
  expect(rangeFor(g, top, bottom, margin)).toEqual(range);
});

test("a shown range serves until it lacks an item", () => {
  expect([covers(3, 9, 3, 9), covers(3, 9, 2, 5), covers(3, 9, 5, 10)]).toEqual([true, false, false]);
});
