/*
 * Runs the real TV shell in a browser page, with its keys, search, launcher events and redraws,
 * against a small made-up catalogue. Playback, previews and sheets are spies, so the tests read
 * what the shell asked for. The shell is installed once and shared; each test starts again on the
 * live screen with a frozen clock that it moves by hand. What a test changes beyond the catalogue,
 * it puts back itself.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { cdp } from "vitest/browser";
import "../../../test/tvshell";
import "../../css/tv.css";
import { read } from "../../../test/read";
import { holdGuide } from "../../common/guide/programmes";
import { tell } from "../../js/changes";
import type { CatalogItem } from "../../js/types/catalog";
import { $, draw, html } from "../../js/util";
import { hiddenItemCount } from "../cats";
import { C } from "../ctx";
import { D, reindex, S, setOpt, toggleFav } from "../data";
import { choose, depth, popLayer } from "../ui";
import { installChanged } from "./changed";
import { installEvents } from "./events";
import { installKeys } from "./keys";
import { installSearch } from "./search";
import { current, getPage, go, installShell, newViewer, PAGES } from "./shell";
import { setPlaying } from "./state";

const item = (id: string, type: "live" | "film", s = "a"): CatalogItem => ({
  id,
  type,
  s,
  name: `Titre ${id}`,
  group: `Groupe ${s}`,
  logo: "",
  tvg: "",
  url: `http://tv.test/${id}`,
});
const source = (id: string, on: boolean) => ({ id, kind: "m3u" as const, name: id, at: 0, on });

const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
const launcher: Partial<Record<"item" | "info", (id: string) => void>> = {};
const onRail = () => document.body.classList.contains("railon");

beforeAll(() => {
  draw(
    document.body,
    html`<nav id="rail"></nav><main id="view"></main><div id="clock"></div><div id="layers"></div>
      <div id="numov"></div><div id="toast"></div>`,
  );
  // Stands in for the app's bridge and keeps the handlers given to it, so that a test can call
  // them as the launcher would.
  globalThis.appx = {
    onOpenItem: (f) => void (launcher.item = f),
    onOpenInfo: (f) => void (launcher.info = f),
  };
  Object.assign(C, { preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn() });
  Object.assign(C, { playLive: vi.fn(), playVod: vi.fn(), details: vi.fn() });
  installShell();
  installChanged();
  installKeys();
  installSearch();
  installEvents();
});
beforeEach(() => {
  // The clock stands still too, so times taken from `Date.now()` can be compared exactly.
  vi.useFakeTimers();
  vi.clearAllMocks();
  // Source "b" is switched off: its items are in `S.ch`, but must not turn up in `D`, which holds
  // twelve channels and one film.
  S.srcs = [source("a", true), source("b", false)];
  S.ch = [...Array(12).keys()].map((i) => item(`c${i + 1}`, "live"));
  S.ch.push(item("f1", "film"), item("b:1", "live", "b"), item("b:2", "film", "b"));
  reindex();
  go("live");
  C.changed();
});
afterEach(() => vi.useRealTimers());

test("what is pressed while a screen is being loaded is meant for it, and Back calls it off", async () => {
  const shown = current();
  go("film");
  press("ok");
  // The screen hasn't changed yet, though OK was pressed. The press must reach the film screen
  // once it is there and open its first title.
  expect(current()).toBe(shown);
  await vi.waitFor(() => expect(C.details).toHaveBeenCalledWith(D.film[0]));
  expect(current()!.id).toBe("film");

  go("serie");
  expect(globalThis.__andBack()).toBe(true);
  // The screen is loaded to the end, to show that a late arrival doesn't bring back what Back has
  // called off.
  await getPage("serie");
  expect([current()!.id, onRail()]).toEqual(["film", true]);

  const field = () => $("dialog.ask footer button");
  press("search");
  globalThis.__andBack();
  await getPage("search");
  await vi.advanceTimersByTimeAsync(100);
  expect([current()!.id, field()]).toEqual(["film", null]);
  // Without Back, the same key does bring the window: its absence above was due to Back.
  delete PAGES["search"];
  press("search");
  await vi.waitFor(() => field()!.click());
});

test("changes draw the screen in front once, never under a video, and the others when they are shown", async () => {
  const [live, films] = [current()!, await getPage("film")];
  go("film");
  go("live");
  const draws = [live, films].map((page) => vi.spyOn(page, "refresh"));
  // The counts add up over the test, so the same pair twice means that nothing was drawn in
  // between. The two favourites below make one draw, as they fall within the same 100 ms.
  const drawn = () => {
    vi.advanceTimersByTime(100);
    return draws.map((draw) => draw.mock.calls.length);
  };
  toggleFav("c1");
  toggleFav("c2");
  expect(drawn()).toEqual([1, 0]);
  tell("sources");
  expect(drawn()).toEqual([1, 0]);

  setPlaying({ kind: "live", c: D.live[0]! });
  void setOpt("kidsMode", true);
  // The data follows at once, from twelve channels to none, while the drawing waits until the
  // video has ended.
  expect([D.live.length, drawn()]).toEqual([0, [1, 0]]);
  void setOpt("kidsMode", false);
  setPlaying(null);
  expect([D.live.length, drawn()]).toEqual([12, [2, 0]]);
  go("film");
  expect(drawn()).toEqual([2, 1]);
});

test("digits play the channel of that number, unless a window asks for them", async () => {
  press("d0", "d7");
  expect($("#numov")!.textContent).toBe("07");
  vi.advanceTimersByTime(1500);
  expect(C.playLive).toHaveBeenCalledExactlyOnceWith(D.live[6], D.groups.live[0]!.items);

  // OK closes the number 12, which is index 11. The 3 begins another number, and Back drops it:
  // one more call, not two.
  press("d1", "d2", "ok", "d3");
  globalThis.__andBack();
  vi.advanceTimersByTime(1500);
  expect(C.playLive).toHaveBeenCalledTimes(2);
  expect(C.playLive).toHaveBeenLastCalledWith(D.live[11], D.groups.live[0]!.items);

  // Of five digits the last four count, 2345, and no channel has that number.
  press("d1", "d2", "d3", "d4", "d5");
  vi.advanceTimersByTime(1500);
  expect(read($("#toast"))).toBe("Aucune chaîne n° 2345");

  press("d1");
  const answer = choose("?", [{ l: "A", v: 1 }]);
  // The window takes these keys. The 1 typed before it opened must not play anything either, so
  // the count stays at 2.
  press("d3", "ok");
  vi.advanceTimersByTime(1500);
  expect([await answer, vi.mocked(C.playLive).mock.calls.length]).toEqual([1, 2]);
});

test("the launcher opens what this user may see, and once when it asks twice", () => {
  const asked = ["c2", "c2", "b:1", "gone", "f1"];
  // Of these five, only "c2" and "f1" lead to something: the repeat is dropped, "b:1" belongs to a
  // source that is off, and no item is called "gone".
  for (const id of asked) launcher.item!(id);
  for (const id of ["b:2", "f1", "f1"]) launcher.info!(id);
  vi.advanceTimersByTime(8000);
  // After these eight seconds the same request counts as a new one, which makes the second call of
  // `details`.
  launcher.info!("f1");
  expect(vi.mocked(C.playLive).mock.calls.map(([c]) => c?.id)).toEqual(["c2"]);
  expect(vi.mocked(C.playVod).mock.calls.map(([c]) => c.id)).toEqual(["f1"]);
  expect(C.details).toHaveBeenCalledTimes(2);
});

test("from the launcher a film goes on, or begins anew when only its credits are left", () => {
  for (const t of [600, 960]) {
    S.pos = { "http://tv.test/f1": { t, d: 1000, at: 1 } };
    // Long enough for the second request not to pass for a repeat of the first.
    vi.advanceTimersByTime(9000);
    launcher.item!("f1");
  }
  expect(vi.mocked(C.playVod).mock.calls.map(([, from]) => from)).toEqual([600, 0]);
  S.pos = {};
});

test("the rail shows the screen it rests on, and Back leads home and then out", async () => {
  // Loaded beforehand, so that the waits below measure the rail alone.
  await Promise.all(["film", "serie"].map(getPage));
  expect([current()!.id, onRail()]).toEqual(["live", false]);
  expect([globalThis.__andBack(), onRail()]).toEqual([true, true]);
  press("down", "down");
  // The screen changes between 250 and 270 ms after the last key, and the film screen passed on
  // the way isn't shown.
  vi.advanceTimersByTime(250);
  expect(current()!.id).toBe("live");
  vi.advanceTimersByTime(20);
  expect([current()!.id, onRail()]).toEqual(["serie", true]);

  globalThis.__andEmit("app:pause", undefined);
  expect(JSON.parse(localStorage.getItem("vynResume")!)).toEqual({ p: "serie", at: Date.now() });

  expect([globalThis.__andBack(), current()!.id, onRail()]).toEqual([true, "home", true]);
  // On the home screen with the rail open, Back has nothing left to do here, and false says so.
  expect(globalThis.__andBack()).toBe(false);

  // Quicker than the rail.
  press("down", "right");
  vi.advanceTimersByTime(300);
  expect([current()!.id, onRail()]).toEqual(["live", false]);
});

test("a child needs the code for the settings, for as long as it holds, and isn't left in them", async () => {
  let given = false;
  const askPin = vi.fn(async () => (given = true));
  Object.assign(C, { settingsLocked: () => !given, openSettings: askPin });
  await getPage("settings");
  const id = () => current()!.id;
  go("settings", false);
  // With `false` as its second argument, `go` neither asks for the code nor leaves the screen.
  expect([id(), askPin.mock.calls.length]).toEqual(["live", 0]);
  go("settings");
  await vi.waitFor(() => expect(id()).toBe("settings"));
  globalThis.__andBack();
  press("right");
  expect([onRail(), askPin.mock.calls.length]).toEqual([false, 1]);

  globalThis.__andBack();
  given = false;
  press("right");
  // The answer comes in a later turn: until then the rail stays open, and only afterwards are the
  // settings entered.
  expect([onRail(), askPin.mock.calls.length]).toEqual([true, 2]);
  await vi.waitFor(() => expect(onRail()).toBe(false));
  given = false;
  newViewer();
  expect(id()).toBe("home");
  // The rail selects them without showing them. Right enters what is selected.
  globalThis.__andBack();
  // More presses than needed: the selection ends on the settings, as the request for the code
  // below shows.
  press(...Array(12).fill("down"));
  vi.advanceTimersByTime(300);
  expect([id(), askPin.mock.calls.length]).toEqual(["home", 2]);
  press("right");
  expect(askPin).toHaveBeenCalledTimes(3);
  C.settingsLocked = () => false;
});

test("what was drawn without a catalogue is never seen with one", async () => {
  const films = await getPage("film");
  S.ch = [];
  C.changed();
  films.renew();
  S.ch = [item("f1", "film")];
  C.changed();
  // No timer is moved before the text is read: the film has to be there as soon as the screen is
  // shown.
  go("film", false);
  expect(films.el.textContent).toContain("Titre f1");
});

test("the focus finds another place when its list has become empty, also under a window", () => {
  expect(current()!.cur).toBe("chans");
  void choose("?", [{ l: "A", v: 1 }]);
  S.ch = [];
  reindex();
  C.changed();
  // The screen and the window over it. The list empties beneath, so the new place for the focus is
  // checked once the window is gone.
  expect(depth()).toBe(2);
  popLayer();
  expect(current()!.z[current()!.cur]!.can()).toBe(true);
  expect(document.querySelector(".on .f")).not.toBeNull();
});

test("a screen that the user comes back to tells what is on now", async () => {
  const [hour, now] = [3_600_000, Date.now()];
  const shows = [
    { t: "Journal", s: now - hour, e: now + hour },
    { t: "Concert", s: now + hour, e: now + 9 * hour },
  ];
  for (const c of S.ch) c.tvg = c.id;
  holdGuide({ E: { c1: shows }, N: {}, I: {} });
  S.fav = ["c1"];
  tell("fav");
  const pages = await Promise.all(["live", "fav"].map(getPage));
  const seen = async () => {
    for (const { id } of pages) {
      go(id);
      await vi.advanceTimersByTimeAsync(1000);
    }
    // Leaves both screens behind, so that the news of the next minute reaches neither while it is
    // in front.
    go("film");
    return pages.map(({ el }) => /Journal|Concert/.exec($(".ch, .lc", el)!.textContent!)?.[0]);
  };
  expect(await seen()).toEqual(["Journal", "Journal"]);
  // Two hours on, "Journal" ended an hour ago and "Concert" has been running for one.
  vi.setSystemTime(now + 2 * hour);
  tell("minute");
  expect(await seen()).toEqual(["Concert", "Concert"]);
  S.fav = [];
});

test("a catalogue and a guide that were replaced leave, whatever screens have shown them", async () => {
  const on = { t: "Journal", s: Date.now() - 60_000, e: Date.now() + 3_600_000 };
  for (const c of S.ch) c.tvg = c.id;
  holdGuide({ E: Object.fromEntries(S.ch.map((c) => [c.id, [{ ...on }]])), N: {}, I: {} });
  for (const id of ["film", "fav", "guide", "home"]) {
    await getPage(id);
    go(id);
  }
  hiddenItemCount();
  // Only weak references are kept, as a variable holding one of these objects would itself keep it
  // alive. The guide entries were copied for each channel for the same reason, since `on` lives
  // on.
  const old = [S.ch, D.live[3]!, D.film[0]!, D.E["c3"]!].map((part) => new WeakRef<object>(part));
  holdGuide({ E: {}, N: {}, I: {} });
  S.ch = [item("c99", "live"), item("f99", "film")];
  reindex();
  // Lets timers run out that may still hold the old catalogue.
  await vi.advanceTimersByTimeAsync(60_000);
  // Polling needs time that really passes. Each round asks the browser to collect, until none of
  // the four objects can be reached.
  vi.useRealTimers();
  await expect
    .poll(async () => {
      await cdp().send("HeapProfiler.collectGarbage" as never);
      return old.map((part) => !!part.deref());
    })
    .toEqual(old.map(() => false));
});
