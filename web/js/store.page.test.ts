/*
 * Runs the store in iframes that act as browser tabs, against the browser's real localStorage and
 * IndexedDB, and checks what a later start finds. A typical test opens a tab, changes the state
 * object S, writes it with one of the save calls, then restarts and compares. The tabs share
 * storage with this page, so the helpers here can read, fill or damage it from outside. Each tab
 * has prototypes of its own, so a test can break a tab's database calls while the helpers' calls
 * still work. Storage is emptied before each test and the frames are removed after it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { breathe } from "./pacing";
import type { CatalogItem } from "./types/catalog";
import type { Appx } from "./types/host";

/**
 * A type only, so naming the module here doesn't load it into the test page. The store runs just
 * in the frames that open() makes.
 */
type Store = typeof import("./store");
type Tab = Window & typeof globalThis & { store: Store };

/**
 * Names both the localStorage entry of the state and the database of lists. With ".state" added it
 * is the database that copies the state, with ".n" the entry that numbers the writes.
 */
const ENTRY = "brontv";
/**
 * The entry as it rests, so packed lists are still packed and passwords still sealed. A missing
 * entry gives null.
 */
const stored = () => JSON.parse(localStorage.getItem(ENTRY) ?? "null");

/** A keystore that seals by turning texts round. */
const turn = (s: string) => [...s].reverse().join("");
/**
 * Sealing "secret" gives "v1:terces". Opening cuts off the three characters of the prefix and
 * turns the rest round again. The clear text can't be found in the sealed one, which the tests
 * rely on when they search the entry for it.
 */
const host: Appx = { secEnc: (p) => `v1:${turn(p)}`, secDec: (w) => turn(w.slice(3)) };

/**
 * Opens the program in a tab of its own: a frame shares the storage, and tells others what it writes. `before` runs in
 * it first.
 */
async function open(appx?: Appx, before?: (tab: Tab) => void): Promise<Tab> {
  const frame = document.createElement("iframe");
  // Set on each call, even when undefined, so that the hook of an earlier tab doesn't run in this
  // one.
  Object.assign(window, { before });
  // The classic script runs while the frame is parsed, and the module script only after that. So
  // the keystore and the hook's patches are in place before the store's first line runs. The event
  // is sent once the import has finished, including whatever the store awaits at its top level.
  frame.srcdoc = `<script>appx = parent.appx; parent.before?.(window)</script><script type="module">
    import * as store from "${location.origin}/alone/web/js/store.ts";
    window.store = store;
    frameElement.dispatchEvent(new Event("started"));
  </script>`;
  // Must come before the frame is appended, because its first script copies the value from here.
  window.appx = appx;
  // Listens before the frame is in the document, so the event can't be missed.
  const started = new Promise((done) => frame.addEventListener("started", done));
  document.body.append(frame);
  await started;
  return frame.contentWindow as Tab;
}

/**
 * Removing a frame unloads its document, which fires pagehide in it. Closing a tab is thus also
 * the store's last chance to write.
 */
const close = (tab: Tab) => tab.frameElement!.remove();

/** What a new start finds. */
async function restart(tab: Tab, appx?: Appx): Promise<Store> {
  // The old tab goes first, so that the new one finds what was written on closing and isn't a
  // second tab beside it. The new frame is then the only one if no others were open, and tests
  // reach it as window[0].
  close(tab);
  return (await open(appx)).store;
}

const item = (id: string, o: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name: id,
  logo: "",
  group: "",
  tvg: "",
  ...o,
});

/** Works on a database of the program from outside. */
function inBase(
  name: string,
  work: (store: IDBObjectStore) => IDBRequest[],
): Promise<IDBRequest["result"][]> {
  // Opens at version 1 and makes the object store "k" if the database is new, so it works before
  // the program has ever started.
  return new Promise((done) => {
    const ask = indexedDB.open(name, 1);
    ask.onupgradeneeded = () => ask.result.createObjectStore("k");
    ask.onsuccess = () => {
      const tx = ask.result.transaction("k", "readwrite");
      const requests = work(tx.objectStore("k"));
      // Results are handed out only when the transaction is complete, so a write made here is
      // finished before the test goes on.
      tx.oncomplete = () => done(requests.map((r) => r.result));
      // The connection closes once its running transaction has ended, so calling it here cuts
      // nothing off.
      ask.result.close();
    };
  });
}

/** The state as it is now is in the database too. */
const copied = () =>
  vi.waitFor(async () => {
    // Key 0 of the state database holds the number of the write that it has, and equals the ".n"
    // entry when the copy has caught up. The copy is written after saveNow has returned, which is
    // why the check is repeated.
    const [n] = await inBase(`${ENTRY}.state`, (k) => [k.get(0)]);
    expect(n).toBe(Number(localStorage.getItem(`${ENTRY}.n`)));
  });

// Empties the object stores instead of deleting the databases, since a deletion would have to wait
// for connections that are still open.
beforeEach(async () => {
  for (const name of [ENTRY, `${ENTRY}.state`]) await inBase(name, (k) => [k.clear()]);
  localStorage.clear();
});

afterEach(() => document.body.replaceChildren());

// Each row has an entry as it rests and the part of S that must come out of it. Without an entry,
// merge is "show"; with old options that lack it, "hide", and an unknown option stays. A single
// source in "xt" becomes the list "srcs" with id "a", a profile that doesn't exist falls back to
// "p0", and "ch" in the entry is ignored. Of damaged lists only the bad members go: three profiles
// become one, which gets a default name because 5 is no text.
test.each([
  ["nothing", null, { ch: [], prof: "p0", o: { merge: "show", startTab: "home" } }],
  ["options of an older version", { o: { v500: 1, own: 5 } }, { o: { merge: "hide", own: 5, skip: 10 } }],
  [
    "a single old source",
    { xt: { h: "Http://TV.example/C", u: "ann", p: "pw" }, prof: "gone", ch: [1], hist: null },
    {
      srcs: [
        { id: "a", name: "Principale", kind: "xt", h: "http://TV.example/C", u: "ann", p: "pw", on: true },
      ],
      prof: "p0",
      ch: [],
      hist: [],
    },
  ],
  [
    "damaged entries",
    {
      profiles: [{ id: "p1", name: 5 }, null, { name: "nobody" }],
      hist: [{ id: "x1", at: 1 }, null, { at: 2 }],
      hg: ["live|Sport", 7],
      sch: [null, { id: "r1", cid: "x1", s: 1, e: 2 }, { id: "r2" }],
      pd: { p2: { hist: [null], hg: {} } },
    },
    {
      profiles: [{ id: "p1", name: "Principal", color: "#ff8a3d" }],
      hist: [{ id: "x1", at: 1 }],
      hg: ["live|Sport"],
      sch: [{ id: "r1", cid: "x1", s: 1, e: 2 }],
      pd: { p2: { hist: [], hg: [] } },
    },
  ],
  [
    "an old episode name",
    { pos: { u: { t: 1, m: { n: "Dark X.S1E2" } } } },
    { pos: { u: { t: 1, m: { n: "Dark S1E2" } } } },
  ],
])("a start from %s", async (_, entry, state) => {
  if (entry) localStorage.setItem(ENTRY, JSON.stringify(entry));
  expect((await open()).store.S).toMatchObject(state);
});

// The first save replaces the entry, so the unreadable text must have been put aside under another
// key by then. Otherwise it would be lost.
test("an entry that can't be read stays within reach", async () => {
  localStorage.setItem(ENTRY, '{"fav":["x1"');
  const { S, saveNow } = (await open()).store;
  expect([S.fav, saveNow()]).toEqual([[], true]);
  expect(localStorage.getItem("brontv.broken")).toBe('{"fav":["x1"');
});

// Decides between the entry and the database. With the older number put back beside the older
// entry, the database is ahead and wins; it also wins when the entry is empty, damaged, or missing
// together with its number. An older version changes or removes the entry but leaves the number,
// so "own" or the empty state must stand, not the database's "new".
test.each<[string, (old: string, number: string) => void, string[]]>([
  [
    "lost the last writes",
    (old, n) => Object.assign(localStorage, { [ENTRY]: old, [`${ENTRY}.n`]: n }),
    ["new"],
  ],
  ["is lost", () => localStorage.clear(), ["new"]],
  ["is empty", () => localStorage.setItem(ENTRY, ""), ["new"]],
  ["is damaged", () => localStorage.setItem(ENTRY, '{"fav":["x'), ["new"]],
  ["was written by an older version", () => localStorage.setItem(ENTRY, '{"fav":["own"]}'), ["own"]],
  ["was erased by an older version", () => localStorage.removeItem(ENTRY), []],
])("a start when local storage %s", async (_, happens, fav) => {
  const tab = await open(host);
  const { S, saveNow } = tab.store;
  S.srcs = [{ id: "a", kind: "xt", name: "", p: "secret", at: 0 }];
  saveNow();
  // Taken after the first of three saves, so putting both back later gives an entry two writes
  // behind the database.
  const [old, number] = [localStorage.getItem(ENTRY)!, localStorage.getItem(`${ENTRY}.n`)!];
  for (const id of ["newer", "new"]) {
    S.fav = [id];
    saveNow();
  }
  // Without this wait the database might still hold an earlier state when the tab closes, and the
  // expected "new" would depend on timing.
  await copied();
  close(tab);
  happens(old, number);
  const next = await open(host);
  expect(next.store.S.fav).toEqual(fav);
  // The copy in the database has sealed passwords as well, and they must open again from there.
  if (fav[0] === "new") expect(next.store.S.srcs[0]!.p).toBe("secret");
  // What is set from here on is the newest again.
  next.store.S.fav = ["last"];
  next.store.saveNow();
  expect((await restart(next)).S.fav).toEqual(["last"]);
});

test("a database that is silent holds nothing up, and brings nothing back when it speaks again", async () => {
  const tab = await open();
  for (const id of ["x1", "x2", "x3"]) {
    tab.store.S.fav = [id];
    tab.store.saveNow();
  }
  await copied();
  close(tab);
  // Sets the entry's number back, so the database looks newer although both hold "x3". The next
  // save must still end up ahead of the database, or the last restart would bring back "x3" in
  // place of "x4".
  localStorage.setItem(`${ENTRY}.n`, "1");
  const deaf = await open(undefined, ({ IDBFactory }) => {
    // Gives a request on which no event ever fires, neither success nor error. Only this frame's
    // prototype is changed, so the restart below has a working database again.
    IDBFactory.prototype.open = () => ({}) as IDBOpenDBRequest;
  });
  expect(deaf.store.S.fav).toEqual(["x3"]);
  deaf.store.S.fav = ["x4"];
  expect(deaf.store.saveNow()).toBe(true);
  expect((await restart(deaf)).S.fav).toEqual(["x4"]);
});

test("a password survives a start without its keystore, and never rests in clear", async () => {
  const tab = await open(host);
  tab.store.S.srcs = [
    { id: "a", kind: "xt", name: "", h: "http://h", u: "ann", p: "secret", at: 0 },
    { id: "b", kind: "xt", name: "", h: "http://h", u: "bob", p: "secret2", at: 0 },
  ];
  tab.store.setOpt("osKey", "secret3");
  tab.store.S.tmdb = "secret4";
  const shared = { set: { osKey: ["secret3", 5] }, tmdb: ["secret4", 5] } as const;
  tab.store.setOpt("shared", shared as object);
  tab.store.saveNow();
  // The one search covers all the texts, since "secret2" to "secret4" contain "secret" too.
  expect(localStorage.getItem(ENTRY)).not.toContain("secret");

  // Without a keystore the passwords read as empty, but their sealed texts have to survive the
  // saves made in this state.
  const late = await restart(tab);
  expect(late.S.srcs.map((s) => s.p)).toEqual(["", ""]);
  // Replaces the source objects by copies, so a sealed text that was remembered only for the old
  // object would be lost at the next save.
  late.S.srcs = late.S.srcs.map((s) => ({ ...s }));
  late.S.srcs[1]!.p = "new";
  late.saveNow();
  // Even an export with passwords in clear can give only the sealed text here, as nothing can open
  // it.
  expect(JSON.parse(late.exportData(true)).settings.srcs[0].p).toBe("v1:terces");

  // restart() returns the store and not its tab, so the single open frame is taken from the
  // window.
  const again = await restart(window[0] as unknown as Tab, host);
  expect([...again.S.srcs.map((s) => s.p), again.opt("osKey"), again.S.tmdb]).toEqual([
    "secret",
    "new",
    "secret3",
    "secret4",
  ]);
  // What can't be read would go to the other devices as it is.
  expect(late.opt("shared")).toEqual({ set: {}, tmdb: null });
  void again.setOpt("shared", shared as object);
  again.saveNow();
  const last = await restart(window[0] as unknown as Tab, host);
  expect(last.opt("shared")).toEqual(shared);
});

test("a backup leaves the sign-ins out, and has passwords in clear only when asked to", async () => {
  const { S, exportData } = (await open(host)).store;
  S.srcs = [{ id: "a", kind: "xt", name: "", p: "secret", at: 0 }];
  // Five hundred hidden items are enough to be packed, so the backup shows the packed form, marked
  // by "__pk".
  Object.assign(S, {
    cloud: { token: 1 },
    ch: [item("x1")],
    hidK: Array.from({ length: 500 }, (_, i) => `L|h|${i}`),
  });
  Object.assign(S.o, { trakt: { at: "token" } });
  const kept = JSON.parse(exportData());
  expect(kept).toMatchObject({
    v: 3,
    settings: { srcs: [{ p: "v1:terces" }], hidK: { __pk: 1 }, o: { skip: 10 } },
  });
  expect(kept.settings).not.toHaveProperty("ch");
  expect(kept.settings).not.toHaveProperty("cloud");
  expect(kept.settings.o).not.toHaveProperty("trakt");
  expect(JSON.parse(exportData(true)).settings.srcs[0].p).toBe("secret");
});

test("a backup restores a device wholly, and leaves it its catalogue, identity and sign-in", async () => {
  const tab = await open(host);
  const { S, exportData, importData } = tab.store;
  const hidK = Array.from({ length: 250 }, (_, i) => `L|h|${i}`);
  Object.assign(S, {
    srcs: [{ id: "a", kind: "xt", name: "", p: "secret", at: 0, on: true }],
    fav: ["x1"],
    pin: "a:b",
    pd: { p1: { hidK } },
  });
  Object.assign(S.o, { skip: 30, devId: "theirs" });
  const { settings } = JSON.parse(exportData());
  // A snapshot, since S is overwritten below. The catalogue is emptied in it because a backup
  // doesn't carry one.
  const before = structuredClone({ ...S, ch: [] });

  // Changes what the backup holds and adds what it lacks. The restore must bring back the first
  // and also remove the second, such as "bad" and "kidsMode"; only the catalogue, "cloud" and
  // "devId" stay this device's.
  Object.assign(S, {
    ch: [item("x9")],
    cloud: "mine",
    fav: ["x9"],
    pin: "",
    pd: {},
    srcs: [],
    bad: { x9: 1 },
  });
  Object.assign(S.o, { skip: 60, devId: "mine", kidsMode: true });
  await importData(settings);
  const after = { ...before, ch: [item("x9")], cloud: "mine", o: { ...before.o, devId: "mine" } };
  expect(structuredClone({ ...S })).toEqual(after);
  // The catalogue is empty after the restart, because S.ch isn't part of the saved state and is
  // read from its own database.
  const next = (await restart(tab, host)).S;
  expect(structuredClone({ ...next })).toEqual({ ...after, ch: [] });
});

// The second argument gives the options that fill the gaps of the file. Skip and startTab are
// missing there, so 30 and "fav" stay. Merge is in both: the file's "hide" is brought up to "show"
// and wins over this device's "off".
test("an older file is brought up to date before this device's options are laid under it", async () => {
  const { S, importData, opt } = (await open()).store;
  Object.assign(S.o, { skip: 30, merge: "off", startTab: "fav" });
  await importData(
    { xt: { h: "http://h", u: "ann", p: "pw" }, o: { stability: "balanced", merge: "hide" } },
    S.o,
  );
  expect([opt("skip"), opt("startTab"), opt("stability"), opt("merge"), S.srcs[0]?.u]).toEqual([
    30,
    "fav",
    "stable",
    "show",
    "ann",
  ]);
});

test("what can't be read in a backup takes nothing of the rest along", async () => {
  const { S, importData } = (await open()).store;
  await importData({
    ...{ fav: ["x9"], profiles: [null, { id: "p1", name: 5, color: "#fff" }], hg: [5, "live|Sport"] },
    ...{ hist: [{ at: 1 }, { id: "x1", at: 1 }], sch: [null], pd: { p2: { hist: [null] } } },
  });
  expect([S.fav, S.hg, S.hist, S.sch, S.pd]).toEqual([
    ["x9"],
    ["live|Sport"],
    [{ id: "x1", at: 1 }],
    [],
    { p2: { hist: [] } },
  ]);
  expect(S.profiles).toEqual([{ id: "p1", name: "Principal", color: "#fff" }]);
});

// The first value is a list where settings are expected. The second is well formed, but its
// 300_000 characters find room neither in the filled local storage nor in the database, which
// refuses.
test.each([
  ["can't be read", [] as never, "fichier invalide"],
  ["fits nowhere", { fav: ["x9"], eu: "y".repeat(300_000) }, "plein"],
])("a backup that %s changes nothing", async (_, settings, why) => {
  const tab = await open();
  const { S, importData, saveNow } = tab.store;
  S.fav = ["x1"];
  saveNow();
  await copied();
  localStorage.setItem("other", "x".repeat(5_000_000));
  refuse(tab, "QuotaExceededError");
  const before = structuredClone({ ...S });
  await expect(importData(settings)).rejects.toThrow(why);
  // The state in memory has to be as before too, not just the entry, or the next save would write
  // half of a refused backup.
  expect([structuredClone({ ...S }), stored().fav]).toEqual([before, ["x1"]]);
  expect((await restart(tab)).S.fav).toEqual(["x1"]);
});

test("a backup comes in where only the database has room for it", async () => {
  const tab = await open();
  localStorage.setItem("other", "x".repeat(5_000_000));
  await tab.store.importData({ fav: ["x9"], eu: "y".repeat(300_000) });
  expect((await restart(tab)).S.fav).toEqual(["x9"]);
});

// The three entries free 270_000 characters when dropped: enough for the import of 200_000, not
// for the one of 600_000. After the failed import they must be back at full length, so they may be
// given up only if that makes the import succeed.
test("a backup comes in where looks, pictures and times that are made anew took the room", async () => {
  const tab = await open();
  // Without this the database would take the state, and no room would have to be made.
  refuse(tab, "QuotaExceededError");
  localStorage.setItem("other", "x".repeat(4_900_000));
  const aside = ["vynLogoTone", "tvSnap", "vynPerf"];
  for (const k of aside) localStorage.setItem(k, "z".repeat(90_000));
  const held = () => aside.map((k) => localStorage.getItem(k)?.length);
  await expect(tab.store.importData({ eu: "y".repeat(600_000) })).rejects.toThrow("plein");
  expect(held()).toEqual([90_000, 90_000, 90_000]);
  await tab.store.importData({ fav: ["x9"], eu: "y".repeat(200_000) });
  expect([stored().fav, held()]).toEqual([["x9"], [undefined, undefined, undefined]]);
});

test("hidden items rest packed, and each change of them is kept", async () => {
  const tab = await open();
  const { S, saveNow } = tab.store;
  S.hidK = Array.from({ length: 250 }, (_, i) => `L|h|${i}`);
  S.hidAt = Object.fromEntries(S.hidK.map((k) => [k, 5]));
  S.pd = { p1: { hidK: [...S.hidK] } };
  saveNow();
  expect(stored()).toMatchObject({
    hidK: { __pk: 1 },
    hidAt: { __pk: 1 },
    pd: { p1: { hidK: { __pk: 1 } } },
  });
  // Both changes are made in place and leave the lengths as they were. A packed text kept from the
  // last save can't be reused on the strength of the same object or the same count.
  S.hidK[3] = "L|h|new";
  S.hidAt["L|h|7"] = 6;
  saveNow();
  const next = (await restart(tab)).S;
  expect(next.hidK).toEqual(S.hidK);
  expect(next.hidAt).toEqual(S.hidAt);
  expect(next.pd.p1!.hidK).toHaveLength(250);
});

// Characters up to \xff can be held in one byte each, while a single one beyond them can double
// the size of the whole text. A few are therefore written as escapes. The 220 characters of Arabic
// stand in the entry as they are, as escaping them would cost more.
test("letters of other scripts come back, and a few of them don't make the whole state wide", async () => {
  const tab = await open();
  const { S, saveNow } = tab.store;
  S.fav = ["l’été ✓ 𝄞"];
  saveNow();
  expect(localStorage.getItem(ENTRY)).toMatch(/^[\0-\xff]+$/);
  const many = "اسم القناة ".repeat(20);
  S.tvh = [many];
  saveNow();
  expect(localStorage.getItem(ENTRY)).toContain(many);
  const next = (await restart(tab)).S;
  expect([next.fav, next.tvh]).toEqual([["l’été ✓ 𝄞"], [many]]);
});

test("a writing in turns never undoes a later one", async () => {
  const { S, saveInTurns, saveNow } = (await open()).store;
  let writing = true;
  // The flag falls when the slow writing ends, whether it succeeds or fails, so the loop can't run
  // on. Awaiting the promise afterwards brings up a failure.
  const done = saveInTurns().finally(() => (writing = false));
  for (let i = 0; writing; i++) {
    S.fav = [`x${i}`];
    saveNow();
    // Gives way after each save, so that the writing in turns gets on between two of them. Without
    // this the loop would never end.
    await breathe();
  }
  await done;
  expect(stored().fav).toEqual(S.fav);
});

/** Makes the databases of a tab refuse every value, as they do when the disk is full, or damaged. */
const refuse = (tab: Tab, why: string) => {
  // Throws at the call itself, before there is a request. It acts on this tab alone, so the
  // helpers can still write to the same databases.
  tab.IDBObjectStore.prototype.put = () => {
    throw new DOMException("", why);
  };
};

// Dropping the two caches of 300_000 characters makes the first save fit, so it returns true. The
// next 300_000 are in "eu", which is no cache: the save returns false and the entry stays at "x1",
// while the database gets "x2". As the state is still kept somewhere, the user isn't told.
test("without room in local storage the caches go first, then the database keeps the state alone", async () => {
  const tab = await open();
  const { S, saveNow } = tab.store;
  const told = vi.fn();
  tab.addEventListener("vyn:quota", told);
  localStorage.setItem("other", "x".repeat(5_000_000));
  S.syn = { a: "y".repeat(300_000) };
  S.gpop = { a: "y".repeat(300_000) };
  S.fav = ["x1"];
  // The members are evaluated from left to right, so S.syn and S.gpop are looked at after the save
  // that empties them.
  expect([saveNow(), S.syn, S.gpop, stored().fav]).toEqual([true, {}, {}, ["x1"]]);
  S.eu = "y".repeat(300_000);
  S.fav = ["x2"];
  expect([saveNow(), stored().fav]).toEqual([false, ["x1"]]);
  await vi.waitFor(async () =>
    expect(await inBase(`${ENTRY}.state`, (k) => [k.get("fav")])).toEqual(['["x2"]']),
  );
  close(tab);
  // The entry is behind: the start waits for a database that takes its time.
  const late = await open(undefined, ({ IDBFactory }) => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (...args) {
      const ask = open.apply(this, args);
      // Covers the request's own onsuccess with one that passes the handler on to the real setter,
      // wrapped so that it runs 3.5 seconds after the event. The start has to wait that long, as
      // the entry alone would give "x1".
      const { set } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, "onsuccess")!;
      Object.defineProperty(ask, "onsuccess", {
        set: (f) => set!.call(ask, (e: Event) => void setTimeout(() => f.call(ask, e), 3500)),
      });
      return ask;
    };
  });
  expect(late.store.S.fav).toEqual(["x2"]);
  expect(told).not.toHaveBeenCalled();
});

test.each(["QuotaExceededError", "UnknownError"])(
  "the user is told once that nothing keeps his changes, and why: %s",
  async (why) => {
    const tab = await open();
    const { S, saveNow } = tab.store;
    const told = vi.fn();
    tab.addEventListener("vyn:quota", (e) => told((e as CustomEvent).detail));
    refuse(tab, why);
    // With the database refusing but room in local storage the save still counts as kept, so
    // nothing is told yet.
    expect(saveNow()).toBe(true);
    localStorage.setItem("other", "x".repeat(5_000_000));
    S.eu = "y".repeat(300_000);
    // Two failures in a row, and a third below, must lead to a single event, which carries the
    // error's name.
    expect([saveNow(), saveNow()]).toEqual([false, false]);
    await vi.waitFor(() => expect(told).toHaveBeenCalled());
    saveNow();
    await breathe();
    expect(told.mock.calls).toEqual([[why]]);
  },
);

test("a state that the database refused leaves no gap in the next one", async () => {
  const tab = await open();
  const { S, saveNow } = tab.store;
  saveNow();
  await copied();
  const { put } = tab.IDBObjectStore.prototype;
  refuse(tab, "QuotaExceededError");
  // The entry takes this change but the database refuses it. The next write must bring "fav" along
  // with "eu", though only "eu" has changed since the last save; with local storage cleared, the
  // database is the only source left.
  S.fav = ["x1"];
  saveNow();
  tab.IDBObjectStore.prototype.put = put;
  S.eu = "http://guide";
  saveNow();
  await copied();
  close(tab);
  localStorage.clear();
  expect((await open()).store.S).toMatchObject({ fav: ["x1"], eu: "http://guide" });
});

test("what was set a moment before the tab is closed is kept", async () => {
  const tab = await open();
  const { S, save } = tab.store;
  // Added after the store has loaded, so it runs after any pagehide listener that the store set on
  // this window while loading. A save asked for this late must be written nevertheless.
  tab.addEventListener("pagehide", () => {
    S.pos["http://film"] = { t: 60, d: 90, at: 1 };
    save();
  });
  S.fav = ["x1"];
  save();
  expect((await restart(tab)).S).toMatchObject({ fav: ["x1"], pos: { "http://film": { t: 60 } } });
});

test("a list write doesn't wait once the page hides, and holds all or nothing", async () => {
  const tab = await open();
  const { S, saveCh, idbGet } = tab.store;
  // The merged duplicates in "_dups" aren't stored: the item comes back below without them.
  S.ch = [item("x1", { _dups: [item("x2")] })];
  S.fav = ["x1"];
  saveCh({ trash: [item("x3")] });
  // Nothing is there yet, because saveCh puts the writing off. The pagehide event then makes it
  // happen at once, with the list, the quick list and the extra key together.
  expect(await idbGet("ch")).toBeUndefined();
  tab.dispatchEvent(new Event("pagehide"));
  expect(await idbGet("ch")).toEqual([item("x1")]);
  expect(await idbGet("chq")).toEqual([item("x1")]);
  expect(await idbGet("trash")).toMatchObject([{ id: "x3" }]);
});

test("a long write that the page's end cuts short is made again, at once and as it is by then", async () => {
  const tab = await open();
  const { S, saveCh, idbGet } = tab.store;
  await idbGet("ch");
  S.ch = Array.from({ length: 20_000 }, (_, i) => item(`x${i}`));
  const { put } = tab.IDBObjectStore.prototype;
  // Resolves at the first put, so that the change below falls in the middle of a write that has
  // begun.
  const begun = new Promise<void>((done) => {
    tab.IDBObjectStore.prototype.put = function (...args) {
      done();
      return put.apply(this, args);
    };
  });
  saveCh({ trash: [1] });
  await begun;
  S.ch[0]!.group = "new";
  // Carries no extras. The trash of the first call must still arrive, since the write that it
  // belonged to is cut short.
  saveCh();
  tab.dispatchEvent(new Event("pagehide"));
  // Compares texts, so that a failure shows one boolean instead of a difference over 20_000 items.
  expect([JSON.stringify(await idbGet("ch")) === JSON.stringify(S.ch), await idbGet("trash")]).toEqual([
    true,
    [1],
  ]);
});

test.each([
  ["QuotaExceededError", ["lists"]],
  ["ConstraintError", []],
])("a catalogue that the database refuses leaves the old one: %s", async (why, unkept) => {
  const tab = await open();
  const { S, saveCh, idbGet } = tab.store;
  await tab.store.idbSetMany({ ch: [item("old")] });
  const [told, refused] = [vi.fn(), vi.fn()];
  tab.addEventListener("vyn:quota", (e) => told((e as CustomEvent).detail));
  const { put } = tab.IDBObjectStore.prototype;
  // Only "trash" is refused, while the puts of the catalogue are accepted. The old list can stay
  // whole only if the accepted ones are rolled back with it. Lack of room is told as "lists"; the
  // other error raises no event.
  tab.IDBObjectStore.prototype.put = function (value, key) {
    if (key !== "trash") return put.call(this, value, key);
    refused();
    throw new DOMException("", why);
  };
  S.ch = [item("x1")];
  saveCh({ trash: [1] });
  await vi.waitFor(() => expect(refused).toHaveBeenCalled());
  expect([await idbGet("ch"), await idbGet("trash")]).toEqual([[item("old")], undefined]);
  expect(told.mock.calls.flat()).toEqual(unkept);
  tab.IDBObjectStore.prototype.put = put;
  // Whatever is written next takes it along.
  saveCh();
  await vi.waitFor(async () => expect([await idbGet("ch"), await idbGet("trash")]).toEqual([S.ch, [1]]));
});

// While boot.partial is set, S.ch is only the quick list, so saveCh must not write and whenFull
// stays pending. Once the flag falls, other keys such as "trash" are written, but the catalogue on
// the disk stays until S.ch gets a new list.
test("the quick list never replaces the catalogue", async () => {
  const { S, boot, whenFull, saveCh, idbGet, idbSetMany } = (await open()).store;
  await idbSetMany({ ch: [item("full")], chq: [item("quick")] });
  const steps: string[] = [];
  boot.partial = true;
  S.ch = (await idbGet<CatalogItem[]>("chq"))!;
  void whenFull().then(() => steps.push("full"));
  saveCh();
  // Shows that something doesn't happen, so it can only wait for a while and then look.
  await new Promise((r) => setTimeout(r, 500));
  expect([await idbGet("ch"), steps]).toEqual([[item("full")], []]);

  // The full list couldn't be read: the quick one stays until a source has loaded.
  boot.partial = false;
  await whenFull();
  expect(steps).toEqual(["full"]);
  saveCh({ trash: [1] });
  await vi.waitFor(async () => expect(await idbGet("trash")).toEqual([1]));
  expect(await idbGet("ch")).toEqual([item("full")]);
  S.ch = [item("x1"), item("x2")];
  saveCh();
  await vi.waitFor(async () => expect(await idbGet("ch")).toEqual(S.ch));
});

/** The blocks of the catalogue on the disk, by their keys. */
async function blocks(): Promise<Map<string, CatalogItem[]>> {
  // In IndexedDB arrays sort after all other kinds of keys, and the empty array is the lowest of
  // them. The range therefore takes keys like ["ch", 2] and leaves out texts like "ch" or "trash".
  const all = IDBKeyRange.lowerBound([]);
  const [keys, lists] = await inBase(ENTRY, (k) => [k.getAllKeys(all), k.getAll(all)]);
  return new Map(keys.map((k: IDBValidKey, i: number) => [String(k), lists[i]]));
}

test("a catalogue comes back as it was, and a change writes the blocks that it concerns", async () => {
  // Two sources that take turns, in rows of any length.
  const isB = (i: number) => (i >> 3) ** 2 % 7 < 3;
  const first = Array.from({ length: 6000 }, (_, i) => item(`x${i}`, { num: i, ...(isB(i) && { s: "b" }) }));
  // The number beside a change is the most new blocks it may cause. Copies of all items cause
  // none, so the comparison must go by content. Dropping the items without a source causes none
  // either, as a block holds items of one source only.
  const changes: [change: (all: CatalogItem[]) => CatalogItem[], written?: number][] = [
    [() => first],
    [(all) => all.map((c) => ({ ...c })), 0],
    [(all) => Object.assign(all, { 0: Object.assign(all[0]!, { group: "new", _og: "" }) }), 1],
    [(all) => all.filter((c) => c !== all[3000]), 2],
    [(all) => [item("first"), ...all], 2],
    [(all) => all.filter((c) => c.s), 0],
  ];
  let keys = new Set<string>();
  for (const [change, written] of changes) {
    const tab = await open();
    const { S, idbGet, saveCh } = tab.store;
    S.ch = change((await idbGet<CatalogItem[]>("ch")) ?? []);
    saveCh();
    tab.dispatchEvent(new Event("pagehide"));
    expect(await idbGet("ch")).toEqual(S.ch);
    const now = await blocks();
    // Counts the keys that weren't there after the step before. The first step has no limit of its
    // own, so the number of all blocks stands in for it.
    const fresh = [...now.keys()].filter((k) => !keys.has(k));
    expect(fresh.length).toBeLessThanOrEqual(written ?? now.size);
    for (const list of now.values()) expect(new Set(list.map((c) => c.s)).size).toBe(1);
    keys = new Set(now.keys());
    close(tab);
  }
  expect(keys.size).toBeGreaterThan(4);
});

const MERGED = ["b:1", "b:2", "c:1", "a:1", "a:3"];
// Each row has the key that fails to read, the sources that must be marked for loading, one letter
// each, and the ids left at the end. In the first two, source "a" is replaced ("a:2" goes, "a:3"
// comes) while "b" and "c" stay from the disk. The older form is a single value that can't be
// replaced in part, so it stays whole.
test.each([
  ["the index", "ch", "", MERGED],
  ["a block", ["ch", 2], "b", MERGED],
  ["the older form", "ch", "abc", ["a:1", "a:2", "b:1", "b:2", "c:1"]],
])("%s can't be read: what rests stays until its source is loaded anew", async (form, lost, due, rests) => {
  const of = (s: string, ...names: string[]) => names.map((n) => item(`${s}:${n}`, { s }));
  const stored = [...of("a", "1", "2"), ...of("b", "1", "2"), ...of("c", "1")];
  const tab = await open();
  await tab.store.idbSetMany({ ch: stored, chq: of("b", "1") });
  const older = form === "the older form";
  // Puts the whole list under the one key "ch" and removes the blocks, which is how the older form
  // rests.
  if (older) await inBase(ENTRY, (k) => [k.put(stored, "ch"), k.delete(IDBKeyRange.lowerBound([]))]);
  close(tab);

  const next = await open();
  const { S, idbGet, idbSetMany, saveCh } = next.store;
  S.srcs = ["a", "b", "c"].map((id) => ({ id, kind: "m3u", name: "", at: 1 }));
  const { get } = next.IDBObjectStore.prototype;
  next.IDBObjectStore.prototype.get = function (key) {
    // Keys are compared as texts, so the array ["ch", 2] matches as "ch,2".
    if (String(key) === String(lost)) throw new Error("unreadable");
    return get.call(this, key);
  };
  S.ch = (await idbGet<CatalogItem[]>("ch")) ?? (await idbGet<CatalogItem[]>("chq"))!;
  // The index goes on failing for the rest of this tab's life. In the other cases the reading
  // works again, and the store must still remember what it couldn't read.
  if (form !== "the index") next.IDBObjectStore.prototype.get = get;
  // A source whose "at" is 0 is due to be loaded again. The others keep their 1.
  expect(S.srcs.map((source) => !source.at && source.id)).toEqual(
    ["a", "b", "c"].map((id) => due.includes(id) && id),
  );
  saveCh({ trash: [1] });
  await vi.waitFor(async () => expect(await idbGet("trash")).toEqual([1]));

  S.ch = [...S.ch.filter((c) => c.s !== "a"), ...of("a", "1", "3")];
  // A playlist from a file is written at once, and beside what rests.
  expect(await idbSetMany({ ch: S.ch })).toBe(!older);
  saveCh({ trash: [2] });
  await vi.waitFor(async () => expect(await idbGet("trash")).toEqual([2]));
  const ids = (await restart(next)).idbGet<CatalogItem[]>("ch").then((all) => all?.map((c) => c.id));
  expect(await ids).toEqual(rests);
});

// S.ch is still empty while the 9000 items are being read. A save or a pagehide that wrote it now
// would erase the catalogue.
test("nothing is written while the catalogue is still being read", async () => {
  const tab = await open();
  await tab.store.idbSetMany({ ch: Array.from({ length: 9000 }, (_, i) => item(`x${i}`)) });
  close(tab);
  const next = await open();
  const { S, idbGet, saveCh } = next.store;
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 1 }];
  const reading = idbGet<CatalogItem[]>("ch");
  for (let i = 0; i < 5; i++) {
    await new Promise((done) => setTimeout(done, 2));
    saveCh();
    next.dispatchEvent(new Event("pagehide"));
  }
  expect([(await reading)?.length, (await idbGet<CatalogItem[]>("ch"))?.length]).toEqual([9000, 9000]);
});

test("a catalogue in its older form is read, and replaced when it is next written", async () => {
  const old = [item("x1"), item("x2")];
  // The block under ["ch", 7] is a leftover that doesn't belong to the list. It must not show up
  // when reading, and the next write has to remove it.
  await inBase(ENTRY, (k) => [k.put(old, "ch"), k.put([item("x9")], ["ch", 7])]);
  const tab = await open();
  const { S, idbGet, saveCh } = tab.store;
  expect((S.ch = (await idbGet<CatalogItem[]>("ch"))!)).toEqual(old);
  saveCh();
  tab.dispatchEvent(new Event("pagehide"));
  expect(await idbGet("ch")).toEqual(old);
  expect([...(await blocks()).values()]).toEqual([old]);
});

test("what can't be read isn't written over, until the next start can't read it either", async () => {
  await (await open()).store.idbSetMany({ trash: [1], epg: 1 });
  const unreadable = ({ IDBObjectStore: { prototype } }: Tab) => {
    prototype.get = () => {
      throw new Error("unreadable");
    };
  };
  // Returns what was read of "trash", whether it could then be written, and whether a key that
  // this start hasn't read could be.
  const start = async (before?: typeof unreadable) => {
    document.body.replaceChildren();
    const tab = await open(host, before);
    const { idbGet, idbSetMany, saveCh } = tab.store;
    const found = await idbGet("trash");
    saveCh({ trash: [2] });
    tab.dispatchEvent(new Event("pagehide"));
    return [found, await idbSetMany({ trash: [3] }), await idbSetMany({ epg: 2 })];
  };
  // Null stands for unreadable and undefined for absent. After the first failure neither [2] nor
  // [3] gets through, so the next start still finds [1]. That good start ends the row of failures,
  // and so the third is again treated as a first. Only the fourth, the second failure in a row,
  // gives the value up and may write.
  expect(await start(unreadable)).toEqual([null, false, true]);
  expect(await start()).toEqual([[1], true, true]);
  expect(await start(unreadable)).toEqual([null, false, true]);
  expect(await start(unreadable)).toEqual([undefined, true, true]);
  expect(await start()).toEqual([[3], true, true]);
});

test("a value that can't be stored leaves every key as it was", async () => {
  const { idbGet, idbSetMany } = (await open()).store;
  expect(await idbSetMany({ a: 1, b: 1 })).toBe(true);
  // A function can't be cloned into the database, so its put fails. The 2 for "a" must not stay
  // behind alone.
  expect(await idbSetMany({ a: 2, b: () => 2 })).toBe(false);
  expect([await idbGet("a"), await idbGet("none")]).toEqual([1, undefined]);
});

test("a tab left open doesn't undo what is set in the next one", async () => {
  const old = await open();
  // The listener sets a position at the moment the old tab is retired. The old tab's last write
  // has to come after this event to include it.
  const retired = vi.fn(() => (old.store.S.pos["http://film"] = { t: 60, d: 90, at: 1 }));
  old.addEventListener("vyn:retired", retired);
  old.store.S.fav = ["x1"];
  old.store.save();

  const next = await open();
  // What the first one hadn't written yet has arrived in the second, which may start again for it.
  await vi.waitFor(() => {
    // The check, the change and the save run in one go, so a new start of the tab can't come
    // between them. The store is fetched through the window on each try, since such a start
    // replaces it.
    expect(next.store.S).toMatchObject({ fav: ["x1"], pos: { "http://film": { t: 60 } } });
    next.store.S.fav = ["x2"];
    expect(next.store.saveNow()).toBe(true);
  });
  expect(retired).toHaveBeenCalledOnce();
  // A retired tab reports failure for both kinds of write, and the entry keeps what the newer tab
  // has set.
  expect([old.store.saveNow(), await old.store.idbSetMany({ ch: [] }), stored().fav]).toEqual([
    false,
    false,
    ["x2"],
  ]);

  // When the user returns to the old tab it takes up the newer state first, and only then may it
  // write again.
  old.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(old.store.S.fav).toEqual(["x2"]));
  expect(old.store.saveNow()).toBe(true);
});

test("erased is erased", async () => {
  const tab = await open();
  tab.store.S.fav = ["x1"];
  tab.store.saveNow();
  tab.store.S.ch = [item("x1")];
  await tab.store.idbSetMany({ gsnaps: [1], ch: tab.store.S.ch });
  localStorage.setItem("vynResume", "x1");
  localStorage.setItem("vynPerf", "{}");
  const [schedDel, stop] = [vi.fn(async () => ({ ok: true })), vi.fn(async () => {})];
  // One planned recording, "match", and one in the list, "film". Erasing must delete the first and
  // stop the second, each by its id.
  const [sched, list] = ["match", "film"].map((id) => async () => [{ id }]);
  tab.rec = { schedDel, stop, sched, list } as unknown as typeof tab.rec;
  const imgClear = vi.fn(async () => {});
  tab.appx = { imgClear };
  await tab.store.erase();
  expect(imgClear).toHaveBeenCalled();
  // The next owner's device would go on with them.
  expect([schedDel.mock.calls, stop.mock.calls]).toEqual([[["match"]], [["film"]]]);
  // After erasing, neither a save, nor a list write, nor a listener that writes to local storage
  // past the store may leave anything. The count of all keys would show the write number too.
  tab.store.save();
  tab.store.saveCh();
  tab.addEventListener("pagehide", () => tab.localStorage.setItem("vynResume", "x1"));
  tab.dispatchEvent(new Event("pagehide"));
  expect([localStorage.length, (await blocks()).size]).toEqual([0, 0]);
  const next = await restart(tab);
  expect([next.S.fav, await next.idbGet("gsnaps")]).toEqual([[], undefined]);
  expect(localStorage.getItem("vynPerf")).toBeNull();
});
