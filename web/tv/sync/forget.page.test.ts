/*
 * Checks the three ways of forgetting against one hand-filled state at a frozen clock: what leaves
 * the state, and which dated marks stay behind in gPosDel and gHistDel. The steps build on each
 * other, so their order matters.
 */
import { expect, test, vi } from "vitest";
import { C } from "../ctx";
import { getPos, itemKey, opt, reindex, S } from "../data";
import { forgetHist, forgetSeries, syncForgetAll } from "../sync";

test("what is forgotten here is dated, so that the other devices forget it too", () => {
  vi.useFakeTimers({ now: 5000 });
  C.syncSoon = vi.fn();
  const c = { id: "a", name: "Une", group: "", logo: "", tvg: "", url: "http://tv.test/a" };
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [c];
  reindex();
  const at = { t: 60, d: 600, at: 1 };
  S.pos = { e1: { ...at, sid: "s" }, e2: { ...at, m: { id: "s", n: "", logo: "" } }, film: at };
  S.sp = { s: { ep: { id: "3", url: "e3" }, at: 1 } };
  forgetSeries(["s"]);
  expect([Object.keys(S.pos), S.sp, getPos("e1")]).toEqual([["film"], {}, null]);
  // e1 is found by its sid and e2 by its m.id; e3 has no position at all, only an episode in S.sp,
  // yet it is dated too.
  expect(opt("gPosDel")).toEqual({ e1: 5000, e2: 5000, e3: 5000 });
  expect(C.syncSoon).toHaveBeenCalledExactlyOnceWith(1500);

  S.tvh = ["a", "b"];
  Object.assign(S.o, { tvLast: "a", tvhT: { a: 1, b: 2 } });
  forgetHist(["a"], false);
  expect([S.tvh, opt("tvLast"), opt("tvhT")]).toEqual([["b"], "b", { b: 2 }]);
  expect(opt("gHistDel")).toEqual({ a: 5000, [itemKey(c)]: 5000 });
  syncForgetAll();
  expect([S.tvh, S.pos, opt("tvLast")]).toEqual([[], {}, ""]);
  expect(C.syncSoon).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
