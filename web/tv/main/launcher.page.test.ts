/*
 * Checks what the host is given for its home screen, screensaver and search, with a mocked host
 * and a fake clock. The first test installs the feeds and the later ones rely on those listeners,
 * so the order of the tests matters. The clock and the lists sent last also carry over; the mocks
 * and the catalogue are set anew before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import { tell } from "../../js/changes";
import { newPin } from "../../js/lib/pin";
import { MINUTE } from "../../js/lib/units";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { D, reindex, S, setPos } from "../data";
import { relock, unlock } from "../profiles";
import { installFeeds } from "./launcher";

const host = {
  watchNext: vi.fn(async (_: object[]) => {}),
  favRow: vi.fn(async (_: object[]) => {}),
  saverSet: vi.fn(async (_: string) => {}),
  searchSet: vi.fn(async (_: string) => {}),
};
const sent = (f: (typeof host)["saverSet"]) => JSON.parse(f.mock.lastCall![0]);

const NOW = new Date(2026, 4, 12, 20, 30).getTime();
const item = (id: string, more: Partial<CatalogItem>): CatalogItem => ({
  ...{ id, name: `Titre ${id}`, group: "G", logo: `http://tv.test/${id}.png`, tvg: id },
  url: `http://tv.test/${id}`,
  ...more,
});

vi.useFakeTimers({ now: NOW });
beforeEach(() => {
  vi.clearAllMocks();
  globalThis.appx = host as unknown as typeof globalThis.appx;
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  // 25 channels are more than the 20 of the row, and only films with an even number have a logo
  // that starts with http.
  S.ch = [
    ...Array.from({ length: 25 }, (_, i) => item(`c${i}`, {})),
    item("x", { group: "XXX" }),
    ...Array.from({ length: 200 }, (_, i) =>
      item(`f${i}`, {
        type: "film",
        name: `Film ${i} (2020)`,
        added: i + 1,
        logo: i % 2 ? "data:," : "http://p/",
      }),
    ),
  ];
  Object.assign(S, { pos: {}, fav: ["x", ...S.ch.slice(0, 25).map((c) => c.id), "f0"] });
  // Nine o'clock is NOW + 30 min: `Journal` ends at 20:50, too early, while `Le Film` runs from
  // 20:50 to 22:40 and covers it.
  D.E = {
    c0: [
      { s: NOW - MINUTE, e: NOW + 20 * MINUTE, t: "Journal" },
      { s: NOW + 20 * MINUTE, e: NOW + 130 * MINUTE, t: "Le Film" },
    ],
    // It closes for the night.
    c1: [
      { s: NOW - MINUTE, e: NOW + 20 * MINUTE, t: "Comptines" },
      { s: NOW + 600 * MINUTE, e: NOW + 630 * MINUTE, t: "Réveil" },
    ],
  };
  reindex();
});

test("the launcher goes on with what was watched, and is told only what is new", async () => {
  installFeeds();
  setPos("http://tv.test/f3", 600, 6000);
  // The second `setPos`, at 5 s, starts the wait of 8 s again: 12.9 s is too soon, 13.1 s is
  // enough.
  vi.advanceTimersByTime(5000);
  setPos("http://tv.test/f3", 605, 6000);
  vi.advanceTimersByTime(7900);
  expect(host.watchNext).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(host.watchNext.mock.lastCall![0]).toEqual([
    {
      id: "f3",
      title: "Film 3",
      ep: false,
      sub: "",
      poster: "data:,",
      pos: 605_000,
      dur: 6_000_000,
      at: expect.any(Number),
    },
  ]);
  // Positions are compared by whole minutes: 605 s and 630 s both fall in minute 10, so nothing is
  // sent.
  setPos("http://tv.test/f3", 630, 6000);
  await vi.advanceTimersByTimeAsync(9000);
  expect(host.watchNext).toHaveBeenCalledOnce();
});

test("favourite channels that may be seen are shown with their evening", async () => {
  tell("minute");
  const list = host.favRow.mock.lastCall![0] as { id: string; soir: string }[];
  expect(list).toHaveLength(20);
  expect(list[0]).toMatchObject({ id: "c0", sub: "Journal", soir: "20h50 · Le Film" });
  expect(list[1]).toMatchObject({ id: "c1", sub: "Comptines", soir: "" });
  vi.setSystemTime(new Date(2026, 4, 12, 22, 30));
  tell("minute");
  expect((host.favRow.mock.lastCall![0] as typeof list).some((c) => c.soir)).toBe(false);
});

test("the system has posters for its screensaver, and every title for its search", async () => {
  C.pushSaver!();
  await vi.advanceTimersByTimeAsync(30_000);
  const posters: { img: string; t: string; s: string }[] = sent(host.saverSet);
  expect(posters[0]).toEqual({ img: "http://p/", t: "Film 0", s: "Film · 2020" });
  // The favourite f0 and the 30 even ones among the newest 60 (f140 to f199) are sure. Others are
  // drawn at random, hence no exact number.
  expect(posters.length).toBeGreaterThanOrEqual(31);
  expect(posters.every(({ img }) => img.startsWith("http"))).toBe(true);
  expect(sent(host.searchSet)).toHaveLength(200);
  expect(sent(host.searchSet)[1]).toEqual({ id: "f1", t: "Film 1", k: "film", y: "2020" });
});

test("nothing leaves the application while the lock is open, and what is new does once it has closed", async () => {
  // Runs past the 90 s of `installFeeds`, after which it sends posters by itself and begins to
  // hear `profile` and `option`. Those first calls are then cleared.
  await vi.advanceTimersByTimeAsync(100_000);
  vi.clearAllMocks();
  const prompt = (id: string) => void setTimeout(() => globalThis.__andPrompt(id, "2580"));
  vi.stubGlobal("VynAndroid", { prompt });
  S.pin = await newPin("2580");
  // Not awaited yet: the answer comes from a timer, which runs only when the clock is moved.
  const open = unlock();
  await vi.advanceTimersByTimeAsync(10);
  expect(await open).toBe(true);
  setPos("http://tv.test/f5", 600, 6000);
  tell("minute");
  await vi.advanceTimersByTimeAsync(30_000);
  const calls = () => Object.values(host).map((f) => f.mock.calls.length);
  expect(calls()).toEqual([0, 0, 0, 0]);
  relock();
  tell("minute");
  await vi.advanceTimersByTimeAsync(30_000);
  // The row of channels is what it was.
  expect(calls()).toEqual([1, 0, 1, 1]);
  vi.unstubAllGlobals();
});
