/*
 * Runs the reminders against a fake clock and a mocked host, and reads what they say from the
 * page, the player's notes and the alarms handed over. `installReminders` runs once for all tests,
 * so its timers, its memory of what was announced and the time itself go on from test to test.
 * `beforeEach` renews the mocks, the catalogue and the list of reminders, but no options: a test
 * that changes one, or leaves a question open, has to clear it up itself.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import { addLoader, set } from "../js/i18n";
import { MINUTE } from "../js/lib/units";
import { KEY } from "../js/store/db";
import type { CatalogItem } from "../js/types/catalog";
import type { Appx, NativeHost } from "../js/types/host";
import { $, draw, html } from "../js/util";
import { C } from "./ctx";
import { D, reindex, S, setOpt } from "./data";
import { hasReminder, installReminders, toggleReminder } from "./remind";
import { Layer, popLayer, pushLayer, Screen, setBase } from "./ui";

const tf1: CatalogItem = { id: "c", name: "TF1", tvg: "tf1", logo: "", group: "TV", url: "http://tv.test/1" };
const m6: CatalogItem = { ...tf1, id: "d", name: "M6" };
/**
 * Starts so many minutes from the fake present and lasts an hour; a negative number gives one that
 * has already begun.
 */
const show = (t: string, minutes: number) => {
  const s = Date.now() + minutes * MINUTE;
  return { t, s, e: s + 60 * MINUTE };
};
const remSet = vi.fn<NonNullable<Appx["remSet"]>>();
const notify = vi.fn<NonNullable<Appx["notify"]>>();
const playerState = vi.fn();
const said = () => read($("#toast"));
const asked = () => read($("#layers .dlg:not([inert]) .tx"));
const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE);

beforeAll(() => {
  vi.useFakeTimers({ now: new Date("2026-12-24T19:00") });
  draw(document.body, html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#base")!));
  installReminders();
});
afterAll(() => vi.useRealTimers());
beforeEach(() => {
  vi.clearAllMocks();
  // `remDone` rejects, as an older host might: the announcements must carry on regardless.
  globalThis.appx = { remSet, notify, remDone: vi.fn(async () => Promise.reject(new Error("old host"))) };
  globalThis.VynAndroid = { playerState } as unknown as NativeHost;
  Object.assign(C, { playLive: vi.fn(), wake: vi.fn(), isPlaying: () => false, curId: () => "" });
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [tf1, m6];
  S.rem = [];
  reindex();
});

test("a reminder belongs to one airing, and the host rings when the application is closed", () => {
  const news = show("Le 20 heures", 60);
  const later = (ms: number) => ({ ...news, s: news.s + ms });
  // 59 seconds apart is still the same airing, so the second call takes the reminder back; below,
  // a whole minute makes two.
  expect([toggleReminder(tf1, news), toggleReminder(tf1, later(59_000)), S.rem]).toEqual([true, false, []]);
  toggleReminder(tf1, news);
  toggleReminder(tf1, later(MINUTE));
  expect([S.rem.length, hasReminder(tf1, news.s + 30_000)]).toEqual([2, true]);
  expect(remSet.mock.lastCall![0][0]).toMatchObject({
    at: news.s - 5 * MINUTE + 45_000,
    body: "« Le 20 heures » à 20:00 sur TF1",
  });

  // A check finds that the guide is an hour early.
  D.E = { tf1: [news] };
  tell("guide");
  void setOpt("epgAuto", 60);
  tell("guide");
  // An hour more moves the start from 20:00 to 21:00; five minutes of lead and the 45 seconds that
  // the host's alarm waits give 20:55:45.
  expect(remSet.mock.lastCall![0][0]!.at).toBe(news.s + 55 * MINUTE + 45_000);
  // Others are tried: by the last one it would have begun.
  for (const minutes of [-30, -120, 0]) {
    void setOpt("epgAuto", minutes);
    tell("guide");
  }
  void setOpt("remindLead", 10);
  expect(remSet.mock.lastCall![0][0]!.at).toBe(news.s - 10 * MINUTE + 45_000);
  // Options outlive the test, and the later ones count on five minutes.
  void setOpt("remindLead", 5);
});

test("the system's notices speak the language, from its change on, and leave names as they are", async () => {
  addLoader(() => import("./i18n.tv"));
  toggleReminder(tf1, show("Demain à midi", 60));
  const told = () => remSet.mock.lastCall![0][0];
  try {
    set("nl");
    await vi.waitFor(() => expect(told()!.title).toBe("Herinnering van Vyn TV"));
    expect(told()!.body).toBe("„Demain à midi” om 20:00 op TF1");
  } finally {
    // Also after a failure, or the other tests would go on in Dutch.
    set("fr");
  }
  await vi.waitFor(() => expect(told()!.body).toBe("« Demain à midi » à 20:00 sur TF1"));
});

test("what comes is announced once, five minutes before, and offered to be watched", async () => {
  toggleReminder(tf1, show("Le film", 10));
  await pass(4.5);
  expect([asked(), vi.mocked(C.wake).mock.calls]).toEqual([undefined, []]);
  await pass(1);
  expect(asked()).toBe("« Le film » commence dans 5 min sur TF1");
  // The page may be dark.
  expect(C.wake).toHaveBeenCalledOnce();
  globalThis.__tvKey("ok", 0);
  await pass(2);
  expect(C.playLive).toHaveBeenCalledExactlyOnceWith(tf1, [tf1]);
  expect(notify).toHaveBeenCalledOnce();
  vi.setSystemTime(Date.now() + 24 * 60 * MINUTE);
  await pass(3);
  expect(S.rem).toEqual([]);
});

test("two for the same hour are asked about one after the other, and neither for longer than it is of use", async () => {
  toggleReminder(tf1, show("Le film", 5));
  // A reminder's `id` is made from the present millisecond, so the clock has to move for the
  // second to get its own.
  await pass(0.01);
  toggleReminder(m6, show("Le match", 5));
  await pass(14);
  expect(asked()).toBe("« Le film » commence dans 5 min sur TF1");
  await pass(1.5);
  // The first question has run out, about 15 minutes in. The second text is made only when its
  // turn comes, after the start, hence `maintenant`.
  expect(asked()).toBe("« Le match » commence maintenant sur M6");
  await pass(1.5);
  expect([asked(), notify.mock.calls.length]).toEqual([undefined, 2]);
});

test("who watches has the time to read each of two for the same hour", async () => {
  C.isPlaying = () => true;
  toggleReminder(tf1, show("Le film", 5));
  await pass(0.01);
  toggleReminder(m6, show("Le match", 5));
  const told: number[] = [];
  playerState.mockImplementation(() => told.push(Date.now()));
  await pass(1);
  expect(playerState.mock.calls.map(([note]) => JSON.parse(note).msg)).toEqual([
    expect.stringContaining("« Le film »"),
    expect.stringContaining("« Le match »"),
  ]);
  expect(told[1]! - told[0]!).toBeGreaterThanOrEqual(10_000);
});

test("a clock that is hours ahead for a moment announces nothing and forgets nothing", async () => {
  toggleReminder(tf1, show("Le film", 120));
  const now = Date.now();
  vi.setSystemTime(now + 120 * MINUTE);
  await pass(0.5);
  // Back to where the clock would stand without the jump, half a minute on. The 110 minutes that
  // follow end at 110.5, short of the 115 at which the reminder is due.
  vi.setSystemTime(now + 0.5 * MINUTE);
  await pass(110);
  expect(asked()).toBeUndefined();
  await pass(5);
  expect(asked()).toContain("« Le film »");
  // Lets the question run out, so that it doesn't hold up the announcements of the next test.
  await pass(15);
});

test("who watches or reads something else is told there, without losing his place", async () => {
  toggleReminder(tf1, show("Le match", 2));
  C.isPlaying = () => true;
  globalThis.__vynCinema = true;
  await pass(1);
  const note = JSON.parse(playerState.mock.lastCall![0]);
  expect(note).toMatchObject({ note: true, msg: expect.stringContaining("« Le match » commence dans") });
  globalThis.__vynCinema = false;

  // He begins to watch while the reminder waits for the remote to rest.
  C.isPlaying = () => false;
  toggleReminder(tf1, show("Le débat", 2));
  // Keys pressed each second keep the remote from resting. `notify` is called just before that
  // wait, so its second call means that the reminder is now in it.
  while (notify.mock.calls.length < 2) {
    globalThis.__tvKey("down", 0);
    await vi.advanceTimersByTimeAsync(1000);
  }
  C.isPlaying = () => true;
  await pass(1);
  expect(JSON.parse(playerState.mock.lastCall![0]).msg).toContain("« Le débat »");
  C.isPlaying = () => false;

  const layer = new Layer("dlg", html``);
  pushLayer(layer);
  toggleReminder(tf1, show("La météo", -2));
  toggleReminder(tf1, show("Trop tard", -11));
  await pass(1);
  expect(said()).toBe("« La météo » commence maintenant sur TF1 · Menu › Guide TV pour y aller");
  popLayer(layer);
  expect(asked()).toBeUndefined();
});

test("a page that another one has taken over from announces nothing", async () => {
  toggleReminder(tf1, show("Le film", 3));
  localStorage.setItem(`${KEY}.page`, "1.other");
  await pass(1);
  // Removed before the check, so that a failure doesn't silence the tests after it.
  localStorage.removeItem(`${KEY}.page`);
  expect([asked(), notify.mock.calls.length]).toEqual([undefined, 0]);
});

test("whoever may not see the channel hears nothing of it, not even from the host", async () => {
  toggleReminder(tf1, show("Le film", 3));
  void setOpt("kidsMode", true);
  reindex();
  await pass(1);
  expect([asked(), notify.mock.calls.length]).toEqual([undefined, 0]);
  // The host's alarm is taken back although nothing was announced: it would otherwise ring by
  // itself and name the channel.
  expect(globalThis.appx!.remDone).toHaveBeenCalledWith(S.rem[0]!.id);
  void setOpt("kidsMode", false);
  reindex();
  // A reminder held back isn't counted as announced, so a later check brings it up once the
  // channel may be seen again.
  await pass(1);
  expect(asked()).toContain("« Le film »");
});
