/*
 * Checks that what a user deleted follows the account and not the source id, which can pass to
 * another account. Two tables pin down when two sources are one account and two playlist entries
 * share a mark. The next two tests hand the result of one settle call to the next: trash and names
 * are in `have` while their account holds the id, and wait in `aside` under the ids of source "a"
 * otherwise. The last test renumbers a parsed playlist.
 */
import { expect, test } from "vitest";
import type { CatalogItem, Source } from "../types/catalog";
import { accountOf, type Deleted, markOf, nothingDeleted, renumber, settle } from "./deleted";
import { parseM3U } from "./m3u";
import { finish } from "./steps";

const source = (more: Partial<Source>): Source => ({ id: "a", kind: "xt", name: "", at: 0, ...more });
const item = (more: Partial<CatalogItem>): CatalogItem => ({
  id: "c1",
  name: "Une",
  logo: "",
  group: "Infos",
  tvg: "",
  ...more,
});

// A portal is known by its host alone, a panel by host and user. A playlist's path and query count
// too, and without an address only the id is left, so files a and b stay apart.
test.each([
  [
    "port and password",
    { h: "http://H.test:8080", u: "ann", p: "1" },
    { h: "https://h.test", u: "ann" },
    true,
  ],
  ["another user", { h: "http://h.test", u: "ann" }, { h: "http://h.test", u: "bob" }, false],
  [
    "a portal's page",
    { kind: "stk", url: "http://h.test/c/" },
    { kind: "stk", url: "http://h.test:88" },
    true,
  ],
  [
    "a playlist's port and password",
    { kind: "m3u", url: "http://h.test:80/get.php?username=ann&password=1&type=m3u" },
    { kind: "m3u", url: "http://h.test/get.php?username=ann&password=2&type=m3u" },
    true,
  ],
  [
    "a playlist's user",
    { kind: "m3u", url: "http://h.test/get.php?username=ann" },
    { kind: "m3u", url: "http://h.test/get.php?username=bob" },
    false,
  ],
  ["files", { kind: "m3u", url: "" }, { kind: "m3u", url: "", id: "b" }, false],
] as const)("the same account after a change of %s", (_, one, two, same) =>
  expect(accountOf(source(one)) === accountOf(source(two))).toBe(same),
);

const LINK = "http://h.test/live/ann/1/7.ts";
// The login is cut from the path: LINK and the first case both leave /live/7.ts, while the short
// form leaves /7 and so gets another mark. `_og` outranks `group`, so a renamed category changes
// nothing.
test.each([
  ["port and password", { url: "http://h.test:80/live/ann/2/7.ts" }, true],
  ["the short form of address", { url: "http://h.test/ann/2/7" }, false],
  ["the user's name for its category", { group: "Actu", _og: "Infos" }, true],
  ["another category", { group: "Sport" }, false],
  ["another channel of the same name", { url: "http://h.test/live/ann/1/8.ts" }, false],
])("an entry of a playlist with %s", (_, more, same) => {
  const [one, two] = [item({ url: LINK }), item({ url: LINK, ...more })];
  expect(markOf(one, "m3u|h.test") === markOf(two, "m3u|h.test")).toBe(same);
});

test("the trash under an id that a backup gave to another account waits for its own", () => {
  const ann = source({ id: "b", h: "http://h.test", u: "ann" });
  const bob = source({ id: "b", h: "http://other.test", u: "bob" });
  const one = item({ id: "b:x1", s: "b" });
  const names = { "b:x1": "Une !" };
  // Owner and stray differ on purpose: the id already names the account `by`, but the trash under
  // it is still that of `from`.
  const claimed = (by: Source, from: Source, deleted = nothingDeleted()): Deleted => ({
    ...deleted,
    owners: new Map([["b", accountOf(by)]]),
    strays: new Map([["b", accountOf(from)]]),
  });
  const taken = new Set(["b"]);
  const first = settle(claimed(bob, ann), bob, taken, { trash: [one], names }, true)!;
  expect(first.have).toEqual({ trash: [], names });
  expect(settle(first.deleted, bob, taken, first.have, true)).toBeUndefined();
  const back = settle(claimed(ann, bob, first.deleted), ann, taken, first.have, true)!;
  expect(back.have).toEqual({ trash: [one], names });
});

test("what was deleted of an account stays with it when its source is edited or its id given away", () => {
  const ann = source({ id: "b", h: "http://h.test", u: "ann" });
  const bob = source({ id: "b", h: "http://h.test", u: "bob" });
  const taken = new Set(["a", "b"]);
  const one = item({ id: "b:x1", s: "b" });
  const other = item({ id: "x1" });
  const names = { x1: "Première", "b:x1": "Une !" };
  let now: { deleted: Deleted; have: { trash: CatalogItem[]; names: Record<string, string> } } = {
    deleted: nothingDeleted(),
    have: { trash: [other, one], names },
  };
  const next = (s: Source, stays = false) => {
    now = settle(now.deleted, s, taken, now.have, stays) ?? now;
  };
  next(ann);
  expect(now.have).toEqual({ trash: [other, one], names });
  expect(settle(now.deleted, ann, taken, now.have, true)).toBeUndefined();

  // For a panel the mark hashes the bare number x1 without its prefix, so it still fits at the
  // end, when the item is c:x1.
  const marks = new Float64Array([markOf(one, accountOf(ann))]);
  now.deleted.marks.set(accountOf(ann), marks);
  // The new host makes another account name. As the account stays, its marks are copied to that
  // name and the trash keeps its place.
  const moved = { ...ann, h: "http://new.test", at: 1 };
  next(moved, true);
  expect([now.deleted.marks.get(accountOf(moved)), now.have.trash]).toEqual([marks, [other, one]]);

  // Removed, and added again where its provider is now.
  const added = { ...ann, h: "http://newest.test" };
  // This result isn't stored in `now`, so b still belongs to the account at new.test in the next
  // step.
  expect(settle(now.deleted, added, taken, now.have, true)?.have).toEqual(now.have);

  // Without `stays`, what has the prefix b: goes aside, while `other` and its name are of source
  // "a" and remain.
  next(bob);
  expect(now.have).toEqual({ trash: [other], names: { x1: "Première" } });
  expect(now.deleted.marks.has(accountOf(bob))).toBe(false);
  // The account comes back beside the one that has its id.
  const back = { ...moved, id: "c", at: 0 };
  taken.add("c");
  next(back);
  expect(now.have.names).toEqual({ x1: "Première", "c:x1": "Une !" });
  expect(now.have.trash).toEqual([other, { ...one, id: "c:x1", s: "c" }]);
  expect(markOf(now.have.trash[1]!, accountOf(back))).toBe(marks[0]);
});

test("a channel among the films of a playlist keeps its key where another source takes its place", () => {
  const line = '#EXTINF:-1 tvg-id="a" group-title="Cinéma" catchup="shift",A';
  const list = parseM3U(`#EXTM3U\n${line}\nhttp://h.test/a/mono.m3u8`);
  // A generator changes nothing until it is run through. `_k` is dropped only for panels, so this
  // playlist entry keeps its key.
  finish(renumber(list, "a", source({ id: "b", kind: "m3u" })));
  expect(list).toMatchObject([{ s: "b", type: "live", _k: "U|http://h.test/a/mono.m3u8" }]);
});
