/*
 * Packs hidden keys and their dates, unpacks them, and compares the result with what went in.
 * Lists and maps come first, then the whole state, then an account's document. Some results also
 * pass through JSON, as they would in storage.
 */
import { expect, test } from "vitest";
import {
  packDoc,
  packList,
  packMap,
  packState,
  unpackDoc,
  unpackList,
  unpackMap,
  unpackState,
} from "./packkeys";

const keys = (n: number, start = "L|provider:80|") => Array.from({ length: n }, (_, i) => `${start}${i}`);
const marks = (list: string[], at: number) => Object.fromEntries(list.map((k) => [k, at]));

test("200 keys are packed by their beginning, fewer stay plain", () => {
  const few = keys(199);
  expect(packList(few)).toBe(few);
  expect(packList(keys(200))).toEqual({
    __pk: 1,
    g: { "L|provider:80|": Array.from({ length: 200 }, (_, i) => i).join(",") },
    r: [],
  });
});

test("every key comes back, whatever its form", () => {
  // A comma, or nothing after the last bar, keeps a key whole in `r`. "nothing" and "__proto__"
  // have neither bar nor slash and are grouped under an empty beginning. Both sides are sorted
  // because unpacking changes the order.
  const odd = ["T|fr.1|ciné, séries", "ends|", "nothing", "", "U|http://h/Live/7", "__proto__", "ends|"];
  const all = [...keys(150), ...odd, ...keys(150, "F|other|")];
  expect(unpackList(JSON.parse(JSON.stringify(packList(all)))).sort()).toEqual(all.sort());
});

test("dates come back as numbers, packed once only", () => {
  const m = {
    ...marks(keys(250), 1000),
    ...marks(keys(150, "F|h|"), 2000),
    "S|h|1": "soon" as unknown as number,
  };
  const packed = packMap(m);
  // The 150 keys of date 2000 stay a plain list, being under 200, and "soon" is no number, so its
  // date is 0.
  expect(packed).toMatchObject({ __pk: 1, t: { 1000: { __pk: 1 }, 2000: keys(150, "F|h|"), 0: ["S|h|1"] } });
  expect(packMap(packed)).toBe(packed);
  expect(unpackMap(JSON.parse(JSON.stringify(packed)))).toEqual({ ...m, "S|h|1": 0 });
});

test("the state is packed as a copy and unpacked in place", () => {
  const tv = { tvHidK: keys(300), o: { gHidAt: marks(keys(300), 6), skip: 10 } };
  const s = { hidK: keys(300), hidAt: marks(keys(300), 5), shwAt: {}, fav: ["x1"], ...tv, tvPd: { p1: tv } };
  // Taken before packing, because `packState` must leave its argument alone.
  const before = structuredClone(s);
  const packed = packState(s);
  expect(s).toEqual(before);
  expect(JSON.stringify(packed).length).toBeLessThan(JSON.stringify(s).length / 4);
  expect(unpackState(packed)).toEqual(before);
});

test("a document's marks change their name, and meet those of an older device", () => {
  const doc = packDoc({
    hidAt: marks(keys(5000), 9),
    data: { p0: { hidAt: marks(keys(250), 10), shwAt: { a: 1 } } },
  });
  expect(Object.keys(doc)).toEqual(["data", "hidAtZ"]);
  expect(Object.keys(doc.data.p0)).toEqual(["shwAt", "hidAtZ"]);
  const late = Object.assign(doc.data.p0, { hidAt: { "L|provider:80|0": 20, "L|provider:80|1": 3, new: 4 } });
  unpackDoc(doc);
  // Key 0 takes the later 20, key 1 keeps 10 over 3, and `new` stands only in the plain marks.
  expect(late.hidAt).toEqual({ ...marks(keys(250), 10), "L|provider:80|0": 20, new: 4 });
  expect(doc).not.toHaveProperty("hidAtZ");
});
