/*
 * Plays devices of an account against each other without a network: the merged file that one run
 * answers is handed to the next as what the account holds. A run stamps the device's state, then
 * applies the file, and the outcome lands in S, partly through the hooks. The marks for the next
 * comparison lie in S.o under `shared`, so a test can start a device from another's marks, or
 * empty them. Unless a test brings its own clock, the order of the calls decides which change is
 * later.
 */
import { expect, test, vi } from "vitest";
import type { Source } from "../types/catalog";
import type { SharedData } from "../types/sync";
import { makeShared, type SharedHooks, type SharedState } from "./sharedengine";
import { keyIndex } from "./synckeys";
import { sealPw } from "./syncshared";
import { HOUR } from "./units";

const idx = keyIndex([{ id: "x1", name: "", logo: "", group: "", tvg: "", x: 1 }], () => ({
  kind: "xt",
  h: "h",
}));
let now = Date.UTC(2026, 5);

/** A device of the account "e", with what the test says of it. */
function device(state: Partial<SharedState> = {}, hooks: Partial<SharedHooks> = {}) {
  const S: SharedState = {
    srcs: [],
    o: {},
    ord: [],
    pin: "",
    lock: [],
    lockAuto: true,
    tmdb: "",
    rem: [],
    ...state,
  };
  const updates = vi.fn();
  const engine = makeShared({
    S,
    // Goes on by 1 ms with each call, so marks made one after the other differ in date. The
    // variable is shared by the devices, and by the tests that date an entry by hand with now++.
    now: () => now++,
    trueNow: () => now,
    setOpts: (values) => {
      S.o = { ...S.o, ...values };
    },
    email: () => "e",
    srcsOn: () => true,
    setsOn: () => true,
    options: { skip: 10, osKey: "" },
    toast: () => {},
    addSrc: async (d, p) => S.srcs.push({ ...d, p, id: `s${S.srcs.length}`, at: 0 }),
    removeSrc: (s) => {
      S.srcs = S.srcs.filter((other) => other !== s);
    },
    updateSrc: async (s, d, p) => {
      updates();
      // Writes into the source that S holds, which stays the same object. An empty or absent p
      // adds nothing here.
      Object.assign(s, d, p && { p });
    },
    ...hooks,
  });
  // One exchange: `during` stands for what happens between the stamp and the account's answer.
  // Without a file the device is on its own.
  const run = async (file?: SharedData, during = () => {}) => {
    const local = await engine.stamp(idx);
    during();
    return (await engine.apply(local, file, idx)).merged;
  };
  return { S, run, engine, updates };
}

const xt = (p: string): Source => ({ id: "a", kind: "xt", name: "", h: "h", u: "me", p, at: 0 });
const portal = (p: string): Source => ({ id: "a", kind: "stk", name: "", url: "http://p/c", p, at: 0 });

test("a device that joins gets the account's sources and settings, and the file no trace of the device", async () => {
  const file = await device({ srcs: [xt("pw")], o: { skip: 30 }, pin: "hash" }).run();
  const text = JSON.stringify(file);
  // The quotes matter: they look for the password as a whole value, which must not stand in the
  // file in the clear.
  for (const secret of ['"pw"', "here", "dirty", '"pt"', "who"]) expect(text).not.toContain(secret);
  const other = device({ o: { skip: 10 } });
  await other.run(file);
  expect(other.S).toMatchObject({ srcs: [{ h: "h", u: "me", p: "pw" }], o: { skip: 30 }, pin: "hash" });
});

test("what another account dated never wins, and what this one lacks comes from here", async () => {
  let email = "home";
  const onAccount = vi.fn();
  const { S, run } = device(
    { pin: "ours", ord: ["Sport"], tmdb: "key", o: { skip: 30 } },
    { email: () => email, srcsOn: () => false, onAccount },
  );
  const home = await run();
  S.o = { ...S.o, skip: 20 };
  const { par, ...friends } = await device({ pin: "theirs", o: { skip: 60 } }).run();
  email = "friend";
  // The friend's block has an empty code and a fresh date, so the code here goes. The order of
  // categories and the key, which the friend lacks, stay and enter the file with the date 0.
  const visited = await run({ ...friends, par: [{ ...par![0], pin: "" }, now], ord: null });
  expect([S.pin, S.o["skip"], S.ord, S.tmdb]).toEqual(["", 60, ["Sport"], "key"]);
  expect([visited.ord, visited.tmdb]).toEqual([
    [["Sport"], 0],
    ["key", 0],
  ]);
  email = "home";
  // A date of 5 is far older than what the visit left, and home's code still wins: dates of two
  // accounts aren't weighed against each other.
  await run({ ...home, par: [home.par![0], 5] });
  expect([S.pin, S.o["skip"]]).toEqual(["ours", 30]);
  expect(onAccount).toHaveBeenCalledTimes(3);
});

test("a code that was chosen before the first exchange doesn't replace the family's, a later one does", async () => {
  const file = await device({ pin: "family" }).run();
  const erased = device();
  await erased.engine.stamp(idx);
  // Set after the first stamp but before a file was seen: the family's code wins. Set again after
  // that exchange, `new` is a change to the account's value and goes out.
  erased.S.pin = "chosen";
  expect([(await erased.run(file)).par![0].pin, erased.S.pin]).toEqual(["family", "family"]);
  erased.S.pin = "new";
  expect((await erased.run(file)).par![0].pin).toBe("new");
  // Older versions noted no account beside their marks.
  const older = device({ pin: "new", o: { shared: { par: file.par } } });
  expect((await older.run(file)).par![0].pin).toBe("new");
});

test("what parents barred on a device stays when it meets its first account, and its code fills what that lacks", async () => {
  const { par, ...others } = await device({ lock: ["a"] }).run();
  const file: SharedData = { ...others, par: [{ ...par![0], askProfile: true }, now++] };
  const member = device();
  await member.run(file);
  const bedtime = { curfew: true, curfewFrom: "20:00", curfewTo: "08:00" };
  const strict = device({ pin: "ours", lock: ["b"], o: bedtime });
  // The account's code is empty, so `ours` fills it, and the barred lists are joined to a and b.
  // The loop then shows that a further run changes nothing in the file.
  let next = await strict.run(file);
  for (const { S, run } of [strict, member]) {
    expect(await run(next)).toEqual(next);
    expect(S).toMatchObject({ pin: "ours", lock: ["a", "b"], o: { ...bedtime, askProfile: true } });
  }
  const late = device({ pin: "late", lock: ["c"] });
  next = await late.run(next);
  expect([late.S.pin, late.S.lock]).toEqual(["ours", ["a", "b", "c"]]);

  // Who was with the account brings nothing back, not even after it has begun anew with it.
  Object.assign(member.S, { pin: "", lock: [] });
  // The member has already exchanged with the account, so emptying code and list is a change and
  // goes out. The strict device still holds `ours`, but must take the empty code instead of
  // filling it again.
  next = await member.run(next);
  strict.S.o = { ...strict.S.o, shared: {}, seen: { strict: 1 } };
  expect([(await strict.run(next)).par, strict.S.pin]).toEqual([next.par, ""]);
});

test("a device whose clock is months ahead forgets no removal and no reminder", async () => {
  const soon = { id: "r1", cid: "x1", s: now + 24 * HOUR, t: "Match", name: "" };
  const { S, run } = device({ srcs: [xt("pw")], rem: [soon] });
  await run();
  S.srcs = [];
  const file = await run();
  // 200 days ahead: by this clock the reminder is long past and the removal old, yet both stay in
  // the file, while trueNow still tells the shared time.
  const ahead = device({}, { now: () => now + 4800 * HOUR });
  const { srcs, rem } = await ahead.run(file);
  expect([srcs, rem]).toEqual([file.srcs, file.rem]);
});

test.each([
  ["was never set there", 0],
  ["had a value of its own", 240],
])("a setting that %s comes to the device that is updated last", async (_, own) => {
  const options = { skip: 10, kidsMin: 0 };
  const file = await device({ o: { skip: 10, kidsMin: 45 } }, { options }).run();
  // The newer value goes into the file and, below, into the device's marks, while its own kidsMin
  // stays 0 or 240. Mark and file agree, so the gap must be read as a value that never arrived.
  file.set["kidsMin"] = [45, now++];
  // The version before took the mark without the value.
  const marks = { ...file, met: 1, set: { ...file.set, skip: [10, 0] } };
  const { S, run } = device({ o: { skip: 20, kidsMin: own, shared: marks } }, { options });
  const { set } = await run(file);
  expect([S.o["kidsMin"], set["kidsMin"]]).toEqual([45, file.set["kidsMin"]]);
  expect(set["skip"]).toEqual([20, expect.any(Number)]);
  S.o = { ...S.o, kidsMin: 30 };
  expect((await run(file)).set["kidsMin"]![0]).toBe(30);
});

test("what only a newer version knows of the parental block stays in it", async () => {
  const file = await device({ pin: "old" }).run();
  const { S, run } = device();
  const newer = { ...file.par![0], bedtimes: "20:00" };
  const since = { ...file, par: [newer, now++] } satisfies SharedData;
  await run(since);
  S.pin = "new";
  const { par } = await run(since);
  expect(par![0]).toEqual({ ...newer, pin: "new" });
  await run({ ...file, par: [{ pin: "last" } as typeof newer, now++] });
  expect([S.pin, S.lockAuto, S.o["unlockMin"]]).toEqual(["last", true, 30]);
});

test("the same subscription on two devices is loaded again by neither, until its password changes", async () => {
  const [a, b] = [device({ srcs: [xt("pw")] }), device({ srcs: [xt("pw")] })];
  const file = await b.run(await a.run());
  await a.run(file);
  expect([a.updates, b.updates].map((f) => f.mock.calls.length)).toEqual([0, 0]);
  b.S.srcs[0]!.p = "new";
  await a.run(await b.run(file));
  expect(a.S.srcs[0]!.p).toBe("new");
});

test("a subscription at its provider's new address stays the same source on the other devices", async () => {
  const home = () => {
    const list = (n: number): Source => ({ id: `m${n}`, kind: "m3u", name: "", url: `http://l/${n}`, at: 0 });
    return device({ srcs: [xt("pw"), list(1), list(2)] });
  };
  const [a, b] = [home(), home()];
  let file = await b.run(await a.run());
  // A new host for the same user is followed in place, with one call of updateSrc. The list at a
  // new address is handled as one gone and one added, which is why it comes last.
  a.S.srcs[0]!.h = "elsewhere";
  Object.assign(a.S.srcs[1]!, { url: "http://l/3" });
  file = await b.run(await a.run(file));
  const [first, ...others] = b.S.srcs;
  expect(first).toMatchObject({ id: "a", h: "elsewhere", p: "pw" });
  expect(others.map((s) => s.url)).toEqual(["http://l/2", "http://l/3"]);
  expect([await b.run(file), b.updates.mock.calls.length]).toEqual([file, 1]);
});

test("what is removed from a device that doesn't follow the account's sources stays with the account", async () => {
  let isOn = true;
  const { S, run } = device({ srcs: [xt("pw")] }, { srcsOn: () => isOn });
  let file = await run();
  isOn = false;
  S.srcs = [];
  file = await run(file);
  isOn = true;
  await run(file);
  expect(S.srcs).toMatchObject([{ h: "h", u: "me", p: "pw" }]);
});

test("what the user changes while the account answers stays", async () => {
  const file = await device({ srcs: [xt("theirs")], o: { skip: 30 } }).run();
  const { S, run } = device({ o: { skip: 10 } });
  // The stamp says skip 10 and no source; the changes come after it. The engine must notice that S
  // has moved on, so the file's 30 and the password `theirs` don't overwrite them.
  await run(file, () => {
    S.o = { ...S.o, skip: 20 };
    S.srcs.push(xt("mine"));
  });
  expect([S.o["skip"], S.srcs.map((s) => s.p)]).toEqual([20, ["mine"]]);
});

test.each([
  ["an account", xt("")],
  ["a portal", portal("")],
])("a secret that this start can't read is no change, and %s gets it back", async (_, shut) => {
  const clear = shut.kind === "xt" ? xt("pw") : portal("00:1a");
  const { S, run } = device({ srcs: [clear], tmdb: "key", o: { osKey: "os" } });
  const file = await run();
  const marks = S.o["shared"];

  const locked = { locked: (s: Source) => !s.p };
  // Starts from the first device's marks, with secrets that came out unread. The source is copied
  // because updateSrc writes into it and `shut` serves a second device below.
  const again = device({ srcs: [{ ...shut }], tmdb: "v1:?", o: { osKey: "v1:?", shared: marks } }, locked);
  expect((await again.run()).srcs).toEqual(file.srcs);
  // Offline nothing can come back; the account has it all.
  const later = device({ srcs: [{ ...shut }], tmdb: "v1:?", o: { osKey: "v1:?", shared: marks } }, locked);
  expect(await later.run(file)).toMatchObject({ srcs: file.srcs, tmdb: file.tmdb });
  expect(later.S).toMatchObject({ srcs: [{ p: clear.p }], tmdb: "key", o: { osKey: "os" } });
  expect(later.S.srcs).toHaveLength(1);
});

test("another account can open what was sealed for the last one", async () => {
  let email = "first";
  const { run } = device({ srcs: [xt("pw")] }, { email: () => email });
  await run();
  email = "second";
  const other = device({}, { email: () => email });
  // The inner run comes after the change of address and without a file, so the password must be
  // sealed anew under `second` for the other device to open it.
  await other.run(await run());
  expect(other.S.srcs).toMatchObject([{ p: "pw" }]);
});

test("a source whose secret doesn't open stays away, and stays with the account", async () => {
  const file = await device({ srcs: [xt("pw")] }).run();
  // Sealed under another address, the password opens as an empty text. The source is then not
  // added here, and its absence isn't taken for a removal, in the second run either.
  file.srcs["X|h|me"]!.pe = await sealPw("pw", "stranger");
  const { S, run } = device();
  expect((await run(file)).srcs).toEqual(file.srcs);
  expect(S.srcs).toEqual([]);
  expect((await run(file)).srcs).toEqual(file.srcs);
});

test("each device has reminders and categories in its own terms", async () => {
  const rename = new Map([["own", "shown"]]);
  const back = new Map([["shown", "own"]]);
  const names: SharedHooks["names"] = {
    own: (list) => list.map((n) => back.get(n) ?? n),
    shown: (list) => list.map((n) => rename.get(n) ?? n),
  };
  const s = now + 24 * HOUR;
  const rem = { id: "r", cid: "x1", s, t: "", name: "" };
  // This device is an hour off: its reminder at s reaches the television, which has no shift, as s
  // + HOUR. Category names leave through `own` and come in through `shown`; b passes unchanged.
  const pc = device({ lock: ["shown"], ord: ["shown", "b"], rem: [rem] }, { names, shift: () => HOUR });
  const file = await pc.run();
  const tv = device();
  await tv.run(file);
  expect(tv.S).toMatchObject({ lock: ["own"], ord: ["own", "b"], rem: [{ ...rem, s: s + HOUR }] });
  tv.S.lock = [...tv.S.lock, "c"];
  tv.S.rem = [];
  await pc.run(await tv.run(file));
  expect(pc.S).toMatchObject({ lock: ["shown", "c"], ord: ["shown", "b"], rem: [] });
});

test("the family's list holds the same items where the sources have another order", async () => {
  const item = (id: string, x: number) => ({ id, name: "", logo: "", group: "", tvg: "", x });
  const index = (...items: ReturnType<typeof item>[]) => keyIndex(items, () => ({ kind: "xt", h: "h" }));
  const here = index(item("x1", 1), item("x2", 2));
  // The number x tells the items apart across devices: x1 here is b:x1 there, and x2 here is x1
  // there. That is why the list x1, b:x1 ends as x2, x1 on the first device.
  const there = index(item("x1", 2), item("b:x1", 1));
  const options = { famIds: [] };
  const [a, b] = [device({ o: { famIds: ["x1"] } }, { options }), device({}, { options })];
  const turn = async ({ engine }: typeof a, idx: typeof here, file?: SharedData) =>
    (await engine.apply(await engine.stamp(idx), file, idx)).merged;

  let file = await turn(b, index(), await turn(a, here));
  // Its sources came after the list.
  file = await turn(b, there, file);
  expect(b.S.o["famIds"]).toEqual(["b:x1"]);
  b.S.o = { ...b.S.o, famIds: ["x1", "b:x1"] };
  file = await turn(b, there, file);
  // While a source is away, its items stay in the list.
  file = await turn(b, index(item("x1", 2)), file);
  await turn(a, here, file);
  expect(a.S.o["famIds"]).toEqual(["x2", "x1"]);
});

test("who begins to share his settings and his look takes those of the account", async () => {
  const looks = (look: string) => ({
    key: "lookApp" as const,
    on: () => isOn,
    get: () => look,
    set: (v: unknown) => {
      look = String(v);
    },
  });
  let isOn = true;
  const file = await device({ o: { skip: 30 } }, { look: looks("dark") }).run();
  isOn = false;
  const look = looks("light");
  const { S, run } = device({ o: { skip: 20 } }, { look, setsOn: () => isOn });
  await run(file);
  expect([S.o["skip"], look.get()]).toEqual([20, "light"]);
  isOn = true;
  // The device's 20 and `light` stayed at home while sharing was off, and turning it on isn't a
  // change: the file's values win.
  expect(await run(file)).toMatchObject({ set: file.set, lookApp: file.lookApp });
  expect([S.o["skip"], look.get()]).toEqual([30, "dark"]);
});

test.each([
  ["a source", [], xt("typo")],
  ["a password", [xt("pw")], xt("typo")],
  ["an account", [xt("pw")], { ...xt("pw"), u: "typo" }],
])("%s that is still being tried stays here, and stays as it is", async (_, before, tried) => {
  let trying = false;
  const { S, run } = device({ srcs: [xt("pw")] }, { trying: () => trying });
  let file = await run();
  S.srcs = before;
  // Settles the starting point: in the first case the source is removed here, so that what is
  // tried next is new to the account.
  file = await run(file);
  trying = true;
  S.srcs = [{ ...tried }];
  expect((await run(file)).srcs).toEqual(file.srcs);
  expect(S.srcs).toEqual([tried]);
  trying = false;
  expect((await run(file)).srcs).not.toEqual(file.srcs);
  expect(S.srcs).toEqual([tried]);
});

test("taking everything from the account replaces what is here, and adds nothing twice", async () => {
  const file = await device({ srcs: [{ ...xt("pw"), name: "Account" }], o: { skip: 30 } }).run();
  const { S, engine } = device({ srcs: [xt("old")], o: { skip: 20 } });
  await engine.stamp(idx);
  S.o = { skip: 20 };
  // An empty stamp gives the file nothing to be weighed against, so its values win over skip 20
  // and the old password. S.o was replaced first, which leaves no marks in it.
  await engine.apply({}, file, idx);
  expect(S).toMatchObject({ srcs: [{ p: "pw", name: "Account" }], o: { skip: 30 } });
  // The source keeps the account's date: what was just taken isn't dated as a change made here.
  expect((await engine.stamp(idx)).srcs).toMatchObject({ "X|h|me": { at: file.srcs["X|h|me"]!.at } });
});
