/*
 * Drives the title sheet, the trailer behind it and the full-screen player in a real page, with
 * keys sent through `__tvKey` and video sites played by `world`. One source is loaded once and
 * shared, so `D`, `S` and the options carry over from test to test, as do the titles already
 * warmed. Globals and the hooks in `C` are set per test and put back afterwards. A test that needs
 * a fresh search therefore picks another film or changes what `yt` answers.
 */
import "../css/tv.css";
import { afterEach, beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { visit } from "../../test/outside/remote";
import { shell } from "../../test/tvshell";
import { connect } from "../common/care/telemetryqueue";
import { tell } from "../js/changes";
import type { TrailerEntry } from "../js/lib/trailer";
import type { VideoHit } from "../js/types/host";
import { html, insert, sleep } from "../js/util";
import { C } from "./ctx";
import { addSource, D, S, setOpt } from "./data";
import { installPlay } from "./main/play";
import { details } from "./main/sheet";
import { installTitles } from "./main/titles";
import { trailerPlayer, trailersOf } from "./trailers";
import { $, $$, back, depth, Screen, setBase, VList } from "./ui";

const { h, p } = inject("provider").account;
const world = visit(inject("outside"), "tvtrailers");
/**
 * Sent with a repeat count of 0, as separate presses: the player ignores OK, up and down while
 * they are held.
 */
const press = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const shown = () => $$(".det:not([inert]) .btn:not(.away)").map((b) => b.textContent);
/**
 * An iframe alone is not enough: the sheet gets `tron` only once its trailer reports that it is
 * on.
 */
const playing = () => !!$(".det.tron.cine iframe");
/** Videos that the played site knows. */
const video = (n: number) => ({
  id: `vynF0100${n}-0`,
  title: `Le Phare des cigales - Bande-annonce VF ${n}`,
});
const entry = (v: VideoHit): TrailerEntry => ({ ...v, lang: "fr", src: "yt" });
/**
 * A function, since `D.film` is filled only when `beforeAll` has added the source.
 */
const PHARE = () => D.film.find((c) => c.name.includes("Phare des cigales"))!;
const told = vi.fn();
/**
 * Four hits, hence the `n: 4` that the reports are expected to carry.
 */
const yt = vi.fn(async () => [0, 1, 2, 3].map(video));

beforeAll(async () => {
  insert(
    document.body,
    "beforeend",
    html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`,
  );
  setBase(new Screen($("#base")!));
  // Telemetry ends in `told`, where tests read how a trailer went.
  connect({ ev: told } as never);
  Object.assign(S, { srcs: [], ch: [] });
  await addSource({ kind: "xt", h, u: "demo-tvtrailers-s60", p });
});
beforeEach(() => {
  vi.stubGlobal("yt", yt);
  vi.stubGlobal("__vynOutside", world.places);
});
// Layers are closed while the stubbed globals still stand, and a depth of 1 means that only the
// base screen is left.
afterEach(async () => {
  vi.useRealTimers();
  while (depth() > 1) back();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  Object.assign(C, shell);
  await world.heal();
});

test("five seconds after its sheet opened a trailer plays behind it, until Back or a film ends it", async () => {
  const film = PHARE();
  const from = performance.now();
  details(film);
  const before = shown();
  await vi.waitUntil(playing);
  expect(performance.now() - from).toBeGreaterThan(5000);
  expect(shown()).toEqual([...before, "Plein écran", "Muet", "Arrêter"]);
  expect(told).toHaveBeenCalledWith("trailer", expect.objectContaining({ res: "ok", n: 4 }));

  // The choice holds for the next sheet.
  press(...before.map(() => "right"), "right", "ok");
  // The three trailer buttons follow the sheet's own. With four of those, four steps right reach
  // "Plein écran" and the fifth "Muet", which now reads "Son", last but one.
  expect(shown().at(-2)).toBe("Son");
  // The first Back ends only the trailer and leaves the sheet at depth 2; the second closes the
  // sheet.
  back();
  expect([depth(), !!$(".det iframe"), shown()]).toEqual([2, false, before]);
  back();
  expect(depth()).toBe(1);

  details(film);
  expect($$(".det:not([inert]) .away").map((b) => b.textContent)).toEqual(["Plein écran", "Son", "Arrêter"]);
  await vi.waitUntil(() => $(".det iframe"));
  // Before parents are asked.
  C.gate = () => {};
  // The gate set above never lets the film through, so the iframe can only have gone because the
  // trailer stops before the question is put.
  installPlay();
  C.playVod(film);
  expect([depth(), $(".det iframe")]).toEqual([2, null]);
});

test("no trailer plays to a child at bedtime, or of a title for older ones, and the button asks as for a film", async () => {
  const film = PHARE();
  const gate = vi.fn();
  Object.assign(C, { gate, barred: () => true });
  details(film);
  await sleep(500);
  expect($(".det iframe")).toBeNull();
  back();

  Object.assign(C, { barred: () => false, suits: async () => false });
  details(film);
  await sleep(500);
  expect($(".det iframe")).toBeNull();
  for (let i = shown().indexOf("Bande-annonce"); i > 0; i--) press("right");
  press("ok");
  // The player has not opened: the gate got the way on as its first argument and the film as its
  // second. Calling the first one plays the adult who agrees.
  expect([gate.mock.calls.length, gate.mock.calls[0]?.[1], depth()]).toEqual([1, film, 2]);
  gate.mock.calls[0]![0]();
  await vi.waitUntil(() => $(".trl"));
  // Bedtime begins: the one that plays is the last.
  Object.assign(C, { barred: () => true });
  press("down");
  // Changing the video at bedtime closes the player and asks the gate a second time, which leaves
  // the sheet alone at depth 2.
  expect([gate.mock.calls.length, depth()]).toEqual([2, 2]);
  back();

  // The same with one that nobody has asked for.
  Object.assign(C, { barred: () => false, suits: async () => true });
  details(film);
  await vi.waitUntil(() => $(".det iframe"));
  Object.assign(C, { barred: () => true });
  // Bedtime is looked at on each "minute" message, so the test sends one instead of waiting.
  tell("minute");
  expect($(".det iframe")).toBeNull();
});

test("of videos that may not be embedded three are tried, and the sheet stays whole", async () => {
  await world.fail({ how: "player", error: 150 });
  details(PHARE());
  const before = shown();
  await vi.waitFor(() =>
    expect(told).toHaveBeenCalledWith("trailer", expect.objectContaining({ res: "blocked", n: 4 })),
  );
  // The requests include those of earlier tests, so only the last three count. The fourth video
  // was found but never asked for.
  const tried = (await world.asked()).slice(-3).map((q) => /embed\/([\w-]+)/.exec(q.address)?.[1]);
  expect(tried).toEqual([0, 1, 2].map((n) => video(n).id));
  expect([$(".det iframe"), shown()]).toEqual([null, before]);
});

const said = () => $(".trl .sub")!.textContent!.split("·").at(-1)!.trim();
const time = () => $(".trl .pos span")!.textContent!;

test("a trailer over the whole screen is paused, moved and changed by the remote", async () => {
  trailerPlayer("Le Phare", [0, 1].map(video).map(entry));
  await vi.waitUntil(() => $(".trl.on:not(.wait):not(.buf)"));
  expect(time()).toMatch(/^0:0\d \/ 1:34$/);
  press("right", "right");
  expect(time()).toMatch(/^0:2\d/);
  press("ok");
  // The left side of the comparison is read before the assignment, so each reading is held against
  // the one before. At 1500 ms apart a running clock can't show the same second twice.
  let at = "";
  // The video's site hears of it a moment later. Until then another second is shown each time.
  await vi.waitUntil(() => at === (at = time()), { interval: 1500, timeout: 20_000 });
  // Longer than a player has to start by itself.
  await sleep(4000);
  // The player's second attempt comes 2500 ms after it is ready and must respect the pause. The
  // title stays too, as it is hidden only over a playing video.
  expect([time(), $(".trl.on") !== null]).toEqual([at, true]);
  // Up from the first video wraps round: (0 - 1 + 2) % 2 = 1, shown as "2 / 2".
  press("up");
  expect(said()).toBe("2 / 2");
  back();
  expect([depth(), $(".trl iframe")]).toEqual([1, null]);
});

test("what another device starts ends the trailer, and one found later doesn't begin", async () => {
  let plays = false;
  C.isPlaying = () => plays;
  const play = (on: boolean) => {
    plays = on;
    tell("playing");
  };
  trailerPlayer("Le Phare", [entry(video(0))]);
  play(true);
  expect([depth(), $(".trl iframe")]).toEqual([1, null]);
  play(false);

  // Keeps the search open until the test calls `found`, so that something else can start playing
  // in between.
  let found = (_: VideoHit[]) => {};
  vi.stubGlobal("yt", () => new Promise((done) => (found = done)));
  // Another film than in the tests above, whose trailers are already remembered and would be there
  // without a search.
  details(D.film.find((c) => c !== PHARE())!);
  for (let i = shown().indexOf("Bande-annonce"); i > 0; i--) press("right");
  press("ok");
  play(true);
  found([video(0)]);
  await sleep(100);
  expect(depth()).toBe(2);
});

test("the title over a trailer that starts late goes once it plays", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  trailerPlayer("Le Phare", [entry(video(0))]);
  // The first 6000 ms run out with nothing playing, so the title is kept for another 4000. Once
  // the video plays, the next 4000 ms reach that second end and hide it.
  vi.advanceTimersByTime(7000);
  await vi.waitUntil(() => $(".trl.on:not(.wait):not(.buf)"));
  vi.advanceTimersByTime(4000);
  expect($(".trl.on")).toBeNull();
});

test("after four videos that fail the player says why, and the user chooses the next", async () => {
  await world.fail({ how: "player", error: 150 });
  const ytWatch = vi.fn();
  vi.stubGlobal("ytWatch", ytWatch);
  trailerPlayer("Le Phare", [0, 1, 2, 3, 4, 5].map(video).map(entry));
  await vi.waitUntil(() => $(".trl.bad"));
  // Three failures each move on by one, from 1 to 4; the fourth reaches the limit and stays there,
  // though two videos are left.
  expect([said(), $(".fail p")!.textContent]).toEqual([
    "4 / 6",
    "YouTube n'autorise pas la lecture de cette vidéo dans l'application.",
  ]);
  press("ok");
  expect(ytWatch).toHaveBeenCalledWith(video(3).id);
  await world.heal();
  // A choice by the user sets the count of failures back to 0.
  press("down");
  await vi.waitUntil(() => $(".trl:not(.bad):not(.wait)"));
  expect(said()).toBe("5 / 6");
});

test.each([true, false])(
  "the title on which the selection rests is prepared, and its trailers if they play by themselves: %s",
  async (on) => {
    const none = { ok: false, status: 404, body: "" };
    vi.stubGlobal("appx", { webGet: async () => none });
    void setOpt("autoTrailer", on);
    yt.mockClear();
    installTitles();
    const asked = vi.spyOn(globalThis, "fetch");
    const screen = new Screen($("#base")!);
    // The runs begin two films apart because a title is warmed only once: resting on the same one
    // again would fetch nothing.
    const films = D.film.slice(on ? 4 : 6).filter((c) => c.vid);
    screen.zone("list", new VList(screen.el, { rowH: 40, items: () => films, render: () => html`` }));
    setBase(screen);
    screen.focus("list");
    press("down");
    await sleep(300);
    press("down");
    await sleep(1800);
    const sheets = asked.mock.calls.flatMap(
      ([url]) => /vod_id=(\d+)/.exec(decodeURIComponent(String(url)))?.[1] ?? [],
    );
    // The second row was left after 300 ms, too soon to be prepared; only the third, where the
    // selection rested, is asked for.
    expect(sheets).toEqual([String(films[2]!.vid)]);
    if (on) await vi.waitFor(() => expect(yt).toHaveBeenCalled());
    else expect(yt).not.toHaveBeenCalled();
    // Options outlive a test and `afterEach` doesn't touch them.
    void setOpt("autoTrailer", true);
  },
);

test("when all trailers of a title are gone from their site, others are looked for at once", async () => {
  await world.fail({ how: "player", error: 100 });
  const gone = [0, 1, 2, 3].map(video);
  yt.mockResolvedValue(gone);
  expect((await trailersOf(PHARE())).map((t) => t.id)).toEqual(gone.map((v) => v.id));
  // The site recovers only during the second search, so the four known videos have to fail first.
  yt.mockImplementation(async () => {
    await world.heal();
    return [...gone, video(5)];
  });
  // Otherwise the sheet would try the videos behind itself before the button is pressed.
  void setOpt("autoTrailer", false);
  details(PHARE());
  for (let i = shown().indexOf("Bande-annonce"); i > 0; i--) press("right");
  press("ok");
  await vi.waitUntil(
    () => $(".trl:not([inert]):not(.wait):not(.bad)") && $(".trl .sub")!.textContent!.includes("VF 5"),
  );
  // What is remembered now holds the new video alone, without the four that are gone.
  expect(Object.values(S.trc!)).toContainEqual(expect.objectContaining({ L: [entry(video(5))] }));
  void setOpt("autoTrailer", true);
});
