import "../../css/desktop.css";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { S } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Programme } from "../types/guide";
import { closePop } from "../ui";
import { $, $$, draw, html } from "../util";
import "./catalog";
import { ctx, provide } from "./ctx";
import "./favs";
import "./groups";
import { installImages, note } from "./images";
import { installItems } from "./items";
import "./list";
import "./look";
import { installRows } from "./rows";
import { chChanged, isLive, st, touch } from "./state";
import "./tabs";

const NOW = Date.now();
const on = new Map<string, Programme>();
const played: string[] = [];

const item = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name,
  logo: "",
  group: "Infos",
  tvg: "",
  url: `http://tv.example/${id}`,
  ...more,
});
const film = (id: string, name: string, more: Partial<CatalogItem> = {}) =>
  item(id, name, { type: "film", group: "Films", ...more });

beforeAll(() => {
  draw(
    document.body,
    html`<header id="top"><nav id="tabs"></nav><button id="bEdit"><span id="bEditL"></span></button>
        <button id="bSort"><span id="bSortL"></span></button><button id="bFlt"><span id="bFltL"></span></button></header>
      <main id="app"><aside id="groups"><div id="gl"></div></aside><section id="lists"><div id="chs"></div></section>
        <section id="view"><video id="v"></video></section></main>
      <div id="toasts"></div>
      <dialog id="dAsk"><form id="askF"><h2 id="askT"></h2><div id="askM"></div><input id="askI">
        <button type="button" id="askC"></button><button id="askO"></button></form></dialog>`,
  );
  provide({
    V: $<HTMLVideoElement>("#v")!,
    setTab(tab) {
      st.tab = tab;
      ctx.render();
    },
    play: async (c) => void played.push(c.id),
    nowOf: (c) => on.get(c.id) ?? null,
    nextOf: () => null,
    nextUp: () => null,
    subOf: (c, now) => now?.t ?? c.group,
    eo: () => 0,
    curUrl: () => undefined,
    isPlaying: () => false,
    isDeadCh: () => false,
    typingNumber: () => false,
    updVol() {},
    subStyle() {},
    syncPower() {},
    scrollBack() {},
    bar() {},
    log: (text) => void logged.push(text),
  });
  installRows();
  installItems();
  installImages();
});

const logged: string[] = [];

beforeEach(() => {
  closePop();
  on.clear();
  played.length = 0;
  Object.assign(S, { srcs: [{ id: "a", kind: "xt", name: "", at: 1, on: true }], hg: [], hidK: [], ord: [] });
  Object.assign(S, { fav: [], lists: [], hist: [], flt: null, sort: "o", gsort: "o", pos: {} });
  S.ren = Object.create(null);
  Object.assign(st, { tab: "live", grp: "*", q: "", edit: false, cur: null });
  st.selC.clear();
  $("#chs")!.scrollTop = 0;
});

function show(items: CatalogItem[], change: Partial<typeof st> = {}): void {
  S.ch = items;
  Object.assign(st, change);
  chChanged();
  touch();
  ctx.render();
}
const names = () => $$("#chs .c .t > b").map((b) => b.textContent);
const rowOf = (id: string) => $(`#chs [data-id="${id}"]`)!;
const menu = () => $$(".pop button").map((b) => b.textContent);
const press = (text: string) =>
  $$(".pop button")
    .find((b) => b.textContent === text)!
    .click();
async function answer(text?: string) {
  await vi.waitFor(() => expect($("#dAsk")!.matches("[open]")).toBe(true));
  if (text !== undefined) $<HTMLInputElement>("#askI")!.value = text;
  const closed = new Promise((done) => $("#dAsk")!.addEventListener("close", done, { once: true }));
  $("#askO")!.click();
  await closed;
  await new Promise((done) => setTimeout(done));
}

test("a long list keeps a few screens of rows, of one height, and finds any of them", async () => {
  const many = Array.from({ length: 2000 }, (_, i) =>
    item(`x${i}`, i % 50 ? `Chaîne n${i}` : `### ${i} ###`),
  );
  show(many.slice(0, 300));
  await vi.waitFor(() => expect($$("#chs > .c, #chs > .csep")).toHaveLength(300));
  show(many);
  expect($$("#chs > .c").length).toBeLessThan(100);
  ctx.revealItem(many[1777]!);
  const box = rowOf("x1777").getBoundingClientRect();
  const list = $("#chs")!.getBoundingClientRect();
  expect(box.top).toBeGreaterThanOrEqual(list.top);
  expect(box.bottom).toBeLessThanOrEqual(list.bottom + 1);
  const { top, origin } = ctx.vw!;
  expect(box.top - list.top + $("#chs")!.scrollTop).toBeCloseTo(origin + top(1777), 0);
});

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
  ]);
  expect(names()).toEqual(order);
});

test("hidden categories leave the whole list only, and favourites keep the user's order", () => {
  S.hg = ["live|Sport"];
  S.fav = ["x3", "x1"];
  S.lists = [{ id: "l1", name: "Soir", ids: ["x2"] }];
  const items = [item("x1", "Un"), item("x2", "Deux", { group: "Sport" }), item("x3", "Trois")];
  show(items);
  expect(names()).toEqual(["Un", "Trois"]);
  show(items, { grp: "Sport" });
  expect(names()).toEqual(["Deux"]);
  show(items, { tab: "fav", grp: "*" });
  expect(names()).toEqual(["Trois", "Un", "Deux"]);

  // Chosen or watched elsewhere meanwhile.
  S.fav = ["x1"];
  ctx.renderChs();
  expect(names()).toEqual(["Un", "Deux"]);
  S.hist = [{ id: "x1", at: 1 }];
  show(items, { grp: "@recent" });
  S.hist = [{ id: "x3", at: 2 }, ...S.hist];
  ctx.renderChs();
  expect(names()).toEqual(["Trois", "Un"]);
});

test("the search counts what it finds and keeps capitals aside", () => {
  show([item("x1", "Canal Info"), item("x2", "Le canal"), item("x3", "Autre")], { q: " CANAL " });
  expect(names()).toEqual(["Canal Info", "Le canal"]);
  expect($(".lhn")!.textContent).toBe("« CANAL » : 2 chaînes");
  show(S.ch, { q: "zzz" });
  expect($(".empty b")!.textContent).toBe("Aucun résultat");
});

test("a programme's line and bar follow the clock without a redraw", () => {
  show([item("x1", "Un"), item("x2", "Deux")]);
  const row = rowOf("x1");
  on.set("x1", { s: NOW - 1_800_000, e: NOW + 5_400_000, t: "Le <journal>" });
  ctx.updNow();
  expect(rowOf("x1")).toBe(row);
  expect($("small", row)!.textContent).toBe("Le <journal>");
  expect($<HTMLElement>(".bar i", row)!.style.width).toBe("25%");
  on.clear();
  ctx.updNow();
  expect($(".bar", row)).toBeNull();
  expect($("small", row)!.textContent).toBe("Infos");
});

test("quick filters are chips that go out when pressed again", () => {
  const items = [film("v1", "Alpha (2021)"), film("v2", "Beta 4K (2009)")];
  show(items, { tab: "film" });
  const chip = (label: string) => $$(".lchip").find((b) => b.textContent === label)!;
  chip("4K").click();
  expect(names()).toEqual(["Beta 4K (2009)"]);
  expect($("#bFltL")!.textContent).toBe("Filtres (1)");
  chip("4K").click();
  expect([names().length, S.flt]).toEqual([2, null]);
  // One that leaves nothing can still be taken back.
  chip("VOSTFR").click();
  expect(names()).toEqual([]);
  chip("Effacer").click();
  expect(names()).toHaveLength(2);
});

test("a phone always has a way to the categories", () => {
  document.body.classList.add("narrow");
  S.hist = [{ id: "x1", at: NOW }];
  const way = () => $("#lCat")?.textContent;
  show([item("x1", "Un")], { grp: "@recent" });
  expect([way(), $("#lSort")]).toEqual(["Récemment regardé", null]);
  show(S.ch, { grp: "FR| VIDE" });
  expect([way(), names()]).toEqual(["Vide", []]);
  document.body.classList.remove("narrow");
});

test("a poster tells how far a film was seen, and what it is worth", () => {
  const at = (t: number) => ({ t, d: 6000, at: 1 });
  S.pos = { "http://tv.example/v1": at(5580), "http://tv.example/v2": at(3000) };
  show([film("v1", "Un", { rating: 75 }), film("v2", "Deux")], { tab: "film" });
  expect($(".vu", rowOf("v1"))!.textContent).toBe("Vu");
  expect($(".pm", rowOf("v1"))!.textContent).toBe("★ 7,5 · 1 h 40");
  expect($<HTMLElement>(".pb i", rowOf("v2"))!.style.width).toBe("50%");
});

test("a press plays; in edit mode it ticks, once for a key that became a click", () => {
  show([item("x1", "Un"), item("x2", "### LIGNE ###")]);
  rowOf("x1").click();
  expect([played, $$(".csep").length]).toEqual([["x1"], 1]);
  st.edit = true;
  ctx.render();
  expect($$(".csep")).toHaveLength(0);
  const enter = () => new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  rowOf("x2").dispatchEvent(enter());
  expect([...st.selC]).toEqual(["x2"]);
  const taken = enter();
  taken.preventDefault();
  rowOf("x2").dispatchEvent(taken);
  expect([...st.selC]).toEqual(["x2"]);
  expect(played).toEqual(["x1"]);
});

test("an item is given a name, and its own back", async () => {
  show([item("x1", "Un")]);
  const open = () =>
    rowOf("x1").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  open();
  press("Renommer…");
  await answer("  ");
  expect(names()).toEqual(["Un"]);
  open();
  expect(menu()).not.toContain("Rétablir le nom d'origine");
  press("Renommer…");
  await answer("Une <b>chaîne</b>");
  expect(names()).toEqual(["Une <b>chaîne</b>"]);
  open();
  press("Rétablir le nom d'origine");
  expect(names()).toEqual(["Un"]);
});

test("what is on can start over once it has run for a minute, where the past is kept", () => {
  show([item("x1", "Un", { arch: 1 }), item("x2", "Deux")]);
  const start = "Regarder depuis le début · Film";
  const offers = (id: string, since: number) => {
    on.set(id, { s: Date.now() - since, e: Date.now() + 20_000, t: "Film" });
    ctx.itemMenu(st.byId.get(id)!, { x: 0, y: 0 });
    expect($(".pop .hdr")!.textContent).toBe("En cours : Film · encore 1 min");
    return menu().includes(start);
  };
  expect([offers("x1", 90_000), offers("x1", 30_000), offers("x2", 90_000)]).toEqual([true, false, false]);
});

test("a picture that fails leaves its place to the name", async () => {
  show([film("v1", "Perdu", { logo: "/nowhere.png" })], { tab: "film" });
  await vi.waitFor(() => expect($(".po", rowOf("v1"))!.className).toContain("noimg"));
  expect(getComputedStyle($(".po .ini", rowOf("v1"))!).display).not.toBe("none");
});

test("errors are noted without secrets, and not for ever", () => {
  note(`${"a".repeat(280)} http://tv.example/live/jean/secret/1.ts`);
  expect(logged[0]).toMatch(/^Erreur : a{280} http/);
  expect(logged[0]).not.toContain("jean");
  for (let i = 0; i < 60; i++) note("encore");
  expect(logged).toHaveLength(40);
});

test("tabs are drawn again only when they change", () => {
  show([item("x1", "Un", { group: "Radios" })]);
  const first = $("#tabs button");
  ctx.render();
  expect($("#tabs button")).toBe(first);
  expect(ctx.tabsList()).not.toContain("radio");
  Object.assign(S.o, { radioTab: true });
  ctx.render();
  expect(ctx.tabsList()).toContain("radio");
  Object.assign(S.o, { radioTab: false });
  expect(isLive(S.ch[0]!)).toBe(true);
});

test("arrow keys go from row to row, over title lines, and along the posters", async () => {
  const to = async (key: string) => {
    await userEvent.keyboard(`{${key}}`);
    return document.activeElement?.getAttribute("data-id");
  };
  show([item("x1", "Un"), item("x2", "### LIGNE ###"), item("x3", "Trois")]);
  rowOf("x1").focus();
  expect([await to("ArrowDown"), await to("ArrowDown"), await to("ArrowUp")]).toEqual(["x3", "x3", "x1"]);
  show(
    Array.from({ length: 30 }, (_, i) => film(`v${i}`, `Film ${i}`)),
    { tab: "film" },
  );
  const columns = getComputedStyle($("#chs")!).gridTemplateColumns.split(" ").length;
  rowOf("v0").focus();
  expect([await to("ArrowRight"), await to("ArrowDown")]).toEqual(["v1", `v${columns + 1}`]);
});
