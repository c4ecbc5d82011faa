/*
 * Follows the records of devices through the steps of a synchronisation, without a page or a
 * network. A device is a plain object from pc, and the account's document one from file. The usual
 * round is stamp, which dates what was done here, then take, which merges the document into the
 * records in place, then written, which makes the document to send back. A gesture is played by
 * changing the object between two rounds, and which side wins depends on dates around NOW.
 */
import { expect, test } from "vitest";
import { written as writing } from "../../common/account/exchange/records";
import { childFirst, dropGone, familyOf, goneProfiles, idAmong } from "../lib/profile";
import { finish } from "../lib/steps";
import { hiddenKeys } from "../lib/synchide";
import { keyIndex } from "../lib/synckeys";
import type { CatalogItem } from "../types/catalog";
import type { ProfileData, Profiles } from "../types/sync";
import {
  edited,
  type LastChannel,
  local,
  type PcRecords,
  type PcView,
  revive,
  stamp,
  taking,
  wrote,
} from "./records";

const NOW = Date.UTC(2026, 5);
const none = { lastId: null, lastAt: 0 };

/** Channels of the categories "a" and "b", and a film; the user calls both categories "One". */
const items: CatalogItem[] = ["a", "b", "film"].map((group, i) => ({
  id: `x${i + 1}`,
  name: "",
  logo: "",
  tvg: "",
  group,
  ...(group === "film" ? { type: "film", vid: 3 } : { x: i + 1 }),
}));
/**
 * With this source the channel x1 has the key L|h|1, and the mark that hides it is C|L|h|1. The
 * tests write out both forms.
 */
const idx = keyIndex(items, () => ({ kind: "xt", h: "h" }));
const view: PcView = {
  rev: 0,
  idx,
  trash: new Set(),
  // Of the categories only a and b are known. Other marks are looked up without their first two
  // characters, so C|L|h|1 is searched as L|h|1.
  known: (key) => /^G\|live\|[ab]$/.test(key) || !!idx.id(key.slice(2)),
  ownNames: (type, name) => (type === "live" && name === "One" ? ["a", "b"] : []),
  item: (id) => {
    const c = items.find((item) => item.id === id);
    return c && { n: c.name, live: !c.type };
  },
};

/**
 * There is no hidAt by default, which stands for a device that has never dated anything: revive
 * returns at once when the records before it have none.
 */
const pc = (o: Partial<PcRecords> = {}): PcRecords => ({
  ...{ fav: [], lists: [], pos: {}, hist: [], hg: [], hidK: [], ren: {}, prof: "p0", pd: {} },
  profiles: [{ id: "p0", name: "Léa", color: "" }],
  grenK: { a: ["One", 1], b: ["One", 1] },
  ...o,
});
const file = (d: ProfileData, name = "Léa"): Profiles => ({
  profiles: [{ id: "p0", name, color: "" }],
  data: { p0: d },
});
const options = { histMax: 40, applyGren: () => {} };
/**
 * The generator changes nothing by itself. finish runs it to its end, and the last call runs the
 * function that it answers, which does the changes.
 */
const take = (...from: Parameters<typeof taking>) => finish(taking(...from))();
const written = (S: PcRecords, last: LastChannel, read: Profiles) =>
  finish(writing({ ...local(S, last, view), edited: edited(S), idx }, read, NOW));
const hidden = (S: PcRecords) => hiddenKeys(S.hidAt, S.shwAt);

test("categories that are shown as one go between devices under the provider's names", () => {
  const S = pc({ hg: ["live|One"] });
  stamp(S, none, view, NOW);
  expect(hidden(S)).toEqual(["G|live|a", "G|live|b"]);
  S.hg = [];
  stamp(S, none, view, NOW);
  expect(hidden(S)).toEqual([]);

  // Another device hides one of the two: nothing here can show that, and nothing here undoes it.
  take(S, none, file({ hidAt: { "G|live|a": NOW + 9 } }), view, options, NOW);
  // b is still shown, so the group "One" isn't in hg. For a group that is hidden only in part, the
  // known of a sight answers false; otherwise this stamp would take the missing group for a
  // gesture and show a again.
  stamp(S, none, view, NOW);
  expect([S.hg, hidden(S)]).toEqual([[], ["G|live|a"]]);
});

test("what is in the trash is hidden for the profile in use, and comes back when it is shown elsewhere", () => {
  const bin = { ...view, rev: 1, trash: new Set(["C|L|h|1"]) };
  // p1 has the mark without the key in hidK, which would normally read as shown again. Since the
  // mark lies in the trash, it says nothing of a parked profile, and shwAt stays empty.
  const S = pc({ pd: { p1: { hidAt: { "C|L|h|1": 5 }, hidK: [] } } });
  stamp(S, none, bin, NOW);
  expect([hidden(S), S.pd["p1"]!.shwAt]).toEqual([["C|L|h|1"], {}]);
  const { restore } = take(S, none, file({ shwAt: { "C|L|h|1": NOW + 1 } }), bin, options, NOW);
  expect(restore).toEqual(["C|L|h|1"]);
});

test("films stay in the history of the device, forgotten channels don't, and the last one goes with them", () => {
  const S = pc({
    hist: [
      { id: "x1", at: 9 },
      { id: "x3", at: 8 },
    ],
  });
  expect(local(S, none, view).data["p0"]!.hist).toEqual([{ id: "x1", at: 9, k: "L|h|1" }]);
  const last = { lastId: "x1", lastAt: 9 };
  const remote = file({ hist: [{ id: "x2", at: 7, k: "L|h|2" }], histDel: { "L|h|1": NOW } });
  // x1 was watched at 9 and removed at NOW, so it leaves the history and its place as last
  // channel. x2 takes that place, and is answered as elsewhere because it wasn't the last one
  // here.
  const taken = take(S, last, remote, view, options, NOW);
  expect(S.hist.map((h) => h.id)).toEqual(["x3", "x2"]);
  expect([taken.last.lastId, taken.elsewhere?.id]).toEqual(["x2", "x2"]);
});

test("what a device hid before it shared anything stays hidden, unless it was shown again elsewhere", () => {
  const S = pc({ hidK: ["L|h|1", "L|h|2"] });
  stamp(S, none, view, NOW);
  // The file shows x1 at NOW - 9, earlier than the stamp, and wins all the same: what was hidden
  // before the first dating counts as older.
  take(S, none, file({ shwAt: { "C|L|h|1": NOW - 9 } }), view, options, NOW);
  expect([S.hidK, hidden(S)]).toEqual([["L|h|2"], ["C|L|h|2"]]);
  S.hidK = ["L|h|1"];
  stamp(S, none, view, NOW);
  expect(hidden(S)).toEqual(["C|L|h|1"]);
});

test("a backup from before the account hides again what it hid, and shows nothing that it knows nothing of", () => {
  const marks = { hidAt: { "C|L|h|1": 5, "C|L|h|2": 7 }, shwAt: { "C|L|h|1": 6 } };
  const before = pc({ ...marks, hidK: ["L|h|2"], pd: { p1: { ...marks } } });
  // The active profile of the backup hides x1, so revive gives it marks to compare. p1 has neither
  // marks nor anything hidden, so no showing is dated there.
  const S = pc({ hidK: ["L|h|1"], pd: { p1: { fav: ["x1"] } } });
  revive(S, before, NOW, idx.k);
  stamp(S, none, view, NOW);
  take(S, none, file(marks), view, options, NOW);
  expect([S.hidK, hidden(S)]).toEqual([["L|h|1"], ["C|L|h|1"]]);
  expect(S.pd["p1"]!.shwAt).toEqual({});
});

test("a backup brings back channels that were taken out of the history since", () => {
  const hist = [
    { id: "x2", at: 6 },
    { id: "x1", at: 5 },
  ];
  for (const mark of ["x1", "L|h|1", "|"]) {
    const gone = { [mark]: NOW - 9 };
    const S = pc({ hist, hidAt: {} });
    // The empty hidAt is needed, or revive would stop before dating anything and the removal at
    // NOW - 9 would stand against entries of 5 and 6.
    revive(S, pc({ hidAt: {}, histDel: gone }), NOW, idx.k);
    take(S, none, written(S, none, file({ histDel: gone })), view, options, NOW);
    expect(S.hist.map((h) => h.id).sort()).toEqual(["x1", "x2"]);
  }
});

test("a device keeps what it refuses, and the others' records all the same", () => {
  const S = pc({ fav: ["x1"], hist: [{ id: "x1", at: 9 }], ren: { x1: "Un" } });
  const remote = file({
    fav: ["x2"],
    hist: [{ id: "x2", at: 10 }],
    renK: { "L|h|2": ["Deux", 5] },
    pos: { u: { t: 1, d: 2, at: 3 } },
  });
  const refused = { fav: true, hist: true, ren: true };
  const { last } = take(S, none, remote, view, { ...options, refused }, NOW);
  expect([S.fav, S.hist.length, S.ren, Object.keys(S.pos), last]).toEqual([
    ["x1"],
    1,
    { x1: "Un" },
    ["u"],
    none,
  ]);
  // x2 is still in what goes back to the account: refusing a record must not look like removing
  // it.
  expect(written(S, last, remote).data["p0"]!.fav).toEqual(["x1", "x2"]);
});

test("what a profile is called, its face, colour and lock are the latest change's, at the account and in a folder", () => {
  const places = { gdrive: file({}, "Léa"), folder: file({}, "Léa") };
  // The phone uses the account alone and the other device the folder alone, so a change passes
  // between them only through the first device.
  const [both, phone, other] = [
    pc(),
    pc({ profiles: [{ id: "p0", name: "Principal", color: "#fff" }] }),
    pc(),
  ];
  const run = (S: PcRecords, from: keyof typeof places) => {
    stamp(S, none, view, NOW);
    take(S, none, places[from], view, { ...options, from }, NOW);
    const mine = { ...local(S, none, view), edited: edited(S, from), idx };
    places[from] = finish(writing(mine, places[from], NOW));
    wrote(S, places[from].profiles, from);
  };
  const all = () => {
    // Three rounds are needed. A change on the other device reaches the folder at the end of the
    // first, the account in the second and the phone in the third.
    for (let i = 0; i < 3; i++) {
      run(phone, "gdrive");
      run(both, "folder");
      run(both, "gdrive");
      run(other, "folder");
    }
    return [both, phone, other].map((S) => {
      const { name, color, av = "", lock } = S.profiles[0]!;
      return [name, color, av, lock].join();
    });
  };
  const everywhere = (text: string) => [text, text, text];
  expect(all()).toEqual(everywhere("Léa,,,false"));
  Object.assign(phone.profiles[0]!, { name: "Léana", color: "#f00", av: "🚀", lock: true });
  expect(all()).toEqual(everywhere("Léana,#f00,🚀,true"));
  // Whoever writes to the folder gave no code: he opens his own device alone.
  Object.assign(other.profiles[0]!, { name: "Lou", av: undefined, lock: false });
  expect(all()).toEqual(["Lou,#f00,,true", "Lou,#f00,,true", "Lou,#f00,,false"]);
  // Now the lock is taken off on a device itself. That is its own edit, not something read in a
  // folder, so it reaches both places.
  both.profiles[0]!.lock = false;
  expect(all()).toEqual(everywhere("Lou,#f00,,false"));
  phone.profiles[0]!.lock = true;
  expect(all()).toEqual(everywhere("Lou,#f00,,true"));
});

test.each(["gdrive", "folder"] as const)(
  "a profile that nobody has named at a place takes no name from one: %s",
  (from) => {
    const S = pc({ profiles: [{ id: "p0", name: "Léa", color: "#f00", av: "🚀" }] });
    stamp(S, none, view, NOW);
    take(S, none, file({}, "Principal"), view, { ...options, from }, NOW);
    // edited still lists p0, because what was noted is the entry as the place has it; the next
    // document written carries the name there.
    expect([S.profiles[0]!.name, S.profiles[0]!.av, edited(S, from)]).toEqual(["Léa", "🚀", ["p0"]]);
  },
);

test("a lock on the first profile of an account stays when a device joins that has a name for its own", () => {
  const S = pc();
  const theirs = file({}, "Principal");
  // The lock makes the difference from the test before: a locked profile doesn't count as
  // nameless, so the file's entry is taken.
  theirs.profiles[0]!.lock = true;
  stamp(S, none, view, NOW);
  take(S, none, theirs, view, options, NOW);
  expect([S.profiles[0]!.lock, written(S, none, theirs).profiles[0]!.lock]).toEqual([true, true]);
});

test("a removed profile is gone everywhere but for who uses it, until a backup brings it back", () => {
  const people = ["p0", "p1"].map((id) => ({ id, name: id, color: "", kids: false }));
  const home = (o: Partial<PcRecords>) => pc({ profiles: people.map((p) => ({ ...p })), ...o });
  const [a, b, c] = [home({ pd: { p1: { fav: ["x1"] } } }), home({ pd: { p1: {} } }), home({ prof: "p1" })];
  const devices = [a, b, c];
  let held = { profiles: people, data: { p1: { fav: ["x1"] } } } as Profiles;
  const run = () => {
    // The devices go round twice, so that what the last one writes also reaches the first.
    for (const S of [...devices, ...devices]) {
      stamp(S, none, view, NOW);
      take(S, none, held, view, options, NOW);
      held = written(S, none, held);
    }
  };
  const listed = () => devices.map((S) => S.profiles.map((p) => p.id).join());
  run();
  const backup = structuredClone(a);
  a.profiles[1]!.del = NOW;
  dropGone(a);
  run();
  expect([listed(), a.pd, b.pd]).toEqual([["p0", "p0", "p0,p1"], {}, {}]);
  expect([held.profiles[1]!.del, held.data["p1"]]).toEqual([NOW, undefined]);

  const before = { ...a };
  // Object.assign takes no key away, so a profGone that the backup lacks would survive it. The
  // copy in before keeps it for revive.
  delete a.profGone;
  Object.assign(a, backup);
  revive(a, before, NOW, idx.k);
  run();
  expect([listed(), b.pd["p1"]?.fav]).toEqual([["p0,p1", "p0,p1", "p0,p1"], ["x1"]]);
});

test("a device that gets a family's code begins with a child who is still there", () => {
  const child = { name: "", color: "#fff", kids: true };
  const people = [
    { id: "p0", name: "", color: "#fff" },
    { ...child, id: "p1", del: 5 },
    { ...child, id: "p2" },
  ];
  // p1 comes first but was removed, so p2 is chosen.
  expect(childFirst(familyOf(""), "code", people)?.id).toBe("p2");
  expect(childFirst(familyOf("", people), "code", people)).toBeUndefined();
});

test.each([
  ["Papa", "Léa+", "p5"],
  ["Principal", "Principal+", "p5"],
  ["Léa", "Léa+", "p0"],
  ["Papa", "Maman", "p0"],
  ["Papa,Léa+", "Léa+", "p1"],
  ["Papa,Léa", "Léa+", "p5"],
  ["Papa,Tom+,Eva+,Zoé", "Léa+", "p6"],
  ["Léa+,Papa", "Principal", "p5"],
  ["Léa+,Papa", "Principal?", "p0"],
  ["Léa+", "Principal?", "p5"],
])("in the account of %s, the first profile of a device, %s, is %s", (theirs, own, id) => {
  // A child has a "+", and what nobody has used yet a "?".
  const people = (list: string) =>
    list.split(",").map((name, i) => ({
      id: ["p0", "p1", "p2", "p5"][i]!,
      name: name.replace(/[+?]$/, ""),
      color: "",
      kids: name.endsWith("+"),
    }));
  // A new id is p5 while that is free; in the row with Zoé she has it already, and the answer is
  // p6.
  expect(idAmong(people(theirs), people(own), !own.endsWith("?"), 5)).toBe(id);
});

test("two devices that remove one of the last two adults each keep the one who went last", () => {
  // p0 is a child and has del 0, p1 went at NOW + 1 and p2 at NOW + 2. Were both removals
  // followed, only a child would be left, so the later one, p2, stays.
  const people = ["p0", "p1", "p2"].map((id, i) => ({
    id,
    name: id,
    color: "",
    kids: !i,
    del: i && NOW + i,
  }));
  expect([...goneProfiles(people)]).toEqual(["p1"]);
});
