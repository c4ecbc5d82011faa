/*
 * Drives the sync of a whole desktop page against places that exist in memory. Each test starts
 * with an empty account and two channels, changes the page's state `S`, the account's document or
 * both, runs the sync, and compares the two sides and the number of writes. A first run has to
 * fill the account before `change` can play another device, because `change` alters the document
 * that is already there. Other devices are thus edits of the stored text, or, in the test that
 * walks through several homes, states that take turns in the same page. Where a run asks something
 * or is overtaken, its promise is kept and awaited later, so that the test can act in between.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { answer, desktop, item, reset, show, texts } from "../../test/desktop";
import { ANN, CHANGES, type House, move, SILENT } from "../../test/panels";
import { instead } from "../common/account/exchange";
import { readAway } from "../common/account/syncdoc.client";
import { hearTime } from "../common/account/truetime";
import { hold, memory } from "../common/sources/deleted";
import type { Ctx } from "./app/ctx";
import { renameList } from "./app/favs";
import { loadSrc } from "./app/loaders";
import { importFile } from "./backups";
import { hear, timesTold } from "./changes";
import { clock } from "./clock";
import { checkReminders } from "./epgui/remind";
import { type Deleted, nothingDeleted } from "./lib/deleted";
import { newPin } from "./lib/pin";
import { anew } from "./lib/profile";
import { readDoc } from "./lib/syncdoc";
import { alive } from "./lib/syncshared";
import { breathe } from "./pacing";
import { renameMe, switchTo } from "./profiles";
import {
  exportData,
  type Options,
  opt,
  resetOptions,
  S,
  type State,
  setOpt,
  setOpts,
  setPos,
  trySource,
} from "./store";
import { forgetPos, start } from "./sync";
import { touch } from "./sync/way";
import type { ProfileData, SyncDoc, SyncTransport } from "./types/sync";
import { $, sleep } from "./util";

/**
 * The page is built once and serves all tests here, while `reset` renews the state. What a test
 * replaces outside of that state, such as `performance.now` or `globalThis.appx`, it has to put
 * back itself.
 */
let ctx: Ctx;
beforeAll(async () => {
  ctx = await desktop();
});

/** A place in memory, with what was written there. */
class Place implements SyncTransport {
  text = "";
  /**
   * Counts accepted writes: a refused one returns before it, and `change` goes past it. That's why
   * a test can compare it with the number of times that the device itself wrote.
   */
  writes = 0;
  refuses = false;
  constructor(readonly id: SyncTransport["id"]) {}
  read = async () => this.text;
  /**
   * A refusal is an answer of `false`, not an error; the run is what turns it into a rejection.
   * The text stays as it was, so the next run meets the old document.
   */
  write = async (text: string) => {
    if (this.refuses) return false;
    this.text = text;
    this.writes++;
    return true;
  };
  /**
   * Parses the text anew at each access. Changing what it returns changes nothing in the place,
   * and it throws while the text holds no document.
   */
  get doc(): SyncDoc {
    return JSON.parse(this.text);
  }
  /** What another device writes. */
  change(d: ProfileData, more: Partial<SyncDoc> = {}): void {
    // The document is taken once, since a second `this.doc` would be another copy without the
    // change. `d` replaces whole fields of profile `p0`, and `more` whole fields at the top: `{
    // hidAt: {} }` empties that map, it doesn't merge into it.
    const { doc } = this;
    Object.assign(doc.data["p0"]!, d);
    this.text = JSON.stringify({ ...doc, ...more });
  }
}

/**
 * The second argument sets these runs apart from one by the clock, which is tested further down
 * without it and there waits for the keys to rest.
 */
const sync = (place: Place) => ctx.Sync.syncWith(place, true);
const one = item("x1", "Une", { url: "http://tv/1" });
const two = item("x2", "Deux", { url: "http://tv/2" });

let account: Place;
// A new place for each test, so `writes` starts at 0 and no document is left from the test before.
beforeEach(() => {
  account = new Place("gdrive");
  reset({ ch: [one, two] });
});

// `changed` tells whether this device took something in. The first run writes the document and
// still says false; the second finds nothing to tell and leaves `writes` at 1.
test("nothing new is written once; a refused document is told of, and written the next time", async () => {
  expect(await sync(account)).toEqual({ ok: true, changed: false });
  await sync(account);
  expect(account.writes).toBe(1);

  S.hidK = ["U|http://tv/1"];
  account.refuses = true;
  await expect(sync(account)).rejects.toThrow("écriture refusée");
  account.refuses = false;
  await sync(account);
  expect(Object.keys(account.doc.data["p0"]!.hidAt!)).toEqual(["C|U|http://tv/1"]);
});

test.each(SILENT)("an account that holds %j takes nothing away", async (text) => {
  const link = { kind: "m3u" as const, url: `${location.origin}/none.m3u`, name: "Salon" };
  reset({
    ...{ ch: [one, two], fav: ["x1"], lists: [{ id: "l1", name: "Soir", ids: ["x2"] }], hg: ["live|Sport"] },
    ...{ hidK: ["U|http://tv/2"], lock: ["Infos"], ren: { x1: "La mienne" }, hist: [{ id: "x1", at: 5 }] },
    cloud: { email: "zoe@example.com", rt: "", noDrive: false },
    srcs: [{ ...link, id: "a", at: 1, on: true }],
    pos: { "http://film": { t: 60, d: 90, at: 5 } },
    rem: [{ id: "r1", cid: "x1", s: 4e12, t: "", name: "" }],
  });
  await setOpt("skip", 30);
  // A function, because runs may put new objects into `S`: each call has to read the fields as
  // they are then.
  const marks = () => [
    ...[S.srcs.map((s) => [s.id, s.url]), S.ch.length, S.fav, S.lists, S.hidK, S.hg, S.lock, S.ren, S.pos],
    ...[S.hist, S.rem, S.profiles, S.pin, opt("skip")],
  ];
  await sync(account);
  // The copy keeps a change that is made in place from altering the expected value along with the
  // real one.
  const before = structuredClone(marks());
  for (const syncPull of [0, 1] as const) {
    account.text = text;
    await setOpt("syncPull", syncPull);
    // The second round reads what the first has written. A loss that needs the way through the
    // account and back would show there.
    for (let i = 0; i < 2; i++) expect([(await sync(account)).ok, marks()]).toEqual([true, before]);
    // The device has filled the account again from its own state, instead of taking the silent
    // text for a removal.
    expect(account.doc.data["p0"]!.fav).toEqual(["x1"]);
  }
});

test.each(CHANGES)("after another %s, each title has its marks on all devices", async (_, same, typed) => {
  // Several devices share this one page. Each has its state stored here under its name while
  // another one is in front.
  const homes = new Map<string, { state: State; deleted: Deleted }>();
  let here = "";
  const house: House = {
    async go(device) {
      // The device that leaves is stored before `here` changes; the other way round, its state
      // would be filed under the name of the one that comes. What was deleted is kept outside `S`,
      // so it's taken and given back separately.
      homes.set(here, { state: { ...S }, deleted: await memory() });
      here = device;
      const home = homes.get(device);
      // A device that comes for the first time has nothing but the sign-in, so it must get its
      // sources from the account.
      reset(home?.state ?? { cloud: { email: "zoe@example.com", rt: "", noDrive: false } });
      hold(home?.deleted ?? nothingDeleted());
    },
    async type(more) {
      const source = S.srcs[0] ?? { ...ANN, id: "a", name: "", at: 0, on: true };
      // `before` is a copy made ahead of `Object.assign`, which writes the new entries into the
      // same `source` object. Without the copy, both would hold the new address. The trial lasts
      // until the call without arguments, after the load.
      trySource({ source, before: { ...source } });
      S.srcs = [Object.assign(source, ANN, more)];
      await loadSrc(source);
      trySource();
    },
    mark() {
      ctx.toggleFav("x1");
      setPos("http://one.example/movie/ann/1/1.mkv", 60, 90);
      Object.assign(S, {
        ...{ lists: [{ id: "l1", name: "Soir", ids: ["x2"] }], ren: { x2: "Deux" } },
        ...{ hist: [{ id: "x1", at: 5 }], hidK: ["F|one.example|2"], hg: ["live|Une 3"] },
      });
    },
    async sync() {
      // A device without sources goes through `firstRun`, which fetches them.
      if (!S.srcs.length) await ctx.Sync.firstRun(account);
      await sync(account);
    },
    // One value per kind of mark, so a comparison shows which one was lost. The history is joined
    // rather than looked up: a channel that stands in it twice gives `seen+seen`, and so a double
    // entry shows as well.
    marks: (c) => [
      S.fav.includes(c.id) && "liked",
      S.lists.some((l) => l.ids.includes(c.id)) && "listed",
      S.hist.flatMap((h) => (h.id === c.id ? "seen" : [])).join("+"),
      S.ren[c.id],
      ctx.getPos(c.url ?? "")?.t,
      (S.hidK.includes(ctx.itemKey(c)) || S.hg.includes(`${c.type}|${c.group}`)) && "hidden",
    ],
  };
  await move(house, same, typed);
});

test("a television's report arrives, is told of, and doesn't come back once it was removed", async () => {
  await sync(account);
  const report = { id: "r1", at: Date.now(), dev: "tv", devName: "Salon", title: "Rapport", text: "…" };
  account.change({}, { reps: [report] });
  await sync(account);
  expect(S.repIn).toEqual([report]);
  expect(texts("#toasts span")).toContain("Nouveau rapport reçu de Salon : Réglages › Diagnostic");
  // Removal is a list of ids on this device. The report stays in the document, and the next run
  // has to pass over it: `S.repIn` is empty while `account.doc.reps` still holds it.
  S.o = { ...S.o, repHide: ["r1"] };
  await sync(account);
  expect([S.repIn, account.doc.reps]).toEqual([[], [report]]);
});

test("a clock that is months ahead forgets no removal, and what it left in the account is mended", async () => {
  await sync(account);
  // 200 days in ms, 17,280,000,000. The page's own clock counts as that far ahead once `hearTime`
  // has told it the earlier time.
  const ahead = 200 * 86_400_000;
  const there = { name: "Salon", kind: "tv" as const, at: Date.now() };
  // By the right time this removal has just happened; by the page's clock it's 200 days old. A run
  // that judged its age by the page's clock could drop it as outdated.
  const favDel = { x2: Date.now() - ahead };
  account.change({ favDel }, { at: Date.now(), seen: { ...account.doc.seen, tv: there } });
  hearTime(Date.now() - ahead);
  await sync(account);
  const { at, seen, data } = account.doc;
  const late = Date.now() - ahead;
  // The time is put back before the checks, so that a failed one doesn't leave the shift to the
  // tests that follow. `late` was computed before this.
  hearTime(Date.now());
  expect(data["p0"]!.favDel).toEqual(favDel);
  // The dates that were written with the fast clock, those of the document and of the television
  // too, must now lie within a minute of the right time.
  for (const date of [at, seen!["tv"]!.at, seen![opt("devId")]!.at, opt("syncAt")])
    expect(Math.abs(late - date)).toBeLessThan(60_000);
  expect(account.writes).toBe(2);
});

test("a family's code comes with a child's profile in front, and an adult's wants the code", async () => {
  S.profiles = [...S.profiles, { id: "p1", name: "Zoé", color: "#3da9ff", kids: true }];
  S.pin = await newPin("1234");
  await sync(account);

  // Everything here was erased, and somebody has chosen another code meanwhile.
  for (const [pin, typed, prof] of [
    ["", "1234", "p0"],
    [await newPin("0000"), null, "p1"],
  ] as const) {
    // In the first round the device has no code and meets that of the account, so typing 1234
    // leads to `p0`. In the second it has another code, the question is cancelled, and the child's
    // profile `p1` stays in front.
    reset({ ch: [one, two], pin });
    // Not awaited yet: the question comes up in the course of the run, and the answer has to come
    // from this test.
    const done = sync(account);
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
    expect(S.prof).toBe("p1");
    if (typed) await answer(typed);
    else $("#askC")!.click();
    await done;
    expect(S.prof).toBe(prof);
    // One more run must not ask again, whichever way the question was answered.
    await sync(account);
    expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false);
  }
});

test("whoever writes to a shared folder opens no child's profile that a code protects", async () => {
  const folder = new Place("folder");
  const zoe = { id: "p1", name: "Zoé", color: "#3da9ff" };
  for (const pin of [await newPin("1234"), ""]) {
    reset({ ch: [one, two], pin });
    // `kidsAt` dates the child's mark. The folder will bring the same profile without the mark and
    // with date 6, newer than the 5 here, so by date alone the folder would win.
    S.profiles = [...S.profiles, { ...zoe, kids: true, kidsAt: 5 }];
    await sync(folder);
    // What belongs to an account is none of a folder's business.
    const shared = {} as NonNullable<SyncDoc["shared"]>;
    folder.change({}, { profiles: [folder.doc.profiles[0]!, { ...zoe, kidsAt: 6 }], shared });
    const { writes } = folder;
    await sync(folder);
    await sync(folder);
    // With a code the newer date doesn't help and `kids` stays true; without one the folder's word
    // is taken and it becomes false. `writes` must not move in either case, or devices would go on
    // answering each other through the folder.
    expect([S.profiles[1]!.kids, folder.writes]).toEqual([!!pin, writes]);
    folder.text = "";
  }
});

// In the first row the question is cancelled, which keeps the profile; in the second it's
// confirmed, and the profile goes.
test.each([
  [false, ["Principal", "Léa"], ["x1", "x2"]],
  [true, ["Principal"], undefined],
])(
  "a profile that was removed elsewhere while it is used goes only with its user's word: %s",
  async (goes, people, fav) => {
    const lea = { id: "p1", name: "Léa", color: "#3da9ff", kids: false };
    reset({ ch: [one, two], profiles: [...S.profiles, lea], fav: ["x1"], prof: "p1" });
    // The key starts with the profile's id, then a separator, then the title. A profile that gets
    // a new id needs its likes moved to new keys.
    await setOpt("likes", { "p1\u0001une|": 1 });
    await sync(account);
    const { profiles } = account.doc;
    // A removed profile stays in the list with the date of its removal in `del`. If it were just
    // left out, nothing would tell a removal from a device that doesn't know the profile.
    const removed = profiles.map((p) => (p.id === "p1" ? { ...p, del: Date.now() } : p));
    account.text = JSON.stringify({ ...account.doc, profiles: removed });
    await sync(account);
    expect(texts(".toast").at(-1)).toContain("« Léa » a été supprimé sur un autre appareil");
    // Added after the removal was told of: what the user does until he answers belongs to the
    // profile as well.
    S.fav = [...S.fav, "x2"];
    const switched = switchTo("p0");
    await vi.waitFor(() => expect($("#askT")!.textContent).toContain("Garder le profil"));
    if (goes) await answer();
    else $("#askC")!.click();
    expect([await switched, S.prof, S.profiles.map((p) => p.name)]).toEqual([true, "p0", people]);
    await sync(account);
    const kept = account.doc.profiles.find((p) => p.name === "Léa" && !p.del);
    // A kept profile comes back under a new id, since `p1` is marked as removed. When it goes,
    // `kept` is undefined, the first value is still false, and the second is undefined as the
    // table says.
    expect([kept?.id === "p1", kept && account.doc.data[kept.id]!.fav]).toEqual([false, fav]);
    if (kept) expect(opt("likes")).toEqual({ [`${kept.id}\u0001une|`]: 1 });
  },
);

test("whoever goes on as the profile that he kept on another device brings along what he did here", async () => {
  const lea = { id: "p1", name: "Léa", color: "#3da9ff", kids: false };
  reset({ ch: [one, two], profiles: [...S.profiles, lea], fav: ["x1"], prof: "p1" });
  await sync(account);
  const { profiles, data } = account.doc;
  const removed = profiles.map((p) => (p.id === "p1" ? { ...p, del: Date.now() } : p));
  // Plays the other device, where the user has already kept the profile under its new id, with
  // `x2` as favourite. Here `p1` is still in use, with `x1`.
  const kept = anew(removed.find((p) => p.id === "p1")!, removed);
  const there = { ...data["p0"]!, fav: ["x2"], favAt: { x2: Date.now() } };
  account.text = JSON.stringify({
    ...account.doc,
    profiles: [...removed, kept],
    data: { ...data, [kept.id]: there },
  });
  await sync(account);
  const switched = switchTo(kept.id);
  await vi.waitFor(() => expect($("#askT")!.textContent).toContain("Garder le profil"));
  $("#askC")!.click();
  // Two profiles, not three: keeping must join the one that exists instead of making another copy.
  // The favourites of both then stand together.
  expect([await switched, S.prof, S.profiles.length]).toEqual([true, kept.id, 2]);
  await sync(account);
  expect([...S.fav].sort()).toEqual(["x1", "x2"]);
});

test("what this device refused comes once it is wanted", async () => {
  await sync(account);
  S.o = { ...S.o, syncNo: { pos: true } };
  account.change({ pos: { "http://film": { t: 60, d: 90, at: Date.now() } } });
  expect((await sync(account)).changed).toBe(false);
  expect(S.pos).toEqual({});
  // The document hasn't changed since the run that refused the position. This one has to read it
  // again all the same, and not skip it as already known.
  S.o = { ...S.o, syncNo: {} };
  expect((await sync(account)).changed).toBe(true);
  expect(ctx.getPos("http://film")?.t).toBe(60);
});

// The names are read through functions, because the run may have put other objects in place of
// those that were there at the start.
test.each([
  ["profile", () => renameMe(), () => S.profiles[0]!.name],
  ["list", () => renameList("l1"), () => S.lists[0]!.name],
])("a %s that is renamed while a run comes has its new name afterwards", async (_, rename, name) => {
  S.lists = [{ id: "l1", name: "Sport", ids: ["x1"] }];
  await sync(account);
  // The rename waits for its answer while the run changes the state. The new name must land in the
  // state as it is afterwards, not in an object that was held from before.
  const renamed = rename();
  account.change({ fav: ["x2"], favAt: { x2: Date.now() } });
  expect((await sync(account)).changed).toBe(true);
  await answer("Foot");
  await renamed;
  expect(name()).toBe("Foot");
});

test("favourites stand on every device as somebody put them last", async () => {
  S.fav = ["x1", "x2"];
  await sync(account);
  account.change({ fav: ["x2", "x1"], favOrd: Date.now() });
  await sync(account);
  expect(S.fav).toEqual(["x2", "x1"]);
  // One ms more makes this order surely newer than the one from the account, even if both are made
  // within the same ms.
  Object.assign(S, { fav: ["x1", "x2"], favOrd: Date.now() + 1 });
  await sync(account);
  expect(account.doc.data["p0"]!.fav).toEqual(["x1", "x2"]);
});

test("who takes everything from the account gives it nothing as new, and no folder meanwhile", async () => {
  S.hidK = ["U|http://tv/1"];
  S.lists = [{ id: "l1", name: "Sport", ids: ["x1"] }];
  await sync(account);
  account.change({ lm: { l1: { n: "Films", at: Date.now(), del: 0 } }, hidAt: {}, shwAt: {}, hg: [] });
  Object.assign(S, {
    hidK: ["U|http://tv/1", "U|http://tv/2"],
    lists: [{ id: "l1", name: "Foot", ids: [] }],
  });
  ctx.Sync.forgetLocalMarks();

  const folder = new Place("folder");
  // The order matters: after `forgetLocalMarks` a folder gets nothing until the account has been
  // read. Otherwise the hidden channels and the name "Foot", which are about to be replaced, would
  // spread through the folder.
  expect([await sync(folder), folder.writes]).toEqual([{ ok: false, changed: false }, 0]);
  expect(await sync(account)).toEqual({ ok: true, changed: true });
  expect([S.hidK, S.lists]).toEqual([[], [{ id: "l1", name: "Films", ids: ["x1"] }]]);
  expect((await sync(folder)).ok).toBe(true);
});

test("a device without sources gets those of the account, and writes nothing", async () => {
  const link = { kind: "m3u" as const, url: `${location.origin}/none.m3u`, name: "Salon" };
  S.srcs = [{ ...link, id: "a", at: 0, on: true }];
  S.o = { ...S.o, skip: 30 };
  await sync(account);
  // Recording rules cite the id that it had here before.
  reset({ ch: [], srcGone: [{ ...link, id: "c", h: "", u: "", at: Date.now() }] });
  await setOpt("wizardDone", false);
  // A plain run doesn't succeed on a device that has no sources; `firstRun` is what brings them.
  expect((await sync(account)).ok).toBe(false);
  expect((await ctx.Sync.firstRun(account)).ok).toBe(true);
  // The first questions were answered on the other device.
  expect(opt("wizardDone")).toBe(true);
  // The source comes back as `c`, the id under which this device had removed it, and not as the
  // account's `a`. The single write is the one by the first device.
  expect([S.srcs.map((s) => [s.id, s.name]), S.srcGone, account.writes]).toEqual([[["c", "Salon"]], [], 1]);
});

test("what is entered after everything came from the account stays, also while there are no channels", async () => {
  const source = {
    id: "a",
    kind: "xt" as const,
    h: "http://none.invalid",
    u: "ann",
    name: "",
    at: 0,
    on: true,
  };
  reset({
    ch: [one],
    srcs: [{ ...source, p: "old" }],
    cloud: { email: "zoe@example.com", rt: "", noDrive: false },
  });
  await sync(account);
  S.ch = [];
  ctx.Sync.forgetLocalMarks();
  await ctx.Sync.firstRun(account);
  S.pin = await newPin("1234");
  S.srcs[0]!.p = "new";
  S.tmdb = "key";
  // With `S.ch` empty, the device still looks as if it were at its start. Further first runs must
  // not fetch the account's old password over the new one; the second also reads what the first
  // may have written.
  for (let i = 0; i < 2; i++) await ctx.Sync.firstRun(account);
  expect([!!S.pin, S.srcs.map((s) => s.p), S.tmdb]).toEqual([true, ["new"], "key"]);
});

test.each([
  ["goes from all devices", true, []],
  ["comes back with the account when nobody was signed in", false, ["Salon"]],
])("the last subscription that somebody removes %s", async (_, signedIn, names) => {
  S.srcs = [{ id: "a", kind: "m3u", url: `${location.origin}/none.m3u`, name: "Salon", at: 0, on: true }];
  await sync(account);
  const cloud = { email: "zoe@example.com", rt: "", noDrive: false };
  // Whether somebody is signed in at the moment of removal decides: the account is told of a
  // removal then, and knows nothing of it otherwise. The sign-in is put back before the next run.
  S.cloud = signedIn ? cloud : null;
  await ctx.removeSource(S.srcs[0]!);
  S.cloud = cloud;
  await ctx.Sync.firstRun(account);
  // Entries that are no longer alive may stay in the shared map, so they're left out before the
  // names are compared.
  const shared = Object.values(account.doc.shared!.srcs).filter(alive);
  expect([shared.map(({ d }) => d.name), S.srcs.map((s) => s.name)]).toEqual([names, names]);
});

test("what others write while a new source is being loaded is kept", async () => {
  S.srcs = [{ id: "a", kind: "m3u", url: `${location.origin}/none.m3u`, name: "Salon", at: 0, on: true }];
  await sync(account);
  reset({ ch: [one, two] });
  // It takes a minute.
  const real = performance.now.bind(performance);
  // While there are no sources, 0 is added; as soon as one is there, 60,000 ms. The load thus
  // seems to take a minute without any waiting.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => real() + (S.srcs.length && 60_000));
  // Stops listening before it changes the document, so the other device writes exactly once, in
  // the middle of the run.
  const stop = hear("sources", () => {
    stop();
    account.change({ fav: ["x2"], favAt: { x2: Date.now() } });
  });
  expect((await sync(account)).changed).toBe(true);
  clock.mockRestore();
  expect([S.srcs.length, S.fav, account.doc.data["p0"]!.fav]).toEqual([1, ["x2"], ["x2"]]);
});

test("what another device writes while this one answers is kept", async () => {
  await sync(account);
  S.fav = ["x1"];
  const { read } = account;
  let reads = 0;
  account.read = async () => {
    // The change falls between the run's first and second read. A run that wrote what it had
    // merged from the first would wipe out `x2`.
    if (++reads === 2) account.change({ fav: ["x2"], favAt: { x2: Date.now() } });
    return read();
  };
  await sync(account);
  expect([...S.fav].sort()).toEqual(["x1", "x2"]);
  expect([...account.doc.data["p0"]!.fav!].sort()).toEqual(["x1", "x2"]);
});

test("no run begins while somebody replaces the document", async () => {
  await sync(account);
  let run: ReturnType<typeof sync> | undefined;
  await instead("gdrive", async () => {
    S.hidK = ["U|http://tv/1"];
    // The run is stored and awaited outside. Awaited in here it would wait for the end of
    // `instead`, which itself waits for this function.
    run = sync(account);
    // Gives a run that doesn't wait its turn enough time to write, so that the check after it
    // means something.
    await sleep(100);
    expect(account.writes).toBe(1);
  });
  await run;
  expect(account.writes).toBe(2);
});

test("what a backup brings back stays, and what came since too", async () => {
  const link = { kind: "m3u" as const, url: `${location.origin}/none.m3u`, name: "Salon" };
  const lists = [{ id: "l1", name: "Soir", ids: ["x1"] }];
  const film = { "http://film": { t: 60, d: 90, at: Date.now() } };
  reset({ ch: [one, two], srcs: [{ ...link, id: "a", at: 0, on: true }], fav: ["x1"], lists, pos: film });
  await sync(account);
  const backup = exportData();

  Object.assign(S, { srcs: [], lists: [], hidK: ["U|http://tv/2"] });
  ctx.toggleFav("x1");
  S.lists = [{ id: "l2", name: "Matin", ids: ["x1"] }];
  forgetPos(["http://film"]);
  await setOpt("skip", 30);
  // This run brings the removals into the account, with dates later than the backup. What is
  // imported has to win over them all the same.
  await sync(account);
  await importFile(new Blob([backup]));
  // The source's items come anew.
  show([one, two]);
  await sync(account);
  // `skip` returns to 10, though nobody had set it before the backup was made: an untouched value
  // is restored too. "Matin", made after the backup, stays beside "Soir".
  expect([S.srcs.map((s) => s.name), S.fav, S.hidK, opt("skip"), ctx.getPos("http://film")?.t]).toEqual([
    ["Salon"],
    ["x1"],
    [],
    10,
    60,
  ]);
  expect(S.lists.map((l) => l.name).sort()).toEqual(["Matin", "Soir"]);
  expect(account.doc.data["p0"]).toMatchObject({ fav: ["x1"], hg: [] });
});

test("settings of a backup that was made without an account stay, also on the other devices", async () => {
  await setOpts({ skip: 33, subSize: 140 });
  const backup = exportData();
  await setOpts({ skip: 10, subSize: 100 });
  await sync(account);
  await importFile(new Blob([backup]));
  show([one, two]);
  // The first run after the import meets the account's 10 and 100. The second shows that the
  // restored values hold and don't swing back.
  for (let i = 0; i < 2; i++) await sync(account);
  expect([opt("skip"), opt("subSize")]).toEqual([33, 140]);
  expect(account.doc.shared!.set).toMatchObject({ skip: [33, expect.any(Number)] });
});

test("a setting has the date of its change, and one from elsewhere leaves what plays alone", async () => {
  S.cloud = { email: "zoe@example.com", rt: "", noDrive: false };
  await sync(account);
  await setOpt("skip", 20);
  ctx.Sync.soon();
  await vi.waitFor(() => expect(opt("shared")).toMatchObject({ set: { skip: [20, expect.any(Number)] } }));
  const { shared } = account.doc;
  const at = Date.now() + 1;
  const set = { skip: [30, at], stability: ["low", at] } satisfies NonNullable<typeof shared>["set"];
  account.change({}, { shared: { ...shared!, set: { ...shared!.set, ...set } } });
  // `at` lies 1 ms ahead, so a short sleep makes it past before the run looks at it.
  await sleep(10);
  const starts = timesTold("stream");
  await sync(account);
  // Both settings have arrived, yet "stream" was told no more often than before: news from
  // elsewhere must not restart the picture.
  expect([opt("skip"), opt("stability"), timesTold("stream")]).toEqual([30, "low", starts]);
});

test("options that go through their values and back take nothing from this device or the others", async () => {
  S.cloud = { email: "zoe@example.com", rt: "", noDrive: false };
  S.srcs = [{ id: "a", kind: "m3u", name: "TV", url: "http://tv/list", at: 1, on: true }];
  S.rem = [{ id: "r1", cid: "x1", s: Date.now() + 2 * 3_600_000, t: "Film", name: "Une" }];
  await sync(account);
  const kept = () => {
    const { srcs, rem } = account.doc.shared!;
    return structuredClone([S.srcs, S.rem, S.cloud, srcs, rem]);
  };
  const was = kept();
  // All five parts must hold something, or the comparison at the end would also pass with
  // everything lost.
  expect(was.map((v) => Object.keys(v!).length > 0)).toEqual(Array(5).fill(true));
  // Nothing is over in the first minute of a page.
  const { now } = performance;
  const page = vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + 61_000);
  clock.slept();
  // 15 changes, and then the reset. The offsets go up to 12 hours either way, well beyond the
  // reminder's two hours, and jump from 12 to -12 at the end.
  const ways: Partial<Options>[] = [
    ...[{ syncSrcs: false }, { syncSrcs: true }, { syncSet: false }, { syncSet: true }],
    ...[{ syncLook: true }, { syncLook: false }, { remindOn: false }, { remindOn: true }],
    ...[-12, -6, -3, -1, 3, 12, -12].map((epgOffset) => ({ epgOffset })),
  ];
  for (const way of [...ways.map((values) => () => setOpts(values)), resetOptions]) {
    await way();
    checkReminders();
    // A run after each step, because a value that is passed through could remove something here
    // and carry that into the account, where going back wouldn't undo it.
    await sync(account);
  }
  page.mockRestore();
  clock.slept();
  expect(kept()).toEqual(was);
});

test("a channel watched elsewhere is offered here, and one that was shown again leaves the trash", async () => {
  S.o = { ...S.o, syncMsgs: true };
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 1, on: true }];
  await ctx.delChs(["x2"]);
  await sync(account);
  const key = Object.keys(account.doc.data["p0"]!.hidAt!)[0]!;
  const at = Date.now() + 5;
  account.change({ last: { id: "z", k: "U|http://tv/1", at }, shwAt: { [key]: at }, hidAt: {} });
  await sync(account);
  await vi.waitFor(() => expect(texts(".toast").join()).toContain("Regardée sur un autre appareil : Une"));
  expect([S.ch.map((c) => c.id), ctx.trashCount()]).toEqual([["x1", "x2"], 0]);
});

test("a category that was deleted whole goes everywhere, and one with a new name not for a channel deleted from it", async () => {
  reset({ ch: [one, two, item("x3", "Trois", { group: "Sport" })] });
  await ctx.delChs(["x2", "x3"]);
  await sync(account);
  S.ch = [{ ...one, group: "Infos 2027" }];
  await sync(account);
  const key = "C|U|http://tv/2";
  // `x3` was alone in "Sport", so the category stands there as a whole, with `G|`; `x2` has an
  // entry of its own. The new category name of the channel that is left must add nothing.
  expect(Object.keys(account.doc.data["p0"]!.hidAt!)).toEqual([key, "G|live|Sport"]);
  account.change({ shwAt: { [key]: Date.now() + 5 }, hidAt: {} });
  await sync(account);
  expect(ctx.trashCount()).toBe(1);
});

test("what is done here while a run takes in the account's news stays", async () => {
  await sync(account);
  account.change({ pos: { "http://film": { t: 60, d: 90, at: Date.now() } } });
  // Each step takes long, and is followed by a turn of the page.
  let now = performance.now();
  // Each look at the clock adds 20 ms, so the run believes its steps are long and gives the page
  // turns in between. The loop uses them to set positions.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 20));
  let running = true;
  const run = sync(account).finally(() => (running = false));
  const watched = ["http://film"];
  while (running) {
    watched.push(`http://film/${watched.length}`);
    setPos(watched.at(-1)!, 60, 90);
    await breathe();
  }
  clock.mockRestore();
  expect((await run).changed).toBe(true);
  // The position from the account and each one set during the run must all be there: the run may
  // not put back a state that it took at its start.
  expect(Object.keys(S.pos).sort()).toEqual(watched.sort());
  await sync(account);
  expect(Object.keys(account.doc.data["p0"]!.pos!).sort()).toEqual(watched);
});

test("who asks for a run while one is ending gets one of his own", async () => {
  const { write } = account;
  let asked: ReturnType<typeof sync> | undefined;
  account.write = (text) => {
    S.hidK = ["U|http://tv/1"];
    // `??=` asks once, at the first write; otherwise the write of the second run would ask for a
    // third. It isn't awaited here, since the write would then wait for a run that comes after it.
    asked ??= sync(account);
    return write(text);
  };
  await sync(account);
  await asked;
  expect(Object.keys(account.doc.data["p0"]!.hidAt!)).toEqual(["C|U|http://tv/1"]);
});

test("a run by the clock waits until the keys have rested", async () => {
  const begun = performance.now();
  touch();
  expect((await ctx.Sync.syncWith(account)).ok).toBe(true);
  expect(performance.now() - begun).toBeGreaterThan(1400);
});

test("a long document is read away from the page, and says the same", async () => {
  S.hidK = Array.from({ length: 2000 }, (_, i) => `L|tv.example|${i}`);
  await sync(account);
  // `$&` puts the matched text back behind the new field, and without the `g` flag this happens
  // once. The 30,000 blanks make the document long without changing what it says.
  const text = account.text.replace(/"at":/, `"note":"${" ".repeat(30_000)}",$&`);
  const { doc, accepted } = await readAway(text);
  expect([doc, accepted]).toEqual([readDoc(text).doc, doc]);
  expect(Object.keys(accepted!.data["p0"]!.hidAt!)).toHaveLength(2000);
});

test("a shared folder that is out of reach is remembered, until it answers or is another one", async () => {
  const read = vi.fn(async () => "");
  globalThis.appx = { syncRead: read, syncWrite: async () => true };
  const Sync = ctx.Sync!;
  start();
  const state = () => [Sync.lastError(), Object.keys(opt("syncLost"))];
  void setOpt("syncDir", "/partage");
  read.mockRejectedValue(new Error("introuvable"));
  await Sync.run();
  expect(state()).toEqual(["introuvable", ["folder"]]);
  read.mockResolvedValue("");
  await Sync.run();
  expect([...state(), Sync.lastSync() > 0]).toEqual(["", [], true]);
  read.mockRejectedValue(new Error("introuvable"));
  // Another failure comes first, so that there is an error to forget. Choosing another folder must
  // clear the error, the mark in `syncLost` and the time of the last run at once, with no run in
  // between.
  await Sync.run();
  void setOpt("syncDir", "");
  expect([...state(), Sync.lastSync()]).toEqual(["", [], 0]);
  globalThis.appx = undefined;
});

test("a window that another one replaced no longer talks to anybody", async () => {
  // Nothing here takes this event back, and the page is shared by the whole file, so a test placed
  // after this one could find its runs refused.
  dispatchEvent(new Event("vyn:retired"));
  expect([await sync(account), account.writes]).toEqual([{ ok: false, changed: false }, 0]);
});
