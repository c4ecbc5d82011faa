/*
 * Tests the pages of the television in a real document with the real style sheet, mostly through
 * the keys that a remote would send. Each test fills the shared state S, calls reindex so that the
 * catalogue in D follows, opens a page and reads what is drawn or which mock of C was called.
 * After a later change of S the test calls refresh itself, as nothing here does it for the page.
 * Some effects come after a delay, when a category follows the selection or a long list is sorted,
 * and are waited for.
 */
import "../css/tv.css";
import { beforeEach, expect, inject, test, vi } from "vitest";
import { choose, entries } from "../../test/choose";
import { read } from "../../test/read";
import { shell } from "../../test/tvshell";
import { hear, tell } from "../js/changes";
import { setOpts } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import { draw, html } from "../js/util";
import { changePoster, hueOf, posterCard } from "./cards";
import { C } from "./ctx";
import { D, opt, reindex, S } from "./data";
import { installMenus } from "./main/menus";
import { Live, type Page } from "./pages";
import { Favs } from "./pages/favs";
import { GuidePage } from "./pages/guide";
import { Search } from "./pages/search";
import { Vod } from "./pages/vod";
import { $, $$, back, el, isFast, Menu, popLayer, setBase } from "./ui";

const item = (id: string, type: "live" | "film" | "serie", name: string, group: string): CatalogItem => ({
  id,
  type,
  name,
  group,
  logo: "",
  tvg: "",
  url: `http://tv.test/${id}`,
});
const channels = (names: string[], group = "Infos") =>
  names.map((name, i) => item(`${group}${i}`, "live", name, group));
const film = (i: number, name: string, group = "Films") => item(`v${group}${i}`, "film", name, group);

/**
 * The keys go out in one run with no pause between them, so no timer can fire before the last one
 * is handled.
 */
const key = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const shownNames = (page: Page, zone: string) => $$(`${zone} .track b`, page.el).map((b) => b.textContent);
const selected = (page: Page, zone: string) => read($(`${zone} .f b`, page.el));

/**
 * The page is in the document and is the base before it is entered, so that keys sent right after
 * reach it.
 */
function open<P extends Page>(page: P): P {
  page.attach(new Menu($("#rail")!));
  page.el.classList.add("vis");
  $("#view")!.append(page.el);
  page.dirty = true;
  setBase(page);
  page.enter();
  return page;
}

// S, S.o and C outlive a test, so what one test changes is put back here before the next.
beforeEach(() => {
  popLayer();
  draw(
    document.body,
    html`<div id="view"></div><nav id="rail"><b class="it">Direct</b></nav><div id="layers"></div>
      <div id="toast"></div>`,
  );
  // A fixed size, so that what is in view doesn't depend on the window that the tests run in.
  document.body.style.cssText = "width:1920px;height:1080px";
  const srcs = [{ id: "a", kind: "m3u", name: "Test", at: 0 }];
  Object.assign(S, { srcs, ch: [], fav: [], tvh: [], pos: {}, ren: {}, lists: [], flt: null, sort: "o" });
  Object.assign(S.o, { merge: "off", mergeVod: false, liveSort: undefined, tvLiveGrid: undefined });
  // The mocks come after `shell` and replace its functions of the same name.
  Object.assign(C, shell, {
    go: vi.fn(),
    details: vi.fn(),
    playLive: vi.fn(),
    preview: vi.fn(),
    previewStop: vi.fn(),
    previewHold: vi.fn(),
  });
  installMenus();
});

test("colours of names, and what a poster tells of the film", () => {
  expect(hueOf("TF1")).toBe(hueOf("TF1"));
  expect([hueOf(undefined), hueOf("é😀") < 360]).toEqual([0, true]);

  // Gives the mark of a watched title, the width of its progress bar and the small text below the
  // name.
  const card = (watched: number, rating: unknown, o = {}) => {
    const c = { ...film(1, "<b>Dune</b> (2021)"), rating: rating as number };
    // With a length of 100, `watched` is also the percentage.
    S.pos = { [c.url!]: { t: watched, d: 100, at: Date.now() } };
    const text = el(posterCard(c, o));
    return [!!$(".vu", text), $<HTMLElement>(".bar > i", text)?.style.width, $("small", text)?.textContent];
  };
  // At 93% the mark takes the place of the bar. A rating of 75 is read as out of a hundred and
  // shown as 7,5.
  expect(card(93, 75)).toEqual([true, undefined, "★ 7,5"]);
  // 8.25 lies midway between 8.2 and 8.3, so either rounding passes.
  expect(card(50, "8.25")).toEqual([false, "50%", expect.stringMatching(/^★ 8,[23]$/)]);
  // One percent is too little for a bar, and a rating that is no number shows nothing.
  expect(card(1, "N/A")).toEqual([false, undefined, undefined]);
  // Progress that is passed in gets its bar even at 95%, where a stored position of 93% gave the
  // mark.
  expect(card(0, 0, { pr: 0.95, sub: "S1 E2" })).toEqual([false, "95%", "S1 E2"]);
  // Tags in a name are text: no element may come of them inside the title.
  expect(el(posterCard(film(1, "<b>Dune</b>"))).querySelector(":scope > b > b")).toBeNull();
});

test("the channels of a category follow once the selection stops on it", async () => {
  S.ch = [...channels(["Info 1", "Info 2"]), ...channels(["Sport 1"], "Sport")];
  reindex();
  const live = open(new Live());
  expect(shownNames(live, ".cl")).toEqual(["Info 1", "Info 2", "Sport 1"]);
  expect(live.cur).toBe("chans");

  // From all channels, two steps down pass "Infos" and stop on "Sport".
  key("left", "down", "down");
  // Right after the keys the list still has all three channels, as it follows only when the
  // selection rests.
  expect(live.list).toHaveLength(3);
  await vi.waitFor(() => expect(shownNames(live, ".cl")).toEqual(["Sport 1"]));
  // The first OK enters the channels, the second plays. The list handed over is that of the
  // category, so zapping stays in it.
  key("ok", "ok");
  expect(C.playLive).toHaveBeenCalledWith(S.ch[2], [S.ch[2]]);
});

test("the place in a category that was entered at once is kept", async () => {
  S.ch = [...channels(["Info 1", "Info 2"]), ...channels(["Sport 1", "Sport 2", "Sport 3"], "Sport")];
  reindex();
  const live = open(new Live());
  // "right" enters the category before its delay is over, so its channels must be there at once.
  key("left", "down", "down", "right", "down");
  expect(selected(live, ".cl")).toBe("Sport 2");
  // Long enough for the delayed change of category to come. It must not send the selection back to
  // "Sport 1".
  await new Promise((done) => setTimeout(done, 250));
  expect(selected(live, ".cl")).toBe("Sport 2");
});

test("rows that come into view by steps tell the same as rows drawn anew, once the keys rest", async () => {
  // Channels 0, 3, 6 and so on have no logo, so a row that is used again must also be able to lose
  // its picture.
  S.ch = channels(Array.from({ length: 60 }, (_, i) => `Chaîne ${i}`)).map((c, i) =>
    i % 3 ? { ...c, logo: `http://tv.test/${i}.png` } : c,
  );
  S.fav = [S.ch[25]!.id, S.ch[40]!.id];
  reindex();
  const live = open(new Live());
  live.ch.reset(0);
  // What a viewer can tell of each row: text, logo box, picture and star. Sorted, because the
  // order of the elements may differ from that on screen when rows are used again.
  const rows = () =>
    $$(".cl .row", live.el)
      .map((row) => [
        row.textContent!.replace(/\s+/g, " "),
        $(".lg", row)!.className,
        $(".lg", row)!.getAttribute("style")!.replace(/[\s;]/g, ""),
        $("img", row)?.getAttribute("src"),
        !!$(".star", row),
      ])
      .sort();
  const logoOf = (row: Element) => /\d+(?=\.png)/.exec($("img", row)?.getAttribute("src") ?? "")?.[0];
  for (const [k, steps] of [
    ["down", 45],
    ["up", 20],
    ["pgdn", 2],
  ] as const) {
    key(...Array<string>(steps).fill(k));
    await vi.waitFor(() => {
      for (const row of $$(".cl .row", live.el)) {
        const n = /\d+/.exec($("b", row)!.textContent!)![0];
        // Channel 7 must show 7.png, while channel 9 has no picture at all. A logo left from
        // another channel fails here.
        expect(logoOf(row)).toBe(Number(n) % 3 ? n : undefined);
      }
    });
    // The comparison holds only at rest, so it waits until the keys no longer count as fast.
    await vi.waitFor(() => expect(isFast()).toBe(false));
    const stepped = rows();
    // Draws every row anew, as the measure for those that came by steps.
    live.ch.redraw();
    expect(stepped).toEqual(rows());
  }
});

test("a refresh keeps category, channel and place, and shows what is new", () => {
  S.ch = channels(Array.from({ length: 40 }, (_, i) => `Chaîne ${i}`));
  reindex();
  const live = open(new Live());
  for (let i = 0; i < 20; i++) key("down");
  const before = [selected(live, ".cl"), live.ch.off];
  // New objects with the same ids: the selection must find its channel by id, since both object
  // and name have changed.
  S.ch = S.ch.map((c) => ({ ...c, name: `${c.name} HD+` }));
  reindex();
  live.refresh();
  expect([selected(live, ".cl"), live.ch.off]).toEqual(["Chaîne 20 HD+", before[1]]);

  // It was hidden.
  S.ch = S.ch.filter((c) => c.name !== "Chaîne 20 HD+");
  reindex();
  live.refresh();
  expect([selected(live, ".cl"), live.ch.off]).toEqual(["Chaîne 21 HD+", before[1]]);

  // The channel has gone, and with it its category.
  S.ch = channels(["Autre"], "Ailleurs");
  reindex();
  live.refresh();
  expect([selected(live, ".cats"), selected(live, ".cl")]).toEqual(["Toutes les chaînes", "Autre"]);
  S.ch = [];
  reindex();
  live.refresh();
  expect($(".pempty", live.el)?.textContent).toContain("Aucune chaîne ici");
});

test("channels in the order chosen, also when favourites change without changing in number", async () => {
  S.ch = channels(["TF1", "Arte", "M6", "C8"]);
  S.ch[0]!.num = 12;
  S.ch[2]!.num = 3;
  S.fav = [S.ch[0]!.id, S.ch[1]!.id];
  Object.assign(S.o, { liveSort: "a" });
  reindex();
  const live = open(new Live());
  expect(shownNames(live, ".cl")).toEqual(["Arte", "TF1"]);
  // Arte gives way to C8 and the number of favourites stays at two, so comparing lengths would
  // miss the change.
  S.fav = [S.ch[0]!.id, S.ch[3]!.id];
  live.refresh();
  expect(shownNames(live, ".cl")).toEqual(["C8", "TF1"]);

  // Leaves the channels for the categories, then goes up to the entry for the order, which stands
  // above them.
  key("left", "up");
  key("ok");
  await vi.waitFor(() => $(".dlg .it.f")!.textContent!.includes("A → Z"));
  key("down", "ok");
  await vi.waitFor(() => expect(shownNames(live, ".cl")).toEqual(["TF1", "C8"]));
  expect(selected(live, ".cats")).toBe("Tri : Z → A");
  // The category beside it stays, whatever is drawn anew.
  key("down", "down", "up", "up");
  live.refresh();
  expect([selected(live, ".cats"), shownNames(live, ".cl")]).toEqual(["Tri : Z → A", ["TF1", "C8"]]);
});

test("the live picture runs only while a channel has the selection and nothing covers it", async () => {
  S.ch = channels(["TF1", "Arte"]);
  reindex();
  const live = open(new Live());
  // Vitest numbers calls across all mocks, so the larger last number tells whether start or stop
  // came last. A mock that was never called counts as 0.
  const runs = () => {
    const [start, stop] = [C.preview, C.previewStop].map(
      (f) => vi.mocked(f).mock.invocationCallOrder.at(-1) ?? 0,
    );
    return start! > stop!;
  };
  expect(runs()).toBe(true);
  key("left");
  expect(runs()).toBe(false);
  key("right");
  expect(runs()).toBe(true);
  // A menu over the page holds the picture, and closing it must let the picture run again.
  key("menu");
  expect(C.previewHold).toHaveBeenLastCalledWith(true);
  back();
  expect(runs()).toBe(true);

  live.pvState("playing");
  expect($(".pvw", live.el)!.className).toBe("pvw ok");
  live.pvState("uhd");
  expect($(".pvw", live.el)!.textContent).toContain("Pas d'aperçu pour la 4K");
  // Back goes by stages: from the channels to the rail, then from the rail to the home page.
  back();
  expect(live.cur).toBe("rail");
  expect(document.body.classList.contains("railon")).toBe(true);
  back();
  expect(C.go).toHaveBeenCalledWith("home", false);
});

test("tiles take over selection and focus from the list", () => {
  S.ch = channels(["TF1", "Arte", "M6"]);
  reindex();
  const live = open(new Live());
  key("down");
  // Changes the layout while the page is open. `live.ch` must then be the grid, with Arte still
  // selected.
  Object.assign(S.o, { tvLiveGrid: true });
  live.refresh();
  expect([live.ch, live.ch.el.classList.contains("on")]).toEqual([live.chG, true]);
  expect(selected(live, ".cg")).toBe("Arte");
  key("right");
  expect(live.ch.i).toBe(1);
  key("left");
  expect(live.ch.i).toBe(0);
});

test("films by filter, genre and order", async () => {
  const names = ["Dune (2021)", "Alien (1979)", "Zodiac (2007)"];
  // Six films in two groups. Those in "HORREUR" have "bis" in their names, to tell the groups
  // apart.
  S.ch = [...names.map((n, i) => film(i, n)), ...names.map((n, i) => film(i, `${n} bis`, "HORREUR"))];
  reindex();
  const films = open(new Vod("film"));
  expect([films.cur, films.list.length]).toEqual(["grid", 6]);

  // Of the three years, 2021 alone passes, so one film of each group is left.
  S.flt = { year: "2020+" };
  films.refresh();
  expect(films.list.map((c) => c.name)).toEqual(["Dune (2021)", "Dune (2021) bis"]);
  expect(shownNames(films, ".cats")[0]).toBe("Filtres (1)");
  S.flt = { lang: "vo" };
  films.refresh();
  expect($(".pempty", films.el)?.textContent).toContain("Aucun titre avec ce filtre");

  S.flt = null;
  S.sort = "a";
  films.refresh();
  expect(films.list[0]!.name).toBe("Alien (1979)");
  // A genre without titles resolves to false and says so in a toast.
  expect(await films.setGenre("western")).toBe(false);
  expect(read($("#toast"))).toBe("Aucun titre trouvé pour « Western »");
  expect(await films.setGenre("horreur")).toBe(true);
  expect([selected(films, ".cats"), films.list.length, films.cur]).toEqual(["Genre : Horreur", 3, "grid"]);
  key("ok");
  // Sorted by name, the genre begins with "Alien (1979) bis", which is the fifth item of the
  // catalogue.
  expect(C.details).toHaveBeenCalledWith(S.ch[4]);

  // The last film goes and the others become new objects. The genre must show these and not the
  // ones it found before.
  S.ch = S.ch.slice(0, -1).map((c) => ({ ...c, url: `${c.url}?new` }));
  reindex();
  films.refresh();
  expect(films.list).toEqual([S.ch[4], S.ch[3]]);

  const told = vi.fn();
  hear("view", told);
  // The entry for the order, next after the filters. Its choice must be stored and told once to
  // those who hear "view".
  films.cats.i = 1;
  films.focus("cats");
  key("ok", "down", "ok");
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
  expect(S.sort).toBe("z");
});

test("a genre that was found late undoes no newer choice, and leaves the focus where the user is", async () => {
  S.ch = [film(1, "Dune"), film(2, "Alien")];
  reindex();
  // Keeps the function that ends each search, so the test decides which genre is found first.
  const found: Record<string, (list: CatalogItem[]) => void> = {};
  C.genreTitles = (genre) => new Promise((done) => (found[genre] = done));
  const films = open(new Vod("film"));
  const [slow, quick] = ["horreur", "action"].map((genre) => films.setGenre(genre));
  await vi.waitUntil(() => found["action"]);
  // The newer search ends first. The older one then resolves to false and doesn't take the place
  // of the newer.
  found["action"]!([S.ch[0]!]);
  found["horreur"]!([S.ch[1]!]);
  expect(await Promise.all([slow, quick])).toEqual([false, true]);
  expect(selected(films, ".cats")).toBe("Genre : Action");

  // He goes on in the grid, which he left for the filters.
  films.cats.i = films.G.findIndex((g) => g.id === "@all");
  films.focus("grid");
  films.cats.i = 0;
  const other = films.setGenre("drame");
  await vi.waitUntil(() => found["drame"]);
  // The user moves on in the grid while the search runs. Its result is then added to the
  // categories, but the grid stays as it is.
  key("right");
  found["drame"]!([S.ch[1]!]);
  await other;
  expect([films.showing, selected(films, ".grid")]).toEqual(["@all", "Alien"]);
  expect(films.G.map((g) => g.name)).toContain("Genre : Drame");

  films.focus("rail");
  // Here another page has been opened and its rail has the focus when the result arrives, which
  // must not take it away.
  const late = films.setGenre("western");
  const live = open(new Live());
  live.focus("rail");
  await vi.waitUntil(() => found["western"]);
  found["western"]!([S.ch[1]!]);
  expect([await late, $("#rail")!.classList.contains("on")]).toEqual([true, true]);
});

test("a long list is there at once, and in the order that was chosen soon after; the title that has the selection keeps it", async () => {
  // 4001 is prime, so steps of 1999 reach each number once, in mixed order. All have five digits,
  // so the order of the text is that of the numbers.
  S.ch = Array.from({ length: 4001 }, (_, i) => film(i, `Titre ${10_000 + ((i * 1999) % 4001)}`));
  S.sort = "z";
  reindex();
  const films = open(new Vod("film"));
  films.gr.i = 3;
  // Not sorted yet: index 3 gives 3 × 1999 = 5997, less 4001 is 1996, hence "Titre 11996".
  expect([films.list.length, films.list[3]!.name]).toEqual([4001, "Titre 11996"]);
  await vi.waitFor(() => expect(films.list[0]!.name).toBe("Titre 14000"));
  expect(films.list.map((c) => c.name)).toEqual(
    Array.from({ length: 4001 }, (_, i) => `Titre ${14_000 - i}`),
  );
  // After sorting, this title is at index 2004 instead of 3, so the selection has followed the
  // title and not the index.
  expect(selected(films, ".grid")).toBe("Titre 11996");

  S.ch = S.ch.filter((c) => c.name !== "Titre 14000");
  reindex();
  films.refresh();
  expect([films.list.length, films.list[0]!.name]).toEqual([4000, "Titre 13999"]);
});

test("posters passed on the way don't hold up those in view", async () => {
  // Keys of an earlier test may still count as fast, so this waits until they don't.
  await vi.waitFor(() => expect(isFast()).toBe(false));
  // One picture for all, with the film's number as its query, so that each address tells which
  // film asked for it.
  const logo = (i: number) => `${inject("provider").url}/image/1.png?${i}`;
  S.ch = Array.from({ length: 200 }, (_, i) => ({ ...film(i, `Film ${i}`), logo: logo(i) }));
  reindex();
  const films = open(new Vod("film"));
  films.gr.set(100);
  const asked = () => $$<HTMLImageElement>("img[src]", films.el).map((img) => img.src);
  expect(asked()).toContain(logo(100));
  films.gr.set(0);
  // Back at the top, no picture from further down may keep its `src`, or it would go on loading
  // ahead of those in view.
  expect(asked().filter((src) => Number(src.split("?")[1]) > 50)).toEqual([]);
});

test("a poster that shows another title keeps nothing of the one before", () => {
  const titles = [
    { ...film(0, "Aimé 4K"), logo: "/a.png" },
    { ...film(1, "Noté"), logo: "/b.png", rating: 7.5 },
    film(2, "Simple"),
  ] as const;
  const [loved, rated, plain] = titles;
  S.fav = [loved.id];
  // A cell made from nothing for the same title is the measure for the one that is changed.
  const made = (c: CatalogItem) => el(html`<div class="cell">${posterCard(c)}</div>`);
  const look = (cell: Element) => [
    read(cell),
    $("b", cell)!.classList.contains("one"),
    $$("img", cell).map((img) => img.getAttribute("src")),
    $(".po", cell)!.classList.contains("li"),
  ];
  const cell = made(loved);
  // One cell passes through all of them. The plain title follows both the loved and the rated one,
  // so a heart, picture or rating left behind would show.
  for (const c of [rated, plain, loved, plain, rated]) {
    changePoster(cell, c);
    expect(look(cell)).toEqual(look(made(c)));
  }
});

test("menus offer what the item and the device can do", async () => {
  const [tf1, arte] = channels(["TF1", "Arte"]);
  const dune = film(1, "Dune (2021)");
  S.ch = [tf1!, arte!, dune];
  reindex();
  setBase(open(new Live()));
  const entries = (c: CatalogItem) => {
    // Not awaited, as the menu is closed below without a choice. Layers that remain are removed,
    // so that the next call reads its own menu alone.
    void (c.type === "film" ? C.vodMenu(c) : C.liveMenu(c));
    const labels = $$(".dlg .it b").map((b) => b.textContent);
    back();
    for (const layer of $$(".dlg")) layer.remove();
    return labels;
  };
  expect(entries(tf1!)).toContain("Ajouter aux favoris");
  expect(entries(tf1!)).not.toContain("Enregistrer maintenant");
  S.fav = [tf1!.id];
  // A single favourite has no other place to go to, so moving it is offered from two on.
  expect(entries(tf1!)).not.toContain("Déplacer dans mes favoris…");
  S.fav = [tf1!.id, arte!.id];
  // One duplicate and the channel itself make the two versions in the label.
  tf1!._dups = [arte!];
  expect(entries(tf1!)).toEqual(
    expect.arrayContaining(["Retirer des favoris", "Déplacer dans mes favoris…", "Choisir la version (2)"]),
  );
  expect(entries(dune)).toContain("À voir plus tard");
  const after = vi.fn();
  void C.vodMenu(dune, after);
  key("down", "ok");
  await vi.waitFor(() => expect(after).toHaveBeenCalled());
  // The film was added in front of the two channels that were favourites already.
  expect(S.fav[0]).toBe(dune.id);
  expect(D.byId.get(dune.id)).toBe(dune);
});

test("a programme is followed no longer, nor a channel tied to the guide, whatever they are called", async () => {
  const [c] = channels(["Canal 1"]);
  S.ch = [c!];
  // The channel has no guide id of its own, so this entry alone ties it to the programmes set
  // below.
  S.epgMap = { [c!.id]: "rugby.tv" };
  void setOpts({ progFav: ["JT", "Rugby", "Galles", "Journal"] });
  reindex();
  open(new Live());
  // The second is too short to be announced.
  for (const [t, left] of [
    ["Rugby, France - Galles", ["JT", "Journal"]],
    ["JT", ["Journal"]],
  ] as const) {
    D.E = { "rugby.tv": [{ t, s: Date.now() - 1000, e: Date.now() + 3_600_000 }] };
    void C.liveMenu(c!);
    await choose(`Ne plus suivre «\u00a0${t}\u00a0»`);
    await vi.waitFor(() => expect(opt("progFav")).toEqual(left));
  }

  // Stands for the host's keyboard, and answers in a later turn, once the code that asked is
  // waiting for it.
  const prompt = (id: string) => setTimeout(() => globalThis.__andPrompt(id, "Canal 1"));
  vi.stubGlobal("VynAndroid", { prompt });
  void C.liveMenu(c!);
  await choose("Associer au guide…");
  await vi.waitUntil(() => entries().includes("Retirer l'association"));
  // A second OK changes nothing.
  expect(entries(".f")).toEqual(["Canal 1"]);
  await choose("Retirer l'association");
  await vi.waitFor(() => expect(S.epgMap).toEqual({}));
  vi.unstubAllGlobals();
});

test("the search answers with channels, titles, a genre and programmes, and remembers what was asked", async () => {
  // The guide id ties the channel to the programme below, and the name matches the search by
  // itself.
  const news = { ...item("n1", "live", "Comédie+", "Chaînes"), tvg: "n1" };
  S.ch = [news, film(1, "Une comédie (2020)"), film(2, "Vacances", "COMÉDIES"), film(3, "Dune")];
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0 }];
  S.o = { ...S.o, tvRecentQ: ["dune", "COMÉDIE"] };
  reindex();
  // It begins in an hour, so it is listed as to come and a reminder can be offered.
  const [s, e] = [Date.now() + 3_600_000, Date.now() + 7_200_000];
  D.E = { n1: [{ t: "La grande comédie", s, e }] };
  const page = open(new Search());
  const rows = () => $$(".rw h3", page.el).map((h) => read(h.firstChild));
  expect(rows()).toEqual(["Recherches récentes"]);

  key("down", "right", "ok");
  // Case doesn't matter: "COMÉDIE" finds a channel, a title, the group "COMÉDIES" and a programme.
  await vi.waitFor(() =>
    expect(rows()).toEqual(["Chaînes", "Films", "Genre : Comédie", "Programmes à venir"]),
  );
  // A search made again moves to the front and isn't listed twice.
  expect(opt("tvRecentQ")).toEqual(["COMÉDIE", "dune"]);
  key("ok");
  expect(C.playLive).toHaveBeenCalledWith(news, [news]);
  key("down", "down", "down", "ok");
  expect($$(".dlg .it b").map((b) => b.textContent)).toEqual(["Me le rappeler", "Regarder la chaîne"]);
  key("ok");
  await vi.waitFor(() => expect(read($("#toast"))).toContain("Rappel : « La grande comédie »"));

  // The selection was on a film: another search begins at its first row all the same.
  await page.find("dune");
  await page.find("comédie");
  key("ok");
  expect(C.playLive).toHaveBeenCalledTimes(2);
  await page.find("x");
  expect(read($(".pempty", page.el))).toContain("Aucun résultat pour « x »");
  await page.find("");
  // OK held on a recent search removes it from the list.
  key("down", "long");
  expect(opt("tvRecentQ")).toEqual(["dune"]);

  // The next viewer finds nothing of it.
  await page.find("dune");
  // Another profile begins with an empty list. The words and results on screen must go too, and
  // the refresh after it must not store the last search for the new viewer.
  void setOpts({ gProf: "p1", tvRecentQ: [] });
  tell("profile");
  expect([read($(".sbar", page.el)), rows()]).toEqual([expect.stringContaining("Chaîne, film, série…"), []]);
  page.refresh();
  expect([rows(), opt("tvRecentQ")]).toEqual([[], []]);
});

test("favourites and the programmes of one's own channels lead to what they show", async () => {
  const [tf1, arte, m6] = channels(["TF1", "Arte", "M6"]);
  S.ch = [tf1!, arte!, m6!, { ...film(1, "Dune"), logo: "http://tv.test/dune.jpg" }];
  S.fav = [arte!.id, S.ch[3]!.id, tf1!.id];
  // Ids that the catalogue lacks don't count: "Soirée" shows 1, and "Vide", with nothing left, has
  // no row.
  S.lists = [
    { id: "x", name: "Soirée", ids: [m6!.id, "gone"] },
    { id: "y", name: "Vide", ids: ["gone"] },
  ];
  reindex();
  const titles = (page: Page) => $$(".rw h3", page.el).map(read);
  const favs = open(new Favs());
  expect(titles(favs)).toEqual(["Chaînes2", "Films1", "Soirée1"]);
  // The film alone has a logo, so one picture is expected. It goes when the page is released and
  // is back after renew.
  const pictures = () => $$("img[src]", favs.el).length;
  await vi.waitUntil(pictures);
  favs.release();
  expect(pictures()).toBe(0);
  favs.renew();
  expect(pictures()).toBe(1);
  // The second channel of the row plays, with the favourites in their own order as its list.
  key("right", "ok");
  expect(C.playLive).toHaveBeenLastCalledWith(tf1, [arte, tf1]);

  // Only the date is faked: timers still run, so nothing that waits is held up.
  vi.useFakeTimers({ now: new Date("2026-12-24T19:00"), toFake: ["Date"] });
  // `from` is in hours from now and each programme lasts three: "Concert" runs from 18:00 to
  // 21:00, and "Film" from 21:00 to midnight.
  const show = (t: string, from: number) => ({
    t,
    s: Date.now() + from * 3_600_000,
    e: Date.now() + (from + 3) * 3_600_000,
  });
  D.E = { arte: [show("Concert", -1), show("Film", 2)], m6: [show("Jeu", -1)] };
  // The guide above is keyed by names in lower case, so the channels get these as their ids. M6 is
  // no favourite, so its "Jeu" must not appear.
  for (const c of S.ch) c.tvg = c.name.toLowerCase();
  const guide = open(new GuidePage());
  vi.useRealTimers();
  expect(titles(guide)).toEqual(["En ce moment sur vos chaînes1", "Ce soir à la TV1"]);
  expect($$(".rw b", guide.el).map((b) => b.textContent)).toEqual(["Concert", "Film"]);
  // OK held speaks of what is selected.
  const menu = () => {
    key("long");
    const title = $(".layer:last-child h2")!.textContent;
    back();
    return title;
  };
  // The evening again: in real time these programmes would be no longer, or not yet, what the page
  // shows.
  vi.useFakeTimers({ now: new Date("2026-12-24T19:00"), toFake: ["Date"] });
  key("down");
  expect(menu()).toBe("Arte");
  key("down");
  expect(menu()).toBe("Film");
  vi.useRealTimers();
});
