import { expect, test } from "vitest";
import type { RecordingRule } from "../types/recording";
import { airings, callOff, followAirings, moveAlong, planOf } from "./recrules";
import { titleKey } from "./title";
import { DAY, MINUTE } from "./units";

const NOW = 1_700_000_000_000;
const rule: RecordingRule = { id: "u1", cid: "c", key: "le journal", title: "Le Journal", name: "Une" };
const show = (t: string, days: number) => ({ t, s: NOW + days * DAY, e: NOW + days * DAY + 30 * MINUTE });

test("a rule wants the airings of the next 7 days that the user didn't call off", () => {
  const list = [
    ...[-1, 0, 1, 2, 8].map((day) => show("LE JOURNAL !", day)),
    show("Le journal des enfants", 1),
    show("الأخبار", 1),
  ];
  const days = (r: RecordingRule) => airings(r, list, titleKey, NOW).map((p) => (p.s - NOW) / DAY);
  expect(days(rule)).toEqual([0, 1, 2]);
  expect(days({ ...rule, key: "" })).toEqual([]);

  const plan = { cid: "c", url: "", name: "Une", title: "Le Journal", rule: "u1" };
  const called = (day: number, r: RecordingRule, now = NOW) => {
    const { s, e } = show("", day);
    return callOff([r], { ...plan, s: s - 2 * MINUTE, e: e + 2 * MINUTE, ps: s }, now)[0]!;
  };
  const once = called(1, rule);
  expect(days(once)).toEqual([0, 2]);
  expect(days(called(2, once))).toEqual([0]);
  expect(called(3, once, NOW + 2 * DAY).off).toHaveLength(1);
});

test.each([
  ["what is planned", [60], [], { 0: "Film", 62: "LE JOURNAL" }, [62], []],
  ["what was called off", [], [60], { 0: "Film", 62: "Le Journal" }, [], [62]],
  ["each to its own", [60, 90], [], { 0: "Film", 70: "Le Journal", 100: "Le Journal" }, [70, 100], []],
  ["nothing while the guide still has it", [60], [], { 60: "Le Journal", 90: "Le Journal" }, [60], []],
  ["nothing where the guide has no programmes", [60], [], { 0: "Film", 120: "Le Journal" }, [60], []],
  ["nothing to another evening", [60], [], { 0: "Film", 60: "Match", 181: "Le Journal" }, [60], []],
  ["nothing to what was called off", [60], [90], { 60: "Match", 90: "Le Journal" }, [60], [90]],
] as const)("a guide that corrects itself moves %s", (_, planned, off, guide, then, thenOff) => {
  const at = (m: number) => NOW + m * MINUTE;
  const list = Object.entries(guide).map(([m, t]) => ({ t, s: at(+m), e: at(+m + 30) }));
  const plans = planned.map((m) => ({
    ...{ id: "", cid: "c", url: "", name: "", title: "", rule: "u1" },
    ...{ s: at(m - 2), e: at(m + 32), ps: at(m) },
  }));
  const called: RecordingRule = { ...rule, off: off.map((m) => [at(m), at(m + 30)]) };
  const now = followAirings(called, plans, list, titleKey, 2 * MINUTE, NOW);
  const minutes = (times: (number | undefined)[]) => times.map((s) => (s! - NOW) / MINUTE);
  expect(minutes(plans.map((p) => now.moved.get(p)?.s ?? p.ps))).toEqual(then);
  expect(minutes(now.rule.off!.map(([s]) => s))).toEqual(thenOff);
});

test("the same airing is planned once, by the guide or by hand", () => {
  const plan = { cid: "c", url: "", name: "", title: "", s: NOW - 2 * MINUTE, e: NOW + DAY };
  const found = (s: number, more = {}) => !!planOf([{ ...plan, ...more }], "c", s, 2 * MINUTE);
  expect([found(NOW + 59_999), found(NOW + MINUTE), found(NOW + DAY, { ps: NOW + DAY })]).toEqual([
    true,
    false,
    true,
  ]);
  expect(planOf([plan], "d", NOW, 2 * MINUTE)).toBeUndefined();
});

test.each([
  ["its programme", 2, {}, [1], 1],
  ["what the provider itself says, which stays", 2, {}, [2], 2],
  ["a programme that has begun", 1, {}, [0], 1],
  ["a repeated one to its hour", 2, { rep: "day" }, [1], 1],
  ["a repeated one that the guide has at its hour", 2, { rep: "day" }, [1, 2], 2],
] as const)("when the guide moves by a day, a plan follows %s", (_, day, more, days, then) => {
  const { s, e } = show("", day);
  const plan = { cid: "c", url: "", name: "", title: "Film", s: s - MINUTE, e: e + MINUTE, ps: s, ...more };
  const list = days.map((d) => show("Film", d));
  const by = (then - day) * DAY;
  expect(moveAlong(plan, list, () => -DAY, NOW)).toEqual({
    ...plan,
    ...{ s: plan.s + by, e: plan.e + by, ps: s + by },
  });
});
