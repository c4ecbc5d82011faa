/*
 * Exercises the list on one shared `S`, each step building on the last.
 */
import { expect, test } from "vitest";
import type { FavList } from "../types/catalog";
import { inLater, laterIds, toggleLater } from "./later";

test("the list is made by the first addition, and keeps its role under another name", () => {
  const S: { lists: FavList[] } = { lists: [{ id: "l1", name: "Noël", ids: ["x"] }] };
  // Asking makes no list: only an addition does, so Noël is still alone here.
  expect([inLater(S, "a"), laterIds(S), S.lists.length]).toEqual([false, [], 1]);

  expect(["a", "b", "c"].map((id) => toggleLater(S, id))).toEqual([true, true, true]);
  expect(S.lists[0]).toEqual({ id: "later", name: "À voir plus tard", ids: ["c", "b", "a"] });

  S.lists[0]!.name = "Ce week-end";
  expect(toggleLater(S, "b")).toBe(false);
  expect(laterIds(S)).toEqual(["c", "a"]);
});
