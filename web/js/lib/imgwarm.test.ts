/*
 * Checks the order and limits of a plan of pictures, then how a warmer hands a plan to its host.
 * Each made item has its id as its picture address, so a plan can be compared with plain names. A
 * fake host notes the chunks in `sent`; `refuse` and `playing` stay on once set, so the order of
 * the steps counts.
 */
import { expect, test } from "vitest";
import type { CatalogItem, ItemType } from "../types/catalog";
import { createWarmer, planWarm } from "./imgwarm";

const group = (key: string, n: number, type: ItemType = "film") => ({
  type,
  items: Array.from({ length: n }, (_, i) => ({ id: key + i, logo: key + i }) as CatalogItem),
});
const src = (c: CatalogItem) => c.logo;
const range = (key: string, from: number, to: number) =>
  Array.from({ length: to - from }, (_, i) => key + (from + i));

test("the first screen of every category comes before the rest of any", () => {
  const groups = [group("a", 20), group("b", 50, "live")];
  // A given `per` replaces all defaults: "a" falls back to 36 and keeps its 20, "b" stops at 14.
  expect(planWarm({ groups, src, per: { live: 14 } })).toEqual([
    ...range("a", 0, 12),
    ...range("b", 0, 12),
    ...range("a", 12, 20),
    ...range("b", 12, 14),
  ]);
  const first = [...group("z", 1).items, { id: "?", logo: "" } as CatalogItem, ...group("a", 1).items];
  expect(planWarm({ first, groups, src, cap: 4 })).toEqual(["z0", "a0", "a1", "a2"]);
  expect(planWarm({ groups: [group("a", 90), group("b", 90, "live")], src })).toHaveLength(36 + 60);
});

test("a plan goes out in chunks until another begins, a video plays or the host refuses", async () => {
  const sent: string[] = [];
  let playing = false;
  let refuse = false;
  const warmer = createWarmer({
    send: (list) => {
      sent.push(list.join(""));
      if (refuse) throw new Error("no");
    },
    idle: () => new Promise((done) => setTimeout(done)),
    playing: () => playing,
    chunk: 2,
  });
  const run = async (...lists: string[]) => {
    sent.length = 0;
    await Promise.all(lists.map((list) => warmer.start([...list])));
    return sent.join(" ");
  };
  expect(await run("abcde")).toBe("ab cd e");
  // The second start raises the run number while the first still waits for `idle`, so nothing of
  // "abcde" goes out.
  expect(await run("abcde", "xyz")).toBe("xy z");
  refuse = true;
  expect(await run("abcde")).toBe("ab");
  await warmer.stop();
  expect(sent).toEqual(["ab", ""]);
  playing = true;
  expect(await run("abcde")).toBe("");
});
