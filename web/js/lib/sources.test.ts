/*
 * Exercises the bookkeeping of sources with small hand-made catalogues: how a reload pairs new
 * items with old ones, which removed source comes back, when a source is due, and how typed
 * addresses are read. `mergeSteps` is a generator, so the merge tests pass it to `finish` and look
 * at the catalogue that comes back. Merging writes ids and dates into the items of the new list,
 * which matters wherever a list is used twice. Times are passed in as plain numbers, so no result
 * hangs on the real clock. The language set by `speak` is shared by the tests and has to be put
 * back.
 */
import { expect, test, vi } from "vitest";
import type { CatalogItem, RemovedSource, Source } from "../types/catalog";
import { speak } from "./locale";
import {
  forget,
  httpLink,
  isDue,
  itemKey,
  mergeSteps,
  normHost,
  parseXtreamLink,
  readServer,
  removedTwin,
  srcLabel,
} from "./sources";
import { finish } from "./steps";
import { DAY, HOUR } from "./units";

const source = (more: Partial<Source>): Source => ({ id: "a", kind: "xt", name: "", at: 0, ...more });
/**
 * The name is the id unless given, so two items with different ids also differ in any mark made
 * from the name.
 */
const item = (id: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name: id,
  logo: "",
  group: "",
  tvg: "",
  ...more,
});

test("a reloaded source stays in its place among the sources, and only what is new in it is new", () => {
  const before = [item("1", { added: 5, _dk: "k", _dkn: "1", _sp: 0 }), item("2"), item("b:1", { s: "b" })];
  const list = [
    item("3"),
    item("1", { added: 9 }),
    item("2", { added: 7, name: "deux" }),
    item("4", { added: 8 }),
  ];
  // `reverse` puts "b:1" first in the old catalogue, yet it comes out last: the order of sources
  // comes from `order`, and within the reloaded source from the new list.
  const order = ["a", "b"];
  const after = finish(mergeSteps(before.reverse(), list, "a", 100, { order }));
  // "1" keeps its old date 5 over the provider's 9. "2" was there without a date and takes the
  // provider's 7. "3" has neither and gets now, 100.
  expect(after.map((c) => [c.id, c.s, c.added])).toEqual([
    ["3", undefined, 100],
    ["1", undefined, 5],
    ["2", undefined, 7],
    ["4", undefined, 8],
    ["b:1", "b", undefined],
  ]);
  // The name of "1" is unchanged, so the values worked out from it are carried over; `_sp` is 0
  // and must survive a check for undefined, not for falsy.
  expect(after[1]).toMatchObject({ _dk: "k", _dkn: "1", _sp: 0 });
  // Nothing of "c" was there before, so this is a first load: an item without a date gets 0, not
  // 100, or the whole source would count as new. "c" isn't in `order` and goes to the end.
  const another = [item("c:1"), item("c:2", { added: 3 })];
  const first = finish(mergeSteps(after, another, "c", 100, { order })).slice(-2);
  expect(first.map((c) => [c.s, c.added])).toEqual([
    ["c", 0],
    ["c", 3],
  ]);
});

test("what has another id and the same mark keeps the one that it had, equal ones in their order", () => {
  const before = [item("1", { added: 5 }), item("2", { name: "1" }), item("3"), item("4")];
  const list = [
    item("a", { name: "1" }),
    item("b", { name: "1" }),
    item("c", { name: "1" }),
    item("4"),
    item("e"),
  ];
  const again = vi.fn();
  const after = finish(mergeSteps(before, list, "a", 100, { mark: (c) => c.name, again }));
  // "4" is found by its id. "a" and "b" take the ids of "1" and "2", which share the mark "1"; the
  // third of that mark finds none left and is new, as is "e".
  expect(after.map((c) => [c.id, c.added])).toEqual([
    ["1", 5],
    ["2", 0],
    ["c", 100],
    ["4", 0],
    ["e", 100],
  ]);
  // Once for each item that was there already: "4", "a" and "b".
  expect(again).toHaveBeenCalledTimes(3);
});

test("who got another name is known by a stream that nobody else has", () => {
  const at = (id: string, url: string) => item(id, { name: id, url });
  const before = [at("1", "a"), at("2", "b"), at("3", "c"), at("4", "d"), at("5", "d?other"), at("6", "e")];
  const list = [
    at("n1", "a"),
    at("n2", "b"),
    at("n3", "b?other"),
    at("n4", "d"),
    at("6", "e"),
    at("n6", "e?other"),
  ];
  // The stream is the first letter of the address, so "b" and "b?other" are one stream at two
  // addresses.
  const how = { mark: (c: CatalogItem) => c.name, stream: (c: CatalogItem) => c.url!.slice(0, 1) };
  // Merging changes the ids in the list it gets. Without the clone, the second call would find "1"
  // by its id and prove nothing.
  const ids = (more: object) =>
    finish(mergeSteps(before, structuredClone(list), "a", 1, more)).map((c) => c.id);
  // Only "a" is alone on both sides. "b" came twice, "d" was there twice, and "e" also belongs to
  // "6", which was already paired by its id but still counts.
  expect(ids(how)).toEqual(["1", "n2", "n3", "n4", "6", "n6"]);
  expect(ids({ ...how, stream: undefined })).toEqual(["n1", "n2", "n3", "n4", "6", "n6"]);
});

test("who got another address is known by what it is called, and equal ones by their order", () => {
  const at = (id: string, group: string, name: string, url = id) => item(id, { group, name, url });
  // The address is the id unless given, so no mark matches here and the pairing is left to names,
  // then to streams.
  const before = [
    at("1", "A", "one"),
    ...[at("2", "A", "two"), at("3", "A", "two"), at("4", "A", "three")],
    ...[at("5", "B", "four"), at("6", "B", "five"), at("7", "C", "five")],
    at("8", "C", "gone"),
  ];
  const former = [at("f1", "A", "one"), at("f2", "A", "six"), at("f3", "A", "seven"), at("f4", "A", "seven")];
  const list = [
    ...[at("n1", "A", "one"), at("n2", "A", "two"), at("n3", "A", "three"), at("n4", "A", "three")],
    ...[at("n5", "B2", "four"), at("n6", "B2", "five"), at("n7", "A", "six"), at("n8", "A", "seven")],
    at("n9", "C", "came", "8"),
  ];
  const mark = (c: CatalogItem) => c.group + c.name + c.url;
  const names = [(c: CatalogItem) => c.group + c.name, (c: CatalogItem) => c.name];
  const after = mergeSteps(before, list, "a", 1, { mark, names, stream: (c) => c.url!, former });
  // Group and name find "1" and "f2"; "1" goes before the former "f1". The name alone finds "5",
  // but "five" went twice. Then equal ones follow in order: "n3" gets "4", "n8" gets "f3", while
  // "n2" stays new, as two went and one came. Last, "n9" gets "8" by its address.
  expect(finish(after).map((c) => c.id)).toEqual(["1", "n2", "4", "n4", "5", "n6", "f2", "f3", "8"]);
});

test("channels that are called as what they show tonight are known by their addresses", () => {
  // The address is the place in the string and the id has the load in front: "a2" is an old item,
  // "b2" one that found no old self.
  const at = (url: number, name: string, when: string) => item(`${when}${url}`, { name, url: `${url}` });
  const list = (names: string, when: string) => [...names].map((name, i) => at(i, name, when));
  const how = {
    mark: (c: CatalogItem) => c.name + c.url,
    names: [(c: CatalogItem) => c.name],
    byName: false,
  };
  const after = (...names: [string, string]) => {
    const [before, now] = names.map((all, i) => list(all, "ab"[i]!));
    return finish(mergeSteps(before!, now!, "a", 1, { ...how, stream: (c) => c.url! })).map((c) => c.id);
  };
  // "-" is none tonight, and wanders.
  expect(after("ABC-E", "ABFGH")).toEqual(["a0", "a1", "a2", "a3", "a4"]);
  // "-" moved from 3 to 2, but two others have new names at old addresses: 1 moved against 2
  // renamed, so addresses still go first.
  expect(after("ABC-E", "AB-FG")).toEqual(["a0", "a1", "a2", "a3", "a4"]);
  // One new entry at the top shifts the rest: 5 moved, 4 of them to addresses that others had,
  // against 1 renamed. Addresses are then not used, or N would become "a0".
  expect(after("ABCDE", "NABCDE")).toEqual(["b0", "a0", "a1", "a2", "a3", "a4"]);
  // So many are new that some get addresses which nobody had.
  expect(after("ABC", "VWABC")).toEqual(["b0", "b1", "a0", "a1", "a2"]);
  // Where entries go by their names, those that are numbered anew tell nothing of others.
  how.byName = true;
  // 4 moved, 2 of them to taken addresses, against 3 renamed. Without `byName` addresses would
  // still have the last word and V would get the id of C, "a2".
  expect(after("ABCDEFG", "ABVWXDEFG")).toEqual(["a0", "a1", "b2", "b3", "b4", "a3", "a4", "a5", "a6"]);
});

test("who has another name at its address is known though others have addresses that nobody had", () => {
  const at = (id: string, name: string, url: string) => item(id, { name, url });
  const before = [..."ABCDEFGHIJ"].map((name, i) => at(`${i}`, name, `${i}`));
  const moved = [..."HIJ"].map((name, i) => at(`n${i}`, name, `new ${i}`));
  // The last one came to a place that was left.
  const list = [...before.slice(0, 6), at("n6", "G HD", "6"), ...moved, at("n9", "K", "9")];
  const mark = (c: CatalogItem) => c.name + c.url;
  // 3 moved, none to an address that was taken, against 2 renamed: names go first, then addresses.
  // "G HD" gets "6"; K finds "9" already given to J, and stays new.
  const after = mergeSteps(before, list, "a", 1, { mark, names: [(c) => c.name], stream: (c) => c.url! });
  expect(finish(after).map((c) => c.id)).toEqual([..."0123456789", "n9"]);
});

test("removed sources are remembered for 30 days, ten at most", () => {
  let gone: RemovedSource[] = [];
  for (let i = 0; i < 12; i++)
    gone = forget(gone, source({ id: `b${i}`, h: "http://h", u: "u", p: "secret" }), i);
  // Times run from 0 to 11, and the two oldest fall out.
  expect(gone.map((g) => g.id)).toEqual(Array.from({ length: 10 }, (_, i) => `b${i + 2}`));
  gone = forget(gone, source({ id: "b5" }), 20);
  // Removing "b5" again replaces its record and puts it at the end, so the count stays at ten.
  expect(gone.at(-1)).toEqual({ id: "b5", kind: "xt", h: "", u: "", url: "", at: 20 });
  expect(gone).toHaveLength(10);
  // "b11", removed at 11, is exactly 30 days old here and is dropped; "b5", from 20, is still
  // within them.
  expect(forget(gone, source({ id: "c" }), 11 + 30 * DAY).map((g) => g.id)).toEqual(["b5", "c"]);
});

test.each([
  ["the same account on another port", { kind: "xt", h: "https://H.test:81/x", u: "u" }, "b"],
  ["another user", { kind: "xt", h: "http://h.test", u: "v" }, undefined],
  ["an account whose provider has moved", { kind: "xt", h: "http://new.test", u: "only" }, "m"],
  ["an account with a login that several had", { kind: "xt", h: "http://new.test", u: "u" }, undefined],
  ["an account whose id is in use again", { kind: "xt", h: "http://used.test", u: "u" }, undefined],
  ["an account removed long ago", { kind: "xt", h: "http://old.test", u: "u" }, undefined],
  ["a portal", { kind: "stk", url: "http://box.test/c/" }, "d"],
  ["a playlist", { kind: "m3u", url: "http://l.test/1" }, "e"],
  ["a playlist from a file", { kind: "m3u", url: "" }, "f"],
  ["no server", { kind: "xt" }, undefined],
] as const)("the removed twin of %s", (_, wanted, id) => {
  const at = 100 * DAY;
  const record = (g: Partial<RemovedSource>): RemovedSource => ({
    id: "",
    kind: "xt",
    h: "",
    u: "",
    url: "",
    at,
    ...g,
  });
  // "z" has no server, and must not match a wanted source that has none either. "o" is just 30
  // days old, which is too old. "u" stands in three records, so that login alone points to no
  // account.
  const gone = [
    record({ id: "z" }),
    record({ id: "a", h: "http://used.test", u: "u" }),
    record({ id: "o", h: "http://old.test", u: "u", at: at - 30 * DAY }),
    record({ id: "b", h: "http://h.test:80", u: "u" }),
    record({ id: "d", kind: "stk", url: "http://box.test:88/stalker_portal/" }),
    record({ id: "e", kind: "m3u", url: "http://l.test/1" }),
    record({ id: "f", kind: "m3u" }),
    record({ id: "m", h: "http://moved.test", u: "only" }),
  ];
  // `source({})` has the id "a", which makes the record "a" one that can't be given out again.
  expect(removedTwin(gone, [source({})], wanted, at)?.id).toBe(id);
});

test("of several lists from files, the name tells which one comes back", () => {
  const file = (id: string, name: string) => source({ id, name, kind: "m3u", url: "" });
  const [one, two] = [file("a", "Sport"), file("b", "Films")].map((s) => forget([], s, 1)[0]!);
  const twin = (gone: RemovedSource[], name: string) =>
    removedTwin(gone, [], { kind: "m3u", url: "", name }, 1)?.id;
  // With two records an unknown name decides nothing; a single one is taken whatever it is called
  // now.
  expect([twin([one!, two!], "Films"), twin([one!, two!], "Infos"), twin([one!], "Renommée")]).toEqual([
    "b",
    undefined,
    "a",
  ]);
});

/**
 * With `kept` false a list is missing altogether, and the source is asked again after an hour
 * instead of the full age. That ends once the warning is a day old: from -20 to 10 hours is 30.
 */
const lacks = (at: number, kept = false) => ({ warn: { at, msg: "films sans réponse", kept } });

test.each([
  ["old", { at: 0 }, true],
  ["young", { at: 5 * HOUR }, false],
  ["from a clock that was ahead", { at: 99 * HOUR }, true],
  ["disabled", { on: false }, false],
  ["from a file", { kind: "m3u", url: "" }, false],
  ["just failed", { err: { at: 9.5 * HOUR, msg: "" } }, false],
  ["failed a while ago", { err: { at: 8 * HOUR, msg: "" } }, true],
  ["without its films since this morning", { at: 8 * HOUR, ...lacks(8 * HOUR) }, true],
  ["just asked for them again", { at: 9.5 * HOUR, ...lacks(8 * HOUR) }, false],
  ["without films for days", { at: 8 * HOUR, ...lacks(-20 * HOUR) }, false],
  ["left with older films", { at: 8 * HOUR, ...lacks(8 * HOUR, true) }, false],
] as const)("a source that is %s", (_, more, due) =>
  expect(isDue(source(more), 6 * HOUR, undefined, 10 * HOUR)).toBe(due),
);

test.each([
  [{ name: "Portail" }, "Portail", "Portail"],
  [{ h: "https://h.test:80" }, "h.test:80", "h.test:80"],
  [{ kind: "stk", url: "http://box.test:88/c/" }, "Portail box.test:88", "Portaal box.test:88"],
  [{ kind: "m3u", url: "http://l.test" }, "Liste M3U", "M3U-lijst"],
] as const)("label of %o", (more, french, dutch) => {
  expect(srcLabel(source(more))).toBe(french);
  speak("nl");
  expect(srcLabel(source(more))).toBe(dutch);
  // The language outlives the test, and the next row expects French first.
  speak("fr");
});

test("an item's key is that of its own source", () => {
  const sources = [source({ h: "http://One.test/" }), source({ id: "b", h: "http://two.test" })];
  expect(itemKey(item("x1", { x: 1 }), sources)).toBe("L|one.test|1");
  expect(itemKey(item("b:x1", { x: 1, s: "b" }), sources)).toBe("L|two.test|1");
});

// Spaces go even from the middle, and the scheme becomes lower case while the host keeps its
// letters. A typed port stays, and "c" is cut only as a folder, not as the host.
test.each([
  [" HTTP://H.test:8080/ c/ ", "http://H.test:8080"],
  ["h.test/get.php?username=u&password=p", "http://h.test"],
  ["https://h.test/panel//player_api.php/", "https://h.test/panel"],
  ["http://c/", "http://c"],
  ["h.test:80/?username=u", "http://h.test:80"],
  ["http://", ""],
  ["", ""],
])("server typed as '%s'", (typed, h) => expect(normHost(typed)).toBe(h));

test("accounts in pasted links", () => {
  const link = "http://h.test:80/get.php?username=u&password=p%26&type=m3u_plus";
  expect(readServer(link)).toEqual({ h: "http://h.test:80", u: "u", p: "p&" });
  expect(readServer("h.test")).toEqual({ h: "http://h.test", u: "", p: "" });
  // Here the origin comes from the parsed address, which leaves out the default port 80;
  // `readServer` keeps it as typed.
  expect(parseXtreamLink(link)).toEqual({ h: "http://h.test", u: "u", p: "p&" });
  expect(parseXtreamLink(link.replace("/get", "/panel//get"))?.h).toBe("http://h.test/panel");
  expect(parseXtreamLink("http://h.test/list.m3u?username=u&password=p")).toBeNull();
  expect(parseXtreamLink("http://h.test/get.php?username=u")).toBeNull();
});

// The three answers are those for "none", "domain" and "any". An address of numbers has no ending
// in letters, so only "any" accepts it without a scheme.
test.each([
  ["l.test/1.m3u", "", "http://l.test/1.m3u", "http://l.test/1.m3u"],
  ["192.168.1.2/1", "", "", "http://192.168.1.2/1"],
  [" HTTPS://l.test ", "HTTPS://l.test", "HTTPS://l.test", "HTTPS://l.test"],
  ["ftp://l.test/1", "", "", ""],
  ["http://", "", "", ""],
  ["", "", "", ""],
])("link typed as '%s'", (typed, ...links) =>
  expect((["none", "domain", "any"] as const).map((bare) => httpLink(typed, bare))).toEqual(links),
);
