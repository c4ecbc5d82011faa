import { expect, test } from "vitest";
import { epIdOf } from "../js/lib/resume";
import type { ProfileData, SyncDoc } from "../js/types/sync";
import { applyTo, DEF_PROFILE, merge, snapshot, type TvSyncState, toDoc } from "./gconv";

const NOW = Date.UTC(2026, 5);
const EP = "http://h/series/u/p/7.mkv";

/**
 * `o` is spread last and replaces whole fields. With `prof` empty the television follows `p0`,
 * which is why the remote records below sit under that key.
 */
const tv = (o: Partial<TvSyncState> = {}): TvSyncState => ({
  ...{
    fav: [],
    lists: [],
    pos: {},
    sp: {},
    tvh: [],
    tvhT: {},
    tvhAt: 0,
    favAt: {},
    favDel: {},
    posDel: {},
    histDel: {},
  },
  ...{ prof: "", hidAt: {}, shwAt: {}, tvHid: {}, tvHidK: [], renK: {}, grenK: {}, lm: {}, li: {} },
  ...o,
});
/**
 * `v` has to be 1, or `merge` ignores the file and returns the local side.
 */
const file = (data: SyncDoc["data"], profiles = [{ ...DEF_PROFILE, name: "Léa" }]): SyncDoc => ({
  v: 1,
  at: 1,
  app: "",
  profiles,
  data,
});
/**
 * The state's own snapshot takes part in the merge, so a result can hold entries of both sides.
 */
const take = (st: TvSyncState, d: ProfileData) =>
  applyTo(st, merge(snapshot(st), file({ p0: d }), null, NOW));

test.each([
  [EP, "7"],
  ["http://h/series/u/p/7?x", "7"],
  ["http://h/movie/u/p/7.mkv", ""],
])("the episode that plays at %s", (url, id) => {
  expect(epIdOf(url)).toBe(id);
});

test("the television's records as the other devices read them", () => {
  const st = tv({
    pos: {
      [EP]: { t: 61.9, d: 100.5, at: 9, sid: "s1" },
      "file:///rec.ts": { t: 1, d: 2, at: 9 },
      "http://gone": { t: 1, d: 2, at: 9 },
    },
    posDel: { "http://gone": 9 },
    sp: { s1: { at: 9, ep: { id: "7", url: EP, s: 2, n: 3, title: "T" } } },
    tvh: ["x3", "x2", "x1"],
    tvhT: { x2: 4 },
    tvhAt: 9000,
  });
  // Of the three positions just EP gets through: one isn't a web address, and the other was
  // removed at 9, which is no earlier than its own date.
  const { profiles, data } = snapshot(st, (id) => ({ n: `name of ${id}`, logo: "" }));
  expect(profiles).toEqual([DEF_PROFILE]);
  const m = { id: "s1", n: "name of s1", logo: "", s: 2, e: 3, et: "T" };
  // Times are floored, 61.9 to 61. A channel without a date gets one from its place: x1 is at
  // index 2, so 9000 - 2 × 1000 = 7000.
  expect(data["p0"]).toMatchObject({
    pos: { [EP]: { t: 61, d: 100, at: 9, m } },
    hist: [
      { id: "x3", at: 9000 },
      { id: "x2", at: 4 },
      { id: "x1", at: 7000, n: "name of x1" },
    ],
    last: { id: "x3", at: 9000 },
  });
  // `toMatchObject` lets extra keys pass, so the keys are compared exactly here.
  expect(Object.keys(data["p0"]!.pos!)).toEqual([EP]);
});

test("an episode goes on where another device left it", () => {
  const sp = { s1: { at: 5, ep: { id: "1", url: "http://old" } } };
  const point = { t: 9, d: 10, at: 6, m: { id: "s1" } };
  const { st, changed } = take(tv({ sp, pos: { "http://old": { t: 1, d: 2, at: 5, sid: "s1" } } }), {
    pos: { [EP]: point },
  });
  expect(changed).toBe(true);
  expect(st.pos[EP]).toEqual({ ...point, sid: "s1" });
  // The remote point names the series alone, so the id is read from the address and the rest falls
  // back to 0 and "".
  expect(st.sp["s1"]).toEqual({ at: 6, ep: { id: "7", url: EP, s: 0, n: 0, title: "" } });

  // Where it stands in its series is known here.
  st.sp["s1"]!.ep.n = 3;
  expect(take(st, { pos: { [EP]: { ...point, at: 7 } } }).st.sp["s1"]).toMatchObject({ at: 7, ep: { n: 3 } });

  // The removal drops the series mark too. The older point, dated 5, can then set it again.
  const after = take(st, { posDel: { [EP]: 6 } }).st;
  expect([Object.keys(after.pos), after.sp["s1"]!.ep.url]).toEqual([["http://old"], "http://old"]);
});

test("a channel watched elsewhere comes first and is told of once", () => {
  const here = tv({ tvh: ["x1"], tvhT: { x1: 5 }, tvhAt: 5 });
  const first = take(here, {
    hist: [
      { id: "x2", at: 9 },
      { id: "x0", at: 0 },
    ],
  });
  expect(first).toMatchObject({
    changed: true,
    lastFrom: { id: "x2", at: 9 },
    st: { tvh: ["x2", "x1"], tvhAt: 9 },
  });
  // The same date a second time is no news.
  expect(take(first.st, { hist: [{ id: "x2", at: 9 }] })).toMatchObject({ changed: false });
  expect(take(first.st, { hist: [{ id: "x2", at: 9 }] }).lastFrom).toBeUndefined();
  // Older versions name the last channel only.
  expect(take(here, { last: { id: "x3", at: 9 } }).st.tvh).toEqual(["x3", "x1"]);
  expect(take(here, { last: { id: "x3", at: 9 }, histDel: { x3: 9 } }).st.tvh).toEqual(["x1"]);
});

test("hidden things are shown by type, and names come from all profiles", () => {
  const hidAt = { "G|film|Ciné": 5, "G|radio|R": 5, "C|L|h|1": 5, "G|live|back": 5 };
  const st = tv();
  const data = {
    p0: { hidAt, shwAt: { "G|live|back": 5 } },
    p1: { renK: { K: ["N", 5] as [string, number] } },
  };
  // The radio key is of no known type and is skipped. "back" was hidden and shown at the same
  // date: shown wins.
  const out = applyTo(st, merge(snapshot(st), file(data), null, NOW));
  expect(out.st).toMatchObject({
    tvHid: { live: [], film: ["Ciné"], serie: [] },
    tvHidK: ["L|h|1"],
    renK: { K: ["N", 5] },
  });
});

test("the file keeps its profiles, its ids and what belongs to others", () => {
  const st = tv({ fav: ["x1"], profiles: [{ ...DEF_PROFILE, id: "mine" }] });
  const remote = file({ p0: { fav: ["x2"] }, p1: { fav: ["x9"] } });
  const doc = toDoc(merge(snapshot(st), remote, null, NOW), remote, null, NOW);
  expect(doc).toMatchObject({
    v: 1,
    at: NOW,
    profiles: remote.profiles,
    data: { p0: { fav: ["x1", "x2"] }, p1: { fav: ["x9"] } },
  });
  // An unknown format leaves the local record as it is.
  expect(merge(snapshot(st), { ...remote, v: 2 as never })).toEqual(snapshot(st));
});
