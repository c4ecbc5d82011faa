/*
 * Plays several devices in one page: the variable text stands for the account's file, and begin
 * resets the store to the state of one device before it exchanges with that file. What one device
 * has written is what the next one reads, so the order of the begin and exchange calls is the
 * order in which the devices come online. The checks look at the store, at the file, or at both.
 */
import { beforeAll, expect, test } from "vitest";
import { desktop, item, reset } from "../../../test/desktop";
import type { Ctx } from "../app/ctx";
import { isHis } from "../app/play";
import { parOf } from "../lib/syncshared";
import { S, type State, setPos } from "../store";

let ctx: Ctx;
let text = "";
const exchange = () => {
  const write = async (next: string) => !!(text = next);
  return ctx.Sync.syncWith({ id: "gdrive", read: async () => text, write }, true);
};

beforeAll(async () => {
  ctx = await desktop();
});

const LEA = { id: "p0", name: "Léa", color: "#fff", kids: true, kidsAt: 1 };

/** The PC of Papa, who has just signed in. */
const begin = (state: Partial<State> = {}) =>
  reset({
    ch: ["Une", "Deux"].map((name, i) => item(`x${i + 1}`, name, { url: `http://tv/${i + 1}` })),
    srcs: [{ id: "a", kind: "m3u", url: "http://tv/list", name: "TV", at: 1, on: true }],
    cloud: { email: "ann", rt: "", noDrive: false },
    profiles: [{ id: "p0", name: "Papa", color: "#fff" }],
    ...state,
  });

test("a PC that joins the account of a child's television stays its owner's, and the child stays a child", async () => {
  const shared = { srcs: {}, set: { likes: [{ "dune|": 1 }, 5] }, rem: {} };
  const data = { p0: { fav: ["x2"], favAt: { x2: 1 } } };
  text = JSON.stringify({ v: 1, at: 1, app: "vyn-tv", profiles: [LEA], data, shared });
  begin({ fav: ["x1"], recap: { p0: {} } });
  Object.assign(S.o, { likes: { "alien|": 1 } });
  setPos("http://tv/film", 60, 600);
  await exchange();
  await exchange();

  // The child has p0 in the account and Papa had p0 on this PC. One of the two must get another
  // id, and it is the one who joins.
  const id = S.prof;
  // Also what he watches meanwhile.
  expect([id === "p0", isHis()]).toEqual([false, true]);
  expect(S).toMatchObject({ fav: ["x1"], pos: { "http://tv/film": { t: 60 } }, recap: { [id]: {} } });
  expect(S.pd).toMatchObject({ p0: { fav: ["x2"] } });
  const now = JSON.parse(text);
  expect(now.profiles).toMatchObject([LEA, { id, name: "Papa", kids: false }]);
  expect([now.data.p0.fav, now.data[id].fav]).toEqual([["x2"], ["x1"]]);
  expect(now.shared.set.likes[0]).toEqual({ "dune|": 1, [`${id}\u0001alien|`]: 1 });
});

// Each row has what this PC holds, what the file holds, and what must be left. The file's pin
// wins, while the locks of both are joined, so that nothing locked on either side opens.
test.each([
  [{ pin: "salt:pc", lock: ["Une"] }, { pin: "salt:tv", lock: ["Deux"] }, ["salt:tv", ["Deux", "Une"]]],
  [{}, {}, ["", []]],
])("devices that found an account at once keep their owners and locks", async (mine, theirs, both) => {
  text = "";
  begin(mine);
  const par = [{ ...parOf(S), ...theirs }, 0];
  const faster = JSON.stringify({ v: 1, at: 1, app: "vyn-tv", profiles: [LEA], data: {}, shared: { par } });
  let reads = 0;
  // The first read finds nothing. At the second one reads is 1, and the file of a faster device
  // appears, as if it had been written in between; later reads give whatever was written last.
  const read = async () => (reads++ === 1 ? (text = faster) : text);
  const write = async (next: string) => !!(text = next);
  await ctx.Sync.syncWith({ id: "gdrive", read, write }, true);
  expect([S.pin, S.lock]).toEqual(both);
  expect(JSON.parse(text).profiles).toMatchObject([LEA, { name: "Papa", kids: false }]);
});

test("who watches goes on when another device brings a code and a child into the account", async () => {
  text = "";
  begin();
  await exchange();
  // The document that this PC has just written is taken apart and put together again with a code
  // and a child p1, as another device would leave it.
  const { profiles, shared, ...doc } = JSON.parse(text);
  const par = [{ pin: "salt:code" }, 1];
  text = JSON.stringify({
    ...doc,
    profiles: [...profiles, { ...LEA, id: "p1" }],
    shared: { ...shared, par },
  });
  await exchange();
  expect([S.pin, S.profiles.length, S.prof]).toEqual(["salt:code", 2, "p0"]);
});

/** Two devices that have just met in an account, each with the profile that devices begin with, and a like. */
async function couple(): Promise<[State, State]> {
  text = "";
  const join = async (title: string) => {
    begin({ profiles: [{ id: "p0", name: "Principal", color: "#fff" }] });
    Object.assign(S.o, { likes: { [title]: 1 } });
    await exchange();
    // The copy outlives the next begin, which resets S for the other device; begin(device) later
    // puts it back.
    return { ...S };
  };
  return [await join("alien|"), await join("dune|")];
}

test("the profile that two devices share becomes a child's on both, and each has the likes of both", async () => {
  const [first, second] = await couple();
  Object.assign(first.profiles[0]!, { kids: true, kidsAt: 1 });
  for (const device of [first, second]) {
    begin(device);
    await exchange();
    expect(S.profiles).toMatchObject([{ id: "p0", kids: true }]);
    expect(S.o["likes"]).toEqual({ "alien|": 1, "dune|": 1 });
  }
});

test("who signs in on a child's television and then says that it is one stays an adult elsewhere", async () => {
  const [first, second] = await couple();
  // Here the device that joined second marks p0, and it also exchanges first. The checks then see
  // the first device, the last of the loop: p0 is still an adult there and the child stands beside
  // it under another id.
  Object.assign(second.profiles[0]!, { kids: true, kidsAt: 1 });
  for (const device of [second, first]) {
    begin(device);
    await exchange();
  }
  expect(S.profiles).toMatchObject([{ id: "p0", kids: false }, { kids: true }]);
});
