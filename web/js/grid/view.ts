import "./grid.css";
import { eo, hasEpg } from "../../common/guide/programmes";
import { searched } from "../../common/titles/searched";
import { catalogue } from "../catalogue";
import { timesTold } from "../changes";
import { guideTime, shiftP } from "../lib/epg";
import { placeAt } from "../lib/epgtidy";
import { GENRES } from "../lib/genre";
import { cellText, genreIn, HALF_HOUR, isOn } from "../lib/guidegrid";
import { fullDate } from "../lib/locale";
import { fitting } from "../lib/lookup";
import { isSep, searchName } from "../lib/names";
import { finish } from "../lib/steps";
import { still } from "../lib/still";
import { covers, type Range, rangeFor } from "../lib/vwin";
import { afterPicture, breathe, inSlices, inTurns } from "../pacing";
import { pictures } from "../pictures";
import { drop } from "../poster";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { Offered } from "../types/ctx";
import type { GuideOffset, Programme } from "../types/guide";
import { dlgHead, openDlg, pageZoom } from "../ui";
import {
  $,
  byText,
  count,
  debounce,
  draw,
  html,
  ic,
  initials,
  insert,
  type Markup,
  make,
  nameLine,
  timeFr,
  update,
} from "../util";
import { cellOf, HEAD, PER_HOUR, ROW, rest, type Span, sideOf, spanOf, timeAt, x } from "./geometry";

/*
 * Rows come and go as they are scrolled past, each with the cells of a few screens of time. Ruler, channels and the
 * titles that the channels would cover stay in sight by themselves: scrolling draws nothing that is there already.
 */

export type Shell = Pick<Offered, "openGuide" | "play">;

interface Row {
  c: CatalogItem;
  list?: readonly Programme[];
}

/**
 * The programmes of a row, in guide time: shown times would be a copy of the whole guide. They are read when the row is
 * drawn: those of thousands would take a fifth of a second.
 */
const listOf = (row: Row): readonly Programme[] => (row.list ??= catalogue.programmes(row.c));

/**
 * A row in the page: what it was drawn from, which programmes have their cells there, and the one whose title is kept
 * in sight.
 */
interface Drawn {
  el: HTMLElement;
  channel: string;
  list: readonly Programme[];
  shown: Range;
  cut: number;
}

const MOST = 3000;
/** Drawn beside what is in view: rows, and screens of time. */
const ROWS_BESIDE = 2;
const SCREENS_BESIDE = 0.5;
/** How far from the channels a moment stands that the user went to. */
const NOW_AT = 120;
const EVENING_AT = 60;
/** A phone has less room for it. */
const nowAt = (): number => Math.min(NOW_AT, Math.round((width - side) / 4));
/** Cells as wide have room for a title, and for a second line. */
const TITLE = 44;
const LINES = 91;

let shell: Shell;
const choice = { grp: "", q: "", day: 0 };
let rows: readonly Row[] = [];
let favs: ReadonlySet<ItemId> = new Set();
let span: Span = { from: 0, to: 0 };
/** What leads from guide time to shown time. */
let shift: GuideOffset = 0;
/** The minute that the cells were drawn in: they say how long a programme still goes on. */
let minute = 0;
const drawn = new Map<number, Drawn>();
/** The part of the day that the drawn rows hold, px. */
let band: Range = [0, 0];
/** The part of the page that scrolls, and how far it is scrolled, px: asking the page would cost a layout. */
let [width, height, side] = [0, 0, 0];
let [left, top] = [0, 0];
/** Where a smooth scroll is still going. */
let bound: number | undefined;

const el = <E extends HTMLElement>(id: string): E => $<E>(`#${id}`)!;
export const isOpen = (): boolean => !!$<HTMLDialogElement>("#dGrid")?.open;

// Which channels

let channels: readonly CatalogItem[] = [];

/** The channels that fit what is typed, as long as they are looked for among the same. */
interface Fit {
  of?: readonly CatalogItem[];
  text?: string;
  found: readonly CatalogItem[];
}
let fit: Fit = { found: [] };

/** What was found in turns before the open grid is drawn anew, and for which state of the catalogue. */
let ahead: { rev: string; channels: readonly CatalogItem[]; fit: Fit } | undefined;

function findChannels(): void {
  const made = ahead?.rev === catalogue.rev ? ahead : undefined;
  channels = made?.channels ?? catalogue.list("live").filter(catalogue.forGuide());
  fit = made?.fit ?? { found: [] };
  ahead = undefined;
}

/** Favourites are there in the version that was chosen, and from hidden categories too. */
function favourites(): CatalogItem[] {
  const isVisible = catalogue.visibles(true);
  return catalogue.list("live").filter((c) => favs.has(c.id) && !c._r && !isSep(c) && isVisible(c));
}

/** Whether a channel has programmes, and the guide that says so: to ask thousands takes a frame. */
let listed = new WeakMap<CatalogItem, boolean>();
let guide = -1;

function isListed(c: CatalogItem): boolean {
  let has = listed.get(c);
  if (has === undefined) listed.set(c, (has = hasEpg(c)));
  return has;
}

/** Forgets the answers of another guide. */
function followGuide(): void {
  const now = timesTold("guide") + timesTold("epgsync") + timesTold("option");
  if (guide !== now) listed = new WeakMap();
  guide = now;
}

function* search(all: readonly CatalogItem[], typed: string): Generator<void, Fit> {
  const text = searchName(typed);
  return { of: all, text: typed, found: text ? yield* fitting(all, text, searched) : all };
}

/** Looks in turns for the channels that fit what is typed, and anew when either has changed meanwhile. */
async function find(all: () => readonly CatalogItem[], typed: () => string): Promise<Fit> {
  let found: Fit;
  do found = await inTurns(search(all(), typed()), breathe);
  while (found.of !== all() || found.text !== typed());
  return found;
}

/** Asks thousands of channels in turns, before the open grid is drawn anew. */
export async function askAhead(): Promise<void> {
  followGuide();
  const { rev } = catalogue;
  const isIn = catalogue.forGuide();
  const all: CatalogItem[] = [];
  await inSlices(catalogue.list("live"), (c) => isIn(c) && all.push(c) && isListed(c), breathe);
  const fit = await find(
    () => all,
    () => choice.q,
  );
  if (isOpen()) ahead = { rev, channels: all, fit };
}

/** The channels that the grid shows, or will show once it is drawn anew. */
const latest = (): readonly CatalogItem[] => ahead?.channels ?? channels;

/** Shows what was found for `typed`. Favourites are so few that they are looked through as they are drawn. */
function show(typed: string, found?: Fit): void {
  choice.q = typed;
  if (!isOpen()) return;
  if (found?.of) {
    fit = found;
    channels = found.of;
    if (ahead) ahead.fit = found;
  }
  layout();
}

/** Those that the user chose, as far as they have programmes. */
function pick(): Row[] {
  const { grp, q } = choice;
  favs = catalogue.favAll();
  followGuide();
  const found: Row[] = [];
  const all = grp === "__fav" ? favourites() : channels;
  if (fit.of !== all || fit.text !== q) fit = finish(search(all, q));
  for (const c of fit.found) {
    if (grp && !grp.startsWith("__") && c.group !== grp) continue;
    if (isListed(c) && found.push({ c }) === MOST) break;
  }
  return found;
}

type Choice = readonly [value: string, label: string];

const GENERAL: readonly Choice[] = [
  ["", "Toutes les catégories"],
  ["__fav", "★ Favoris"],
  ["__epg", "Avec programme"],
];

const option = ([value, label]: Choice): Markup =>
  html`<option value="${value}" ${value && !value.startsWith("__") && html`translate="no"`}>${label}</option>`;

/** Of hundreds of categories a closed menu shows one: the others would be styled and measured at each opening. */
function showGroup(): void {
  // It may be gone since.
  if (choice.grp && !choice.grp.startsWith("__") && !channels.some((c) => c.group === choice.grp))
    choice.grp = "";
  const { grp } = choice;
  update(
    el("gGrp"),
    option(GENERAL.find(([value]) => value === grp) ?? [grp, catalogue.catLabel(grp, true)]),
  );
}

/** Before the menu opens, which takes a press or the focus. */
function fillGroups(): void {
  const select = el<HTMLSelectElement>("gGrp");
  if (select.length > 1) return;
  const groups = [...new Set(channels.map((c) => c.group))].sort(byText);
  const choices = [...GENERAL, ...groups.map((g): Choice => [g, catalogue.catLabel(g, true)])];
  update(select, html`${choices.map(option)}`);
  select.value = choice.grp;
}

// Cells

function cell(p: Programme, i: number, now: number): Markup {
  const { left, width } = cellOf(p, span);
  const hours = `${timeFr(p.s)}–${timeFr(p.e)}`;
  const on = isOn(p, now);
  const text =
    width >= TITLE &&
    html`<span><b translate="no">${p.t}</b>${width >= LINES && html`<small>${cellText(p, hours, now)}</small>`}</span>`;
  return html`<button type="button" tabindex="-1" data-i="${i}" data-g="${genreIn(p)}" class="${on && "on"} ${
    p.e <= now && "past"
  }" style="left:${left}px;width:${width}px" title="${p.t} · ${hours}" ${!text && html`translate="no"`}>${text}${
    on && html`<i style="width:${Math.min(width, x(now, span) - left)}px"></i>`
  }</button>`;
}

/** The programmes of a row that the drawn part of the day holds. */
function inBand(row: Row): Range {
  const list = listOf(row);
  const from = placeAt(list, guideTime(timeAt(band[0], span), shift));
  const until = guideTime(timeAt(band[1], span), shift);
  let to = from;
  while (to < list.length && list[to]!.s < until) to++;
  return [from, to];
}

function cells(row: Row, [from, to]: Range): Markup {
  const now = Date.now();
  return html`${listOf(row)
    .slice(from, to)
    .map((p, i) => cell(shiftP(p, shift), from + i, now))}`;
}

/** Brings the cells of a row in line with the drawn part of the day. Those that are there already stay. */
function follow(d: Drawn, row: Row): void {
  const at = d.el.lastElementChild!;
  const [from, to] = inBand(row);
  const [oldFrom, oldTo] = d.shown;
  d.shown = [from, to];
  if (to <= oldFrom || from >= oldTo) return draw(at, cells(row, d.shown));
  for (let i = oldFrom; i < from; i++) at.firstElementChild!.remove();
  for (let i = to; i < oldTo; i++) at.lastElementChild!.remove();
  if (from < oldFrom) insert(at, "afterbegin", cells(row, [from, oldFrom]));
  if (to > oldTo) insert(at, "beforeend", cells(row, [oldTo, to]));
}

function channel({ c }: Row): Markup {
  const name = catalogue.name(c);
  return html`<button type="button" tabindex="-1" class="grid-ch" title="Regarder ${name}"><span class="lg ${!c.logo && "noimg"}">${pictures.logo(c.logo)}<span translate="no" class="ini">${initials(name)}</span></span><b translate="no" class="nl tall">${nameLine(favs.has(c.id) ? `★ ${name}` : name)}</b></button>`;
}

/** Puts the rows from a to b into the page, and takes the others out. The one with the focus stays. */
function place([a, b]: Range): void {
  for (const [i, { el }] of drawn) {
    if ((i >= a && i < b) || el.contains(document.activeElement)) continue;
    drop(el);
    drawn.delete(i);
  }
  const missing = new Map<number, Omit<Drawn, "el">>();
  const markup: Markup[] = [];
  for (let i = a; i < b; i++) {
    if (drawn.has(i)) continue;
    const row = rows[i]!;
    const head = channel(row);
    const shown = inBand(row);
    missing.set(i, { channel: String(head), list: listOf(row), shown, cut: -1 });
    markup.push(
      html`<div class="grid-row" data-r="${i}" style="top:${i * ROW}px">${head}<div>${cells(row, shown)}</div></div>`,
    );
  }
  if (!missing.size) return;
  const made = make(html`<div>${markup}</div>`);
  for (const [i, d] of missing) {
    const row = made.firstElementChild as HTMLElement;
    drawn.set(i, { el: row, ...d });
    el("gRows").append(row);
  }
}

/** Keeps the title of what the channels cover in part readable in the rest of its cell. */
function keepTitle(d: Drawn, row: Row, edge: number): void {
  const list = listOf(row);
  const cells = d.el.lastElementChild!.children as HTMLCollectionOf<HTMLElement>;
  const at = placeAt(list, guideTime(timeAt(edge, span), shift));
  const [first] = d.shown;
  if (at !== d.cut) cells[d.cut - first]?.classList.remove("cut", "gone", "one", "none");
  d.cut = at;
  const covered = cells[at - first];
  const p = shiftP(list[at] ?? null, shift);
  if (!covered || !p) return;
  const place = cellOf(p, span);
  const free = rest(place, edge);
  const { classList } = covered;
  classList.toggle("cut", free < place.width);
  classList.toggle("gone", !free);
  classList.toggle("none", free < TITLE);
  classList.toggle("one", free < LINES);
  covered.style.setProperty("--rest", `${free}px`);
}

function clear(): void {
  drawn.clear();
  el("gRows").replaceChildren();
}

/** Brings the page in line with where the user is. */
function sync(beside = SCREENS_BESIDE): void {
  const screen = width - side;
  const near = (screens: number): Range => [
    Math.max(0, left - screens * screen),
    Math.min(x(span.to, span), left + (1 + screens) * screen),
  ];
  const focus = focused();
  if (!covers(...band, ...near(SCREENS_BESIDE / 2))) {
    band = near(beside);
    for (const [i, d] of drawn) follow(d, rows[i]!);
  }
  const more = beside && ROWS_BESIDE * ROW;
  place(rangeFor({ n: rows.length, cols: 1, rowStep: ROW }, top, top + height - HEAD, more));
  for (const [i, d] of drawn) keepTitle(d, rows[i]!, left);
  if (focus && !focused()) (cellAt(focus) ?? el("gSc")).focus({ preventScroll: true });

  markHours();
  const now = x(Date.now(), span);
  el("gBack").hidden = !rows.length || (!choice.day && now >= left && now <= left + screen);
}

// The whole

const minuteNow = (): number => Math.floor(Date.now() / 60_000);

const dayLabel = (): string => (choice.day ? fullDate(new Date(span.from)) : "Aujourd'hui");

function ruler(): Markup {
  const marks: Markup[] = [];
  for (let t = span.from; t < span.to; t += HALF_HOUR)
    marks.push(html`<time style="left:${x(t, span)}px">${timeFr(t)}</time>`);
  return html`${marks}`;
}

/** Takes the measures of the scrolled part. False when they are the same as before. */
function measure(): boolean {
  const sc = el("gSc");
  const before = [width, height, side].join();
  side = sideOf(innerWidth / pageZoom());
  [width, height] = [sc.clientWidth, sc.clientHeight];
  sc.style.setProperty("--gside", `${side}px`);
  return before !== [width, height, side].join();
}

/** Draws everything anew, where the user is. */
function redraw(): void {
  const focus = focused();
  band = [0, 0];
  minute = minuteNow();
  clear();
  // What is seen of it comes at once.
  sync(0);
  afterPicture(() => isOpen() && sync());
  if (focus) (cellAt(focus) ?? el("gSc")).focus({ preventScroll: true });
}

/** What an hour of the ruler takes, px. */
const HOUR_WIDE = 42;

/** Leaves out the hours that are in sight in part only, and the one that the clock stands on. */
function markHours(): void {
  const clock = el("gClock").hidden ? Number.NaN : x(Date.now(), span);
  for (const [i, hour] of [...el("gHours").children].entries()) {
    const at = x(span.from + i * HALF_HOUR, span);
    const beside = clock - at;
    const isCut = at < left || at + HOUR_WIDE > left + width - side;
    hour.classList.toggle("gone", isCut || (beside > -30 && beside < 70));
  }
}

/** The line at the present moment, with its clock in the ruler. */
function markNow(): void {
  const now = Date.now();
  const at = x(now, span);
  const [line, clock] = [el("gLine"), el("gClock")];
  clock.hidden = line.hidden = !rows.length || now < span.from || now > span.to;
  clock.style.left = line.style.left = `${at}px`;
  clock.textContent = timeFr(now);
  markHours();
}

const LOADING = html`<i class="spin"></i><b>Chargement du guide…</b>`;
const NONE = html`${ic("cal")}<b>Aucun programme à afficher</b><span>Chargez le guide (bouton « Sources du guide ») ou choisissez une autre catégorie.</span>`;
const NOT_FOUND = html`${ic("search")}<b>Aucun résultat</b>`;

/** The guide is on its way: how many channels it will have, nobody knows. */
let coming: Promise<unknown> | undefined;

function say(): void {
  const n = rows.length;
  const now = catalogue.guideComing();
  el("gInfo").textContent = now
    ? "Chargement du guide…"
    : n
      ? `${count(n)} ${n > 1 ? "chaînes" : "chaîne"} avec programme`
      : "";
  el("gNone").hidden = n > 0;
  el("gCv").classList.toggle("bare", !n);
  update(el("gNone"), now ? LOADING : choice.q.trim() ? NOT_FOUND : NONE);
  if (!now || now === coming) return;
  coming = now;
  const again = () => isOpen() && say();
  now.then(again, again);
}

/** Finds the chosen channels that have programmes now. */
function fill(): void {
  rows = pick();
  const n = rows.length;
  say();
  el("gCv").style.height = `${HEAD + n * ROW}px`;
  markNow();
}

// Going about

/** Goes to a place of the grid; `smooth`: so that the eye can follow. */
function scroll(to: { left?: number; top?: number }, smooth = false): void {
  const inside = (v: number, size: number) => Math.max(0, Math.min(v, size));
  const goal = {
    left: inside(to.left ?? left, side + x(span.to, span) - width),
    top: inside(to.top ?? top, HEAD + rows.length * ROW - height),
  };
  const sc = el("gSc");
  bound = smooth && !still() ? goal.left : undefined;
  if (bound !== undefined) return sc.scrollTo({ ...goal, behavior: "smooth" });
  // Drawn first: scrolling costs a layout, and one is enough.
  if (goal.left !== left || goal.top !== top) {
    ({ left, top } = goal);
    sync();
  }
  sc.scrollTo({ ...goal, behavior: "instant" });
}

/** Draws the chosen day and channels. `first`: the grid is being opened. */
function arrange(first = false): void {
  span = spanOf(choice.day, Date.now());
  el("gDay").textContent = dayLabel();
  update(el("gHours"), ruler());
  el("gCv").style.width = `${side + x(span.to, span)}px`;
  if (!choice.day) left = Math.max(0, x(Date.now(), span) - nowAt());
  else if (first) left = 0;
  shift = eo();
  fill();
  redraw();
}

/** So many rows more stand above those in view, which stay under the pointer. */
function keepPlace(more: number): void {
  const moved = [...drawn];
  drawn.clear();
  for (const [i, d] of moved) {
    const now = i + more;
    drawn.set(now, d);
    d.el.dataset["r"] = String(now);
    d.el.style.top = `${now * ROW}px`;
  }
  top += more * ROW;
  el("gSc").scrollTop = top;
}

/**
 * Brings the open grid in line with what the guide holds now, where it stands. Changes come by the dozen, and most
 * concern few of its rows or none.
 */
export function render(): void {
  const before = rows.length;
  const first = Math.floor(top / ROW);
  const seen = top > 0 ? rows[first]?.c.id : undefined;
  findChannels();
  fill();
  const now = seen === undefined ? -1 : rows.findIndex(({ c }) => c.id === seen);
  const more = now < 0 ? 0 : now - first;
  if (more) keepPlace(more);
  if (shift !== eo() || minute !== minuteNow()) {
    shift = eo();
    return redraw();
  }
  const focus = focused();
  let same = rows.length === before && !more;
  for (const [i, d] of drawn) {
    const row = rows[i];
    if (row && listOf(row) === d.list && String(channel(row)) === d.channel) continue;
    same = false;
    drop(d.el);
    drawn.delete(i);
  }
  if (same) return;
  sync();
  if (focus && !focused()) (cellAt(focus) ?? el("gSc")).focus({ preventScroll: true });
}

function layout(): void {
  arrange();
  scroll({});
}

/** Shows another day, at the hour that the ruler shows now. Today is shown at the present moment. */
function goDay(day: number): void {
  const hour = new Date(timeAt(bound ?? left, span));
  choice.day = day;
  const to = spanOf(day, Date.now());
  left = x(new Date(to.from).setHours(hour.getHours(), hour.getMinutes(), hour.getSeconds()), to);
  layout();
}

function goTo(t: number, before: number): void {
  // Left open for long, the grid ends too soon after that moment.
  if (choice.day || x(t, span) + width > x(span.to, span)) goDay(0);
  scroll({ left: x(t, span) - before }, true);
}

/** A programme of the grid: its row, and its place in the row's list. */
interface Place {
  row: number;
  i: number;
}

/** The moment that the keyboard is at: it goes up and down along it. */
let moment = 0;

const cellAt = ({ row, i }: Place): HTMLElement | null =>
  drawn.get(row)?.el.querySelector<HTMLElement>(`[data-i="${i}"]`) ?? null;

function placeOf(target: Element | null): Place | undefined {
  const at = (name: string) => Number(target?.closest<HTMLElement>(`[data-${name}]`)?.dataset[name] ?? -1);
  const [row, i] = [at("r"), at("i")];
  return row < 0 ? undefined : { row, i };
}

const focused = (): Place | undefined => {
  const at = placeOf(document.activeElement);
  return at && at.i >= 0 ? at : undefined;
};

/** Gives a programme the focus, with enough of it in sight. False when the day has no such programme. */
function focus(to: Place): boolean {
  const row = rows[to.row];
  const p = shiftP((row && listOf(row)[to.i]) ?? null, shift);
  if (!p || p.e <= span.from || p.s >= span.to) return false;
  const cell = cellOf(p, span);
  const enough = Math.min(cell.width, EVENING_AT * 2);
  const y = to.row * ROW;
  const far = rest(cell, left) < enough || cell.left + enough > left + width - side;
  scroll({
    left: far ? cell.left - EVENING_AT : left,
    top: Math.max(Math.min(top, y), y + ROW + HEAD - height),
  });
  cellAt(to)?.focus({ preventScroll: true });
  return true;
}

function sideways(at: Place | undefined, step: -1 | 1, held: boolean): void {
  if (!at) return scroll({ left: (bound ?? left) + step * PER_HOUR }, !held);
  const to = { row: at.row, i: at.i + step };
  if (focus(to)) moment = Math.max(guideTime(span.from, shift), listOf(rows[to.row]!)[to.i]!.s);
}

function upright(at: Place | undefined, step: number): void {
  if (!at) {
    // What is on now, unless the user went to another hour.
    const from = bound ?? left;
    const now = x(Date.now(), span);
    const isSeen = !choice.day && now >= from && now <= from + width - side;
    moment = guideTime(isSeen ? Date.now() : timeAt(from + EVENING_AT, span), shift);
  }
  let row = at ? Math.max(0, Math.min(at.row + step, rows.length - 1)) : Math.ceil(top / ROW);
  // Past channels with nothing on that day, as far as a key has time to read their programmes.
  for (let tries = 100; rows[row]; row += Math.sign(step)) {
    if (!tries--) {
      // The next press goes on from here.
      el("gSc").focus({ preventScroll: true });
      return scroll({ top: row * ROW });
    }
    const i = placeAt(listOf(rows[row]!), moment);
    if (focus({ row, i }) || focus({ row, i: i - 1 })) return;
  }
}

function onKey(e: KeyboardEvent): void {
  const target = e.target as Element;
  if (e.ctrlKey || e.altKey || e.metaKey || target.matches("input, select, .grid-key")) return;
  const at = focused();
  const page = Math.max(1, Math.floor(height / ROW) - 1);
  const across = { ArrowLeft: -1, ArrowRight: 1 }[e.key] as -1 | 1 | undefined;
  const down = { ArrowUp: -1, ArrowDown: 1, PageUp: -page, PageDown: page }[e.key];
  if (across) sideways(at, across, e.repeat);
  else if (down && (at || (e.key === "ArrowDown" && target.id === "gSc"))) upright(at, down);
  else return;
  e.preventDefault();
}

function onPress(e: Event): void {
  const at = placeOf(e.target as Element);
  const chosen = at && rows[at.row];
  if (!chosen) return;
  const p = shiftP(listOf(chosen)[at.i] ?? null, shift);
  if (p && !isOn(p, Date.now())) {
    // It has the focus again once its guide is closed, and the keyboard goes on from there.
    const { s, e } = listOf(chosen)[at.i]!;
    if (moment < s || moment >= e) moment = Math.max(guideTime(span.from, shift), s);
    return shell.openGuide(chosen.c, p.s);
  }
  el<HTMLDialogElement>("dGrid").close();
  void shell.play(chosen.c);
}

// The dialog

const tools = (): Markup => html`<div class="grid-tools">
  <select id="gGrp" class="field" aria-label="Catégorie"></select>
  <input id="gQ" class="field" type="search" placeholder="Filtrer les chaînes…" aria-label="Filtrer les chaînes" autocomplete="off" spellcheck="false">
  <div class="grid-day">
    <button type="button" data-day="-1" title="Jour précédent" aria-label="Jour précédent">${ic("left", 20)}</button>
    <b id="gDay" aria-live="polite"></b>
    <button type="button" data-day="1" title="Jour suivant" aria-label="Jour suivant">${ic("right", 20)}</button>
  </div>
  <button type="button" id="gNow" class="btn gh">Maintenant</button>
  <button type="button" id="gEve" class="btn gh" title="Aller à ce soir, 21 h">Ce soir</button>
</div>`;

const legend = (): Markup =>
  html`<ul class="grid-key" tabindex="0" aria-label="Genres">${Object.entries(GENRES).map(([g, label]) => html`<li data-g="${g}">${label}</li>`)}</ul>`;

function build(): void {
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dGrid" aria-labelledby="gTit">
      ${dlgHead("gTit", "Programme TV", tools())}
      <div id="gSc" tabindex="0" autofocus role="region" aria-label="Programmes">
        <div id="gCv">
          <div id="gTop"><div id="gHours"></div><b id="gClock"></b></div>
          <div id="gRows"></div>
          <i id="gLine"></i>
        </div>
        <div id="gNone" class="empty"></div>
      </div>
      <button type="button" id="gBack" class="btn pri">${ic("clock", 16)}Maintenant</button>
      <footer><span id="gInfo"></span>${legend()}<button type="button" class="btn" data-close>Fermer</button></footer>
    </dialog>`,
  );

  const now = () => goTo(Date.now(), nowAt());
  el("gNow").onclick = now;
  el("gBack").onclick = now;
  el("gEve").onclick = () => goTo(new Date().setHours(21, 0, 0, 0), EVENING_AT);
  for (const button of el("dGrid").querySelectorAll<HTMLElement>("[data-day]"))
    button.onclick = () => goDay(choice.day + Number(button.dataset["day"]));
  el("gGrp").onpointerdown = el("gGrp").onfocus = fillGroups;
  el("gGrp").onchange = () => {
    choice.grp = el<HTMLSelectElement>("gGrp").value;
    layout();
  };
  const filter = debounce(async () => {
    const { value } = el<HTMLInputElement>("gQ");
    const found = choice.grp === "__fav" ? undefined : await find(latest, () => value);
    if (value === el<HTMLInputElement>("gQ").value) show(value, found);
  }, 150);
  el("gQ").oninput = () => filter();

  const sc = el("gSc");
  let frame = 0;
  const scrolled = () => {
    frame = 0;
    ({ scrollLeft: left, scrollTop: top } = sc);
    if (bound !== undefined && Math.abs(left - bound) < 1) bound = undefined;
    sync();
  };
  sc.addEventListener("scroll", () => (frame ||= requestAnimationFrame(scrolled)), { passive: true });
  // The user's hand goes elsewhere.
  for (const hand of ["wheel", "pointerdown"])
    sc.addEventListener(hand, () => (bound = undefined), { passive: true });
  el("gRows").addEventListener("click", onPress);
  el("dGrid").addEventListener("keydown", onKey);
  // The next opening is quicker without them, and a guide that is replaced meanwhile can leave.
  el("dGrid").addEventListener("close", () => {
    if (isOpen()) return;
    clear();
    rows = channels = [];
    fit = { found: [] };
    ahead = undefined;
  });
  new ResizeObserver(() => {
    if (!isOpen() || !measure()) return;
    el("gCv").style.width = `${side + x(span.to, span)}px`;
    redraw();
  }).observe(sc);
}

export function open(ctx: Shell): void {
  shell = ctx;
  if (!$("#dGrid")) build();
  choice.day = 0;
  findChannels();
  showGroup();
  // The first time it has to be shown to be measured. Afterwards it is drawn before: that saves a layout.
  if (!width) {
    openDlg("#dGrid");
    measure();
  }
  arrange(true);
  openDlg("#dGrid");
  if (measure()) redraw();
  scroll({});
}
