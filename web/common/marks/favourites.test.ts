/*
 * Checks that `dateFavs` finds one channel under two ids and dates a new gesture after the latest
 * one known.
 */
import { expect, test } from "vitest";
import { S } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { catalogue } from "../catalogue";
import { dateFavs } from "./favourites";

test("a star counts after every gesture for the same channel, also under the ids of an account that was added anew", () => {
  const channel = { id: "c:1", name: "Un", tvg: "un.fr" } as CatalogItem;
  Object.assign(catalogue, { get: (id: string) => (id === channel.id ? channel : undefined) });
  // The catalogue lacks these ids, so their names come from here. That of `b:1` equals the key
  // made from the channel `c:1`.
  S.ks = { "b:1": "T|un.fr|un", "b:2": "T|deux.fr|deux" };
  // Another device's clock is ahead.
  const at = Date.now() + 60_000;
  // For `c:1` the later of 5 and `at` counts, which gives `at + 1`.
  const date = dateFavs({ "c:1": 5 }, { "b:1": at, "b:2": 2 * at }, undefined);
  expect([date("c:1"), date("b:2")]).toEqual([at + 1, 2 * at + 1]);
  // Nothing is known of this id, so it gets the present time, a minute before `at`.
  expect(date("c:3")).toBeLessThan(at);
});
