/*
 * Drives recording on the television by the remote's keys, the dialogs and the calls that the host
 * makes, against a recorder that is only arrays. What runs and what is planned stands in `host`: a
 * test changes it there, then calls `recRefresh` or fires an event through `tell`, and reads rows,
 * toasts and options. The clock is faked and stands at 20:00 until a test moves it. Before each
 * test the host, the channels, the guide and the recording options are laid anew; the code, the
 * locks and the profiles aren't, so a test that sets those puts them back at its end.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { read } from "../../test/read";
import { onPlayer } from "../common/playing/hostplayer";
import { tell as changed } from "../js/changes";
import { newPin } from "../js/lib/pin";
import { HOUR, MINUTE } from "../js/lib/units";
import { boot } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import type { Android, HostEvents, Rec } from "../js/types/host";
import type { Picture } from "../js/types/playback";
import type { RecordingSchedule, RunningRecording } from "../js/types/recording";
import { $, $$, draw, html } from "../js/util";
import { C } from "./ctx";
import { D, lockHook, opt, reindex, S, setOpt } from "./data";
import { installGate } from "./main/gate";
import { installPreview, previewLost, restPreview } from "./main/preview";
import { Recs } from "./pages/recs";
import {
  applyRules,
  installRec,
  REC,
  recFromGuide,
  recPlan,
  recProgram,
  recRefresh,
  recRule,
  recToggle,
  unrecord,
} from "./rec";
import { recRows } from "./rec/rows";
import { depth, Menu, popLayer, Screen, setBase } from "./ui";

/**
 * Without a zone this is local time, so the hours chosen in the dialogs mean the same wherever the
 * tests run. It is a Thursday: what is planned for tomorrow is said to be on "vendredi".
 */
const NOW = new Date("2026-12-24T20:00").getTime();
/**
 * The guide below is keyed by this same id, and the group "TV" is what a test locks to hide both
 * channels at once.
 */
const channel = (id: string): CatalogItem => ({
  ...{ id, name: id.toUpperCase(), tvg: id, logo: "", group: "TV", url: `http://tv.test/${id}.ts` },
});
const [tf1, m6] = [channel("tf1"), channel("m6")];
/**
 * Times are minutes from `NOW`, negative for what began before: `show("Le film", -30)` runs from
 * 19:30 to 20:30.
 */
const show = (t: string, from: number, minutes = 60) => {
  const s = NOW + from * MINUTE;
  return { t, s, e: s + minutes * MINUTE };
};

/** The host's recorder, without its recordings. */
const host = { on: [] as RunningRecording[], plans: [] as RecordingSchedule[], refuses: {}, bytes: 1 };
/**
 * Stays empty until the code under test hands its listeners to `onEnd`, `onWarn` and `onCrowded`;
 * calling one of these is then the host's event. The `tell` of the application is imported as
 * `changed` to keep the two apart.
 */
const tell = {} as { [E in "rec:end" | "rec:warn" | "rec:crowded"]: (data: HostEvents[E]) => void };
/**
 * Isn't set back between tests, so a plan's id is never given twice.
 */
let made = 0;
const rec = {
  relay: true,
  start: vi.fn<NonNullable<Rec["start"]>>(async ({ id, name }) => {
    // Any key in `refuses` makes the start fail, and is handed on with the answer: `{ reason:
    // "disk" }` gives `{ ok: false, reason: "disk" }`.
    if (Object.keys(host.refuses).length) return { ok: false, ...host.refuses };
    // The bytes are taken at the start. A test that sets `host.bytes` to 0 gets a recording that
    // receives nothing, and those already running keep their number.
    host.on.push({ id, file: `/rec/${name}.ts`, start: Date.now(), bytes: host.bytes });
    return { ok: true, file: `/rec/${name}.ts` };
  }),
  stop: vi.fn(async (id: string) => void (host.on = host.on.filter((r) => r.id !== id))),
  // A new array for each call: what is pushed to `host.on` later reaches the application only when
  // it asks again.
  list: async () => [...host.on],
  sched: async () => [...host.plans],
  schedAdd: vi.fn<NonNullable<Rec["schedAdd"]>>(async (plan) => {
    // Nothing is checked here, neither overlaps nor doubles: the plans that a test counts are just
    // those that the application asked for.
    host.plans.push({ ...plan, id: `p${++made}` });
    return { ok: true };
  }),
  schedDel: async (id: string) => {
    host.plans = host.plans.filter((p) => p.id !== id);
    return { ok: true };
  },
  library: async () => [{ name: "TF1 - Film 2026-12-23 21h05.ts", size: 2.5e9, at: NOW, live: false }],
  space: async () => ({ free: 12_345_678_901, dir: "/rec" }),
  remove: vi.fn(async (_: string, forever?: boolean) => (forever ? false : null)),
  onEnd: (f: (typeof tell)["rec:end"]) => void (tell["rec:end"] = f),
  onCrowded: (f: (typeof tell)["rec:crowded"]) => void (tell["rec:crowded"] = f),
  onWarn: (f: (typeof tell)["rec:warn"]) => void (tell["rec:warn"] = f),
} satisfies Rec;

/**
 * Passes one report of the picture through the real handler of the host's player. `keep` and
 * `ended` do nothing, as only the state of the picture matters here.
 */
const shows = (picture: Picture) => onPlayer({ keep() {}, ended() {} })({ t: "stat", picture });
/**
 * A toast stays in the page, so the same text after a further event means that the event said
 * nothing new.
 */
const said = () => read($("#toast"));
const press = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
/**
 * Dialogs lie on each other in `#layers`; the last is the one in front. Undefined when none is
 * open.
 */
const dialog = () => $$("#layers .dlg").at(-1);
/** Chooses in the dialog that is open, or about to be. */
async function choose(text: string): Promise<void> {
  // The dialog before may still be in the page, so an inert one or one without the text isn't
  // taken. Under fake timers each try also moves the clock on, which lets delayed openings happen.
  const layer = await vi.waitUntil(() => {
    const found = dialog();
    return found && !found.inert && read(found)!.includes(text) ? found : undefined;
  });
  const labels = $$(".it b", layer).map(read);
  // The signed distance from the focused entry to the wanted one: focus on entry 1 and the text on
  // entry 3 give 2, thus two presses of "down"; a negative number gives "up".
  const way = labels.indexOf(text) - labels.indexOf(read($(".it.f b", layer)));
  press(...Array<string>(Math.abs(way)).fill(way < 0 ? "up" : "down"));
  // Confirms where the focus has landed before OK is pressed. Otherwise a list that moves
  // differently would let the wrong entry be chosen, and the test would fail far from the cause.
  expect(read($(".it.f b", layer))).toBe(text);
  press("ok");
}

// `performance.now` and microtasks stay real. Code that measures by the former doesn't see the
// faked clock move, which is why one test sets it by hand.
beforeAll(() => {
  vi.useFakeTimers({
    now: NOW,
    toFake: ["Date", "setTimeout", "clearTimeout", "setInterval", "clearInterval"],
  });
  draw(
    document.body,
    html`<div id="view"></div><nav id="rail"></nav><div id="layers"></div><div id="toast"></div>`,
  );
  // The recorder and the player stand in for the host's before the installers run, since these may
  // look for them at once.
  globalThis.rec = rec;
  globalThis.android = { stop: vi.fn(), env: () => ({}) } as unknown as Android;
  installRec();
  installPreview();
});
afterAll(() => vi.useRealTimers());
beforeEach(async () => {
  // A dialog that the last test left open would take the keys of the next. The base screen itself
  // counts as one layer.
  while (depth() > 1) popLayer();
  // Forgets the calls but keeps what the fakes do, so the recorder goes on working.
  vi.clearAllMocks();
  vi.setSystemTime(NOW);
  Object.assign(host, { on: [], plans: [], refuses: {}, bytes: 1 });
  // Nothing plays unless a test says so. The functions are new ones, so no call of an earlier test
  // is counted.
  Object.assign(C, { playLive: vi.fn(), go: vi.fn(), isPlaying: () => false, playingLive: () => null });
  setBase(new Screen(document.createElement("div")));
  // One subscription with one connection: most conflicts below come from that `maxc`. Its id "a"
  // is also the key under which `dualOk` keeps whether a second stream is accepted.
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, info: { maxc: 1 } } as (typeof S.srcs)[0]];
  S.ch = [tf1, m6];
  // Has to follow each replacement of `S.ch`, or channels would be looked up in the former list.
  reindex();
  // Tests pick these by position: 1 is the short one from 20:28 to 20:30, 2 and 3 are the two
  // airings that a rule takes for the same programme although they are written differently, and 4
  // has a title without Latin letters.
  D.E = {
    tf1: [
      show("Le film", -30),
      show("La météo", 28, 2),
      show("Le journal", 30),
      show("Le Journal !", 24 * 60),
      show("اخبار", 90),
    ],
  };
  // Options outlive a test. `dualOk` is a record by subscription, the others are lists, hence the
  // two empty values.
  for (const name of ["dualOk", "recRules", "recWarn"] as const)
    setOpt(name, (name === "dualOk" ? {} : []) as never);
  // Comes last: what the application remembers of recordings and plans is brought in line with the
  // emptied host.
  await recRefresh(true);
});

test("a recorder that refuses every call is told to the viewer, and leaves no error in the page", async () => {
  // Begins while the recorder still answers, so that the second toggle finds something to stop and
  // meets the refusal.
  await recToggle(tf1);
  const refuse = () => Promise.reject(new Error("refusé"));
  globalThis.rec = { ...rec, list: refuse, sched: refuse, stop: refuse };
  const failed = vi.fn();
  addEventListener("error", failed);
  await recToggle(tf1);
  expect(said()).toBe("Échec : refusé");
  // The menu's promise settles after the choice, so it is kept and awaited later. Awaiting it here
  // would wait forever.
  const menu = C.recordingMenu!("tf1");
  await choose("Arrêter l'enregistrement");
  await menu;
  await recRefresh(true);
  removeEventListener("error", failed);
  globalThis.rec = rec;
  // The text of the refusal is still there, and none of the rejections reached the window as an
  // error.
  expect([said(), failed.mock.calls]).toEqual(["Échec : refusé", []]);
});

test("the channel that is watched is recorded on the same stream, until its programme ends", async () => {
  Object.assign(C, { isPlaying: () => true, playingLive: () => tf1 });
  await recToggle(tf1);
  // The film ends at 20:30, which is 30 minutes away, and 2 more are recorded after it: 32
  // minutes.
  expect(rec.start).toHaveBeenCalledWith(
    expect.objectContaining({ id: "tf1", name: "TF1 - Le film", ms: 32 * MINUTE }),
  );
  expect(C.playLive).toHaveBeenCalledWith(tf1, [tf1]);
  expect(globalThis.__andRecOn!("tf1")).toBe(true);

  // At its end the viewer goes back to the channel itself.
  host.on = [];
  tell["rec:end"]({ id: "tf1", file: "/rec/TF1.ts", bytes: 5 });
  // The return to the channel may be delayed after the event; the clock is moved far enough for
  // it.
  await vi.advanceTimersByTimeAsync(700);
  expect(C.playLive).toHaveBeenLastCalledWith(tf1, [tf1]);
});

test("files whose disk doesn't answer aren't called gone", async () => {
  const ids = () => recRows().map((row) => row.id);
  // Only the list of files fails. The free space is asked for separately and still answers, so it
  // stays known below.
  const library = vi.spyOn(rec, "library").mockRejectedValue(new Error("Le dossier /rec ne répond pas."));
  await recRefresh(true);
  expect([ids(), REC.free]).toEqual([["new", "warn:away"], 12_345_678_901]);
  library.mockRestore();
  // The row of the warning tries again when it is chosen. The disk answers by now, and the warning
  // gives way to the file.
  await recRows()[1]!.ok();
  expect(ids()).toEqual(["new", "lib:TF1 - Film 2026-12-23 21h05.ts"]);
});

test("a planned recording that begins under its channel shares the stream, once", async () => {
  Object.assign(C, { isPlaying: () => true, playingLive: () => tf1 });
  // Written straight into the host's list, as when it begins a plan by itself: the application
  // learns of it by asking. The second refresh sees the same recording and mustn't start the
  // channel again.
  host.on = [{ id: "tf1", file: "", start: NOW, bytes: 0 }];
  await recRefresh();
  await recRefresh();
  expect(vi.mocked(C.playLive).mock.calls).toEqual([[tf1, [tf1]]]);
});

// The last column tells whether playback has to stop. One stream of the same subscription among
// those that are read is enough; a stream of subscription "b", or none at all, frees nothing for
// the recording, so playback goes on.
test.each([
  ["a film", [m6], true],
  ["several channels", [{ ...tf1, s: "b" }, m6], true],
  ["another subscription", [{ ...m6, s: "b" }], false],
  ["a recording", [], false],
])("%s gives a planned recording the connection that it lacks, if it has one", async (_, reads, ends) => {
  const { android } = globalThis;
  // The player counts as playing until `stop` was called once, so the application can see that its
  // request worked.
  Object.assign(C, { isPlaying: () => !vi.mocked(android!.stop).mock.calls.length, reads: () => reads });
  tell["rec:crowded"]({ id: "tf1", name: "TF1 - Film", of: "tv.test" });
  await vi.advanceTimersByTimeAsync(500);
  expect(vi.mocked(android!.stop).mock.calls.length).toBe(Number(ends));
  expect(!!dialog()).toBe(ends);
  if (ends) {
    expect(read(dialog()!)).toContain("Enregistrement programmé de « TF1 » lancé : la lecture a été arrêtée");
    host.on = [{ id: "tf1", file: "", start: NOW, bytes: 1 }];
    await choose("Regarder");
    await vi.waitFor(() => expect(C.playLive).toHaveBeenCalledWith(tf1, [tf1]));
  }
  // Nothing else begins by itself until the recording is over.
  const video = { preview: vi.fn(), previewStop: vi.fn() };
  vi.stubGlobal("VynAndroid", video);
  // The subscription no longer tells how many connections it has, so that number can't be what
  // holds the preview back.
  S.srcs[0]!.info = undefined;
  host.on = [];
  C.isPlaying = () => false;
  // The first round expects no preview. The `rec:end` that closes it lifts the hold, so the second
  // round expects one: 0 calls, then 1.
  for (const n of [0, 1]) {
    press("left");
    C.preview(m6, $("#view"));
    await vi.advanceTimersByTimeAsync(600);
    expect(video.preview).toHaveBeenCalledTimes(n);
    tell["rec:end"]({ id: "tf1", file: "/rec/TF1.ts", bytes: 5 });
  }
  vi.unstubAllGlobals();
});

test("the only connection goes from one recording to the other when the user says so", async () => {
  await recToggle(tf1);
  // Not awaited yet: it waits for the answer to the dialog that is chosen in next. Only when it is
  // done has the first recording been stopped and the second begun.
  const asked = recToggle(m6);
  await choose("Arrêter « TF1 » et enregistrer « M6 »");
  await asked;
  expect(host.on.map((r) => r.id)).toEqual(["m6"]);
});

test("a recording that begins slowly takes neither a second press nor what the viewer chose since", async () => {
  Object.assign(C, { isPlaying: () => true, playingLive: () => tf1 });
  let answer = (_: { ok: boolean }) => {};
  // Keeps the start of the recording open until the test calls `answer`, so that other things can
  // happen in between.
  rec.start.mockReturnValueOnce(new Promise((done) => (answer = done)));
  const first = recToggle(tf1);
  // The toggle may do other work before it reaches the recorder. Pressing again earlier wouldn't
  // test the press during a start.
  await vi.waitUntil(() => rec.start.mock.calls.length);
  await recToggle(tf1);
  // The viewer has moved on before the recorder answers. Playing the recorded channel then would
  // take him back, so no `playLive` is expected.
  C.playingLive = () => m6;
  answer({ ok: true });
  await first;
  expect([rec.start, C.playLive].map((f) => vi.mocked(f).mock.calls.length)).toEqual([1, 0]);
});

test("a second stream is tried once, and what the provider refused is asked the next time", async () => {
  Object.assign(C, { isPlaying: () => true, playingLive: () => tf1 });
  const note = vi.fn();
  vi.stubGlobal("VynAndroid", { playerState: note });
  // A recording without bytes is what a refused second stream looks like. Here it is stopped by
  // the second toggle before the trial is over, so it mustn't count as a refusal.
  host.bytes = 0;
  await recToggle(m6);
  await recToggle(m6);
  await vi.advanceTimersByTimeAsync(20_000);
  // The user stopped it himself: nothing was learnt.
  expect(opt("dualOk")).toEqual({});

  // He chose another channel, which may still be loading.
  host.bytes = 1;
  await recToggle(m6);
  expect(note.mock.lastCall![0]).toContain("on vérifie si votre fournisseur accepte 2 flux");
  // Tells that what plays has changed during the trial. Its result then says nothing about two
  // streams: `dualOk` stays empty, and the recording goes on.
  changed("playing");
  shows("plays");
  await vi.advanceTimersByTimeAsync(20_000);
  expect([opt("dualOk"), host.on.length]).toEqual([{}, 1]);

  // The picture lost its stream to the recording.
  host.on = [];
  // The application has to learn that the recording is gone. Otherwise the next toggle would stop
  // it instead of starting a new one.
  await recRefresh();
  await recToggle(m6);
  shows("cut");
  await vi.advanceTimersByTimeAsync(20_000);
  // The recording received bytes while the picture was cut, so the provider takes one stream only.
  // That is remembered for "a", and the recording is the one that stays.
  expect([opt("dualOk"), host.on.length]).toEqual([{ a: false }, 1]);

  void setOpt("dualOk", {});
  host.on = [];
  await recRefresh();
  // The other way round: the picture plays on and the recording gets nothing. The lesson is the
  // same, but now the recording is given up and a warning is left in the list.
  host.bytes = 0;
  await recToggle(m6);
  shows("plays");
  await vi.advanceTimersByTimeAsync(20_000);
  expect([opt("dualOk"), host.on, opt("recWarn").length]).toEqual([{ a: false }, [], 1]);
  host.bytes = 1;
  vi.unstubAllGlobals();
  // With the refusal known there is no new trial: the viewer is asked first, and the recording in
  // the background costs him the picture, hence the one call of `stop`.
  const asked = recToggle(m6);
  await choose("Enregistrer en arrière-plan");
  await vi.advanceTimersByTimeAsync(500);
  await asked;
  expect([globalThis.android!.stop, host.on.length, said()]).toEqual([
    expect.toSatisfy((f) => vi.mocked(f).mock.calls.length === 1),
    1,
    expect.anything(),
  ]);
});

test("a preview leaves the only stream to recordings, and to other devices when nobody looks", async () => {
  const video = { preview: vi.fn(), previewStop: vi.fn() };
  vi.stubGlobal("VynAndroid", video);
  // Asks for a preview, waits longer than it takes to begin, and gives the calls of `preview` and
  // `previewStop` so far. The numbers add up over the test: from [1, 1] to [2, 1] means one more
  // start.
  const told = async (mute = false) => {
    C.preview(tf1, $("#view"), { mute });
    await vi.advanceTimersByTimeAsync(600);
    return [video.preview, video.previewStop].map((f) => f.mock.calls.length);
  };
  press("left");
  // A muted preview isn't worth the only connection: nothing is opened for it.
  expect(await told(true)).toEqual([0, 0]);
  expect(await told()).toEqual([1, 0]);
  // Says that nobody is looking. The preview that runs is stopped, and asking for it again opens
  // none until a key is pressed.
  restPreview();
  expect(await told()).toEqual([1, 1]);
  press("left");
  expect(await told()).toEqual([2, 1]);
  // The host has begun what was planned.
  host.on = [{ id: "m6", file: "", start: NOW, bytes: 0 }];
  await recRefresh();
  expect(await told()).toEqual([2, 2]);
  // Nobody is there any more when it ends.
  restPreview();
  host.on = [];
  await recRefresh();
  expect(await told()).toEqual([2, 2]);

  // Another device has taken the connection back.
  const once = () => JSON.parse(String(video.preview.mock.lastCall![0])).once;
  press("left");
  expect([await told(), once()]).toEqual([[3, 2], true]);
  // The screen was just drawn anew.
  C.preview(tf1, $("#view"));
  previewLost();
  expect(await told()).toEqual([3, 3]);
  press("left");
  void setOpt("dualOk", { a: true });
  expect([await told(), once()]).toEqual([[4, 3], false]);
  vi.unstubAllGlobals();
});

test("under a menu the picture's stream is held, until nobody is there any more", async () => {
  const video = { preview: vi.fn(), previewHold: vi.fn(), previewStop: vi.fn() };
  vi.stubGlobal("VynAndroid", video);
  // Clears the count of holds but not that of stops. Over 20 holds in a minute means that the hold
  // is renewed all along; after the viewer has gone it runs out and the stream is stopped once.
  const held = async (minutes: number) => {
    video.previewHold.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * MINUTE);
    return [video.previewHold.mock.calls.length > 20, video.previewStop.mock.calls.length];
  };
  press("left");
  C.preview(tf1, $("#view"));
  await vi.advanceTimersByTimeAsync(600);
  // Left open on purpose: its dialog is the menu over the picture, and it is closed before the
  // next test.
  void recPlan(tf1);
  C.previewHold(true);
  expect(await held(1)).toEqual([true, 0]);
  // The faked timers don't move this clock, so six minutes without a key are made by hand. It then
  // stands still, while the timers go on running.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 6 * MINUTE);
  expect(await held(1)).toEqual([false, 1]);
  clock.mockRestore();
  vi.unstubAllGlobals();
});

test("what fails is said with its cause, and stays in the list until it was read", async () => {
  // A known `reason` gets a sentence of its own; a text in `error` is put behind the general one
  // instead.
  host.refuses = { reason: "disk" };
  await recToggle(m6);
  expect(said()).toBe("Mémoire presque pleine : supprimez des enregistrements");
  host.refuses = { error: "déjà en cours" };
  await recToggle(m6);
  expect(said()).toBe("Impossible de lancer l'enregistrement : déjà en cours");
  tell["rec:end"]({ id: "tf1", file: "/rec/TF1.ts", bytes: 0 });
  expect(said()).toBe("Rien n'a été enregistré : TF1");
  // The host has told why there is nothing.
  tell["rec:end"]({ id: "m6", file: "/rec/M6.ts", bytes: 0, told: true });
  expect(said()).toBe("Rien n'a été enregistré : TF1");
  // Both stay in the list, but `failed` decides how they are shown: "Échec" with it, "À lire"
  // without. The one that came last is listed first.
  tell["rec:warn"]({ msg: "« Le film » n'a pas pu être enregistré.", failed: true });
  tell["rec:warn"]({ msg: "« Le match » : il manque environ 1 min d'image et de son." });
  await vi.waitFor(() => expect(opt("recWarn")).toHaveLength(2));

  // The page is put together as the application would: a menu, a place in the document, and the
  // base of the layers, so that keys reach it.
  const page = new Recs();
  page.attach(new Menu($("#rail")!));
  $("#view")!.replaceChildren(page.el);
  page.el.classList.add("vis");
  setBase(page);
  page.refresh();
  page.enter();
  const rows = () => $$(".row b", page.el).map(read);
  expect(rows()).toEqual([
    "Programmer un enregistrement",
    "« Le match » : il manque environ 1 min d'image et de son.",
    "« Le film » n'a pas pu être enregistré.",
    "TF1 - Film",
  ]);
  expect($(".sub", page.el)!.textContent).toBe("espace libre : 12,3 Go (≈ 5 h de HD)");
  expect($$(".row em", page.el).map(read)).toEqual(["À lire", "Échec"]);
  press("down");
  for (const about of ["Enregistrements", "Un enregistrement a échoué"]) {
    press("ok");
    expect(read($("h2", dialog()))).toBe(about);
    await choose("Retirer de la liste");
    // The page may be drawn again only when the dialog is closed; the next warning then takes the
    // place of the removed one and gets the next OK.
    await vi.waitFor(() => expect(depth()).toBe(1));
    page.refresh();
  }
  expect(opt("recWarn")).toEqual([]);
  page.refresh();
  press("down", "ok");
  // The recorder answers null to a removal without `forever` and false to one with it. So a last
  // question follows, and after its answer the failure is said.
  await choose("Supprimer");
  await choose("Supprimer");
  // Where there is no bin, it is gone for good.
  await choose("Supprimer");
  await vi.waitFor(() => expect(said()).toBe("Suppression impossible"));
});

test("a time is planned by the clock, and a programme near it is offered", async () => {
  const done = recPlan(tf1);
  // 20:35 lies within the programme from 20:30 to 21:30, which is therefore offered. Choosing it
  // replaces the typed time by the programme's, with 2 minutes on each side: 20:28 to 21:32.
  for (const text of ["Aujourd'hui", "20 h", "35"]) await choose(text);
  await choose("L'émission « Le journal »");
  await done;
  expect(host.plans).toMatchObject([
    { cid: "tf1", s: NOW + 28 * MINUTE, e: NOW + 92 * MINUTE, ps: NOW + 30 * MINUTE },
  ]);

  const weekly = recPlan(m6);
  // Tomorrow at 21:05 is 25 hours and 5 minutes after `NOW`. No programme is known for this
  // channel, so the length is asked for.
  for (const text of ["Demain", "21 h", "05", "1 h 30", "Chaque semaine"]) await choose(text);
  await weekly;
  expect(host.plans[1]).toMatchObject({ cid: "m6", rep: "week", s: NOW + 25 * HOUR + 5 * MINUTE });
  expect(said()).toBe("Programmé : M6, vendredi à 21:05");

  // At the same time on another channel: there is one connection.
  const both = recFromGuide(m6, show("Le match", 40));
  await choose("Programmer l'enregistrement");
  await choose("Annuler");
  await both;
  expect(host.plans).toHaveLength(2);

  const late = recPlan(m6);
  // 19:00 with 30 minutes is over at 19:30, before the present 20:00, so nothing is planned.
  for (const text of ["Aujourd'hui", "19 h", "00", "30 minutes"]) await choose(text);
  await late;
  expect(said()).toBe("Cette heure est déjà passée");
});

test("OK twice takes nothing away: neither what runs, nor what is planned, nor a file", async () => {
  const film = D.E["tf1"]![1]!;
  await recToggle(tf1);
  await recProgram(tf1, film);
  // Takes for each row what opens its menu, and plain OK where it has none: one that runs, one
  // that is planned and one file.
  const menus = recRows().flatMap(({ id, ok, menu }) => (/^(?:on|sch|lib):/.test(id) ? [menu ?? ok] : []));
  expect(menus).toHaveLength(3);
  for (const open of [...menus, () => recFromGuide(tf1, film)]) {
    const done = open();
    // The key has to meet the menu. Pressed before it is open, it would go to the base screen.
    await vi.waitUntil(() => depth() > 1);
    press("ok");
    await done;
  }
  expect([rec.stop, rec.remove].map((f) => f.mock.calls.length)).toEqual([0, 0]);
  expect([host.on.length, host.plans.length]).toEqual([1, 1]);
  expect(C.playLive).toHaveBeenCalledOnce();
});

test("every airing is planned, but not the one that the user called off", async () => {
  // The two airings are at 20:30 today and 20:00 tomorrow, and the rule finds both although the
  // second is written "Le Journal !".
  const [, , news, tomorrow] = D.E["tf1"]!;
  await recRule(tf1, news!);
  expect(said()).toContain("2 diffusions programmées");
  // The answer is the number of airings that were newly planned. Applying the same rules again
  // adds none, nor does a plan that is only moved count further down.
  expect(await applyRules()).toBe(0);

  // The host begins before the programme. What failed or was stopped isn't recorded, though its plan stays.
  host.plans[0]!.on = 1;
  await recRefresh();
  expect(C.isScheduled!(tf1, news!)).toBe(false);
  await recRule(tf1, news!);
  expect(said()).toContain("1 diffusion programmée");
  host.on = [{ id: "tf1", file: "/rec/TF1.ts", start: NOW, bytes: 1 }];
  await recRefresh();
  const act = recFromGuide(tf1, news!);
  // Stops the recording and calls off this one airing. The rule remains, but applying it doesn't
  // bring the airing back; tomorrow's is kept.
  await choose("Annuler l'enregistrement programmé");
  expect(await act).toBe("unsch");
  expect([host.on, await applyRules(), REC.sched.map((p) => p.ps)]).toEqual([[], 0, [tomorrow!.s]]);

  // A check finds that the guide is an hour early.
  void setOpt("epgAuto", 60);
  expect([await applyRules(), REC.sched.map((p) => p.ps)]).toEqual([0, [tomorrow!.s + HOUR]]);
  void setOpt("epgAuto", 0);
  expect([await applyRules(), REC.sched.map((p) => p.ps)]).toEqual([0, [tomorrow!.s]]);

  // The guide corrects itself, and the rule is chosen again where it was called off.
  for (const p of [news!, tomorrow!]) p.s += 2 * MINUTE;
  expect([await applyRules(), REC.sched.map((p) => p.ps)]).toEqual([0, [tomorrow!.s]]);
  // Choosing the rule again for the airing that was called off plans it anew under the rule's
  // former id, rather than making a second rule.
  const { id } = opt("recRules")[0]!;
  await recRule(tf1, news!);
  expect(REC.sched.map((p) => [p.rule, p.ps])).toEqual([news, tomorrow].map((p) => [id, p!.s]));
  host.plans.shift();
  await recRefresh();

  await recRule(tf1, D.E["tf1"]![4]!);
  expect(opt("recRules")).toHaveLength(1);

  // What is planned on a locked channel isn't named.
  const listed = () => recRows().filter(({ id }) => /^(?:sch|rule):/.test(id)).length;
  // A copy to put back at the end, as the hooks are shared by the tests of this file.
  const before = { ...lockHook };
  expect(listed()).toBe(3);
  Object.assign(lockHook, { active: () => true, pin: () => true });
  S.lock = ["TV"];
  expect(listed()).toBe(0);
  S.lock = [];
  Object.assign(lockHook, before);
});

test("a child reads nothing of locked channels, and stops and removes no recording without the code", async () => {
  // The answer null is a code that wasn't given. It comes in a microtask, after `prompt` has
  // returned, as the host's answer does too.
  const code = vi.fn((id: string, _: string) => queueMicrotask(() => globalThis.__andPrompt(id, null)));
  globalThis.VynAndroid = { prompt: code } as unknown as typeof VynAndroid;
  // "p0" is the profile in use while `gProf` is empty, so this makes the viewer a child.
  const gProfiles = [{ id: "p0", name: "Léa", color: "#3da9ff", kids: true }];
  // What a channel shows may be in the catalogue too.
  const film = { ...m6, id: "v1", name: "Le film", type: "film" as const };
  const zuv = { ...tf1, id: "zuv", name: "ZUV HD", group: "Nuit" };
  Object.assign(S, {
    pin: await newPin("2580"),
    lock: ["Nuit"],
    ch: [{ ...tf1, group: "Nuit" }, zuv, m6, film],
  });
  void setOpt("gProfiles", gProfiles);
  reindex();
  const file = (name: string) => `/rec/${name} - Le film 2026-12-24 20h00.ts`;
  // Two of the three are on channels of the locked group. Their rows stay, as they can be stopped,
  // but they don't tell a name; their warnings and files aren't listed at all.
  host.on = [tf1, zuv, m6].map(({ id, name }) => ({ id, file: file(name), start: NOW, bytes: 1 }));
  await recRefresh(true);
  for (const name of ["TF1", "ZUV HD", "M6"])
    tell["rec:warn"]({ msg: `« ${name} - Le film » : il manque environ 5 min d'image et de son.` });
  await recRefresh(true);
  const titles = (kind: string) => recRows().flatMap((row) => (row.id.startsWith(kind) ? row.title : []));
  expect(titles("on:")).toEqual(["Contenu protégé", "Contenu protégé", "M6"]);
  expect(titles("said:")).toEqual([expect.stringContaining("M6 - Le film")]);
  expect(titles("lib:")).toEqual([]);

  void recRows()
    .find((row) => row.title === "Contenu protégé")!
    .ok();
  await choose("Arrêter l'enregistrement");
  await vi.waitFor(() => expect(code).toHaveBeenCalledOnce());
  // Called from the host's player, where no code can be asked for: the refusal comes back as a
  // sentence.
  expect(globalThis.__andRecToggle!("m6")).toContain("Un adulte");
  // Without a lock the file is listed again, but removing it still takes the code from a child.
  // Neither question was answered, so nothing was stopped or removed.
  S.lock = [];
  reindex();
  void recRows().at(-1)!.menu!();
  await choose("Supprimer");
  await vi.waitFor(() => expect(code).toHaveBeenCalledTimes(2));
  expect([rec.stop.mock.calls, rec.remove.mock.calls]).toEqual([[], []]);
  S.pin = "";
  void setOpt("gProfiles", []);
  globalThis.VynAndroid = undefined;
});

test("a child takes back what he recorded or planned himself, and nothing of his father's without the code", async () => {
  const [, , news, tomorrow] = D.E["tf1"]!;
  const code = vi.fn((id: string, _: string) => queueMicrotask(() => globalThis.__andPrompt(id, null)));
  globalThis.VynAndroid = { prompt: code, playerState: vi.fn() } as unknown as typeof VynAndroid;
  const person = (id: string, kids: boolean) => ({ id, name: id, color: "#3da9ff", kids });
  void setOpt("gProfiles", [person("p0", false), person("p1", true)]);
  S.pin = await newPin("2580");
  const stop = () => globalThis.__andRecToggle!("tf1");
  // Both what the application remembers and what the host runs have to be empty: either alone
  // could hide a recording that goes on.
  const ends = async () => {
    expect(stop()).toBe("Arrêt de l'enregistrement…");
    await vi.waitFor(() => expect(REC.on.size + host.on.length).toBe(0));
  };
  await recProgram(tf1, news!);
  await recToggle(tf1);
  // The remote isn't its owner's any more.
  void setOpt("kidsMode", true);
  expect(stop()).toContain("Un adulte");
  void setOpt("kidsMode", false);
  await ends();

  void setOpt("gProf", "p1");
  await recToggle(tf1);
  // The application starts anew meanwhile.
  REC.on.clear();
  await recRefresh();
  await ends();
  await recProgram(tf1, tomorrow!);
  await unrecord(tf1, tomorrow!);
  expect([code.mock.calls.length, host.plans.length]).toEqual([0, 1]);

  // This plan belongs to the other profile. The code is asked for and not given, so the plan
  // stays.
  await unrecord(tf1, news!);
  expect(code).toHaveBeenCalledOnce();
  // The host's player covers the question.
  C.isPlaying = () => true;
  await unrecord(tf1, news!);
  expect([code.mock.calls.length, host.plans.length]).toEqual([1, 1]);
  // It begins on the channel that the child has recorded before.
  host.plans[0]!.on = 1;
  host.on = [{ id: "tf1", file: "/rec/TF1.ts", start: NOW, bytes: 1 }];
  await recRefresh();
  expect(stop()).toContain("Un adulte");
  // His father has stopped it, and the child begins another one by accident.
  C.isPlaying = () => false;
  host.on = [];
  await recRefresh();
  await recToggle(tf1);
  await ends();
  // What a child's rule has planned, his father then wants too.
  host.plans = [];
  // The owner of the rule, then of its plans: one rule and two airings give three entries. When
  // the grown-up chooses the same programme, all of them lose the child's mark.
  const whose = () => [...opt("recRules"), ...host.plans].map((p) => p.by);
  await recRule(tf1, news!);
  expect(whose()).toEqual(["p1", "p1", "p1"]);
  void setOpt("gProf", "p0");
  await recRule(tf1, news!);
  expect(whose()).toEqual([undefined, undefined, undefined]);
  S.pin = "";
  void setOpt("gProfiles", []);
  void setOpt("gProf", "");
  globalThis.VynAndroid = undefined;
});

test("recordings wait for the whole list, and those of locked channels then for the code", async () => {
  const before = { ...lockHook };
  const open = vi.fn(async () => {});
  Object.assign(rec, { open });
  installGate();
  let typed: string | null = null;
  const prompt = vi.fn((id: string) => queueMicrotask(() => globalThis.__andPrompt(id, typed)));
  globalThis.VynAndroid = { prompt } as unknown as typeof VynAndroid;
  // The short list lacks the locked channel. Without the whole one, its file can't be recognised
  // as protected.
  Object.assign(S, { pin: await newPin("2580"), lock: ["Nuit"], ch: [m6] });
  changed("profile");
  reindex();
  // A start has a short list first.
  Object.assign(D, { quick: true });
  boot.partial = true;
  // Lists all channels and only then ends the partial state, so that the files are judged with the
  // lock of their channel known.
  D.loadFull = async () => {
    Object.assign(S, { ch: [{ ...tf1, group: "Nuit" }, m6] });
    boot.partial = D.quick = false;
    reindex();
  };
  const files = () => recRows().filter(({ id }) => id.startsWith("lib:"));
  // Nothing is shown while the list is short, not even the row for protected files, and the page
  // mustn't say that there are none.
  expect(files()).toEqual([]);
  const recs = new Recs();
  recs.refresh();
  expect(read(recs.el)).not.toContain("Aucun enregistrement");
  // Nobody is asked for the code of what isn't locked.
  C.playFile("M6 - Film 2026-12-23 21h05.ts", "M6 - Film");
  // Opening waits for the whole list, which shows that this channel isn't locked; so it happens
  // without a question.
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  expect(prompt).not.toHaveBeenCalled();

  expect(files().map(({ title }) => title)).toEqual(["Enregistrements protégés"]);
  // So has what is planned, without any file.
  const lib = REC.lib.splice(0);
  expect(files()).toEqual([]);
  REC.sched = [
    { id: "s", cid: "tf1", name: "TF1", title: "", url: "", s: NOW + MINUTE, e: NOW + 2 * MINUTE },
  ];
  expect(files().map(({ title }) => title)).toEqual(["Enregistrements protégés"]);
  REC.sched = [];
  REC.lib = lib;
  // From here on the prompt is answered with the right code, and the row gives way to the names.
  typed = "2580";
  await files()[0]!.ok();
  expect(files().map(({ title }) => title)).toEqual(["TF1 - Film"]);
  Reflect.deleteProperty(rec, "open");
  Reflect.deleteProperty(D, "loadFull");
  Object.assign(S, { pin: "", lock: [] });
  Object.assign(lockHook, before);
  globalThis.VynAndroid = undefined;
  changed("profile");
});

test("a television that has forgotten everything asks for the code that its copies have", async () => {
  // The application has no code itself, while its copy has one. The files are therefore held back
  // as if the code were still set.
  const settings = { pin: await newPin("2580"), srcs: [{ id: "a", kind: "xt", h: "http://tv", u: "u" }] };
  globalThis.appx = {
    backupList: async () => ["auto-2026-12-24.json"],
    backupRead: async () => JSON.stringify({ v: 3, settings }),
  } as unknown as typeof globalThis.appx;
  let typed: string | null = null;
  const prompt = (id: string) => queueMicrotask(() => globalThis.__andPrompt(id, typed));
  globalThis.VynAndroid = { prompt } as unknown as typeof VynAndroid;
  const open = vi.fn(async () => {});
  Object.assign(rec, { open });
  installGate();
  changed("profile");
  await recRefresh(true);
  const last = () => recRows().at(-1)!;
  expect(last().title).toBe("Enregistrements protégés");
  // The question is answered with null, so the file isn't opened, neither now nor when the code is
  // typed later.
  C.playFile("TF1 - Film 2026-12-23 21h05.ts", "TF1 - Film");
  await last().ok();
  expect(last().title).toBe("Enregistrements protégés");
  typed = "2580";
  await last().ok();
  expect(last().title).toBe("TF1 - Film");
  expect(open).not.toHaveBeenCalled();
  C.playFile("TF1 - Film 2026-12-23 21h05.ts", "TF1 - Film");
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  // Moves the date past the time for which the code holds. Nothing runs by itself at that moment:
  // the tick of the minute makes the application look and close the list.
  vi.setSystemTime(Date.now() + opt("unlockMin") * MINUTE);
  changed("minute");
  await vi.waitFor(() => expect(last().title).toBe("Enregistrements protégés"));
  Reflect.deleteProperty(rec, "open");
  globalThis.appx = globalThis.VynAndroid = undefined;
  changed("profile");
});

test("offsets of the guide that are tried leave what is planned where it was, and record nothing", async () => {
  // The objects are picked before two more are put in front, so they stay the airings of 20:30 and
  // 21:30.
  const [news, , chosen] = D.E["tf1"]!.slice(2);
  // Earlier airings of the same title, at 17:30 and 18:30. An offset of 3 or 2 hours puts one of
  // them at 20:30, just where the real one is planned, so that they could be taken for each other.
  D.E["tf1"]!.unshift(show("Le journal", -150), show("Le journal", -90));
  await recRule(tf1, news!);
  await recProgram(tf1, chosen!);
  // Sorted, because plans that are moved may come back in another order. The starts have equally
  // many digits, so sorting them as text keeps them in time.
  const planned = () => host.plans.map(({ title, ps, s, e }) => [ps, s, e, title]).sort();
  const was = planned();
  expect(was).toHaveLength(3);
  // Goes back and forth and returns to 0. At -1 the airing of 20:30 would stand at 19:30, already
  // past, and the host would record it at once.
  for (const h of [-1, -3, 0, 1, 2, 3, -2, -3, 0]) {
    void setOpt("epgOffset", h);
    await applyRules();
    // The host would begin at once.
    expect(host.plans.filter((p) => p.s <= NOW)).toEqual([]);
  }
  expect(planned()).toEqual(was);
});

test("what is planned follows its channel to a new address", async () => {
  const plan = { cid: "tf1", name: "TF1", title: "", s: NOW + HOUR, e: NOW + 2 * HOUR, rep: "day" as const };
  // Given to the host directly, with the old address, as a plan that was made before the address
  // changed.
  await rec.schedAdd({ ...plan, url: tf1.url! });
  const url = "http://tv.test/new-password/tf1.ts";
  S.ch = [{ ...tf1, url }];
  reindex();
  await applyRules();
  // The array must match in length too: the plan has the new address, and the old one isn't left
  // beside it.
  expect(host.plans).toMatchObject([{ ...plan, url }]);
});
