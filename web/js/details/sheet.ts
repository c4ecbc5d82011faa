/*
 * Draws the page of a film or series inside #det, answers its buttons and empties it when it
 * closes. openDet draws what the catalogue item already holds, then ask adds the provider's answer
 * and hands over to fill. The open sheet is the Opening in `now`; work that was waiting compares
 * itself with it before touching the page. Closing goes through the body's class "det": whoever
 * removes it, the observer set up by installSheet notices and clears the state. installSheet has
 * to run once before any sheet is opened.
 */
import { isShared } from "../../common/people/account";
import { factsIn } from "../../common/titles/facts";
import { likeOf, SAID, setLike } from "../../common/titles/recs";
import { catalogue } from "../catalogue";
import { hear } from "../changes";
import {
  autoTrailer,
  heroHtml,
  openPage,
  providerTells,
  softBg,
  stopAuto,
  titleYear,
  trailer,
} from "../fiche";
import { inLater } from "../lib/later";
import { resumeFrom } from "../lib/resume";
import { isEnglish } from "../lib/title";
import { isRow, type Row } from "../lib/told";
import { zoomOpen } from "../lib/zoomopen";
import { kidsGate, suits } from "../locks";
import { leave } from "../page/focus";
import { pictures } from "../pictures";
import { playing } from "../playing";
import { canDl } from "../recui";
import { getPos, opt, S } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import { toast } from "../ui";
import { $, draw, fmtT, html, ic, type Markup, make } from "../util";
import * as Episodes from "./episodes";
import { versionLabel } from "./facts";
import { drawFacts, drawPlot, fill } from "./fill";
import { type Opening, shell } from "./shell";
import { actorWorks } from "./works";

/* The sheet of a film or series: drawn at once with what the catalogue knows, then filled. */

const det = (): HTMLElement => $("#det")!;
const { classList: page } = document.body;

/**
 * Undefined while no sheet is open. It is compared by identity, so opening the same title again
 * makes a new Opening and the older one is no longer alive.
 */
let now: Opening | undefined;
/** Openings so far: one that still asks for a PIN gives way to the next. */
let turn = 0;
/**
 * What the provider last told of the open title. It is emptied at each opening and kept when a
 * later question brings no details, so that "retry" still has something to fill from.
 */
let info: Row = {};

/** For the button "Autre chose" of the next sheet, and of the open one. */
let another: (() => void) | undefined;
/**
 * The action that belongs to the open sheet, moved here from `another` when the sheet is drawn.
 */
let other: typeof another;
/**
 * Call it just before openDet: the next opening takes the function and clears it, even if that
 * opening then stops at the PIN.
 */
export function setSup(f: () => void): void {
  another = f;
}

// Buttons

const button = (act: string, icon: string, label: string, cls = ""): Markup =>
  html`<button type="button" class="btn ${cls}" data-do="${act}">${ic(icon, 19)}<span>${label}</span></button>`;

/** A round button: its name stands beside it where there is room for a row of them only. */
const round = (act: string, icon: string, label: string, name: string, on?: boolean): Markup =>
  html`<button type="button" class="ib" data-do="${act}" title="${label}" aria-label="${label}" ${
    on !== undefined && html`aria-pressed="${String(on)}"`
  }>${ic(icon, 20)}<span>${name}</span></button>`;

const favBtn = (id: ItemId): Markup =>
  catalogue.favAll().has(id)
    ? round("fav", "star", "Retirer des favoris", "Favori ✓", true)
    : round("fav", "star", "Ajouter aux favoris", "Favoris", false);

const laterBtn = (id: ItemId): Markup =>
  round(
    "later",
    "clock",
    isShared() ? "Plus tard : liste synchronisée sur tous vos appareils" : "À voir plus tard",
    "Plus tard",
    inLater(S, id),
  );

/**
 * The two buttons show one stored mark, 1 or -1, so at most one of them is pressed.
 */
function opinions(c: CatalogItem): Markup[] {
  const mark = likeOf(c);
  return [
    round("like", "tup", "J'aime : plus de titres dans ce style", "J'aime", mark === 1),
    round("dislike", "tdown", "Pas pour moi : il ne sera plus proposé", "Pas pour moi", mark === -1),
  ];
}

/** Says what the user thinks of a title; said again, it is taken back. */
function judge(c: CatalogItem, mark: 1 | -1): void {
  // setLike gives back the mark that stands afterwards, which needn't be `mark`: the toast is
  // chosen by the result. This `now` hides the module's own one inside the function.
  const now = setLike(c, mark);
  showMarks();
  toast(SAID[now], "ok");
}

/**
 * 0 stands for "from the beginning", and is also the answer for an item without an address.
 */
const resumeAt = ({ url }: CatalogItem): number => (url ? resumeFrom(getPos(url)) : 0);

/**
 * An item with a `sid` is a series and gets "next", which Episodes resolves. A film left at 754
 * seconds gets two buttons, to resume there or to restart; at 0 it gets one, and without an
 * address none.
 */
function mainButtons(c: CatalogItem): Markup {
  if (c.sid !== undefined) return button("next", "play", "Lecture", "pri");
  const at = resumeAt(c);
  if (at)
    return html`${button("play", "play", `Reprendre à ${fmtT(at)}`, "pri")}${button("restart", "rewind", "Depuis le début")}`;
  return html`${!!c.url && button("play", "play", "Lecture", "pri")}`;
}

function buttons(c: CatalogItem): Markup {
  const film = c.sid === undefined && !!c.url;
  return html`${[
    mainButtons(c),
    other && button("other", "wand", "Autre chose"),
    button("trailer", "film", "Bande-annonce"),
    favBtn(c.id),
    laterBtn(c.id),
    opinions(c),
    film &&
      canDl() &&
      round("download", "download", "Télécharger : pour le regarder sans connexion", "Télécharger"),
    film && globalThis.ext && round("vlc", "ext", "Ouvrir dans VLC", "VLC"),
  ]}`;
}

// The page

function versions(c: CatalogItem): Markup | false {
  // The list includes the open item itself, so a single entry means there is nothing to choose
  // from. Versions behind the lock are taken out before counting, so they don't show in the number
  // either.
  const all = catalogue.versions(c).filter((v) => !catalogue.hiddenByLock(v));
  return (
    all.length > 1 &&
    html`<section id="dvers"><h2>${ic("layers", 17)}${opt("mergeVod") ? `${all.length} versions : choisissez la langue ou la qualité` : "Autres versions"}</h2><div>${all.map(
      (v) =>
        html`<button type="button" class="btn" data-do="open" data-id="${v.id}" aria-pressed="${String(v === c)}">${versionLabel(v)}</button>`,
    )}</div></section>`
  );
}

function drawSheet({ c, D, tt }: Opening): void {
  draw(
    D,
    html`${heroHtml()}
    <i id="dtop"></i>
    <button type="button" id="dback" data-do="back">${ic("back", 20)}<span>Retour</span></button>
    <header>
      <div id="dpo" class="po ${!c.logo && "noimg"}">${
        c.logo &&
        html`<img src="${pictures.src(c.logo, 500)}" alt="" decoding="async" referrerpolicy="no-referrer">`
      }<span translate="no" class="ini">${tt}</span></div>
      <div class="dtx">
        <h1 translate="no" id="dname" class="${tt.length > 44 && "long"}">${tt}</h1>
        <p id="dfacts"></p>
        <div id="drow">${buttons(c)}</div>
        <div id="dplot"></div>
      </div>
    </header>
    ${versions(c)}
    ${c.sid !== undefined && html`<section id="deps">${Episodes.waiting()}</section>`}
    <section id="dcast"></section>
    <section id="dsaga"></section>`,
  );
}

// Opening and closing

/** The poster that was pressed last, and when: the sheet grows out of it. */
let touched: { img: HTMLElement; at: number } | undefined;

/**
 * A press outside any poster or card clears the memory, so a sheet opened from there doesn't grow
 * out of an older picture.
 */
function onTouch({ target }: Event): void {
  const img = (target as Element).closest?.(".po, .c, .hc, .card, .hero")?.querySelector("img");
  touched = img ? { img, at: performance.now() } : undefined;
}

/**
 * Uses up the remembered press, so it serves one opening. A poster pressed at 1000 ms and a sheet
 * asked for at 2300 ms are 1300 ms apart, over the limit of 1200, and give no origin. Pictures
 * inside the sheet are refused because the sheet is about to be redrawn.
 */
function origin(D: HTMLElement): HTMLElement | undefined {
  const from = touched;
  touched = undefined;
  if (!from || performance.now() - from.at > 1200 || !from.img.isConnected || D.contains(from.img)) return;
  return from.img;
}

/** When the open sheet came, on the clock of events. */
let openedAt = 0;

/**
 * The turn, the "Autre chose" action and the pressed poster are all taken before the first await.
 * While the PIN is being asked, another opening could otherwise claim them, or the poster's press
 * would grow too old.
 */
export async function openDet(c: CatalogItem): Promise<void> {
  const mine = ++turn;
  const next = another;
  another = undefined;
  const D = det();
  const from = origin(D);
  if (catalogue.hiddenByLock(c) && !(await shell.unlock())) return;
  // Another sheet was asked for, or the open one closed, while the PIN was being entered.
  if (mine !== turn) return;

  stopAuto();
  // `alive` closes over this very object, which is why it is false as soon as `now` holds another
  // opening or none.
  const o: Opening = { c, D, ...titleYear(c), alive: () => now === o };
  now = o;
  openedAt = performance.now();
  info = {};
  other = next;
  Episodes.clear();
  D.dataset["id"] = c.id;
  D.classList.remove("hasbd");
  // The skeleton comes first: the facts and the plot are drawn into elements that it creates.
  drawSheet(o);
  drawFacts(o, factsIn(c, {}));
  // An English plot isn't shown at this stage; the waiting line takes its place until fill has
  // run.
  const plot = c.plot && !isEnglish(c.plot) ? c.plot : "";
  drawPlot(o, plot ? html`<p translate="no">${plot}</p>` : html`<p class="wait">Chargement du résumé…</p>`);
  page.add("det");
  D.scrollTop = 0;
  // Without a primary button the sheet itself takes the focus, which its tabIndex of -1 allows.
  ($(".pri", D) ?? D).focus({ preventScroll: true });
  if (c.logo) zoomOpen(from, () => $("#dpo", D));

  void softBg(D, pictures.src(c.logo, 220));
  if (c.sid === undefined) Episodes.probe(c, c.url);
  // Not awaited, so the question whether the title suits the profile doesn't hold back the
  // provider's answer. The sheet may have changed by then, hence the second look at `now`.
  void suits(c).then((may) => may && now === o && autoTrailer(D, o));
  await ask(o);
}

/** Asks the provider, and fills the sheet with its answer or without. */
async function ask(o: Opening): Promise<void> {
  const { c } = o;
  let problem = "";
  // A failure becomes a null answer and a message, so the sheet is still filled with what is
  // known.
  const answer = await providerTells(c).catch((e) => {
    problem = `Épisodes indisponibles : ${(e as Error).message}.`;
    return null;
  });
  if (!o.alive()) return;
  if (isRow(answer?.["info"])) info = answer["info"];
  // A missing duration becomes NaN, which fails the test `> 0` below and stores no length.
  const seconds = Number(info["duration_secs"]);
  if (c.sid !== undefined) Episodes.showEpisodes(o, answer, problem);
  else if (seconds > 0 && c.url) playing.lengths.set(c.url, seconds);
  await fill(o, info);
}

const close = (): void => page.remove("det");

/** The shell closes the sheet by taking the page's class away, wherever that happens. */
function onPage(): void {
  // The observer reports every change of the body's classes; only the loss of "det" while a sheet
  // is open counts.
  if (!now || page.contains("det")) return;
  const { D } = now;
  now = undefined;
  // Also drops an opening that is still waiting for its PIN.
  turn++;
  stopAuto();
  delete D.dataset["id"];
  leave(D);
  D.replaceChildren();
}

// What is pressed

function play({ c }: Opening, pos: number): void {
  // A film has no episode before or after it, so the context of an earlier series is cleared
  // before playing.
  shell.setEpCtx(null);
  void shell.play(c, { pos });
}

/** Its address, which may be another one since the sheet was opened. */
const urlOf = ({ c }: Opening): string => (catalogue.get(c.id) ?? c).url!;

/** Takes the focus from a button that is about to go. */
const rest = ({ D }: Opening): void => D.focus({ preventScroll: true });

type Act = (o: Opening, el: HTMLElement) => unknown;
const place = (el: HTMLElement): number => Number(el.dataset["i"]);

/**
 * Keys are the `data-do` values of the buttons, including those drawn by other modules into the
 * sheet. A name without an entry is ignored by onClick.
 */
const ACTS: Record<string, Act> = {
  back: close,
  play: (o) => play(o, resumeAt(o.c)),
  restart: (o) => play(o, 0),
  next: Episodes.playNext,
  other: () => other?.(),
  async trailer(o) {
    const { tt, yr, serie, c } = o;
    if (await kidsGate(c, () => now !== o)) await trailer(tt, yr, serie, c);
  },
  fav: ({ c }, el) => shell.toggleFav(c.id, el),
  later: ({ c }) => shell.laterToggle(c),
  like: ({ c }) => judge(c, 1),
  dislike: ({ c }) => judge(c, -1),
  download: (o) => shell.download(o.c.id, urlOf(o), catalogue.name(o.c)),
  vlc: (o) => shell.extOpen(urlOf(o)),
  open(_, el) {
    const c = catalogue.get(el.dataset["id"]!);
    if (c && c !== now?.c) void openDet(c);
  },
  season: (o, el) => Episodes.showSeason(o, Number(el.dataset["s"])),
  episode: (o, el) => Episodes.playFrom(o, place(el)),
  save: (o, el) => Episodes.saveEpisode(o, place(el)),
  again(o) {
    // The pressed button lies in the section that is redrawn next; removing it while focused would
    // lose the keyboard's place.
    rest(o);
    draw($("#deps", o.D)!, Episodes.waiting());
    void ask(o);
  },
  more({ D }, el) {
    const all = $("#dplot", D)!.classList.toggle("all");
    el.textContent = all ? "Réduire" : "Lire la suite";
  },
  retry(o) {
    rest(o);
    void fill(o, info, true);
  },
  web: ({ tt, yr }) =>
    openPage(`https://www.google.com/search?q=${encodeURIComponent(`${tt} ${yr} synopsis`)}`),
  actor: (_, el) => actorWorks(el.dataset["name"]!, el),
};

function onClick({ target, detail, timeStamp }: MouseEvent): void {
  // The second half of a double click on the poster.
  if (detail > 1 && timeStamp - openedAt < 500) return;
  // One listener serves the whole sheet, so buttons drawn later work without being registered.
  const el = (target as Element).closest<HTMLElement>("[data-do]");
  if (el && now) ACTS[el.dataset["do"]!]?.(now, el);
}

/** Whoever rests on an episode may play it. */
function onOver({ target }: Event): void {
  const el = (target as Element).closest<HTMLElement>('[data-do="episode"]:not([data-p])');
  if (!el) return;
  // Marks the element so that moving the mouse over it again doesn't probe the same address twice.
  el.dataset["p"] = "1";
  if (now) Episodes.probe(now.c, Episodes.urlAt(place(el)));
}

/** After a change of the user's lists or mind: the buttons of the open sheet say where its title stands. */
function showMarks(): void {
  if (!now) return;
  const { c, D } = now;
  for (const fresh of [favBtn(c.id), laterBtn(c.id), ...opinions(c)].map((markup) => make(markup))) {
    const old = $(`[data-do="${fresh.dataset["do"]}"]`, D)!;
    // Has to be read before the replacement, since an element that leaves the document loses the
    // focus.
    const focused = old === document.activeElement;
    old.replaceWith(fresh);
    if (focused) fresh.focus({ preventScroll: true });
  }
}

/** A picture that can't be shown leaves its place to what is behind it. */
function onBroken({ target }: Event): void {
  if (!(target instanceof HTMLImageElement)) return;
  target.closest(".im")?.classList.add("bare");
  target.remove();
}

export function installSheet(): void {
  const D = det();
  D.hidden = false;
  D.tabIndex = -1;
  D.addEventListener("click", onClick);
  D.addEventListener("mouseover", onOver, { passive: true });
  // Error events of images don't bubble, so they can only be heard here while capturing.
  D.addEventListener("error", onBroken, true);
  addEventListener("pointerdown", onTouch, { capture: true, passive: true });
  hear(["fav", "lists"], showMarks);
  hear("catalogue", () => now && Episodes.read(now));
  new MutationObserver(onPage).observe(document.body, { attributes: true, attributeFilter: ["class"] });
}
