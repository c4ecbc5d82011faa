/*
 * Checks which home rows are drawn, in what order, and how a user's choice is stored. `all` gives
 * each row content, so a row missing from a plan is hidden, unless the test emptied it.
 */
import { expect, test } from "vitest";
import { hiddenSet, isEvening, plan, ROWS, type RowId, toggleRow } from "./homeplan";

const hide = (...homeHide: string[]) => ({ homeHide, homeShow: [] });
const all = Object.fromEntries(ROWS.map((r) => [r.id, [1]])) as Record<RowId, number[]>;
const ids = (rows: { id: string }[]) => rows.map((r) => r.id).join(" ");

test("rows without content are left out, and the evening begins with what one watches then", () => {
  const some = { ...all, newep: [], later: undefined, live: { items: [] }, foryou: { items: [1] } };
  // An empty list, nothing at all and an empty `items` each drop their row. `upc` has content but
  // is off until added.
  expect(ids(plan<unknown>(some, hide()))).toBe(
    "cont sport tonight because top10 foryou newf news because2 mylist queue",
  );
  // The sort is stable: behind the evening's rows, the others keep the order of the day.
  expect(ids(plan(all, hide("cont"), true))).toBe(
    "tonight queue newep later live sport because top10 foryou newf news because2 mylist",
  );
});

// `live` counts as hidden only when all three old ids are there. With two it is still shown, so
// the toggle hides it, and the old ids give way to the new one. An unknown id changes nothing.
test.each<[was: string[], id: RowId, now: string[], shown: boolean]>([
  [["queue", "cont"], "tonight", ["cont", "queue", "tonight"], false],
  [["queue", "cont"], "cont", ["queue"], true],
  // What older versions hid.
  [["now", "favl", "recl"], "live", [], true],
  [["now", "favl"], "live", ["live"], false],
  [["favv"], "mylist", [], true],
  [["cont"], "none" as RowId, ["cont"], true],
])("of the hidden rows %s, the choice of %s leaves %s", (was, id, now, shown) => {
  const choice = toggleRow(hide(...was), id);
  expect(choice.homeHide).toEqual(now);
  expect(hiddenSet(choice).has(id)).toBe(!shown);
});

test("a row that is off at first is added and removed again", () => {
  // For a row that is off at first only `homeShow` counts, so its id in `homeHide` has no effect.
  const added = toggleRow(hide("upc"), "upc");
  expect([hiddenSet(hide()).has("upc"), hiddenSet(added).has("upc")]).toEqual([true, false]);
  expect(toggleRow(added, "upc").homeShow).toEqual([]);
});

test("the evening ends at two", () => {
  const times = ["18:59", "19:00", "23:59", "00:00", "01:59", "02:00"];
  expect(times.map((t) => isEvening(new Date(`2026-12-20T${t}`)))).toEqual([
    false,
    true,
    true,
    true,
    true,
    false,
  ]);
});
