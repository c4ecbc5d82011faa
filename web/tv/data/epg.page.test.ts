/*
 * Runs the guide's loading, checking and lookup in a page, first against a provider that can be
 * told to fail, then against small guides made by hand. Tests share the state in S, D, lockHook
 * and boot. The hook before each test empties the guide and what a check or a link left behind,
 * while tests that close the lock or change the merging put that back themselves. With the
 * provider, subscribe comes first: it sets the source and the channels that refreshEPG and
 * epgVerify work on.
 */
import "../data";
import { afterEach, beforeEach, expect, inject, it, vi } from "vitest";
import { remote } from "../../../test/provider/remote";
import { epgCandidates, holdGuide } from "../../common/guide/programmes";
import { hear } from "../../js/changes";
import { DAY, HOUR } from "../../js/lib/units";
import { request } from "../../js/net";
import { boot, idbGet, S } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import type { GuideMaps, Programme } from "../../js/types/guide";
import { D, lockHook, reindex } from "./catalog";
import {
  ensureShort,
  epgEndOf,
  epgOf,
  epgRange,
  epgSearch,
  epgVerify,
  guided,
  nextOf,
  nowOf,
  pastOf,
  refreshEPG,
  setEpgMap,
  shortOf,
  takeGuide,
} from "./epg";

const provider = remote(inject("provider"));
let account = 0;

function show(channels: CatalogItem[]): void {
  S.ch = channels;
  reindex();
}

/** A new account of the provider, with its channels as the catalogue. */
async function subscribe(words = ""): Promise<CatalogItem[]> {
  const { h, p } = inject("provider").account;
  // The counter gives each call a user of its own, so requests counted and failures set for one
  // user don't reach the next test. The words become part of the name: with "-shift60", the tests
  // below expect an offset of -60.
  const u = `demo-tvguide${++account}-s100${words}`;
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h, u, p }];
  const answer = await request(`${h}/player_api.php?username=${u}&password=${p}&action=get_live_streams`);
  const list: { stream_id: number; name: string; epg_channel_id: string | null }[] = await answer.json();
  show(
    list.map((c) => ({
      id: `x${c.stream_id}`,
      name: c.name,
      tvg: c.epg_channel_id ?? "",
      x: c.stream_id,
      logo: "",
      group: "TV",
    })),
  );
  // Taken from D.live after the reindexing, so the result holds the items of the catalogue
  // themselves, and only those that name a guide channel.
  return D.live.filter((c) => c.tvg);
}

const holdNothing = () => Object.assign(D, { E: {}, N: {}, I: {} });

beforeEach(() => {
  Object.assign(S, { eu: "", elast: 0, epgMap: undefined, fav: [], tvh: [] });
  Object.assign(S.o, { epgAuto: 0, epgOffset: 0, epgSync: undefined, epgShortIds: undefined });
  holdNothing();
});
afterEach(async () => {
  // Done here and not in the test that fakes the date, so that a failed expectation there can't
  // leave the clock wrong for the next test.
  vi.useRealTimers();
  const user = S.srcs[0]?.u;
  if (user) await provider.heal(user);
});

const titles = (list: CatalogItem[]) => list.map((c) => nowOf(c)?.t);
const loads = async () => (await provider.asked(S.srcs[0]!.u)).filter((a) => a.path.includes("xmltv")).length;

it("shows what is on, and still does after a restart", async () => {
  const channels = await subscribe();
  expect(await refreshEPG()).toMatchObject({ errs: [] });
  // Some channels may have nothing on. With 50 channels, at least 46 must have a title.
  expect(titles(channels).filter(Boolean).length).toBeGreaterThan(channels.length * 0.9);
  const before = D.E;
  // refreshEPG ends before the guide is stored, as keepGuide waits for an idle moment. Emptying
  // the memory sooner could leave takeGuide with nothing to read.
  await vi.waitUntil(async () => Object.keys((await idbGet<GuideMaps>("epg"))?.E ?? {}).length, 8000);
  holdNothing();
  const taken = vi.fn();
  const stop = hear("guide", taken);
  await takeGuide();
  stop();
  expect(D.E).toEqual(before);
  expect(taken).toHaveBeenCalledOnce();
});

// The first message is fetchGuide's own, for an answer that was parsed but has no programme in it.
// Whatever the cause, run collects the message and goes on to the next address.
it.each([
  ["an error page", { how: "page" }, "réponse sans programme"],
  ["a refusal", { how: "refuse", status: 403 }, "accès refusé (identifiants ou abonnement)"],
  [
    "a connection that breaks half-way",
    { how: "half" },
    "serveur injoignable (adresse ou connexion internet)",
  ],
] as const)("keeps the guide when the provider answers with %s", async (_, trouble, why) => {
  await subscribe();
  expect(await refreshEPG()).toMatchObject({ errs: [] });
  const before = D.E;
  const since = S.elast;
  await provider.fail({ ...trouble, user: S.srcs[0]!.u, path: "xmltv" });
  expect(await refreshEPG()).toEqual({ kept: 0, errs: [why] });
  // The very same object, not just an equal one: with nothing kept, run returns before
  // installGuides.
  expect(D.E).toBe(before);
  expect(S.elast).toBe(since);
});

it("finds out that the guide is an hour late, and fills its gaps from the provider in exact time", async () => {
  const channels = await subscribe("-shift60");
  await refreshEPG();
  // At -60, a programme that the guide puts at 21:00 is shown at 20:00. Forcing skips an answer
  // younger than 6 hours.
  expect(await epgVerify(true)).toMatchObject({ sure: true, off: -60, bad: 0 });
  const known = channels.find((c) => nowOf(c))!;
  const [exact] = await shortOf(known);
  expect(nowOf(known)).toMatchObject({ s: exact!.s, t: exact!.t });
  // Without a guide key and with a name of its own it finds nothing in the guide, but it keeps the
  // stream number by which the provider can be asked.
  const lone = { ...known, id: "lone", name: "Chaîne locale", tvg: "" };
  await new Promise<void>((done) => ensureShort(lone, done));
  expect(nowOf(lone)).toMatchObject({ s: exact!.s, t: exact!.t });
  // A new guide is no help against the end of the provider's own list.
  expect([epgEndOf(lone), epgEndOf(known) > Date.now()]).toEqual([0, true]);

  const { tvg } = channels.find((c) => nowOf(c) && nowOf(c)!.t !== exact!.t)!;
  const wrong = { ...known, id: "wrong", tvg };
  Object.assign(S.o, { epgShortIds: { wrong: Date.now() } });
  // The listener must stand before nowOf is called below, or an event which that call sets off
  // could be missed.
  const told = new Promise((done) => addEventListener("vyn:epgsync", done, { once: true }));
  expect(nowOf(wrong)!.t).not.toBe(exact!.t);
  await told;
  expect(nowOf(wrong)).toMatchObject({ s: exact!.s, t: exact!.t });
});

it("finds that out from an account whose channels stand behind those of a portal", async () => {
  const channels = await subscribe("-shift60");
  const portal: Source = { id: "p", kind: "stk", name: "", at: 0, on: true, url: "http://portal.test/c/" };
  S.srcs = [portal, ...S.srcs];
  Object.assign(S.o, { merge: "hide" });
  // The portal's copies come first and have no stream number. As merging hides the others, D.live
  // alone offers no channel of the account that can be asked.
  show([...channels.map(({ x, ...c }) => ({ ...c, id: `p:${c.id}`, s: "p" })), ...channels]);
  expect(D.live.filter((c) => c.s !== "p")).toEqual([]);
  await refreshEPG();
  expect(await epgVerify(true)).toMatchObject({ sure: true, off: -60 });
  // The account is first again, which the hook after each test needs to find the user to heal.
  S.srcs = S.srcs.slice(1);
  Object.assign(S.o, { merge: "show" });
});

it("loads the guide again when the provider knows what is on, and the guide doesn't", async () => {
  const channels = await subscribe();
  await refreshEPG();
  // Five days back, the guide is still not empty, so epgVerify does compare it, but nothing in it
  // is on now.
  const old = Object.entries(D.E).map(([id, list]) => [
    id,
    list.map((p) => ({ ...p, s: p.s - 5 * DAY, e: p.e - 5 * DAY })),
  ]);
  holdGuide({ ...D, E: Object.fromEntries(old) });
  S.elast = 1;
  expect(await epgVerify(true)).toMatchObject({ stale: true });
  // The listener for epgSync starts a reload without anyone waiting for it, so the titles are
  // polled.
  await vi.waitUntil(() => titles(channels).filter(Boolean).length > channels.length * 0.9, 5000);
});

it("loads once for all who ask during a run, and once more for a channel linked meanwhile", async () => {
  const [c, other] = await subscribe();
  const first = refreshEPG();
  await Promise.all([first, refreshEPG()]);
  expect(await loads()).toBe(1);
  const second = refreshEPG();
  // The second run has worked out its key with the old links by now. The new link changes the key,
  // so the next call waits for that run and then starts another: 1 + 1 + 1 = 3 loads.
  setEpgMap(c!, other!.tvg.toLowerCase());
  await Promise.all([second, refreshEPG()]);
  expect(await loads()).toBe(3);
  expect(nowOf(c!)).toEqual(nowOf(other!));
});

it("loads the programmes of locked channels too, and not for hidden categories", async () => {
  const [c, other] = await subscribe();
  const open = { ...lockHook };
  Object.assign(c!, { group: "Nuit" });
  Object.assign(other!, { group: "Rien" });
  // No other version of it stands for it.
  S.ch = S.ch.filter((x) => x === c || x.tvg !== c!.tvg);
  Object.assign(S, { lock: ["Nuit"], tvHid: { live: ["Rien"] } });
  Object.assign(lockHook, { active: () => true, pin: () => true });
  reindex();
  expect(D.live).not.toContain(c);
  await refreshEPG();
  const list = await guided();
  expect([epgOf(c!).length > 0, list.includes(c!), list.includes(other!)]).toEqual([true, true, false]);
  Object.assign(lockHook, open);
  Object.assign(S, { lock: [] });
  // The lock is no part of the key under which guided keeps its list, unlike the hidden
  // categories, which are therefore reset only after the last expectation.
  reindex();
  // Its comparable names are dear: they are worked out once for each list.
  expect(await guided()).toBe(list);
  S.tvHid = {};
});

// A small guide: times in hours from now.

const channel = (id: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name: id,
  tvg: id,
  logo: "",
  group: "TV",
  ...more,
});
const on = (t: string, from: number, to: number): Programme => ({
  t,
  s: Date.now() + from * HOUR,
  e: Date.now() + to * HOUR,
});

it("borrows what is on from a channel of the same name, unless names can't be compared", () => {
  const [a, b] = [channel("un", { name: "|FR| Sport HD" }), channel("deux", { name: "Sport" })];
  // Both names end in 1 and are otherwise Arabic: compared by Latin letters and digits alone, they
  // would pass for the same channel.
  const [c, d] = [channel("trois", { name: "قناة 1" }), channel("quatre", { name: "الأخبار 1" })];
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  Object.assign(S.o, { merge: "off", sdHide: false });
  show([a, b, c, d]);
  // 0.005 hours are 18 seconds, so the clock set 20 seconds ahead below is just past the change of
  // programme, for the borrowing channel too.
  const soon = 0.005;
  holdGuide({
    E: { deux: [on("Le match", -1, soon), on("Le débat", soon, 1)], quatre: [on("Le journal", -1, 1)] },
    N: {},
    I: {},
  });
  expect(titles([a, b, c, d])).toEqual(["Le match", "Le match", undefined, "Le journal"]);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 20_000 });
  expect(titles([a, b])).toEqual(["Le débat", "Le débat"]);
});

it("offers nobody the guide of locked channels while the lock is closed", () => {
  const open = { ...lockHook };
  const list = [channel("jour", { name: "Azur" }), channel("nuit", { name: "Azur nuit", group: "Nuit" })];
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  holdGuide({
    E: { jour: [], nuit: [], autre: [] },
    N: { azur: "jour", azurnuit: "nuit", azurplus: "autre" },
    I: {},
  });
  const offered = (closed: boolean, partial = false) => {
    Object.assign(lockHook, { active: () => closed, pin: () => true });
    boot.partial = partial;
    show(list);
    return epgCandidates("Azur").map(({ key }) => key);
  };
  S.lock = ["Nuit"];
  // Closing the lock takes away the guide channel of the locked one. While the catalogue is
  // partial, "autre" goes as well, to which no loaded channel is tied.
  expect([offered(false), offered(true), offered(true, true)]).toEqual([
    ["jour", "nuit", "autre"],
    ["jour", "autre"],
    ["jour"],
  ]);
  // Tied by hand to the locked channel, "autre" is now withheld even with the full catalogue.
  S.epgMap = { nuit: "autre" };
  expect(offered(true)).toEqual(["jour"]);
  Object.assign(lockHook, open);
  boot.partial = false;
  S.lock = [];
  show(list);
});

it("answers in shown time, for any part of the guide", () => {
  // The five programmes last two hours each and follow one another from -5 to +5 hours. With the
  // offset of 2 set below, "avant", at -3 to -1, is shown at -1 to +1 and so is on now.
  const list = ["hier", "avant", "film", "après", "demain"].map((t, i) =>
    on(t, (i - 2) * 2 - 1, (i - 2) * 2 + 1),
  );
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h: "http://h.test", u: "u", p: "p" }];
  const c = channel("un", { arch: 1, ad: 7 });
  show([c]);
  D.E = { un: [on("ancien", -5 * 24 - 3, -5 * 24 - 2), on("il y a 4 jours", -4 * 24, -4 * 24 + 1), ...list] };
  Object.assign(S.o, { epgOffset: 2 });
  const names = (found: Programme[]) => found.map((p) => p.t);
  expect(nowOf(c)).toMatchObject({ t: "avant", s: list[1]!.s + 2 * HOUR });
  expect(nextOf(c)!.t).toBe("film");
  expect(names(epgOf(c, 2))).toEqual(["avant", "film"]);
  expect(names(epgRange(c, Date.now() + 1.5 * HOUR, Date.now() + 4 * HOUR))).toEqual(["film", "après"]);
  // In guide time, now is -2 hours and the limit of 5 days lies at -122, though the channel says
  // 7. "ancien" starts at -123 and is left out.
  expect(names(pastOf(c))).toEqual(["il y a 4 jours", "hier"]);
  // A count of 0 is taken as 3 days, so the limit is -74 hours and the programme at -96 goes too.
  expect(names(pastOf({ ...c, ad: 0 }))).toEqual(["hier"]);
  // A playlist may say itself where its past is.
  S.srcs[0]!.kind = "m3u";
  const cu = { t: "shift", src: "", days: 7 } as const;
  expect([pastOf(c), names(pastOf({ ...c, cu }))]).toEqual([[], ["il y a 4 jours", "hier"]]);
  S.srcs[0]!.kind = "xt";
  expect(epgSearch("APRES").map(({ p }) => p.s)).toEqual([list[3]!.s + 2 * HOUR]);
  // "film" is still to come in shown time, so it is the two letters that are too few for a search.
  expect(epgSearch("fi")).toEqual([]);
});
