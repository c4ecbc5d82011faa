/*
 * Opens the sheets of films and series in a browser page and checks what is drawn, played and
 * focused. `beforeAll` draws the page once and hands the modules a small catalogue, a shell and a
 * telemetry sink, whose calls end up in `did`. Tests then open a sheet through `Details` or a
 * trailer window through `Fiche`, press its buttons and wait for the page to change. Provider and
 * outside world can be told to be slow or to refuse, and are healed after each test. The store
 * `S`, `byId`, `lengths` and `context` are shared, and `beforeEach` resets only a part of them.
 */
import "../css/desktop.css";
import { afterEach, beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { visit } from "../../test/outside/remote";
import { remote } from "../../test/provider/remote";
import { read } from "../../test/read";
import { connect } from "../common/care/telemetryqueue";
import { fillCatalogue } from "../common/catalogue";
import { likeOf } from "../common/titles/recs";
import { getText } from "../common/titles/webservices";
import { isGone, YtFrame } from "../common/titles/ytframe";
import { catalogue, type OwnCatalogue } from "./catalogue";
import { tell } from "./changes";
import * as Details from "./details";
import { collectionIn, synLoop } from "./details/works";
import * as Fiche from "./fiche";
import { reroute } from "./lib/reroute";
import { ownFocus } from "./page/focus";
import { pictures } from "./pictures";
import { connections, playing } from "./playing";
import { S } from "./store";
import type { CatalogItem, Source } from "./types/catalog";
import type { EpisodeContext } from "./types/ctx";
import type { HostResponse } from "./types/host";
import { toast } from "./ui";
import { $, $$, draw, html, sleep } from "./util";

/* The sheets of titles, with a provider and the outside world beside them. */

const provider = inject("provider");
const { fail, heal } = remote(provider);
const world = visit(inject("outside"), "details");
/**
 * Failures below are asked for under this user name, and `afterEach` heals by the same one.
 */
const account = { ...provider.account, u: "demo-details" };
const source: Source = { id: "a", kind: "xt", name: "", at: 0, ...account };

/**
 * The type is part of the id, so film 7 and series 7 don't meet in `byId`. Only a film has an
 * address of its own; a series has `sid`, and its episodes have the addresses. The empty `logo`
 * leaves the poster to be found elsewhere.
 */
const title = (type: "film" | "serie", n: number, name: string): CatalogItem => ({
  ...{ id: `${type}${n}`, type, name, logo: "", group: "", tvg: "" },
  ...(type === "film" ? { vid: n, url: `${account.h}/movie/${n}.mp4` } : { sid: n }),
});
const FILM = title("film", provider.samples.mp4, "Le Phare des cigales (2013)");
const OTHER = title("film", provider.samples.mkv, "Un autre film");
const SERIES = title("serie", provider.samples.series, "La Nuit du nord (1976)");

/**
 * SAGA stands in the film list but not in `byId`, until the test on actors puts it there. VERSION
 * is FILM in another language: an opinion on one must show on the other, and it must not appear in
 * the saga of its own film.
 */
const SAGA = title("film", 1, "FR - Le Phare de pierre (1980)");
const VERSION = title("film", 2, "Le Phare des cigales VOSTFR (2013)");

/**
 * Tests that need more titles add them here, and these stay for the tests that follow.
 */
const byId = new Map([FILM, OTHER, SERIES].map((c) => [c.id, c]));
const lists = { live: [], film: [FILM, VERSION, OTHER, SAGA], serie: [SERIES] };
const items: Partial<OwnCatalogue> = {
  rev: "",
  get: (id) => byId.get(id),
  shown: (id) => byId.get(id),
  marked: (id) => byId.get(id),
  locked: () => false,
  name: (c) => c.name,
  list: (type) => lists[type],
  visible: () => true,
  isNew: () => false,
  // Read from the store at each call, so a test only has to set `S.fav`.
  favAll: () => new Set(S.fav),
  // One group is hidden. As `unlock` below answers false, a title of that group has no way to
  // open.
  hiddenByLock: (c) => c.group === "Adultes",
  versions: () => [],
};

/** Pictures come from this test's own outside; the one whose address holds `gone` can't be had. */
const paint = (gone = "?") =>
  vi
    .spyOn(pictures, "src")
    .mockImplementation((url = "") => (url.includes(gone) ? "data:," : reroute(url, world.places)));

/**
 * The episodes last handed to the player. `playEp` takes the name from here, so `setEpCtx` has to
 * be called before it, as `playFrom` does.
 */
let context: EpisodeContext | null = null;
/**
 * One record for everything reported; the first argument tells the kind: "play", "episode" or
 * "trailer".
 */
const did = vi.fn();
/**
 * Takes the place of the player's own lengths. `showEpisodes` enters the address of each episode
 * with a known duration, and the series test reads the addresses back from it.
 */
const lengths = new Map<string, number>();
const shell = {
  unlock: async () => false,
  setEpCtx: (v: EpisodeContext | null) => (context = v),
  play: (c: CatalogItem, { pos }: { pos: number }) => did("play", c.id, pos),
  playEp: (pos: number) => did("episode", context!.list[context!.i]!.name, pos),
};

const D = () => $("#det")!;
const text = (id: string) => $(id)?.textContent?.trim();
/**
 * Throws when the sheet has no such button, which fails the test at the press itself.
 */
const press = (act: string) => $(`[data-do="${act}"]`, D())!.click();
/**
 * The sheet is open as long as the body has the class `det`. Taking it away is enough to close,
 * and the pause lets whatever follows from that run.
 */
const close = async () => {
  document.body.classList.remove("det");
  await sleep(0);
};

beforeAll(() => {
  draw(
    document.body,
    html`<div id="app"><div id="chs"><button type="button" data-id="${FILM.id}">Affiche</button></div><section id="det"></section></div>
      <div id="toasts"></div><dialog id="dAsk"></dialog>`,
  );
  fillCatalogue(items as OwnCatalogue);
  Object.assign(playing, { lengths, now: () => false });
  // With no connection to spare, `probe` returns early and no video is looked at ahead of time.
  connections.spare = () => false;
  // The name of the event is dropped; only its result and its number are kept.
  connect({ ev: (_: string, { res, n }: Record<string, unknown>) => did("trailer", res, n) } as never);
  Fiche.init();
  // This also sets a timer of 45 s for `synLoop`. It is set on the real clock, before any test
  // fakes one, so advancing a fake clock doesn't fire it.
  Details.init(shell as never);
  ownFocus(() => null);
});
beforeEach(() => {
  // Other keys that tests set, such as `S.fav` or `S.tcoll`, are not reset here. A test that
  // depends on one sets it itself.
  Object.assign(S, { srcs: [source], pos: {}, syn: {}, tmdb: "" });
  lengths.clear();
  paint();
  vi.stubGlobal("appx", { webGet: world.webGet });
  vi.stubGlobal("__vynOutside", world.places);
});
afterEach(async () => {
  // Comes first, so that the pause in `close` runs on the real clock. On a fake one that nobody
  // advances it might not end.
  vi.useRealTimers();
  await close();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  // `did` lives as long as the file. Without this, a call from an earlier test could satisfy
  // `toHaveBeenCalledWith` in a later one.
  did.mockClear();
  await heal(account.u);
  await world.heal();
});

test("a plot that was looked up ahead of time is that of the film, and not of one called alike", async () => {
  // Only `setTimeout` is faked, and its clock runs along with the real one, so answers arrive as
  // usual.
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  const film = title("film", provider.samples.mp4 + 33, "La Mémoire du jardinier");
  byId.set(film.id, film);
  S.fav = [film.id];
  await synLoop();
  // The title holds no year, so 1982 has to come from what is told of this very film. Another film
  // of the same name, number 26 further down, is the one it could be confused with.
  expect(Object.keys(S.syn)).toEqual(["m:la mémoire du jardinier|1982"]);
});

test("plots are looked up ahead of time, and one that can't be had waits for the others", async () => {
  vi.useFakeTimers();
  const asked = vi.fn(async (_: string) => ({ ok: false, status: 0, body: "", error: "hors ligne" }));
  vi.stubGlobal("appx", { webGet: asked });
  const loved = [title("film", 8, "Marées (2001)"), title("film", 9, "Bateaux (2002)")];
  for (const c of loved) byId.set(c.id, c);
  S.fav = loved.map((c) => c.id);
  // Words are compared as they stand in an address: "Marées" is written `Mar%C3%A9es`.
  const about = (word: string) => asked.mock.calls.filter(([url]) => url.includes(word)).length > 0;
  // Not awaited: the loop pauses on the fake clock, which moves only in the lines below.
  void synLoop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([about("Mar%C3%A9es"), about("Bateaux")]).toEqual([true, false]);
  // Forgets the first minute, so that the second check counts only the requests of the next
  // quarter of an hour: the film that failed is not asked for again, and the second has its turn.
  asked.mockClear();
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect([about("Mar%C3%A9es"), about("Bateaux")]).toEqual([false, true]);
});

test("a sheet stands before anybody answers, and only what is told of its title fills it", async () => {
  // The answer for FILM is held back for 500 ms, so that it arrives when the sheet already shows
  // OTHER.
  await fail({ how: "slow", ms: 500, user: account.u, path: `vod_id=${FILM.vid}` });
  // The sheet must give the focus back when it closes, so something has to have it before.
  $("#chs button")!.focus();
  // Not awaited: the name, the waiting text and the focus are checked before any answer can have
  // come.
  void Details.openDet(FILM);
  expect([text("#dname"), text("#dplot"), document.activeElement?.textContent]).toEqual([
    "Le Phare des cigales",
    "Chargement du résumé…",
    "Lecture",
  ]);
  void Details.openDet(OTHER);
  await vi.waitFor(() => expect(text("#dfacts")).toContain("12 mars 2001"));
  // Longer than the 500 ms of the delayed answer. Checked earlier, the test would pass even if
  // that answer overwrote the sheet.
  await sleep(600);
  expect([text("#dname"), text("#dfacts")]).toEqual([
    "Un autre film",
    expect.stringContaining("12 mars 2001"),
  ]);

  press("play");
  expect(did).toHaveBeenCalledWith("play", OTHER.id, 0);
  await close();
  await sleep(300);
  expect([D().childElementCount, document.activeElement?.textContent]).toEqual([0, "Affiche"]);
});

test("what the provider doesn't tell comes from the outside, with the saga's other films", async () => {
  await fail({ how: "refuse", status: 503, user: account.u, path: "get_vod_info" });
  void Details.openDet({ ...FILM, id: "unknown" });
  await vi.waitFor(() => expect(D().className).toBe("hasbd"));
  expect(text("#dplot")).toMatch(/^À la mort de son père/);
  // The picture of the title replaces its letters, and `setLogo` gives it the plain title as
  // `alt`.
  await vi.waitFor(() => expect($("#dname img")).toHaveProperty("alt", "Le Phare des cigales"));
  expect($("#dpo img")).not.toBeNull();
  // VERSION is in the same list and yet isn't expected, being the film itself.
  await vi.waitFor(() => expect($$("#dsaga .hc").map((c) => c.title)).toEqual([SAGA.name]));
});

// The film itself is left out, whatever its version. With 2019 from the provider, "Le Môle 4K" is
// the film of 2019, and the one of 1962 remains. With no year at all it could be either, so both
// are left out. The names come in the order of the saga, not of the list.
test.each([
  ["Le Môle (2019)", "", ["Le Môle (1962)", "Le Retour au môle (1985)"]],
  ["Le Môle (1962)", "", ["Le Retour au môle (1985)", "Le Môle (2019)"]],
  ["Le Môle 4K", "2019", ["Le Môle (1962)", "Le Retour au môle (1985)"]],
  ["Le Môle 4K", "", ["Le Retour au môle (1985)"]],
])(
  "the saga of « %s » (its provider says « %s ») has the other films of its name",
  async (name, year, names) => {
    const parts = ["Le Môle 1962", "Le Retour au môle 1985", "Le Môle 2019"];
    // Cuts the year and the space before it: "Le Môle 1962" becomes "Le Môle" and "1962".
    const L = parts.map((part) => ({ t: part.slice(0, -5), y: part.slice(-4), serie: false }));
    // The same saga is stored under each year that a row can lead to, and under none, with the
    // present time as its age.
    S.tcoll = Object.fromEntries(["1962", "2019", ""].map((y) => [`le môle|${y}`, { L, at: Date.now() }]));
    const films = ["Le Môle 4K", "Le Môle (2019)", "Le Retour au môle (1985)", "Le Môle (1962)"];
    vi.spyOn(catalogue, "list").mockReturnValue(films.map((film, n) => title("film", n, film)));
    // Number 9 is not in the list, whose ids end at `film3`. The film can therefore be recognised
    // only by name and year, not by its id.
    const found = await collectionIn(undefined, title("film", 9, name), year);
    expect(found.map((c) => c.name)).toEqual(names);
  },
);

test.each([
  ["Le Serment du trapéziste (1997)", 21],
  ["Le Serment du trapéziste (1991)", 27],
  ["La Mémoire du jardinier", 26],
  ["La Mémoire du jardinier", 33],
])("« %s », film %i, has its own poster and logo, whoever shares its name", async (name, n) => {
  void Details.openDet(title("film", provider.samples.mp4 + n, name));
  // Takes the file's name out of each address. For film 21 that must be `afficheF1021` and
  // `titreF1021`; a missing picture gives undefined, and the wait goes on.
  const shown = () =>
    ["#dpo img", "#dname img"].map((at) => /[a-z]+F\d+/.exec($<HTMLImageElement>(at)?.src ?? "")?.[0]);
  await vi.waitFor(() => expect(shown()).toEqual([`afficheF${1000 + n}`, `titreF${1000 + n}`]));
});

test("actors have their photos as soon as nobody else waits for TMDB's pages", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  // Replaced as soon as the promise below is made; calling it then lets the page arrive.
  let come = () => {};
  const page = new Promise<HostResponse>((done) => {
    come = () => done({ ok: true, status: 200, body: "" });
  });
  const other = "https://www.themoviedb.org/movie/1";
  vi.stubGlobal("appx", { webGet: (url: string) => (url === other ? page : world.webGet(url)) });
  // Somebody else's request, which stays unanswered until `come`. The sheet opened next has to
  // leave its actors' photos until after it.
  void getText(other);
  S.cph = {};
  void Details.openDet(FILM);
  await vi.waitFor(() => expect($$("#dsaga .hc")).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(1000);
  // The saga is there and a second has passed, but the actors still have only their initials.
  expect($$("#dcast .ph img")).toEqual([]);
  come();
  await vi.advanceTimersByTimeAsync(4000);
  await vi.waitFor(() => expect($$("#dcast .ph img")).toHaveLength($$("#dcast li").length));
});

test("a provider's picture that is gone gives way to a public one", async () => {
  paint("/image/");
  void Details.openDet(title("film", provider.samples.mp4 + 1, "La Montagne du trapéziste (1988)"));
  await vi.waitFor(() => expect($<HTMLImageElement>("#dbd .big")?.src).toContain("/t/p/w1280/"));
});

test("a provider's picture stays where a better one can't be had", async () => {
  // Now the public pictures are those that can't be had, while the provider's load.
  paint("/t/p/");
  const backdrop = "https://image.tmdb.org/t/p/w1280/gone.jpg";
  const known = { plot: "Un trapéziste revient au village.", backdrop, at: Date.now() };
  // The key is made of the lowercase title and its year. With the plot stored there and a key set,
  // `fill` learns of the better backdrop, fails to load it and puts the provider's back.
  Object.assign(S, { tmdb: "key", syn: { "m:la montagne du trapéziste|1988": known } });
  void Details.openDet(title("film", provider.samples.mp4 + 1, "La Montagne du trapéziste (1988)"));
  await vi.waitFor(() => expect($<HTMLImageElement>("#dbd .big")?.src).toContain("/image/"));
});

test("a poster that can't be read stands blurred behind its sheet", async () => {
  // The quotes are there on purpose: if they ended the CSS value early, the background checked
  // below would not hold this address.
  const poster = `${provider.account.h}/"away".png`;
  void Details.openDet({ ...FILM, logo: poster });
  await vi.waitFor(() => expect(D().classList.contains("sbgx")).toBe(true));
  expect(getComputedStyle($(".dim", D())!, "::before").backgroundImage).toContain("away");
});

test("an opinion is noted, and said again it is taken back", async () => {
  void Details.openDet(FILM);
  const marks = () => ["like", "dislike"].map((act) => $(`[data-do="${act}"]`, D())!.ariaPressed);
  press("like");
  // Pressed on FILM and read from VERSION: an opinion belongs to the title and not to one of its
  // files. It is 1, -1, or 0 once taken back.
  expect([marks(), likeOf(VERSION)]).toEqual([["true", "false"], 1]);
  press("dislike");
  expect([marks(), likeOf(VERSION)]).toEqual([["false", "true"], -1]);
  press("dislike");
  expect([marks(), likeOf(VERSION)]).toEqual([["false", "false"], 0]);
});

test("an actor leads to what else he plays in, without any key", async () => {
  S.ch = [FILM, SAGA];
  byId.set(SAGA.id, SAGA);
  void Details.openDet(FILM);
  await vi.waitFor(() => expect($('[data-do="actor"]')).not.toBeNull());
  press("actor");
  // The count is 1 because the film one comes from is left out.
  await vi.waitFor(() => expect($$(".pop > *").map(read)).toEqual(["Avec Élise Vauquelin · 1", SAGA.name]));
  await userEvent.keyboard("{Escape}");
});

test("nothing opens for who may not see it", async () => {
  await Details.openDet({ ...FILM, group: "Adultes" });
  expect(document.body.className).toBe("");
});

test("a series goes on where it was left, and any episode plays from its start", async () => {
  await fail({ how: "refuse", status: 503, user: account.u, path: "get_series_info" });
  void Details.openDet(SERIES);
  await vi.waitFor(() => expect(text("#deps")).toContain("Épisodes indisponibles"));
  // With no episode known, there is nothing that the main button could play.
  expect($('[data-do="next"]')).toHaveProperty("hidden", true);
  await heal(account.u);
  press("again");
  await vi.waitFor(() => expect($$(".ep button")).toHaveLength(8));
  expect(text('[data-do="next"]')).toBe("Lecture · S1E1");

  const urls = [...lengths.keys()];
  // The addresses run on from season to season: 7 is the last of season 1, 8 the first of season
  // 2. At 590 of 600 s the one counts as seen; the other has the later `at`, so the series goes on
  // there, at 120 s.
  S.pos = { [urls[7]!]: { t: 590, d: 600, at: 1 }, [urls[8]!]: { t: 120, d: 600, at: 2 } };
  void Details.openDet({ ...SERIES });
  // Whoever can't wait presses before the episodes are there.
  press("next");
  await vi.waitFor(() => expect(did).toHaveBeenCalledWith("episode", "La Nuit du nord S2E1", 120));
  expect(text(".dss [aria-pressed=true]")).toBe("Saison 2");
  $$(".ep button")[0]!.click();
  // The same episode as above, but chosen by its card: it starts at 0 although it was left at 120.
  expect(did).toHaveBeenLastCalledWith("episode", "La Nuit du nord S2E1", 0);
  // Another password changes the address of each episode. After `tell`, the open sheet must play
  // from the new ones.
  S.srcs = [{ ...source, p: "new" }];
  tell("catalogue");
  $$(".ep button")[0]!.click();
  expect(context!.list[0]!.url).toContain("/new/");
  // Back in season 1, its last episode is still marked as seen, though `S.pos` knows it by its old
  // address.
  $$(".dss button")[0]!.click();
  expect([$$(".ep.seen"), text(".ep.seen small")]).toEqual([
    expect.objectContaining({ length: 1 }),
    expect.stringContaining("Vu"),
  ]);

  // The provider has replaced the file since.
  S.srcs = [source];
  // No episode has this address. The place is found from the name kept with it, "S1E3", and wins
  // because its `at` of 3 is the latest; 300 s are told as 5:00.
  const gone = `${account.h}/series/${account.u}/${account.p}/gone.mp4`;
  S.pos[gone] = { t: 300, d: 600, at: 3, m: { id: SERIES.id, n: "La Nuit du nord S1E3" } };
  void Details.openDet({ ...SERIES });
  await vi.waitFor(() => expect(text('[data-do="next"]')).toBe("Reprendre · S1E3 à 5:00"));
});

// Trailers

const videos = [0, 1, 2].map((n) => ({
  id: `vynF01000-${n}`,
  title: "Le Phare des cigales - Bande-annonce VF",
}));

/** Opens a sheet that has been there for some time already: its trailer may show itself at once. */
async function openLate(): Promise<void> {
  vi.stubGlobal("yt", async () => videos);
  void Details.openDet(FILM);
  // The sheet has to open on the true clock before that is moved; otherwise no time would seem to
  // have passed for it.
  await sleep(0);
  // Bound before the spy is set, or the replacement would call itself without end.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + 10_000);
}

test("a trailer appears behind the sheet once it moves, and gives the picture back", async () => {
  await openLate();
  expect(Fiche.haltTrailer()).toBe(false);
  await vi.waitFor(() => expect(D().classList.contains("cine")).toBe(true));
  expect(did).toHaveBeenCalledWith("trailer", "ok", 0);
  await userEvent.keyboard("{Backspace}");
  // The key ends only the trailer; `det` shows that the sheet is still open.
  expect([D().classList.contains("cine"), $("#dtv iframe"), document.body.className]).toEqual([
    false,
    null,
    "det",
  ]);
});

test("beneath a trailer everything stays for who reaches for it, until he is back on the picture", async () => {
  await openLate();
  await vi.waitFor(() => expect(D().classList.contains("cine")).toBe(true));
  const bottom = $("header", D())!.getBoundingClientRect().bottom;
  const move = (clientY: number, movementY: number) =>
    D().dispatchEvent(new PointerEvent("pointermove", { bubbles: true, clientY, movementY }));
  const kept = () => D().classList.contains("ckeep");
  // The steps build on each other, so their order matters. A move of 2 px is too small to count;
  // one of 20 px beneath the picture keeps everything, and one back on the picture lets go. After
  // the wheel, a move on the picture isn't enough: the pointer must first have been beneath it.
  const states = [
    // A hand that rests.
    () => move(bottom + 50, 2),
    () => move(bottom + 50, 20),
    () => move(bottom - 50, 20),
    () => D().dispatchEvent(new WheelEvent("wheel", { bubbles: true })),
    () => move(bottom - 60, 20),
    () => move(bottom + 50, 20),
    () => move(bottom - 50, 20),
  ].map((act) => {
    act();
    return kept();
  });
  expect(states).toEqual([false, true, false, true, true, true, false]);
});

test("where no trailer may be embedded the sheet keeps its picture, and the window sends elsewhere", async () => {
  await world.fail({ how: "player", error: 150 });
  await openLate();
  // All three of `videos` were refused, hence the 3; a trailer that starts at once reports 0.
  await vi.waitFor(() => expect(did).toHaveBeenCalledWith("trailer", "blocked", 3));
  expect([$("#dtv iframe"), D().classList.contains("cine")]).toEqual([null, false]);

  const watch = vi.fn(async () => {});
  vi.stubGlobal("ytWatch", watch);
  press("trailer");
  await vi.waitFor(() => expect(watch).toHaveBeenCalledWith(videos[0]!.id));
  expect($("#tr")).toHaveProperty("open", false);
});

test.each([
  ["fr", "unloadModule"],
  ["en", "loadModule"],
])("the captions of a trailer that is spoken in « %s »", async (lc, order) => {
  const name = `Phare ${lc}`;
  // Each language has a video and a title of its own, so nothing learnt in one row can serve the
  // other.
  vi.stubGlobal("yt", async () => [{ id: videos[lc === "fr" ? 1 : 2]!.id, title: `${name} trailer` }]);
  vi.stubGlobal("ytcc", async () => [{ lc, asr: true }]);
  // Set on the prototype, so it hears the frames of both windows opened below.
  const send = vi.spyOn(YtFrame.prototype, "send");
  void Fiche.trailer("Un autre", "", false);
  // Word of this comes when the next window is open.
  Fiche.endTrailers();
  void Fiche.trailer(name, "", false);
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith(order, "captions"));
  $<HTMLDialogElement>("#tr")!.close();
});

test("what is found for a trailer window that was closed draws nothing", async () => {
  // Becomes the function that delivers the result once the search has begun.
  let found = (_: typeof videos) => {};
  vi.stubGlobal("yt", () => new Promise((done) => (found = done)));
  void Details.openDet(OTHER);
  press("trailer");
  await vi.waitFor(() => expect(text("#tr")).toContain("Recherche"));
  await userEvent.keyboard("{Escape}");
  await vi.waitUntil(() => !$("#tr")!.childElementCount);
  found([]);
  // Time enough for a late result to draw something, if it were going to.
  await sleep(50);
  expect([$("#tr")!.childElementCount, document.body.className]).toEqual([0, "det"]);
});

test("when the trailers of a title are gone from their site, the window looks for others", async () => {
  const gone = { id: "abcdefghijk", title: "Perdu trailer" };
  const other = { id: videos[1]!.id, title: "Perdu trailer 2" };
  // The first search finds only the missing video. The other is offered only once the player has
  // learnt that the first is gone, so the window has to search again.
  vi.stubGlobal("yt", async () => (isGone(gone) ? [gone, other] : [gone]));
  void Fiche.trailer("Perdu", "", false);
  await vi.waitFor(() => expect(text("#tr p")).toContain(other.title));
  Fiche.endTrailers();
});

test("a notice stays while the trailer's window fills, and whatever plays next closes that", async () => {
  vi.stubGlobal("yt", async () => []);
  void Fiche.trailer("Sans annonce", "", false);
  toast("Un rappel");
  await vi.waitFor(() => expect(text("#tr")).toContain("Aucune bande-annonce"));
  // The notices have moved into the dialog, and filling the window must not wipe them out.
  expect(text("#tr #toasts")).toBe("Un rappel");
  Fiche.endTrailers();
  expect($("#tr")).toHaveProperty("open", false);
});
