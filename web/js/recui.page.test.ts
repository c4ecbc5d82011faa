/*
 * Tests recording through the whole page: plans and repeating rules, the choice between watching
 * and recording when connections are few, locks and children, the folder of recordings, and
 * downloads. The recorder is a fake in globalThis.rec that keeps its jobs in host; the page
 * registers its handlers there, so a test can raise the recorder's events itself. beforeAll starts
 * the page once, with old plans already in S. Before each test the date, the fake, the page's
 * state and the guide are put back, and a poll then makes the page see the emptied recorder. The
 * tests press buttons and read rows, notices and S.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { answer, click, desktop, item, press, reset, show, texts } from "../../test/desktop";
import { read } from "../../test/read";
import { holdGuide } from "../common/guide/programmes";
import { reads } from "./app/connections";
import { download } from "./app/download";
import { mayWatch } from "./app/lock";
import { play } from "./app/play";
import { chChanged, st } from "./app/state";
import { player } from "./app/video";
import { drawNow, tell } from "./changes";
import { clock } from "./clock";
import { newPin } from "./lib/pin";
import { recordingAt } from "./lib/streams";
import { HOUR, MINUTE } from "./lib/units";
import { addChannel, count } from "./multiview";
import { log } from "./player";
import { relock } from "./profiles";
import { addRule, applyRules, askFolder, chooseFolder, openPlan, pollRec, RECS, toggleRec } from "./recui";
import { addPlan, removeRule, tick } from "./recui/plan";
import { chooseSyncFolder, recommend, resetAll } from "./settings/actions";
import { log as showLog } from "./settings/panels";
import { boot, opt, S, setOpt } from "./store";
import type { Source } from "./types/catalog";
import type { HostEvents } from "./types/host";
import type { LibraryFile, RecordingSchedule, RecordingStart, RunningRecording } from "./types/recording";
import { closePop } from "./ui";
import { $, $$ } from "./util";

/** A Friday. */
const NOW = new Date(2026, 4, 15, 21).getTime();

/** A recorder that takes everything, unless `refuse` says otherwise. */
const host = {
  running: new Map<string, RunningRecording>(),
  started: [] as RecordingStart[],
  files: [] as LibraryFile[],
  refuse: undefined as { reason?: string; free?: number; error?: string } | undefined,
  // These three do nothing until the page registers its own handlers through onEnd, onCrowded and
  // onWarn. From then on, calling host.end and the others plays the recorder's part.
  end: (_: HostEvents["rec:end"]) => {},
  crowded: (_: HostEvents["rec:crowded"]) => {},
  warn: (_: HostEvents["rec:warn"]) => {},
};
// Both globals must stand before desktop() starts the page in beforeAll.
globalThis.appx = {};
globalThis.rec = {
  relay: true,
  // A refusal leaves no trace in `started` or `running`, so a test can tell an attempt from a
  // recording. Otherwise the job is kept under the id it was given, and its file is named after
  // it: "Une Film" becomes /films/Une Film.ts.
  async start(o) {
    if (host.refuse) return { ok: false, ...host.refuse };
    host.started.push(o);
    host.running.set(o.id, { id: o.id, file: `/films/${o.name}.ts`, start: Date.now(), bytes: 0 });
    return { ok: true, file: `/films/${o.name}.ts` };
  },
  // The job is read before it is deleted, because the end event needs its file. Stopping an id
  // that isn't running raises no event.
  async stop(id) {
    const job = host.running.get(id);
    if (host.running.delete(id)) host.end({ id, file: job!.file, bytes: 1 });
  },
  list: async () => [...host.running.values()],
  library: async () => host.files,
  space: async () => ({ free: 1.5e9, dir: "/films" }),
  convert: async () => ({ ok: true }),
  onEnd(f) {
    host.end = f;
  },
  onWarn(f) {
    host.warn = f;
  },
  onCrowded(f) {
    host.crowded = f;
  },
  rest: vi.fn(async () => {}),
};

/**
 * Gives x0, x1 and x2, whose guide ids are t0, t1 and t2. A guide held under t0 is therefore that
 * of "Une".
 */
const channels = ["Une", "Deux", "Trois"].map((name, i) =>
  item(`x${i}`, name, { tvg: `t${i}`, url: `http://tv/live/u/p/${i}.ts` }),
);
const [one, two] = channels as [(typeof channels)[0], (typeof channels)[0]];
/**
 * Unless told otherwise, a plan began an hour ago and ends in an hour, so the next tick finds it
 * due. Its address differs from the channel's on purpose: a test can then see which of the two was
 * used.
 */
const plan = (more: Partial<RecordingSchedule>): RecordingSchedule => ({
  ...{ id: `p${Math.random()}`, cid: "x0", url: "http://old", name: "Une", title: "Film" },
  ...{ s: NOW - HOUR, e: NOW + HOUR },
  ...more,
});
/**
 * Only "Deux" belongs to x1; any other name gives a job on x0.
 */
const running = (name: string): RunningRecording => ({
  ...{ id: name === "Deux" ? "x1" : "x0", file: `/films/${name}.ts` },
  ...{ start: NOW, bytes: 0 },
});
/**
 * Sets by hand what the page knows while something plays, without loading a stream. The relay id
 * is cleared so that a test before can't make this look like the picture of a recording.
 */
const watch = (c: typeof one) => {
  st.cur = c;
  player.item = { id: c.id, name: c.name, url: c.url!, live: c.type === "live" };
  player.state = "playing";
  globalThis.__relayId = null;
};
const rows = (id: string) => $$(`#${id} li`).map((li) => read(li)!.replace(/\s*\n\s*/g, " "));
const toasts = () => texts("#toasts > *");

/** What the first look at the schedules found. */
let first: { sch: RecordingSchedule[]; said: string[] };

// Runs once: the page isn't started again between tests, so what they leave behind must be undone
// by beforeEach or by themselves.
beforeAll(async () => {
  // Only Date is faked, and it stands still at NOW. Timers stay real, so waitFor and the page's
  // own delays go on as usual.
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  // What is over is known a minute after the start.
  const { now } = performance;
  // The real method was taken out first, or the mock would call itself; it is called on
  // `performance` because it needs its own object.
  vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + MINUTE);
  // One plan that was missed, one that repeats and was missed yesterday, and one marked as
  // started, which must not be reported. They are set before desktop(), so that the page meets
  // them as it starts.
  S.sch = [
    plan({ title: "Manqué", s: NOW - 3 * HOUR, e: NOW - HOUR }),
    plan({ title: "Chaque jour", s: NOW - 26 * HOUR, e: NOW - 25 * HOUR, ps: NOW - 26 * HOUR, rep: "wd" }),
    plan({ title: "Fait", s: NOW - 3 * HOUR, e: NOW - HOUR, on: 1 }),
  ];
  await desktop();
  // From here on loading only notes the item. Tests read player.item to learn what would play.
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
  // Three plans come down to one once the page has looked at them. The result is kept in `first`,
  // since beforeEach resets the page before the first test can look.
  await vi.waitFor(() => expect(S.sch).toHaveLength(1));
  first = { sch: S.sch, said: S.o.recWarn!.map((w) => w.msg) };
});
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  // A test before may have moved the date. Telling the clock that the machine slept makes it
  // accept the jump back; otherwise tick could leave all plans alone.
  clock.slept();
  host.running.clear();
  Object.assign(host, { started: [], files: [], refuse: undefined });
  reset({ ch: channels });
  holdGuide({ E: {}, N: {}, I: {} });
  tell("guide");
  // Comes last: the fake is empty by now, and the poll makes the page forget recordings of the
  // test before.
  await pollRec();
});
afterEach(() => {
  player.item = null;
  vi.useRealTimers();
});

it("says what was missed while it was closed, and goes on with what is repeated", () => {
  expect(first.said).toEqual([
    "« Chaque jour » n'a pas été enregistré : Vyn TV était fermé ou en veille.",
    "« Manqué » n'a pas été enregistré : Vyn TV était fermé ou en veille.",
  ]);
  // Yesterday's is over, today's too: the next one is on Monday.
  const monday = NOW - 2 * HOUR + 72 * HOUR;
  // The plan stood at Thursday 19:00. Friday's 19:00 to 20:00 is over at 21:00 too, and "wd" skips
  // the weekend: Friday 19:00 plus 72 h is Monday 19:00.
  expect(first.sch).toMatchObject([
    { title: "Chaque jour", s: monday, e: monday + HOUR, ps: monday, rep: "wd" },
  ]);
});

it("starts what is due with today's address, and the next on the same channel after it", async () => {
  S.sch = [
    plan({ rep: "day" }),
    plan({ title: "Suite", s: NOW - MINUTE }),
    plan({ title: "Demain", s: NOW + 1 }),
  ];
  await tick();
  expect(host.started).toEqual([
    { id: "x0", url: one.url, name: "Une Film", dir: "", ms: HOUR, from: NOW - HOUR },
  ]);
  // A repeated plan splits when it starts: the running one is marked and loses its `rep`, and a
  // new one at the end of the list carries it on. "Demain" begins 1 ms after NOW, and so isn't due
  // while the date stands still.
  expect(S.sch.map((p) => [p.title, p.on ?? 0, p.rep])).toEqual([
    ["Film", 1, undefined],
    ["Suite", 0, undefined],
    ["Demain", 0, undefined],
    ["Film", 0, "day"],
  ]);
  // "Suite" is due as well, but its channel is being recorded, so a second tick starts nothing.
  await tick();
  expect(host.started).toHaveLength(1);

  // What the user stops isn't started again.
  await openPlan();
  drawNow();
  // Stopping frees the channel. "Suite" takes its turn, while "Film" is marked as started and
  // stays stopped although its time isn't over.
  press("Arrêter");
  await vi.waitFor(() => expect(host.started.map((o) => o.name)).toEqual(["Une Film", "Une Suite"]));
});

it("leaves the plans alone while the clock is hours off, and knows a standby from that", async () => {
  const later = [
    plan({ title: "Manqué", s: NOW + HOUR, e: NOW + 1.5 * HOUR }),
    plan({ title: "À l'heure", s: NOW + 1.9 * HOUR, e: NOW + 3 * HOUR }),
  ];
  S.sch = later;
  // The date jumps two hours with no word of a standby, which looks like a wrong clock. "Manqué"
  // would be over by now and "À l'heure" due for six minutes, yet neither may be touched.
  vi.setSystemTime(NOW + 2 * HOUR);
  await tick();
  expect([S.sch, host.started]).toEqual([later, []]);
  // The same two hours are now explained by a standby: the first plan is dropped as missed, and
  // the second one starts.
  clock.slept();
  await tick();
  expect([S.sch, host.started.map((o) => o.name)]).toEqual([[later[1]], ["Une À l'heure"]]);
});

it("lets a child take back what he recorded or planned himself, and nothing of his father's without the code", async () => {
  const person = (id: string, kids: boolean) => ({ id, name: id, color: "#3da9ff", kids });
  S.profiles = [person("p0", false), person("p1", true)];
  S.pin = await newPin("2580");
  const later = { s: NOW + HOUR, e: NOW + 2 * HOUR };
  await addPlan(one, { title: "À lui", ...later });
  // This one has begun already, so adding it starts a recording on x1. With the plan and the rule,
  // the father then has one entry in each of the three lists.
  await addPlan(two, { title: "Commencé", s: NOW - MINUTE, e: NOW + HOUR });
  addRule(one, "Le journal", NOW);
  await vi.waitFor(() => expect(host.running.size).toBe(1));

  S.prof = "p1";
  tell("profile");
  await addPlan(one, { title: "À l'enfant", ...later, e: NOW + 3 * HOUR });
  addRule(two, "Dessins animés", NOW);
  // Records x0 for the child. Each list now holds one entry of his and one of his father's, hence
  // 2, 2, 2.
  await toggleRec(one);
  await openPlan();
  const all = () => ["rNow", "rSch", "rRul"].map((id) => rows(id).length);
  expect(all()).toEqual([2, 2, 2]);
  // Finds the row by its text, so that the order of the lists doesn't matter.
  const undo = (name: string) => {
    const row = $$("#rLists li").find((li) => read(li)!.includes(name))!;
    click($("button", row)!);
  };
  for (const name of ["Une.ts", "À l'enfant", "Dessins animés"]) undo(name);
  await vi.waitFor(() => expect(all()).toEqual([1, 1, 1]));
  for (const name of ["Commencé", "À lui", "Le journal"]) {
    undo(name);
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
    // The question for the code is left unanswered. The dialog has to be closed again before the
    // next row, or the next wait would be satisfied by the old question.
    $("#askC")!.click();
    await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false));
  }
  expect(all()).toEqual([1, 1, 1]);
});

it("goes back to what was watched when a planned recording can't start, and keeps why", async () => {
  Object.assign(S.o, { maxConn: 1 });
  watch(two);
  // The message gives the free space in units of 1024 × 1024 bytes: 5e8 bytes make 477 Mo.
  host.refuse = { reason: "disk", free: 5e8 };
  S.sch = [plan({})];
  await tick();
  const why = "« Film » : Disque presque plein (477 Mo libres) : libérez de la place ou changez de dossier";
  expect(toasts()).toEqual([why]);
  // With a single connection the picture had to make way before the recorder was asked. Since it
  // refused, the channel watched before has to come back.
  await vi.waitFor(() => expect(player.item?.id).toBe(two.id));

  drawNow();
  expect($("#bRec")!.className).toContain("news");
  await openPlan();
  drawNow();
  expect(read($("#rNews b"))).toBe(why);
  // The notice outlives its toast: it stays in the dialog until it is acknowledged here.
  press("Compris");
  await vi.waitFor(() => expect($("#rNews")!.hidden).toBe(true));
});

it("goes on in its place when a planned recording takes over its stream, and ends for any other", async () => {
  Object.assign(S.o, { maxConn: 1 });
  // Full screen is only pretended, so that a call to exitFullscreen can be counted.
  const full = vi.spyOn(document, "fullscreenElement", "get").mockReturnValue($("#stage"));
  const leave = vi.spyOn(document, "exitFullscreen").mockResolvedValue();
  Object.assign(st, { tab: "film", q: "le" });
  watch(one);
  S.sch = [plan({})];
  await tick();
  // The channel watched is the one to be recorded, so the picture goes on from the recording's
  // relay. The tab, the search and full screen stay as they were.
  expect([player.item?.relay, st.tab, st.q, leave.mock.calls.length]).toEqual([true, "film", "le", 0]);

  // The first recording has to be gone from the page too, or the next plan on the same channel
  // would wait behind it.
  host.running.clear();
  await pollRec();
  watch(item("v1", "Film", { type: "film", url: "http://tv/movie/u/p/1.mkv" }));
  S.sch = [plan({})];
  await tick();
  expect([player.item, leave.mock.calls.length]).toEqual([null, 1]);
  expect(toasts().at(-1)).toContain("la lecture a été arrêtée");
  full.mockRestore();
  leave.mockRestore();
});

/**
 * Stands outside the tests because two rows of the table below use it.
 */
const film = item("v1", "Film", { type: "film", url: "http://tv/movie/u/p/1.mkv" });

// The last column tells whether watching has to end. A recording played from this page's own
// address and a channel of source "b" take nothing from the connection that is lacking, so they go
// on.
it.each([
  ["a channel", () => watch(two), true],
  ["a film", () => watch(film), true],
  [
    "a film in the phone's own player",
    () => Object.assign(globalThis, { __andPlaying: !!(st.cur = film) }),
    true,
  ],
  ["several pictures", () => addChannel(two), true],
  ["a recording", () => watch({ ...two, url: `${location.origin}/recrelay/x1.ts` }), false],
  ["another subscription", () => watch({ ...two, id: "y1", s: "b" }), false],
])("%s gives a planned recording the connection that it lacks, if it has one", async (_, begin, ends) => {
  S.srcs = ["a", "b"].map((id) => ({ id, kind: "m3u", name: id, at: 0, on: true }) as (typeof S.srcs)[0]);
  // Plays the phone's own player: being stopped clears the flag by which the page knows that it
  // runs.
  const stop = vi.fn(() => void (globalThis.__andPlaying = false));
  vi.stubGlobal("android", { stop });
  await begin();
  // Several pictures are counted apart from the single player, so both are asked.
  const held = () => reads() || !!count();
  const before = held();
  host.crowded({ id: "x0", name: "Une Film", of: "tv u" });
  const said =
    "Enregistrement programmé de « Une » lancé : la lecture a été arrêtée (une seule connexion)Regarder";
  // Where nothing has to end, the expected values are read after the event too: what counts is
  // that the state before equals the state now, and that nothing was said.
  expect([before, held(), toasts()]).toEqual(ends ? [true, false, [said]] : [reads(), reads(), []]);
  expect(!!st.cur).toBe(!ends);
  host.end({ id: "x0", file: "/films/Une.ts", bytes: 1 });
  vi.unstubAllGlobals();
});

it("asks which of two recordings has the only connection, and has a download wait for the viewer", async () => {
  Object.assign(S.o, { maxConn: 1 });
  await toggleRec(one);
  // Not awaited: it settles only once the question that it opens has been answered below.
  void toggleRec(two);
  await vi.waitFor(() => expect($(".pop")).not.toBeNull());
  expect(read($(".pop"))).toContain("« Une » est en cours d'enregistrement : un seul flux à la fois");
  press("Arrêter « Une » et enregistrer « Deux »");
  await vi.waitFor(() => expect([...host.running.keys()]).toEqual(["x1"]));

  host.running.clear();
  host.running.set("dl1", { id: "dl1", file: "/films/a.mkv", start: NOW, bytes: 1, dl: true });
  await pollRec();
  watch(two);
  // Plays a provider that refuses the stream, and returns the label of the last button offered.
  // The failure has to be told anew for each new situation, since the offer is made when it
  // arrives.
  const refused = () => {
    player.state = "reconnecting";
    player.emit("fail", { id: "x1", live: true, reason: "saturé", code: 458, mode: "", fmt: "" });
    return texts(".toast .btn").at(-1);
  };
  // The picture isn't left to the player's next try, which may be 10 s away.
  const again = vi.spyOn(player, "reconnect").mockImplementation(() => {
    player.state = "playing";
  });
  const comes = () => vi.waitFor(() => expect(player.state).toBe("playing"));
  refused();
  press("Mettre le téléchargement en attente");
  expect(globalThis.rec!.rest).toHaveBeenCalledWith("dl1");
  await comes();

  // A recording beside it is older, and would lose its end.
  host.running.clear();
  host.running.set("x0", { id: "x0", file: "/films/Une.ts", start: NOW, bytes: 1 });
  host.running.set("dl1", { id: "dl1", file: "/films/a.mkv", start: NOW, bytes: 1, dl: true });
  await pollRec();
  // Both a download and a recording hold connections now. The download is offered, as it can wait
  // and go on later.
  expect(refused()).toBe("Mettre le téléchargement en attente");
  host.running.delete("dl1");
  // His own before that of others, which may need a code.
  host.running.set("x9", { id: "x9", file: "/films/Sien.ts", start: NOW, bytes: 1 });
  // Makes x9 a recording of the profile in use, while nothing says whose x0 is. The offer must
  // then name "Sien", although x0 has been in the list for longer.
  void setOpt("recBy", { "/films/Sien.ts": S.prof });
  await pollRec();
  refused();
  expect(texts(".toast span").at(-1)).toContain("Sien");
  host.running.delete("x9");
  $("#toasts")!.replaceChildren();
  await pollRec();
  expect(refused()).toBe("Arrêter l'enregistrement");
  press("Arrêter l'enregistrement");
  await comes();
  expect(host.running.size).toBe(0);
  await toggleRec(one);
  refused();
  // Stops the recording by hand instead of through the offer. The picture has to come back at once
  // in that case too.
  await toggleRec(one);
  expect(player.state).toBe("playing");
  const other = new BroadcastChannel("vyn-detached");
  // Listens before the button is pressed, or the "close" message could pass unheard.
  const closed = new Promise((done) => {
    other.onmessage = ({ data }) => data === "close" && done(true);
  });
  other.postMessage({ at: Date.now() + 1, plays: true, holds: true, of: "elsewhere" });
  other.postMessage({ at: Date.now() + 1, plays: true, holds: true });
  // Messages on a BroadcastChannel arrive later, so the refusal is repeated until the page has
  // heard of the other window and offers to close it.
  await vi.waitFor(() => expect(refused()).toBe("Fermer la fenêtre détachée"));
  press("Fermer la fenêtre détachée");
  expect(await closed).toBe(true);
  await comes();
  again.mockRestore();
  other.close();
});

it("asks the same over a picture that a recording has cut off: there is no stream to share", async () => {
  Object.assign(S.o, { maxConn: 1 });
  await toggleRec(one);
  watch(two);
  // The picture isn't playing, but it still wants the stream that the recording of "Une" holds, so
  // the question has to come all the same.
  player.state = "reconnecting";
  void toggleRec(two);
  await vi.waitFor(() => expect($(".pop")).not.toBeNull());
  press("Arrêter « Une » et enregistrer « Deux »");
  // The viewer gets "Deux" back through the relay of its recording: one connection serves both.
  await vi.waitFor(() => expect([[...host.running.keys()], player.item?.relay]).toEqual([["x1"], true]));
  await vi.waitFor(() => expect(toasts().at(-1)).toContain("vous regardez le même flux"));
});

it.each([
  ["which is then known", () => {}, { a: false }],
  [
    "which also shows where each stream cuts off the other",
    () => Object.assign(host.running.get(one.id)!, { bytes: 9, lacks: true }),
    { a: false },
  ],
  ["which another channel that is loading doesn't prove", () => tell("playing"), {}],
])(
  "says that nothing was recorded when nobody answers how to go on with one stream, %s",
  async (_, zap, known) => {
    Object.assign(S.o, { maxConn: 1 });
    // Kept short so that the question comes within the second that waitFor allows by default.
    globalThis.__dualMs = 50;
    watch(two);
    await toggleRec(one);
    zap();
    await vi.waitFor(() => expect(texts(".pop button")).toContain("Enregistrer et regarder « Une »"));
    // Closes the question without an answer, which must count neither as a yes nor as silence: a
    // notice says that nothing was recorded.
    closePop();
    await vi.waitFor(() => expect(toasts().at(-1)).toBe("Rien n'a été enregistré : Une"));
    // What was learnt is kept by source: false under "a" means that it doesn't bear two streams at
    // once. In the last row another channel began to load meanwhile, so nothing may be concluded.
    expect(S.o.dualOk).toEqual(known);
  },
);

it("learns that the recording took the stream of a picture which gave up meanwhile", async () => {
  Object.assign(S.o, { maxConn: 1 });
  globalThis.__dualMs = 50;
  watch(two);
  await toggleRec(one);
  Object.assign(host.running.get(one.id)!, { bytes: 9 });
  // The recording has received bytes while the picture has failed. Together they show that one
  // stream pushed out the other, and the recording is kept.
  player.state = "error";
  await vi.waitFor(() => expect(toasts().at(-1)).toContain("la lecture a été coupée"));
  expect([S.o.dualOk, RECS.has(one.id)]).toEqual([{ a: false }, true]);

  // The recorder fails to stop just once. The recording must stay in RECS, since nothing has
  // confirmed its end, and the reason is shown.
  const stop = vi.spyOn(globalThis.rec!, "stop").mockRejectedValueOnce(new Error("refusé"));
  await toggleRec(one);
  expect([toasts().at(-1), RECS.has(one.id)]).toEqual(["Échec : refusé", true]);
  stop.mockRestore();
});

it("leads from a recording that ends back to its channel, unless the player was closed meanwhile", async () => {
  for (const closes of [false, true]) {
    watch(one);
    globalThis.__relayId = one.id;
    player.item!.relay = true;
    host.end({ id: one.id, file: "/films/Une.ts", bytes: 1 });
    if (closes) player.item = null;
    // A real wait, long enough for the page's own delay after the end of a recording.
    await new Promise((done) => setTimeout(done, 700));
    // Three outcomes are told apart: null for a closed player, false for one still on the relay,
    // true for one back on its channel. A player closed during the delay must not be opened again.
    expect(player.item && !player.item.relay).toBe(closes ? null : true);
  }
});

it("keeps a download that was given up among what went wrong, and none that the user stopped", async () => {
  void setOpt("recWarn", []);
  const end = { id: "dl1", vod: true, done: false };
  // `rests` makes the difference between these two: "Un" leaves nothing to take up again and gives
  // no lasting warning, while "Deux" does.
  host.end({ ...end, file: "/films/Un.mkv", bytes: 0, rests: false });
  host.end({ ...end, file: "/films/Deux.mkv", bytes: 9, rests: true });
  const kept = "« Deux.mkv » n'est pas téléchargé en entier : « Télécharger » le reprend où il en était.";
  await vi.waitFor(() => expect(opt("recWarn").map((w) => w.msg)).toEqual([kept]));
  const before = toasts();
  // `told` marks an end that the user knows of already, so no further notice may appear.
  host.end({ ...end, file: "/films/Trois.mkv", bytes: 0, rests: false, told: true });
  expect(toasts()).toEqual(before);
});
it("takes the connection of a download, and not that of the viewer", async () => {
  // Two connections, taken by the download and the viewer. The planned recording makes a third,
  // and the viewer must not be the one who pays for it.
  Object.assign(S.o, { maxConn: 2 });
  host.running.set("dl1", { id: "dl1", file: "/films/a.mkv", start: NOW, bytes: 1, dl: true });
  await pollRec();
  watch(two);
  S.sch = [plan({})];
  await tick();
  expect([player.item?.id, RECS.has("x0")]).toEqual([two.id, true]);
});
it("asks for a planned recording's stream when the player has let go of its own", async () => {
  Object.assign(S.o, { maxConn: 1 });
  watch(two);
  // Gives the video element a source, so that the player has something to let go of.
  player.v.setAttribute("src", "data:,");
  const [asked, start] = [vi.spyOn(globalThis, "fetch"), vi.spyOn(globalThis.rec!, "start")];
  S.sch = [plan({})];
  await tick();
  const isOver = asked.mock.calls.findIndex(([, how]) => how?.method === "HEAD");
  // Call orders are counted across all mocks, so they can be compared. Without a HEAD request the
  // index is -1, the order undefined, and the check fails.
  expect(asked.mock.invocationCallOrder[isOver]).toBeLessThan(start.mock.invocationCallOrder[0]!);
  asked.mockRestore();
  start.mockRestore();
});
it("doesn't count what another subscription records", async () => {
  // Each source allows two streams. On "a" the viewer and the plan make exactly two; counting y1,
  // which belongs to "b", would make three and stop the picture.
  const info = { maxc: 2 } as Source["info"];
  S.srcs = ["a", "b"].map((id) => ({ id, kind: "m3u", name: id, at: 0, on: true, info }));
  reset({ srcs: S.srcs, ch: [...channels, item("y1", "Ailleurs", { s: "b", url: "http://b/1.ts" })] });
  host.running.set("y1", { id: "y1", file: "/films/y.ts", start: NOW, bytes: 1 });
  await pollRec();
  watch(two);
  S.sch = [plan({})];
  await tick();
  expect([player.item?.id, RECS.has("x0")]).toEqual([two.id, true]);
});
it("leaves the viewer what he chose while a planned recording began", async () => {
  Object.assign(S.o, { maxConn: 1 });
  watch(one);
  let answer = (_: { ok: boolean }) => {};
  const start = vi.spyOn(globalThis.rec!, "start");
  // The recorder's answer is held back, so that the user can act between the request and the
  // reply.
  start.mockReturnValueOnce(new Promise((done) => (answer = done)));
  S.sch = [plan({})];
  const begun = tick();
  // The channel is already being started, so this must not ask the recorder a second time: the
  // count of calls below stays at 1.
  await toggleRec(one);
  watch(two);
  answer({ ok: true });
  await begun;
  expect([start.mock.calls.length, player.item?.id]).toEqual([1, two.id]);
  start.mockRestore();
});

it("records every broadcast of a programme, but for those that the user calls off", async () => {
  const at = (h: number, t: string) => ({ s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR, t });
  // One is on now, one is another programme, one differs in case and ending, and one is 200 h
  // away. Two get planned: the title is matched loosely, and the last lies too far ahead.
  const list = [at(-0.5, "LE JOURNAL"), at(2, "Autre"), at(24, "Le Journal (HD)"), at(200, "Le Journal")];
  holdGuide({ E: { t0: list }, N: {}, I: {} });
  addRule(one, "Le Journal", NOW);
  expect(toasts()[0]).toContain("2 diffusions programmées");
  expect(S.sch).toMatchObject([
    { title: "LE JOURNAL", s: NOW - HOUR / 2 - 2 * MINUTE, e: NOW + HOUR / 2 + 2 * MINUTE },
    { title: "Le Journal (HD)", ps: NOW + 24 * HOUR },
  ]);
  expect(applyRules()).toBe(0);

  // The guide was an hour early. What was called off stays so.
  void setOpt("epgAuto", 60);
  tell("guide");
  // The guide moves by an hour, and the plans with it: -0.5 h becomes 0.5 h, and 24 h becomes 25
  // h.
  expect(S.sch.map((p) => p.ps)).toEqual([NOW + HOUR / 2, NOW + 25 * HOUR]);
  expect(applyRules()).toBe(0);

  void openPlan();
  await vi.waitFor(() => {
    drawNow();
    // waitFor may run this more than once. The check on the length keeps a second run from calling
    // off the other plan too.
    if (S.sch.length === 2) click($$("#rSch button")[1]!);
    expect(S.sch).toHaveLength(1);
  });
  expect(applyRules()).toBe(0);

  // The guide corrects itself: what is planned moves with it, and what was called off stays so.
  const moved = list.map((p) => ({ ...p, s: p.s + 2 * MINUTE, e: p.e + 5 * MINUTE }));
  holdGuide({ E: { t0: moved }, N: {}, I: {} });
  // The guide's times plus the hour that epgAuto adds. The middle entry is the other programme,
  // and is skipped.
  const [planned, , off] = moved.map((p) => ({ s: p.s + HOUR, e: p.e + HOUR }));
  // The end moves by the guide's 5 minutes and keeps its margin of 2. The broadcast called off has
  // moved by 2 minutes as well, and must still be recognised.
  expect([applyRules(), S.sch]).toMatchObject([0, [{ ps: planned!.s, e: planned!.e + 2 * MINUTE }]]);
  // The rule is chosen again where it was called off.
  $("#toasts")!.replaceChildren();
  // Choosing the rule at that broadcast lifts the refusal. It must not add a second rule: one
  // rule, two plans.
  addRule(one, "Le Journal", off!.s);
  expect([S.rules.length, S.sch.length]).toEqual([1, 2]);
  expect(toasts()[0]).toContain("2 diffusions programmées");
  drawNow();
  // Removing the rule takes its plans along.
  click("#rRul button");
  await vi.waitFor(() => expect([S.rules, S.sch]).toEqual([[], []]));
});

it("leaves a child nothing to call off that his father has wanted too since", async () => {
  const news = (h: number) => ({ t: "Le journal", s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR });
  holdGuide({ E: { t0: [2, 24].map(news) }, N: {}, I: {} });
  const as = (prof: string) => {
    S.prof = prof;
    tell("profile");
  };
  const whose = () => [...S.rules, ...S.sch].map((p) => p.by);
  as("child");
  addRule(one, "Le journal", NOW);
  as("father");
  const { s, e } = S.sch[0]!;
  await addPlan(one, { title: "Le journal", s, e });
  // In the order rule, first plan, second plan. The father asked for the first broadcast as well,
  // so that plan no longer counts as the child's.
  expect(whose()).toEqual(["child", undefined, "child"]);
  as("child");
  await removeRule(S.rules[0]!.id);
  // The child's rule goes with the plan that was his alone; the one his father wanted stays.
  expect(S.sch.map((p) => p.s)).toEqual([s]);

  addRule(one, "Le journal", NOW);
  expect(whose()).toEqual(["child", undefined, "child"]);
  as("father");
  addRule(one, "Le journal", NOW);
  // Once the father has chosen the rule himself, neither it nor its plans are the child's to call
  // off.
  expect(whose()).toEqual([undefined, undefined, undefined]);
});

it("leaves plans alone when the clocks change, and puts right those that one offset had wrong beyond that", () => {
  const film = (t: string) => ({ s: Date.parse(t), e: Date.parse(t) + HOUR, t: "Film" });
  // The guide states 21:00 for both evenings.
  const list = [film("2026-10-24T21:00Z"), film("2026-10-25T21:00Z")];
  holdGuide({ E: { t0: list }, N: {}, I: {} });
  void setOpt("epgAuto", -120);
  tell("guide");
  // Plans made with one offset for both evenings: 21:00 less two hours is 19:00 UTC on each.
  S.sch = list.map(({ s, e }) => plan({ s: s - 2 * HOUR, e: e - 2 * HOUR, ps: s - 2 * HOUR }));
  const starts = () => S.sch.map((p) => new Date(p.ps!).toISOString().slice(8, 16));
  void setOpt("epgZone", "Europe/Brussels");
  tell("guide");
  // In Brussels 21:00 is 19:00 UTC on the 24th, but 20:00 UTC on the 25th, when summer time has
  // ended. Only the second plan has to move.
  expect(starts()).toEqual(["24T19:00", "25T20:00"]);
  // With a zone set, a new automatic offset must change nothing.
  void setOpt("epgAuto", -60);
  tell("guide");
  expect(starts()).toEqual(["24T19:00", "25T20:00"]);
});

it("has every plan where it was, however many offsets of the guide the user has tried", async () => {
  const show = (t: string, h: number) => ({ t, s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR });
  const [film, series] = [show("Film", 3), show("Série", 5)];
  holdGuide({ E: { t0: [film, series] }, N: {}, I: {} });
  S.sch = [plan({ ...film, title: "Film", ps: film.s })];
  const rule = { id: "r", cid: "x0", key: "serie", title: "Série", name: "Une" };
  S.rules = [{ ...rule, off: [[series.s, series.e]] }];
  // A deep copy, as plans and rules may be changed in place, and comparing them with themselves
  // would prove nothing.
  const was = structuredClone([S.sch, S.rules]);
  const all = Array.from({ length: 25 }, (_, i) => i - 12);
  for (const back of [() => setOpt("epgOffset", 0), resetAll]) {
    // On the last one they would have begun already.
    for (const h of [...all, 0, -2, -7]) void setOpt("epgOffset", h);
    // Not awaited, because it waits for the answer given on the next line. The same holds for
    // resetAll below, the only one of the two ways back that asks.
    void recommend();
    await answer();
    const done = back();
    if (back === resetAll) await answer();
    await done;
    expect([S.sch, S.rules]).toEqual(was);
  }
});

it("records nothing that is on by an offset which the user only tries", () => {
  const news = (h: number) => ({ t: "Le journal", s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR });
  holdGuide({ E: { t0: [-2.5, -1.5, 0.5, 24].map(news) }, N: {}, I: {} });
  addRule(one, "Le journal", NOW + HOUR / 2);
  const was = S.sch.map((p) => p.ps);
  // Of the four broadcasts, the two that are over are left out. The others start in 30 minutes and
  // in 24 hours.
  expect(was).toEqual([NOW + HOUR / 2, NOW + 24 * HOUR]);
  for (const h of [-1, -3, 1, 2, 3, 0]) {
    void setOpt("epgOffset", h);
    tell("guide");
    // Offset 1 would put the broadcast of 1.5 h ago on the air right now, and -1 the one due in
    // half an hour. Neither may become a plan that starts by itself.
    expect(S.sch.filter((p) => p.s <= NOW)).toEqual([]);
  }
  // The default sort compares text, which gives the right order here because the times have
  // equally many digits.
  expect(S.sch.map((p) => p.ps).sort()).toEqual(was);
});

it("names no locked channel", async () => {
  S.sch = [plan({ s: NOW + HOUR, e: NOW + 2 * HOUR }), plan({ cid: "x1", s: NOW + HOUR, e: NOW + 2 * HOUR })];
  S.rules = ["x0", "x1"].map((cid) => ({ id: cid, cid, key: "k", title: "Film", name: cid }));
  // The channel objects are shared by all tests, so their groups are noted here and put back at
  // the end.
  const groups = channels.map((c) => c.group);
  one.group = "Nuit";
  // Any code that isn't empty closes the lock, and nobody types this one.
  Object.assign(S, { pin: "a:b", lock: ["Nuit"] });
  chChanged();
  await openPlan();
  expect([rows("rSch").length, rows("rRul")]).toEqual([1, [expect.stringContaining("x1")]]);
  for (const [i, c] of channels.entries()) c.group = groups[i]!;
});

/**
 * Names files as finished recordings: the channel, the title, then date and time. The channel's
 * name in front is what links a file to a locked category.
 */
const library = (...names: string[]) => {
  host.files = names.map((name) => ({
    name: `${name} 2026-05-12 19h00.ts`,
    size: 3e9,
    at: NOW,
    live: false,
  }));
};
const asked = () => vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));

it("names, opens and removes nothing for a child that is for adults, and still lets them stop it", async () => {
  const [group, pin] = [one.group, await newPin("1234")];
  one.group = "Nuit";
  const show = vi.fn(async () => {});
  const remove = vi.fn(async () => true);
  Object.assign(globalThis.rec!, { show, remove });
  for (const name of ["Une", "Deux"]) host.running.set(name === "Une" ? "x0" : "x1", running(name));
  library("Une Film", "Deux Film");
  const recWarn = [
    { at: NOW, msg: "« Film » n'a pas été enregistré", cid: "x0" },
    { at: NOW, msg: "Rien n'a été enregistré : Une Film" },
    { at: NOW, msg: "Rien n'a été enregistré : Deux Film" },
  ];
  const profiles = [{ id: "p0", name: "Léo", color: "#ff8a3d", kids: true }];
  Object.assign(S, { pin, profiles, lock: ["Nuit"], o: { ...S.o, recWarn } });
  tell("profile");
  chChanged();
  await pollRec();
  await openPlan();
  await vi.waitFor(() => expect(rows("rLib")).toEqual([expect.stringContaining("Deux Film")]));
  // Cut to eight characters: the start of the neutral label for the locked one, and the file's
  // name plus the first digit of its size for the other.
  expect(rows("rNow").map((row) => row.slice(0, 8))).toEqual(["Contenu ", "Deux.ts0"]);
  expect(rows("rNews")).toEqual([expect.stringContaining("Deux Film")]);
  await vi.waitFor(() => expect($("#rDir")!.textContent).toContain("/films"));
  expect($("#rOpen")!.hidden).toBe(true);

  // The second line names no channel at all, so it can't be shown to be harmless and must be left
  // out of the journal, just like "Une".
  for (const line of [
    "Lecture : Une [direct]",
    "Lecture : S1E4 [vod]",
    "Lecture : Deux [direct]",
    "Flux stable",
  ])
    log(line);
  const journal = document.createElement("div");
  showLog(journal);
  expect(journal.textContent).toMatch(/Deux \[direct\].*Flux stable/s);
  expect(journal.textContent).not.toMatch(/Une|S1E4/);

  press("Arrêter");
  await asked();
  $("#askC")!.click();
  click($("#rLib [data-act=remove]")!);
  // Confirms the removal itself. The code is asked for only after that, and leaving it must keep
  // the file.
  await answer();
  await asked();
  $("#askC")!.click();
  await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false));
  expect([host.running.size, remove.mock.calls]).toEqual([2, []]);
  // The first such button belongs to the locked recording. With the code it can be stopped,
  // although its name was never shown.
  press("Arrêter");
  await answer("1234");
  await vi.waitFor(() => expect([...host.running.keys()]).toEqual(["x1"]));
  one.group = group;
});

it("names and plays no recording until the whole list tells whose it is", async () => {
  const group = one.group;
  one.group = "Nuit";
  library("Une Film", "Deux Film");
  const profiles = [{ id: "p0", name: "Léo", color: "#ff8a3d", kids: true }];
  const srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true }] as Source[];
  Object.assign(S, { pin: await newPin("1234"), profiles, srcs, lock: ["Nuit"] });
  void setOpt("recWarn", [{ at: NOW, msg: "Rien n'a été enregistré : Une Film" }]);
  tell("profile");
  // A start has a short list first.
  boot.partial = true;
  show([two]);
  await openPlan();
  await vi.waitFor(() => expect(read($("#rLib"))).toBe("Chargement…"));
  expect(rows("rNews")).toEqual([]);
  // Asked while the list is incomplete and not awaited: the answers may come only after the whole
  // list is there.
  const may = host.files.map(({ name }) =>
    mayWatch(item(`r${name}`, name, { type: "film", url: recordingAt(location.origin, name) })),
  );
  boot.partial = false;
  show(channels);
  expect(await Promise.all(may)).toEqual([false, true]);
  await vi.waitFor(() => expect(rows("rLib")).toEqual([expect.stringContaining("Deux Film")]));
  // After a backup was restored there is none, until the provider answers.
  show([]);
  await vi.waitFor(() => expect(read($("#rLib"))).toBe("Aucun enregistrement dans le dossier."));
  // Of two subscriptions one has answered.
  S.srcs = [...srcs, { ...srcs[0]!, id: "b" }];
  show([two]);
  // "Une" isn't in the list that has arrived, so its file stays hidden, while "Deux" can be
  // matched and is shown.
  await vi.waitFor(() => expect(rows("rLib")).toEqual([expect.stringContaining("Deux Film")]));
  one.group = group;
});

it("tells an adult whose lock has closed that there are recordings and plans behind it", async () => {
  const group = one.group;
  // Planned while the channel is still open; its category is locked only afterwards.
  await addPlan(one, { title: "À lui", s: NOW + HOUR, e: NOW + 2 * HOUR });
  one.group = "Nuit";
  library("Une Film");
  Object.assign(S, { pin: await newPin("1234"), lock: ["Nuit"] });
  boot.partial = true;
  tell("profile");
  chChanged();
  await openPlan();
  await vi.waitFor(() => expect(read($("#rLib"))).toBe("Chargement…"));
  boot.partial = false;
  show(channels);
  await vi.waitFor(() => expect(texts("#rLib button")).toEqual(["Déverrouiller"]));
  expect(texts("#rSch button")).toEqual(["Déverrouiller"]);
  // The button vanishes once the lock opens, so the test makes sure that the focus was on it.
  $("#rSch button")!.focus();
  press("Déverrouiller");
  await answer("1234");
  await vi.waitFor(() => expect(rows("rLib")).toEqual([expect.stringContaining("Une Film")]));
  expect(rows("rSch")).toEqual([expect.stringContaining("À lui")]);
  // Whoever presses once more calls nothing off.
  expect(document.activeElement).toBe($("#rTitle"));
  expect(texts("#rLib > button")).toEqual([]);
  one.group = group;
});

it("takes away what an open lock has shown, and asks for its code once, however late the disk answers", async () => {
  const group = one.group;
  one.group = "Nuit";
  library("Une Film");
  Object.assign(S, { pin: await newPin("1234"), lock: ["Nuit"] });
  tell("profile");
  chChanged();
  await openPlan();
  await vi.waitFor(() => expect(texts("#rLib button")).toEqual(["Déverrouiller"]));
  let wake = (_: LibraryFile[]) => {};
  const disk = vi.spyOn(globalThis.rec!, "library");
  // Each call leaves its own resolver in `wake`, so only the latest request to the disk can be
  // answered.
  disk.mockImplementation(() => new Promise((done) => (wake = done)));
  press("Déverrouiller");
  await answer("1234");
  // Pressed again while the disk is still silent. The code was already given, so no second
  // question may open.
  press("Déverrouiller");
  await vi.waitFor(() => {
    // Repeated with each try, because the page may have asked the disk again since the last one.
    wake(host.files);
    expect(rows("rLib")).toEqual([expect.stringContaining("Une Film")]);
  });
  expect($<HTMLDialogElement>("#dAsk")!.open).toBe(false);
  relock();
  drawNow();
  // The disk gives no new answer here, so the names shown before must go at once, without waiting
  // for it.
  expect(read($("#rLib"))).toBe("Chargement…");
  disk.mockRestore();
  one.group = group;
});

it("asks for the code of the host's copies where a page knows none, or has one of its own", async () => {
  const settings = { pin: await newPin("1234"), srcs: [{ id: "a", kind: "xt", h: "http://tv", u: "u" }] };
  const copies = {
    backupList: async () => [{ name: "auto-2026-05-14.json", size: 1 }],
    backupRead: async () => JSON.stringify({ v: 3, settings }),
  };
  Object.assign(globalThis.appx!, copies);
  library("Une Film");
  host.running.set("y1", { ...running("Une"), id: "y1" });
  // The page's own code differs from the one in the host's copy. That "1234" opens the list below
  // shows which of the two is asked for.
  S.pin = await newPin("9999");
  tell("profile");
  await pollRec();
  await openPlan();
  await vi.waitFor(() => expect(texts("#rLib button")).toEqual(["Déverrouiller"]));
  expect(rows("rNow")).toEqual([expect.stringContaining("Contenu protégé")]);
  // A download started on this page is named even so: it is the user's own.
  await download("", "http://tv/movie/4.mkv", "Le mien");
  await vi.waitFor(() => expect(rows("rDl").join()).toContain("Le mien"));
  // Nor do notices that come late name what another page recorded.
  void setOpt("recMp4", true);
  // An id that this page has never seen running. The notice has to do without the name, and so
  // does the warning after it, which isn't kept either.
  host.end({ id: "y2", file: "/films/Une.ts", bytes: 1 });
  host.warn({ msg: "« Une » : il manque environ 5 min" });
  await vi.waitFor(() => expect(toasts().join()).toContain("terminé : Contenu protégé"));
  expect(toasts().join()).not.toContain("Converti");
  expect(opt("recWarn").filter(({ msg }) => msg.includes("5 min"))).toEqual([]);
  const file = { ...item("r1", "Une Film", { type: "film" }), url: `${location.origin}/rec?f=1.ts` };
  const plays = play(file);
  await asked();
  $("#askC")!.click();
  await plays;
  expect(player.item).toBe(null);

  press("Déverrouiller");
  await answer("1234");
  await vi.waitFor(() => expect(rows("rLib")).toEqual([expect.stringContaining("Une Film")]));
  await play(file);
  expect(player.item).toMatchObject({ name: "Une Film" });
  // It is asked for again once the lock has closed, and until then nothing is named, however late the disk answers.
  const disk = vi.spyOn(globalThis.rec!, "library").mockReturnValue(new Promise(() => {}));
  relock();
  await vi.waitFor(() => expect(read($("#rLib"))).toBe("Chargement…"));
  disk.mockRestore();
  // Later tests share this global, and would be asked for the copy's code as long as these
  // functions stand.
  for (const name of Object.keys(copies)) Reflect.deleteProperty(globalThis.appx!, name);
  S.pin = "";
  tell("profile");
});

it("plans a programme at its own time, which a date field can't always tell, unless the user changes it", async () => {
  // The 30 seconds are what a field that counts in minutes loses.
  const s = NOW + HOUR + 30_000;
  await openPlan(one, s, s + HOUR, "Film");
  $<HTMLInputElement>("#rE")!.value = "2026-05-15T23:30";
  press("Programmer", $("#rForm")!);
  await vi.waitFor(() => expect(S.sch).toHaveLength(1));
  // The beginning wasn't touched and keeps its seconds, less the margin of 2 minutes. The end was
  // changed to 23:30, which is 2.5 h after NOW, and gets its margin too.
  expect(S.sch[0]).toMatchObject({ ps: s, s: s - 2 * MINUTE, e: NOW + 2.5 * HOUR + 2 * MINUTE });
});

it("plans from the form with its margins, and asks where connections are too few", async () => {
  Object.assign(S.o, { maxConn: 1 });
  await openPlan(one, NOW + HOUR, NOW + 2 * HOUR, "Film");
  press("Programmer", $("#rForm")!);
  // 22:00 to 23:00 with 2 minutes on either side.
  await vi.waitFor(() => expect(rows("rSch")).toEqual(["Une Film15/05 21:58 → 23:02 Annuler"]));
  $<HTMLSelectElement>("#rRep")!.value = "week";
  press("Programmer", $("#rForm")!);
  await vi.waitFor(() => expect(S.sch).toHaveLength(2));

  await openPlan(two, NOW + HOUR, NOW + 2 * HOUR);
  press("Programmer", $("#rForm")!);
  // All three plans lie in the same hour, and there is one connection. The question doesn't forbid
  // it: once confirmed, the third is planned too.
  await vi.waitFor(() => expect($("#askM")!.textContent).toContain("3 enregistrements se chevauchent"));
  await answer();
  expect(S.sch).toHaveLength(3);
  expect(S.sch[1]).toMatchObject({ rep: "week", s: NOW + HOUR - 2 * MINUTE });
});

it("tells how far a download is, and why one was refused", async () => {
  await download("", "http://tv/movie/1.mkv", "Le film");
  const [id] = host.running.keys();
  host.running.set(id!, { id: id!, file: "/films/Le film.mkv", start: NOW, bytes: 3e8, total: 4e8 });
  await pollRec();
  await openPlan();
  // 3e8 of 4e8 bytes are 75 %, or 286 of 381 Mo at 1024 × 1024 bytes each. The job carries no `dl`
  // flag, and still has to stand among the downloads and not among the recordings.
  expect(rows("rDl")).toEqual(["Le film.mkv75 % · 286 Mo / 381 Mo · téléchargement Annuler"]);
  expect(rows("rNow")).toEqual([]);
  host.refuse = { error: "HTTP 403" };
  await download("", "http://tv/movie/2.mkv", "Autre");
  const start = vi.spyOn(globalThis.rec!, "start").mockRejectedValue(new Error("disque absent"));
  await download("", "http://tv/movie/3.mkv", "Encore");
  start.mockRestore();
  await download("", "stalker:1", "Portail");
  // In order: an answer that refuses, a recorder that throws, and an address of a kind that can't
  // be downloaded.
  expect(toasts().slice(-3)).toEqual([
    "Téléchargement impossible : HTTP 403",
    "Téléchargement impossible : disque absent",
    "Téléchargement indisponible pour ce type de source",
  ]);
});

it("doesn't take a silence of the recorder, or of its disk, for an empty answer", async () => {
  host.running.set("x0", { id: "x0", file: "/films/Une.ts", start: NOW, bytes: 1 });
  await pollRec();
  const silent = async () => Promise.reject(new Error("Le dossier /films ne répond pas."));
  const list = vi.spyOn(globalThis.rec!, "list").mockImplementation(silent);
  const library = vi.spyOn(globalThis.rec!, "library").mockImplementation(silent);
  await pollRec();
  // A list that can't be read says nothing about what is running, so x0 has to stay.
  expect([...RECS.keys()]).toEqual(["x0"]);
  list.mockRestore();
  await openPlan();
  await vi.waitFor(() => expect(read($("#rLib"))).toContain("vérifiez que son disque est branché"));
  library.mockRestore();
});

it("takes a folder by its whole path, as each system writes it", async () => {
  const type = async (path: string) => {
    const folder = askFolder("");
    await answer(path);
    return folder;
  };
  // A path from the root, a drive, and a share on the network. A relative name gives null, as it
  // doesn't say where the folder lies.
  for (const path of ["/films", "E:\\", "\\\\nas\\partage"]) expect(await type(path)).toBe(path);
  expect(await type("films")).toBeNull();
});

it("records into the host's own folder again once the path is emptied, and shares the same folder as before", async () => {
  const cfgSet = vi.fn(async () => {});
  vi.stubGlobal("appx", { cfgSet });
  S.rdir = "/films";
  await setOpt("syncDir", "/partage");
  // Forgets calls made while setting up, so that only those of the choices below are counted.
  cfgSet.mockClear();
  const closed = chooseFolder();
  await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
  $("#askC")!.click();
  await closed;
  expect([S.rdir, cfgSet.mock.calls]).toEqual(["/films", []]);
  // The last one finds the field empty, and leaves what another page may have chosen.
  for (const choose of [chooseSyncFolder, chooseFolder, chooseFolder]) {
    const chosen = choose();
    await answer("");
    await chosen;
  }
  // Exactly one call for three choices: an empty answer leaves the shared folder alone, the first
  // chooseFolder empties the path, and the second finds it empty already.
  expect([S.rdir, opt("syncDir"), cfgSet.mock.calls]).toEqual(["", "/partage", [[{ recDir: "" }]]]);
  vi.unstubAllGlobals();
});

it("plays what is in the folder, and leaves alone what is still written", async () => {
  const file = (name: string, live = false) => ({ name, size: 3e9, at: NOW, live });
  host.files = [file("En cours.ts", true), file("C'est l'été 100%.TS"), file("Film.mp4")];
  await openPlan();
  await vi.waitFor(() => expect($$("#rLib li")).toHaveLength(3));
  // A file still being written gets no buttons. The conversion is offered for .TS in capitals as
  // well, but not for an MP4.
  expect($$("#rLib li").map((li) => $$("button", li).map((b) => b.title || b.textContent))).toEqual([
    [],
    ["Lire", "Compatible partout, sans perte de qualité", "Supprimer"],
    ["Lire", "Supprimer"],
  ]);
  click($("#rLib button")!);
  // The title loses its ending. In the address é becomes %C3%A9 and % becomes %25, while the
  // apostrophe stays as it is.
  await vi.waitFor(() =>
    expect(player.item).toMatchObject({
      name: "C'est l'été 100%",
      url: `${location.origin}/rec?f=C'est%20l'%C3%A9t%C3%A9%20100%25.TS`,
      live: false,
    }),
  );
  expect($$("dialog[open]")).toEqual([]);
});

it("tells a recording from its copy in MP4, however long their title", async () => {
  const long = "Canal Horizon - Le grand débat de la présidentielle, deuxième partie 2026-05-15 20h55";
  host.files = [`${long}.ts`, `${long}.mp4`, "Film.ts"].map((name) => ({
    name,
    size: 3e9,
    at: NOW,
    live: false,
  }));
  await openPlan();
  // Until then the files of before may stand there.
  const endings = () => $$("#rLib small").map((note) => / · (\w+)$/.exec(read(note) ?? "")?.[1]);
  // The ending is shown only where two files would otherwise look the same; "Film.ts" stands alone
  // and has none.
  await vi.waitFor(() => expect(endings()).toEqual(["TS", "MP4", undefined]));
});
