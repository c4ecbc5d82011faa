import "../home.css";
import { among, isTitle } from "../../common/home/offer";
import type { Sight } from "../../common/home/rows";
import { NO_SURPRISE, nextSurprise, stillGood } from "../../common/titles/recs";
import { catalogue } from "../catalogue";
import { drawNow, hear, tell } from "../changes";
import { setSup } from "../details";
import { same } from "../lib/objects";
import { settle } from "../lib/settle";
import { patch } from "../patch";
import { avatarMenu } from "../profiles";
import { boot, opt, S, setOpt } from "../store";
import { forgetHist, forgetPos } from "../sync/forget";
import { tabs } from "../tabs";
import type { ItemId } from "../types/catalog";
import type { MenuItem } from "../types/ctx";
import { toast } from "../ui";
import { $, $$ } from "../util";
import { prepare } from "./ahead";
import type { Card } from "./cards";
import { clearQueue, startQueue } from "./evening";
import { MENDS, putAside } from "./health";
import { chooseHero, dress, type Hero, playHero } from "./hero";
import { onKey } from "./keys";
import { homeMenu } from "./menus";
import { type Edit, type Editable, editable, pieces } from "./page";
import { addressesOf } from "./resume";
import { look, type Row, rows } from "./rows";
import { shell } from "./shell";

/* The home of the PC and phone face: what to watch now. */

let page: HTMLElement;
let sight: Sight | undefined;
let hero: Hero | undefined;
let shown: Row[] = [];
let edit: (Edit & { chosen: Set<ItemId> }) | undefined;
/** Whose selection that is. */
let who = S.prof;

// Drawing

/** The rows that the user has seen since he opened the home. Until he comes back to it they stay where they are. */
const seen = new Set<string>();
const eyes = new IntersectionObserver((entries) => {
  for (const { isIntersecting, target } of entries)
    if (isIntersecting) seen.add((target as HTMLElement).dataset["row"]!);
});

/** From 23:00 to midnight the evening's programmes are over. The next evening, their row is awaited again. */
const isOver = (id: string): boolean => id === "tonight" && new Date().getHours() === 23;

/** What the home showed the last time, as long as it may still be on its way. */
const awaited = new Set(opt("homeLast").filter((id) => !isOver(id)));
const PATIENCE = 6000;

function giveUp(): void {
  if (!awaited.size) return;
  awaited.clear();
  tell("home");
}

/** Notes what there is, once all has come. */
function remember(): void {
  const last = opt("homeLast");
  const ids: string[] = shown.map(({ id }) => id);
  ids.push(...last.filter((id) => isOver(id) && !ids.includes(id)));
  if (!boot.partial && !awaited.size && !same(ids, last)) void setOpt("homeLast", ids);
}

/** Everything may find a new place: nobody looks, or somebody asked for it. */
function arrange(): void {
  seen.clear();
  // What is in sight then is told anew.
  eyes.disconnect();
  hero = undefined;
  if (who === S.prof) return;
  who = S.prof;
  edit = undefined;
}

const holds = ({ id, cards }: Row): boolean => stillGood(id, cards, sight!.offer);

function render(): void {
  if (S.ch.length) {
    sight = look();
    hero = chooseHero(sight, hero);
    const before = new Set(shown);
    // What a row holds are its titles: what is said of them may be new.
    shown = settle(shown, rows(sight, awaited), seen, holds).map((row) =>
      before.has(row) ? { ...row, cards: row.cards.map((card) => card.again?.() ?? card) } : row,
    );
  }
  patch(page, pieces(hero, shown, edit));
  for (const row of $$(".home-row", page)) eyes.observe(row);
  const top = hero && $(".home-hero", page);
  if (top) dress(top, hero!);
  markChosen();
  whenCalm();
}

function markChosen(): void {
  for (const el of $$(".home-edit", page)) {
    el.classList.remove("home-edit");
    for (const card of $$(".hc", el)) card.ariaPressed = null;
  }
  const el = edit && $(`[data-row="${edit.row}"]`, page);
  if (!el) return;
  el.classList.add("home-edit");
  for (const card of $$(".hc", el)) card.ariaPressed = String(edit!.chosen.has(card.dataset["id"]!));
}

let timer: ReturnType<typeof setTimeout> | undefined;
const CALM_AFTER = 3000;

/** What can wait until the home has stood still for a while. */
function whenCalm(): void {
  clearTimeout(timer);
  timer = setTimeout(() => {
    remember();
    void prepare(shown.flatMap((row) => row.cards.map(({ c }) => c)).filter(isTitle));
  }, CALM_AFTER);
}

/** A home that was left holds nothing of a catalogue that is replaced meanwhile. */
function leave(): void {
  clearTimeout(timer);
  sight = undefined;
  shown = [];
}

// Taking cards out

const FORGET: Record<Editable, (ids: ItemId[]) => void> = {
  cont: (ids) => forgetPos(addressesOf(ids)),
  live: (ids) => forgetHist([opt("lastId") ?? "", ...S.hist.map((h) => h.id)].filter(among(ids))),
};

function takeOut(row: Editable, ids: ItemId[], text: string): void {
  edit = undefined;
  FORGET[row](ids);
  drawNow();
  // Favourites have their place in that row, watched or not.
  const loved = row === "live" && [...catalogue.favAll()].some(among(ids));
  toast(loved ? "Vos chaînes favorites restent à l'accueil" : text, loved ? "info" : "ok");
}

function startEdit(row: Editable, ...ids: ItemId[]): void {
  edit = { row, chosen: new Set(ids) };
  render();
}

// What is pressed

const rowOf = (el: Element): Row | undefined => {
  const id = el.closest<HTMLElement>(".home-row")?.dataset["row"];
  return shown.find((row) => row.id === id);
};

/** The card that an element belongs to, as it was drawn. */
function cardOf(el: Element): { el: HTMLElement; card: Card; row: Row } | undefined {
  const at = el.closest<HTMLElement>(".hc");
  const row = at && rowOf(at);
  const card = row?.cards[[...at!.parentElement!.children].indexOf(at!)];
  return card && { el: at!, card, row: row! };
}

const offered = new Set<ItemId>();

/** Opens the sheet of a title that the user hasn't thought of. There he may ask for another one. */
function surprise(): void {
  const { news, recs } = (sight ??= look());
  const { film, serie, top } = news;
  const c = nextSurprise(recs, [...top, ...film.items, ...serie.items], offered);
  if (!c) return toast(NO_SURPRISE, "warn");
  setSup(surprise);
  shell.openDet(c);
}

function selectAll(): void {
  if (!edit) return;
  const ids = shown.find(({ id }) => id === edit!.row)?.cards.map(({ c }) => c.id) ?? [];
  startEdit(edit.row, ...(ids.every((id) => edit!.chosen.has(id)) ? [] : ids));
}

function seeAll(el: HTMLElement): void {
  const { tab, group } = rowOf(el)?.all ?? {};
  if (!tab) return;
  if (group) shell.openGroup(tab, group);
  else shell.setTab(tab);
}

const out = (n: number): string => `${n} élément${n > 1 ? "s" : ""} retiré${n > 1 ? "s" : ""} de l'accueil`;

const ACTS: Record<string, (el: HTMLElement) => unknown> = {
  ...MENDS,
  aside: (el) => putAside(el.dataset["k"]!),
  avatar(el) {
    const { left, bottom } = el.getBoundingClientRect();
    return avatarMenu(undefined, { x: left, y: bottom + 6 });
  },
  recap: () => shell.recapOpen(),
  kidsoff: () => shell.leaveKidsMode(),
  channels: () => shell.setTab("live"),
  titles: () => shell.setTab(catalogue.list("film").length ? "film" : "serie"),
  hero: () => hero && playHero(hero),
  info: () => hero && shell.openDet(hero.c),
  surprise,
  rows: () => homeMenu(() => $('[data-do="rows"]', page)),
  more: seeAll,
  evening: startQueue,
  clear: clearQueue,
  edit(el) {
    const row = rowOf(el)?.id;
    if (row && editable(row)) startEdit(row);
  },
  all: selectAll,
  out: () => edit?.chosen.size && takeOut(edit.row, [...edit.chosen], out(edit.chosen.size)),
  stop() {
    edit = undefined;
    render();
  },
};

function onClick({ target }: Event): void {
  const el = target as Element;
  const act = el.closest<HTMLElement>("[data-do]");
  if (act) return void ACTS[act.dataset["do"]!]?.(act);
  const hit = cardOf(el);
  if (!hit) return void (el.closest(".home-hero") && ACTS["info"]!(el as HTMLElement));
  const { card, row } = hit;
  if (edit?.row !== row.id) return card.press(hit.el);
  if (!edit.chosen.delete(card.c.id)) edit.chosen.add(card.c.id);
  render();
}

function onMenu(e: MouseEvent): void {
  const hit = cardOf(e.target as Element);
  if (!hit) return;
  e.preventDefault();
  const { card, row, el } = hit;
  const { id } = row;
  const first: MenuItem[] = editable(id)
    ? [
        {
          label: "Retirer de l'accueil",
          icon: "x",
          fn: () => takeOut(id, [card.c.id], "Retiré de l'accueil"),
        },
        { label: "Sélectionner plusieurs…", icon: "check", fn: () => startEdit(id, card.c.id) },
      ]
    : [];
  shell.itemMenu(card.c, e.button === 2 ? { x: e.clientX, y: e.clientY } : { anchor: el }, first);
}

function open(at: HTMLElement): void {
  page = at;
  at.addEventListener("click", onClick);
  at.addEventListener("contextmenu", onMenu);
  at.addEventListener("keydown", onKey);
  setTimeout(giveUp, PATIENCE);
  hear("view", () => tabs.current !== "home" && arrange());
  hear("catalogue", () => tabs.current !== "home" && leave());
  hear("playing", arrange);
  hear("profile", () => who !== S.prof && arrange());
  hear("option", (name) => /^(?:home(?:Hide|Show|Eve)|kidsMode|discreet)$/.test(name) && arrange());
}

export function draw(at: HTMLElement): void {
  if (page !== at) {
    at.replaceChildren();
    open(at);
  }
  render();
}
