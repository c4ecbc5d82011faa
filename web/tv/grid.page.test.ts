/*
 * Drives the television's guide grid by key presses and reads the outcome from the page. Before
 * each test the clock, the page, the sources, the channels and the guide are set up anew, and the
 * two player calls are replaced by mocks, so a test sees what would be played without playing it.
 * Keys act on the topmost layer, so `depth()` tells whether the grid closed or stayed.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import type { CatalogItem } from "../js/types/catalog";
import { $, $$, draw, html } from "../js/util";
import { C } from "./ctx";
import { D, reindex, S } from "./data";
import { openGrid } from "./grid";
import { REC } from "./rec";
import { back, depth, Screen, setBase } from "./ui";

/**
 * Falls inside "Film", 20:30 to 22:10. Like the times from `at` it names no zone, so both are read
 * as local time and agree on any machine.
 */
const NOW = new Date("2026-12-24T20:47").getTime();
const at = (time: string) => new Date(`2026-12-24T${time}`).getTime();
const channel = (id: string, group: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...{ id, name: id.toUpperCase(), tvg: id, group, logo: "", url: `http://tv.test/${id}`, x: 1 },
  ...more,
});
/**
 * The one channel with an archive; replay is refused on the others.
 */
const one = channel("une", "Généralistes", { arch: 1, ad: 3 });
const two = channel("deux", "Généralistes");
const sport = channel("sport", "Sport");

const press = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const marks = () => $$(".grid-ruler span").map((el) => el.textContent);
/**
 * The heading and the selected cell can differ: over a gap the heading names the channel.
 */
const selected = () => [$(".grid-about h2")?.textContent, $(".sel b")?.textContent];
const said = () => read($("#toast"));

beforeEach(() => {
  // Timers stay real, since `vi.waitFor` and the grid's asynchronous steps need them to run.
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  draw(document.body, html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`);
  document.body.style.cssText = "width:1920px;height:1080px";
  setBase(new Screen($("#base")!));
  Object.assign(C, { playLive: vi.fn(), playReplay: vi.fn() });
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h: "http://tv.test", u: "u", p: "p" }];
  S.ch = [one, two, sport];
  S.rem = [];
  reindex();
  // "une" has no break from 19:00 to 23:59, "deux" has nothing before 21:30, and "sport" has no
  // guide at all.
  D.E = {
    une: [
      { t: "Jeu", s: at("19:00"), e: at("20:30") },
      { t: "Film", s: at("20:30"), e: at("22:10") },
      { t: "Débat", s: at("22:10"), e: at("23:40") },
      { t: "Nuit", s: at("23:40"), e: at("23:59") },
    ],
    deux: [{ t: "Série", s: at("21:30"), e: at("22:30") }],
  };
});
// The base screen counts as depth 1 and stays.
afterEach(() => {
  while (depth() > 1) back();
});
afterAll(() => vi.useRealTimers());

test("the guide opens where the day is now, and its hours follow the selection", () => {
  openGrid(one);
  expect(marks()).toEqual(["20:30", "21:00", "21:30", "22:00", "22:30", "23:00"]);
  expect(selected()).toEqual(["Film", "Film"]);
  press("right", "right");
  expect([selected()[1], marks()[0]]).toEqual(["Nuit", "21:30"]);
  const lane = $$(".row.f .grid-lane b").map((title) => title.textContent);
  // The hours shown now reach past 23:59, where the guide ends, hence the filler cell. Sorting
  // keeps the order of the elements out of the test.
  expect(lane.sort()).toEqual(["Débat", "Film", "Nuit", "Programme non disponible"]);
  press("left", "left", "left");
  expect([selected()[1], marks()[0]]).toEqual(["Jeu", "20:00"]);

  // A channel with a gap at that hour shows it, and the programme behind it is a few steps away.
  press("down");
  expect(selected()).toEqual(["DEUX", "Programme non disponible"]);
  press("right", "right", "right");
  expect(selected()[1]).toBe("Série");
});

// An empty string is an hour whose label gives way to the present time: 21:00 does at 21:14, yet
// not at 21:20, and 21:30 does at 21:24. The other labels keep their places.
test.each([
  ["21:14", ["20:30", "", "21:30"]],
  ["21:20", ["21:00", "21:30", "22:00"]],
  ["21:24", ["21:00", "", "22:00"]],
])("at %s the present time covers no hour", (time, hours) => {
  vi.setSystemTime(at(time));
  openGrid(one);
  expect(marks().slice(0, 3)).toEqual(hours);
});

test("OK watches what runs, plays again what is over and reminds of what comes", () => {
  openGrid(one);
  press("ok");
  // The second argument is the list of the channel's category, so "sport" isn't in it.
  expect(C.playLive).toHaveBeenCalledWith(one, [one, two]);
  expect(depth()).toBe(1);
  openGrid(one);
  press("left", "ok");
  expect(C.playReplay).toHaveBeenCalledWith(one, D.E["une"]![0]);

  // In the short pause between two programmes there is only the channel to watch.
  D.E["sport"] = [
    { t: "Match", s: at("20:00"), e: at("20:45") },
    { t: "Reprise", s: at("20:49"), e: at("21:40") },
  ];
  openGrid(sport);
  press("ok");
  expect(C.playLive).toHaveBeenLastCalledWith(sport, [sport]);

  openGrid(one);
  press("right", "ok");
  expect([said(), !!$(".sel .ic")]).toEqual(["Rappel : « Débat » à 22:10", true]);
  expect(S.rem).toMatchObject([{ cid: "une", s: at("22:10"), t: "Débat" }]);
  // OK on a programme that has a reminder takes it away again.
  press("ok");
  expect([said(), S.rem, !!$(".sel .ic")]).toEqual(["Rappel supprimé", [], false]);

  // By 23:00 "Série" is over, and "deux" has no archive: a message comes and the grid stays open.
  vi.setSystemTime(at("23:00"));
  press("down", "ok");
  expect([said(), depth()]).toEqual(["Replay indisponible pour cette chaîne", 2]);
});

test("the menu changes the category and comes back to now; new data keeps the place", async () => {
  openGrid(two);
  press("right", "right", "menu");
  expect($$(".dlg .it b").map((b) => b.textContent)).toEqual([
    "Regarder DEUX",
    "Me le rappeler",
    "Changer de catégorie",
    "Maintenant",
  ]);
  press("down", "down", "down", "ok");
  // The choice in the menu takes effect asynchronously, so the result is waited for.
  await vi.waitFor(() => expect(selected()[1]).toBe("Programme non disponible"));

  // Also what comes while the menu is open.
  press("menu");
  // The new programme covers the present hour, and "une" leaves the catalogue while the menu hides
  // the grid. Both must show once it closes.
  D.E["deux"] = [{ t: "Concert", s: at("20:00"), e: at("23:00") }];
  tell("guide");
  S.ch = [two, sport];
  reindex();
  back();
  expect([selected()[1], $$(".grid-rows .row").length]).toEqual(["Concert", 1]);

  // "Concert" is running, so no reminder is offered and the category is the second entry.
  press("menu", "down", "ok");
  await vi.waitFor(() => expect($(".dlg .it.cur")?.textContent).toContain("Généralistes"));
  press("down", "ok");
  await vi.waitFor(() => expect(selected()[0]).toBe("SPORT"));

  S.ch = [];
  reindex();
  // Nothing announces the emptied catalogue here, so the top screen is refreshed by hand.
  (await import("./ui")).top()!.refresh!();
  expect($(".grid-empty")!.textContent).toContain("Aucune chaîne");
  expect($(".grid-tv header span")!.textContent).toBe("Toutes les chaînes");
});

test("a recording that is planned is called off from the menu of its programme", async () => {
  const schedDel = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal("rec", { schedDel });
  // The recording starts at 21:28, two minutes before the programme. `ps` holds the programme's
  // own start, 21:30, which is what ties the plan to "Série".
  const plan = {
    id: "p",
    cid: "deux",
    url: "",
    name: "",
    title: "Série",
    s: at("21:28"),
    e: at("22:30"),
    ps: at("21:30"),
  };
  REC.sched = [plan as (typeof REC.sched)[0]];
  openGrid(two);
  press("right", "right", "menu", "down", "down", "ok");
  await vi.waitFor(() => expect(schedDel).toHaveBeenCalledWith("p"));
  // `beforeEach` doesn't reset the planned recordings, so they are emptied here.
  REC.sched = [];
  vi.unstubAllGlobals();
});
