/*
 * Drives the Trakt dialog, the import and the sending of what was seen against a simulated
 * service, whose failures are ordered with `fail` and whose log is read with `asked`. The page is
 * opened and `start` is called once for all tests; each test then gets a fresh catalogue, fake
 * timers and the application's keys. Most tests sign in first through `connected`, and the
 * teardown signs out and heals the service. Since the log may hold requests of earlier tests,
 * counts are taken relative to a length read beforehand.
 */
import { beforeAll, beforeEach, expect, inject, onTestFinished, test, vi } from "vitest";
import { click, desktop, item, reset, show, texts } from "../../../test/desktop";
import { visit } from "../../../test/outside/remote";
import { TRAKT_APP, WANTED } from "../../../test/outside/trakt";
import { read } from "../../../test/read";
import type { Ctx } from "../app/ctx";
import { decPw, opt, S, setOpts, setPos, switchProfile } from "../store";
import { $ } from "../util";
import { start } from "./trakt";

const { webReq, fail, heal, asked } = visit(inject("outside"), "trakt-pc");
const FILM = "http://tv.example/movie/u/p/1.mp4";
const EPISODE = "http://tv.example/series/u/p/7.mp4";

let ctx: Ctx;
beforeAll(async () => {
  globalThis.appx = {
    webReq,
    secEnc: (clear) => `v1:${btoa(clear)}`,
    secDec: (kept) => atob(kept.slice(3)),
  };
  ctx = await desktop();
  start();
});
beforeEach(() => {
  // Only these three are faked, so intervals and promises keep their real pace. The fake clock
  // also moves with the real one, so that code waiting on a short delay isn't stuck between two
  // calls of `wait`.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
  reset({
    ch: [
      item("f1", "FR - Le Phare des cigales (2013)", { type: "film", url: FILM }),
      item("f2", "Un film d'ici", { type: "film", url: "http://tv.example/movie/u/p/2.mp4" }),
      item("s1", "Les Marées", { type: "serie" }),
    ],
  });
  void setOpts({ traktId: TRAKT_APP.id, traktSecret: TRAKT_APP.secret });
  return async () => {
    ctx.Trakt.traktOff();
    await heal();
    vi.useRealTimers();
  };
});

const status = () => read($("#dTrakt [role=status]"));
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/** What comes, comes on any machine. */
const until = (f: () => unknown) => vi.waitUntil(f, 20_000);

/** A question to this address has failed. */
const refused = (at: string) =>
  until(async () => (await asked()).some((q) => q.status === 503 && q.address.includes(at)));

async function connect(): Promise<void> {
  void ctx.Trakt.traktConnect();
  await until(() => $("#dTrakt[open]"));
}
async function connected(): Promise<void> {
  await connect();
  await wait(5000);
  await until(ctx.Trakt.traktOn);
}

/**
 * Only accepted sendings count: one refused with 503 is in the log too, but is left out here.
 */
const sent = async () =>
  (await asked()).filter((q) => q.address.endsWith("/sync/history") && q.status === 201).map((q) => q.body);

test("a typed code connects the account, and its list comes at once", async () => {
  // The first question about the code gets a 400, which means to keep waiting. The second gets a
  // 503, which must not end the sign-in either. The third succeeds.
  await fail({ how: "refuse", status: 400, at: "device/token", times: 1 });
  await connect();
  expect($("#dTrakt output")!.textContent).toBe("7KDP42QX");
  await wait(5000);
  expect(status()).toBe("En attente de validation…");
  await fail({ how: "refuse", status: 503, at: "device/token", times: 1 });
  await wait(5000);
  await refused("device/token");
  await wait(5000);
  await until(() => status() === "Connecté ✔");
  const { at = "" } = opt("trakt") ?? {};
  // The token is stored as `secEnc` returned it, and `decPw` gives the clear one back.
  expect([at.startsWith("v1:"), decPw(at)]).toEqual([true, expect.stringMatching(/^acces-/)]);
  await until(() => texts(".toast").some((t) => t.startsWith("Trakt :")));
  // Only « Le Phare des cigales » is in the catalogue, so one of the wanted titles is added and
  // the rest are counted as missing.
  expect(texts(".toast").at(-1)).toBe(
    `Trakt : 1 titre ajouté à « À voir plus tard » · ${WANTED.movies + WANTED.shows - 1} absents de vos listes`,
  );
  expect(S.lists).toEqual([expect.objectContaining({ id: "later", ids: ["f1"] })]);
  // The dialog closes itself 1200 ms after success.
  await wait(1500);
  await until(() => !$("#dTrakt"));
});

test.each([
  [418, "connexion refusée sur Trakt"],
  [410, "code expiré : recommencez"],
])("a code that ends with %i says why, and is asked for no more", async (code, why) => {
  // The failure holds for one request only. If the code were asked for again during the 20 seconds
  // below, the sign-in would go through and `traktOn` would be true.
  await fail({ how: "refuse", status: code, at: "device/token", times: 1 });
  await connect();
  await wait(5000);
  await until(() => status() === why);
  await wait(20_000);
  expect(ctx.Trakt.traktOn()).toBe(false);
  click("#dTrakt [data-close]");
});

test("who presses again reads the new code, not the one before", async () => {
  await connect();
  const before = $("#dTrakt")!;
  await connect();
  // The old dialog leaves the page in its `close` event, which comes a little after the new one is
  // shown.
  await until(() => !before.isConnected);
  expect($("#dTrakt[open] output")).not.toBe(null);
  click("#dTrakt [data-close]");
});

test("what is seen to its end goes to Trakt once, also when the first sending fails", async () => {
  await connected();
  await fail({ how: "refuse", status: 503, at: "/sync/history", times: 1 });
  const before = (await sent()).length;
  // 95 of 100 is enough to count as seen to the end.
  setPos(FILM, 95, 100);
  // The season and the episode sent below, 2 and 3, come from `S02 E03` in this name.
  setPos(EPISODE, 95, 100, { id: "s1", n: "Les Marées S02 E03 · Le port" });
  await wait(8000);
  await refused("/sync/history");
  // A failed sending marks nothing as sent, so both titles are still owed. The next position saved
  // brings them along together.
  expect(opt("traktSent")).toEqual({});
  setPos(FILM, 99, 100);
  await wait(8000);
  await until(() => Object.keys(opt("traktSent")).length === 2);
  setPos(FILM, 100, 100);
  await wait(20_000);
  const all = (await sent()).slice(before).map((body) => JSON.parse(body!));
  // One body in all: the film at 100 of 100 was already marked, so it isn't sent a second time.
  expect(all).toMatchObject([
    {
      movies: [{ title: "Le Phare des cigales", year: 2013 }],
      shows: [{ title: "Les Marées", seasons: [{ number: 2, episodes: [{ number: 3 }] }] }],
    },
  ]);
});

test("while another profile watches, nothing comes or goes but what it asks for", async () => {
  await connected();
  await until(() => S.lists.length);
  S.profiles = [...S.profiles, { id: "p1", name: "Léo", color: "", kids: true }];
  // Asked for by one, the answer comes to the other.
  S.lists = [];
  // Not awaited yet: the profile has to change while the request is under way.
  const late = ctx.Trakt.traktImport(true);
  switchProfile("p1");
  await late;
  // Clears the mark that an import leaves, so that a recent import isn't what holds back the next
  // one.
  await setOpts({ traktImp: 0 });
  const before = (await asked()).length;
  await ctx.Trakt.traktImport(false);
  setPos(FILM, 95, 100);
  await wait(8000);
  // The log has not grown: the automatic import and the film seen to its end made no request at
  // all.
  expect([S.lists, opt("traktSent"), (await asked()).length]).toEqual([[], {}, before]);
  await ctx.Trakt.traktImport(true);
  expect(S.lists).toMatchObject([{ ids: ["f1"] }]);
  switchProfile("p0");
  // The list imported by `p1` stays with that profile.
  expect(S.lists).toEqual([]);
  setPos(FILM, 95, 100);
  await wait(8000);
  await until(() => Object.keys(opt("traktSent")).length);
});

test("a second film of one name comes by itself, once", async () => {
  await connected();
  await until(() => opt("traktImp"));
  S.lists = [];
  show([1962, 1990, 2019].map((y) => item(`f${y}`, `Le Môle (${y})`, { type: "film" })));
  // As older versions kept it.
  await setOpts({ traktGot: { p0: ["le mole"] } });
  // From here each request gets the same prepared answer instead of the simulated service's.
  const host = vi.spyOn(appx!, "webReq");
  onTestFinished(() => host.mockRestore());
  const come = async (...years: number[]) => {
    const body = JSON.stringify(years.map((year) => ({ movie: { title: "Le Môle", year } })));
    host.mockResolvedValue({ ok: true, status: 200, body });
    await ctx.Trakt.traktImport(false);
    const [ids] = S.lists.map((list) => list.ids);
    // Emptied after each import, so the next result shows only what that import added, and a title
    // taken off the list has a chance to come back wrongly.
    S.lists = [];
    return ids;
  };
  // The old mark has a name and no year. It covers 2019, the first one met, so nothing comes. Then
  // 1962 is new and comes alone. In the third call both are known, whatever their order.
  expect([await come(2019), await come(2019, 1962), await come(1962, 2019)]).toEqual([
    undefined,
    ["f1962"],
    undefined,
  ]);
});

test("an import that fails says so only to who asked for it", async () => {
  await connected();
  await until(() => opt("traktImp"));
  // Without `times` the failure lasts until `heal` in the teardown, so it meets both imports.
  await fail({ how: "refuse", status: 500, at: "/watchlist" });
  // Signing in has left toasts of its own.
  $("#toasts")!.replaceChildren();
  await ctx.Trakt.traktImport(false);
  expect(texts(".toast")).toEqual([]);
  await ctx.Trakt.traktImport(true);
  expect(texts(".toast")).toEqual(["Trakt : erreur 500"]);
});
