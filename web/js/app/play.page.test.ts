/*
 * Drives the real page on a test desktop and checks which item reaches which player. Starts in the
 * page end up in `loaded`, because `player.load` is replaced by a recorder; starts handed to the
 * phone end up in `requests`, through a fake `android` object. `beforeEach` stops playback,
 * refills the store and chooses the page's engine, so a test about the phone's player has to set
 * `andEngine` itself before it plays. Time is faked: delays pass when a test advances the clock,
 * and states or media events that a real stream would bring are set by hand.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { item as any, desktop, press, reset, show, texts } from "../../../test/desktop";
import { drawNow } from "../changes";
import { DEF_OPT, idbSetMany, S, setOpts } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import type { PlayerEvent, PlayerRequest, PlayItem } from "../types/playback";
import { $ } from "../util";
import { isDeadCh, markDead } from "./deadchannels";
import { start as detached, popOut } from "./detach";
import { itemFor, nextEpisode, play, playEp, setEpCtx, stopAll } from "./play";
import { watched } from "./samples";
import { setSleep, sleepMenu, sleepsAtEnd } from "./sleep";
import { st } from "./state";
import { player, V } from "./video";
import { numKey, zap, zapList } from "./zap";

/* What starts, what follows, and what is learnt of channels, in the page and in a phone's own player. */

const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem =>
  any(id, name, { url: `http://tv/live/u/p/${id.slice(1)}.ts`, ...more });
const source: Source = {
  id: "a",
  kind: "xt",
  h: "http://tv",
  u: "u",
  p: "p",
  on: true,
  name: "",
  url: "",
  at: 0,
};
const FILM = "http://tv/movie/u/p/9.mkv";
/**
 * Two qualities of one channel. Merging, the lighter version and the zap list treat them as a
 * pair, while the channels below stand alone.
 */
const UHD = item("x1", "Une 4K");
const FHD = item("x2", "Une FHD");
const TWO = item("x3", "Deux HD");
const THREE = item("x4", "Trois HD");
const FOUR = item("x5", "Quatre HD");
const film = item("v9", "Le Film (2020)", { type: "film", url: FILM });

/**
 * Never emptied between tests. `started()` is thus the latest start of the whole run, and a test
 * that counts starts has to note the length first.
 */
const loaded: { item: PlayItem; pos: number }[] = [];
const started = () => loaded.at(-1);
const today = () => new Date().toISOString().slice(0, 10);
/**
 * Files the number of failures under today's UTC date, with the other tallies empty.
 */
const failed = (times: number) => ({ t: Date.now(), d: { [today()]: times }, r: {}, c: {}, f: {}, m: {} });
/**
 * `configurable` lets a later call define the property again; without it the second call would
 * throw.
 */
const pay = (type: string) =>
  Object.defineProperty(navigator, "connection", { value: { type }, configurable: true });

beforeAll(async () => {
  globalThis.android = {
    env: () => ({}),
    // `requests` is declared further down. That works because the arrow reads it when called, long
    // after the module has been evaluated.
    play: (r: PlayerRequest) => requests.push(r),
    stop() {},
  } as unknown as typeof globalThis.android;
  await desktop();
  // Just these are faked. Promises, microtasks and animation frames run for real, so awaiting
  // `play` needs no advance of the clock.
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval", "setTimeout", "clearTimeout"] });
  // Keeps the one effect that the rest of the page reads, `player.item`, and notes the start
  // position. No state follows, so tests that need "playing" set it themselves.
  vi.spyOn(player, "load").mockImplementation((what, { pos = 0 } = {}) => {
    player.item = what;
    loaded.push({ item: what, pos });
  });
});

beforeEach(() => {
  // Comes before the reset: stopping saves the place of what plays, and would otherwise write the
  // last test's title into the fresh store.
  stopAll();
  const o = { ...DEF_OPT, andEngine: "web" } as const;
  reset({ srcs: [source], ch: [UHD, FHD, TWO, THREE, FOUR, film], o });
  pay("wifi");
  localStorage.removeItem("vyn-robday");
});

test("a channel comes with its other addresses, and with a large buffer after a bad day", () => {
  // The format of the entry comes first and the other one is `alt`. The 4K version adds just its
  // first address to `alts`.
  expect(itemFor(FHD)).toMatchObject({
    url: "http://tv/live/u/p/2.ts",
    alt: "http://tv/live/u/p/2.m3u8",
    alts: ["http://tv/live/u/p/1.ts"],
    robust: false,
  });
  Object.assign(S.o, { merge: "off" });
  expect(itemFor(FHD).alts).toEqual([]);
  // Three failures in a day are the threshold, and the option has to be on as well: two failures
  // with it, or three without it, leave the buffer as it is.
  for (const [times, adaptBuf, robust] of [
    [2, true, false],
    [3, true, true],
    [3, false, false],
  ] as const) {
    Object.assign(S.o, { adaptBuf });
    S.fl = { x2: failed(times) };
    expect(itemFor(FHD).robust, `${times} ${adaptBuf}`).toBe(robust);
  }
});

test("mobile data get the lighter version of a channel", async () => {
  pay("cellular");
  await play(UHD);
  // `liteOf` takes the best version ranked below 4K, here the Full HD one, and the toast names
  // that quality.
  expect(started()?.item.id).toBe("x2");
  expect(texts("#toasts > *")).toEqual(["Données mobiles : version Full HD pour économiser votre forfait"]);
});

// Columns: the case, what is remembered (`t` of `d` seconds), the position asked for, the expected
// start. With a length of 0 no end is known, so 100 stands. The 0 in the last row is a real
// request, since `play` falls back to the saved place for a missing `pos` alone.
test.each([
  ["its first seconds", { t: 8, d: 100 }, undefined, 0],
  ["its last seconds", { t: 100, d: 110 }, undefined, 0],
  ["an unknown length", { t: 100, d: 0 }, undefined, 100],
  ["a start that was asked for", { t: 100, d: 500 }, 0, 0],
])("a film goes on where it was left, but for %s", async (_, left, pos, expected) => {
  S.pos = { [FILM]: { ...left, at: Date.now() } };
  await play(film, { pos });
  expect(started()).toMatchObject({ item: { id: "v9", live: false, dur: left.d }, pos: expected });
});

test("zapping goes round the list, past channels out of service, and opens the last one only", async () => {
  await play(TWO);
  markDead("x4");
  const before = loaded.length;
  // From x3 the first zap skips x4 and aims at x5; the second counts on from there and wraps round
  // to x1.
  zap(1);
  zap(1);
  vi.advanceTimersByTime(379);
  expect(loaded.length).toBe(before);
  // The 380th millisecond opens the channel. The async form also lets the promises inside `play`
  // settle before the check.
  await vi.advanceTimersByTimeAsync(1);
  expect(loaded.slice(before).map((l) => l.item.id)).toEqual(["x1"]);
  // x5 was passed without being opened, so the previous channel is still x3.
  expect(st.prevCh?.id).toBe("x3");
});

test("zapping passes hidden categories by, also from a channel of theirs", async () => {
  S.hg = ["live|Loin"];
  show([TWO, ...[THREE, FOUR].map((c) => ({ ...c, group: "Loin" })), item("x6", "Cinq HD")]);
  const down = async () => {
    zap(1);
    await vi.advanceTimersByTimeAsync(380);
    return started()?.item.id;
  };
  await play(TWO);
  expect(await down()).toBe("x6");
  await play(S.ch[1]!);
  // x4 keeps its place in the list while it plays, although its category is hidden; x5 of the same
  // category is left out.
  expect(zapList(9).map((c) => c.id)).toEqual(["x3", "x4", "x6"]);
  expect(zapList(2).map((c) => c.id)).toEqual(["x3", "x4"]);
  expect(await down()).toBe("x6");
});

test("a refresh with a new password leads on from what plays, also for who holds it from before", async () => {
  await play(TWO);
  S.srcs = [{ ...source, p: "new" }];
  // Fresh copies under the same ids, as a refresh brings them. Their addresses still hold the old
  // password: the new one comes from the source, out of which `liveUrls` builds the pair.
  show(S.ch.map((c) => ({ ...c })));
  expect(player.item).toMatchObject({ url: "http://tv/live/u/new/3.ts", alt: "http://tv/live/u/new/3.m3u8" });
  // `TWO` is the object from before the refresh. `play` swaps it for the current entry with that
  // id, and the zap then goes on to x4.
  await play(TWO);
  zap(1);
  await vi.advanceTimersByTimeAsync(380);
  expect(started()?.item.id).toBe("x4");
});

test("a number that is being typed gives way to what is chosen meanwhile", async () => {
  await play(TWO);
  numKey(1);
  await play(THREE);
  await vi.advanceTimersByTimeAsync(1800);
  expect(started()?.item.id).toBe("x4");
});

test("the next episode is looked at once this one shows, where the account has a connection to spare", async () => {
  const prefetch = vi.fn(async () => {});
  globalThis.tx = { prefetch } as unknown as typeof globalThis.tx;
  const next = "http://tv/series/u/p/2.mkv";
  for (const maxConn of [0, 2, 3]) {
    Object.assign(S.o, { maxConn });
    // The context goes in right before `playEp`, which takes it over once the episode may play.
    setEpCtx({ series: film, list: [FILM, next].map((url) => ({ ...film, url })), i: 0 });
    playEp();
    await vi.waitFor(() => expect(player.item?.live).toBe(false));
    // Checked in every round before the picture shows. A call made for a limit of 0 or 2 would
    // fail here one round later, so the single call at the end belongs to 3.
    expect(prefetch).not.toHaveBeenCalled();
    player.setState("playing");
    player.setState("idle");
  }
  expect(prefetch.mock.calls).toEqual([[next]]);
  globalThis.tx = undefined;
});

test("an episode detached by an earlier page is where that window left it, unless more is known since", async () => {
  const url = "http://tv/series/u/p/1.mkv";
  const episode = { ...film, id: "e1", name: "La Série S1E1", url };
  const series = item("s7", "La Série", { type: "serie", url: undefined });
  await idbSetMany({ away: { c: episode, ep: { series, list: [episode], i: 0 }, who: S.prof } });
  const left = async (t: number, at: number) => {
    // What the detached window leaves behind: position, length and the time of the note, by which
    // older and newer places are told apart.
    localStorage.setItem("vynPopPos", JSON.stringify({ id: "e1", t, d: 600, at }));
    await detached();
    return S.pos[url];
  };
  const m = { id: "s7", n: episode.name, logo: film.logo };
  // The place is kept under the episode's address, while `m` points to the series and carries the
  // episode's name.
  expect(await left(90, 5000)).toEqual({ t: 90, d: 600, at: 5000, m });
  // Noted at 4000, before the 5000 already stored, so 90 stays.
  expect(await left(30, 4000)).toMatchObject({ t: 90 });
  S.prof = "other";
  // This note is newer, but the episode was detached under another profile, so it isn't taken
  // over.
  expect(await left(200, 6000)).toMatchObject({ t: 90 });
});

test("a replay is detached as it plays: from its second address, under the name that it has here", async () => {
  const popout = vi.fn(async () => true);
  vi.stubGlobal("appx", { popout });
  const [url, alt] = ["http://tv/timeshift/1.m3u8", "http://tv/timeshift/1.ts"];
  await play({ ...film, id: "x3@1", url, alt, name: "Deux HD – Midi News", replay: true });
  // Index 1 is the second address, the one that has to be handed over. It goes back to 0 before
  // the check because the player is shared by all tests.
  player.altIdx = 1;
  await popOut();
  player.altIdx = 0;
  expect(popout).toHaveBeenCalledWith(expect.objectContaining({ url: alt, name: "Deux HD – Midi News" }));
  vi.unstubAllGlobals();
});

test("what turns out to be a channel among the films keeps no place", async () => {
  S.pos[FILM] = { t: 300, d: 0, at: 1 };
  await play(film);
  // Set after the start, as it turns out during playback. Stopping then drops the saved place and
  // records the deletion with its time in `posDel`.
  player.item!.endless = true;
  stopAll();
  expect([S.pos, S.posDel]).toEqual([{}, { [FILM]: expect.any(Number) }]);
});

test("whoever zaps before a portal has told the other window's addresses keeps what he chose", async () => {
  const popout = vi.fn(async () => true);
  vi.stubGlobal("appx", { popout });
  await play(TWO);
  player.item!.relay = true;
  const answers: (() => void)[] = [];
  // Holds every answer back until the test releases it, which opens a gap for the zap between the
  // two addresses.
  vi.stubGlobal("__stkResolve", (url: string) => new Promise((done) => answers.push(() => done(url))));
  const out = popOut();
  answers[0]!();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  // Stands for the zap. When the second answer arrives, another item is in the player, so no
  // window may open and x4 has to stay.
  player.item = itemFor(THREE);
  answers[1]!();
  await out;
  expect(popout).not.toHaveBeenCalled();
  expect(player.item?.id).toBe("x4");
  vi.unstubAllGlobals();
});

test("the screen stays on while something plays, and not for a pause", async () => {
  const power = vi.fn(async () => {});
  // No media is loaded, so `paused` is faked, and it is changed before its event is sent, as in a
  // browser.
  const paused = vi.spyOn(V, "paused", "get").mockReturnValue(false);
  vi.stubGlobal("appx", { power });
  await play(film);
  player.setState("playing");
  paused.mockReturnValue(true);
  V.dispatchEvent(new Event("pause"));
  paused.mockReturnValue(false);
  V.dispatchEvent(new Event("play"));
  expect(power.mock.calls).toEqual([[true], [false], [true]]);
  vi.unstubAllGlobals();
  paused.mockRestore();
});

test("the sleep timer lowers the sound, stops, and gives the volume back", async () => {
  V.volume = 0.8;
  await play(TWO);
  setSleep(15);
  vi.advanceTimersByTime(15 * 60_000 - 15_000);
  // Halfway down with 15 seconds to go: 0.4 of 0.8, give or take 0.05.
  expect(V.volume).toBeCloseTo(0.4, 1);
  // One second past the end: the player is empty and the volume is back at 0.8.
  vi.advanceTimersByTime(16_000);
  expect([V.volume, player.item]).toEqual([0.8, null]);
});

test("the sleep timer is for this evening, and for the title at whose end it was set", async () => {
  await play(TWO);
  setSleep(15);
  // Moves the clock without running timers, like a device that slept for 20 hours. The next tick
  // finds the end long past and must leave the channel playing.
  vi.setSystemTime(Date.now() + 20 * 3_600_000);
  vi.advanceTimersByTime(1000);
  expect(player.item?.id).toBe(TWO.id);

  const series = { ...film, id: "s1" };
  const list = [1, 2, 3].map((n) => ({ ...film, url: `http://tv/series/u/p/${n}.mkv` }));
  // Sets the timer to the end of the first episode, runs `then`, and answers whether it is still
  // set. Stopping or playing another title clears it; going on to the next episode keeps it.
  const isSet = async (then: () => unknown) => {
    setEpCtx({ series, list, i: 0 });
    playEp();
    await vi.waitFor(() => expect(player.item?.url).toBe(list[0]!.url));
    sleepMenu();
    await vi.waitFor(() => press("À la fin du film / de l'épisode"));
    await then();
    return sleepsAtEnd();
  };
  expect(await isSet(stopAll)).toBe(false);
  expect(await isSet(() => play(film))).toBe(false);
  const next = async () => {
    nextEpisode();
    await vi.waitFor(() => expect(player.item?.url).toBe(list[1]!.url));
  };
  expect(await isSet(next)).toBe(true);
});

test("the sleep timer leaves the page open for what is planned", async () => {
  // Whoever sleeps hears nothing more, however long the host takes.
  const played: unknown[] = [];
  // Notes what is in the player at the moment of quitting: null shows that playback had ended by
  // then.
  const quit = async () => void played.push(player.item);
  globalThis.appx = { ...globalThis.appx, quit };
  Object.assign(S.o, { sleepAction: "quit" });
  const s = Date.now() + 3_600_000;
  const plan = { id: "p", cid: "x1", url: "", name: "Une", title: "Film", s, e: s + 1 };
  // Without a plan the page quits. With a recording an hour ahead it doesn't, so `played` holds
  // one entry after both rounds, while playback has stopped in either case.
  for (const sch of [[], [plan]]) {
    S.sch = sch;
    await play(TWO);
    setSleep(1);
    vi.advanceTimersByTime(61_000);
  }
  expect([played, player.item]).toEqual([[null], null]);
  expect(texts("#toasts > *").join()).toContain("un enregistrement est programmé");
});

test("options of the stream that change together start it again once", async () => {
  const again = vi.spyOn(player, "reconnect").mockImplementation(() => {});
  await play(TWO);
  setOpts({ quality: "720", surround: "5.1", skip: 20 });
  vi.advanceTimersByTime(1000);
  expect(again).toHaveBeenCalledOnce();
});

// A phone's own player

const requests: PlayerRequest[] = [];
/**
 * Speaks as the phone's player, through the hook that it calls in the page.
 */
const tell = (event: PlayerEvent) => globalThis.__andPl!(event);

test("the phone's player gets the channel, the list to zap through and the user's choices", async () => {
  Object.assign(S.o, { andEngine: "auto", stability: "low", osKey: "clé" });
  pay("cellular");
  await play(TWO);
  // "Une" counts once despite its two versions, which makes this channel number 2.
  expect(requests.at(-1)).toMatchObject({
    item: { id: "x3", live: true, num: "2" },
    stability: "latency",
    osKey: "clé",
    zapPre: false,
  });
  // The 4K version is replaced by the lighter one, which is listed once.
  expect(requests.at(-1)!.list.map((c) => c.id)).toEqual(["x2", "x3", "x4", "x5"]);
});

test("beside the list there is room for the picture only where the page shows it", async () => {
  const room = (event: string) => {
    V.dispatchEvent(new Event(event));
    drawNow();
    // An element that isn't displayed has no client rectangles.
    return $("#view")!.getClientRects().length > 0;
  };
  setOpts({ andEngine: "native" });
  await play(TWO);
  expect(room("emptied")).toBe(false);
  await play({ ...TWO, id: "r3", _r: true });
  expect(room("loadstart")).toBe(true);
});

test("what the phone's player tells is remembered", async () => {
  Object.assign(S.o, { andEngine: "auto" });
  await play(TWO);
  // Read before the zap, which writes a new value. The test doesn't move the fake clock in
  // between, yet the value has to grow.
  const { lastAt } = S.o;
  tell({ t: "zap", id: "x4" });
  expect([st.cur?.id, st.prevCh?.id, S.o.lastId, S.lastSeen?.n]).toEqual(["x4", "x3", "x4", "Trois HD"]);
  // The account's other devices take over the latest channel.
  expect(S.o.lastAt).toBeGreaterThan(lastAt!);
  tell({ t: "dead", id: "x4" });
  expect(isDeadCh(THREE)).toBe(true);
  tell({ t: "ok", id: "x4" });
  expect(isDeadCh(THREE)).toBe(false);
  tell({ t: "robust", id: "x3" });
  expect(itemFor(TWO).robust).toBe(true);

  await play(film);
  // A place counts from beyond 5 seconds: 4 is dropped, 6 is kept.
  tell({ t: "pos", url: FILM, pos: 4, dur: 600 });
  expect(S.pos[FILM]).toBeUndefined();
  tell({ t: "pos", url: FILM, pos: 6, dur: 600 });
  expect(S.pos[FILM]).toMatchObject({ t: 6, d: 600 });
  // It tells the last place when somebody else has taken over.
  const who = S.prof;
  S.prof = "other";
  tell({ t: "pos", url: FILM, pos: 60, dur: 600 });
  S.prof = who;
  expect(S.pos[FILM]).toMatchObject({ t: 6 });
  tell({ t: "closed" });
  expect([st.cur, globalThis.__andPlaying]).toEqual([null, false]);
});

test.each(["auto", "web"])(
  "the time before an episode is that of its series (engine: %s)",
  async (engine) => {
    const series = item("s7", "La Série", { type: "serie", url: undefined });
    reset({ srcs: [source], ch: [series], o: { ...S.o, andEngine: engine } as typeof S.o });
    setEpCtx({ series, list: [{ ...film, name: "S1E1", url: FILM }], i: 0 });
    playEp();
    await vi.waitFor(() => expect(st.cur?.url).toBe(FILM));
    // With the page's engine the state is set by hand, since the replaced `load` starts nothing.
    // In the other case it stays idle, and the time has to be counted for the phone's player.
    player.state = engine === "web" ? "playing" : "idle";
    watched();
    // The ten seconds go to the series and to its category, not to the id that `playEp` makes from
    // the episode's address.
    expect(S.stats.ch).toEqual({ s7: 10, "g:serie|Infos": 10 });
    stopAll();
    player.state = "idle";
    watched();
    // Nothing plays any more, so another sample adds nothing.
    expect(S.stats.ch["s7"]).toBe(10);
  },
);
