/*
 * Checks signing in to Trakt, importing its list and sending what was seen, against a played
 * service reached through `appx.webReq`. The importing and sending are installed once; page,
 * catalogue and application keys are set anew before each test. Timers and dates are fake but also
 * run on with real time, so requests can finish while `wait` jumps ahead.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { item } from "../../test/desktop";
import { visit } from "../../test/outside/remote";
import { TRAKT_APP } from "../../test/outside/trakt";
import { read } from "../../test/read";
import { toggleLater } from "../js/lib/later";
import { KEY, setOpts } from "../js/store";
import { $, draw, html } from "../js/util";
import { opt, reindex, S, setPos } from "./data";
import { connect, disconnect, importList, installTrakt, traktOn } from "./trakt";
import { Screen, setBase } from "./ui";

const { webReq, fail, heal, asked } = visit(inject("outside"), "trakt-tv");
const EPISODE = "http://tv.example/series/u/p/7.mp4";

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const said = () => read($("#toast"));

beforeAll(() => {
  globalThis.appx = { webReq };
  installTrakt();
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  const copy = { type: "film" as const, url: "http://tv.example/movie/u/p/1.mp4" };
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  // `f1` and `f2` are one film in two versions, yet the import is expected to add a single title,
  // `f1`.
  S.ch = [
    item("f1", "Le Phare des cigales (2013)", copy),
    item("f2", "FR - Le Phare des cigales 4K", { ...copy, url: "http://tv.example/movie/u/p/2.mp4" }),
    item("s1", "Les Marées", { type: "serie" }),
  ];
  // The series stands at season 2, episode 3; only this address may count as its seen episode.
  S.sp = { s1: { ep: { id: "7", url: EPISODE, s: 2, n: 3 }, at: 1 } };
  reindex();
  void setOpts({ traktId: TRAKT_APP.id, traktSecret: TRAKT_APP.secret });
  // Vitest runs the returned function after each test, so every test starts signed out.
  return async () => {
    disconnect();
    await heal();
    vi.useRealTimers();
  };
});

test("the code connects the television while its dialog stays, and a title of the list is added once, or when asked for", async () => {
  // Not awaited: `connect` returns only when its dialog is closed, while the code is waited for in
  // the background.
  void connect();
  await vi.waitUntil(() => $(".layer output")?.textContent === "7KDP42QX");
  globalThis.__tvKey("ok", 0);
  await wait(5000);
  await expect.poll(said).toBe("Trakt : 1 titre ajouté à « À voir plus tard »");
  const later = (ids: string[]) => expect(S.lists).toEqual([expect.objectContaining({ id: "later", ids })]);
  later(["f1"]);
  toggleLater(S, "f1");
  // Without an answer for the films, none has left the list there.
  await fail({ how: "refuse", status: 503, at: "/watchlist/movies" });
  await importList(false);
  await heal();
  await wait(1000);
  await importList(false);
  // The user took the title off, so an import that runs by itself must not bring it back; one
  // asked for by hand does.
  later([]);
  await importList(true);
  later(["f1"]);

  // With another page's mark in storage, the import that runs by itself must not send a single
  // request.
  const before = (await asked()).length;
  localStorage.setItem(`${KEY}.page`, "1.other");
  await importList(false);
  localStorage.removeItem(`${KEY}.page`);
  expect(await asked()).toHaveLength(before);

  await fail({ how: "refuse", status: 503, at: "/watchlist" });
  await importList(true);
  expect(said()).toBe("Trakt : erreur 503");
});

test("without an application nothing is asked, and a code that ran out says so", async () => {
  void setOpts({ traktSecret: "" });
  // Can be awaited here, as it returns before any dialog opens.
  await connect();
  expect(said()).toBe("Renseignez d'abord l'identifiant et le secret de votre application Trakt");
  void setOpts({ traktSecret: TRAKT_APP.secret });
  await fail({ how: "refuse", status: 410, at: "device/token" });
  void connect();
  await vi.waitUntil(() => $(".layer output"));
  await wait(5000);
  await vi.waitUntil(() => said() === "code expiré : recommencez");
  expect(traktOn()).toBe(false);
});

test("an episode goes to the history when it is the one that its series stands at", async () => {
  void connect();
  await vi.waitUntil(() => $(".layer output"));
  await wait(5000);
  await vi.waitUntil(traktOn);
  // Both are 95 of 100 watched, but this address is not the episode in `S.sp`, so nothing is sent
  // for it.
  setPos("http://tv.example/series/u/p/6.mp4", 95, 100, { sid: "s1" });
  setPos(EPISODE, 95, 100, { sid: "s1" });
  await wait(8000);
  await vi.waitUntil(() => Object.keys(opt("traktSent")).length);
  const sent = (await asked()).filter((q) => q.address.endsWith("/sync/history"));
  // Exactly one request, with season 2 and episode 3 taken from the series' mark.
  expect(sent.map((q) => JSON.parse(q.body!))).toMatchObject([
    { movies: [], shows: [{ title: "Les Marées", seasons: [{ number: 2, episodes: [{ number: 3 }] }] }] },
  ]);
});
