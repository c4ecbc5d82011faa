/*
 * Checks the television's catalogue index, personal data, replay addresses and search through what
 * `./data` exports. A test fills the shared state `S`, has the index rebuilt from `S.ch`, and then
 * reads the result from the equally shared `D` or asks a function that works on it. Options,
 * hidden categories and locks are read while the index is built, so a test sets them before it
 * shows its items, or rebuilds afterwards. The state is set back before each test, because `S`,
 * `D` and `lockHook` outlive it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NAMES, TYPED } from "../../test/typed";
import { asIs } from "../js/lib/translate";
import { DAY } from "../js/lib/units";
import type { CatalogItem } from "../js/types/catalog";
import {
  addHist,
  begunAs,
  byNumber,
  catLabel,
  continueList,
  D,
  favs,
  groupLabel,
  groupNamed,
  hiddenItems,
  isDead,
  lockHook,
  moveGroup,
  nameOf,
  newKeys,
  noteHealth,
  recentLive,
  reindex,
  replayUrl,
  S,
  search,
  setHidden,
  setHiddenItems,
  setPos,
  titleOf,
  toggleFav,
  warmSearch,
  zapFrom,
} from "./data";
import { indexAhead } from "./data/catalog";
import { progressOf } from "./main/play";

const H = "http://tv.test";

/**
 * The id is the name, so tests can use a name wherever an id is asked for. Without a `type` the
 * item counts as a live channel.
 */
const item = (name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: name,
  name,
  logo: "",
  group: "TV",
  tvg: "",
  ...more,
});
/**
 * The password is part of the address but not of the id: the same film with another password keeps
 * its id and changes its `url`.
 */
const film = (vid: number, name: string, password = "p"): CatalogItem =>
  item(name, {
    id: `v${vid}`,
    vid,
    type: "film",
    group: "Films",
    url: `${H}/movie/u/${password}/${vid}.mp4`,
  });

/**
 * `buildIndex` hears what `reindex` tells, so `D` already holds these items when this returns.
 */
function show(...items: CatalogItem[]): void {
  S.ch = items;
  reindex();
}
const names = (items: readonly CatalogItem[]) => items.map((c) => c.name);

// The one source is switched on, and items without an `s` count as its own. Lock and PIN are off,
// and versions are merged.
beforeEach(() => {
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h: H, u: "u", p: "p" }];
  Object.assign(S, { fav: [], tvh: [], pos: {}, sp: {}, ren: {}, ord: [], lock: [], otit: {} });
  Object.assign(S, { tvHid: { live: [], film: [], serie: [] }, tvHidK: [] });
  Object.assign(S.o, { merge: "hide", sdHide: false, mergeVod: true, prefQuality: "best" });
  Object.assign(S.o, { tvAdult: false, kidsMode: false, epgOffset: 0, dead: {}, gGrenK: {} });
  Object.assign(lockHook, { pin: () => false, active: () => false });
});
// A faked clock or a leftover `android` would reach into the next test: `lowMem` is asked of it at
// each build.
afterEach(() => {
  vi.useRealTimers();
  globalThis.android = undefined;
});

// The index

test.each([
  ["the best version", {}, ["TF1 4K", "Arte"]],
  ["all versions", { merge: "show" }, ["TF1 SD", "TF1 FHD", "TF1 4K", "Arte"]],
  ["all versions but SD", { merge: "show", sdHide: true }, ["TF1 FHD", "TF1 4K", "Arte"]],
  ["the version that the user prefers", { prefQuality: "fhd" }, ["TF1 FHD", "Arte"]],
])("of a channel that exists several times, %s can be listed", (_, options, want) => {
  // Set before `show`, because the options decide what the build sifts out.
  Object.assign(S.o, options);
  show(...["TF1 SD", "TF1 FHD", "TF1 4K", "Arte"].map((name) => item(name)));
  expect(names(D.live)).toEqual(want);
  // Whatever is listed, the first TF1 knows the two other versions. With SD left out, TF1 FHD
  // still has both SD and 4K beside it.
  expect(D.live.find((c) => c.name.startsWith("TF1"))!._dups).toHaveLength(2);
  // `vis` also holds versions that stand behind another, so TF1 FHD is in it even when only TF1 4K
  // is listed.
  expect(D.vis.has("TF1 FHD")).toBe(true);
});

test("a version stands in only where it is shown itself, and never for what the user marked", async () => {
  Object.assign(S.o, { sdHide: true });
  const groups = () => D.groupsAll.live.map((g) => [g.name, ...names(g.items)]);
  // Two versions of one film in two categories: v0 is the 4K one, v1 the HD one.
  const dune = ["FR | 4K", "FR | Films"].map((group, i) => ({
    ...film(i, `Dune ${i ? "HD" : "4K"}`),
    group,
  }));
  show(item("TF1 HD", { group: "FR | HD" }), item("TF1 SD", { group: "FR | TNT" }), item("M6"), ...dune);
  // The favourite is the SD version, which the lists leave out in favour of TF1 HD. It must still
  // come back as itself.
  toggleFav("TF1 SD");
  expect([names(D.all), names(favs())]).toEqual([["TF1 HD", "M6", "Dune 4K"], ["TF1 SD"]]);
  // With `sdHide` on, both ways of merging leave TF1 SD out of the lists, and `front` leads from
  // it to TF1 HD.
  for (const merge of ["hide", "show"]) {
    Object.assign(S.o, { merge });
    reindex();
    expect([names(D.live), names(favs()), D.front.get("TF1 SD")?.name]).toEqual([
      ["TF1 HD", "M6"],
      ["TF1 SD"],
      "TF1 HD",
    ]);
  }
  // Needs no wait of its own: both calls share one pending sifting, and awaiting the second covers
  // the first.
  void setHidden("live", ["FR | HD"], true);
  await setHidden("film", ["FR | 4K"], true);
  // Items of hidden categories are set aside before versions are compared. TF1 HD therefore no
  // longer replaces TF1 SD, which is listed despite `sdHide`, and the HD film takes over from the
  // 4K one.
  expect(names(D.all)).toEqual(["TF1 SD", "M6", "Dune HD"]);
  // `groupsAll` keeps the hidden category with its own channel in it, so that it can still be
  // offered for showing again.
  expect(groups()).toEqual([
    ["FR | HD", "TF1 HD"],
    ["FR | TNT", "TF1 SD"],
    ["TV", "M6"],
  ]);
});

test("who chose a version zaps on from the channel that it stands for", () => {
  show(...["Arte", "TF1 SD", "TF1 FHD", "TF1 4K", "M6"].map((name) => item(name)));
  // TF1 SD is listed as TF1 4K. The category is Arte, TF1 4K, M6, and the chosen version takes the
  // place of the listed one.
  expect(names(zapFrom(S.ch[1]!))).toEqual(["Arte", "TF1 SD", "M6"]);
});

test("a small box lists Full HD before 4K, for channels only", () => {
  // Little memory lowers the quality cap for channels; `bestVod` asks for its cap without it.
  globalThis.android = { env: () => ({ lowMem: true }) } as typeof globalThis.android;
  show(item("TF1 4K"), item("TF1 FHD"), film(1, "Dune 4K (2021)"), film(2, "Dune FHD (2021)"));
  expect(names(D.all)).toEqual(["TF1 FHD", "Dune 4K (2021)"]);
  // The address of a version behind another leads to the film that is listed: that of v2 gives v1.
  expect(D.byUrl.get(`${H}/movie/u/p/2.mp4`)!.id).toBe("v1");
});

test("hiding leaves the other channels their numbers", async () => {
  const [un, deux, quatre] = [
    item("Un", { x: 1 }),
    item("Deux", { x: 2 }),
    item("Quatre", { x: 4, num: 40 }),
  ];
  // The heading takes no number, so Deux is still 2. Quatre has a `num` of its own, which goes
  // before its place in the list.
  show(un, item("#### SPORT ####"), deux, quatre);
  await setHiddenItems([un], true);
  expect(names(D.all)).toEqual(["Deux", "Quatre"]);
  // Numbers are given before hidden items are taken out. Number 1 answers nothing now, instead of
  // passing to Deux.
  expect([byNumber(1), byNumber(2), byNumber(40)]).toEqual([null, deux, quatre]);
  expect(hiddenItems()).toEqual([un]);
  await setHiddenItems([un], false);
  expect(byNumber(1)).toBe(un);
});

test("what the user hides or locks while a new catalogue is indexed counts in both", async () => {
  show(item("Un"), item("Deux", { group: "Sport" }));
  const next = [...S.ch, item("Trois", { group: "Réservé" }), item("Quatre")];
  // Deliberately not awaited: the category is hidden while this index is still being made.
  // `indexAhead` compares its result with the present state and builds again until both agree.
  const indexed = indexAhead(next);
  await setHidden("live", ["Sport"], true);
  expect(names(D.all)).toEqual(["Un"]);
  await indexed;
  // The lock closes after the index was made ahead, so that one no longer fits and `reindex` has
  // to sift again.
  Object.assign(lockHook, { pin: () => true, active: () => true });
  S.lock = ["Réservé"];
  S.ch = next;
  reindex();
  // `full` keeps Deux, which the user hid, but not Trois, which the lock holds back.
  expect([names(D.all), names(D.full)]).toEqual([
    ["Un", "Quatre"],
    ["Un", "Deux", "Quatre"],
  ]);
});

test.each<[string, { pin?: boolean; active?: boolean; tvAdult?: boolean }, string[]]>([
  ["without a PIN", {}, ["Info", "Privée"]],
  [
    "without a PIN, when the user wants them",
    { tvAdult: true },
    ["Info", "Privée", "Nuit", "XXX TV", "Dorcel"],
  ],
  ["behind a closed lock", { pin: true, active: true }, ["Info"]],
  ["behind an open lock", { pin: true }, ["Info", "Privée", "Nuit", "XXX TV", "Dorcel"]],
])("adult and locked categories %s", (_, { pin = false, active = false, tvAdult = false }, want) => {
  // With a PIN, the closed lock decides about adult items; without one, `tvAdult` does. `S.lock`
  // counts only behind a closed lock, which is why Privée is listed when there is no PIN.
  Object.assign(lockHook, { pin: () => pin, active: () => active });
  Object.assign(S.o, { tvAdult: tvAdult });
  S.lock = ["Réservé"];
  // A source that is switched off: its channel must be missing from `full` in all four cases.
  S.srcs.push({ id: "b", kind: "m3u", name: "", at: 0, on: false });
  show(
    item("Info"),
    item("Privée", { group: "Réservé" }),
    item("Nuit", { group: "ADULTES" }),
    item("XXX TV"),
    item("Dorcel", { adult: 1 }),
    item("Éteinte", { s: "b" }),
  );
  expect(names(D.full)).toEqual(want);
  // `byId` is filled before sources and locks are looked at, so it has all six items.
  expect(D.byId.size).toBe(6);
});

test("a channel keeps its number whatever is locked or for children", () => {
  S.srcs.push({ id: "b", kind: "m3u", name: "", at: 0, on: false });
  S.lock = ["Réservé"];
  Object.assign(lockHook, { pin: () => true, active: () => true });
  // Neither the channel of the switched-off source nor the heading is counted. That makes Privée
  // 1, XXX 2, Sport 3 and Gulli 4.
  show(
    item("Éteinte", { s: "b" }),
    item("--- FRANCE ---"),
    item("Privée", { group: "Réservé" }),
    item("XXX"),
    item("Sport"),
    item("Gulli"),
  );
  const numbers = () => D.live.map((c) => `${c.name} ${c._n}`);
  // The lock takes out numbers 1 and 2, and the others don't move up.
  expect(numbers()).toEqual(["Sport 3", "Gulli 4"]);
  Object.assign(S.o, { kidsMode: true });
  reindex();
  expect(numbers()).toEqual(["Gulli 4"]);
  Object.assign(S.o, { kidsMode: false });
  Object.assign(lockHook, { active: () => false });
  reindex();
  expect(numbers()).toEqual(["Privée 1", "XXX 2", "Sport 3", "Gulli 4"]);
});

test("categories are moved and hidden by type", async () => {
  const groups = () => D.groups.live.map((g) => g.name);
  show(...["Un", "Deux", "Trois"].map((group) => item(group, { group })), film(1, "Dune"));
  // One category of another type and one that no item has: moving live categories must leave both
  // where they are.
  S.ord = ["Films", "Absente"];
  moveGroup("live", "Un", "last");
  expect(groups()).toEqual(["Deux", "Trois", "Un"]);
  // Deux is already the first one shown, so this changes nothing. The next call puts Un before
  // Trois.
  moveGroup("live", "Deux", -1);
  moveGroup("live", "Un", -1);
  expect(groups()).toEqual(["Deux", "Un", "Trois"]);
  expect(S.ord).toEqual(["Films", "Absente", "Deux", "Un", "Trois"]);
  await setHidden("live", ["Un"], true);
  expect(groups()).toEqual(["Deux", "Trois"]);
  expect(names(D.all)).toEqual(["Deux", "Trois", "Dune"]);
  expect(D.groupsAll.live).toHaveLength(3);
  // Un is hidden and stands between the two. A step goes past the next category that is shown, so
  // Trois lands before Deux at once.
  moveGroup("live", "Trois", -1);
  expect(groups()).toEqual(["Trois", "Deux"]);
  moveGroup("live", "Trois", 1);
  expect(groups()).toEqual(["Deux", "Trois"]);
  // What is locked keeps its place, too.
  S.lock = ["Deux"];
  // With Deux locked, Trois is the first one shown and can't move up. Once the lock opens, Deux is
  // found in its old place before it.
  Object.assign(lockHook, { pin: () => true, active: () => true });
  await setHidden("live", ["Un"], false);
  moveGroup("live", "Trois", -1);
  Object.assign(lockHook, { active: () => false });
  reindex();
  expect(groups()).toEqual(["Deux", "Trois", "Un"]);
});

test("a stored catalogue follows once names are read otherwise", async () => {
  // These items bring marks that were worked out earlier: `_sp` is 0 on a heading, and two
  // different channels share one `_dk`.
  const heading = item("█ █ █ DE HEVC █ █ █", { _sp: 0 });
  const old = (name: string) => item(name, { _dk: "|sports|", _dkn: `${name}\u0001TV\u0001` });
  show(heading, old("Sports (Arizona)"), old("Sports (Detroit)"));
  expect(names(D.live)).toHaveLength(2);
  // Once the keys are made anew, the heading is gone from the list and both channels stand in it
  // by themselves.
  await newKeys(() => false);
  expect(names(D.live)).toEqual(["Sports (Arizona)", "Sports (Detroit)"]);
});

test("names are shown without what providers add", () => {
  const dune = film(1, "FR - Dune (2021)");
  show(dune, ...["Info", "Sport", "Ciné"].map((g) => item(g, { group: `PREMIUM | ${g}` })));
  expect([nameOf(dune), titleOf(dune)]).toEqual(["Dune (2021)", "Dune"]);
  // The year goes, whether in brackets, between bars or after a dash; 2049 belongs to the title
  // and stays.
  const others = ["Blade Runner 2049 (2017)", "Oak | 2025 | 5.5", "Marées - 2019"];
  expect(others.map((name) => titleOf(film(2, name)))).toEqual(["Blade Runner 2049", "Oak", "Marées"]);
  expect(["|FR| Films", "VIP ║ [be] Sport", "║ "].map(groupLabel)).toEqual([
    "FR · Films",
    "be · Sport",
    "Sans catégorie",
  ]);
  expect(catLabel("live", "PREMIUM | Sport")).toBe("Sport");
  expect(groupNamed(item("Une", { group: "PREMIUM | Sport" }))).toBe(asIs("Sport"));
  S.ren = { v1: "La dune" };
  // A category is renamed under the provider's full name, prefix included, and the new name is
  // shown without any prefix.
  Object.assign(S.o, { gGrenK: { "PREMIUM | Sport": ["Matchs", 1] } });
  expect([nameOf(dune), catLabel("live", "PREMIUM | Sport"), groupLabel("PREMIUM | Sport")]).toEqual([
    "La dune",
    "Matchs",
    "Matchs",
  ]);
  // Two that took each other's names.
  Object.assign(S.o, { gGrenK: { Sport: ["Ciné", 1], Ciné: ["Sport", 1] } });
  // A new name must be applied once. Followed further, Sport would become Ciné and then Sport
  // again.
  expect(["Sport", "Ciné"].map((group) => groupNamed(item("Une", { group })))).toEqual(
    ["Ciné", "Sport"].map(asIs),
  );
});

// Personal data

test("favourites and recent channels: the last one first, and only what can be seen", () => {
  const channels = Array.from({ length: 32 }, (_, i) => item(`c${i}`));
  show(...channels);
  // 31 channels for a list that keeps 30: c0 falls out. Watching c5 again moves it to the front
  // without a second entry.
  for (const c of channels.slice(0, 31)) addHist(c);
  addHist(channels[5]!);
  expect(names(recentLive()).slice(0, 3)).toEqual(["c5", "c30", "c29"]);
  expect(S.tvh).toHaveLength(30);
  // The times are kept for the same ids as the list, so what falls out of one leaves the other.
  expect(Object.keys(S.o.tvhT!).sort()).toEqual([...S.tvh!].sort());

  // An id that no channel has can be marked as well; `favs` merely doesn't list it.
  expect([toggleFav("c1"), toggleFav("c2"), toggleFav("gone")]).toEqual([true, true, true]);
  expect(names(favs())).toEqual(["c2", "c1"]);
  expect(toggleFav("c2")).toBe(false);
  // The removal has a time of its own, not earlier than that of the marking.
  expect(S.o.gFavDel!.c2).toBeGreaterThanOrEqual(S.o.gFavAt!.c2!);
});

test("a position keeps the length known before, and 400 are kept", () => {
  const watched = vi.fn();
  addEventListener("vyn:watched", watched, { once: true });
  // The store is full before the test begins, and `old0` is its oldest entry.
  for (let i = 0; i < 400; i++) S.pos[`old${i}`] = { t: 60, d: 0, at: i };
  setPos("film", 60.4, 1000, { sid: "s1" });
  // No length is given, so the 1000 from the call before still counts. 899 of 1000 is not yet
  // watched, 900 is.
  setPos("film", 899);
  expect(watched).not.toHaveBeenCalled();
  setPos("film", 900.2);
  expect(watched).toHaveBeenCalledOnce();
  expect(S.pos.film).toEqual({ t: 900, d: 1000, at: expect.any(Number) });
  // The film is the 401st entry, and the oldest one makes room for it.
  expect([Object.keys(S.pos).length, "old0" in S.pos, "old1" in S.pos]).toEqual([400, false, true]);
});

test("a channel that fails twice within two weeks is out of service for two weeks", () => {
  // Only the date is faked; real timers go on running.
  vi.useFakeTimers({ toFake: ["Date"] });
  const fails = (days: number) => {
    vi.setSystemTime(days * DAY);
    noteHealth("c", false);
    return isDead("c");
  };
  // The failure on day 120 comes 20 days after the first and counts as a new first one. Day 121
  // follows within two weeks and makes it the second.
  expect([fails(100), fails(120), fails(121)]).toEqual([false, false, true]);
  // 14.1 days after the failure on day 121, the channel is back in service.
  vi.setSystemTime(135.1 * DAY);
  expect(isDead("c")).toBe(false);
  // Day 136 is 15 days after the last failure, so it takes another one on day 137 to put the
  // channel out. A single success then clears the entry.
  expect(fails(136)).toBe(false);
  fails(137);
  noteHealth("c", true);
  expect(S.o.dead).toEqual({});
});

test("what was begun can be gone on with, until it is over or forgotten", () => {
  const series = item("Série", { id: "s5", type: "serie", sid: 5 });
  const ep = { id: "51", url: `${H}/series/u/p/51.mp4`, s: 1, n: 2, title: "Deux" };
  // A provider who is gone had another series under the number.
  const other = item("Autre", { id: "s6", type: "serie", sid: 6 });
  const gone = { ...ep, url: "http://gone.test/series/x/y/61.mp4" };
  show(...["Dune", "Alien", "Brazil", "Cube"].map((name, i) => film(i, name)), series, other);
  const left = (i: number, t: number, days = 0) => {
    S.pos[`${H}/movie/u/p/${i}.mp4`] = { t, d: 1000, at: Date.now() - days * DAY };
  };
  // Only the first of these four can be gone on with: the second was barely begun at 20 seconds,
  // the third is over at 950 of 1000, and the last is 91 days old.
  left(0, 500, 1);
  left(1, 20);
  left(2, 950);
  left(3, 500, 91);
  // The episode marked for s6 has an address on a host that no source uses, so its mark must not
  // be taken for the series that now has that id.
  S.sp = { s5: { ep, at: Date.now() }, s6: { ep: gone, at: Date.now() } };
  // The latest comes first: the series was marked just now, Dune a day ago.
  expect(continueList().map((e) => [e.c.name, e.ep?.n])).toEqual([
    ["Série", 2],
    ["Dune", undefined],
  ]);
  // The episode in progress is over, so the series leaves the list.
  setPos(ep.url, 950, 1000, { sid: "s5" });
  expect(names(continueList().map((e) => e.c))).toEqual(["Dune"]);
});

test("a series begun in one version goes on in the one that stands in front", () => {
  const version = (sid: number, name: string) => item(name, { id: `s${sid}`, type: "serie", sid });
  // The higher the episode, the later it was watched: episode 2 half a second ago, episode 1 a
  // whole second ago.
  const begun = (sid: number, n: number) => ({
    ep: { id: `${sid}${n}`, url: `${H}/series/u/p/${sid}${n}.mp4`, s: 1, n },
    at: Date.now() - 1000 / n,
  });
  show(version(5, "Dark VOSTFR (2017)"), version(6, "Dark VF (2017)"));
  const [front] = D.serie;
  S.sp = { s5: begun(5, 2), s6: begun(6, 1) };
  // The card is that of s6, the version in front, but the episode is the one watched last, which
  // was marked under s5.
  expect(continueList().map(({ c, ep }) => [c.id, ep?.n])).toEqual([["s6", 2]]);
  // `begunAs` names the ids of both versions, since each has a mark of its own.
  expect([progressOf(front!)?.ep.n, begunAs([front!]).series]).toEqual([2, ["s5", "s6"]]);
});

test("a series that was begun with an older login goes on where its card says, and stays away once it is over", () => {
  const mark = (user: string, n: number, at: number) => {
    const ep = { id: `5${n}`, url: `${H}/series/${user}/p/5${n}.mp4`, s: 1, n };
    return { ep, at };
  };
  // The same server under another source id and user: the series is now `b:s5`, while the older
  // mark stands under `s5`.
  S.srcs = [{ ...S.srcs[0]!, id: "b", u: "new" }];
  const series = item("Série", { id: "b:s5", s: "b", type: "serie", sid: 5 });
  show(series);
  const now = Date.now();
  const goesOn = () => [continueList().map(({ ep }) => ep?.n), progressOf(series)?.ep.n];
  S.sp = { s5: mark("u", 2, now - 5) };
  expect(goesOn()).toEqual([[2], 2]);
  // It was begun with both.
  S.sp["b:s5"] = mark("new", 1, now - 9);
  // The mark under the present id is older, 9 ms against 5, so episode 2 of the old login still
  // leads.
  expect(goesOn()).toEqual([[2], 2]);
  // Now the present login has the latest mark, and its episode is over at 990 of 1000. The older
  // mark under `s5` must not bring the series back.
  S.sp["b:s5"] = mark("new", 3, now);
  setPos(`${H}/series/new/p/53.mp4`, 990, 1000, { sid: "b:s5" });
  expect(goesOn()).toEqual([[], 3]);
});

test("after a new password, watching goes on at the new address", () => {
  const begun = `${H}/movie/u/first/7.mp4`;
  // The position stays under the first password's address throughout, so the second round has to
  // find it across two changes.
  S.pos = { [begun]: { t: 500, d: 1000, at: Date.now() } };
  let before: CatalogItem[] = [];
  for (const password of ["second", "third"]) {
    S.srcs[0]!.p = password;
    // Another subscription has another film under the number.
    const other = { ...film(7, "Cube"), id: "b:v7", url: "http://other.test/movie/x/y/7.mp4" };
    // The film on the other host has the same number and must not inherit the position.
    show(other, film(7, "Dune", password), film(8, "Alien", password));
    expect(continueList().map((e) => e.c.url)).toEqual([`${H}/movie/u/${password}/7.mp4`]);
    // A card may be older than the lists.
    expect(begunAs(before).urls).toEqual(before.length ? [begun] : []);
    // These cards hold the address of this round. The next round asks with them after the password
    // has changed again, and still has to find the first address.
    before = continueList().map((e) => e.c);
  }
});

test("a past programme is asked at the hour that was shown, by the provider's clock", () => {
  // 20:30 UTC on 31 January is 21:30 in Brussels, which is the hour in the address. The
  // `epgOffset` of 2 doesn't move it.
  const s = Date.UTC(2026, 0, 31, 20, 30);
  S.srcs[0]!.tz = "Europe/Brussels";
  Object.assign(S.o, { epgOffset: 2 });
  // The one-hour programme is asked for with 65 minutes, five more than it lasts.
  expect(replayUrl(item("Un", { x: 9 }), { t: "Film", s, e: s + 3_600_000 })).toEqual([
    `${H}/timeshift/u/p/65/2026-01-31:21-30/9.ts`,
    `${H}/timeshift/u/p/65/2026-01-31:21-30/9.m3u8`,
  ]);
  // Without an `x` there is no number to ask the provider for, hence no address.
  expect(replayUrl(item("Deux"), { t: "Film", s, e: s + 3_600_000 })).toBeNull();
});

// Search

test("the search lists the closest names first, then what has another original title", () => {
  S.ren = { x: "Matrix" };
  // The original title is found by the name in lower case, not by the id, which is `v4` here.
  S.otit = { quatre: ["The Matrix Club", 1] } as typeof S.otit;
  show(
    item("Matrix TV"),
    item("Chaîne", { id: "x" }),
    film(1, "Animatrix"),
    film(2, "Matrix 10"),
    film(3, "Matrix 2"),
    film(4, "Quatre"),
  );
  const found = search("matrix");
  // The renamed channel is found under the user's name, and an exact match goes before a longer
  // name.
  expect(names(found.live)).toEqual(["Chaîne", "Matrix TV"]);
  // Numbers in names are compared as numbers, so 2 comes before 10 although it was added later. A
  // match inside a word follows, then one in the original title.
  expect(names(found.film)).toEqual(["Matrix 2", "Matrix 10", "Animatrix", "Quatre"]);
  expect(names(search("matrix", 2).film)).toHaveLength(2);
  // Nothing is left to search for once the punctuation is gone, which gives empty lists rather
  // than the whole catalogue.
  expect(search(" !! ")).toEqual({ live: [], film: [], serie: [] });
});

test.each(TYPED)(
  "$typed finds $first first, whether the names were made ready or not",
  async ({ typed, first }) => {
    show(...NAMES.map((name) => item(name)));
    // Where few fit, typing errors are forgiven.
    const best = () => search(typed, 8).live.map(nameOf)[0];
    // Asked before and after `warmSearch`: making names ready may change the speed, not the
    // answer.
    if (first) expect(best()).toBe(first);
    await warmSearch(async () => {});
    if (first) expect(best()).toBe(first);
  },
);

test("a mistyped name is found only when few names fit as typed", () => {
  // "filadelfia" fits six films as typed, so Philadelphia is left out. "filadelphia" fits none of
  // them as typed, and the search then forgives the spelling.
  show(film(0, "Philadelphia"), ...Array.from({ length: 6 }, (_, i) => film(i + 1, `Filadelfia ${i}`)));
  expect(search("filadelfia").film).toHaveLength(6);
  expect(names(search("filadelphia").film)).toContain("Philadelphia");
});
