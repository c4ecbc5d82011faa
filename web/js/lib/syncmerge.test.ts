/*
 * Checks with small hand-made records how the state of two devices, or of a device and its
 * account, becomes one. Most cases go through `mergeProfile`, which joins two records of one
 * profile; `mergeAll` and `layProfiles` are tested on whole lists of profiles. Dates are plain
 * numbers, so a case turns on which is greater or on a tie. The tests share only the helpers below
 * and no state.
 */
import { expect, test } from "vitest";
import type { ProfileData } from "../types/sync";
import { adds, layProfiles, mergeAll, mergeProfile } from "./syncmerge";
import { DAY } from "./units";

/**
 * Passed as `now`, so that the expiry of removal marks doesn't depend on the day of the run.
 */
const NOW = Date.UTC(2026, 5);
const point = (at: number, t = 1) => ({ t, d: 9, at });
const profile = (id: string, name = id) => ({ id, name, color: "#fff", kids: false });

test("favourites: the later gesture for each, and none removed at the moment it was added", () => {
  const a: ProfileData = { fav: ["tie", "gone", "mine"], favAt: { tie: NOW, gone: 5 }, favDel: {} };
  const b: ProfileData = {
    fav: ["theirs", "tie", "old"],
    favAt: { back: NOW },
    favDel: { tie: NOW, gone: NOW, old: NOW - 121 * DAY, back: NOW - 1 },
  };
  const { fav, favDel } = mergeProfile(a, b, NOW);
  // "tie" stays because a removal must be later than the adding, not equal to it. "old" stays
  // because its mark, 121 days old, has expired. "back" was added after its removal but is in
  // neither `fav` list, and dates alone don't create a favourite.
  expect(fav).toEqual(["tie", "mine", "theirs", "old"]);
  expect(favDel).toEqual({ tie: NOW, gone: NOW, back: NOW - 1 });
});

test("favourites stand as somebody put them last, and what he didn't know follows as it stood", () => {
  const a: ProfileData = { fav: ["a", "b", "new", "newer"], favOrd: 5 };
  const b: ProfileData = { fav: ["b", "a"], favOrd: 6 };
  // Both directions must agree, or two devices would keep swapping orders.
  for (const merged of [mergeProfile(a, b, NOW), mergeProfile(b, a, NOW)])
    expect(merged).toMatchObject({ fav: ["b", "a", "new", "newer"], favOrd: 6 });
  // Both records hold the same ids for `b`'s part, so only the order date, 6 against 5, makes the
  // first one true.
  expect([adds(b, { ...a, favOrd: 5 }), adds({ ...a, favOrd: 5 }, a)]).toEqual([true, false]);
});

test("resume points: the later one, none that was removed since, 400 at most", () => {
  const many = Object.fromEntries(Array.from({ length: 400 }, (_, i) => [`u${i}`, point(NOW + i)]));
  const a = { pos: { ...many, newer: point(NOW + 999, 7) } };
  const b = { pos: { newer: point(5), gone: point(NOW + 999) }, posDel: { gone: NOW + 999 } };
  const { pos } = mergeProfile(a, b, NOW);
  expect(Object.keys(pos!)).toHaveLength(400);
  // With "newer" there are 401 points, so the oldest, u0, goes. "gone" has equal dates for point
  // and removal: here, unlike with favourites, the removal wins.
  expect([pos!["newer"]!.t, "u0" in pos!, "u1" in pos!, "gone" in pos!]).toEqual([7, false, true, false]);
});

test("recent channels are forgotten under their key, whatever their id is here", () => {
  const a = {
    hist: [
      { id: "x1", at: 5, k: "K1" },
      { id: "x2", at: 9, n: "old", k: "K2" },
    ],
  };
  const b = {
    hist: [
      { id: "x2", at: 10, n: "new" },
      { id: "x3", at: 8 },
    ],
    histDel: { K1: NOW, K2: 9 },
  };
  // K2 is marked at 9, which forgets the entry of 9 but not that of 10. The forgotten one is
  // skipped before joining, so its `k` doesn't pass to the survivor.
  expect(mergeProfile(a, b, NOW).hist).toEqual([
    { id: "x2", at: 10, n: "new" },
    { id: "x3", at: 8 },
  ]);
  expect(mergeProfile({}, {}, NOW)).not.toHaveProperty("hist");

  // Nor does it stay as the last channel of a device that reads nothing else.
  const data = { p: { last: { id: "x1", at: 5, k: "K1" } } };
  expect(
    mergeAll({ profiles: [], data: {} }, { data: { p: { ...b, ...data.p } } }, NOW).data["p"]!.last!.id,
  ).toBe("x2");
});

test("of the places where entries have moved, the account keeps the last ones", () => {
  const places = (from: number, to: number) =>
    Object.fromEntries(Array.from({ length: to - from }, (_, i) => [`@at|U|${from + i}`, "@U|first"]));
  const other = { a: "U|a", "@at|W|x": "@1|" };
  const { ks } = mergeProfile({ ks: places(1100, 1101) }, { ks: { ...other, ...places(0, 1100) } });
  // Of 1101 places under U, 0 to 1100, the first 101 go and 1000 remain; the two other keys are
  // untouched.
  expect(ks).toEqual({ ...other, ...places(101, 1101) });
});

test("a profile is a child's as the later change says, and its name stays that of the device", () => {
  const local = { ...profile("p0", "Léa"), kidsAt: 5 };
  const theirs = [{ ...profile("p0", "Lea"), kids: true, kidsAt: 6 }, profile("p1")];
  const { profiles, data } = mergeAll(
    { profiles: [local], data: {} },
    { profiles: theirs, data: { p2: { fav: ["a"] } } },
  );
  expect(profiles).toEqual([{ ...local, kids: true, kidsAt: 6 }, profile("p1")]);
  // Data survives even though neither list has a profile p2.
  expect(data["p2"]!.fav).toEqual(["a"]);
  // Without dates it is the child's that holds.
  const [tie] = mergeAll(
    { profiles: [profile("p0")], data: {} },
    { profiles: [{ ...profile("p0"), kids: true }] },
  ).profiles;
  expect(tie!.kids).toBe(true);
});

test("the account gets a profile's name from the device where it was changed", () => {
  const mine = [profile("p0", "Léa"), profile("p1", "Tom"), profile("new")];
  // Only p0 counts as edited here, so p1 stays "Thomas". The account's order holds, and the
  // profile it lacks comes last.
  expect(
    layProfiles([profile("p1", "Thomas"), profile("p0", "Lea")], mine, ["p0"]).map((p) => p.name),
  ).toEqual(["Thomas", "Léa", "new"]);
});
