/*
 * Runs the removals from the history and from the resume positions against the page's own store,
 * with the clock held at 50 so that the date of a removal can be compared exactly.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { desktop, item, reset } from "../../../test/desktop";
import type { Ctx } from "../app/ctx";
import { getPos, S } from "../store";
import { forgetHist, forgetPos } from "./forget";

let ctx: Ctx;
beforeAll(async () => {
  ctx = await desktop();
  vi.useFakeTimers({ toFake: ["Date"], now: 50 });
});

test("what is taken out of the history is dated under every name, and the last channel with it", () => {
  const film = item("v1", "Film", { type: "film" });
  // The dates run 9, 8, 7, 6. Once x1 is gone, v1 is a film and "gone" isn't in the catalogue, so
  // the last live channel becomes x2, with its own date 6.
  const hist = ["x1", "v1", "gone", "x2"].map((id, i) => ({ id, at: 9 - i }));
  reset({ ch: [item("x1", "Une"), film, item("x2", "Deux")], hist });
  Object.assign(S.o, { lastId: "x1", lastAt: 9 });
  forgetHist(["x1"]);
  expect(S.hist.map((h) => h.id)).toEqual(["v1", "gone", "x2"]);
  expect(S.histDel).toEqual({ x1: 50, [ctx.itemKey(S.ch[0]!)]: 50 });
  expect([S.o.lastId, S.o.lastAt]).toEqual(["x2", 6]);
  forgetHist(["x2"]);
  expect(S.o.lastId).toBeNull();
});

test("a title that is forgotten begins anew", () => {
  const url = (port: number) => `http://tv:${port}/movie/u/p/1.mkv`;
  reset({ pos: { [url(80)]: { t: 60, d: 90, at: 1 } } });
  expect(getPos(url(90))?.t).toBe(60);
  forgetPos([url(80)]);
  expect([getPos(url(90)), S.posDel]).toEqual([null, { [url(80)]: 50 }]);
});
