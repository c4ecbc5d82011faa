/*
 * Runs the check that stands before a playback against a fake host: the lock, the bedtime, a
 * child's daily minutes and the age of a title. The host's `prompt` writes each question into
 * `asked` and answers it with `code`, while `playerState` collects notices in `notes`. Each test
 * begins as the child p0 with nothing playing and no limit set, then sets what it needs in `S` and
 * `S.o`; a changed list calls for `reindex()`. `play` only records that the gate let a picture
 * through.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import { choose } from "../../../test/choose";
import "../../css/tv.css";
import { isPaused } from "../../common/playing/hostplayer";
import { tell } from "../../js/changes";
import { addMinute, usedToday } from "../../js/lib/kids";
import { newPin } from "../../js/lib/pin";
import { recordingAt } from "../../js/lib/streams";
import { SECOND } from "../../js/lib/units";
import type { CatalogItem } from "../../js/types/catalog";
import type { Android, HostResponse } from "../../js/types/host";
import { $, draw, html } from "../../js/util";
import { C } from "../ctx";
import { opt, reindex, S, setPos } from "../data";
import { kids } from "../profiles";
import { popLayer, Screen, setBase } from "../ui";
import { installGate, screenTime } from "./gate";
import { installHostPlayer } from "./hostplayer";
import { installPlay } from "./play";
import { setPlaying } from "./state";

const film: CatalogItem = {
  ...{ id: "f", type: "film", name: "Le Phare (2019)", group: "Drames" },
  ...{ logo: "", tvg: "", url: "http://tv.test/f" },
};
const asked: string[] = [];
const notes: string[] = [];
/**
 * Empties the playing state as a closed player would. `makeRoom` waits for that, and without it
 * would sit out its 1500 ms each time. `clearAllMocks` forgets the calls but keeps this body.
 */
const stop = vi.fn(() => setPlaying(null));
const play = vi.fn();
let code: string | null;

beforeAll(() => {
  globalThis.android = { stop, env: () => ({}) } as unknown as Android;
  globalThis.VynAndroid = {
    playerState: (json: string) => notes.push(JSON.parse(json).msg),
    prompt(id: string, json: string) {
      asked.push(JSON.parse(json).label);
      setTimeout(() => globalThis.__andPrompt(id, code));
    },
  } as unknown as typeof globalThis.VynAndroid;
  installGate();
});
beforeEach(async () => {
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  popLayer();
  vi.clearAllMocks();
  asked.length = notes.length = 0;
  code = "2580";
  setPlaying(null);
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [film];
  S.pin = await newPin("2580");
  S.tmdb = "key";
  const people = [
    { id: "p0", name: "Léa", color: "#3da9ff", kids: true },
    { id: "p1", name: "Papa", color: "#ff8a3d" },
  ];
  // Zero for `kidsMin` and `kidsAge` sets no limit, so a child's film plays unless a test sets
  // one. Used minutes, granted ones and learnt ages are emptied, or they would carry over.
  Object.assign(S.o, {
    gProfiles: people,
    gProf: "p0",
    kidsMin: 0,
    kidsAge: 0,
    st: {},
    stBonus: {},
    ageC: {},
  });
  reindex();
});

/** So many seconds go by, and then the shell asks for the time again. */
function pass(seconds: number): unknown {
  // The first call reads the real time and the second a `Date` moved ahead, so the difference gets
  // counted. Only `Date` is faked: the prompt's timer and the gate's waits run on. The promise
  // goes back unawaited, since at the end of the time it stays open until somebody answers the
  // dialog.
  void screenTime();
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + seconds * SECOND });
  const over = screenTime();
  vi.useRealTimers();
  return over;
}

const json = (body: unknown): HostResponse => ({ ok: true, status: 200, body: JSON.stringify(body) });
const down: HostResponse = { ok: false, status: 0, body: "" };
const rated = (certification: string) => [
  json({ results: [{ id: 7 }] }),
  json({ results: [{ iso_3166_1: "FR", release_dates: [{ certification }] }] }),
];

// With a limit of 12, an age of 12 passes and 16 needs the code. `kept` tells two kinds of
// ignorance apart: a search without results is kept as null, while a failed request keeps nothing
// and is tried again.
test.each<[knows: string, answers: HostResponse[], kept: object, pin: boolean]>([
  ["is for the same age", rated("12"), { f: 12 }, false],
  ["is for older ones", rated("-16"), { f: 16 }, true],
  ["is unknown", [json({ results: [] })], { f: null }, false],
  ["can't be looked up now", [down], {}, false],
  ["is refused an answer", [{ ...down, status: 401 }], {}, false],
])("a title that %s", async (_, answers, kept, pin) => {
  Object.assign(S.o, { kidsAge: 12 });
  const ask = vi.fn(async () => answers.shift()!);
  globalThis.appx = { webGet: ask };
  code = null;
  await C.gate(play, film);
  expect([play.mock.calls.length, opt("ageC")]).toEqual([pin ? 0 : 1, kept]);
  expect(asked).toEqual(pin ? ["« Le Phare » : déconseillé aux moins de 16 ans. Code PIN :"] : []);

  // What TMDB answered is known for good.
  const before = ask.mock.calls.length;
  answers.push(down);
  code = "2580";
  await C.gate(play, film);
  // For "-16" the first round gives 0 plays and the second 1, with no further request. After a
  // failed lookup both rounds play, and the second asks once more, which uses the `down` added
  // above.
  expect([play.mock.calls.length, ask.mock.calls.length - before]).toEqual([
    pin ? 1 : 2,
    "f" in kept ? 0 : 1,
  ]);
});

test("a title whose age comes late plays for whoever still waits, and for nobody else", async () => {
  Object.assign(S.o, { kidsAge: 12 });
  let answer = (_: HostResponse) => {};
  globalThis.appx = { webGet: () => new Promise((done) => (answer = done)) };
  const ask = async (leave: () => void) => {
    const before = play.mock.calls.length;
    const asks = C.gate(play, film);
    // The sign appears only after 300 ms, so seeing it means that the gate is waiting for the age.
    await vi.waitUntil(() => $(".busy:not([inert])"));
    leave();
    answer(down);
    await asks;
    return [play.mock.calls.length - before, $(".busy:not([inert])")];
  };
  // An age that can't be learnt doesn't hold the film back. Closing the sign or starting another
  // film ends the wait, and the late answer then starts nothing.
  expect(await ask(() => {})).toEqual([1, null]);
  expect(await ask(() => popLayer())).toEqual([0, null]);
  expect(await ask(() => setPlaying({ kind: "film", c: film }))).toEqual([0, null]);
});

test("a day's time runs out under the picture, and an adult adds to it or takes over", async () => {
  Object.assign(S.o, { kidsMin: 30 });
  setPlaying({ kind: "film", c: film });
  // 25 of 30 minutes leave 5, which brings the notice. After 29 the picture still runs, and the
  // 30th stops it.
  for (let i = 0; i < 25; i++) pass(60);
  expect(notes).toEqual(["Plus que 5 minutes de télévision aujourd'hui"]);
  for (let i = 0; i < 4; i++) pass(60);
  expect(stop).not.toHaveBeenCalled();
  // Awaiting this before the choice would hang: `cutShort` ends only when the dialog is answered.
  const over = pass(60);
  expect(stop).toHaveBeenCalledOnce();
  await choose("OK");
  await over;

  let asks = C.gate(play, film);
  await choose("OK");
  await asks;
  expect(play).not.toHaveBeenCalled();

  asks = C.gate(play, film);
  await choose("Un adulte accorde 30 minutes");
  await asks;
  expect(play).toHaveBeenCalledOnce();

  // `play` is a bare mock, so the film is set as playing by hand. 30 more minutes use up what was
  // granted.
  setPlaying({ kind: "film", c: film });
  for (let i = 0; i < 30; i++) void pass(60);
  await choose("OK");
  asks = C.gate(play, film);
  await choose("Changer de profil");
  await choose("Papa");
  await asks;
  expect([play.mock.calls.length, kids()]).toEqual([2, false]);
});

test("all that plays takes a child's time, whenever he pauses or starts the application anew", () => {
  installHostPlayer();
  Object.assign(S.o, { kidsMin: 30 });
  const used = () => usedToday(opt("st"), "p0");
  const pause = (paused: boolean) => globalThis.__andPl!({ t: "stat", paused });
  setPlaying({ kind: "film", c: film });
  const before = used();
  // Six rounds of 50 seconds played and 10 paused make 300 counted seconds, 5 minutes. No round
  // holds a whole minute, so the parts must add up across pauses.
  for (let i = 0; i < 6; i++) {
    pause(false);
    for (let s = 0; s < 50; s += 5) pass(5);
    pause(true);
    pass(10);
  }
  expect(used() - before).toBe(5);
  pause(false);
  pass(40);
  // Leaving the page charges the 40 seconds begun as a full minute, which makes 6.
  dispatchEvent(new Event("pagehide"));
  expect(used() - before).toBe(6);
  // That was a whole one already.
  pass(25);
  expect(used() - before).toBe(6);
});

test("Android's player says nothing of a pause, but where the film is: often, or hardly ever", () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  installHostPlayer();
  const tell = globalThis.__andPl!;
  const paused = (places: number, every: number, silence: number) => {
    setPlaying({ kind: "film", c: film });
    tell({ t: "stat", kbps: 1 });
    for (let i = 0; i < places; i++) {
      vi.advanceTimersByTime(every * 1000);
      tell({ t: "pos", url: film.url!, pos: 60 + i * every, dur: 6000 });
    }
    vi.advanceTimersByTime(silence * 1000);
    return isPaused();
  };
  // Silence means a pause only when it is long for the rhythm before it. After reports every 10
  // seconds, 30 seconds prove nothing and 90 do; after one every 300 seconds, 90 are ordinary.
  // With no report at all, even 600 seconds tell nothing.
  const told = [paused(20, 10, 30), paused(20, 10, 90), paused(9, 300, 90), paused(0, 0, 600)];
  expect(told).toEqual([false, true, false, false]);
  vi.useRealTimers();
});

test("a file has the age of its title, also without network or a key", async () => {
  const open = vi.fn(async () => {});
  globalThis.rec = { open } as unknown as typeof globalThis.rec;
  globalThis.appx = { webGet: async () => down };
  // The age was learnt for the film `f`, and the file has only its name to be matched by. With no
  // key and no network, the 16 can come from nowhere but here.
  Object.assign(S.o, { kidsAge: 12, ageC: { f: 16 } });
  S.tmdb = "";
  code = null;
  C.playFile("Le Phare (2019).mp4", "Le Phare (2019)");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(open).not.toHaveBeenCalled();
});

test("a film that began without network is asked for its age once there is one", async () => {
  const [playVod, answers] = [vi.fn(), rated("-16")];
  Object.assign(C, { playVod });
  Object.assign(S.o, { kidsAge: 12 });
  globalThis.appx = { webGet: async () => answers.shift()! };
  setPlaying({ kind: "film", c: film });
  tell("minute");
  await vi.waitFor(() => expect(playVod).toHaveBeenCalledOnce());
  expect([stop.mock.calls.length, opt("ageC")]).toEqual([1, { f: 16 }]);
});

test("a locked title that another device sends is known by its name, with or without its year", async () => {
  Object.assign(S, { lock: ["Drames"] });
  Object.assign(S.o, { gProf: "p1" });
  reindex();
  code = null;
  // The id `h1` isn't in the list and the group is empty, so `locked` has only the name to go by:
  // plain, with a prefix and the year, or as an episode.
  for (const name of ["Le Phare", "FR| Le Phare (2019)", "Le Phare – S1 E2"])
    await C.gate(play, { ...film, id: "h1", group: "", name });
  expect([asked.length, play.mock.calls]).toEqual([3, []]);
  // `beforeEach` doesn't touch `S.lock`, so it would stay shut for the tests that follow.
  S.lock = [];
});

test("a name that a child gives opens no recording of a locked channel", async () => {
  const open = vi.fn(async () => {});
  globalThis.rec = { open } as unknown as typeof globalThis.rec;
  const [shut, free] = ["Ciné Nuit", "Canal Piou"].map(
    (name): CatalogItem => ({ ...film, id: name, type: "live", name, group: name }),
  ) as [CatalogItem, CatalogItem];
  // The free channel's given name fits the first file at greater length than the locked channel's
  // own name does, so a match by given names alone would take that file for the free channel's.
  const ren = { [free.id]: "Ciné Nuit - Le", [shut.id]: "CN" };
  Object.assign(S, { ch: [shut, free], lock: [shut.group], ren });
  reindex();
  for (const name of ["Ciné Nuit - Le Phare", "Canal Piou - Le Phare"]) C.playFile(`${name}.ts`, name);
  await vi.waitFor(() => expect(open).toHaveBeenCalled());
  expect(open.mock.calls).toEqual([["Canal Piou - Le Phare.ts", 0]]);
  Object.assign(S, { lock: [], ren: {} });
});

test("a channel that plays goes on when its recording begins, whatever was locked since", async () => {
  const channel: CatalogItem = { ...film, id: "c", type: "live" };
  Object.assign(S, { ch: [channel], lock: ["Drames"] });
  Object.assign(S.o, { gProf: "p1" });
  reindex();
  installPlay();
  setPlaying({ kind: "live", c: channel });
  // The gate compares the id with the live channel that plays before it looks at the lock, so
  // nothing is asked and the picture isn't closed.
  await C.gate(play, channel);
  expect([play.mock.calls.length, asked, stop.mock.calls]).toEqual([1, [], []]);
  S.lock = [];
});

test("a recording that a child's time has cut goes on where it was", async () => {
  const file = "Canal Piou 2026-05-11 20h00.ts";
  const open = vi.fn(async () => {});
  globalThis.rec = { open } as unknown as typeof globalThis.rec;
  setPos(recordingAt(location.origin, file), 300, 3600);
  C.playFile(file, "Canal Piou");
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  Object.assign(S.o, { kidsMin: 1 });
  const over = pass(60);
  await choose("Un adulte accorde 30 minutes");
  await over;
  // The file has no `url`, so `goOn` starts it by `playFile`, which nobody awaits. Both starts
  // read the same 300 seconds.
  await vi.waitFor(() => expect(open.mock.calls).toEqual(Array(2).fill([file, 300])));
});

test("channels side by side that a child's time has cut come back, and so does the way from one to all", async () => {
  const all = ["a", "b"].map((id): CatalogItem => ({ ...film, id, type: "live" }));
  const [playLive, playMany] = [vi.fn(), vi.fn()];
  Object.assign(C, { playLive, playMany });
  const [one, other] = all as [CatalogItem, CatalogItem];
  for (const how of [
    { c: one, all },
    { c: other, from: all },
  ]) {
    // Each round needs a single minute left; the 30 granted in the first would keep the second
    // from ending.
    Object.assign(S.o, { kidsMin: 1, st: {}, stBonus: {} });
    setPlaying({ kind: "live", ...how });
    const over = pass(60);
    await choose("Un adulte accorde 30 minutes");
    await over;
  }
  // `all` means that several play side by side and goes back to `playMany`; `from` goes with a
  // single picture and is handed on, so the way back to all remains.
  expect(playMany.mock.calls).toEqual([[all, true]]);
  expect(playLive.mock.calls).toEqual([[other, [], all]]);
});

test.each<[string, () => void, string[]]>([
  ["a child's time", () => Object.assign(S.o, { kidsMin: 1, st: addMinute({}, "p0") }), []],
  [
    "the lock",
    () => {
      Object.assign(S.o, { gProf: "p1" });
      S.lock = ["Drames"];
    },
    ["Code PIN pour déverrouiller"],
  ],
])("no episode leads past %s to the next one", async (_, close, questions) => {
  const sent = vi.fn();
  const eps = [1, 2].map((n) => ({ id: `${n}`, n, s: 1, title: "", url: `http://tv.test/e${n}` }));
  Object.assign(globalThis.android!, { play: sent });
  Object.assign(C, { changed() {}, previewStop() {} });
  installPlay();
  installHostPlayer();
  const series: CatalogItem = { ...film, id: "s", type: "serie" };
  S.ch = [series];
  reindex();
  C.playEpisode(series, { info: {}, seasons: [{ n: 1, eps }] }, 0, 0);
  await vi.waitFor(() => expect(sent).toHaveBeenCalledOnce());

  code = null;
  // Shuts only once the first episode plays, so it is the step to the second that meets it.
  close();
  globalThis.__andPl!({ t: "ended", url: eps[0]!.url });
  await vi.waitFor(() => expect(stop).toHaveBeenCalledOnce());
  if (questions.length) await vi.waitFor(() => expect(asked).toEqual(questions));
  else await choose("OK");
  await new Promise((r) => setTimeout(r, 50));
  expect(sent).toHaveBeenCalledOnce();
  S.lock = [];
});

test("an adult who stays up gives the code once", async () => {
  Object.assign(S.o, {
    gProf: "p1",
    curfew: true,
    curfewAll: true,
    curfewFrom: "00:00",
    curfewTo: "23:59",
    cfSkip: 0,
  });
  // Noon lies within 00:00 to 23:59, so it is bedtime for the adult too. The code given once sets
  // `cfSkip`, and the second call passes without a question.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 4, 12, 12) });
  await C.gate(play, film);
  await C.gate(play, film);
  expect([play.mock.calls.length, asked]).toEqual([
    2,
    ["Heure du coucher : code PIN pour continuer ce soir"],
  ]);
  vi.useRealTimers();
  Object.assign(S.o, { curfew: false });
  // By day an adult's film starts with the key itself.
  void C.gate(play, film);
  // Nothing is awaited between the call and this check: one `await` on the gate's way for an adult
  // would put `play` off and fail it.
  expect(play).toHaveBeenCalledTimes(3);
});

test("a film that began without network ends when it turns out to be for older ones", async () => {
  Object.assign(S.o, { kidsAge: 12 });
  // The first lookup fails, so the film starts. The minute's lookup then brings 16, over the limit
  // of 12: the film is stopped, `playVod` meets the gate, and without a code `play` stays at 0.
  const answers = [down, ...rated("16")];
  globalThis.appx = { webGet: async () => answers.shift()! };
  code = null;
  const playVod = vi.fn((c: CatalogItem) => C.gate(play, c));
  Object.assign(C, { playVod });
  await C.gate(() => setPlaying({ kind: "film", c: film }), film);
  expect(stop).not.toHaveBeenCalled();
  tell("minute");
  await vi.waitUntil(() => asked.length);
  expect([stop.mock.calls.length, playVod.mock.calls.length, play.mock.calls.length]).toEqual([1, 1, 0]);
});
