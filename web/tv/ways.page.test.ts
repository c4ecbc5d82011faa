/*
 * Walks a table of the ways to start a picture on the television, with the host replaced by spies,
 * and checks which of them end in one. The set-up installs the app once, then puts it on a fake
 * clock. Each test has live write a household's settings into the shared state; ways then performs
 * each gesture, moves the clock and looks at the spies. The tests compare names of ways with an
 * expected list, so a failure says which one went wrong. State and clock carry over from test to
 * test, hence the resets in live and the clean-up in ways.
 */
import { beforeAll, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../../test/swift";
import "../css/tv.css";
import { today } from "../js/lib/kids";
import { HOUR } from "../js/lib/units";
import type { Options } from "../js/store";
import type { CatalogItem, ItemType } from "../js/types/catalog";
import type { Android } from "../js/types/host";
import type { SeriesInfo } from "../js/types/series";
import { $$, draw, html, insert } from "../js/util";
import { C } from "./ctx";
import { D, reindex, S } from "./data";
import { installChanged } from "./main/changed";
import { installEvents } from "./main/events";
import { installGate } from "./main/gate";
import { installGuide } from "./main/guide";
import { installHostPlayer } from "./main/hostplayer";
import { installKeys } from "./main/keys";
import { installMenus } from "./main/menus";
import { installPlay } from "./main/play";
import { installPreview } from "./main/preview";
import { installSearch } from "./main/search";
import { details } from "./main/sheet";
import { closeLayers, getPage, installShell } from "./main/shell";
import { firstScreen } from "./main/start";
import { setPlaying } from "./main/state";
import { installVoice } from "./main/voice";
import { installProfiles } from "./profiles";
import { REC, recRows } from "./rec";
import { installReminders } from "./remind";

/**
 * Built from local parts, so it is midday in whatever zone the tests run, inside the bedtime of
 * 11:00 to 18:00 below. It is only the start: 27 rows of at least nine seconds each move the clock
 * by more than four minutes.
 */
const NOON = new Date(2026, 4, 12, 12).getTime();

/**
 * Spreading false adds nothing, so a film or a series gets no arch, ad or x. All items share one
 * group, so locking that single category has to shut every row.
 */
const item = (id: string, type: ItemType, name: string): CatalogItem => ({
  ...{ id, type, name, group: "Soirées", logo: "", tvg: "x", url: `http://tv.test/${id}.ts` },
  ...(type === "live" && { arch: 1, ad: 3, x: 1 }),
});
const [channel, film, series] = [
  item("x", "live", "Canal Nuit"),
  item("f", "film", "Le Phare"),
  item("s", "serie", "Nora"),
] as const;
const ep = (n: number) => ({ id: `e${n}`, s: 1, n, title: "", url: `http://tv.test/e${n}` });
/**
 * Two episodes are the least that works: the row for the next episode ends the first and needs
 * another to follow.
 */
const info: SeriesInfo = { info: {}, seasons: [{ n: 1, eps: [ep(1), ep(2)] }] };

const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
/**
 * Empty until the app registers its handlers through appx in the set-up; the launcher rows then
 * call them as the host would.
 */
const launcher: Partial<Record<"item" | "info", (id: string) => unknown>> = {};
/**
 * Stopping answers with a "closed" event, so the app learns that playback is over before the next
 * row begins.
 */
const player = { play: vi.fn(), stop: vi.fn(() => globalThis.__andPl?.({ t: "closed" })), env: () => ({}) };
/**
 * This spy and the next two stand for the other places a picture can appear: the preview, another
 * player and a recorded file.
 */
const preview = vi.fn();
const outside = vi.fn(async () => true);
const file = vi.fn(async () => true);

/** Takes the entry of a menu or a sheet that begins so, when there is one within half a minute. */
async function take(label: string): Promise<void> {
  const entries = (sel: string) => $$(`.layer:not([inert]) ${sel}`).map((el) => el.textContent!.trim());
  const there = (sel: string) => entries(sel).some((text) => text.startsWith(label));
  // The clock moves a second at a time, so an entry that appears late is still found. OK is
  // pressed only with the focus on the right entry; when it never comes, nothing is chosen and
  // nothing thrown, and the row simply counts as having no picture.
  for (let s = 0; s < 30 && !there(".it, .btn"); s++) await vi.advanceTimersByTimeAsync(1000);
  for (let i = 0; i < 20 && !there(".on .f"); i++) press("down");
  if (there(".on .f")) press("ok");
}

/** What follows the first gesture: keys, or the entry of a menu or sheet. */
type Next = readonly string[] | string;

/**
 * Every way to a picture on this television, and what it leads to. A new one is a row here: it must play by day for an
 * adult, and for nobody who may not see it.
 */
const WAYS: [what: "channel" | "title", way: string, go: () => unknown, next?: Next][] = [
  ["channel", "the list of channels", () => C.go("live"), ["right", "ok"]],
  ["channel", "resting on a channel", () => C.go("live"), ["right"]],
  ["channel", "its number", () => press("d1")],
  ["channel", "its number, in the player", () => globalThis.__andPl!({ t: "num", n: 1 })],
  ["channel", "zapping", () => globalThis.__andPl!({ t: "zap", id: "x" })],
  ["channel", "its name, spoken", () => C.voiceGo("mets Canal Nuit")],
  ["channel", "its menu", () => C.liveMenu(channel), "Regarder"],
  ["channel", "another player", () => C.liveMenu(channel), "Ouvrir dans un autre lecteur"],
  ["channel", "the guide of all channels", () => C.openGrid(channel), ["ok"]],
  ["channel", "what is on now", () => C.go("guide"), ["right", "down", "ok"]],
  ["channel", "the favourites", () => C.go("fav"), ["right", "ok"]],
  ["channel", "the search", () => C.search("Canal Nuit"), ["ok"]],
  ["channel", "a reminder", remind, "Regarder"],
  ["channel", "a recording", () => recRows().at(-1)!.ok(), "Regarder"],
  ["channel", "its past, in its programmes", () => C.guide(channel), ["up", "ok"]],
  ["channel", "its past, in the player", () => globalThis.__andGuidePick("x", 0)],
  ["channel", "the launcher", () => launcher.item!("x")],
  ["channel", "the last channel, at the start", firstScreen],
  ["channel", "a window that was open before", () => C.playLive(channel, [channel])],
  ["title", "the films", () => C.go("film"), ["right", "ok", "ok"]],
  ["title", "a film of the launcher", () => launcher.item!("f")],
  ["title", "a sheet of the launcher", () => launcher.info!("f"), "Lecture"],
  ["title", "a film's name, spoken", () => C.voiceGo("Le Phare"), "Lecture"],
  ["title", "a sheet that was open before", () => C.playVod(film)],
  ["title", "a series to go on with", () => C.resumeSeries(series, info)],
  ["title", "an episode", () => C.playEpisode(series, info, 0, 0)],
  ["title", "the next episode", nextEpisode],
];

function remind(): void {
  // Due at this very moment, so it should come up while take waits. The id holds the fake time,
  // which has moved on since the last walk, so no id is used twice.
  S.rem = [{ id: `r${Date.now()}`, cid: "x", s: Date.now(), t: "Ici", name: "Canal Nuit" }];
}

function nextEpisode(): void {
  // Pretends that the first episode is playing, then reports its end; the picture has to come from
  // the app going on by itself.
  setPlaying({ kind: "ep", c: series, info, si: 0, ei: 0 });
  globalThis.__andPl!({ t: "ended", url: "" });
}

type Setting = Partial<Options> & { pin?: string; kids?: boolean; lock?: string[] };
const child = { pin: "1:2", kids: true };
/**
 * Each row must shut all ways, or just those to titles where the third entry says so. The age
 * limit needs that: only the film and the series are rated, 16 against 10, and the channel has no
 * age. The day's time is used up by 30 minutes spent out of 30, filed under the day of NOON
 * because the real clock still runs when this table is built.
 */
const SHUT: [why: string, is: Setting, only?: "title"][] = [
  ["a locked category", { pin: "1:2", lock: ["Soirées"] }],
  ["a locked category, for a child", { ...child, lock: ["Soirées"] }],
  ["the mode for children", { pin: "1:2", kidsMode: true }],
  ["bedtime", { ...child, curfew: true, curfewFrom: "11:00", curfewTo: "18:00" }],
  ["bedtime without a code", { kids: true, curfew: true, curfewFrom: "11:00", curfewTo: "18:00" }],
  ["bedtime for all", { pin: "1:2", curfew: true, curfewAll: true, curfewFrom: "11:00", curfewTo: "18:00" }],
  ["a day's time that is over", { ...child, kidsMin: 30, st: { [today(new Date(NOON))]: { p0: 30 } } }],
  ["titles for older ones", { ...child, kidsAge: 10, ageC: { f: 16, s: 16 } }, "title"],
];

beforeAll(async () => {
  draw(
    document.body,
    html`<nav id="rail"></nav><main id="view"></main><div id="clock"></div><div id="layers"></div>
      <div id="numov"></div><div id="toast"></div>`,
  );
  insert(document.head, "beforeend", html`<meta>`);
  // The host objects must be there before the installers run, since that is when handlers can be
  // registered with them.
  globalThis.appx = {
    onOpenItem: (f) => void (launcher.item = f),
    onOpenInfo: (f) => void (launcher.info = f),
  };
  globalThis.android = player as unknown as Android;
  globalThis.ext = outside;
  globalThis.rec = { start: vi.fn(), schedAdd: vi.fn(), open: file } as unknown as typeof globalThis.rec;
  // Whoever is asked for a code doesn't know it.
  globalThis.VynAndroid = {
    preview,
    prompt: (id: string) => queueMicrotask(() => globalThis.__andPrompt(id, null)),
  } as unknown as typeof globalThis.VynAndroid;
  for (const install of [
    ...[installShell, installChanged, installPreview, installProfiles, installGate, installPlay],
    ...[installHostPlayer, installMenus, installGuide, installKeys, installVoice, installEvents],
    installSearch,
  ])
    install();
  C.details = details;
  // What is loaded when it is first opened comes in real time.
  for (const page of ["film", "search", "guide", "fav"]) await getPage(page);
  await import("./grid");
  // Dated the evening before NOON and not live, so it is a finished recording; it is the last
  // entry that its row opens.
  REC.lib = [{ name: "Canal Nuit - Hier 2026-05-11 20h00.ts", size: 1e9, at: NOON, live: false }];
  // Only now, after the pages were loaded in real time. The reminders are installed afterwards, so
  // that their timers belong to the fake clock.
  vi.useFakeTimers({ now: NOON });
  installReminders();
});

function live(is: Setting): void {
  // The code, the child flag and the locks live in S itself or in the profile; whatever remains is
  // an option and goes to S.o.
  const { pin = "", kids = false, lock = [], ...options } = is;
  S.srcs = [{ id: "a", kind: "xt", h: "http://tv.test", u: "u", p: "p", name: "", at: NOON, on: true }];
  S.ch = [channel, film, series];
  Object.assign(S, {
    fav: ["x"],
    rem: [],
    pin,
    lock,
    tmdb: "key",
    profiles: [{ id: "p0", name: "Zoé", color: "#3da9ff", kids }],
  });
  // Undoes what an earlier test switched on; the test's own options are spread after it and win.
  const off = { kidsMode: false, curfew: false, curfewAll: false, kidsMin: 0, kidsAge: 0, st: {} };
  Object.assign(S.o, { tvStart: "last", tvLast: "x", wizardDone: true, ...off, ...options });
  // One programme ran from 9:00 to 11:00 and is over, the other runs from 11:00 to 13:00 and is on
  // at noon.
  D.E = {
    x: [
      { t: "Hier", s: NOON - 3 * HOUR, e: NOON - HOUR },
      { t: "Ici", s: NOON - HOUR, e: NOON + HOUR },
    ],
  };
  reindex();
}

/** The ways of this kind that end with a picture, or those that don't. */
async function ways(pictures: boolean, only?: "title"): Promise<string[]> {
  const found = [];
  for (const [what, way, go, next] of WAYS) {
    if (only && what !== only) continue;
    // A gesture before: after a refusal nothing starts by itself.
    press("left");
    // Not awaited: a gesture that waits for a timer would never finish, as the clock moves only
    // further down.
    void go();
    // Also a module that is there comes to who asks for it in real time.
    await import("./grid");
    if (typeof next === "string") await take(next);
    else if (next) {
      await vi.advanceTimersByTimeAsync(300);
      press(...next);
    }
    await vi.advanceTimersByTimeAsync(9000);
    // Any outlet counts, so resting on a channel passes with a preview alone.
    const seen = [player.play, preview, outside, file].some((f) => f.mock.calls.length) || C.isPlaying();
    if (seen === pictures) found.push(way);
    closeLayers();
    player.stop();
    C.previewStop();
    // Last, because the clean-up above may itself call the spies. Only the recorded calls go; stop
    // must keep its answer.
    vi.clearAllMocks();
  }
  return found;
}

test("every way leads to a picture", async () => {
  live({});
  // This also gives the refusals below their worth: a way that had stopped working would otherwise
  // pass there as well shut.
  expect(await ways(false)).toEqual([]);
});

test("a child with time left has them all but another player, which would count none of it", async () => {
  live({ ...child, kidsMin: 30 });
  // The walk takes about seven minutes at worst, six waits of 30 seconds included, so the 30
  // minutes can't run out on the way.
  expect(await ways(false)).toEqual(["another player"]);
});

test.each(SHUT)("none does for %s", async (_, is, only) => {
  live(is);
  expect(await ways(true, only)).toEqual([]);
});
