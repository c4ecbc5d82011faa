/*
 * Drives the favourites through the page: gestures and button presses change the shared store,
 * then the checks read both the store and the rows drawn from it. Drawing is forced with `drawNow`
 * before rows are read after a change. Tests that reset again hand `S.ch` back in, which keeps the
 * two items made beforehand.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { desktop, item, press, reset, texts } from "../../../test/desktop";
import { drawNow, tell } from "../changes";
import { S } from "../store";
import { $$ } from "../util";
import { deleteList, favAll, favSetFor, inList, setInList, toggleFav } from "./favs";
import { itemMenu } from "./menus/item";
import { openGroup, setTab } from "./nav";
import { st } from "./state";

beforeAll(desktop);
beforeEach(() => reset({ ch: [item("x1", "Un"), item("x9", "Neuf")] }));

test("the star toggles, and both gestures are dated", () => {
  const stars = () => {
    drawNow();
    return $$("#chs .star.f").length;
  };
  toggleFav("x1");
  // Adding x1 a second time leaves one entry, as `setInList` returns the ids unchanged when the
  // item is there.
  setInList("x1", "", true);
  expect([S.fav, Object.keys(S.favAt!), S.favDel, stars()]).toEqual([["x1"], ["x1"], {}, 1]);
  toggleFav("x1");
  // Removal leaves the date in `favAt` and adds one in `favDel`; only adding again clears the
  // latter.
  expect([S.fav, Object.keys(S.favAt!), Object.keys(S.favDel!), stars()]).toEqual([[], ["x1"], ["x1"], 0]);
});

test("with personal lists the star asks which; the set of all favourites follows every list", () => {
  reset({ ch: S.ch, lists: [{ id: "l1", name: "Sport", ids: ["x9"] }] }, { tab: "fav" });
  const all = favAll();
  expect([favAll() === all, texts("#chs .t b")]).toEqual([true, ["Neuf"]]);
  toggleFav("x1");
  // With a personal list, `toggleFav` only opens the menu; nothing changes until an entry is
  // pressed.
  expect(S.fav).toEqual([]);
  press("Sport");
  drawNow();
  // The set has x9 first, as in the list, while the page shows catalogue order.
  expect([S.lists[0]!.ids, [...favAll()], texts("#chs .t b")]).toEqual([
    ["x9", "x1"],
    ["x9", "x1"],
    ["Un", "Neuf"],
  ]);
  expect([[...favSetFor("F:")], inList("x1", "inconnue"), st.tab]).toEqual([[], false, "fav"]);
});

test("an open list has its own order, and « En premier » moves within it", async () => {
  reset({ ch: S.ch, fav: ["x1"], lists: [{ id: "l1", name: "Sport", ids: ["x9", "x1"] }] }, { tab: "fav" });
  await openGroup("fav", "F:l1");
  const names = () => {
    drawNow();
    return texts("#chs .t b");
  };
  expect(names()).toEqual(["Neuf", "Un"]);
  itemMenu(S.ch.find((c) => c.id === "x1")!, { x: 0, y: 0 });
  press("En premier");
  expect([names(), S.fav]).toEqual([["Un", "Neuf"], ["x1"]]);
});

test("the bar of the edit mode takes favourites out of the open list only, and puts them back in place", async () => {
  const state = { fav: ["x9", "x1"], favOrd: 5, lists: [{ id: "l1", name: "Sport", ids: ["x1", "x9"] }] };
  for (const [group, left] of [
    ["F:l1", [["x9", "x1"], ["x9"]]],
    ["F:", [["x9"], ["x1", "x9"]]],
    ["*", [["x9"], ["x9"]]],
  ] as const) {
    // `takeOut` and its undo write into the list objects, so without a clone one round would alter
    // the expected values of the next.
    reset({ ch: S.ch, ...structuredClone(state) }, { tab: "fav", grp: group, edit: true });
    st.selC.add("x1");
    tell("ticks");
    press("Retirer des favoris");
    expect([S.fav, S.lists[0]!.ids, S.ch.length, st.tr.length]).toEqual([...left, 2, 0]);
    // Wherever the user has gone meanwhile.
    st.grp = "F:l1";
    // For "F:l1", re-adding x1 gives x9, x1; the order noted before removal then restores x1, x9.
    press("Annuler");
    // To other devices that is no new order.
    expect([S.fav, S.favOrd, S.lists[0]!.ids]).toEqual([state.fav, 5, state.lists[0]!.ids]);
  }
  press("Terminer");
  expect(st.edit).toBe(false);
});

test("nobody comes back to a list that was deleted", async () => {
  reset({ ch: S.ch, fav: ["x1"], lists: [{ id: "l1", name: "Sport", ids: ["x9"] }] }, { tab: "fav" });
  await openGroup("fav", "F:l1");
  deleteList("l1");
  setTab("live");
  setTab("fav");
  // x9 was only in the deleted list, so all favourites come down to x1.
  expect(texts("#chs .t b")).toEqual(["Un"]);
});
