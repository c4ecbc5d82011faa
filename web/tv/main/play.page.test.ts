/*
 * Runs the television page's playback path from a key press to the host player's answers. The
 * install functions put commands on `C` and hooks such as `__andPl` on the global object; a test
 * starts a title through the former, reads the request that the fake `android.play` received, then
 * speaks as the player through the latter. `S`, `D`, `C`, `lockHook` and `REC` are shared by the
 * tests, and only part of them is reset in between. A test that replaces `S.ch` calls `reindex()`
 * before it plays, because titles are looked up by id in `D`. Some tests load from a test
 * provider, which `control` can slow down or make refuse.
 */
import { beforeEach, expect, inject, test, vi } from "vitest";
import "../../../test/tvshell";
import { remote } from "../../../test/provider/remote";
import type { CatalogItem, Source } from "../../js/types/catalog";
import type { Android } from "../../js/types/host";
import type { Picture, PlayerRequest } from "../../js/types/playback";
import type { SeriesInfo, SeriesMarks, SeriesProgress } from "../../js/types/series";
import { $, draw, html, sleep } from "../../js/util";
import { C } from "../ctx";
import { D, lockHook, noteHealth, refreshSource, reindex, S } from "../data";
import { REC } from "../rec";
import { back, Screen, setBase } from "../ui";
import { installHostPlayer } from "./hostplayer";
import { installPlay, resumeAt } from "./play";
import { installPreview } from "./preview";
import { installUpkeep } from "./upkeep";

const control = remote(inject("provider"));

const channel = (i: number): CatalogItem => ({
  id: `x${i}`,
  name: `Chaîne ${i}`,
  url: `http://tv.test/live/u/p/${i}.ts`,
  logo: "",
  group: "TV",
  tvg: "",
});
/**
 * Has no address of its own: `playEpisode` works out one for the episode and puts this name,
 * through `titleOf`, before the episode's.
 */
const series: CatalogItem = { ...channel(0), id: "s1", type: "serie", name: "Nora (2020)", url: "" };

const play = vi.fn<(request: PlayerRequest) => void>();
const stop = vi.fn();
/**
 * The latest request only, so a test keeps what it needs of an earlier one before the next start.
 * It throws when nothing has played since the mocks were cleared.
 */
const sent = () => play.mock.lastCall![0];

// What plays is module state and outlives a test, hence the `closed` event, which can be sent only
// once the hooks are installed. `S.ch`, `D.E`, `REC.on` and `lockHook` aren't reset here: a test
// sets the ones it needs and puts back what would disturb the next.
beforeEach(() => {
  vi.clearAllMocks();
  globalThis.android = { play, stop, env: () => ({}) } as unknown as Android;
  Object.assign(C, { changed: vi.fn(), details: vi.fn() });
  installPreview();
  installPlay();
  installHostPlayer();
  globalThis.__andPl!({ t: "closed" });
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  Object.assign(S, { pos: {}, sp: {} });
  Object.assign(S.o, { dead: {} });
});

test("a large category is sent around the chosen channel, without those that are out of service", () => {
  const all = Array.from({ length: 10_000 }, (_, i) => channel(i));
  // Both are reported as failing, yet x100 is also the channel chosen first, so that one request
  // shows the exception and the next shows the rule.
  for (const id of ["x9", "x9", "x100", "x100"]) noteHealth(id, false);
  const range = (i: number) => {
    C.playLive(all[i], all);
    const { list, item } = sent();
    expect(item.id).toBe(`x${i}`);
    // With x100 chosen only x9 is missing, so the first 4000 entries end at x4000 instead of
    // x3999. With x9500 chosen both are missing, and the window is pushed back from the end of the
    // list: the last 4000 entries run from x6000 to x9999.
    return [list.length, list[0]!.id, list.at(-1)!.id];
  };
  // The chosen one stays, whatever its health.
  expect(range(100)).toEqual([4000, "x0", "x4000"]);
  expect(range(9500)).toEqual([4000, "x6000", "x9999"]);
});

test("pictures are fetched ahead more slowly while something plays", () => {
  const imgPace = vi.fn(async (_: number) => {});
  vi.stubGlobal("appx", { imgPace });
  installUpkeep();
  C.playLive(channel(1), [channel(1)]);
  globalThis.__andPl!({ t: "closed" });
  // One call when the upkeep is installed with nothing playing, one when the channel starts, one
  // when the player closes.
  expect(imgPace.mock.calls).toEqual([[0], [1], [0]]);
  vi.unstubAllGlobals();
});

test("a channel started alone has its category around it; a recording leaves what it surely doesn't need", () => {
  S.ch = [channel(1), channel(2), { ...channel(3), group: "Ailleurs" }];
  reindex();
  const [x1, x2, x3] = S.ch;
  // The default list holds the channel alone, as a reminder or a search would start it. A list of
  // two or more replaces what the viewer came with.
  const listed = (list = [x2!]) => {
    C.playLive(x2, list);
    return sent().list.map(({ id }) => id);
  };
  expect(listed()).toEqual(["x1", "x2"]);
  // This list is also remembered for the cases below: they start x2 alone while it is already
  // playing, so `around` takes x3 and x2 again instead of the category.
  expect(listed([x3!, x2!])).toEqual(["x3", "x2"]);
  // `relayUrl` wants both the relay and a running recording of the channel; only then does
  // `around` drop the channels without room.
  vi.stubGlobal("rec", { relay: true });
  vi.stubGlobal("__andRecOn", (id: string) => REC.on.has(id));
  REC.on.set("x2", { id: "x2", file: "", start: 0, bytes: 1 });
  // The limit of the account, and what was learnt of a second stream.
  const cases = [
    [0, undefined, ["x2"]],
    [1, false, ["x2"]],
    [1, true, ["x3", "x2"]],
    [2, undefined, ["x3", "x2"]],
  ] as const;
  // The filter narrows what is sent, not what is remembered: after two cases with x2 alone, x3 is
  // back in the third. An unknown limit (0) with nothing learnt counts as no room. `__andRoom`
  // must agree with the list in each case.
  for (const [maxc, a, list] of cases) {
    S.srcs[0]!.info = { maxc } as NonNullable<(typeof S.srcs)[0]["info"]>;
    Object.assign(S.o, { dualOk: a === undefined ? {} : { a } });
    expect([listed(), globalThis.__andRoom("x1")]).toEqual([list, list.length > 1]);
  }
  expect(globalThis.__andRoom(x1!.id)).toBe(true);
  // The number of another channel leaves the recording as little as an arrow.
  S.srcs[0]!.info!.maxc = 1;
  Object.assign(S.o, { dualOk: {} });
  // The cases above have played several times; without this the next expectation would count them.
  play.mockClear();
  globalThis.__andPl!({ t: "num", n: 1 });
  expect(play).not.toHaveBeenCalled();
  // What no channel has is said inside the player: the page's own notices would cover its bar.
  const playerState = vi.fn();
  vi.stubGlobal("VynAndroid", { playerState });
  globalThis.__andPl!({ t: "num", n: 9999 });
  expect(playerState.mock.lastCall![0]).toContain("Aucune chaîne n° 9999");
  // Neither is reset before the next test, which would otherwise find x2 still being recorded.
  REC.on.clear();
  Object.assign(S.o, { dualOk: {} });
  vi.unstubAllGlobals();
});

test("zapping goes on through channels that a refresh has taken out, unless something is locked", () => {
  S.ch = [channel(1)];
  reindex();
  // x2 is in the list handed over but not in the catalogue, as after a refresh that dropped it.
  C.playLive(S.ch[0], [channel(1), channel(2)]);
  const { active } = lockHook;
  // The count of stops adds up over both rounds, so the unlocked one comes first: 0 stops, then 1.
  for (const locked of [false, true]) {
    lockHook.active = () => locked;
    globalThis.__andPl!({ t: "zap", id: "x2" });
    expect(stop).toHaveBeenCalledTimes(Number(locked));
  }
  lockHook.active = active;
});

test("the banner tells what is on where only the provider knows it, also after a zap", async () => {
  const { account, samples } = inject("provider");
  // `u` comes after the account's fields and replaces its user name, so that each run is a new
  // user to the provider.
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, ...account, u: `demo-banner${Date.now()}` }];
  S.ch = [1, 2].map((i) => ({ ...channel(i), x: samples.live + i }));
  reindex();
  // The programme comes from the provider some time after the start, so the hook is asked until it
  // has a title.
  const onAir = (id: string) => vi.waitFor(() => expect(globalThis.__andInfo!(id)?.nt).toBeTruthy());
  C.playLive(S.ch[0], S.ch);
  await onAir("x1");
  globalThis.__andPl!({ t: "zap", id: "x2" });
  await onAir("x2");
});

test("a film that the provider has moved plays from where its list says, once that is loaded again", async () => {
  const { account, samples } = inject("provider");
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, ...account, u: `demo-moved${Date.now()}` }];
  // The id has to be the one that the loaded list gives this film, since the new address is found
  // by id.
  const film = { ...channel(0), id: `v${samples.mp4}`, vid: samples.mp4, type: "film" as const };
  S.ch = [film];
  reindex();
  C.playVod(film);
  const before = sent().item.url;
  globalThis.__andPl!({ t: "renew" });
  await vi.waitUntil(() => sent().item.url !== before, { timeout: 20_000 });
  expect(sent().item).toMatchObject({ id: film.id, url: D.byId.get(film.id)!.url });
});

/** A playlist from this morning: the provider now knows its channels and films by other addresses. */
async function oldList(): Promise<{ u: string; src: Source; loads: () => Promise<number> }> {
  // Loads the real list first, so that ids and order are the provider's, and only then spoils the
  // addresses. A later load therefore finds the same channels with working links.
  const { account, playlist } = inject("provider");
  const u = `demo-s30-old${Date.now()}`;
  const url = `${playlist}?username=${u}&password=${account.p}`;
  const src: Source = { id: "a", kind: "m3u", name: "Salon", at: 0, on: true, url };
  S.srcs = [src];
  S.ch = [];
  reindex();
  await refreshSource(src);
  S.ch = S.ch.map((c, i) => ({ ...c, url: `http://tv.test/ancien/${i}` }));
  // Has to follow the load, which dates the source itself. The tests also watch this same object
  // for the new date or an error.
  src.at = Date.now() - 4 * 3_600_000;
  reindex();
  // Counts the requests for the playlist in the provider's log, less the one made just above.
  const loads = async () => (await control.asked(u)).filter((a) => a.path.includes("/liste.m3u")).length - 1;
  return { u, src, loads };
}
/** What the player tells every few seconds. */
const state = (picture: Picture) => globalThis.__andPl!({ t: "stat", picture });
const isOld = ({ url }: { url: string }) => url.includes("/ancien/");

test("a channel whose link has run out comes from its new one, as all do that follow it", async () => {
  const { loads } = await oldList();
  const [first, second] = D.live;
  C.playLive(first, D.live);
  state("plays");
  state("open");
  // Neither a picture that plays nor one still opening is a reason to load the list again.
  expect([await loads(), sent().list.every(isOld)]).toEqual([0, true]);
  const ids = sent().list.map(({ id }) => id);
  // The callback runs until it passes, so `cut` is told repeatedly, as by a player that reports
  // every few seconds. All these reports together may cause one load and one new start.
  await vi.waitFor(() => {
    state("cut");
    expect(play).toHaveBeenCalledTimes(2);
  });
  expect(sent().item).toMatchObject({ id: first!.id, url: D.byId.get(first!.id)!.url });
  expect(sent().list.map(({ id }) => id)).toEqual(ids);
  expect([...sent().list, sent().item].some(isOld)).toBe(false);
  // The new addresses went out with the second request: another cut doesn't load again, and a zap
  // to the next channel needs no third request.
  state("cut");
  globalThis.__andPl!({ t: "zap", id: second!.id });
  expect([play.mock.calls.length, await loads()]).toEqual([2, 1]);
});

test("a list that comes late disturbs nobody, and what is locked by then doesn't begin by itself", async () => {
  const { u, src } = await oldList();
  const [first, second, third] = D.live;
  C.playLive(first, D.live);
  // Set before the cut that asks for the list, and long enough for the zap to the second channel
  // to happen while it is on its way.
  await control.fail({ how: "slow", ms: 500, user: u });
  state("cut");
  globalThis.__andPl!({ t: "zap", id: second!.id });
  state("plays");
  // The source was dated four hours back, so a date within the last minute means that the load is
  // over.
  await vi.waitUntil(() => Date.now() - src.at < 60_000);
  state("plays");
  expect(play).toHaveBeenCalledOnce();
  // The player still holds the old address of the third channel, so this zap does need a new
  // request, and that one carries the whole list with new addresses.
  globalThis.__andPl!({ t: "zap", id: third!.id });
  expect([sent().item.id, isOld(sent().item), sent().list.some(isOld)]).toEqual([third!.id, false, false]);
  await control.heal(u);

  // The hook object is changed in place, so a copy of its fields is kept to restore them.
  const before = { ...lockHook };
  Object.assign(lockHook, { active: () => true, pin: () => true });
  S.lock = [third!.group];
  // Gives every channel yet another address, so that the cut has something new to start; only the
  // lock holds it back, and the same cut plays once the lock is gone.
  S.ch = S.ch.map((c) => ({ ...c, url: `${c.url}?neuf` }));
  reindex();
  state("cut");
  expect(play).toHaveBeenCalledTimes(2);
  S.lock = [];
  reindex();
  state("cut");
  expect(play).toHaveBeenCalledTimes(3);
  Object.assign(lockHook, before);
});

test("a list that can't be had isn't asked for again and again", async () => {
  const { u, src, loads } = await oldList();
  C.playLive(D.live[0], D.live);
  await control.fail({ how: "refuse", status: 403, user: u });
  state("cut");
  await vi.waitUntil(() => src.err);
  const asked = await loads();
  for (let i = 0; i < 3; i++) state("cut");
  // Leaves time for a request that shouldn't have been made to reach the provider's log.
  await sleep(200);
  expect([asked > 0, await loads(), play.mock.calls.length]).toEqual([true, asked, 1]);
  await control.heal(u);
});

test("a begun film goes on from its place under the address that its source gives it now", async () => {
  await oldList();
  const film = D.film[0]!;
  const before = film.url!;
  // Places are kept by address, so the new address has none of its own: the 1200 seconds must be
  // carried over from the old one.
  S.pos = { [before]: { t: 1200, d: 5400, at: 1 } };
  C.playVod(film, 1200);
  globalThis.__andPl!({ t: "renew" });
  await vi.waitUntil(() => sent().item.url !== before, { timeout: 20_000 });
  expect(sent()).toMatchObject({ pos: 1200, item: { id: film.id, url: D.byId.get(film.id)!.url } });
});

test("a choice among the programmes is the one that was read, though the next has begun since", () => {
  const hour = 3_600_000;
  const now = Date.now();
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true }];
  S.ch = [{ ...channel(1), tvg: "a", arch: 1 }];
  reindex();
  // Programme 12 runs from half an hour ago to half an hour from now. An hour later it is 13 that
  // is on, while row 0 must still mean what it meant when the list was read.
  const at = (i: number) => now + (i - 12.5) * hour;
  D.E = { a: Array.from({ length: 20 }, (_, i) => ({ s: at(i), e: at(i + 1), t: `Titre ${i}` })) };
  const [first] = globalThis.__andGuide("x1");
  // Only the date is faked; timers go on running.
  vi.useFakeTimers({ toFake: ["Date"], now: now + hour });
  expect([first!.slice(-7), globalThis.__andGuidePick("x1", 0)]).toEqual(["Titre 0", "Replay : Titre 0"]);
  vi.useRealTimers();
});

test("a second OK in the player's programmes takes back what the first did, not what was planned before", () => {
  S.ch = [{ ...channel(1), tvg: "a" }];
  reindex();
  const at = (hours: number) => Date.now() + hours * 3_600_000;
  D.E = {
    a: [
      { s: at(-1), e: at(1), t: "Jeu" },
      { s: at(1), e: at(2), t: "Film" },
    ],
  };
  let planned = false;
  C.isScheduled = () => planned;
  C.scheduleRec = () => (planned = true);
  C.unscheduleRec = () => void (planned = false);
  // The array is filled from left to right, so `planned` is read after the press has had its
  // effect. The text is cut before the colon, which leaves the verdict without the title.
  const press = () => [globalThis.__andGuidePick("x1", 1).split(" :")[0], planned];
  globalThis.__andGuide("x1");
  expect([press(), press(), press()]).toEqual([
    ["Enregistrement programmé", true],
    ["Programmation annulée", false],
    ["Enregistrement programmé", true],
  ]);
  // Opening the list again forgets whose plan it was: the film is now planned from before, and no
  // press may cancel it.
  globalThis.__andGuide("x1");
  expect([press(), press()]).toEqual(Array(2).fill(["Déjà programmé", true]));
  for (const k of ["isScheduled", "scheduleRec", "unscheduleRec"] as const) delete C[k];
});

/**
 * Ids join season and episode, so "21" is the first of season 2. A first episode's title merely
 * repeats its number and is left out of the name shown; "Le Retour" is kept.
 */
const season = (n: number, episodes: number) => ({
  n,
  eps: Array.from({ length: episodes }, (_, i) => ({
    id: `${n}${i + 1}`,
    s: n,
    n: i + 1,
    title: i ? "Le Retour" : `Épisode ${i + 1}`,
    url: `http://tv.test/series/${n}${i + 1}`,
  })),
});
/**
 * Season 0 holds extras and stands last, so that a series which simply ran on through the list
 * would wrongly enter it after S2 E2.
 */
const info: SeriesInfo = { info: {}, seasons: [season(1, 2), season(2, 2), season(0, 2)] };

// Each row gives the episode remembered, the seconds seen out of 100, and the expected place as
// indexes plus seconds: [1, 0, 40] is the first episode of the second season, at 40 s. At 95 an
// episode counts as seen and the next one starts, or the last one again from its beginning.
test.each([
  ["nothing was seen", undefined, 0, [0, 0, 0]],
  ["an episode was left", { id: "12" }, 40, [0, 1, 40]],
  ["a season was finished", { id: "12" }, 95, [1, 0, 0]],
  ["the last episode was finished", { id: "22" }, 95, [1, 1, 0]],
  ["the provider gave new numbers", { id: "old", s: 2 }, 0, [1, 0, 0]],
  ["the provider replaced the file", { id: "replaced", s: 2, n: 2 }, 40, [1, 1, 40]],
  ["the episode is gone", { id: "gone", s: 2, n: 9 }, 40, [1, 0, 0]],
  ["another device sent no numbers", { id: "21", s: 0, n: 0 }, 40, [1, 0, 40]],
])("a series goes on: %s", (_, ep, t, where) => {
  const url = ep ? `http://tv.test/series/${ep.id}` : "";
  if (t) S.pos[url] = { t, d: 100, at: 1 };
  const mark: SeriesProgress | undefined = ep && { ep: { ...ep, url }, at: 1 };
  // Also fills in the mark it is given: an episode known by id alone receives its season and
  // number from `info`.
  expect(resumeAt(info, mark)).toEqual(where);
  // A record of another device is completed.
  if (mark) expect(mark.ep.s).toBeGreaterThan(0);
});

test("a sheet that was opened before a new password plays from the new address", () => {
  const film = (p: string): CatalogItem => ({
    ...channel(7),
    type: "film",
    url: `http://tv.test/movie/u/${p}/7.mp4`,
  });
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h: "http://tv.test", u: "u", p: "new" }];
  S.ch = [film("new")];
  reindex();
  // Both films have the id x7, and `playVod` takes the catalogue's entry over the one it is
  // handed.
  C.playVod(film("old"));
  expect(sent().item.url).toBe(film("new").url);
  // `playEpisode` writes the address it builds into the episode, so it gets a copy and the shared
  // `info` stays as it was.
  C.playEpisode(series, structuredClone(info), 0, 1);
  expect(sent().item.url).toBe("http://tv.test/series/u/new/12");
});

test("episodes that come late play once, and not when the viewer went back or watches something else", async () => {
  draw(document.body, html`<div id="base"></div><div id="layers"></div>`);
  setBase(new Screen($("#base")!));
  const { account, samples } = inject("provider");
  const u = `demo-late-episodes${Date.now()}`;
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, ...account, u }];
  // Longer than the 300 ms after which waiting is shown, so the first series does bring up the
  // notice that Back closes.
  await control.fail({ how: "slow", ms: 700, user: u });
  // Presses twice with the same object, which is how the second press is recognised and ignored.
  // Each series has its own number at the provider and so needs its own request.
  const begin = (n: number) => {
    const c = { ...series, id: `s${n}`, sid: String(samples.series + n) };
    C.resumeSeries(c);
    C.resumeSeries(c);
  };
  const waiting = () => $(".busy:not([inert])");
  // `n` counts the finished requests of the whole test: 1, 2, 3 for six presses. The pause lets
  // the page deal with the answer before anything is expected of it.
  const answers = async (n: number) => {
    await expect.poll(async () => (await control.asked(u)).filter((a) => a.end).length).toBe(n);
    await sleep(100);
  };
  begin(1);
  await vi.waitFor(() => expect(waiting()).toBeTruthy());
  back();
  expect(waiting()).toBeNull();
  await answers(1);
  expect([waiting(), play.mock.calls.length]).toEqual([null, 0]);

  begin(2);
  // Starting the channel ends the wait for the series, whose answer then finds nobody waiting.
  C.playLive(channel(1));
  await answers(2);
  expect(play).toHaveBeenCalledOnce();
  globalThis.__andPl!({ t: "closed" });

  begin(3);
  await answers(3);
  expect([play.mock.calls.length, sent().item.type, waiting()]).toEqual([2, "serie", null]);
  await control.heal(u);
});

test("the player's events move a series on to its end, and each position belongs to the series", () => {
  const tell = globalThis.__andPl!;
  // The clock of the television that played the episode before is ahead.
  const at = Date.now() + 300_000;
  S.sp = { s1: { ep: info.seasons[0]!.eps[0]!, at } };
  C.playEpisode(series, info, 0, 1, 12.7);
  // The new mark must be later than the one from the fast clock, or the older episode would still
  // count as the latest.
  expect((S.sp as SeriesMarks)["s1"]!.at).toBeGreaterThan(at);
  expect(sent()).toMatchObject({ pos: 12, hasNext: true, item: { name: "Nora – S1 E2 · Le Retour" } });
  // Kept aside because `sent()` moves on to the next episode, while the events below still concern
  // this one.
  const { url } = sent().item;
  tell({ t: "pos", url, pos: 4, dur: 100 });
  // Four seconds in is too little to be remembered; 50 is stored, together with the id of the
  // series.
  expect(S.pos[url]).toBeUndefined();
  tell({ t: "pos", url, pos: 50, dur: 100 });
  expect(S.pos[url]).toMatchObject({ t: 50, d: 100, sid: "s1" });
  // The account brings another profile under the picture.
  const { gProf } = S.o;
  Object.assign(S.o, { gProf: "child" });
  // Told while another profile is active, so it is stored for neither: the place stays at 50.
  tell({ t: "pos", url, pos: 70, dur: 100 });
  Object.assign(S.o, { gProf });
  expect(S.pos[url]).toMatchObject({ t: 50 });

  tell({ t: "ended", url });
  // The end is stored as the full length, 100, and the first episode of the next season starts
  // without a stop in between.
  expect(S.pos[url]).toMatchObject({ t: 100 });
  expect(sent().item).toMatchObject({ id: "s1:21", name: "Nora – S2 E1" });
  tell({ t: "next" });
  // S2 E2 is the last, since the extras don't follow it; its end therefore stops the player.
  expect(sent()).toMatchObject({ hasNext: false, item: { id: "s1:22" } });
  expect(stop).not.toHaveBeenCalled();
  tell({ t: "ended", url: sent().item.url });
  expect(stop).toHaveBeenCalledOnce();
  tell({ t: "closed" });
  expect(C.isPlaying()).toBe(false);
});

test("what turns out to be a channel among the films keeps no place", () => {
  const url = "http://tv.test/flux/1.m3u8";
  // A place left from when the address passed for a film; it has to be gone after `endless`, and
  // closing mustn't bring it back.
  S.pos[url] = { t: 300, d: 0, at: 1 };
  C.playVod({ ...channel(0), id: "c1", type: "film", url });
  globalThis.__andPl!({ t: "endless", url });
  globalThis.__andPl!({ t: "closed" });
  expect(S.pos[url]).toBeUndefined();
});
