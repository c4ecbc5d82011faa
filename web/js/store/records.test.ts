/*
 * Checks how the store keeps what a user did: resume points, track choices, history, statistics,
 * profiles and the ids of sources. Before each test the store is loaded afresh under a stopped
 * clock, so dates are exact and nothing carries over. The tests fill `S` by hand, call the store's
 * functions, then read the answer or `S` itself. Events are caught in a list instead of being
 * sent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Source } from "../types/catalog";

const events: CustomEvent[] = [];
let store: typeof import("../store");

// The modules are reset before the import, because `S`, the index of resume points and the save
// timers live in module variables. The clock stands at 1,000,000 ms, which is the date that later
// expectations count from.
beforeEach(async () => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.stubGlobal("dispatchEvent", (e: CustomEvent) => events.push(e));
  events.length = 0;
  vi.resetModules();
  store = await import("../store");
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const account = (id: string, h: string, u: string): Source => ({
  id,
  kind: "xt",
  name: "",
  h,
  u,
  p: "x",
  at: 0,
});
const film = (host: string, user: string, n = 7) => `http://${host}/movie/${user}/pw/${n}.mkv`;

// What is asked for is film 7 of ann at tv.example, source `a`. A stored address counts if it
// shares the host or the user, unless it belongs to another present source: gone.example with ann
// passes, two.example with ann is source `b` and fails. With neither in common, only the `was`
// list of `a` helps, as for was.example with old.
test.each([
  ["another port and password", film("tv.example:8080", "ann").replace("pw", "old"), 50],
  ["a move of the provider", film("gone.example", "ann"), 50],
  ["a new login at the same server", film("tv.example", "old"), 50],
  ["an account that was found to be the same", film("was.example", "old"), 50],
  ["another provider, who is gone", film("gone.example", "old"), undefined],
  ["the same number at another subscription", film("two.example", "ann"), undefined],
  ["another user of the same server", film("tv.example", "bob"), undefined],
  ["another film", film("tv.example", "ann", 8), undefined],
])("a film resumes after %s: %s", (_, stored, t) => {
  const { S, getPos } = store;
  S.srcs = [
    { ...account("a", "http://TV.example:80", "ann"), was: ["xt|was.example|old"] },
    account("b", "http://two.example", "ann"),
    account("c", "http://tv.example", "bob"),
  ];
  S.pos = { [stored]: { t: 50, d: 100, at: 1 } };
  expect(getPos(film("tv.example", "ann"))?.t).toBe(t);
});

test("a film goes on where another device left it, which got another token for it", () => {
  const { S, getPos } = store;
  const at = (file: string) => `http://tv.example/films/${file}`;
  S.pos = {
    [at("7.mkv?token=here")]: { t: 50, d: 100, at: 1 },
    [at("7.mkv?token=there")]: { t: 80, d: 100, at: 2 },
    [at("get.php?film=8")]: { t: 60, d: 100, at: 3 },
  };
  // The first address has its own entry at 50, yet 80 is expected: entries of one file are
  // searched newest first, and the other token's has `at` 2. Where the query names the film, as
  // with get.php, film 8 must not answer for film 9.
  const found = ["7.mkv?token=here", "7.mkv?token=new", "8.mkv?token=here", "get.php?film=9"];
  expect(found.map((file) => getPos(at(file))?.t)).toEqual([80, 80, undefined, undefined]);
});

test("the newest position of a film counts, also right after it was written", () => {
  const { S, getPos, setPos } = store;
  // A bare number is the older form of a resume point and counts as `at` 0, so the entry dated 3
  // wins.
  S.pos = { [film("old.example", "a")]: 12, [film("older.example", "a")]: { t: 5, d: 9, at: 3 } };
  const now = film("new.example", "a");
  expect(getPos(now)).toEqual({ t: 5, d: 9, at: 3 });
  // This overwrites an address already in `S.pos`, so neither the object nor its number of keys
  // changes. The index is rebuilt only because `setPos` drops it.
  setPos(film("old.example", "a"), 80.9, 100.9, { n: "Série" });
  expect(getPos(now)).toEqual({ t: 80, d: 100, at: 1_000_000, m: { n: "Série" } });
  expect(events).toHaveLength(0);
  // No title is passed here: the one in the event comes from the entry written before. 80 of 100
  // seconds didn't count as watched, 91 do.
  setPos(film("old.example", "a"), 91, 100);
  expect(events[0]).toMatchObject({ type: "vyn:watched", detail: { m: { n: "Série" } } });
});

test("records stay within their limits, the oldest go", () => {
  const { S, setPos, setTrk, addStat, addHist } = store;
  // The 401st entry passes the limit of 400. Resume points are then cut to the 300 newest, so 101
  // to 400 stay, while track choices lose just 100. History has only 50 different ids, and a
  // repeated one moves to the front.
  for (let i = 0; i <= 400; i++) {
    vi.setSystemTime(1_000_000 + i);
    setPos(`http://e/${i}`, i, 0);
    setTrk(`k${i}`, { a: "fr" });
    addHist({ id: `x${i % 50}` });
  }
  expect(Object.keys(S.pos)).toHaveLength(300);
  expect(S.pos).not.toHaveProperty(["http://e/100"]);
  expect(Object.keys(S.trk)).toHaveLength(301);
  expect(S.hist.map((h) => h.id)).toEqual(Array.from({ length: 40 }, (_, i) => `x${(50 - i) % 50}`));

  for (let i = 0; i <= 120; i++) {
    vi.setSystemTime(new Date(2026, 0, 1 + i, 12));
    addStat("x1", "Sport", "live", 10);
  }
  expect(Object.keys(S.stats.day)).toHaveLength(90);
  expect(S.stats.day["2026-05-01"]).toBe(10);
  // With `x1` and the group's total already there, the last round makes 601 keys, and the 150
  // smallest go: `v0` to `v149`, with 1000 to 1149 seconds. `x1` has 1210 and stays.
  for (let i = 0; i < 599; i++) addStat(`v${i}`, "Sport", "live", 1000 + i);
  expect(Object.keys(S.stats.ch)).toHaveLength(451);
  expect(S.stats.ch).toHaveProperty(["g:live|Sport"]);
  expect("v149" in S.stats.ch).toBe(false);
  expect("v150" in S.stats.ch).toBe(true);
  // The recap still counts the seconds of items that were cut from the statistics.
  expect(S.recap!.p0![2026]!.s).toBe(1210 + (599 * (1000 + 1598)) / 2);
});

test("each profile finds its own records again", () => {
  const { S, switchProfile, curProfile } = store;
  S.profiles.push({ id: "p1", name: "Léa", color: "#fff" });
  Object.assign(S, { fav: ["x1"], hidK: ["L|h|1"], pos: { u: 5 }, hidAt: { "L|h|1": 3 } });
  Object.assign(S.o, { lastId: "x1", lastAt: 9 });
  expect([switchProfile("p0"), switchProfile("nobody"), switchProfile("p1")]).toEqual([false, false, true]);
  expect(curProfile().name).toBe("Léa");
  // `hidAt` is an empty map rather than absent because the profile being left had one.
  expect([S.fav, S.hidK, S.pos, S.hidAt, S.o.lastId, S.o.lastAt]).toEqual([[], [], {}, {}, null, 0]);
  S.fav = ["x2"];
  switchProfile("p0");
  expect([S.fav, S.hidK, S.pos, S.hidAt, S.o.lastId, S.o.lastAt]).toEqual([
    ["x1"],
    ["L|h|1"],
    { u: 5 },
    { "L|h|1": 3 },
    "x1",
    9,
  ]);
  // A profile's records leave `S.pd` when it becomes active, so only the other one is parked.
  expect(Object.keys(S.pd)).toEqual(["p1"]);
  expect(S.pd.p1!.fav).toEqual(["x2"]);
});

test("the quick list holds what a home screen shows, and the first channels", () => {
  const { S, quickList } = store;
  const many = (n: number, o: object) =>
    Array.from({ length: n }, (_, i) => ({
      id: "",
      name: "",
      logo: "",
      tvg: "",
      group: "Drame",
      ...o,
      added: 1000 + (i % 90),
    }));
  S.ch = [
    ...many(70, { type: "live" }),
    ...many(100, { type: "film", group: "Nouveautés" }),
    ...many(300, { type: "film" }),
    ...many(3, { type: "serie", group: "Latest", _dups: [] }),
  ].map((c, i) => ({ ...c, id: `i${i}` })) as typeof S.ch;
  S.fav = ["i65"];
  S.tvh = ["i66"];
  S.pos = { u: { t: 1, d: 1, at: 1, m: { id: "i470" } }, begun: { t: 1, d: 9, at: 1 } };
  // i300 gets in by its address alone, which has a resume point. Its `added` is 1040, too old for
  // the 60 newest, which end at 1073.
  S.ch[300]!.url = "begun";

  const quick = quickList();
  // Starts at 150 because i70 to i149 are already listed from their group. Equal dates keep the
  // order of the catalogue, since the sort is stable.
  const newest = S.ch
    .slice(150, 470)
    .sort((a, b) => b.added! - a.added!)
    .slice(0, 60);
  const ids = [
    ...Array.from({ length: 60 }, (_, i) => `i${i}`),
    "i65",
    "i66",
    ...Array.from({ length: 80 }, (_, i) => `i${i + 70}`),
    "i300",
    "i470",
    "i471",
    "i472",
    ...newest.map((c) => c.id),
  ];
  expect(quick.map((c) => c.id)).toEqual(ids);
  expect(quick.some((c) => "_dups" in c)).toBe(false);
});

test("a gesture is later than all that is known of the thing, and a clock that is years behind doesn't count", () => {
  const { S, gestureAt, setPos, getPos } = store;
  expect([gestureAt(), gestureAt(5, undefined, 2_000_000)]).toEqual([1_000_000, 2_000_001]);
  // The date of a removal counts as known too, so the new point must be one later than it.
  S.posDel = { film: 3_000_000 };
  setPos("film", 60, 90);
  expect(getPos("film")?.at).toBe(3_000_001);
  const lately = Date.UTC(2026, 0);
  S.o = { ...S.o, syncAt: lately };
  expect(gestureAt()).toBe(lately);
});

test("a new source never takes the id of one that records still cite", () => {
  const { S, newSrcId, rememberGone } = store;
  expect(newSrcId()).toBe("a");
  S.ks = { x1: "L|tv.example|1", "b1:x1": "L|two.example|1" };
  S.srcGone = [{ ...account("b", "", ""), h: "", u: "", url: "" }];
  // `b` is held by a removed source and `b1` by the key of a record.
  expect(newSrcId()).toBe("b2");
  // However many were removed since.
  for (let i = 2; i < 20; i++) rememberGone(account(`b${i}`, "", ""));
  expect([S.srcGone.length, newSrcId()]).toEqual([10, "b20"]);
});
