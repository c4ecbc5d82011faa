import { expect, test } from "vitest";
import type { Source } from "../types/catalog";
import type { SharedData } from "../types/sync";
import { keyIndex } from "./synckeys";
import {
  mergeShared,
  openPw,
  parOf,
  planRem,
  planSrcs,
  reconcileRem,
  reconcileSrcs,
  reconcileVal,
  sealPw,
  sealSrcs,
  srcKey,
} from "./syncshared";
import { DAY } from "./units";

const NOW = Date.UTC(2026, 5);
const source = (o: Partial<Source>): Source => ({ id: "a", kind: "xt", name: "", at: 0, ...o });
const xt = (p: string, name = "") => source({ h: "http://H/", u: "Me", p, name });

test.each([
  [{ kind: "xt", h: " HTTP://Host:80/ ", u: " Me " }, "X|host:80|me"],
  [{ kind: "xt", h: "host" }, ""],
  [{ kind: "m3u", url: " http://H/List.m3u " }, "M|http://H/List.m3u"],
  [{ kind: "m3u" }, ""],
  [{ kind: "stk", url: "http://P/c/", p: "00:1A:79" }, "K|p/c|00:1a:79"],
  [{ kind: "stk", url: "http://P/c/" }, ""],
] as const)("a subscription is one, however it was typed: %j", (o, key) => {
  expect(srcKey(source(o))).toBe(key);
});

test("what was done to the sources here", () => {
  const first = reconcileSrcs([xt("a"), xt("b", "twice")], {}, NOW);
  const mark = first["X|h|me"]!;
  expect(mark).toMatchObject({ at: NOW, del: 0, here: 1, dirty: 1, pe: "", d: { name: "" } });

  const sealed = { "X|h|me": { ...mark, pe: "g1:" }, other: { ...mark, here: 0 as const } };
  expect(reconcileSrcs([xt("a", "New")], sealed, 5)["X|h|me"]).toMatchObject({ at: NOW + 1, pe: "g1:" });
  expect(reconcileSrcs([xt("c")], sealed, 5)["X|h|me"]).toMatchObject({ at: NOW + 1, pe: "" });
  const gone = reconcileSrcs([], sealed, 5);
  expect([gone["X|h|me"]!.del, gone["other"]!.del]).toEqual([NOW + 1, 0]);
  expect(reconcileSrcs([], sealed, 5, false)["X|h|me"]!.del).toBe(0);
});

test("what the account's sources ask of this device", () => {
  const [mine, twin] = [xt("a"), xt("a")];
  const here = reconcileSrcs([mine], {}, 10);
  const mark = here["X|h|me"]!;
  const plan = (o: object) => planSrcs([mine, twin], { "X|h|me": { ...mark, ...o } }, here);
  expect(plan({ at: 11, pe: "new" }).update).toEqual([{ s: mine, m: expect.anything() }]);
  expect(plan({ at: 10, pe: "new" }).update).toEqual([]);
  expect(plan({ del: 11 }).remove).toEqual([mine, twin]);
  expect(planSrcs([], { k: mark, dead: { ...mark, del: 99 } }).add).toEqual([{ k: "k", m: mark }]);
});

test("a value that a device merely found there asks for nothing, and takes no PIN from anybody", () => {
  const par = (pin: string) => parOf({ pin, lock: [], lockAuto: true, o: {} });
  const merge = (a: Partial<SharedData>, b: Partial<SharedData>) => mergeShared(a, b, NOW);
  expect(reconcileVal("fr", null, NOW)).toEqual(["fr", 0]);
  expect(
    merge({ set: { lang: ["fr", 0], skip: [10, 5] } }, { set: { lang: ["nl", 0], skip: [30, 5] } }).set,
  ).toEqual({
    lang: ["nl", 0],
    skip: [10, 5],
  });
  expect(
    merge({ par: [par("hash"), 0], tmdb: ["k", 0] }, { par: [par(""), 0], tmdb: ["", 0] }),
  ).toMatchObject({
    par: [{ pin: "hash" }, 0],
    tmdb: ["k", 0],
  });
  expect(merge({ par: [par("hash"), 0] }, { par: [par(""), 9] }).par![0].pin).toBe("");
});

test("reminders go to devices that have the channel, and leave with their programme", () => {
  const idx = keyIndex([{ id: "x1", name: "", logo: "", group: "", tvg: "", x: 1 }], () => ({
    kind: "xt",
    h: "h",
  }));
  const rem = (id: string, s: number) => ({ id, cid: "x1", s, t: "T", name: "N" });
  const marks = reconcileRem([rem("a", NOW + DAY), rem("b", NOW + 1)], idx, {}, NOW);
  const later = reconcileRem([], idx, marks, NOW + 2);
  expect([later["a"]!.del, later["b"]!.del]).toEqual([NOW + 2, 0]);

  expect(planRem([], marks, idx, NOW + 2)).toEqual({ add: [rem("a", NOW + DAY)], remove: [] });
  expect(planRem([rem("a", 1)], later, idx, NOW)).toEqual({ add: [rem("b", NOW + 1)], remove: ["a"] });
  expect(
    planRem(
      [],
      marks,
      keyIndex([], () => null),
      NOW,
    ).add,
  ).toEqual([]);
  expect(Object.keys(mergeShared({ rem: marks }, {}, NOW + DAY + 2).rem)).toEqual(["a"]);
});

test("a secret opens under its own account only", async () => {
  const sealed = await sealPw("motdepassé 🔑", " Me@Example.org");
  expect(sealed).toMatch(/^g1:[\w+/=]{16}:[\w+/=]+$/);
  expect(await sealPw("motdepassé 🔑", "me@example.org")).not.toBe(sealed);
  expect(await openPw(sealed, "me@example.org ")).toBe("motdepassé 🔑");
  for (const [text, email] of [
    [sealed, "you@example.org"],
    [sealed, ""],
    ["motdepassé", "me@example.org"],
    [`${sealed}A`, "me@example.org"],
  ])
    expect(await openPw(text, email!)).toBe("");
  const marks = await sealSrcs(
    reconcileSrcs([xt("pw"), source({ kind: "m3u", url: "u" })], {}, NOW),
    () => "pw",
    "e",
  );
  expect(await openPw(marks["X|h|me"]!.pe, "e")).toBe("pw");
  expect(marks["M|u"]!.pe).toBe("");
});
