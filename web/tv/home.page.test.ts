/*
 * Drives a whole home page by key presses, then checks the titles, cards and selection in the
 * document and the calls that reach the mocked functions of `C`. A test fills `S`, calls
 * `reindex()` so that `D` follows from it, then `open()`; what it changes later shows after
 * `reindex()` where the lists changed, and a refresh. `S`, `D`, `C` and `boot` are shared by the
 * modules and outlive a test, so the setup before each one puts back the parts it names, and a
 * test that touches others restores them itself.
 */
import "../css/tv.css";
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import "../../test/tvshell";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import { HOUR } from "../js/lib/units";
import { boot, setOpts } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import type { Programme } from "../js/types/guide";
import { draw, html } from "../js/util";
import { C } from "./ctx";
import { D, lockHook, reindex, S, setOpt } from "./data";
import { lookForNew, newEpisodes } from "./followed";
import { Home, installHome } from "./home";
import { customize } from "./home/choices";
import { installMenus } from "./main/menus";
import { $, $$, back, depth, keyed, Menu, popLayer, setBase, whenIdle } from "./ui";

/**
 * A series gets no `url` of its own, as its episodes carry theirs. `more` is spread last, so it
 * can replace any default, the group and the address included. Positions in `S.pos` are keyed by
 * this address, which ties a saved position to its item.
 */
const item = (type: "live" | "film" | "serie", n: number, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: `${type}${n}`,
  type,
  name: `${type} ${n}`,
  group: `${type} A`,
  logo: "",
  tvg: "",
  ...(type !== "serie" && { url: `http://tv.test/${type}/${n}` }),
  ...more,
});
/**
 * Counts from 0: forty films with `added: i + 1` end at film 39 with 40, which makes film 39 the
 * newest.
 */
const some = (type: "live" | "film" | "serie", n: number, more?: (i: number) => Partial<CatalogItem>) =>
  Array.from({ length: n }, (_, i) => item(type, i, more?.(i)));

/**
 * Sends the keys one after the other without a pause, as a fast user would. What the page does
 * only after a delay hasn't happened yet when this returns; `press` is for keys that need the
 * answer to the one before.
 */
const key = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const titles = () => $$("#pg-home .rw h3").map((el) => el.textContent);
/**
 * Gives undefined while no row has this title, so that `vi.waitFor` can try again until a late row
 * is there. Titles are compared exactly.
 */
const cards = (title: string) => {
  const row = $$("#pg-home .rw").find((el) => $("h3", el)!.textContent === title);
  return row && $$(".card", row).map((el) => $(".t, b", el)!.textContent);
};
/**
 * `.cr` is the current row and `.f` the selected card in it. Without a selection this is undefined
 * and doesn't throw.
 */
const selected = () => $("#pg-home .rows .cr .f .t, #pg-home .rows .cr .f b")?.textContent;
const said = () => read($("#toast"));
const choices = () => $$(".layer:last-child .list b").map(read);
/** Keys of which each has its answer before the next. */
const press = async (...keys: string[]) => {
  // Even a wait of 0 ms ends this turn of the event loop, so promises that a key has settled run
  // before the next key is sent.
  for (const k of keys) {
    key(k);
    await rested(0);
  }
};
/**
 * Waits on the real clock. Under fake timers the promise would stay open until someone advances
 * them, so tests call this before they switch.
 */
const rested = (ms = 130) => new Promise((done) => setTimeout(done, ms));

let home: Home;

/**
 * Stands in for the start of the app: the page has to be in the document and marked as visible
 * before it becomes the base layer and is entered. `dirty` is set so that the first entry draws.
 */
function open(): void {
  home = new Home();
  home.attach(new Menu($("#rail")!));
  home.el.classList.add("vis");
  $("#view")!.append(home.el);
  home.dirty = true;
  setBase(home);
  home.enter();
}

// The stack of layers outlives the document of a test. It is emptied down to its base first, while
// the elements of those layers still exist; then the body is replaced.
beforeEach(() => {
  while (depth() > 1) popLayer();
  draw(
    document.body,
    html`<div id="view"></div><nav id="rail"><b class="it">Accueil</b></nav><div id="layers"></div><div id="toast"></div>`,
  );
  // A fixed size makes whatever depends on the layout come out the same in each run.
  document.body.style.cssText = "width:1920px;height:1080px";
  // Everything named here starts anew for each test. Keys that are absent, such as `tvHid`, keep
  // what the last test has left in them.
  Object.assign(S, {
    ...{ srcs: [{ id: "a", kind: "m3u", name: "Test", at: 0 }], ch: [], fav: [], tvh: [], lists: [] },
    ...{ pos: {}, sp: {}, ren: {}, pin: "", profiles: [{ id: "p0", name: "Moi", color: "#ff8a3d" }] },
    lock: [],
    o: { merge: "off", mergeVod: false, homeEve: false, wxCity: "off", tvHomePv: false, tvCorner: true },
  });
  Object.assign(D, { E: {}, N: {} });
  // New mocks for each test, so calls are counted from zero. What isn't listed, such as `curId`,
  // stays on `C` from one test to the next.
  Object.assign(C, {
    home: () => "home",
    ...{ go: vi.fn(), details: vi.fn(), playLive: vi.fn(), playVod: vi.fn(), resumeSeries: vi.fn() },
    ...{ preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn(), isPlaying: () => false },
  });
  installMenus();
  installHome();
});

// A test that fails halfway may leave fake timers behind, and with them each later `rested` would
// hang.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** What has been told is drawn. */
const drawn = () => {
  // Refreshes at once, then leaves 60 ms for what the page draws later.
  home.refresh();
  return rested(60);
};

// The series was watched one millisecond after the film, so it leads. Live 9 is both a favourite
// and watched, yet has one card. Live 4 was the last channel watched but is noted as dead, so it
// comes after both favourites.
test("what was begun comes first, then one's own channels; nothing stands twice, and nothing dead leads", async () => {
  S.ch = [...some("live", 30), ...some("film", 40, (i) => ({ added: i + 1 })), ...some("serie", 3)];
  S.pos = { "http://tv.test/film/7": { t: 60, d: 100, at: Date.now() } };
  S.sp = { serie1: { ep: { id: "e", url: "http://tv.test/e", s: 2, n: 5, title: "" }, at: Date.now() + 1 } };
  Object.assign(S, { tvh: ["live4", "live9"], fav: ["live9", "live2", "film3", "serie1"] });
  Object.assign(S.o, { tvLast: "live4", dead: { live4: { n: 2, at: Date.now() } } });
  reindex();
  open();
  expect(titles().slice(0, 2)).toEqual(["Continuer à regarder", "Vos chaînes"]);
  expect([home.cur, cards("Continuer à regarder")]).toEqual(["rows", ["serie 1", "film 7"]]);
  await vi.waitFor(() => expect(cards("Ma liste")).toEqual(["film 3", "serie 1"]));
  expect(cards("Vos chaînes")).toEqual(["live 9", "live 2", "live 4"]);
  expect(cards("Nouveaux films")![0]).toBe("film 39");
  expect($(".home-on")!.textContent).toBe("Saison 2 · Épisode 5");

  // The first OK resumes the series, and one step to the right is film 7, which starts at its
  // saved 60 of 100.
  key("ok", "right", "ok");
  expect(C.resumeSeries).toHaveBeenCalledWith(D.byId.get("serie1"));
  expect(C.playVod).toHaveBeenCalledWith(D.byId.get("film7"), 60);

  // A favourite has its place without having been watched.
  await press("down", "menu", "up", "ok");
  // Live 9 leaves the watched channels in `S.tvh`, but its card stays because it is also in
  // `S.fav`. The message tells the user why nothing seems to have happened.
  expect([said(), S.tvh]).toEqual(["Vos chaînes favorites restent à l'accueil", ["live4"]]);
});

test("rows that come late leave the selection, and what follows it, where they are", async () => {
  S.ch = [...some("live", 5), ...some("film", 40, (i) => ({ added: i + 1 }))];
  S.fav = ["live1"];
  reindex();
  open();
  // Down leads to the new films, which begin with film 39; two steps to the right pass 38 and
  // reach 37.
  key("down", "right", "right");
  const before = [selected(), $(".cr h3")!.textContent];
  expect(before).toEqual(["film 37", "Nouveaux films"]);
  // The element itself is kept, not its text: a row that was built anew with the same titles would
  // fail the comparison below.
  const card = $(".cr .f")!.closest(".cardw");

  S.pos = { "http://tv.test/film/7": { t: 60, d: 100, at: Date.now() } };
  S.lists = [{ id: "later", name: "", ids: ["film9"] }];
  await drawn();
  expect([selected(), $(".cr h3")!.textContent, $(".cr .f")!.closest(".cardw")]).toEqual([...before, card]);
  // While the user is on the page, late rows are added below those that are there, even the one
  // that would otherwise lead. Only after `left()` do they take their proper order.
  expect(titles()).toEqual(["Vos chaînes", "Nouveaux films", "Continuer à regarder", "À voir plus tard"]);
  // Who comes back from elsewhere finds everything in its place, and what is new first.
  home.left();
  await drawn();
  expect([titles()[0], selected()]).toEqual(["Continuer à regarder", "film 7"]);

  // So he does when the home was drawn meanwhile, and something watched since.
  S.pos = {};
  // Here the page is also drawn once while it is hidden. That must not use up the fresh start
  // which `left()` has earned: film 8, watched after it, still has to lead and be selected.
  home.left();
  await drawn();
  key("down", "right");
  home.left();
  home.el.classList.remove("vis");
  await drawn();
  tell("playing");
  S.pos = { "http://tv.test/film/8": { t: 60, d: 100, at: Date.now() } };
  home.el.classList.add("vis");
  await drawn();
  expect([titles()[0], selected()]).toEqual(["Continuer à regarder", "film 8"]);
});

test("until a key is pressed on it, what comes late finds its own place, also once it was asked who watches", async () => {
  S.ch = [...some("live", 5), ...some("film", 40, (i) => ({ added: i + 1 }))];
  S.fav = ["live1"];
  reindex();
  // Notes a key before the home exists, as when a profile was chosen first. It must not count as a
  // key on the home, or the late row would go below and leave the selection behind.
  keyed();
  open();
  await drawn();
  S.pos = { "http://tv.test/film/7": { t: 60, d: 100, at: Date.now() } };
  await drawn();
  expect([titles()[0], selected()]).toEqual(["Continuer à regarder", "film 7"]);
});

test("a child finds what is made for children, and its own", async () => {
  // Odd numbers are for children, even ones aren't. So the favourite live 5 leads and the
  // favourite live 2 is missing, while film 2 stays in the child's own list although its group is
  // "Action".
  const kids = (i: number) => ({ added: i + 1, group: i % 2 ? "Jeunesse" : "Action" });
  S.ch = [...some("live", 30, kids), ...some("film", 40, kids)];
  S.fav = ["live2", "live5", "film2"];
  S.lists = [{ id: "later", name: "", ids: ["film2", "film3"] }];
  Object.assign(S.profiles[0]!, { kids: true });
  S.o = { ...S.o, gProf: "p0" } as typeof S.o;
  reindex();
  open();
  await rested();
  expect(titles()).toEqual(["À voir plus tard", "Chaînes pour les enfants", "Films et dessins animés"]);
  expect(cards("À voir plus tard")).toEqual(["film 2", "film 3"]);
  expect(cards("Chaînes pour les enfants")!.slice(0, 2)).toEqual(["live 5", "live 1"]);
  // The first five characters are "film ", so what remains is the number, and an odd one is
  // truthy.
  expect(cards("Films et dessins animés")!.every((name) => Number(name!.slice(5)) % 2)).toBe(true);
});

test("who has opened the lock is proposed what it protects, but nothing for adults", async () => {
  // A PIN exists, but the lock isn't active: this is the state after someone has entered it. Later
  // `active` turns true, and the same lists are indexed again under a closed lock.
  vi.spyOn(lockHook, "pin").mockReturnValue(true);
  const closed = vi.spyOn(lockHook, "active").mockReturnValue(false);
  S.lock = ["Soirées", "XXX"];
  // Item 0 is in "Soirées", 1 in "XXX" and 2 in "Action". With the lock open 0 and 2 are proposed;
  // closed, only 2 is left. Item 1 never shows.
  const of = (i: number) => ({ added: 9 - i, group: [...S.lock, "Action"][i]! });
  S.ch = [...some("live", 3, of), ...some("film", 3, of)];
  reindex();
  open();
  const proposed = () => ["Chaînes", "Nouveaux films"].map(cards);
  expect(proposed()).toEqual([
    ["live 0", "live 2"],
    ["film 0", "film 2"],
  ]);
  closed.mockReturnValue(true);
  reindex();
  // What is new is worked out in turns.
  await vi.waitFor(async () => {
    await drawn();
    expect(proposed()).toEqual([["live 2"], ["film 2"]]);
  });
});

test("what was begun is taken out of the home, alone or with others, also under an older address", async () => {
  // Film 0 has number 1 in its address, film 1 has number 2, and so on. The positions were saved
  // under another host, so they can be matched only by what follows it.
  const films = some("film", 4, (i) => ({ vid: i + 1, url: `http://new.test/movie/u/p/${i + 1}.mkv` }));
  S.ch = films;
  const at = Date.now();
  S.pos = Object.fromEntries(
    [1, 2, 3].map((n) => [`http://old.test/movie/u/p/${n}.mkv`, { t: 60, d: 100, at: at - n }]),
  );
  // The account has moved twice.
  S.pos["http://older.test/movie/u/p/1.mkv"] = { t: 50, d: 100, at: at - 9 };
  // Replaced by a mock to count how often a removal asks for a sync.
  C.syncSoon = vi.fn();
  reindex();
  open();
  expect(cards("Continuer à regarder")).toEqual(["film 0", "film 1", "film 2"]);
  // Whoever presses OK twice hasn't asked for that.
  await press("menu", "up", "ok");
  expect(said()).toBe("« film 0 » retiré de l'accueil");
  await drawn();
  expect(cards("Continuer à regarder")).toEqual(["film 1", "film 2"]);

  // The selection of several starts with the card it was opened from already ticked, hence one of
  // two. The next OK unticks it, and confirming with nothing ticked only shows a message.
  await press("menu", "ok");
  expect($(".cms")!.textContent).toBe("1 sélectionné sur 2");
  await press("ok", "up", "right", "ok");
  expect(said()).toBe("Cochez d'abord les éléments à retirer");
  await press("ok", "down", "ok", "up", "up", "ok");
  // No key is left in `S.pos`, so film 0 has also lost its position under the oldest address. Had
  // that one stayed, the film could have come back with it.
  expect([said(), Object.keys(S.pos)]).toEqual(["2 éléments retirés de l'accueil", []]);
  // Once for the single film and once for the two together; the refused attempt asks for none.
  expect(C.syncSoon).toHaveBeenCalledTimes(2);
});

// The fake clock is set before the page opens, so that the timers of the evening can be advanced
// by hand.
test("an evening goes on by itself, until the player is closed", async () => {
  vi.useFakeTimers();
  // Kept to be put back at the end, since this test gives `C` a small player that remembers what
  // runs and tells of it.
  const { playVod } = C;
  let on = "";
  C.curId = () => on;
  C.playVod = vi.fn(({ id }) => {
    on = id;
    tell("playing");
  });
  // A child is refused the first one once: it stays.
  vi.mocked(C.playVod).mockImplementationOnce(() => {});
  S.ch = some("film", 5);
  reindex();
  const played = () => vi.mocked(C.playVod).mock.calls.map(([c]) => c.id);
  // One that the provider no longer has waits, and doesn't count.
  void setOpt("queue", ["parti"]);
  // The queue now holds four ids, but the message counts three, because "parti" matches nothing in
  // the lists.
  for (const n of [0, 1, 2]) C.queueToggle(S.ch[n]!);
  expect(said()).toBe("Ajouté à « Ma soirée » (3)");
  open();
  key("down", "ok");
  // The first call did nothing, so film 0 never ran and keeps its place. It leaves the queue only
  // with the second OK, when it really plays.
  expect([played(), C.inQueue("film0")]).toEqual([["film0"], true]);
  vi.mocked(C.playVod).mockClear();
  key("ok");
  expect([played(), C.inQueue("film0")]).toEqual([["film0"], false]);
  expect([C.nextOfEvening(), said()]).toEqual([true, "Film suivant de « Ma soirée »…"]);
  vi.advanceTimersByTime(1500);
  expect(played()).toEqual(["film0", "film1"]);
  // What a phone starts meanwhile plays on.
  C.nextOfEvening();
  // Film 4 starts while film 2 is about to follow. Five seconds later film 2 still hasn't started:
  // the pending step gives way to what was begun by other means.
  C.playVod(S.ch[4]!, 0);
  vi.advanceTimersByTime(5000);
  expect(played()).toEqual(["film0", "film1", "film4"]);
  C.nextOfEvening();
  // Closing the player ends the evening: the pending step is dropped, and `nextOfEvening` returns
  // false from then on. Film 2 remains in the queue for another time.
  C.watchEnded();
  vi.advanceTimersByTime(5000);
  expect([played().length, C.nextOfEvening(), C.inQueue("film2")]).toEqual([3, false, true]);
  // `curId` isn't among the things set before each test, so it would go on answering for this
  // player in the tests that follow.
  Object.assign(C, { playVod, curId: undefined });
});

test("the hero follows once the selection rests, and its channel plays there", async () => {
  S.ch = some("live", 9);
  S.o = { ...S.o, tvHomePv: true } as typeof S.o;
  reindex();
  open();
  const heading = () => $(".home-about h1")!.textContent;
  // Three quick steps: after 50 ms the hero still tells about live 0, and later about live 3. The
  // preview starts later still, once, so passing over a channel opens no stream.
  key("right", "right", "right");
  await rested(50);
  expect(heading()).toBe("live 0");
  await vi.waitFor(() => expect(heading()).toBe("live 3"));
  expect(C.preview).not.toHaveBeenCalled();
  await vi.waitFor(() =>
    expect(C.preview).toHaveBeenCalledExactlyOnceWith(S.ch[3], $(".home-tv"), { mute: true }),
  );
  vi.mocked(C.previewStop).mockClear();
  // To end a stream takes longer than a key may: it is hidden at once.
  key("up");
  expect(C.previewHold).toHaveBeenCalled();
  expect(C.previewStop).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(C.previewStop).toHaveBeenCalled());
});

test("the actions show what is worth seeing, and OK opens what is shown", async () => {
  const now = Date.now();
  // All films have the same rating and picture, so the date alone sets them apart: film 0 is the
  // newest and comes up first.
  S.ch = some("film", 20, (i) => ({
    added: now - i,
    rating: 8,
    logo: "data:image/gif;base64,R0lGODlhAQABAAAAACw=",
  }));
  reindex();
  open();
  await rested();
  key("up");
  await vi.waitFor(() => expect(read($(".home-strip .f"))).toBe("Voir « film 0 »"));
  expect([home.cur, $(".home-about h1")!.textContent]).toEqual(["cust", "film 0"]);
  key("ok");
  expect(C.details).toHaveBeenCalledWith(S.ch[0]);
  key("down");
  await vi.waitFor(() =>
    expect($$(".home-strip .it").map(read)).toEqual([
      "Surprends-moi",
      "Ce soir ?",
      "À la une",
      "Personnaliser",
    ]),
  );

  // A surprise offers another one, and never the same.
  key("up", "left", "left", "ok");
  // `lastCall` is read before and after `supNext`, as the mock also holds the earlier call for
  // film 0.
  const first = vi.mocked(C.details).mock.lastCall![0];
  C.supNext!();
  expect(vi.mocked(C.details).mock.lastCall![0]).not.toBe(first);

  const at = Date.now();
  // Film 5 was last watched on another device. At 96 of 100 it counts as finished and the strip
  // keeps its four actions; at 40 it can be resumed from there. Once that is taken, the strip has
  // four again.
  setOpts({ lastFrom: { id: "film5", at }, tvhT: { film5: at } });
  // The other device has seen it to its end.
  S.pos = { "http://tv.test/film/5": { t: 96, d: 100, at } };
  await drawn();
  expect($$(".home-strip .it")).toHaveLength(4);
  S.pos = { "http://tv.test/film/5": { t: 40, d: 100, at } };
  await drawn();
  key("left", "ok");
  expect(C.playVod).toHaveBeenCalledWith(S.ch[5], 40);
  await drawn();
  expect($$(".home-strip .it")).toHaveLength(4);
});

test("the titles turn, but not under who is choosing an action", async () => {
  const logo = "data:image/gif;base64,R0lGODlhAQABAAAAACw=";
  const now = Date.now();
  S.ch = some("film", 20, (i) => ({ added: now - i, rating: 8, logo }));
  reindex();
  open();
  // The page settles on the real clock first. After the switch, only `after` moves time on.
  await rested(300);
  vi.useFakeTimers();
  key("up");
  const after = async (ms: number) => {
    // The async form also lets promises run between the timers, which the drawing of the next
    // title may need.
    await vi.advanceTimersByTimeAsync(ms);
    return read($(".home-about h1"));
  };
  // Seven seconds pass without a turn while the action that names the film is selected. After a
  // step to the left the title still stands at 900 ms and has changed by 1200 ms.
  expect(await after(7000)).toBe("film 0");
  key("left");
  expect(await after(900)).toBe("film 0");
  expect(await after(300)).toBe("film 1");
});

test("rows are hidden, shown and put in order by their user", async () => {
  S.ch = [...some("live", 5), ...some("film", 9, (i) => ({ added: i + 1 }))];
  S.fav = ["live1", "film1"];
  reindex();
  open();
  void customize();
  expect(choices().slice(0, 4)).toEqual([
    "Continuer à regarder",
    "Nouveaux épisodes de vos séries",
    "À voir plus tard",
    "Vos chaînes",
  ]);
  // "Vos chaînes" is the fourth choice, hence three steps down. The choices also list rows that
  // have nothing to show at the moment.
  await press("down", "down", "down", "ok");
  await vi.waitFor(() => expect($(".layer:last-child .f small")!.textContent).toBe("Masquée"));
  back();
  await drawn();
  expect(titles()).not.toContain("Vos chaînes");

  // It comes back where it stood, and into view: its user is above the rows.
  key("up");
  void customize();
  await press("down", "down", "down", "ok");
  await vi.waitFor(() => expect($(".layer:last-child .f small")!.textContent).toBe("Affichée"));
  back();
  await drawn();
  expect(titles()[0]).toBe("Vos chaînes");
  // The title alone would also be found in a row that is out of view; `.cr` proves that the
  // restored row is the current one.
  expect(read($("#pg-home .rw.cr h3"))).toBe("Vos chaînes");
});

test("without a subscription one is welcomed; lists on their way take the selection when they come", async () => {
  S.srcs = [];
  reindex();
  open();
  expect([home.cur, $(".welcome .f b")!.textContent]).toEqual(["wel", "Compte Xtream"]);

  // The source has an address but nothing has been read from it, so the page waits instead of
  // welcoming. A key pressed meanwhile must change nothing.
  S.srcs = [{ id: "a", kind: "m3u", name: "Test", at: 0, url: "http://tv.test/a.m3u" }];
  home.refresh();
  key("right");
  expect([$(".home-about h1")!.textContent, home.el.className]).toEqual([
    "Chargement…",
    "page vis home-wait",
  ]);
  S.ch = some("film", 5);
  reindex();
  home.refresh();
  expect([home.cur, selected()]).toEqual(["rows", "film 0"]);

  // With no items and an error on the source, the page names the source that failed rather than
  // waiting on.
  Object.assign(S, { ch: [], srcs: [{ ...S.srcs[0]!, err: { at: 1, msg: "délai dépassé" } }] });
  reindex();
  home.refresh();
  expect(read($(".home-about h1"))).toBe("« Test » ne répond pas");
});

test("a home whose categories are all hidden says where they come back, once the whole list is there", async () => {
  S.srcs = [{ ...S.srcs[0]!, url: "http://tv.test/a.m3u" }];
  S.ch = [...some("film", 5), ...some("serie", 5)];
  S.tvHid = { live: [], film: ["film A"], serie: ["serie A"] };
  // While the list is partial, an empty home may still fill, so it says that it is loading. Only
  // the whole list proves that the hidden categories are the reason.
  boot.partial = true;
  reindex();
  open();
  const says = () => read($(".home-about"));
  expect(says()).toContain("Chargement…");
  boot.partial = false;
  home.refresh();
  expect(says()).toContain("Toutes les catégories sont masquées : réaffichez-les dans Réglages › Contenu.");
  // `tvHid` isn't reset before each test, so it would hide the films and series of the tests
  // below.
  S.tvHid = { live: [], film: [], serie: [] };
});

test.each([
  ["all is locked", { pin: "x", lock: ["film A"] }, {}, "déverrouillez dans Profils"],
  ["nothing is for children", {}, { kidsMode: true }, "quittez le Mode Enfants dans Profils"],
  ["all is locked for a child", { lock: ["film A"] }, { gProfiles: [{ kids: true }] }, "choisissez-en un"],
])("a home where %s says what opens it, once all lists are there, and fills then", (_, closed, o, says) => {
  const src = { ...S.srcs[0]!, url: "http://tv.test/a.m3u" };
  const before = { pin: "", lock: [], o: S.o };
  // `closed` comes last, so its `lock` and `pin` go straight onto `S`, while `o` is merged into
  // the options.
  Object.assign(S, { srcs: [src], ch: some("film", 5), o: { ...S.o, ...o } }, closed);
  reindex();
  open();
  expect(read($(".home-about"))).toContain("Chargement…");
  // `src` is the very object in `S.srcs`, so this tells the store that its list has been read.
  // Until then, `at: 0` keeps the page loading.
  src.at = 1;
  home.refresh();
  expect(read($(".home-about"))).toContain(says);
  Object.assign(S, before);
  reindex();
  home.refresh();
  expect(home.cur).toBe("rows");
});

test("who removes his only subscription is welcomed again", async () => {
  S.ch = some("film", 5);
  reindex();
  open();
  expect(home.cur).toBe("rows");
  S.srcs = [];
  reindex();
  home.refresh();
  home.enter();
  expect(home.cur).toBe("wel");
});

// The first look only notes how many episodes there are and announces none, or each series newly
// added would be reported as news.
test("new episodes of a loved series are told, from the second look on, until it is opened", async () => {
  const { account, samples } = inject("provider");
  S.srcs = [{ id: "a", kind: "xt", name: "Test", at: 0, ...account, u: "demo-tvhome" }];
  // With merged versions "Dune" and "Dune HD" are one title. The count is kept under the id of the
  // version shown, though the favourite is the other one.
  const c = item("serie", 1, { sid: samples.series, name: "Dune HD" });
  // The loved version isn't the one that is shown.
  const loved = { ...c, id: "old", name: "Dune" };
  Object.assign(S, { ch: [loved, c], fav: [loved.id] });
  S.o = { ...S.o, mergeVod: true } as typeof S.o;
  reindex();
  const counted = () => (S.o as { eps?: Record<string, number> }).eps?.[c.id] ?? 0;
  await lookForNew();
  expect([counted() > 2, newEpisodes()]).toEqual([true, []]);
  const known = counted();
  const posters = vi.fn();
  C.changedSoon = posters;
  // Pretends that one episode fewer was known. A look right after the last one leaves this as it
  // is; once `epAt` lies 13 hours back, the provider is asked again and the difference is
  // announced.
  setOpt("eps", { [c.id]: known - 1 });
  await lookForNew();
  expect(counted()).toBe(known - 1);
  setOpt("epAt", Date.now() - 13 * HOUR);
  await lookForNew();
  expect([counted(), said()]).toEqual([known, "Nouvel épisode : Dune HD"]);
  expect(posters).toHaveBeenCalledOnce();

  open();
  expect($(".cr h3")!.textContent).toBe("Nouveaux épisodes de vos séries");
  key("ok");
  expect([vi.mocked(C.details).mock.lastCall, newEpisodes()]).toEqual([[c], []]);
});

test("a match of the user's teams is announced once, and not to who watches something", async () => {
  const now = Date.now();
  // Times are hours from now: -0.25 has begun 15 minutes ago.
  const p = (t: string, from: number, to: number): Programme => ({
    t,
    s: now + from * HOUR,
    e: now + to * HOUR,
  });
  S.ch = some("live", 3, (i) => ({ tvg: `c${i}` }));
  D.E = {
    c0: [p("PSG - Saint-Étienne", -0.5, 1)],
    c1: [p("Ligue 1 : PSG - Saint-Étienne", -0.25, 1)],
    c2: [p("Journal", 0, 1)],
  };
  // Written without accent, capitals or hyphen, the team must still match "Saint-Étienne" in the
  // titles.
  S.o = { ...S.o, sportTeams: ["saint etienne"], progFav: ["Journal"] } as typeof S.o;
  reindex();
  open();
  C.isPlaying = () => true;
  await C.sportTick();
  expect(depth()).toBe(1);
  C.isPlaying = () => false;
  // An OK that was meant for something else would start the channel.
  key("left");
  await C.sportTick();
  expect(depth()).toBe(1);
  await whenIdle(1500);
  // Not awaited, because the announcement stays open until the key below answers it.
  void C.sportTick();
  await vi.waitFor(() => expect(read($(".layer:last-child h2"))).toBe("⚽  Ligue 1 : PSG - Saint-Étienne"));
  key("ok");
  await vi.waitFor(() => expect(C.playLive).toHaveBeenCalledWith(S.ch[1], S.ch));
  await whenIdle(1500);
  // The match runs on two channels, but it was told once and isn't told again for the other. So
  // the next in turn is the favourite programme.
  void C.sportTick();
  await vi.waitFor(() => expect($(".layer.in h2")!.textContent).toBe("🔔  Journal"));
  back();
  await C.sportTick();
  expect(depth()).toBe(1);
});

test("a month that has just begun shows the last one", async () => {
  S.ch = [...some("live", 1), ...some("film", 1)];
  reindex();
  open();
  const now = new Date();
  // In January, month -1 becomes December of the year before, which is why the year below is also
  // taken from `last`. Day 1 exists in every month, so the date can't spill over into the next.
  const last = new Date(now.getFullYear(), now.getMonth() - 1, 1);
  // Seconds: 5400 are 1 h 30. Live has 3900 of them, 72 %, and films 1500, 28 %. The 300 of "gone"
  // count in the live share, but it isn't in the lists any more and gets no column.
  const month = {
    s: 5400,
    it: { live0: 3600, film0: 1500, gone: 300 },
    ty: { live: 3900, film: 1500 },
    d: { 3: 1, 4: 1 },
  };
  // `mm` is keyed by the month as `getMonth` counts it, from 0 for January.
  const year = { s: 5400, m: [], wd: [], hr: [], it: {}, g: {}, ty: {}, mm: { [last.getMonth()]: month } };
  S.recap = { p0: { [last.getFullYear()]: year } } as unknown as typeof S.recap;
  void C.monthShow();
  await vi.waitFor(() => expect(read($(".recap-figures"))).toContain("1 h 30"));
  expect($$(".recap-cols b").map((el) => el.textContent)).toEqual(["live 0", "film 0"]);
  expect(read($(".recap-shares"))).toBe("Direct 72 %Films 28 %");
});
