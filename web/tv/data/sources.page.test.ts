/*
 * Runs the data layer end to end in a page: accounts, playlists and portals are added, refreshed,
 * edited, removed and entered again, and the catalogue is read back through `S`, `D` and the
 * address functions. Most tests talk to a test provider that `provider.fail` can make refuse,
 * stall or answer nonsense for one user name; some stub the network instead. `S`, `D` and `u` are
 * shared by all tests, so `beforeEach` resets part of the state, `afterEach` lets pending work
 * finish, and a test that changes anything else puts it back itself.
 */
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { ANN, failing, openPanels } from "../../../test/panels";
import { remote } from "../../../test/provider/remote";
import { tell } from "../../js/changes";
import { boot, idbSetMany } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import {
  accountCheck,
  addSource,
  D,
  init,
  isFav,
  liveUrls,
  refreshAll,
  refreshSource,
  removeSource,
  replayUrl,
  S,
  seriesInfo,
  setHiddenItems,
  toggleFav,
  vodInfo,
} from "../data";

const provider = remote(inject("provider"));
const { h, p } = inject("provider").account;
let n = 0;
/**
 * The account typed last. `asked`, `provider.fail` and the `heal` in `afterEach` go by it, so a
 * test that types two accounts has to mind which one it holds.
 */
let u = "";

/** What a person types of an account that nobody else uses. `words` say what it is like. */
function typed(words = "") {
  // `n` only grows, so a name doesn't come back in a later test and brings no old trouble with it.
  // The 30 in the name is the number of items the account has, which a test further down counts.
  u = `demo-tvsrc${++n}-s30${words}`;
  return { kind: "xt", h, u, p } as const;
}
/**
 * Items of the source with id "a" may carry no `s`; without the fallback they would belong to
 * nobody.
 */
const of = (src: Pick<Source, "id">) => S.ch.filter((c) => (c.s || "a") === src.id);
const count = (type: CatalogItem["type"]) => D[type ?? "live"].length;
const asked = async () => (await provider.asked(u)).length;

beforeEach(() => {
  // `o` is copied before it is changed, and `tvStart` is set again each time because the tests of
  // the start turn it to "home". Locks, names, positions and hidden items aren't reset here.
  Object.assign(S, { srcs: [], srcGone: [], ch: [], fav: [], o: { ...S.o, tvStart: "live", xtFmt: "ts" } });
  Object.assign(S.o, { merge: "off", mergeVod: false, tvAdult: true });
});
afterEach(async () => {
  D.hold = undefined;
  // A test may end on the short list. Reading the whole one now keeps that from happening in the
  // middle of the next test; with `hold` gone, nothing delays it.
  await D.loadFull?.();
  // Writes what waits, so that it doesn't land in the next test.
  dispatchEvent(new Event("vyn:hidden"));
  vi.useRealTimers();
  await provider.heal(u);
});

test("the playlist link of an account adds the account, which is there after a restart", async () => {
  typed();
  const url = `${h.slice(7)}/get.php?username=${u}&password=${p}&type=m3u_plus`;
  const src = await addSource({ kind: "m3u", url, name: " Salon " });
  expect(src).toMatchObject({ id: "a", kind: "xt", h, u, p, name: "Salon", on: true, tz: "Europe/Paris" });
  expect([count("live"), count("film"), count("serie")].every((size) => size > 0)).toBe(true);
  const channel = D.live.find((c) => c.x)!;
  expect(liveUrls(channel)).toEqual([
    `${h}/live/${u}/${p}/${channel.x}.ts`,
    `${h}/live/${u}/${p}/${channel.x}.m3u8`,
  ]);
  expect(await accountCheck(src)).toEqual({ ms: expect.any(Number) });

  const before = D.all.length;
  dispatchEvent(new Event("vyn:hidden"));
  // Only the list in memory is emptied. `S.srcs` has to stay, since `init` drops stored items
  // whose source is not in it.
  S.ch = [];
  await init();
  expect([before, D.all.length]).toEqual([before, before]);
});

test.each(["-signs", "-extgrp-stamps"])(
  "what%s panels send has addresses that play, live and again",
  async (words) => {
    // `entry` keeps the name made here, while `u` is changed just below: that is why `u` is given
    // again when the account is added.
    const entry = typed(words);
    // Among so many, some have an archive.
    u = u.replace("-s30", "-s300");
    const xt = words === "-signs";
    if (xt) await provider.fail({ how: "notice", user: u });
    else await provider.fail({ how: "refuse", status: 404, user: u, path: "player_api" });
    const url = `${h}/get.php?username=${u}&password=${p}`;
    // The signs in this password all have a meaning of their own in an address, so the addresses
    // only work if they are escaped. The other case comes in as a plain playlist, since
    // `player_api` answers 404.
    await addSource(xt ? { ...entry, u, p: "de#mo/1?%" } : { kind: "m3u", url });
    const c = D.live.find((c) => c.arch)!;
    // 7,200,000 ms is two hours and the programme lasts one, so it ran from three to two hours
    // ago: surely over.
    const e = Date.now() - 7_200_000;
    const past = replayUrl(c, { s: e - 3_600_000, e, t: "" })!;
    for (const address of [liveUrls(c)[0], past[0]]) {
      const answer = await fetch(address);
      // Only the status matters. A live stream may have no end, so the body is cancelled instead
      // of read.
      await answer.body!.cancel();
      expect([address, answer.status]).toEqual([address, 200]);
    }
  },
);

test("where the panel has no account to ask, its playlist's link is a playlist", async () => {
  const { h } = typed("-extgrp");
  const url = `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`;
  // The same link is added three times and gets id "a" each time, which is why a single source is
  // left after the loop.
  for (const trouble of [{ how: "page" }, { how: "empty" }, { how: "refuse", status: 404 }] as const) {
    await provider.fail({ ...trouble, user: u, path: "player_api" });
    expect(await addSource({ kind: "m3u", url })).toMatchObject({ kind: "m3u", url, id: "a" });
    await provider.heal(u);
  }
  expect([S.srcs.length, count("live") > 0]).toEqual([1, true]);
  S.srcs = [];
  // A 403 is a refusal, not the lack of an account: here the link must not fall back to a
  // playlist.
  await provider.fail({ how: "refuse", status: 403, user: u, path: "player_api" });
  await expect(addSource({ kind: "m3u", url })).rejects.toThrow("accès refusé");
});

// Each entry is a function so that `typed` runs inside its own test. Called while the table is
// built, it would leave `u` on the last row's account for all of them.
test.each([
  ["refused", () => typed("-refused"), "identifiants refusés par le serveur"],
  ["expired", () => typed("-expired"), "abonnement expiré"],
  ["empty", () => typed("-empty"), "compte vide ou sans accès"],
  ["incomplete", () => ({ ...typed(), p: " " }), "serveur, identifiant et mot de passe sont nécessaires"],
  [
    "not there",
    () => ({ kind: "m3u", url: `${h}/rien` }) as const,
    "adresse introuvable (vérifiez le serveur)",
  ],
  [
    "no playlist",
    () => ({ kind: "m3u", url: import.meta.url }) as const,
    "ce lien ne renvoie pas une liste M3U",
  ],
  [
    "a channel",
    () =>
      ({ kind: "m3u", url: `${h}/live/${typed().u}/${p}/${inject("provider").samples.live}.ts` }) as const,
    "cette adresse est celle d'une chaîne",
  ],
  [
    "a portal without MAC",
    () => ({ kind: "stk", url: h }) as const,
    "adresse MAC invalide (format 00:1A:79:XX:XX:XX)",
  ],
])("a source that is %s says so, and is not kept", async (_, entry, why) => {
  await expect(addSource(entry())).rejects.toThrow(why);
  expect([S.srcs, S.ch]).toEqual([[], []]);
});

test("a busy server is asked once more, and a list that it refuses stays as it was", async () => {
  const entry = typed();
  // `times: 1` spoils the first request only, so the account can be added if that one is tried
  // again.
  await provider.fail({ how: "refuse", status: 503, user: u, times: 1 });
  const src = await addSource(entry);
  const series = count("serie");
  const categories = D.groupsAll.live.map((g) => g.name);
  await provider.fail({ how: "refuse", status: 503, user: u, path: "get_live_categories" });
  await provider.fail({ how: "refuse", status: 403, user: u, path: "action=get_series" });
  await provider.fail({ how: "page", user: u, path: "action=get_vod_streams" });
  // With the films taken out first, a count of 0 after the refresh shows that the page sent in
  // place of the film list added nothing. The series stay in, so their count shows that a refusal
  // doesn't empty a list.
  S.ch = S.ch.filter((c) => c.type !== "film");
  await refreshSource(src);
  expect([D.groupsAll.live.map((g) => g.name), count("film"), count("serie")]).toEqual([
    categories,
    0,
    series,
  ]);
  await provider.fail({ how: "refuse", status: 403, user: u });
  expect(await refreshAll()).toEqual([
    `${h.replace("http://", "")} : accès refusé (identifiants ou abonnement)`,
  ]);
  expect(count("serie")).toBe(series);
});

test("whatever a panel doesn't answer, what was there stays, with its marks", async () => {
  openPanels();
  const src = await addSource(ANN);
  const { id, url = "" } = D.film[0]!;
  Object.assign(S, { lock: ["Une 2"], ren: { x1: "La mienne" }, pos: { [url]: { t: 60, d: 100, at: 1 } } });
  toggleFav("x1");
  await setHiddenItems([D.byId.get(id)!], true);
  // Marks and items together, as one value to compare after each failure. The items are sorted, so
  // a mere change of order doesn't count as a difference.
  const shown = () => [
    [S.fav, S.lock, S.tvHidK, S.ren, S.pos, src.id, src.info?.maxc],
    S.ch.map((c) => [c.id, c.name, c.url, c.group, D.vis.has(c.id)]).sort(),
  ];
  expect(await failing(() => refreshSource(src), shown)).toEqual([]);
  // `beforeEach` leaves these four alone, so they would otherwise reach the tests that follow.
  Object.assign(S, { lock: [], ren: {}, pos: {}, tvHidK: [] });
  vi.unstubAllGlobals();
});

test("a mistyped password changes nothing, and a removed account comes back with what was chosen in it", async () => {
  const entry = typed();
  // This one comes first and takes id "a", so the account under test gets another id and its items
  // can be found by `c.s`. It is also the one `u` names from here on.
  await addSource({ ...typed(), name: "Autre" });
  const src = await addSource(entry);
  const [{ id }, hidden] = D.live.filter((c) => c.s === src.id) as [CatalogItem, CatalogItem];
  toggleFav(id);
  await setHiddenItems([hidden], true);
  // Giving the `id` makes this an edit of the existing source. It must fail before anything is
  // written: the old password and the visible channels are checked next.
  await expect(addSource({ ...entry, id: src.id, p: "faux" })).rejects.toThrow("identifiants refusés");
  expect([src.p, D.vis.has(id)]).toEqual([p, true]);

  await removeSource(src);
  // A favourite outlives its source: the id stays in `S.fav` while the channel can't be seen, and
  // this is what lets it come back.
  expect([of(src), D.vis.has(id), isFav(id)]).toEqual([[], false, true]);
  await expect(addSource({ ...entry, p: "faux" })).rejects.toThrow("identifiants refusés");
  expect((await addSource(entry)).id).toBe(src.id);
  // The hidden channel is known again (`byId`) but still not shown (`vis`).
  expect([D.vis.has(id), D.byId.has(hidden.id), D.vis.has(hidden.id)]).toEqual([true, true, false]);
  expect(S.srcGone).toEqual([]);
  await setHiddenItems([hidden], false);
});

test("a removed portal comes back with its favourites at another address of its server", async () => {
  const [get_all_channels, js] = [[{ id: 2, name: "Une", cmd: "c2" }], { token: "T" }];
  // Whatever is asked apart from the channel list gets the token object, so the portal has one
  // channel and nothing else.
  const stkReq = async (url: string) => ({
    ok: true,
    status: 200,
    body: JSON.stringify({ js: url.includes("get_all_channels") ? get_all_channels : js }),
  });
  vi.stubGlobal("appx", { ...globalThis.appx, stkReq });
  const add = (path: string) =>
    addSource({ kind: "stk", url: `http://portail.example/${path}`, mac: "00:1A:79:00:00:01" });
  const src = await add("c/");
  const { id } = D.live[0]!;
  toggleFav(id);
  await removeSource(src);
  await add("stalker_portal/c/");
  expect([D.vis.has(id), isFav(id)]).toEqual([true, true]);
  vi.unstubAllGlobals();
});

test("a playlist whose addresses change each time comes back with what was chosen in it", async () => {
  let loads = 0;
  // A worker has globals of its own, which the `fetch` stubbed here wouldn't reach.
  vi.stubGlobal("Worker", undefined);
  vi.stubGlobal("fetch", async () => {
    // Each load gives every channel a new `t`, so an address can't serve to recognise a channel
    // from one load to the next.
    const token = ++loads;
    return new Response([1, 2, 3].map((i) => `#EXTINF:-1,N° ${i}\nhttp://tv/${i}?t=${token}\n`).join(""));
  });
  const add = (password: number) =>
    addSource({ kind: "m3u", url: `http://tv/list.m3u?password=${password}` });
  const src = await add(1);
  const [liked, hidden] = D.live as [CatalogItem, CatalogItem];
  toggleFav(liked.id);
  await setHiddenItems([hidden], true);
  await removeSource(src);
  await add(2);
  expect(D.live.map((c) => [c.name, isFav(c.id)])).toEqual([
    ["N° 1", true],
    ["N° 3", false],
  ]);
  // The object from the first load belongs to a list that is gone; its id still finds the channel
  // in the new one.
  await setHiddenItems([D.byId.get(hidden.id)!], false);
  vi.unstubAllGlobals();
});

test("another provider's account typed over one takes nothing of what was said of the old one", async () => {
  const entry = typed();
  const { id } = await addSource(entry);
  const liked = D.live[0]!.id;
  toggleFav(liked);
  // After this, the names in the list differ from those that the server sends for the next
  // account.
  for (const c of S.ch) c.name = `Autre ${c.name}`;
  // The same test server under another host name, so it counts as another provider. The account
  // typed over then gets a new id, and the old one moves to `srcGone`.
  const host = h.replace("127.0.0.1", "localhost");
  const src = await addSource({ ...typed(), h: host, id });
  expect([S.srcs, src.id === id, of(src).length]).toEqual([[src], false, S.ch.length]);
  expect([D.live.length > 0, D.vis.has(liked), S.srcGone]).toMatchObject([true, false, [{ id, u: entry.u }]]);
  await addSource(entry);
  expect(D.vis.has(liked)).toBe(true);
});

test("a source that is removed or changed while it loads stays so", async () => {
  const entry = typed();
  const src = await addSource(entry);
  const during = async (change: () => unknown) => {
    await provider.fail({ how: "slow", ms: 400, user: u, path: "action=get_series", times: 2 });
    const before = await asked();
    const refresh = refreshSource(src);
    // The change must fall in the middle of the refresh: seven more requests have arrived by then,
    // and the slow series list keeps it from ending at once.
    await vi.waitUntil(async () => (await asked()) >= before + 7, 10_000);
    await change();
    // Taken after the change and compared by identity: a late refresh that put even an equal list
    // in place would fail.
    const { ch } = S;
    await refresh;
    expect(S.ch).toBe(ch);
  };
  await during(() => {
    // Both are changed together, because the second round sets its failure and counts its requests
    // by `u`, while the refresh asks with `src.u`.
    u = src.u = `${u}-other`;
  });
  await during(() => removeSource(src));
  expect(D.all).toEqual([]);
});

test("an account that is entered twice is there once, and one removed while it is edited stays away", async () => {
  const entry = typed();
  const [one, two] = await Promise.all([addSource(entry), addSource({ ...entry, h: h.toUpperCase() })]);
  expect([S.srcs, two]).toEqual([[one], one]);
  // Not awaited, so that the removal overtakes the edit, which must not bring the source back.
  const edited = addSource({ ...entry, id: one.id, name: "Salon" });
  await removeSource(one);
  await expect(edited).rejects.toThrow("retirée");
  expect([S.srcs, D.all]).toEqual([[], []]);
});

// The start

const item = (id: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name: id,
  logo: "",
  group: "TV",
  tvg: "",
  ...more,
});
const source = (id: string): Source => ({ id, kind: "m3u", name: id, at: 0, on: true });
const ids = () => D.all.map((c) => c.id);

/** Starts on the short list of a device with two sources. */
async function startQuick(): Promise<void> {
  // Five items in the whole list, three without `s` for source "a" and two for "b"; the short list
  // holds the first of each.
  const ch = ["one", "two", "three"].map((id) => item(id));
  const other = ["b:one", "b:two"].map((id) => item(id, { s: "b" }));
  await idbSetMany({ ch: [...ch, ...other], chq: [ch[0], other[0]] });
  S.srcs = [source("a"), source("b")];
  Object.assign(S.o, { tvStart: "home" });
  // As while a video plays: the whole list waits until it is asked for.
  D.hold = () => true;
  await init();
  expect([D.quick, boot.partial, ids()]).toEqual([true, true, ["one", "b:one"]]);
}

test("the first screen stands on a short list, and the whole one is read once no video plays", async () => {
  // Only the timeouts are faked, so the waits of 15 and 5 seconds in the start can be skipped
  // while other clocks run on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await startQuick();
  await vi.advanceTimersByTimeAsync(40_000);
  expect(boot.partial).toBe(true);
  // At 15 seconds the start found a video playing and began to listen for "playing". That signal
  // sets a timer of 5 seconds, after which `hold` is asked again, so it has to be false by then.
  D.hold = () => false;
  tell("playing");
  await vi.advanceTimersByTimeAsync(5000);
  await D.fullP;
  expect([boot.partial, ids().length]).toEqual([false, 5]);
});

test("what is removed or added on the short list holds when the whole one comes", async () => {
  await startQuick();
  // Not awaited at first: the short list must lose the source at once, before the whole one is
  // read. "b:two" then arrives with it, and "two" and "three" do not, as their source is gone.
  const removed = removeSource(S.srcs[0]!);
  expect(ids()).toEqual(["b:one"]);
  await removed;
  expect(ids()).toEqual(["b:one", "b:two"]);

  await startQuick();
  // The stored items must all be there besides the 30 new ones; building on the short list would
  // lose "two", "three" and "b:two".
  const added = await addSource(typed());
  expect(of(added)).toHaveLength(30);
  expect(ids().slice(0, 5)).toEqual(["one", "two", "three", "b:one", "b:two"]);
});

test("without a whole list, the short one stays", async () => {
  await startQuick();
  // An empty stored list counts as none, so the reading falls back on what `S.ch` holds and still
  // ends the partial state.
  await idbSetMany({ ch: [] });
  await D.loadFull!();
  expect([boot.partial, ids()]).toEqual([false, ["one", "b:one"]]);
});

// Title sheets

test("sheets of films and series stay readable while the provider is away", async () => {
  await addSource(typed());
  const [film, serie] = [D.film[0]!, D.serie[0]!];
  expect(await vodInfo(film)).toMatchObject({ duration_secs: expect.any(Number) });
  const { seasons } = (await seriesInfo(serie))!;
  expect(seasons[0]!.eps[0]).toMatchObject({
    n: 1,
    s: 1,
    url: expect.stringContaining(`${h}/series/${u}/${p}/`),
  });
  // From here on only what was kept can answer. A film without a kept sheet gives null, whereas a
  // series passes the provider's refusal on.
  await provider.fail({ how: "refuse", status: 403, user: u });
  expect(await vodInfo(film)).toMatchObject({ duration_secs: expect.any(Number) });
  expect((await seriesInfo(serie))!.seasons).toEqual(seasons);
  // Another title bears that number now: what the one before was is no answer.
  expect(await vodInfo({ ...film, name: "Un autre" })).toBeNull();
  expect(await vodInfo(D.film[1]!)).toBeNull();
  await expect(seriesInfo(D.serie[1]!)).rejects.toThrow("accès refusé");
});
