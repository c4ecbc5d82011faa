/*
 * Checks the keys that name an item on several devices, and the round trip of a record: `withKeys`
 * adds keys, `localize` turns a received record into local ids, and `delocalize` turns it back
 * into the ids of the record already in the file. Further tests cover ids brought up to date by
 * `settle` and items that left the catalogue. Several tests share `index`, `k1` and `k2`, built
 * once below; others build small indexes of their own where ids, tokens or names must clash.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import {
  delocalize,
  hostOf,
  keyIndex,
  keysOf,
  localize,
  portableKey,
  remembering,
  settle,
  withKeys,
} from "./synckeys";

const item = (o: Partial<CatalogItem>): CatalogItem => ({
  id: "1",
  name: "",
  logo: "",
  group: "",
  tvg: "",
  ...o,
});
const xt = { kind: "xt", h: "HTTP://Provider-1:8080//" } as const;
const m3u = { kind: "m3u" } as const;

// A number of 0 counts as given, but an empty text doesn't, so the second row falls back to guide
// id and name. Without a host, `x: 5` is ignored too. Credentials are cut only after a path part
// such as `/live/`, which is why the sixth address stays whole.
test.each([
  [xt, { x: 0 }, "L|provider-1:8080|0"],
  [xt, { x: "", tvg: "FR.Ch1", name: " Ch1 HD " }, "T|fr.ch1|ch1 hd"],
  [xt, { type: "film", vid: 7, url: "http://h/movie/u/p/7.mkv" }, "F|provider-1:8080|7"],
  [xt, { type: "serie", sid: 9 }, "S|provider-1:8080|9"],
  [{ kind: "xt" }, { x: 5, url: "http://h/live/User/Pass/7" }, "U|http://h/live/7"],
  [m3u, { url: "http://H/User/Pass/7" }, "U|http://H/User/Pass/7"],
  [m3u, { type: "film", tvg: "a" }, ""],
] as const)("a key names the provider's item, not the account: %j %j", (source, o, key) => {
  expect(portableKey(item(o), source)).toBe(key);
});

test("a server is one text, however it was typed", () => {
  expect(hostOf(" HTTPS://Provider-1:8080/C/ ")).toBe("provider-1:8080/c");
});

// Here the channels 1 and 2 are "b:x1" and "b:x2"; the other device calls them "x1" and "x2".
const index = keyIndex(
  [
    item({ id: "b:x1", x: 1 }),
    item({ id: "b:x2", x: 2 }),
    item({ id: "b:twin", x: 2 }),
    item({ id: "none" }),
  ],
  () => xt,
);
const [k1, k2] = [index.k("b:x1"), index.k("b:x2")];

test("the index answers both ways, the first item for a shared key", () => {
  // Three of the four items have a key. `b:x2` and `b:twin` share `k2`, and the first one in the
  // catalogue answers for it.
  expect([index.size, index.id(k2), index.k("none"), index.id("")]).toEqual([3, "b:x2", "", ""]);
});

test("an address that gets another token with each load names one item, and what is cited anew is one favourite", () => {
  const film = (id: string, url: string) => item({ id, type: "film", url: `http://h/${url}` });
  const idx = keyIndex(
    [
      film("a", "a.ts?token=1"),
      film("b", "play?id=2&t=1"),
      film("c", "play?id=3&t=1"),
      film("d", "x?t=1"),
      film("e", "x?t=2"),
      film("f", "f.ts"),
    ],
    () => m3u,
  );
  // `x?t=9` finds nothing, because "d" and "e" both come down to `x` without their token.
  // `f.ts?t=9` still finds "f", whose own address has no query.
  const ids = ["a.ts", "a.ts?token=9", "play?id=3&t=9", "x?t=9", "f.ts?t=9", "g.ts"].map((url) =>
    idx.id(`U|http://h/${url}`),
  );
  expect(ids).toEqual(["a", "a", "c", "", "f", ""]);
  const ghosts = [7, 8, 9].map((t) => `~U|http://h/a.ts?token=${t}`);
  expect(settle({ fav: [...ghosts, "b", "~U|http://h/x?t=9"] }, idx).fav).toEqual([
    "a",
    "b",
    "~U|http://h/x?t=9",
  ]);
});

test("a record of another device speaks of the items here", () => {
  // `x1` and `old1` share `k1`, so they must become one favourite with the later date, 300. The
  // history entry is found by its `k` alone.
  const d = {
    fav: ["x1", "old1", "gone"],
    favAt: { x1: 100, old1: 300 },
    histDel: { [k1]: 5 },
    lists: [{ id: "l", name: "L", ids: ["x2", "x2"] }],
    hist: [{ id: "?", at: 1, k: k2 }],
    last: { id: "x1", at: 3 },
    pos: { "http://e": { t: 1, d: 2, at: 3, m: { id: "x2", n: "Série" } } },
    ks: { x1: k1, old1: k1, x2: k2, gone: "L|elsewhere|1" },
  };
  const before = structuredClone(d);
  const here = localize(d, index);
  expect(here).toEqual({
    fav: ["b:x1", "~L|elsewhere|1"],
    favAt: { "b:x1": 300 },
    histDel: { [k1]: 5 },
    lists: [{ id: "l", name: "L", ids: ["b:x2"] }],
    hist: [{ id: "b:x2", at: 1, k: k2 }],
    last: { id: "b:x1", at: 3 },
    pos: { "http://e": { t: 1, d: 2, at: 3, m: { id: "b:x2", n: "Série" } } },
    ks: { "b:x1": k1, "b:x2": k2, "~L|elsewhere|1": "L|elsewhere|1" },
  });
  expect(d).toEqual(before);
  // Of the two ids that the file has for `k1`, the first is written back; the "~" id becomes
  // `gone` again.
  expect(delocalize(here, index, d).fav).toEqual(["x1", "gone"]);
});

test("cited ids get their keys, and keep those that they have", () => {
  // What moved is told of where the record cites it.
  const playlists = { "@W|tv|": "@", "@at|U|here": `@${k2}`, "@at|U|there": "@U|other" };
  const d = withKeys(
    {
      fav: ["b:x1"],
      favDel: { "b:x2": 1 },
      histDel: { "b:twin": 1 },
      hist: [{ id: "b:x2", at: 1 }],
      ks: { "b:x1": "kept" },
    },
    { ...index, playlists },
  );
  expect(d.ks).toEqual({ "b:x1": "kept", "b:x2": k2, "@W|tv|": "@", "@at|U|here": `@${k2}` });
  expect(d.hist).toEqual([{ id: "b:x2", at: 1, k: k2 }]);
});

test("no item is taken for another provider's that has its id elsewhere", () => {
  // Here "x1" is a channel of our own; the sender's "x1" is one that we lack.
  const here = keyIndex([item({ id: "x1", x: 1 })], () => ({ kind: "xt", h: "ours" }));
  const sent = { fav: ["x1"], favDel: { x1: 5 }, ks: { x1: k1 } };
  const d = localize(sent, here);
  expect([d.fav, d.favDel]).toEqual([[`~${k1}`], { [`~${k1}`]: 5 }]);

  // Both go back, each under a name of its own.
  const both = withKeys({ ...d, fav: [...d.fav!, "x1"], histDel: { x1: 9 } }, here);
  // `x1` is taken in the file by the sender's channel, so our own goes out as "~" and its key.
  const back = delocalize(both, here, sent);
  expect([back.fav, back.histDel]).toEqual([["x1", "~L|ours|1"], { "L|ours|1": 9 }]);
  expect(localize(back, index).fav).toEqual(["b:x1", "~L|ours|1"]);
});

test("what a record cites is found again when it comes, or comes back under another id", () => {
  const known = keysOf(["b:x1", "b:x2"], index);
  const gone = remembering(
    keyIndex([], () => null),
    known,
  );
  expect(localize({ fav: ["x1"], ks: { x1: k1 } }, gone).fav).toEqual(["b:x1"]);
  const back = remembering(
    keyIndex([item({ id: "c:x1", x: 1 })], () => xt),
    known,
  );
  const d = { fav: ["b:x1", `~${k1}`, "b:x2"], favAt: { "b:x1": 3, [`~${k1}`]: 4 } };
  // The catalogue comes before the remembered ids: both forms of `k1` become `c:x1` with the later
  // date, 4, while `b:x2` is still only remembered.
  expect(settle(d, back)).toEqual({ fav: ["c:x1", "b:x2"], favAt: { "c:x1": 4 } });
});

test("a renamed channel is known to who came later, and is no other version of it", () => {
  // `_k` holds the key with the first name seen. The token differs with each id, but is left out
  // of the place, so "1" and "x" are at the same one.
  const at = (id: string, url: string, name: string, first = name) =>
    item({ id, name, tvg: "g", url: `http://h/${url}.ts?token=${id}`, _k: `T|g|${first}` });
  const index = (...items: CatalogItem[]) => keyIndex(items, () => m3u);
  // The provider's "hd" is "fhd" now, "sd" is "hd", and there is a new "sd".
  const old = index(at("1", "a", "fhd", "hd"), at("2", "b", "hd", "sd"), at("3", "c", "4k"));
  const late = index(at("x", "a", "fhd"), at("y", "b", "hd"), at("z", "c", "4k"));
  const d = withKeys({ fav: ["1"], hidAt: { "C|T|g|sd": 5 }, renK: { "T|g|hd": ["Mine", 5] } }, old);
  const here = localize(d, late);
  // The keys shift together, `hd` to `fhd` and `sd` to `hd`. Done one after the other, the mark of
  // `sd` could end up on `fhd`.
  expect([here.fav, here.hidAt, here.renK]).toEqual([["x"], { "C|T|g|hd": 5 }, { "T|g|fhd": ["Mine", 5] }]);
  // It goes back under the names that the older device, and older versions, know.
  const back = delocalize(withKeys({ ...here, fav: ["x", "y"] }, late), late, d);
  expect([localize(back, old).fav, back.hidAt, back.renK]).toEqual([["1", "2"], d.hidAt, d.renK]);
  // Where the channel itself is missing, no other version takes its place.
  const without = localize(d, index(at("z", "c", "4k")));
  expect([without.fav, without.hidAt]).toEqual([["~T|g|hd"], d.hidAt]);
});
