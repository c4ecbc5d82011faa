/*
 * Checks how much the trailer cache keeps and for how long, with times passed in wherever an age
 * matters.
 */
import { expect, test } from "vitest";
import { type TrailerCache, trGet, trKey, trPut } from "./trcache";
import { DAY } from "./units";

const list = (n: number) =>
  Array.from(
    { length: n },
    (_, i) => ({ id: `${i}`, title: "x".repeat(200), lang: "fr", src: "yt" }) as const,
  );

test("a title's first trailers are kept for 30 days", () => {
  const state: TrailerCache = {};
  expect([trKey(" Dune ", "2021", false), trKey("Lupin", "", true)]).toEqual(["dune|2021|f", "lupin||s"]);
  expect([trPut(state, "a", [], 0), state]).toEqual([false, {}]);
  expect(trPut(state, "a", list(6), 0)).toBe(true);
  // Six trailers went in: four remain, their titles cut from 200 characters to 120. At exactly 30
  // days they are gone.
  expect(trGet(state, "a", 29 * DAY)?.map((t) => t.title.length)).toEqual([120, 120, 120, 120]);
  expect([trGet(state, "a", 30 * DAY), trGet(state, "b"), trGet({ trc: { a: null } }, "a")]).toEqual([
    null,
    null,
    null,
  ]);
});

test("the oldest of 400 titles makes room", () => {
  const state: TrailerCache = {};
  // Title 9 gets time 1, the others 100 or more: the oldest goes, not the first one stored.
  for (let i = 0; i < 401; i++) trPut(state, `${i}`, list(1), i === 9 ? 1 : 100 + i);
  expect([Object.keys(state.trc ?? {}).length, state.trc?.["9"]]).toEqual([400, undefined]);
});
