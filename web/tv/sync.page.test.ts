/*
 * Plays a house with several televisions on one page, and checks what the synchronisation carries
 * between them through a pretended Google account. S stands for the television in use; at() stores
 * it under its name and puts another in its place, while `google` remains and is all that they
 * share over the network. A typical test acts on one television, awaits syncNow(), moves to the
 * next with at(), syncs there and compares. Nothing travels without a run on both sides. The tests
 * also cover refused writes, profiles removed elsewhere, backups, older versions and wishes that
 * arrive in the middle of a run.
 */
import { afterEach, beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { choose } from "../../test/choose";
import { Account } from "../../test/gsync";
import { ANN, CHANGES, type House, move, SILENT } from "../../test/panels";
import { read } from "../../test/read";
import { atEachPause } from "../../test/sync/pauses";
import { hold, memory } from "../common/sources/deleted";
import { hear } from "../js/changes";
import { readBackup } from "../js/lib/backup";
import { type Deleted, nothingDeleted } from "../js/lib/deleted";
import { newPin } from "../js/lib/pin";
import { readDoc } from "../js/lib/syncdoc";
import { exportData, idbDel, posChanged, type State, setOpts } from "../js/store";
import type { CatalogItem, Source } from "../js/types/catalog";
import type { ProfileData } from "../js/types/sync";
import { $, draw, html } from "../js/util";
import { invite } from "./account";
import { C } from "./ctx";
import {
  addHist,
  addSource,
  D,
  getPos,
  opt,
  reindex,
  S,
  setHidden,
  setHiddenItems,
  setPos,
  toggleFav,
} from "./data";
import { sessionReport, takeBackup } from "./maint";
import { cur, installProfiles, onSwitch, profiles, switchTo } from "./profiles";
import { changeProfile, dropProfile, follow } from "./profiles/who";
import {
  boxRestore,
  endOffer,
  forgetHist,
  forgetLocalMarks,
  forgetPos,
  installSync,
  resetSent,
  restoreSnapshot,
  revive,
  SY,
  snapshots,
  syncNow,
  syncStatus,
} from "./sync";
import { depth, keyed, popLayer, Screen, setBase } from "./ui";

/**
 * The address of the film v7 below. Positions are looked up by address and not by id, so the same
 * constant works on televisions whose ids differ.
 */
const FILM = "http://tv.test/movie/ann/secret/7.mkv";
/**
 * The provider account that a new television starts with. at() replaces the id, so two televisions
 * can know the same account under different source ids.
 */
const account: Source = { id: "a", kind: "xt", name: "", h: "http://tv.test", u: "ann", p: "secret", at: 0 };

/** The provider's catalogue, under the ids that its source has on a television. */
const catalogue = (s: string): CatalogItem[] => {
  // Source "a" has bare ids such as "x1"; any other has its id in front, as in "b:x1", and names
  // itself in `s`. Tests use this to see that marks are translated and not just copied.
  const item = (id: string, more: Partial<CatalogItem>): CatalogItem => ({
    ...{ id: s === "a" ? id : `${s}:${id}`, name: id, group: "Infos", logo: "", tvg: "" },
    ...(s !== "a" && { s }),
    ...more,
  });
  // x1 and x3 share the group "Infos" and x2 is alone in "Sport", so hiding "Sport" must leave x1
  // and x3. The number `x` doesn't depend on the source id: x3 appears in the account as
  // "L|tv.test|3".
  return [
    item("x1", { x: 1, url: "http://tv.test/live/ann/secret/1.ts" }),
    item("x2", { x: 2, url: "http://tv.test/live/ann/secret/2.ts", group: "Sport" }),
    item("x3", { x: 3, url: "http://tv.test/live/ann/secret/3.ts" }),
    item("v7", { vid: 7, type: "film", group: "Films", url: FILM }),
  ];
};

/**
 * Replaced for each test and also within some. Whoever needs the account must ask host() at that
 * moment, since a reference kept from before would go on talking to the old one.
 */
let google = new Account();
const host = () => google.host;

/** What each television of the house remembers. The page is one of them at a time. */
const homes = new Map<string, State>();
/**
 * Empty until the first at() of a test, which then has no television to store.
 */
let here = "";

/** Goes to a television; a new one has the provider as its source `s`. */
function at(name: string, s = "a"): void {
  // A shallow copy is enough, because S is emptied below key by key and its former lists and
  // objects pass to the copy untouched.
  if (here) homes.set(here, { ...S });
  here = name;
  // S is one object that the modules have imported, so it can't be replaced. Keys that the next
  // television lacks would otherwise stay behind from this one.
  for (const k of Object.keys(S)) Reflect.deleteProperty(S, k);
  // boxAsked and gboxAt are set as if the question about taking over another box and the
  // television's own backup were already settled. The test of that offer sets both to 0 to bring
  // them back.
  const fresh = {
    ...{ srcs: [{ ...account, id: s }], ch: catalogue(s), fav: [], lists: [], pos: {}, sp: {}, ren: {} },
    ...{
      tvh: [],
      tvHid: { live: [], film: [], serie: [] },
      tvHidK: [],
      hist: [],
      rem: [],
      ord: [],
      lock: [],
    },
    ...{ pin: "", lockAuto: true, tmdb: "", eu: "", pd: {}, stats: { ch: {}, day: {} }, trk: {} },
    profiles: [{ id: "p0", name: "Principal", color: "#ff8a3d", kids: false }],
    o: { merge: "off", mergeVod: false, syncSrcs: false, devName: name, boxAsked: 1, gboxAt: Date.now() },
  };
  // What a television remembers wins over `fresh`, so `s` counts on the first visit alone:
  // at("chambre") later still finds the ids of source "b".
  Object.assign(S, homes.get(name) ?? fresh);
  // S was changed behind the back of the modules. These calls renew what depends on it: the
  // positions, the index in D, and the note of what was already sent.
  posChanged();
  reindex();
  resetSent();
}

/** What the program begins by itself seconds later comes where a test lets time pass, not beside the runs of a slow one. */
const { setTimeout: begin } = globalThis;
// Delays under three seconds pass unchanged. Longer ones get 2147483647 ms, the largest that
// setTimeout takes and nearly 25 days; anything above would fire at once. Tests that want those
// timers put a fake clock in its place.
globalThis.setTimeout = ((f: () => void, ms = 0, ...args: []) =>
  begin(f, ms < 3000 ? ms : 2 ** 31 - 1, ...args)) as typeof setTimeout;

/** What the viewer types into the next question, and whose profile it stands over. */
const asked = { typed: null as string | null, by: "" };

/** What the account holds of a profile. */
const told = (id = "p0"): ProfileData => readDoc(google.text).accepted!.data[id]!;
/**
 * The message that the viewer sees, or an empty string while there is none.
 */
const said = () => read($("#toast"));

// Done once for the page, since the modules keep what is installed. Whatever differs from test to
// test is reached through `asked` and host().
beforeAll(() => {
  // Plays Android's input dialog and answers at once. The typed text serves one question; a second
  // one gets null unless the test sets it again.
  const prompt = (id: string) => {
    asked.by = cur().name;
    globalThis.__andPrompt(id, asked.typed);
    asked.typed = null;
  };
  // Has nothing but the prompt, which is all that these tests need of the Android side.
  globalThis.VynAndroid = { prompt } as unknown as typeof globalThis.VynAndroid;
  // The account of each test answers for itself.
  globalThis.gsync = Object.fromEntries(
    Object.keys(google.host).map((k) => [
      k,
      (...args: unknown[]) => (host() as Record<string, (...a: unknown[]) => unknown>)[k]!(...args),
    ]),
  );
  // From here on every change of profile starts a run by itself, through onSwitch below. Tests
  // that call switchTo() therefore often wait for SY.busy to end before they look at the account.
  installProfiles();
  installSync();
  onSwitch(() => void C.syncNow?.());
});
beforeEach(async () => {
  // The remote has rested from the beginning: a clock that a test stops goes on from there, and not from the last key.
  vi.useFakeTimers({ toFake: ["performance"] });
  // Notes a key press while the faked `performance` is in force, which the next line takes away
  // again.
  keyed();
  vi.useRealTimers();
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  // Takes away layers that the last test left open, down to the base screen. Several tests
  // recognise a question by a depth above 1.
  while (depth() > 1) popLayer();
  google = new Account();
  homes.clear();
  // Without this, at() would store the last test's S as one of the homes just cleared, and a
  // "salon" left that way would come back instead of a fresh one.
  here = "";
  // The kept documents lie in the browser's database and not in S, so they would survive into the
  // next test and spoil its count.
  await idbDel("gsnaps");
  // Renews SY.status from the new account, since the last test may have ended signed out.
  await syncStatus();
  at("salon");
});
// A run that is still going writes into S and the account, and the next test is about to replace
// both.
afterEach(() => vi.waitUntil(() => !SY.busy));

// Covers one mark of each usual kind, then a removal on the second television that must reach the
// first, and at last runs that have nothing to do.
test("what is done on one television is there on the other, under its own ids", async () => {
  toggleFav("x1");
  setPos(FILM, 600, 6000);
  setHidden("live", ["Sport"], true);
  S.lists = [{ id: "l1", name: "Soir", ids: ["x3"] }];
  S.ren = { x3: "Trois" };
  expect(await syncNow()).toBe(true);

  at("chambre", "b");
  // Made before the first run of this television, so its own favourite and the one from the
  // account have to be joined. The comparison sorts them, as their order isn't the point here.
  toggleFav("b:x3");
  expect(await syncNow()).toBe(true);
  expect([...S.fav].sort()).toEqual(["b:x1", "b:x3"]);
  expect([getPos(FILM)?.t, S.tvHid?.live, S.ren]).toEqual([600, ["Sport"], { "b:x3": "Trois" }]);
  expect(S.lists).toEqual([{ id: "l1", name: "Soir", ids: ["b:x3"] }]);
  expect(D.live.map((c) => c.id)).toEqual(["b:x1", "b:x3"]);
  // b:x1 arrived from the other television, so this toggle removes it. A mere union of both lists
  // would bring it back in the living room, where x3 alone is expected.
  toggleFav("b:x1");
  await syncNow();

  at("salon");
  await syncNow();
  expect(S.fav).toEqual(["x3"]);

  // Nobody has anything new to say.
  const { reads, writes } = google;
  // A run has to read in order to know, but it must not write without news: three reads, no write.
  // Otherwise televisions would keep waking each other.
  for (let i = 0; i < 3; i++) await syncNow();
  expect([google.reads - reads, google.writes - writes]).toEqual([3, 0]);
});

test("what is done while a source of the account is being loaded stays, also when the profile changes", async () => {
  const { h, p } = inject("provider").account;
  const family = ["p0", "p1"].map((id) => ({ id, name: id, color: "#3da9ff", kids: false }));
  // Has the id "a" like the source that the bedroom starts with, but another account behind it.
  // The bedroom must therefore take it under a new id, which turns out to be "b".
  const far: Source = { id: "a", kind: "xt", name: "Loin", h, u: "demo-tvwait-s30", p, at: 0 };
  Object.assign(S, { srcs: [far], ch: [] });
  void setOpts({ syncSrcs: true, gProfiles: family });
  toggleFav("x9");
  await syncNow();

  at("chambre");
  void setOpts({ syncSrcs: true });
  let switched: Promise<boolean> | undefined;
  // Acts in the middle of the run, when the sources change. stop() comes first, so that later
  // changes of the sources don't repeat the gestures.
  const stop = hear("sources", () => {
    stop();
    toggleFav("x1");
    setPos(FILM, 600, 6000);
    void setOpts({ gProfiles: family });
    switched = switchTo("p1");
    // Waits for the switch, so that x2 is marked in p1 while x1 and the position belong to p0.
    void switched.then(() => toggleFav("x2"));
  });
  expect(await syncNow()).toBe(true);
  expect(await switched).toBe(true);
  expect(S.srcs.map(({ id, u, p: word }) => [id, u, word])).toEqual([
    ["a", "ann", "secret"],
    ["b", far.u, p],
  ]);
  // catalogue() has three live channels, so more than three proves that those of the added source
  // were loaded too.
  expect(D.live.length).toBeGreaterThan(3);
  // Of the other profile nothing is here, and what was done in it is told all the same.
  expect([S.fav, getPos(FILM), told("p1").fav]).toEqual([["x2"], null, ["x2"]]);
  // The run began in p0 and ended with p1 in use. The marks of p0 must be in the account under p0
  // all the same, and the switch back below finds them here as well.
  expect(Object.keys(told().favAt!)).toContain("x1");
  expect(told().pos![FILM]?.t).toBe(600);
  await switchTo("p0");
  expect([S.fav.includes("x1"), getPos(FILM)?.t]).toEqual([true, 600]);
});

test.each(SILENT)("an account that holds %j takes nothing away", async (text) => {
  void setOpts({ syncSrcs: true });
  toggleFav("x1");
  addHist(D.byId.get("x2")!);
  setPos(FILM, 600, 6000);
  setHidden("live", ["Sport"], true);
  await setHiddenItems([D.byId.get("x3")!], true);
  Object.assign(S, {
    lock: ["Films"],
    lists: [{ id: "l1", name: "Soir", ids: ["x2"] }],
    ren: { x2: "Deux" },
  });
  const marks = () => [
    S.srcs.map(({ id, u, p }) => [id, u, p]),
    ...[S.ch.length, S.fav, S.tvh, S.tvHid, S.tvHidK, S.lock, S.lists, S.ren, getPos(FILM)?.t],
  ];
  // Cloned because marks() hands out the very lists of S, and a later change in place would alter
  // the expectation too.
  const before = structuredClone(marks());
  await syncNow();
  // 1 stands for the wish to take everything from the account. Even then a document that holds
  // nothing must not empty the television.
  for (const syncPull of [0, 1] as const) {
    google.text = text;
    void setOpts({ syncPull });
    // The second run reads what the first has written, so a loss that shows up one step later is
    // caught as well.
    for (let i = 0; i < 2; i++) expect([await syncNow(), marks()]).toEqual([true, before]);
    expect(told().fav).toEqual(["x1"]);
  }
});

test.each(CHANGES)(
  "after another %s, each title has its marks on all televisions",
  async (_, same, typed) => {
    // What a television remembers of deleted sources is kept outside S, so at() doesn't carry it
    // along and go() has to swap it itself.
    const memories = new Map<string, Deleted>();
    const house: House = {
      async go(device) {
        // Must come before at(), which changes `here`; otherwise the memory would be filed under
        // the wrong television.
        memories.set(here, await memory());
        at(device);
        hold(memories.get(device) ?? nothingDeleted());
        // A television seen before keeps its state. A new one goes on below and gives up the
        // source from at(), so that its sources come from the account or from type().
        if (memories.has(device)) return;
        Object.assign(S, { srcs: [], ch: [] });
        void setOpts({ syncSrcs: true });
        reindex();
      },
      // Passes the id of the source that is already there, so a changed address or login edits it.
      // On a television without sources the id is undefined.
      type: (more) => addSource({ ...ANN, ...more, id: S.srcs[0]?.id }),
      // Leaves one mark of every kind that marks() reads back: favourite, history, position,
      // hidden group, hidden title, list and new name.
      async mark() {
        toggleFav("x1");
        addHist(D.byId.get("x1")!);
        setPos(D.film[0]!.url!, 60, 90);
        setHidden("live", ["Une 3"], true);
        await setHiddenItems([D.byId.get("v2")!], true);
        Object.assign(S, { lists: [{ id: "l1", name: "Soir", ids: ["x2"] }], ren: { x2: "Deux" } });
      },
      sync: () => syncNow(),
      // What doesn't apply gives false, undefined or null in its place, so entries keep their
      // positions and two results can be compared one by one.
      marks: (c) => [
        S.fav.includes(c.id) && "liked",
        S.lists.some((l) => l.ids.includes(c.id)) && "listed",
        S.tvh!.includes(c.id) && "seen",
        S.ren[c.id],
        getPos(c.url ?? "")?.t,
        !D.vis.has(c.id) && "hidden",
      ],
    };
    await move(house, same, typed);
  },
);

// A run tries to write twice before it gives up. Four refusals therefore use up two whole runs:
// the silent one, which must show nothing, and the one asked for with `true`, which must tell the
// reason.
test("what the account refuses is told the next time, and only who asked hears of it", async () => {
  await syncNow();
  toggleFav("x1");
  google.refuses = 4;
  expect([await syncNow(), said(), SY.err]).toEqual([false, "", ""]);
  expect(await syncNow(true)).toBe(false);
  expect(said()).toBe("Synchronisation impossible : écriture refusée");
  // The file may have been gone: the second try makes a new one.
  google.refuses = 1;
  expect([await syncNow(), told().fav]).toEqual([true, ["x1"]]);

  google.down = "session expirée";
  google.signedIn = false;
  expect(await syncNow(true)).toBe(false);
  expect([said(), SY.status?.signedIn]).toEqual(["Synchronisation impossible : session expirée", false]);
  // By now the status says that nobody is signed in, so the message asks for a sign-in instead of
  // repeating the error.
  expect([await syncNow(true), said()]).toEqual([false, "Connectez d'abord votre compte Google"]);
});

test("a report of this television counts as sent once the account has it", async () => {
  await syncNow();
  // Both tries of the run that the report starts are refused. The toast then promises it for
  // later, and the next run has to deliver it and empty repOut.
  google.refuses = 2;
  void sessionReport();
  await vi.waitUntil(() => said()?.startsWith("Le rapport arrivera"));
  expect(await syncNow()).toBe(true);
  expect(readDoc(google.text).doc.reps).toMatchObject([{ title: "Rapport de la TV", devName: "salon" }]);
  expect(opt("repOut")).toEqual([]);
});

test("another account gets what all profiles of this television know", async () => {
  const person = (id: string) => ({ id, name: id, color: "#3da9ff", kids: false });
  void setOpts({ gProfiles: [person("p0"), person("p1")] });
  toggleFav("x1");
  await switchTo("p1");
  // The switch has started a run of its own. It must end with the old account before `google` is
  // replaced.
  await vi.waitUntil(() => !SY.busy);
  google = new Account();
  // Forgets what was sent, as all of that went to the former account. p0 isn't in use at this
  // point, so its favourite must come from the data set aside.
  resetSent();
  expect(await syncNow()).toBe(true);
  expect(told("p0").fav).toEqual(["x1"]);
});

// "Principal" is the name that a fresh television gives its first profile, so it counts as no
// name. A real name in the account wins, and so does a lock; without either, the name given on the
// joining television is kept.
test.each([
  ["who its first profile is", { name: "Papa", color: "#3da9ff", av: "🚀", lock: true }, "Papa"],
  ["the lock of one without a name", { name: "Principal", color: "#ff8a3d", lock: true }, "Principal"],
  ["the name that it has here, having none", { name: "Principal", color: "#ff8a3d" }, "Salon"],
])("a television that joins an account leaves it %s", async (_, first, name) => {
  const all = () => readDoc(google.text).accepted!.profiles.map((p) => [p.name, p.av, p.lock]);
  void setOpts({ gProfiles: [{ id: "p0", kids: false, ...first }] });
  await syncNow();
  at("chambre");
  // The new name is given while signed out, as on a television that was used before it joined.
  google.signedIn = false;
  await syncStatus();
  changeProfile(cur(), { name: "Salon" });
  google.signedIn = true;
  await syncStatus();
  await syncNow();
  // Fills in what a case leaves out, so one expectation serves all three.
  const { av, lock } = { av: undefined, lock: undefined, ...first };
  expect([all(), profiles().map((p) => [p.name, p.av, p.lock])]).toEqual([
    [[name, av, lock]],
    [[name, av, lock]],
  ]);
});

test("a session that ends takes back the wish to have everything from its account, and the viewer hears of it", async () => {
  await syncNow();
  // Sets the wish that syncPull stands for. When the session ends it must fall back to 0, or a
  // later sign-in, perhaps to another account, would replace what is here.
  forgetLocalMarks();
  google.down = "Session expirée : reconnectez-vous.";
  google.signedIn = false;
  expect([await syncNow(), opt("syncPull")]).toEqual([false, 0]);
  expect(said()).toContain("Session Google expirée : reconnectez-vous depuis « Compte »");
  // As the next start does.
  const invited = invite(() => false);
  await vi.waitUntil(() => depth() === 2);
  expect(read($("#layers"))).toContain("Reconnectez-vous à votre compte Google");
  await choose("Plus tard");
  await invited;
});

test("a profile that is removed on one television leaves the others, but for who uses it", async () => {
  const gProfiles = ["p0", "p1"].map((id) => ({ id, name: id, color: "#3da9ff", kids: false }));
  const names = () => profiles().map((p) => p.id);
  for (const home of ["salon", "chambre", "bureau"]) {
    at(home);
    void setOpts({ gProfiles });
    follow("p1");
    toggleFav("x1");
    await syncNow();
    // The office alone remains in p1, which makes it the television that still uses the profile.
    if (home !== "bureau") follow("p0");
  }
  at("salon");
  dropProfile("p1");
  await syncNow();
  // The account keeps two entries although one profile is left: the removed one stays listed
  // without data, and that is how the others learn of the removal.
  expect([names(), readDoc(google.text).accepted!.profiles.length, told("p1")]).toEqual([
    ["p0"],
    2,
    undefined,
  ]);
  at("chambre");
  await syncNow();
  expect([names(), S.tvPd]).toEqual([["p0"], {}]);
  at("bureau");
  await syncNow();
  // The profile in use stays here with its favourite, but the account doesn't get it back. Leaving
  // it for p0 is what finally removes it.
  expect([names(), S.fav, told("p1")]).toEqual([["p0", "p1"], ["x1"], undefined]);
  follow("p0");
  expect([names(), S.tvPd]).toEqual([["p0"], {}]);
});

test.each([
  ["Garder", ["p0", "Léa"], ["x1", "x2"]],
  ["Supprimer", ["p0"], undefined],
])("a profile that was removed elsewhere while it is used: « %s »", async (answer, people, fav) => {
  const family = ["p0", "p1"].map((id) => ({
    id,
    name: id === "p1" ? "Léa" : id,
    color: "#3da9ff",
    kids: false,
  }));
  for (const home of ["salon", "chambre"]) {
    at(home);
    void setOpts({ gProfiles: family });
    if (home === "chambre") follow("p1");
    toggleFav("x1");
    await syncNow();
  }
  at("salon");
  dropProfile("p1");
  await syncNow();
  at("chambre");
  await syncNow();
  await vi.waitFor(() => expect(said()).toContain("« Léa » a été supprimé sur un autre appareil"));
  // Done after the removal became known, so keeping the profile has to save this mark too.
  toggleFav("x2");
  // Not awaited yet, since the switch waits for the answer to the question that it opens.
  const switched = switchTo("p0");
  await vi.waitUntil(() => depth() > 1);
  await choose(answer);
  expect([await switched, cur().id]).toEqual([true, "p0"]);
  await vi.waitUntil(() => !SY.busy);
  await syncNow();
  at("salon");
  await syncNow();
  expect(profiles().map((p) => p.name)).toEqual(people);
  const [, kept] = profiles();
  // A kept profile comes back under a new id, because "p1" is noted as removed. After « Supprimer
  // » there is no second profile: `kept` is undefined, which gives false and undefined.
  expect([kept?.id === "p1", kept && [...told(kept.id).fav!].sort()]).toEqual([false, fav]);
});

test("a removed profile that its user keeps on two televisions is one, with what he did on both", async () => {
  const family = ["p0", "p1"].map((id) => ({ id, name: id, color: "#3da9ff", kids: false }));
  const used = ["chambre", "cuisine"];
  // All three learn of both profiles first; the living room stays in p0 so that it can remove p1.
  for (const home of ["salon", ...used]) {
    at(home);
    void setOpts({ gProfiles: family });
    if (home !== "salon") follow("p1");
    await syncNow();
  }
  at("salon");
  dropProfile("p1");
  await syncNow();
  for (const home of used) {
    at(home);
    await syncNow();
    // A different favourite on each television, so the result shows whether both were joined or
    // one replaced the other.
    toggleFav(home === "chambre" ? "x1" : "x2");
    // The second one finds it among the others, and takes it.
    const switched = switchTo(
      profiles().find((p) => p.id !== "p1" && (home === "chambre" || p.id !== "p0"))!.id,
    );
    await choose("Garder");
    await switched;
    await vi.waitUntil(() => !SY.busy);
    await syncNow();
  }
  expect([...S.fav].sort()).toEqual(["x1", "x2"]);
  at("salon");
  await syncNow();
  // "p1" is the name here: the kept profile has a new id but its old name. A third entry would
  // mean that each television had made its own.
  expect(profiles().map((p) => p.name)).toEqual(["p0", "p1"]);
});

test("a profile that an older version left here has nothing of the one in use", async () => {
  S.tvPd = { p1: { fav: ["x1"] } };
  S.lists = [{ id: "l1", name: "Soir", ids: ["x3"] }];
  setHidden("live", ["Sport"], true);
  // On and off again, which leaves a dated removal in the profile in use. Together with the list
  // and the hidden group, it is what must not leak into p1, where these fields are missing.
  for (let i = 0; i < 2; i++) toggleFav("x1");
  resetSent();
  await syncNow();
  const { fav, favDel, hidAt, lm } = told("p1");
  expect({ fav, favDel, hidAt, lm }).toEqual({ fav: ["x1"], favDel: {}, hidAt: {}, lm: {} });
});

test("the account hears all of a profile that came with the backup of who had none", async () => {
  const lists = [{ id: "l2", name: "À elle", ids: ["x3"] }];
  // The hidden channel is named by kind, provider and number, not by a local id. It is x3, the
  // same one that the list holds by id.
  const hidden = { tvHid: { live: ["Sport"] }, tvHidK: ["L|tv.test|3"] };
  S.tvPd = { p1: { fav: ["x1"], lists, ...hidden, o: { gDated: false } } };
  resetSent();
  await syncNow();
  // hidAt dates hidden things, `lm` the lists and `li` their entries, whose key joins the list id
  // and the channel. The date 1 loses against any real time, so later gestures win.
  const { hidAt, lm, li } = told("p1");
  // Older than whatever was done with an account.
  expect([hidAt, lm, li]).toEqual([
    { "G|live|Sport": 1, "C|L|tv.test|3": 1 },
    { l2: { n: "À elle", at: 1, del: 0 } },
    { "l2\u0001L|tv.test|3": [1, 1] },
  ]);
});

test("a version of before comes back on every television, and stays", async () => {
  toggleFav("x1");
  await syncNow();
  at("chambre", "b");
  // The first document that a television reads on a day is kept.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  await syncNow();
  // The document is put aside beside the run and not as part of it, so its end has to be waited
  // for. It holds x1 as favourite and nothing hidden.
  await vi.waitUntil(async () => (await snapshots()).length === 1);
  toggleFav("b:x1");
  toggleFav("b:x2");
  setHidden("live", ["Infos"], true);
  await syncNow();
  at("salon");
  await syncNow();
  // Makes sure that the later state had reached the living room, or the restoring below would
  // prove nothing.
  expect([S.fav, S.tvHid?.live]).toEqual([["x2"], ["Infos"]]);

  const [day] = await snapshots();
  expect(await restoreSnapshot(day!.at)).toBe(true);
  expect(said()).toContain("Synchronisé");
  // The bedroom is visited twice: its first run must not send back its newer marks, and the second
  // shows that the living room didn't either. at() needs no source here, as both are remembered.
  for (const [name, fav] of [
    ["chambre", "b:x1"],
    ["salon", "x1"],
    ["chambre", "b:x1"],
  ] as const) {
    at(name);
    await syncNow();
    expect([name, S.fav, S.tvHid?.live]).toEqual([name, [fav], []]);
  }
  // Two refusals use up both tries of a run, so the restoring must report failure. An unknown id
  // gives false as well instead of throwing.
  google.refuses = 2;
  expect(await restoreSnapshot(day!.at)).toBe(false);
  expect(await restoreSnapshot("d:unknown")).toBe(false);
  vi.useRealTimers();
});

test.each([
  ["of this television", (text: string) => takeBackup(readBackup(text)!, "")],
  ["in the account", () => boxRestore("box0")],
])("what a backup %s brings back stays, and what came since too", async (_, restore) => {
  // The clock runs on by itself, so waits still end, but the reload that the restoring plans can
  // be cancelled below before it tears down the page.
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  toggleFav("x1");
  setPos(FILM, 600, 6000);
  S.lists = [{ id: "l1", name: "Soir", ids: ["x1", "x3"] }];
  S.ren = { x3: "Trois" };
  await syncNow();
  const backup = exportData(true);
  // The same text also goes into the account, where boxRestore() finds it as "box0". Both cases
  // thus restore identical content.
  await host().boxPut(backup);

  // x1 goes and x2 comes. Afterwards both are expected: the backup revives x1 although its removal
  // is newer, and x2 was added since.
  toggleFav("x1");
  toggleFav("x2");
  forgetPos([FILM]);
  setHidden("live", ["Infos"], true);
  Object.assign(S, { lists: [{ id: "l2", name: "Matin", ids: ["x1"] }], ren: {} });
  await syncNow();
  await restore(backup);
  // The page would start anew.
  vi.clearAllTimers();
  vi.useRealTimers();
  // The bedroom is new and knows the result from the account alone, so it proves that the revived
  // marks were sent with dates that win. The hidden group of after the backup is shown again.
  for (const name of ["salon", "chambre"]) {
    at(name);
    await syncNow();
    expect([[...S.fav].sort(), getPos(FILM)?.t, S.tvHid?.live, S.ren]).toEqual([
      ["x1", "x2"],
      600,
      [],
      { x3: "Trois" },
    ]);
    expect(S.lists.map((l) => [l.name, l.ids]).sort()).toEqual([
      ["Matin", ["x1"]],
      ["Soir", ["x1", "x3"]],
    ]);
  }
});

test("a television with records of an earlier version takes a backup, and what it brings back stays", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  // That version noted no dates of channels, and left a profile without any options.
  Object.assign(S, { tvh: ["x1"], tvPd: { p1: { fav: ["x1"], tvh: ["x2"] } } });
  const backup = exportData(true);
  resetSent();
  await syncNow();
  // Removes the favourite of p1 after the backup was taken, so the account holds a dated removal
  // that the backup must overcome.
  follow("p1");
  toggleFav("x1");
  follow("p0");
  await syncNow();
  expect(told("p1").fav).toEqual([]);

  Object.assign(S, { tvh: ["x1"], tvPd: { p1: { tvh: ["x2"] } } });
  // The runs above may have noted dates since. Without this the television would no longer look
  // like one of the earlier version.
  Reflect.deleteProperty(S.o, "tvhT");
  await takeBackup(readBackup(backup)!, "");
  expect(S.tvh).toEqual(["x1"]);
  // The page would start anew.
  vi.clearAllTimers();
  vi.useRealTimers();
  resetSent();
  await syncNow();
  // Restoring alone isn't enough: the account has to take the favourite back as well, in spite of
  // the removal that it knew.
  expect(told("p1").fav).toEqual(["x1"]);
});

test.each([
  ["the account", () => syncNow(), "1234", "Principal"],
  ["another television's backup", () => boxRestore("box0"), null, "Zoé"],
])("a family's code comes from %s with a child's profile in front", async (_, bring, typed, name) => {
  // The restoring case plans a reload, which the fake clock holds back until it is cancelled.
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  Object.assign(asked, { typed, by: "" });
  const child = { id: "p1", name: "Zoé", color: "#3da9ff", kids: true };
  S.o = { ...S.o, gProfiles: [...S.profiles, child], gProfEd: ["p1"] };
  S.pin = await newPin("1234");
  await syncNow();
  // One backup serves the second case; the first takes the same profiles and code from the
  // synchronised document.
  await host().boxPut(exportData(true));

  at("chambre");
  await bring();
  await vi.waitUntil(() => cur().name === name);
  // Where a code is asked for, the question must stand over the child's profile, so that a
  // cancelled one leaves the child in front. Without a question `by` is empty and the name itself,
  // "Zoé", takes its place. The code must be the one of the living room.
  expect([asked.by || name, S.pin]).toEqual(["Zoé", homes.get("salon")!.pin]);
  // The page would start anew.
  vi.clearAllTimers();
  vi.useRealTimers();
});

test.each(["everything from the account", "an older version", "another account"])(
  "%s: wished at any pause of a run, that is what happens",
  async (wish) => {
    // One option, one hidden group and one list name make a state that is easy to recognise. All
    // three must come from the same state, so a mixture of two is noticed.
    const set = (skip: number, hidden: string, list: string) => {
      void setOpts({ skip });
      Object.assign(S, {
        tvHid: { live: [hidden], film: [], serie: [] },
        lists: [{ id: "l1", name: list, ids: ["x1"] }],
      });
    };
    const shown = () => [opt("skip"), S.tvHid!.live, S.lists.map((l) => l.name)];
    const bob = new Account();
    bob.email = "bob@example.org";
    // Bob's account gets a document of its own first, with a name that must never turn up in
    // Ann's.
    google = bob;
    await syncStatus();
    at("chez bob");
    S.ren = { x2: "De Bob" };
    await syncNow();

    const ann = (google = new Account());
    await syncStatus();
    at("salon");
    // The older version, with 15. It is copied into the account as "copy0" before the state with
    // 20 replaces it.
    set(15, "Sport", "Vieux");
    await syncNow();
    await host().bkPut(ann.text!);
    set(20, "Infos", "Films");
    await syncNow();
    // Both documents as they stand before the run under test, so each round can begin from the
    // same point.
    const texts = [ann.text, bob.text];
    at("chambre");
    await syncNow();
    // Not synchronised yet, so the run under test has something to write. The states are 15 in the
    // copy, 20 in the account and 30 on the television.
    set(30, "Sport", "Foot");
    const before = structuredClone({ ...S, ch: [] });
    const { writes } = ann;
    let late = false;

    // The run is repeated with the wish placed at one pause after another. before() has to undo
    // everything the last round changed: account, documents, number of writes, S and what depends
    // on it.
    await atEachPause({
      async before() {
        google = ann;
        await syncStatus();
        [ann.text, bob.text] = texts as [string, string];
        ann.writes = writes;
        Object.assign(S, structuredClone(before), { ch: catalogue("a") });
        reindex();
        resetSent();
      },
      run: () => syncNow(),
      async wish() {
        // Tells whether the run had already written the state with 30 when the wish came.
        late = ann.writes > writes;
        if (wish === "an older version") expect(await restoreSnapshot("d:copy0")).toBe(true);
        else if (wish === "another account") {
          google = bob;
          // Announces the other account as the real host does, then waits out the interrupted run
          // before starting one for Bob.
          bob.tell(true);
          await syncStatus();
          await vi.waitUntil(() => !SY.busy);
          await syncNow();
        } else {
          forgetLocalMarks();
          await syncNow(true);
        }
      },
      after() {
        // The copy wins at whatever pause it is asked for. With another account, neither document
        // may contain anything of the other house, and the television ends with Bob's names.
        // Taking everything gives 30 if that was written before the wish, and 20 otherwise.
        if (wish === "an older version") expect(shown()).toEqual([15, ["Sport"], ["Vieux"]]);
        else if (wish === "another account")
          expect([ann.text!.includes("De Bob"), bob.text!.includes("salon"), S.ren]).toEqual([
            ...[false, false],
            { x2: "De Bob" },
          ]);
        else expect(shown()).toEqual(late ? [30, ["Sport"], ["Foot"]] : [20, ["Infos"], ["Films"]]);
      },
    });
  },
);

test("a house with several televisions has one copy a week", async () => {
  toggleFav("x1");
  await syncNow();
  // Both are new televisions that meet the same account in the same week. The second finds the
  // copy already there, so a short real wait is needed to see that it adds none.
  for (const name of ["chambre", "cuisine"]) {
    at(name, "b");
    await syncNow();
    await vi.waitUntil(() => google.copies.length > 0);
    // Where it isn't needed, nothing tells that it was thought of.
    await new Promise((done) => setTimeout(done, 50));
  }
  expect(google.copies).toHaveLength(1);
});

test("taking everything from the account brings its lists and hidden things, and gives none of ours", async () => {
  // An empty account has nothing to give.
  S.lists = [{ id: "l1", name: "Soir", ids: ["x1"] }];
  setHidden("live", ["Sport"], true);
  forgetLocalMarks();
  await syncNow();
  // The wish must not wipe the television when the account is empty: the list and the hidden group
  // stay, and the account receives them.
  expect([S.lists.length, S.tvHid?.live, Object.keys(told().lm!)]).toEqual([1, ["Sport"], ["l1"]]);

  at("chambre", "b");
  S.lists = [{ id: "l2", name: "Matin", ids: ["b:x3"] }];
  setHidden("live", ["Infos"], true);
  forgetLocalMarks();
  // The first run fails while offline. Unlike an ended session, this must not cancel the wish, and
  // the next run carries it out.
  google.down = "hors connexion";
  await syncNow();
  google.down = "";
  await syncNow();
  expect(S.lists).toEqual([{ id: "l1", name: "Soir", ids: ["b:x1"] }]);
  // Neither the list l2 nor the hidden "Infos" may have reached the account, even though both
  // existed here before the wish.
  expect([S.tvHid?.live, Object.keys(told().lm!), told().hg]).toEqual([["Sport"], ["l1"], ["Sport"]]);
});

test("what was watched elsewhere is offered, and reports and the phone's way to a device reach the others", async () => {
  const url = "http://192.0.2.7:47832/?k=a1b2";
  // The living room can be reached by phone. The account must pass on its address and, as `k`, the
  // value from the query of that address.
  globalThis.appx = { remote: { info: async () => ({ on: true, urls: [url], token: "" }) } };
  addHist(S.ch[1]!);
  const report = { id: "r1", at: Date.now(), dev: "d", devName: "salon", title: "Rapport", text: "…" };
  void setOpts({ repOut: [report] });
  // Both tries fail, so the report must wait in repOut and leave it after the next run.
  google.refuses = 2;
  await syncNow();
  expect(opt("repOut")).toEqual([report]);
  await syncNow();
  const { devs, reps } = readDoc(google.text).doc;
  expect([devs![opt("devId")], reps, opt("repOut")]).toMatchObject([
    { name: "salon", kind: "tv", urls: [url], k: "a1b2" },
    [report],
    [],
  ]);

  at("chambre", "b");
  globalThis.appx = undefined;
  await syncNow();
  const offer = opt("lastFrom")!;
  // The offer, the history and the last channel are all under the ids of source "b".
  expect([offer.id, S.tvh, opt("tvLast")]).toEqual(["b:x2", ["b:x2"], "b:x2"]);
  // Once answered, an offer must stay answered as long as the other device has watched nothing
  // new.
  void setOpts({ lastFrom: { ...offer, done: true } });
  await syncNow();
  expect(opt("lastFrom")).toEqual({ ...offer, done: true });

  // The other device goes on with it: it is still what is offered.
  void setOpts({ lastFrom: offer });
  at("salon");
  addHist(S.ch[1]!);
  await syncNow();
  at("chambre");
  // Clears older messages, so that an empty text proves that renewing the open offer shows no
  // second one.
  $("#toast")!.replaceChildren();
  await syncNow();
  const { at: later } = opt("lastFrom")!;
  expect([later > offer.at, opt("tvhT")[offer.id], said()]).toEqual([true, later, ""]);

  at("salon");
  const backup = structuredClone({ ...S });
  // Forgetting on one television must empty the history on the other too, and its last channel
  // with it.
  forgetHist(["x2"], false);
  await syncNow();
  at("chambre");
  await syncNow();
  expect([S.tvh, opt("tvLast")]).toEqual([[], ""]);

  // A backup from before brings it back everywhere.
  at("salon");
  // revive() is given the state from before the backup was put in, and S already holds the new
  // one. From the two it can tell what has come back and must be sent as new.
  const before = { ...S };
  Object.assign(S, backup);
  revive(before);
  await syncNow();
  expect(S.tvh).toEqual(["x2"]);
  at("chambre");
  await syncNow();
  expect(S.tvh).toEqual(["b:x2"]);
});

/** Time passes when the test says so, and only then unless `shouldAdvanceTime`. */
const passingTime = (shouldAdvanceTime: boolean) =>
  vi.useFakeTimers({
    toFake: ["setTimeout", "clearTimeout", "setInterval", "Date", "performance"],
    shouldAdvanceTime,
  });

test("gestures are told by themselves, several in one run, once the remote rests", async () => {
  passingTime(false);
  toggleFav("x1");
  await vi.advanceTimersByTimeAsync(3000);
  toggleFav("x2");
  await vi.advanceTimersByTimeAsync(4500);
  globalThis.__tvKey("up", 0);
  await vi.advanceTimersByTimeAsync(1400);
  // 8.9 seconds after the first gesture nothing has been read: the second gesture and then the key
  // have each put the run off.
  expect([SY.busy, google.reads]).toEqual([false, 0]);
  await vi.waitUntil(async () => {
    await vi.advanceTimersByTimeAsync(100);
    // A single write has to carry both favourites, the newer one first.
    return google.writes === 1;
  });
  expect(told().fav).toEqual(["x2", "x1"]);
  vi.useRealTimers();
});

test("a new television is offered to become what the old one was, once", async () => {
  passingTime(true);
  // Moves the clock in steps of a second until a question is open, then takes the first answer, or
  // the second after "down". The title is read before the key closes the layer.
  const answer = async (key: "down" | "ok") => {
    await vi.waitUntil(async () => {
      await vi.advanceTimersByTimeAsync(1000);
      return depth() > 1;
    });
    const title = read($(".layer h2"));
    if (key === "down") globalThis.__tvKey("down", 0);
    globalThis.__tvKey("ok", 0);
    return title;
  };
  toggleFav("x1");
  // Turns on the backup and the question that at() normally holds back, on a television that
  // doesn't count as new.
  void setOpts({ tvTheme: "ocean", devId: "old", boxAsked: 0, gboxAt: 0 });
  await syncNow();
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitUntil(() => google.boxes.length === 1);
  // An old television is asked nothing, and what leaves it can't be read by everybody.
  expect([opt("boxAsked"), depth(), google.boxes[0]!.text.slice(0, 3)]).toEqual([1, 1, "g1:"]);

  at("sauvé", "b");
  // `inst` set to now makes the television a newly installed one, which is what the offer looks
  // for.
  void setOpts({ inst: Date.now(), devId: "phone", boxAsked: 0, gboxAt: 0 });
  await syncNow();
  await vi.waitUntil(() => depth() === 2);
  // A phone has brought a backup.
  endOffer();
  expect(depth()).toBe(1);

  // "ok" comes last because the expectations after the loop describe a television that accepted.
  for (const key of ["down", "ok"] as const) {
    at(`neuf ${key}`, "b");
    void setOpts({ inst: Date.now(), devId: key, boxAsked: 0, gboxAt: 0 });
    // A list that can't be fetched must not use up the single question: boxAsked stays 0, and the
    // next run asks.
    vi.spyOn(globalThis.gsync!, "boxList").mockRejectedValueOnce(new Error("HTTP 503"));
    await syncNow();
    await vi.advanceTimersByTimeAsync(5000);
    expect([opt("boxAsked"), depth()]).toEqual([0, 1]);
    await syncNow();
    expect(await answer(key)).toBe("Reprendre les réglages d'une autre box ?");
    await vi.waitUntil(() => depth() === 1);
    // Its own backup would have been the newest.
    expect(google.boxes).toHaveLength(1);
  }
  await vi.waitUntil(() => said()!.startsWith("Réglages repris"));
  // Favourites and theme are those of the old television, but the device keeps its own id;
  // otherwise two would pass for one.
  expect([S.fav, opt("tvTheme"), opt("devId"), opt("boxAsked")]).toEqual([["x1"], "ocean", "ok", 1]);
  expect(S.srcs).toMatchObject([{ id: "a", p: "secret", at: 0 }]);
  // The page would start anew.
  vi.clearAllTimers();
  vi.useRealTimers();
});

test("a new television that becomes an older one keeps the code that has come since, and the child in front", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  const child = { id: "p1", name: "Zoé", color: "#3da9ff", kids: true };
  S.o = { ...S.o, gProfiles: [...S.profiles, child], gProfEd: ["p1"] };
  // This backup is made before there is a code, so it holds the child's profile but no PIN.
  await host().boxPut(exportData(true));
  S.pin = await newPin("1234");
  await syncNow();
  const { pin } = S;

  at("chambre");
  await syncNow();
  await vi.waitUntil(() => cur().name === "Zoé");
  // Restoring must not replace the code by the lack of one in the older backup, nor bring the
  // adult's profile to the front.
  expect(await boxRestore("box0", true)).toBe(true);
  expect([cur().name, S.pin]).toEqual(["Zoé", pin]);
  // The page would start anew.
  vi.clearAllTimers();
  vi.useRealTimers();
});
