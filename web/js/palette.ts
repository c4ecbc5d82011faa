import { eo } from "../common/guide/programmes";
import { searched } from "../common/titles/searched";
import { catalogue } from "./catalogue";
import { guideTime } from "./lib/epg";
import { isLive } from "./lib/itemrules";
import { shortDayName } from "./lib/locale";
import { asIs } from "./lib/translate";
import { pictures } from "./pictures";
import { playing } from "./playing";
import "./palette.css";
import { hear, timesTold } from "./changes";
import { type NameBlock, nameBlock } from "./lib/lookup";
import { prepMatch } from "./lib/names";
import { atLeisure, breathe } from "./pacing";
import { channels, find, keepNames, type Result } from "./palette/results";
import { type Shell, shell, use } from "./palette/shell";
import { opt, S, setOpt } from "./store";
import type { CatalogItem, ItemId } from "./types/catalog";
import type { MenuPlace } from "./types/ctx";
import type { ChannelProgramme } from "./types/guide";
import { lockShown, openDlg, pop } from "./ui";
import { $, $$, debounce, draw, html, ic, initials, insert, type Markup, nameLine, timeFr } from "./util";

/*
 * The palette: one field that finds every channel, film, series and programme, and every command. It also lets the
 * user choose a channel for others.
 */

export { actions } from "./palette/commands";

const dialog = (): HTMLDialogElement => $<HTMLDialogElement>("#dPal")!;
const field = (): HTMLInputElement => $<HTMLInputElement>("#palI")!;
const box = (): HTMLElement => $("#palR")!;

let results: readonly Result[] = [];
let selected = 0;

/** The rows aren't at their top. */
let scrolled = false;

/** Who waits for a channel to be chosen, and how he asks for it. */
let choice: { label: string; without?: ReadonlySet<ItemId>; done(c?: CatalogItem): void } | undefined;

// Rows

const SECTIONS: Record<Result["of"], string> = {
  live: "Chaînes",
  film: "Films",
  serie: "Séries",
  guide: "Programmes du guide",
  command: "Commandes",
  recent: "Recherches récentes",
};

const KINDS = { live: "Chaîne", film: "Film", serie: "Série" };

function when(s: number): string {
  if (s <= Date.now()) return "en ce moment";
  return `${shortDayName(s)} ${timeFr(s)}`;
}

function content(r: Result): Markup {
  if (r.of === "command") return html`<i>${ic(r.command.icon, 18)}</i><b>${r.command.label}</b>`;
  if (r.of === "recent")
    return html`<i>${ic("clock", 18)}</i><b translate="no">${r.text}</b><button type="button" tabindex="-1" title="Effacer cette recherche" aria-label="Effacer cette recherche">${ic("x", 15)}</button>`;
  const name = catalogue.name(r.c);
  if (r.of === "guide")
    return html`<i>${ic("cal", 18)}</i><b translate="no">${r.p.t}</b><small><span translate="no">${name}</span> · ${when(r.p.s)}</small>`;
  return html`<span class="lg ${r.of !== "live" && "art"} ${!r.c.logo && "noimg"}">${pictures.logo(r.c.logo)}<span translate="no" class="ini">${initials(name)}</span></span><b translate="no" class="nl">${nameLine(name)}</b><small translate="no">${catalogue.catLabel(r.c.group)}</small><em>${KINDS[r.of]}</em>`;
}

const nothing = (): Markup =>
  html`<div class="empty">${ic("search", 30)}<p>${
    field().value.trim()
      ? "Aucun résultat"
      : "Tapez le nom d'une chaîne, d'un film, d'un programme… ou « > » pour les commandes."
  }</p></div>`;

function render(): void {
  const rows = results.map((r, i) => [
    r.of !== results[i - 1]?.of && html`<h3 role="presentation">${SECTIONS[r.of]}</h3>`,
    html`<div class="pr" id="pr${i}" role="option" tabindex="-1" data-i="${i}">${content(r)}</div>`,
  ]);
  // What can't be chosen is read out.
  box().role = rows.length ? "listbox" : "status";
  draw(box(), rows.length ? html`${rows}` : nothing());
  // Only what was scrolled: to ask a new list costs a layout.
  if (scrolled) box().scrollTop = 0;
  scrolled = false;
  select(0, false);
}

/** Marks a row, and brings it into view unless the pointer is on it. */
function select(i: number, show = true): void {
  selected = i;
  const rows = $$(".pr", box());
  for (const [n, row] of rows.entries()) {
    row.classList.toggle("on", n === i);
    row.ariaSelected = String(n === i);
  }
  field().setAttribute("aria-activedescendant", rows[i]?.id ?? "");
  // The first row comes with the heading above it.
  if (show && rows[i]) (i ? rows[i] : box().firstElementChild!).scrollIntoView({ block: "nearest" });
}

// Searching

const TURN = 12;
let timer: ReturnType<typeof setTimeout> | undefined;
/** Each search outdates those under way. */
let turn = 0;
let searching: Promise<void> = Promise.resolve();

async function look(): Promise<void> {
  const mine = ++turn;
  const text = field().value;
  const task = choice ? channels(text, choice.without) : find(text);
  let end = performance.now() + TURN;
  let step = task.next();
  while (!step.done) {
    if (performance.now() > end) {
      await breathe();
      if (mine !== turn) return;
      end = performance.now() + TURN;
    }
    step = task.next();
  }
  results = step.value;
  render();
}

function search(): void {
  clearTimeout(timer);
  timer = undefined;
  searching = look();
}

/** The lock has closed over what was found. */
export const searchAgain = (): unknown => dialog().open && search();

/** A phone's keyboard must never lag. */
const pause = (): number => (globalThis.android ? 300 : 90);

/** What is typed was looked up: a quick Enter doesn't run what the text before it had found. */
async function settled(): Promise<void> {
  if (timer) search();
  await searching;
}

// Running

const KEPT = 8;

function remember(): void {
  const text = field().value.trim();
  if (text.length < 2 || text.startsWith(">")) return;
  const same = text.toLowerCase();
  const others = opt("qhist").filter((q) => q.toLowerCase() !== same);
  void setOpt("qhist", [text, ...others].slice(0, KEPT));
}

function forget(text: string): void {
  void setOpt(
    "qhist",
    opt("qhist").filter((q) => q !== text),
  );
  search();
}

function programmeMenu({ c, p }: ChannelProgramme): void {
  const { toggleReminder, openPlan, addRule } = shell;
  const start = guideTime(p.s, eo());
  const place: MenuPlace = { x: innerWidth / 2 - 140, y: innerHeight / 3 };
  const records = globalThis.rec;
  pop(
    [
      { hdr: `${asIs(p.t)} · ${asIs(catalogue.name(c))}` },
      ...(p.s <= Date.now()
        ? [{ label: "Regarder maintenant", icon: "play", fn: () => void shell.play(c) }]
        : toggleReminder
          ? [{ label: "Me rappeler", icon: "bell", fn: () => toggleReminder(c, start, p.t) }]
          : []),
      ...(records && openPlan
        ? [{ label: "Enregistrer cette diffusion", icon: "rec", fn: () => openPlan(c, p.s, p.e, p.t) }]
        : []),
      ...(records && addRule
        ? [{ label: "Enregistrer toutes les diffusions", icon: "refresh", fn: () => addRule(c, p.t, p.s) }]
        : []),
      { label: "Guide de la chaîne", icon: "cal", fn: () => shell.openGuide(c, p.s) },
    ],
    place,
  );
}

function run(i = selected): void {
  const r = results[i];
  if (!r) return;
  if (r.of === "recent") {
    field().value = r.text;
    field().focus();
    return search();
  }
  const chosen = choice;
  choice = undefined;
  if (!chosen) remember();
  dialog().close();
  if (r.of === "command") r.command.run();
  else if (chosen) chosen.done(r.c);
  else if (r.of === "guide") programmeMenu(r);
  else if (r.of === "live") void shell.play(r.c);
  else shell.openDet(r.c);
}

// The dialog

const LABEL = "Chaîne, film, série, programme…";

function show(text: string, wanted?: typeof choice): void {
  if (lockShown()) return wanted?.done();
  choice?.done();
  choice = wanted;
  field().placeholder = field().ariaLabel = wanted?.label ?? LABEL;
  field().value = text;
  // What the last search found is no answer to this one, which may take a moment.
  if (!dialog().open) box().replaceChildren();
  search();
  openDlg(dialog());
  field().focus();
  field().select();
}

/** Opens the palette with a text to look up. */
export const open = (text = ""): void => show(text);

/** Has the user choose a channel, other than those `without`; nothing when he leaves without. */
export const pickChannel = (label: string, without?: ReadonlySet<ItemId>): Promise<CatalogItem | undefined> =>
  new Promise((done) => show("", { label, without, done }));

/** Goes on among what the text finds that stands there, not the one before it. */
const step = (by: 1 | -1): Promise<unknown> =>
  settled().then(() => results.length && select((selected + by + results.length) % results.length));

const KEYS: Record<string, () => unknown> = {
  ArrowDown: () => step(1),
  ArrowUp: () => step(-1),
  // It may have been closed before the search was over.
  Enter: () => settled().then(() => dialog().open && run()),
};

function onKey(e: KeyboardEvent): void {
  const act = !e.isComposing && Object.hasOwn(KEYS, e.key) && KEYS[e.key];
  if (!act) return;
  e.preventDefault();
  act();
}

const rowAt = (e: Event): number =>
  Number((e.target as Element).closest<HTMLElement>(".pr")?.dataset["i"] ?? -1);

function onClick(e: Event): void {
  const i = rowAt(e);
  const r = results[i];
  if (r?.of === "recent" && (e.target as Element).closest("button")) forget(r.text);
  else run(i);
}

function onMenu(e: MouseEvent): void {
  const r = results[rowAt(e)];
  if (!r || !("c" in r)) return;
  e.preventDefault();
  if (choice) return;
  dialog().close();
  shell.itemMenu(r.c, { x: e.clientX, y: e.clientY });
}

/** What marks text in the field may end beside the dialog: both ends of a tap have to be there. */
let beside = false;

function isBeside({ target, clientX: x, clientY: y }: MouseEvent): boolean {
  const { left, right, top, bottom } = dialog().getBoundingClientRect();
  return target === dialog() && (x < left || x > right || y < top || y > bottom);
}

const page = (): Markup => html`<dialog id="dPal" aria-label="Recherche globale et commandes">
  <header>${ic("search", 20)}<input id="palI" type="text" role="combobox" aria-expanded="true" aria-controls="palR" autocomplete="off" autocapitalize="off" spellcheck="false" enterkeyhint="go"><button type="button" data-close title="Fermer" aria-label="Fermer">${ic("x", 20)}</button></header>
  <div id="palR" aria-label="Résultats"></div>
</dialog>`;

export function init(ctx: Shell): void {
  use(ctx);
  insert($("#dAsk")!, "beforebegin", page());
  field().addEventListener("input", () => {
    clearTimeout(timer);
    timer = setTimeout(search, pause());
  });
  field().addEventListener("keydown", onKey);
  box().addEventListener("click", onClick);
  box().addEventListener("contextmenu", onMenu);
  box().addEventListener("scroll", () => (scrolled = true), { passive: true });
  for (const over of ["pointermove", "focusin"])
    box().addEventListener(over, (e) => {
      const i = rowAt(e);
      if (i >= 0 && i !== selected) select(i, false);
    });
  dialog().addEventListener("pointerdown", (e) => (beside = isBeside(e)));
  dialog().addEventListener("click", (e) => beside && isBeside(e) && dialog().close());
  dialog().addEventListener("close", () => {
    // It may be open again, for another choice.
    if (dialog().open) return;
    choice?.done();
    choice = undefined;
  });
}

// Ahead of the first search

/** Makes all names and programmes ready to be searched, in moments in which the page has nothing to do. */
export async function warm(): Promise<void> {
  const { ch } = S;
  const at = timesTold("catalogue");
  const blocks: NameBlock[] = [];
  for (let i = 0; i < ch.length; ) {
    await atLeisure(2000);
    if (S.ch !== ch) return;
    const names: string[] = [];
    for (const end = performance.now() + TURN / 2; i < ch.length && performance.now() < end; i++) {
      const c = ch[i]!;
      names.push(prepMatch(searched(c)).nc!);
      if (isLive(c)) catalogue.programmes(c);
    }
    blocks.push(nameBlock(names));
  }
  keepNames(ch, at, blocks);
}

export function start(): void {
  const calmly = () => {
    if (playing.now()) again();
    else void warm();
  };
  const again = debounce(calmly, 15_000);
  hear(["catalogue", "guide"], again);
  again();
}
