/*
 * Checks that an older document wins over newer marks once `redate` has dated what it says after
 * them, and that it leaves alone the entries whose keys it can't know. Both tests pass a fixed
 * `now`, which `age` takes over by default, so the clock of the machine plays no part.
 */
import { expect, test } from "vitest";
import type { SharedData, SyncDoc } from "../types/sync";
import { redate } from "./redate";
import { alive } from "./syncshared";

const NOW = Date.UTC(2026, 5);
const doc = (shared: Partial<SharedData>): SyncDoc => ({
  v: 1,
  at: 1,
  app: "",
  profiles: [],
  data: {},
  shared: shared as SharedData,
});

/** Profiles are tried with whole households, in `test/sync.test.ts`. */
test("an older version brings back the account's sources and settings, against a clock that ran ahead", () => {
  const source = (at: number, del = 0) => ({
    d: { kind: "m3u" as const, url: "u", name: "" },
    at,
    del,
    pe: "",
  });
  const ahead = NOW + 1e9;
  const { srcs, set, par } = redate(
    doc({ srcs: { lost: source(5), kept: source(5) }, set: { skip: [10, 0] } }),
    doc({
      srcs: { lost: source(5, ahead), kept: source(5), added: source(ahead) },
      set: { skip: [30, ahead], lang: ["fr", 5] },
    }),
    NOW,
  ).shared!;
  // `lost` is alive in the copy, so its `at` moves past the deletion at `ahead`. `added` stands
  // only in the present and gets a `del` past its own `at`.
  expect(["lost", "kept", "added"].map((key) => alive(srcs[key]))).toEqual([true, true, false]);
  // The date follows the newest mark, not `NOW`, or 30 would win again. `lang` isn't in the copy
  // and keeps its 5.
  expect([set, par]).toEqual([{ skip: [10, ahead + 1], lang: ["fr", 5] }, null]);
});

test("an older version says nothing of entries that go by their names since", () => {
  const [old, now] = ["U|http://tv.example/1", "W|a|1"];
  const marked = (key: string, told = {}) => ({
    data: {
      p: {
        ...{ fav: ["c1"], favAt: { c1: 5 }, ks: { c1: key, ...told } },
        ...{ hidAt: { [`C|${key}`]: 5, "C|L|h|7": 5 }, renK: { [key]: ["Mine", 5] as [string, number] } },
      },
    },
  });
  const of = (id: string) => ({ ...doc({ set: { famIds: [[`~${id}`], 5] } }), profiles: [] });
  const copy = { ...of(old), ...marked(old) };
  const { data, shared } = redate(copy, { ...of(now), ...marked(now, { "@W|a|": "@" }) }, NOW);
  const { hidAt, shwAt, renK, favDel, fav, ks } = data["p"]!;
  expect(fav!.map((id) => ks![id] ?? id)).toContain(now);
  expect([favDel, shwAt]).toEqual([{}, {}]);
  expect(hidAt).toHaveProperty([`C|${now}`]);
  expect(renK![now]![0]).toBe("Mine");
  expect(shared!.set["famIds"]).toEqual([[`~${now}`], 5]);
});
