/*
 * Tests the list of channels and posters on the real page, with its layout, focus and styles. A
 * test fills the catalogue with `show`, acts through buttons, keys or menus, and reads the result
 * from the page. All tests share one page and the state in `S` and `st`, so each starts from a
 * reset, and what that doesn't cover is put back by the test itself. After a direct change of
 * state, `tell` says what changed and `drawNow` draws it without waiting.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { answer, click, desktop, item, press, reset, show, texts } from "../../../test/desktop";
import { read } from "../../../test/read";
import { holdGuide } from "../../common/guide/programmes";
import { drawNow, tell } from "../changes";
import { getLog } from "../player";
import { addHist, S, setOpt, setPos } from "../store";
import type { CatalogItem } from "../types/catalog";
import { $, $$ } from "../util";
import { toggleFav } from "./favs";
import { note } from "./images";
import { itemMenu } from "./menus/item";
import { revealItem, shownPart } from "./rows";
import { st } from "./state";

/* The list: what it holds, how its items look, and what can be done with them. */

const NOW = Date.now();
/**
 * The address follows from the id, which lets a test set a playing position in `S.pos` under a
 * known key. `more` comes last and may replace any of it.
 */
const film = (id: string, name: string, more: Partial<CatalogItem> = {}) =>
  item(id, name, { type: "film", group: "Films", url: `http://tv.example/${id}`, ...more });

beforeAll(desktop);
beforeEach(() => {
  onAir();
  reset({ srcs: [{ id: "a", kind: "xt", name: "", at: 1, on: true }] });
  $("#chs")!.scrollTop = 0;
});

/** The guide has this programme for the channel "x1", and nothing else. Times in seconds from now. */
function onAir(p?: { s: number; e: number; t: string }): void {
  // Counted from the moment of the call and not from `NOW`, so a slow run doesn't shift the
  // programme.
  const at = (s: number) => Date.now() + s * 1000;
  holdGuide({ E: p ? { x1: [{ t: p.t, s: at(p.s), e: at(p.e) }] } : {}, N: {}, I: {} });
}
/**
 * Reads what is drawn, without title lines. In a long list that is a part of the items.
 */
const names = () => $$("#chs .c .t > b").map((b) => b.textContent);
/**
 * The row must be drawn: in a long list, `revealItem` has to come first.
 */
const rowOf = (id: string) => $(`#chs [data-id="${id}"]`)!;
const menu = () => $$(".pop button").map(read);

test("a long list keeps a few screens of rows, of one height, and finds any of them", async () => {
  // Every fiftieth is a title line, which makes 6 among the first 300. 1777 leaves 27 when divided
  // by 50, so it is an ordinary row.
  const many = Array.from({ length: 2000 }, (_, i) =>
    item(`x${i}`, i % 50 ? `Chaîne n${i}` : `### ${i} ###`),
  );
  show(many.slice(0, 300));
  // A list of 300 ends up in the page whole, title lines included, though not at once. That is
  // what the 2000 below are held against.
  await vi.waitFor(() => expect($$("#chs > .c, #chs > .csep")).toHaveLength(300));
  show(many);
  expect($$("#chs > .c").length).toBeLessThan(100);
  revealItem(many[1777]!);
  const box = rowOf("x1777").getBoundingClientRect();
  const list = $("#chs")!.getBoundingClientRect();
  expect(box.top).toBeGreaterThanOrEqual(list.top);
  // One pixel of tolerance, since rows may end on a fraction.
  expect(box.bottom).toBeLessThanOrEqual(list.bottom + 1);
  const { top, origin } = shownPart()!;
  // The row's distance from the top of the content, measured on the page, has to match what the
  // list reckons, to within half a pixel.
  expect(box.top - list.top + $("#chs")!.scrollTop).toBeCloseTo(origin + top(1777), 0);
});

test("posters find their place after the window changed while a short list was shown", async () => {
  const films = Array.from({ length: 900 }, (_, i) => film(`v${i}`, `Film n${i}`));
  show([...films, item("x1", "Un")]);
  const el = $("#chs")!;
  press("Films");
  press("Chaînes");
  // The width changes while the posters are out of sight, so any row length measured for them
  // before no longer holds.
  el.style.maxWidth = "300px";
  await vi.waitFor(() => expect(el.clientWidth).toBeLessThanOrEqual(300));
  // A timeout set within a frame runs after that frame's layout, so observers of the size have had
  // their turn.
  await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  press("Films");
  revealItem(films[800]!);
  const { top, origin } = shownPart()!;
  const at = rowOf("v800").getBoundingClientRect().top - el.getBoundingClientRect().top + el.scrollTop;
  // Put back before the check, so that a failure doesn't leave the list narrow for the tests that
  // follow.
  el.style.maxWidth = "";
  expect(at).toBeCloseTo(origin + top(800), 0);
});

// By name, case and accents don't count and numbers go by value, so 9 precedes 10. "Arte" and
// "arté" are equal there and keep their given order, even from Z to A. By date, 7 comes before the
// two with 5, which go by name, as do those without a date at the end.
test.each([
  ["o", ["Zoé", "Été 10", "ete 9", "Arte", "arté"]],
  ["a", ["Arte", "arté", "ete 9", "Été 10", "Zoé"]],
  ["z", ["Zoé", "Été 10", "ete 9", "Arte", "arté"]],
  ["n", ["ete 9", "Arte", "Zoé", "arté", "Été 10"]],
] as const)("order %s", (sort, order) => {
  S.sort = sort;
  show([
    item("x1", "Zoé", { added: 5 }),
    item("x2", "Été 10"),
    item("x3", "ete 9", { added: 7 }),
    item("x4", "Arte", { added: 5 }),
    item("x5", "arté"),
    item("x6", "### AUTRES ###", { added: 9 }),
  ]);
  expect(names()).toEqual(order);
  // A title line belongs to the items after it in the given order, so it is dropped from any
  // sorted list, even with the latest date of all.
  expect(texts("#chs .csep")).toEqual(sort === "o" ? ["AUTRES"] : []);
});

test("hidden categories leave the whole list only, and favourites keep the user's order", () => {
  S.hg = ["live|Sport"];
  S.fav = ["x3", "x1"];
  S.lists = [{ id: "l1", name: "Soir", ids: ["x2"] }];
  const items = [item("x1", "Un"), item("x2", "Deux", { group: "Sport" }), item("x3", "Trois")];
  show(items);
  expect(names()).toEqual(["Un", "Trois"]);
  show(items, { grp: "Sport" });
  // Opened by itself, the hidden category still shows its channel.
  expect(names()).toEqual(["Deux"]);
  show(items, { tab: "fav", grp: "*" });
  // First the favourites in the user's order, then the item of the list "Soir", which appears
  // although its category is hidden.
  expect(names()).toEqual(["Trois", "Un", "Deux"]);
  S.fav = ["x3", "gone", "x1"];
  show(items, { tab: "fav", grp: "*" });
  // Three in all, two favourites and one in "Soir": "gone" has no item in the catalogue and isn't
  // counted.
  expect(texts("#gl small").slice(0, 3)).toEqual(["3", "2", "1"]);

  // Chosen or watched elsewhere meanwhile.
  S.fav = ["x1"];
  tell("fav");
  drawNow();
  expect(names()).toEqual(["Un", "Deux"]);
  S.hist = [{ id: "x1", at: 1 }];
  show(items, { grp: "@recent" });
  addHist({ id: "x3" });
  tell("view");
  drawNow();
  // The item watched last comes first, without the list being opened again.
  expect(names()).toEqual(["Trois", "Un"]);
});

test("the search counts what it finds and keeps capitals aside", () => {
  const title = item("x4", "### CANAL ###");
  show([title, item("x1", "Canal Info"), item("x2", "Le canal"), item("x3", "Autre")], { q: " CANAL " });
  // The title line holds the word too, but is neither listed nor counted. The spaces around the
  // search are dropped.
  expect(names()).toEqual(["Canal Info", "Le canal"]);
  expect(read($(".lhn"))).toBe("« CANAL » : 2 chaînes");
  show([title, item("x1", "Spider-Man"), item("x2", "Été")], { q: "spider man" });
  // A space in the search finds the hyphen in the name; further down, "ete" finds "Été".
  expect(names()).toEqual(["Spider-Man"]);
  show(S.ch, { q: "ete" });
  expect(names()).toEqual(["Été"]);
  show(S.ch, { q: "zzz" });
  expect($(".empty b")!.textContent).toBe("Aucun résultat");
  S.fav = ["x1"];
  show(S.ch, { tab: "fav", q: "zzz" });
  expect($(".empty b")!.textContent).toBe("Aucun résultat");
});

test("a search leads out of a category that has nothing, and to what the guide has instead", async () => {
  // "Un" exists, but outside the category shown, so the list is empty and offers to search
  // everywhere.
  show([item("x1", "Un", { tvg: "x1" }), item("x2", "Deux", { group: "Sport" })], { grp: "Sport", q: "un" });
  expect($(".empty b")!.textContent).toBe("Aucun résultat");
  press("Chercher partout");
  await vi.waitFor(() => expect(texts("#dPal[open] .pr > b")[0]).toBe("Un"));
  // The rest of the test works in the page behind this dialog.
  $<HTMLDialogElement>("#dPal")!.close();
  show(S.ch, { grp: "*", q: "" });
  onAir({ s: -60, e: 60, t: "Le journal" });
  await userEvent.fill($("#q")!, "journal");
  await vi.waitFor(() => expect($(".empty b")!.textContent).toBe("Aucune chaîne à ce nom"));
  // No channel is called "journal", but a programme running on "x1" is, and it is offered below
  // the message.
  expect(texts("#qprog b")).toEqual(["Le journal"]);
  await userEvent.clear($("#q")!);
  await vi.waitFor(() => expect(names()).toHaveLength(2));
});

test("a programme's line and bar follow the clock without a redraw", () => {
  show([item("x1", "Un", { tvg: "x1" }), item("x2", "Deux")]);
  const row = rowOf("x1");
  // Stands for the clock's tick: it announces the minute and draws at once.
  const minute = () => {
    tell("minute");
    drawNow();
  };
  onAir({ s: -1800, e: 5400, t: "Le <journal>" });
  minute();
  // The very same element: the row is updated in place and not replaced.
  expect(rowOf("x1")).toBe(row);
  expect($("small", row)!.textContent).toBe("Le <journal>");
  // It began 1800 seconds ago and ends in 5400, so 1800 of 7200 seconds have run: 25%.
  expect($<HTMLElement>(".bar i", row)!.style.width).toBe("25%");
  const line = $("small", row)!;
  // A programme's title is kept from the browser's translation. Once the app's own words "Hors
  // service" stand in the line, it may be translated.
  expect(line.translate).toBe(false);
  S.dead = { x1: Date.now() + 1000 };
  minute();
  expect([read(line), line.translate]).toEqual(["Hors service · Le <journal>", true]);
  S.dead = {};
  onAir();
  minute();
  expect($(".bar", row)).toBeNull();
  // Without a programme the bar goes and the line falls back to another text.
  expect(read(line)).toBe("Infos");
});

test("quick filters are chips that go out when pressed again", () => {
  const items = [film("v1", "Alpha (2021)"), film("v2", "Beta 4K (2009)")];
  show(items, { tab: "film" });
  press("4K");
  expect(names()).toEqual(["Beta 4K (2009)"]);
  expect(texts(".lchip.on")).toEqual(["4K"]);
  press("4K");
  // The filter returns to null and not to an empty object.
  expect([names().length, S.flt]).toEqual([2, null]);
  // One that leaves nothing can still be taken back.
  press("VOSTFR");
  expect(names()).toEqual([]);
  expect($(".empty p")!.textContent).toBe("Changez ou retirez le filtre.");
  press("Effacer");
  expect(names()).toHaveLength(2);
});

test("the menu of the filters changes one part and leaves the others", () => {
  show([film("v1", "Alpha (2021)"), film("v2", "Beta 4K (2021)")], { tab: "film" });
  const choose = (text: string) => {
    click("#bFlt");
    press(text, $(".pop")!);
  };
  choose("2020 et après");
  choose("4K");
  // Both films are from 2021, so the year alone would keep them; "4K" then leaves one. The button
  // counts the parts of the filter, not the films.
  expect([names(), S.flt, $("#bFltL")!.textContent]).toEqual([
    ["Beta 4K (2021)"],
    { year: "2020+", q: "4K" },
    "Filtres (2)",
  ]);
  choose("Tout effacer");
  expect([names().length, S.flt]).toEqual([2, null]);
});

test("a phone always has a way to the categories", () => {
  // The class is set by hand in place of a small window, and removed at the end because the page
  // is shared.
  document.body.classList.add("narrow");
  S.hist = [{ id: "x1", at: NOW }];
  const way = () => read($("#lCat"));
  show([item("x1", "Un")], { grp: "@recent" });
  // What was watched has its own order, so the button for sorting is absent there.
  expect([way(), $("#lSort")]).toEqual(["Récemment regardé", null]);
  show(S.ch, { grp: "FR| VIDE" });
  // A category without any item still gives the button its label, here without the prefix and the
  // capitals.
  expect([way(), names()]).toEqual(["Vide", []]);
  document.body.classList.remove("narrow");
});

test("a poster tells how far a film was seen, and what it is worth", () => {
  const at = (t: number) => ({ t, d: 6000, at: 1 });
  // Of 6000 seconds, 5580 are 93%, which counts as seen, while 3000 are half and give a bar at
  // 50%.
  S.pos = { "http://tv.example/v1": at(5580), "http://tv.example/v2": at(3000) };
  show([film("v1", "Un", { rating: 75 }), film("v2", "Deux")], { tab: "film" });
  expect($(".vu", rowOf("v1"))!.textContent).toBe("Vu");
  // The rating of 75 is shown out of ten, and 6000 seconds are 100 minutes, so 1 h 40.
  expect(read($(".pm", rowOf("v1")))).toBe("★ 7,5 · 1 h 40");
  expect($<HTMLElement>(".pb i", rowOf("v2"))!.style.width).toBe("50%");
  setPos("http://tv.example/v2", 5900, 6000);
  tell("playing");
  drawNow();
  // At 5900 of 6000 seconds the mark takes the place of the bar: one text is found for both
  // selectors.
  expect(texts(`#chs [data-id="v2"] :is(.vu, .pb)`)).toEqual(["Vu"]);
});

test("an item has its icons once the pointer or the keyboard is on it", async () => {
  show([film("v1", "Un"), film("v2", "Deux"), film("v3", "Trois")], { tab: "film" });
  const icons = () => $$("#chs .c").map((c) => $$(":is(.star, .pl) > svg", c).length);
  await userEvent.hover(rowOf("v1"));
  rowOf("v2").focus();
  // Two icons each for the row under the pointer and the one with the focus, none for the third.
  expect(icons()).toEqual([2, 2, 0]);
  toggleFav("v3");
  drawNow();
  // A favourite shows its star without pointer or focus.
  expect($(".star.f > svg", rowOf("v3"))).not.toBeNull();
});

test("a press plays; in edit mode it ticks, once for a key that became a click", async () => {
  show([item("x1", "Un"), item("x2", "### LIGNE ###")]);
  click(rowOf("x1"));
  await vi.waitFor(() => expect(st.cur?.id).toBe("x1"));
  expect($$(".csep")).toHaveLength(1);
  press("Éditer");
  // In edit mode a title line becomes an ordinary row, so that it can be ticked like "x2" below.
  expect($$(".csep")).toHaveLength(0);
  const enter = () => new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  rowOf("x2").dispatchEvent(enter());
  expect([...st.selC]).toEqual(["x2"]);
  const taken = enter();
  // A key press already handled elsewhere arrives like this. Were it counted again, it would take
  // the tick off "x2".
  taken.preventDefault();
  rowOf("x2").dispatchEvent(taken);
  expect([...st.selC]).toEqual(["x2"]);
  // Ticking leaves the playing channel as it was.
  expect(st.cur?.id).toBe("x1");
});

test("an item is given a name, and its own back", async () => {
  show([item("x1", "Un")]);
  const open = () =>
    rowOf("x1").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  open();
  press("Renommer…");
  await answer("  ");
  // A name of nothing but spaces is no name, and the old one stays.
  expect(names()).toEqual(["Un"]);
  open();
  press("Renommer…");
  await answer();
  // Confirming the proposed name unchanged stores no new name, so the menu has none to take back
  // either.
  expect(S.ren).toEqual({});
  open();
  expect(menu()).not.toContain("Rétablir le nom d'origine");
  press("Renommer…");
  await answer("Une <b>chaîne</b>");
  // Markup in a name comes out as plain text.
  expect(names()).toEqual(["Une <b>chaîne</b>"]);
  open();
  press("Rétablir le nom d'origine");
  expect(names()).toEqual(["Un"]);
});

test("what is deleted or hidden is what its row stands for", async () => {
  const ask = (id: string, act: string) => {
    itemMenu(S.ch.find((c) => c.id === id)!, { x: 0, y: 0 });
    press(act, $(".pop")!);
  };
  // Versions of one channel share a single row, so an action on that row can concern several
  // items.
  Object.assign(S.o, { merge: "hide" });
  const versions = ["4K", "FHD", "HD"].map((q) => item(q, `TF1 ${q}`));
  show([...versions, item("far", "TF1 SD", { group: "Loin" }), item("x1", "Un")]);
  S.hg = ["live|Loin"];
  tell("catalogue");
  // Behind the lock nothing is offered.
  const offered = () => {
    itemMenu(S.ch[0]!, { x: 0, y: 0 });
    return /Choisir la version \(\d\)/.exec(read($(".pop"))!)?.[0];
  };
  // The version in the hidden category "Loin" is still offered: three here and one there. With
  // that category locked, three remain.
  expect(offered()).toBe("Choisir la version (4)");
  Object.assign(S, { lock: ["Loin"], pin: "a:b" });
  tell("catalogue");
  expect(offered()).toBe("Choisir la version (3)");
  Object.assign(S, { lock: [], pin: "" });
  tell("catalogue");
  ask("4K", "Supprimer");
  expect(read($("#askM")!)).toBe("Supprimer « TF1 4K » (3 versions) ?");
  await answer();
  await vi.waitFor(() => expect(names()).toEqual(["Un"]));
  // Deleting takes the three versions the question named; the one in the hidden category stays in
  // the catalogue.
  expect(S.ch.map((c) => c.id)).toEqual(["far", "x1"]);

  // The same channel twice, for a user who wants to see every version.
  Object.assign(S.o, { merge: "show" });
  // "a" and "b" share name and guide channel. "c" has the same guide channel but another name, so
  // it isn't a copy of them.
  show(["a", "b", "c"].map((id) => item(id, id < "c" ? "Deux" : "Trois", { tvg: "two" })));
  ask("a", "Masquer");
  drawNow();
  expect([names(), texts("#toasts span")]).toEqual([
    ["Trois"],
    ["« Deux » existe en 2 exemplaires : tous sont masqués"],
  ]);
  press("Supprimer seulement celui-ci");
  await vi.waitFor(() => expect(names()).toEqual(["Deux", "Trois"]));
  // The button in the message undoes the hiding and deletes "a" alone: "b" is back in the list and
  // no hidden key remains.
  expect([S.ch.map((c) => c.id), S.hidK]).toEqual([["b", "c"], []]);
});

test("what is on can start over once it has run for a minute, where the past is kept", () => {
  show([item("x1", "Un", { arch: 1, tvg: "x1" }), item("x2", "Deux", { tvg: "x1" })]);
  const start = "Regarder depuis le début · Film";
  const offers = (id: string, since: number) => {
    onAir({ s: -since, e: 20, t: "Film" });
    itemMenu(st.byId.get(id)!, { x: 0, y: 0 });
    // The 20 seconds left are shown as a whole minute.
    expect(read($(".pop .hdr"))).toBe("En cours : Film · encore 1 min");
    return menu().includes(start);
  };
  // 90 seconds are enough and 30 are not. "x2" shows the same programme but has no archive, so
  // nothing is offered.
  expect([offers("x1", 90), offers("x1", 30), offers("x2", 90)]).toEqual([true, false, false]);
});

test("a tie to the guide can be taken back where the channel's name finds nothing there", async () => {
  show([item("a", "Un"), item("b", "Deux")]);
  onAir({ s: -60, e: 60, t: "Film" });
  S.epgMap = { b: "x1" };
  const tie = async (id: string) => {
    itemMenu(st.byId.get(id)!, { x: 0, y: 0 });
    press("Associer au guide…", $(".pop")!);
    await answer();
    return menu();
  };
  // Neither name finds anything in the guide. "a" has no tie and gets no choice at all; "b" is
  // offered its present tie and the way to remove it.
  expect([await tie("a"), await tie("b")]).toEqual([[], ["Deux · Film", "Retirer l'association"]]);
  // A second Enter changes nothing.
  expect(read(document.activeElement)).toBe("Deux · Film");
  press("Retirer l'association");
  expect(S.epgMap).toEqual({});
});

test("a picture that fails leaves its place to the name", async () => {
  show([film("v1", "Perdu", { logo: "/nowhere.png" })], { tab: "film" });
  // The failure arrives later than the drawing, hence the wait. The style is checked as well,
  // because the class alone doesn't prove that the initials are seen.
  await vi.waitFor(() => expect($(".po", rowOf("v1"))!.className).toContain("noimg"));
  expect(getComputedStyle($(".po .ini", rowOf("v1"))!).display).not.toBe("none");
});

test("errors are noted without secrets, and not for ever", () => {
  const noted = () => getLog().filter((line) => line.m.startsWith("Erreur"));
  // The long filler puts the address late in the line: its beginning may stay, but the user name
  // in its path must not.
  note(`${"a".repeat(280)} http://tv.example/live/jean/secret/1.ts`);
  expect(noted()[0]!.m).toMatch(/^Erreur : a{280} http/);
  expect(noted()[0]!.m).not.toContain("jean");
  for (let i = 0; i < 60; i++) note(`encore ${i}`);
  // Of 61 errors noted in this test, 40 are kept.
  expect(noted()).toHaveLength(40);
});

test("tabs are drawn again only when they change", () => {
  show([item("x1", "Un", { group: "Radios" })]);
  const first = $("#tabs button");
  show(S.ch);
  // The same element as before, so drawing an equal set of tabs left them alone.
  expect($("#tabs button")).toBe(first);
  // A group of radios doesn't bring the tab by itself: the option has to be on.
  expect(texts("#tabs button")).not.toContain("Radio");
  void setOpt("radioTab", true);
  press("Radio");
  expect(names()).toEqual(["Un"]);
  // One that is no longer offered gives way to the channels.
  void setOpt("radioTab", false);
  drawNow();
  expect([$("#tabs .on")!.textContent, st.tab]).toEqual(["Chaînes", "live"]);
});

test("arrow keys go from row to row, over title lines, and along the posters", async () => {
  const to = async (key: string) => {
    await userEvent.keyboard(`{${key}}`);
    return document.activeElement?.getAttribute("data-id");
  };
  show([item("x1", "Un"), item("x2", "### LIGNE ###"), item("x3", "Trois")]);
  rowOf("x1").focus();
  // Down skips the title line to "x3", then stays there as the last row; up skips the line again.
  expect([await to("ArrowDown"), await to("ArrowDown"), await to("ArrowUp")]).toEqual(["x3", "x3", "x1"]);
  show(
    Array.from({ length: 30 }, (_, i) => film(`v${i}`, `Film ${i}`)),
    { tab: "film" },
  );
  // The computed style lists one width per column, so their number is whatever fits the window.
  // With 6 columns, right and then down lead from "v0" over "v1" to "v7".
  const columns = getComputedStyle($("#chs")!).gridTemplateColumns.split(" ").length;
  rowOf("v0").focus();
  expect([await to("ArrowRight"), await to("ArrowDown")]).toEqual(["v1", `v${columns + 1}`]);
});
