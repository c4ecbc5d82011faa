/*
 * Opens the sheets of films and series with remote keys in a page of television size, and checks
 * what is selected, what the player is asked for and what appears late. The catalogue comes from
 * one test account, added once and shared by the tests, while progress, favourites and the
 * player's mocks are new for each. Tests that need pictures or texts from outside stub the host
 * and the addresses themselves, and the stubs go after each test.
 */
import "../../css/tv.css";
// Once they were opened, the looks of other screens are in the page too.
import "../../css/tv/settings.css";
import { afterEach, beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { page } from "vitest/browser";
import "../../../test/tvshell";
import { visit } from "../../../test/outside/remote";
import { read } from "../../../test/read";
import { likeOf } from "../../common/titles/recs";
import { reroute } from "../../js/lib/reroute";
import type { CatalogItem } from "../../js/types/catalog";
import { html, insert } from "../../js/util";
import { C } from "../ctx";
import { addSource, D, S, seriesInfo } from "../data";
import { $, $$, back, depth, Screen, setBase, top } from "../ui";
import { details } from "./sheet";
import { alsoList } from "./sheet/also";

const { h, p } = inject("provider").account;
const world = visit(inject("outside"), "sheets");
/**
 * The keys follow each other without a pause, so whatever one of them starts asynchronously has to
 * be awaited before the next call.
 */
const press = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const buttons = () => $$(".dt .btn").map((b) => b.textContent);
const selected = () => $(".det .on .f")?.textContent;

beforeAll(async () => {
  await page.viewport(1920, 1080);
  insert(
    document.body,
    "beforeend",
    html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`,
  );
  setBase(new Screen($("#base")!));
  // Tests pick titles by their index in D.film, which counts on this account being the only
  // source.
  Object.assign(S, { srcs: [], ch: [] });
  await addSource({ kind: "xt", h, u: "demo-tvsheet-s60", p });
});
beforeEach(() => {
  // The base screen alone is depth 1, a sheet makes it 2 and a menu over the sheet 3.
  while (depth() > 1) back();
  $("#layers")!.replaceChildren();
  Object.assign(S, { pos: {}, sp: {}, fav: [], lists: [] });
  Object.assign(C, {
    details,
    playVod: vi.fn(),
    playEpisode: vi.fn(),
    resumeSeries: vi.fn(),
  });
});

afterEach(async () => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  await world.heal();
});

// 25 seconds are too few to resume, and 5700 of 6000, or 95 %, count as seen. With a length of 0
// no share can be told, and 40 seconds are enough.
test.each([
  [25, 6000, "Lecture"],
  [600, 6000, "Reprendre à 10:00"],
  [5700, 6000, "Lecture"],
  [40, 0, "Reprendre à 0:40"],
])("a film left at %i of %i seconds opens on « %s »", (t, d, label) => {
  const film = D.film[0]!;
  S.pos = { [film.url!]: { t, d, at: Date.now() } };
  details(film);
  expect([selected(), buttons().includes("Depuis le début")]).toEqual([label, label !== "Lecture"]);
  // It was watched further meanwhile.
  S.pos[film.url!] = { t: t + 60, d, at: Date.now() };
  press("ok");
  // The position is read at the press and not when the sheet opened: the button that says 10:00
  // starts at 660. « Lecture » starts at 0 even though 85 seconds are stored by now in the first
  // row.
  expect(C.playVod).toHaveBeenCalledWith(film, label === "Lecture" ? 0 : t + 60);
});

test("a film's sheet tells what the provider does, and keeps the selection on what was chosen", async () => {
  const film = D.film[0]!;
  // This changes the shared catalogue entry, which beforeEach doesn't reset, so later tests with
  // the same film find the second version too.
  film._alts = [{ ...film, id: "other", name: "FR - Autre 4K" }];
  details(film);
  expect(C.curDet).toBe(film);
  // The credits come with the provider's answer, after the sheet is already open. The \s also
  // accepts a no-break space before the colon.
  await vi.waitUntil(() => /^Réalisation\s: \S/.test($(".dwho")!.textContent!));
  expect(read($(".chips"))).toMatch(/\d min/);
  press("right", "ok");
  expect([selected(), S.fav]).toEqual(["Favoris", [film.id]]);
  // Begun, then seen to its end.
  for (const t of [600, 5900]) {
    // At 600 seconds « Depuis le début » joins the buttons, and at 5900 it goes again. The
    // selection has to follow the button itself, as its place in the row may change.
    S.pos = { [film.url!]: { t, d: 6000, at: Date.now() } };
    top()!.refresh!();
    expect(selected()).toBe("Favoris");
  }
  expect((await vi.waitUntil(() => $(".det .btn.set"))).offsetWidth).toBeLessThan(300);
  press("right", "right", "right", "ok");
  await vi.waitUntil(() => depth() === 3);
  press("down", "ok");
  await vi.waitFor(() => expect(C.playVod).toHaveBeenCalledWith(film._alts![0], 0));
  back();
  expect(C.curDet).toBeNull();
});

test("an episode of a playlist, which has an address of its own, plays it", () => {
  // With an address of its own, details() opens it as a film although its type is a series.
  const episode = { ...D.serie[0]!, url: "http://x/series/1.mkv", sid: undefined };
  details(episode);
  press("ok");
  expect(C.playVod).toHaveBeenCalledWith(episode, 0);
});

test("a series goes on where it was left, and plays any episode of any season", async () => {
  // Seasons are known only from each series' own information, so all are asked for, and the first
  // with more than one season is taken.
  const serie = (await Promise.all(D.serie.map(async (c) => ({ c, info: (await seriesInfo(c))! })))).find(
    ({ info }) => info.seasons.length > 1,
  )!;
  const { c, info } = serie;
  const [one, two] = info.seasons;
  details(c);
  // Pressed before the episodes are known, it waits for them.
  press("ok", "ok");
  // Neither press was lost to another button: no favourite was set. Together they start the series
  // just once, when the episodes have come.
  expect([selected(), S.fav]).toEqual(["Un instant…", []]);
  await vi.waitFor(() => expect(C.resumeSeries).toHaveBeenCalledOnce());
  expect(selected()).toBe("Lecture S1 · E1");
  press("down", "right", "ok", "down", "ok");
  expect(C.playEpisode).toHaveBeenCalledWith(c, expect.anything(), 1, 1, 0);
  back();

  // The last episode of a season is over.
  const last = one!.eps.at(-1)!;
  S.sp = { [c.id]: { ep: last, at: Date.now() } };
  // 95 of 100 seconds count as seen, and as no episode follows in this season, the button goes on
  // to the first one of the next.
  S.pos = { [last.url]: { t: 95, d: 100, at: Date.now() } };
  details(c);
  await vi.waitFor(() => expect(selected()).toBe(`Épisode suivant · S${two!.n} · E1`));
  // The text joins two parts without a space: « Saison 1 », then « 1/ » and the number of
  // episodes, for one seen.
  expect($(".ss .btn")!.textContent).toBe(`Saison 11/${one!.eps.length}`);
  press("ok");
  expect(C.resumeSeries).toHaveBeenCalledWith(c, expect.objectContaining({ seasons: info.seasons }));
  back();

  // Another one was left half-way, and the provider has replaced its file since.
  S.sp = { [c.id]: { ep: { ...last, id: "replaced" }, at: Date.now() } };
  // The id that was kept is no longer among the episodes, but the old address still gives 50 of
  // 100 seconds. The episode is found again by its season and number.
  S.pos = { [last.url]: { t: 50, d: 100, at: Date.now() } };
  details(c);
  // The sheet just closed may still be in the page, and the selectors would read that one.
  await vi.waitUntil(() => $$(".det").length === 1 && $(".ss .btn"));
  expect(selected()).toBe(`Reprendre S${last.s} · E${last.n}`);
});

test("with the largest text, who goes through the episodes sees three of them", async () => {
  // The screen of a television at that size.
  await page.viewport(1536, 864);
  document.body.dataset["sz"] = "big";
  details(D.serie[0]!);
  await vi.waitUntil(() => $(".eps .row"));
  // A row counts only when its lower edge is inside the window, so one that is cut off doesn't.
  const inView = () =>
    $$(".eps .row").filter((el) => el.getBoundingClientRect().bottom <= innerHeight).length;
  const opacity = () => getComputedStyle($(".plot")!).opacity;
  // The first press reaches the seasons and the second the episodes, where the plot fades out and
  // a third row fits.
  press("down", "down");
  expect(selected()).toMatch("Épisode 1");
  await vi.waitFor(() => expect([inView(), opacity()]).toEqual([3, "0"]));
  press("up");
  expect(selected()).toMatch("Saison 1");
  // Nothing may change here, and waitFor would succeed at once. Only a real pause shows that the
  // plot doesn't come back at the seasons, but first at the buttons above them.
  await new Promise((done) => setTimeout(done, 100));
  expect([inView(), opacity()]).toEqual([3, "0"]);
  press("up");
  await vi.waitFor(() => expect([inView(), opacity()]).toEqual([2, "1"]));
  document.body.removeAttribute("data-sz");
  await page.viewport(1920, 1080);
});

test("what the provider doesn't tell comes from outside, each asked once, and nothing moves", async () => {
  vi.stubGlobal("appx", { webGet: world.webGet });
  vi.stubGlobal("__vynOutside", world.places);
  // Without a provider id, plot or picture, nothing but the outside can fill this sheet.
  const film: CatalogItem = { ...D.film[2]!, id: "alone", vid: undefined, plot: "", logo: "" };
  details(film);
  // Whole rectangles are compared as text, so a shift or a change of size by a fraction of a pixel
  // fails too.
  const places = () =>
    [".meta", ".plot", ".dwho", ".dt > .btns", ".dt .f"].map((s) =>
      JSON.stringify($(`.det ${s}`)!.getBoundingClientRect()),
    );
  await new Promise((done) => setTimeout(done, 400));
  // On a busy machine it is still on its way in.
  await Promise.all(document.getAnimations().map((a) => a instanceof CSSTransition && a.finished));
  const before = places();
  await vi.waitFor(() => {
    expect($(".plot:not(.wait)")!.textContent!.length).toBeGreaterThan(80);
    expect($(".dwho img")).not.toBeNull();
  });
  expect(places()).toEqual(before);
  const asked = (await world.asked()).map((q) => q.address);
  // Keeps each address that already stood earlier in the list, so an empty result means none was
  // asked twice.
  expect(asked.filter((address, i) => asked.indexOf(address) < i)).toEqual([]);
});

test.each([
  ["Le Serment du trapéziste", 21],
  ["Le Serment du trapéziste", 27],
  ["La Mémoire du jardinier", 26],
  ["La Mémoire du jardinier", 33],
])("« %s », film %i, has its own poster and logo, whoever shares its name", async (name, n) => {
  vi.stubGlobal("appx", { webGet: world.webGet });
  vi.stubGlobal("__vynOutside", world.places);
  // Pictures are sent to the test's own places. Setting the attribute instead of the property
  // keeps this setter from calling itself.
  vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation(function (this: Element, url) {
    this.setAttribute("src", reroute(url, world.places));
  });
  const film = D.film[n]!;
  expect(film.name).toContain(name);
  details(film);
  const shown = () =>
    [".dpo img:last-child", "h1 img"].map(
      (at) => /[a-z]+F\d+/.exec($<HTMLImageElement>(`.det ${at}`)?.src ?? "")?.[0],
    );
  // The number in the picture's name is the film's index plus 1000: film 21 needs afficheF1021,
  // and film 27 of the same name afficheF1027.
  await vi.waitFor(() => expect(shown()).toEqual([`afficheF${1000 + n}`, `titreF${1000 + n}`]));
});

test("other titles come late under the buttons, which keep the focus", async () => {
  const film = D.film[0]!;
  details(film);
  // They are there, and not yet to be seen.
  await vi.waitUntil(() => $(".more .rw"), { interval: 5 });
  // The row is in the page but not shown yet, so the key must not move the selection into it.
  press("down");
  expect(selected()).toBe("Lecture");
  await vi.waitFor(() => expect($$(".more.in .card").length).toBeGreaterThan(2));
  expect(selected()).toBe("Lecture");
  press("down", "right");
  const title = $(".more .f b")!.textContent;
  press("ok");
  await vi.waitFor(() => expect($$(".det")).toHaveLength(1));
  // The depth is still 2: the new sheet took the place of the old one, and a single Back leads to
  // the base.
  expect([depth(), $(".det h1")!.textContent, selected()]).toEqual([2, title, "Lecture"]);
  back();
});

test("other titles are those of the saga, then those liked in the category, each in one version", () => {
  const film = (id: string, name: string, group = "Drame"): CatalogItem => ({
    id,
    name,
    group,
    type: "film",
    ...{ logo: "", tvg: "" },
  });
  const about = film("1", "Marée (2001)");
  const all = [
    about,
    film("2", "Le Phare (1990)"),
    film("3", "Le Phare (1990) 4K"),
    film("4", "Aimé (1995)"),
    film("5", "Marée 3 (2009)", "Action"),
    film("6", "Marée 2 (2005)"),
    film("7", "مدينة (1990)"),
    film("8", "بيت (1990)"),
    film("9", "Ailleurs (1990)", "Action"),
    film("10", "Marée (2001) VOSTFR"),
    { ...film("11", "Série (1990)"), type: "serie" as const },
    film("12", "Дюна 2"),
    film("13", "Брат 2"),
  ];
  // The list is made by a generator in steps, and only its return value holds the result, so it is
  // run to the end.
  const run = alsoList(about, all, (c) => (c.id === "4" ? 1 : 0));
  let step = run.next();
  while (!step.done) step = run.next();
  // The saga leads in its order, even from another category, then the liked 4, then the rest of «
  // Drame ». Left out are 3 and 10 as further versions of 2 and 1, the series 11, and 9 from
  // another category. Titles in Arabic or Cyrillic stay apart, though 7 and 8 share a year and 12
  // and 13 a number.
  expect(step.value.list.map((c) => c.id)).toEqual(["6", "5", "4", "2", "7", "8", "12", "13"]);
  expect([...step.value.saga]).toEqual(["6", "5"]);
});

test("an opinion is kept, and the one held isn't taken back by saying it again", async () => {
  const film = D.film[0]!;
  const again = vi.fn();
  // With this set the sheet also offers « Autre chose », second in the row.
  C.supNext = again;
  details(film);
  expect(buttons().slice(0, 5)).toEqual(["Lecture", "Autre chose", "Favoris", "Plus tard", "Avis"]);
  const say = async (...keys: string[]) => {
    press("ok");
    await vi.waitUntil(() => depth() === 3);
    press(...keys, "ok");
    await vi.waitUntil(() => depth() === 2);
    await Promise.resolve();
    return [likeOf(film), selected()];
  };
  press("right", "right", "right", "right");
  expect(await say()).toEqual([1, "J'aime"]);
  expect(await say()).toEqual([1, "J'aime"]);
  expect(await say("down")).toEqual([-1, "Pas pour moi"]);
  // The menu opens on the opinion held: one down from « J'aime » is « Pas pour moi », and one down
  // from there takes the opinion back.
  expect(await say("down")).toEqual([0, "Avis"]);
  press("left", "left", "left", "ok");
  await vi.waitFor(() => expect(again).toHaveBeenCalledOnce());
  // Asking for something else closes the sheet and clears the callback, so a sheet opened later
  // doesn't offer it.
  expect([depth(), C.supNext]).toEqual([1, null]);
});
