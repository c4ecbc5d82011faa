import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CatalogItem } from "./types/catalog";
import type { Appx } from "./types/host";

type Store = typeof import("./store");
type Tab = Window & typeof globalThis & { store: Store };

const ENTRY = "brontv";
const stored = () => JSON.parse(localStorage.getItem(ENTRY) ?? "null");

/** A keystore that seals by turning texts round. */
const turn = (s: string) => [...s].reverse().join("");
const host: Appx = { secEnc: (p) => `v1:${turn(p)}`, secDec: (w) => turn(w.slice(3)) };

/** Opens the program in a tab of its own: a frame shares the storage, and tells others what it writes. */
async function open(appx?: Appx): Promise<Tab> {
  const frame = document.createElement("iframe");
  frame.srcdoc = `<script>appx = parent.appx</script><script type="module">
    import * as store from "${new URL("./store.ts", import.meta.url)}";
    window.store = store;
  </script>`;
  window.appx = appx;
  document.body.append(frame);
  const tab = frame.contentWindow as Tab;
  await vi.waitFor(() => expect(tab.store).toBeDefined());
  return tab;
}

const close = (tab: Tab) => tab.frameElement!.remove();

/** What a new start finds. */
async function restart(tab: Tab, appx?: Appx): Promise<Store> {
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

beforeEach(async () => {
  localStorage.clear();
  await (await open()).store.erase();
  document.body.replaceChildren();
  localStorage.clear();
});

afterEach(() => document.body.replaceChildren());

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
    "an old episode name",
    { pos: { u: { t: 1, m: { n: "Dark X.S1E2" } } } },
    { pos: { u: { t: 1, m: { n: "Dark S1E2" } } } },
  ],
])("a start from %s", async (_, entry, state) => {
  if (entry) localStorage.setItem(ENTRY, JSON.stringify(entry));
  expect((await open()).store.S).toMatchObject(state);
});

test("an entry that can't be read stays within reach", async () => {
  localStorage.setItem(ENTRY, '{"fav":["x1"');
  const { S, saveNow } = (await open()).store;
  expect([S.fav, saveNow()]).toEqual([[], true]);
  expect(localStorage.getItem("brontv.broken")).toBe('{"fav":["x1"');
});

test("a password survives a start without its keystore, and never rests in clear", async () => {
  const tab = await open(host);
  tab.store.S.srcs = [
    { id: "a", kind: "xt", name: "", h: "http://h", u: "ann", p: "secret", at: 0 },
    { id: "b", kind: "xt", name: "", h: "http://h", u: "bob", p: "secret2", at: 0 },
  ];
  tab.store.setOpt("osKey", "secret3");
  tab.store.S.tmdb = "secret4";
  tab.store.saveNow();
  expect(localStorage.getItem(ENTRY)).not.toContain("secret");

  const late = await restart(tab);
  expect(late.S.srcs.map((s) => s.p)).toEqual(["", ""]);
  late.S.srcs = late.S.srcs.map((s) => ({ ...s }));
  late.S.srcs[1]!.p = "new";
  late.saveNow();
  expect(JSON.parse(late.exportData(true)).settings.srcs[0].p).toBe("v1:terces");

  const again = await restart(window[0] as unknown as Tab, host);
  expect([...again.S.srcs.map((s) => s.p), again.opt("osKey"), again.S.tmdb]).toEqual([
    "secret",
    "new",
    "secret3",
    "secret4",
  ]);
});

test("a backup leaves the sign-ins out, and has passwords in clear only when asked to", async () => {
  const { S, exportData } = (await open(host)).store;
  S.srcs = [{ id: "a", kind: "xt", name: "", p: "secret", at: 0 }];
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
  const before = structuredClone({ ...S, ch: [] });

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
  importData(settings);
  const after = { ...before, ch: [item("x9")], cloud: "mine", o: { ...before.o, devId: "mine" } };
  expect(structuredClone({ ...S })).toEqual(after);
  const next = (await restart(tab, host)).S;
  expect(structuredClone({ ...next })).toEqual({ ...after, ch: [] });
});

test("an older file is brought up to date before this device's options are laid under it", async () => {
  const { S, importData, opt } = (await open()).store;
  Object.assign(S.o, { skip: 30, merge: "off", startTab: "fav" });
  importData({ xt: { h: "http://h", u: "ann", p: "pw" }, o: { stability: "balanced", merge: "hide" } }, S.o);
  expect([opt("skip"), opt("startTab"), opt("stability"), opt("merge"), S.srcs[0]?.u]).toEqual([
    30,
    "fav",
    "stable",
    "show",
    "ann",
  ]);
});

test.each([
  ["can't be read", { fav: ["x9"], profiles: [null] }, "", "fichier invalide"],
  ["doesn't fit", { fav: ["x9"], eu: "y".repeat(300_000) }, "x".repeat(5_000_000), "plein"],
])("a backup that %s changes nothing", async (_, settings, other, why) => {
  const { S, importData, saveNow } = (await open()).store;
  S.fav = ["x1"];
  saveNow();
  localStorage.setItem("other", other);
  const before = structuredClone({ ...S });
  expect(() => importData(settings)).toThrow(why);
  expect([structuredClone({ ...S }), stored().fav]).toEqual([before, ["x1"]]);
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
  S.hidK[3] = "L|h|new";
  S.hidAt["L|h|7"] = 6;
  saveNow();
  const next = (await restart(tab)).S;
  expect(next.hidK).toEqual(S.hidK);
  expect(next.hidAt).toEqual(S.hidAt);
  expect(next.pd.p1!.hidK).toHaveLength(250);
});

test("without room the caches go first, then the user is told once", async () => {
  const tab = await open();
  const { S, saveNow } = tab.store;
  const told = vi.fn();
  tab.addEventListener("vyn:quota", (e) => told((e as CustomEvent).detail));
  localStorage.setItem("other", "x".repeat(5_000_000));
  S.syn = { a: "y".repeat(300_000) };
  S.fav = ["x1"];
  expect([saveNow(), S.syn, stored().fav]).toEqual([true, {}, ["x1"]]);
  S.eu = "y".repeat(300_000);
  expect([saveNow(), saveNow()]).toEqual([false, false]);
  expect(told.mock.calls).toEqual([["QuotaExceededError"]]);
  expect(stored().fav).toEqual(["x1"]);
});

test("what was set a moment before the tab is closed is kept", async () => {
  const tab = await open();
  const { S, save } = tab.store;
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
  S.ch = [item("x1", { _dups: [item("x2")] })];
  S.fav = ["x1"];
  saveCh({ trash: [item("x3")] });
  expect(await idbGet("ch")).toBeUndefined();
  tab.dispatchEvent(new Event("pagehide"));
  expect(await idbGet("ch")).toMatchObject([{ id: "x1", _dups: [{ id: "x2" }] }]);
  expect(await idbGet("chq")).toEqual([item("x1")]);
  expect(await idbGet("trash")).toMatchObject([{ id: "x3" }]);
});

test("the quick list never replaces the catalogue", async () => {
  const { S, boot, whenFull, saveCh, idbGet, idbSetMany } = (await open()).store;
  await idbSetMany({ ch: ["full"], chq: ["quick"] });
  const steps: string[] = [];
  boot.partial = true;
  S.ch = [item("quick")];
  void whenFull().then(() => steps.push("full"));
  saveCh();
  await new Promise((r) => setTimeout(r, 500));
  expect([await idbGet("ch"), steps]).toEqual([["full"], []]);

  // The full list couldn't be read: the quick one stays until a source has loaded.
  boot.partial = false;
  await whenFull();
  expect(steps).toEqual(["full"]);
  saveCh({ trash: [1] });
  await vi.waitFor(async () => expect(await idbGet("trash")).toEqual([1]));
  expect(await idbGet("ch")).toEqual(["full"]);
  S.ch = [...S.ch, item("x1")];
  saveCh();
  await vi.waitFor(async () => expect(await idbGet("ch")).toHaveLength(2));
});

test("a value that can't be stored leaves every key as it was", async () => {
  const { idbGet, idbSetMany } = (await open()).store;
  expect(await idbSetMany({ a: 1, b: 1 })).toBe(true);
  expect(await idbSetMany({ a: 2, b: () => 2 })).toBe(false);
  expect([await idbGet("a"), await idbGet("none")]).toEqual([1, undefined]);
});

test("a tab left open doesn't undo what is set in the next one", async () => {
  const old = await open();
  const retired = vi.fn(() => (old.store.S.pos["http://film"] = { t: 60, d: 90, at: 1 }));
  old.addEventListener("vyn:retired", retired);
  old.store.S.fav = ["x1"];
  old.store.save();

  const next = await open();
  // What the first one hadn't written yet has arrived in the second.
  await vi.waitFor(() =>
    expect(next.store.S).toMatchObject({ fav: ["x1"], pos: { "http://film": { t: 60 } } }),
  );
  expect(retired).toHaveBeenCalledOnce();
  next.store.S.fav = ["x2"];
  expect(next.store.saveNow()).toBe(true);
  expect([old.store.saveNow(), await old.store.idbSetMany({ ch: [] }), stored().fav]).toEqual([
    false,
    false,
    ["x2"],
  ]);

  old.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(old.store.S.fav).toEqual(["x2"]));
  expect(old.store.saveNow()).toBe(true);
});

test("erased is erased", async () => {
  const tab = await open();
  tab.store.S.fav = ["x1"];
  tab.store.saveNow();
  await tab.store.idbSetMany({ gsnaps: [1] });
  localStorage.setItem("vynPerf", "{}");
  await tab.store.erase();
  tab.store.save();
  const next = await restart(tab);
  expect([next.S.fav, await next.idbGet("gsnaps")]).toEqual([[], undefined]);
  expect(localStorage.getItem("vynPerf")).toBeNull();
});
