/*
 * Exercises what is proposed to watch next: rows drawn from views and likes, the marks themselves,
 * popular titles, titles by actor or genre, and the surprise. A first call often returns only what
 * is known and sends for the rest, so tests either fetch with `recsOf` beforehand or wait for
 * `told` and call again. The store, the modules and `hidden` are new for each test, so a test sets
 * its catalogue and marks before the calls that read them.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { alike, popular, TMDB_KEY } from "../../../test/outside/tmdb";
import { byId, type Work } from "../../../test/outside/works";
import { DAY } from "../../js/lib/units";
import type { CatalogItem } from "../../js/types/catalog";
import type { Offer } from "./recs";

/* TMDB is played on loopback; each test is a device of its own that remembers nothing. */

const services = await startOutside({ control: true });
afterAll(services.close);

let outside: Visit;
let recs: typeof import("./recs");
let store: typeof import("../../js/store");
let visits = 0;
const told = vi.fn();

const YESTERDAY = Date.now() - DAY;
const item = (w: Work, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: `${w.serie ? "s" : "v"}${w.id}`,
  type: w.serie ? "serie" : "film",
  name: `FR - ${w.title} (${w.year})`,
  group: "FR | DRAMES",
  logo: "",
  tvg: "",
  added: YESTERDAY,
  rating: 10,
  ...more,
});
const film = (id: number) => byId(id, false)!;
const [LIKED, OTHER] = [film(1010), film(1200)];

/** What may be seen of the catalogue. */
let hidden: Set<string>;
/**
 * The lists still contain hidden titles; only `find` withholds them, and `rev` changes along with
 * the hidden ids.
 */
const offer = (): Offer => ({
  film: store.S.ch.filter((c) => c.type === "film"),
  serie: store.S.ch.filter((c) => c.type === "serie"),
  find: (id) => (hidden.has(id) ? null : store.S.ch.find((c) => c.id === id)),
  rev: [...hidden].join(),
});
/**
 * Without a resume point the entry counts as properly watched; `days` only makes it older.
 */
const watched = (w: Work, days = 0) => ({ it: item(w), at: Date.now() - days * DAY });
const names = (items: readonly CatalogItem[]) => items.map((c) => c.id);
const ids = (works: readonly Work[]) => works.map((w) => item(w).id);

beforeEach(async () => {
  outside = visit(services, `r${visits++}`);
  vi.stubGlobal("appx", { webGet: outside.webGet, log: () => {} });
  vi.stubGlobal("dispatchEvent", (e: Event) => e.type === "vyn:home" && told());
  // Drops the modules of the previous test, whose memory of failures and answers would leak into
  // this one. The store is then imported first, and `recs` gets that same instance, so what a test
  // writes to `store.S` is what the suggestions read.
  vi.resetModules();
  store = await import("../../js/store");
  recs = await import("./recs");
  hidden = new Set();
  told.mockClear();
  store.S.ch = [
    item(film(1300), { type: "live" }),
    ...[LIKED, OTHER, ...alike(LIKED), ...alike(OTHER)].map((w) => item(w)),
  ];
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// Without a key the answers come from TMDB's public pages, with one from its API; both ways must
// give the same rows.
test.each(["", TMDB_KEY])(
  "what those who liked a film also liked is suggested once it is known (key: « %s »)",
  async (key) => {
    store.S.tmdb = key;
    const list = [watched(LIKED), watched(OTHER, 14)];
    expect(recs.homeRecs(list, offer())).toMatchObject({ because: [], forYou: [] });
    // One change is told for each of the two titles whose recommendations arrive.
    await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(2));
    const { because, forYou } = recs.homeRecs(list, offer());
    expect(because.map(({ it, items }) => [it.id, names(items)])).toEqual([
      ["v1010", ids(alike(LIKED))],
      ["v1200", ids(alike(OTHER))],
    ]);
    // Both rows are in sight as a whole.
    expect(forYou).toEqual([]);

    // Both lists are now on the device and good for 14 days, so another call must send nothing.
    const { length } = await outside.asked();
    recs.homeRecs(list, offer());
    expect((await outside.asked()).length).toBe(length);
  },
);

test("nothing watched, disliked or hidden is suggested, in whatever version", async () => {
  const [a, b, c] = alike(LIKED).map((w) => item(w)) as [CatalogItem, CatalogItem, CatalogItem];
  const [first = "", ...rest] = ids(alike(LIKED));
  await recs.recsOf(item(LIKED));
  // Reads both kinds of row together, because a "because" row with fewer than four titles is
  // dropped and its titles may then stand in `forYou`.
  const suggested = (...list: CatalogItem[]) => {
    const entries = [item(LIKED), ...list].map((it) => ({ it, at: Date.now() }));
    const { because, forYou } = recs.homeRecs(entries, offer());
    return names([...because.flatMap(({ items }) => items), ...forYou]);
  };
  // The same title under another id, with another prefix and no year. It must not be suggested
  // beside the first version, and watching either one rules out both.
  const copy = { ...a, id: "v4k", name: a.name.replace(/^FR - (.*) \(.*/, "4K - $1") };
  store.S.ch = [copy, ...store.S.ch];
  expect(suggested()).toEqual([first, ...rest]);
  expect([suggested(a), suggested(copy)]).toEqual([rest, rest]);
  hidden.add(b.id);
  expect(recs.setLike({ ...c, name: c.name.replace("FR", "VOSTFR") }, -1)).toBe(-1);
  // `a` was watched, `b` is hidden and `c` is disliked through its VOSTFR version, so the first
  // two of `rest` go as well.
  expect(suggested(a)).toEqual(rest.slice(2));
  // Giving the same mark a second time takes it back, hence 0.
  expect([recs.setLike(c, -1), recs.likeOf(c)]).toEqual([0, 0]);
  // A row would tell the name of what it is there for.
  hidden.add("v1010");
  expect(suggested()).toEqual([]);
});

test("a mark under the key that a title had before still counts, and goes when it is taken back", async () => {
  const oak = { ...item(LIKED), name: "Oak | 2025 | 5.5" };
  await store.setOpt("likes", { "oak 2025 5 5|": 1 });
  // The old key is read as long as it is there; the new mark replaces it under the new key instead
  // of standing beside it.
  expect([recs.likeOf(oak), recs.setLike(oak, -1), recs.likeOf(oak)]).toEqual([1, -1, -1]);
  expect(store.opt("likes")).toEqual({ "oak|2025": -1 });
});

test("each profile has its own marks, and keeps them under another id", async () => {
  await recs.recsOf(item(LIKED));
  await store.setOpt("likes", { "oak|2025": 1 });
  recs.setLike(item(LIKED), 1);
  const because = () => recs.homeRecs([], offer()).because.map(({ it }) => it.id);
  expect(because()).toEqual(["v1010"]);
  store.S.prof = "p1";
  // The array is evaluated from left to right, so the row and the mark are read before `setLike`
  // writes the dislike for p1.
  expect([because(), recs.likeOf(item(LIKED)), recs.setLike(item(LIKED), -1)]).toEqual([[], 0, -1]);
  recs.passLikes("p1", "p2");
  const marks = ["p0", "p1", "p2"].map((id) => {
    store.S.prof = id;
    return recs.likeOf(item(LIKED));
  });
  // `passLikes` moves the marks: p1 is left with none, p2 has the dislike, and the first profile
  // keeps its like.
  expect(marks).toEqual([1, 0, -1]);
});

test("a like counts like a view, and leaving early doesn't", async () => {
  await recs.recsOf(item(LIKED));
  // 300 s is under ten minutes and under two fifths of 7200 s, which is 2880 s, so this view gives
  // no reason to suggest anything.
  const early = { ...watched(LIKED), p: { t: 300, d: 7200, at: 0 } };
  expect(recs.homeRecs([early], offer()).because).toEqual([]);
  recs.setLike(item(LIKED), 1);
  expect(recs.homeRecs([], offer()).because.map(({ it }) => it.id)).toEqual(["v1010"]);
});

test.each(["page", "changed", "hangup"] as const)(
  "what can't be asked (%s) is left alone for a while, and not taken for known",
  async (how) => {
    // Only the date is faked: requests and `waitFor` still need real timers.
    vi.useFakeTimers({ toFake: ["Date"] });
    await outside.fail({ how, at: "remote/recommendations" });
    expect(await recs.recsOf(item(LIKED))).toEqual([]);
    // What the tests before still wait for may come meanwhile.
    const asked = async () => (await outside.asked()).filter((a) => a.address.includes(`/${LIKED.id}/`));
    const before = await asked();
    recs.homeRecs([watched(LIKED)], offer());
    // Within the ten minutes after a failure nothing is asked again, and nothing is stored, since
    // an empty list there would pass for an answer.
    expect([await asked(), store.S.rcm]).toEqual([before, {}]);
    await outside.heal();
    vi.setSystemTime(Date.now() + 11 * 60_000);
    recs.homeRecs([watched(LIKED)], offer());
    // A page that came is remembered by the clock that stands still here.
    if (how === "hangup") await vi.waitFor(() => expect(Object.keys(store.S.rcm!)).toHaveLength(1));
  },
);

const RULES = { own: 20, newest: 16, isNew: () => true };

test.each(["", TMDB_KEY])("the top begins with what is popular (key: « %s »)", async (key) => {
  vi.useFakeTimers({ toFake: ["Date"] });
  store.S.tmdb = key;
  const [first, second] = popular(false) as [Work, Work];
  const [series] = popular(true) as [Work];
  store.S.ch = [...store.S.ch, item(second, { rating: 0 }), item(series), item(first)];
  const top = () => names(recs.newTitles(offer(), RULES).top).slice(0, 3);
  // Nothing popular is known yet, so the catalogue's own order shows.
  expect(top()).toEqual(["v1010", "v1200", ids(alike(LIKED))[0]]);
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  // Films and series take turns, which puts the first series between the two films, and popularity
  // outweighs the second film's rating of 0.
  expect(top()).toEqual(ids([first, series, second]));

  // Pages are remembered by the clock that stands still here.
  if (!key) return;
  await outside.fail({ how: "refuse", status: 500 });
  // A popular list is good for 12 hours, so after 13 the next call asks for films and series
  // again: two requests, both refused.
  vi.setSystemTime(Date.now() + 13 * 3_600_000);
  const { length } = await outside.asked();
  top();
  await vi.waitFor(async () => expect((await outside.asked()).length).toBe(length + 2));
  // Gives the refusals time to be dealt with. The old list is then kept as if it were 10 hours
  // old, which leaves it 2 hours before the next try, so the last call asks nothing.
  await new Promise((done) => setTimeout(done, 50));
  expect(top()).toEqual(ids([first, series, second]));
  expect((await outside.asked()).length).toBe(length + 2);
});

test("the titles of an actor and of a genre come from the catalogue", async () => {
  const known = [...popular(false), ...popular(true)];
  store.S.ch = [...known.map((w) => item(w)), item(LIKED, { group: "FR | COMÉDIES" }), item(OTHER)];
  const actor = known[3]!.cast[0]!;
  const plays = known.filter((w) => w.cast.some((p) => p.id === actor.id));
  hidden.add(item(plays[0]!).id);
  // Two calls at once share one lookup, which takes two requests to the person pages, not four.
  const [found] = await Promise.all([1, 2].map(() => recs.actorTitles(actor.name, offer())));
  expect(names(found!)).toEqual(ids(plays).slice(1));
  expect((await outside.asked()).filter((q) => q.address.includes("/person"))).toHaveLength(2);
  expect(await recs.actorTitles("Personne", offer())).toEqual([]);

  const comedies = known.filter((w) => w.genres.some((g) => g.name === "Comédie"));
  hidden.clear();
  const genre = names(await recs.genreTitles("comédies", offer()));
  // Popular comedies lead; v1010 follows because its category is called so.
  expect(genre).toEqual([...ids(comedies), "v1010"]);
  expect(await recs.genreTitles("film comique", offer())).toEqual([]);
});

test("a surprise is likelier the better it stands, and comes once until all came", () => {
  const [a, b, c, d] = [LIKED, OTHER, ...alike(LIKED)].map((w) => item(w)) as [
    CatalogItem,
    CatalogItem,
    CatalogItem,
    CatalogItem,
  ];
  const seen = item(film(1300));
  const known = { has: (x: CatalogItem) => x.id === seen.id };
  const list = { because: [{ it: d, items: [b] }], forYou: [a], known };
  // Weights 3, 2 and 1.
  const at = (random: number) => recs.surprise(list, [c, seen], new Set(), () => random)?.id;
  // The weights add up to 6, so `a` holds draws up to 3/6 = 0.5, `b` up to 5/6 ≈ 0.833 and `c` the
  // rest. `seen` is known already and takes no share.
  expect([0, 0.49, 0.51, 0.82, 0.84, 0.99].map(at)).toEqual([a, a, b, b, c, c].map((x) => x.id));
  recs.setLike(c, -1);
  const offered = new Set<string>();
  const all = [1, 2, 3, 4].map(() => recs.nextSurprise(list, [c], offered)?.id);
  // With `c` disliked only two titles are left: the third draw finds none, clears `offered` and
  // starts over.
  expect(new Set(all.slice(0, 2))).toEqual(new Set(all.slice(2)));
  expect(new Set(all).size).toBe(2);
  expect(recs.nextSurprise({ because: [], forYou: [], known }, [c], offered)).toBeUndefined();
});
