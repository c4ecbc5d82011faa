import "./settings.css";
import { hear } from "../changes";
import { apply, asRead, ready } from "../i18n";
import { findRows, searchable } from "../lib/findrows";
import { atLeisure, nextPicture } from "../pacing";
import { adultLeft, mayDo } from "../profiles";
import { opt, S, saveNow, setOpt } from "../store";
import { openDlg, toast } from "../ui";
import { $, $$, draw, html, ic, insert, type Markup, setText, update } from "../util";
import { content, descOf, isAt, isShut, share, shownIn, written } from "./draw";
import { learn } from "./facts";
import { type AnyValueRow, type Group, isAction, isPanel, type Row, type Section } from "./rows";
import { SECTIONS } from "./table";
import { change, stored } from "./values";
import { SYNONYMS } from "./words";

/*
 * The dialog of the settings: sections on the left, the rows of one of them on the right, or those that a search finds.
 * A change counts at once. What else changes meanwhile is drawn row by row, so that nothing the user holds is replaced.
 */

let section = "general";
let typed = "";

const dialog = (): HTMLDialogElement => $<HTMLDialogElement>("#dSet")!;
const pane = (): HTMLElement => $("#setpane")!;
export const isOpen = (): boolean => !!dialog()?.open;

// What is there

const offered = (row: Row): boolean => !row.when || !!row.when();
const isTechnical = (row: Row): boolean => "adv" in row && !!row.adv;

/** Sections with the groups and rows that pass, and no empty ones. */
const pick = (test: (row: Row) => boolean, among: readonly Section[] = SECTIONS): Section[] =>
  among
    .map((s) => ({
      ...s,
      groups: s.groups.map((g): Group => ({ ...g, rows: g.rows.filter(test) })).filter((g) => g.rows.length),
    }))
    .filter((s) => s.groups.length);

interface Searched {
  row: Row;
  text: string;
}
let index: Searched[] | undefined;
/** What the rows are searched by, as far as it was worked out. */
let texts = new Map<Row, string>();
// Rows are found by the words that are shown.
hear("language", async () => {
  await ready().catch(() => {});
  forget();
});

function forget(): void {
  index = undefined;
  texts = new Map();
}

function textOf(row: Row, { h }: Group): string {
  if (isPanel(row)) return searchable(...asRead(h), row.words);
  const about = row as AnyValueRow;
  return searchable(...asRead(about.label, descOf(about), h, ...(about.of ?? []).map(([, label]) => label)));
}

const searched = ({ groups }: Section): Searched[] =>
  groups.flatMap((g) =>
    g.rows.map((row) => {
      const text = texts.get(row) ?? textOf(row, g);
      texts.set(row, text);
      return { row, text };
    }),
  );

/** Works it out in quiet moments: the first letter of a search would wait for all of it. */
async function prepare(): Promise<void> {
  const mine = texts;
  for (const section of SECTIONS) {
    await atLeisure(500);
    if (mine !== texts || index || !isOpen()) return;
    searched(section);
  }
}

function found(): Section[] {
  index ??= SECTIONS.flatMap(searched);
  // What is offered changes with who watches.
  const now = index.filter(({ row }) => offered(row));
  const rows = new Set(findRows(now, typed, SYNONYMS).map(({ row }) => row));
  return pick((row) => rows.has(row));
}

// Drawing

/** The rows on the screen, with what each shows: its markup, or that its panel was drawn. */
let shown: { row: Row; at: HTMLElement; text: string }[] = [];

const sectionMarkup = ({ title, sub, groups }: Section): Markup =>
  html`<section><h3>${title}</h3>${!typed && sub && html`<p>${sub}</p>`}${groups.map(
    ({ h, rows }) =>
      html`<div class="set-group">${h && html`<h4>${h}</h4>`}<div class="set-card">${rows.map(() => html`<div class="set-cell"></div>`)}</div></div>`,
  )}</section>`;

const NOTHING = html`<div class="empty">${ic("search")}<b>Aucun réglage trouvé</b><span>Essayez un autre mot : « 4K », « son », « guide », « code »…</span></div>`;

/** The switch for the technical rows of a section that has some. */
function technical(rows: readonly Row[]): Markup | false {
  const n = rows.filter(isTechnical).length;
  const s = n > 1 ? "s" : "";
  return (
    n > 0 &&
    html`<label class="set-adv"><input type="checkbox" role="switch" id="setAdv" ${opt("setAdv") && html`checked`}><span>Afficher les réglages avancés <small>(${n} réglage${s} technique${s} dans cette section)</small></span></label>`
  );
}

function drawNav(): void {
  const reports = (S.reports?.length ?? 0) + (S.repIn?.length ?? 0);
  update(
    $("#setnav")!,
    html`${pick(offered).map(
      ({ id, icon, title }) =>
        html`<button type="button" data-s="${id}" ${!typed && id === section && html`aria-current="page"`}>${ic(icon)}<span>${title}</span>${
          id === "diag" && reports > 0 && html`<i title="Rapport en attente"></i>`
        }</button>`,
    )}`,
  );
}

const rowsOf = (sections: readonly Section[]): Row[] =>
  sections.flatMap((s) => s.groups.flatMap((g) => g.rows));

/** Draws a row when it shows something else than it should. */
function bring(one: (typeof shown)[number]): void {
  const { row, at } = one;
  if (isPanel(row)) {
    if (!one.text || !row.once) row.panel(at);
    one.text = "drawn";
    return;
  }
  const now = content(row as AnyValueRow);
  if (String(now) === one.text) return;
  one.text = String(now);
  draw(at, now);
}

/** The lowest row, px. Those that fill the window come at once, the others after its picture, as many at a time. */
const LOWEST = 62;

const perScreen = (): number => Math.ceil(innerHeight / LOWEST);

async function bringRest(rows: typeof shown): Promise<void> {
  const some = perScreen();
  for (let i = some; i < rows.length; i += some) {
    await nextPicture();
    if (rows !== shown) return;
    rows.slice(i, i + some).forEach(bring);
  }
  apply(dialog());
}

function paint(): void {
  drawNav();
  const here = SECTIONS.filter((s) => s.id === section);
  const all = typed ? found() : pick(offered, here);
  const parts = typed || opt("setAdv") ? all : pick((row) => !isTechnical(row), all);
  const rows = rowsOf(parts);
  draw(pane(), html`${parts.map(sectionMarkup)}${!typed && technical(rowsOf(all))}${!all.length && NOTHING}`);
  shown = $$(".set-cell", pane()).map((at, i) => ({ row: rows[i]!, at, text: "" }));
  shown.slice(0, perScreen()).forEach(bring);
  void bringRest(shown);
}

/** Draws what has changed since. */
export function refresh(): void {
  if (!isOpen()) return;
  drawNav();
  shown.forEach(bring);
  apply(dialog());
}

// Changing

/** Stores what the user chose, unless something speaks against it. */
async function put(row: AnyValueRow, v: boolean | number | string): Promise<void> {
  if (v === stored(row.k) || (row.parental && !(await mayDo("parental")))) return;
  if (row.act && !(await mayDo(row.act))) return;
  const kept = row.check ? await row.check(v as never) : v;
  if (kept === undefined || kept === stored(row.k)) return;
  void change(row.k, kept).then((refusal) => {
    if (refusal && globalThis.appx) toast(`Échec : ${refusal}`, "err");
  });
  row.after?.(kept as never);
}

/** The control follows the value, without being drawn anew: it may be in the user's hands. */
function slide(row: AnyValueRow, at: HTMLElement, v: number): void {
  $("input", at)!.style.setProperty("--p", share(row.range!, v));
  setText($("output", at)!, written(row, v));
  for (const preset of $$("[data-v]", at)) {
    if (isAt(Number(preset.dataset["v"]), v)) preset.ariaCurrent = "true";
    else preset.removeAttribute("aria-current");
  }
}

const placeOf = (e: Event): (typeof shown)[number] | undefined => {
  const at = (e.target as Element).closest(".set-cell");
  return shown.find((one) => one.at === at);
};

function read(row: AnyValueRow, input: HTMLInputElement): boolean | number | string {
  if (row.of) return row.of.find(([v]) => String(v) === input.value)![0];
  if (row.range) return Number(input.value);
  return input.type === "checkbox" ? input.checked : input.value.trim();
}

async function onChange(e: Event): Promise<void> {
  const input = e.target as HTMLInputElement;
  if (input.id === "setAdv") {
    void setOpt("setAdv", input.checked);
    return paint();
  }
  const one = placeOf(e);
  if (!one || !input.dataset["k"]) return;
  const row = one.row as AnyValueRow;
  const moving = e.type === "input";
  if (moving && !row.range && !row.color) return;
  const v = read(row, input);
  if (row.range) slide(row, one.at, v as number);
  if (moving && row.late) return;
  await put(row, v);
  if (input.type === "checkbox") input.checked = stored(row.k) === true;
  else if (!moving) input.value = shownIn(row);
  if (isShut(row)) bring(one);
  else one.text = String(content(row));
}

async function onClick(e: Event): Promise<void> {
  const button = (e.target as Element).closest<HTMLElement>("button");
  const one = placeOf(e);
  if (!button || !one) return;
  const preset = button.dataset["v"];
  if (preset) await put(one.row as AnyValueRow, Number(preset));
  else if ("run" in button.dataset && isAction(one.row)) {
    try {
      await one.row.run();
    } catch (e) {
      toast(`Échec : ${(e as Error).message}`, "err");
    }
    await learn();
  } else if ("show" in button.dataset) {
    if (!(await mayDo((one.row as AnyValueRow).act!))) return;
    bring(one);
    return $("input", one.at)?.focus();
  } else return;
  refresh();
}

// The dialog

function search(text: string): void {
  // Before there is anything new to lay out.
  pane().scrollTop = 0;
  typed = text.trim();
  paint();
}

function build(): void {
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dSet" class="tall" aria-labelledby="setT">
      <header>
        <h2 id="setT" tabindex="-1">Réglages</h2>
        <label>${ic("search", 17)}<input type="search" id="setq" placeholder="Ex. : « mon son est en retard »" aria-label="Chercher un réglage" autocomplete="off" spellcheck="false"></label>
        <button type="button" data-close title="Fermer" aria-label="Fermer">${ic("x", 20)}</button>
      </header>
      <div class="set-body">
        <nav id="setnav" aria-label="Sections"></nav>
        <div id="setpane" tabindex="0" role="region" aria-label="Réglages"></div>
      </div>
    </dialog>`,
  );
  const field = $<HTMLInputElement>("#setq")!;
  field.addEventListener("input", () => search(field.value));
  field.addEventListener("keydown", (e) => {
    if (e.key === "Enter" || e.key === "ArrowDown") {
      e.preventDefault();
      $("input, select, button", pane())?.focus();
    }
    if (e.key !== "Escape" || !field.value) return;
    // First the search goes, then the dialog.
    e.preventDefault();
    e.stopPropagation();
    field.value = "";
    search("");
  });
  $("#setnav")!.addEventListener("click", (e) => {
    const id = (e.target as Element).closest<HTMLElement>("[data-s]")?.dataset["s"];
    if (id) goTo(id);
  });
  pane().addEventListener("change", onChange);
  pane().addEventListener("input", onChange);
  pane().addEventListener("click", onClick);
  dialog().addEventListener("close", saveNow);
  // What the player notes is told to nobody.
  setInterval(() => (section === "diag" || typed) && refresh(), 2000);
}

function goTo(id: string): void {
  section = id;
  $<HTMLInputElement>("#setq")!.value = "";
  search("");
  // On a phone the sections are a strip.
  $("[aria-current]", $("#setnav")!)?.scrollIntoView({ block: "nearest", inline: "center" });
}

/** Opens the dialog: at a section, or as it was left. */
export function open(at?: string): void {
  if (!dialog()) build();
  forget();
  if (!isOpen()) adultLeft();
  openDlg(dialog());
  if (at) goTo(at);
  else paint();
  void learn().then(refresh);
  void prepare();
  // On a phone, a field would bring up its keyboard.
  if (matchMedia("(pointer: coarse)").matches) return $("#setT")!.focus();
  const field = $<HTMLInputElement>("#setq")!;
  field.focus();
  // What is typed now is another search.
  field.select();
}
