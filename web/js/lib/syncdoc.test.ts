/*
 * Takes the account's document through its whole way: written by docText, read and cleaned by
 * readDoc, and compared by lacks to see whether it has to be written again. The dates hang on a
 * fixed NOW, so the limits by age don't depend on the day of the run.
 */
import { expect, test } from "vitest";
import type { SyncDoc } from "../types/sync";
import { docText, lacks, readDoc } from "./syncdoc";

const NOW = Date.UTC(2026, 5);
const doc = (data: SyncDoc["data"]): SyncDoc => ({ v: 1, at: NOW, app: "vyn-tv", profiles: [], data });

test.each([
  ["nothing", ""],
  ["no JSON", '{"v":1,'],
  ["another version", '{"v":2,"data":{},"shared":{"a":1}}'],
  ["no data", '{"v":1,"shared":{"a":1}}'],
])("%s is no document to merge, but what else it holds counts", (_, text) => {
  const { doc, accepted } = readDoc(text);
  expect(accepted).toBeNull();
  expect(doc.shared).toEqual(text.includes("shared") ? { a: 1 } : undefined);
});

test("a document comes back as it was written, without what would stop a device", () => {
  // The keys must not show in the text, because docText packs each record; readDoc unpacks it
  // before it checks the fields.
  const hidAt = Object.fromEntries(Array.from({ length: 300 }, (_, i) => [`C|L|h|${i}`, NOW]));
  const text = docText(doc({ p0: { fav: ["a"], hidAt } }));
  expect(text).not.toContain("C|L|h|7");
  expect(readDoc(text).accepted!.data["p0"]).toEqual({ fav: ["a"], hidAt });

  const point = { t: 1, d: 2, at: 3 };
  // Each field has its own kind of damage. A field of the wrong type goes as a whole, such as
  // `favDel`, while a list or map loses just its bad entries: of `pos`, only "a" has a number for
  // `t` and no bad `m`.
  const broken = {
    ...{ fav: ["a", 5, null], favDel: 5, li: { a: 1, b: [1, 2] }, posDel: [], last: { id: 7 } },
    lists: [{ id: "l1", name: "Soir", ids: ["a", {}] }, "l2"],
    hist: [null, { at: 1 }, { id: "a", at: 1 }],
    pos: { a: point, b: { ...point, t: "1" }, c: { ...point, m: { id: 7 } }, d: 5 },
  };
  const profiles = [null, { id: "p0", name: 5, color: "#fff" }, {}];
  const read = readDoc(JSON.stringify({ ...doc({ p0: broken as never }), profiles })).accepted!;
  expect(read.data["p0"]).toEqual({
    ...{ fav: ["a"], li: { b: [1, 2] }, hist: [{ id: "a", at: 1 }], pos: { a: point } },
    lists: [{ id: "l1", name: "Soir", ids: ["a"] }],
  });
  expect(read.profiles).toEqual([{ id: "p0", name: "Principal", color: "#fff" }]);
});

test("a long document loses its old removals, and one that is still too long names its parts", () => {
  const days = (n: number) => NOW - n * 86_400_000;
  const favDel = { old: days(183), recent: days(181) };
  // `favDel` is copied for each document, since docText deletes old removals from the one it is
  // given.
  const big = (n: number) => doc({ p0: { favDel: { ...favDel }, ks: { a: "x".repeat(n) } } });
  // Age alone removes nothing: at 183 days "old" is past the limit of 182, but stays while the
  // text is short.
  expect(docText(big(10), NOW)).toContain("old");
  expect(JSON.parse(docText(big(900_000), NOW)).data.p0.favDel).toEqual({ recent: days(181) });
  // The part `ks` is 8,000,008 characters as JSON, and divided by 1024 that rounds to 7813.
  expect(() => docText(big(8_000_000), NOW)).toThrow(
    /^données trop volumineuses \(p0\.ks 7813 Ko, p0\.favDel 0 Ko\)$/,
  );
});

test("what two devices wrote at once is written again, and nothing else", () => {
  const held = {
    fav: ["a", "b"],
    favAt: { a: 5, b: 6 },
    pos: { u: { t: 1, d: 2, at: 3 } },
    last: { id: "a", at: 5 },
  };
  const lacking = (d: SyncDoc["data"][string]) => lacks(doc({ p0: held }), { profiles: [], data: { p0: d } });
  // Another order, an older `last` and another `d` at the same date are no reason to write.
  expect(
    lacking({
      fav: ["b", "a"],
      favAt: { b: 6 },
      pos: { u: { t: 1, d: 9, at: 3 } },
      last: { id: "b", at: 4 },
    }),
  ).toBe(false);
  for (const more of [
    { fav: ["c"] },
    { favDel: { a: 1 } },
    { pos: { u: { t: 2, d: 2, at: 3 } } },
    { last: { id: "a", at: 6 } },
  ])
    expect(lacking(more), JSON.stringify(more)).toBe(true);
});
