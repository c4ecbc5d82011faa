/*
 * Asks a new user which countries to keep and which style to wear, in a dialog built when needed
 * and removed when it closes. `run` groups the catalogue by country, ticks the proposed ones and
 * fills the page. A click on a style is applied at once, whereas the countries count when the form
 * is submitted: `keepOnly` then adds the categories of the unticked ones to `S.hg`. However the
 * dialog closes, the wizard is marked as done and the shell commits, so `init` must have run by
 * then.
 */
import "./wizard.css";
import { sync } from "./devices";
import { type Country, countriesOf, NAMES } from "./lib/countries";
import { LIGHT, THEMES } from "./lib/themes";
import { setupPin } from "./profiles";
import { S, setOpt } from "./store";
import type { ItemType } from "./types/catalog";
import type { Offered } from "./types/ctx";
import { openDlg, toast } from "./ui";
import { $, $$, count, draw, html, ic, type Markup, make, s } from "./util";
import { wear } from "./wear";

/* The first steps after the first source: which countries to keep, and which look. One press accepts what is proposed. */

export { tagOfGroup } from "./lib/countries";

type Shell = Pick<Offered, "commit">;

let shell: Shell;

interface Group {
  name: string;
  type: ItemType;
  n: number;
}

/**
 * Countries past this number are neither shown nor hidden: `keepOnly` gets the same shortened
 * list.
 */
const MOST = 24;
/** Two countries need no choice. */
const FEW = 3;
/** Nobody has read the questions so soon, ms: the press was for what was there before them. */
const UNREAD = 600;

/** The countries of the whole catalogue, the largest first. */
function countries(): Country<Group>[] {
  // Keyed by type and name, the form that `S.hg` has too: "DE | Sport" live and "DE | Sport" of
  // films are two groups, each with its own count.
  const groups = new Map<string, Group>();
  for (const { type = "live", group: name } of S.ch) {
    const key = `${type}|${name}`;
    const group = groups.get(key);
    if (group) group.n++;
    else groups.set(key, { name, type, n: 1 });
  }
  return countriesOf(groups.values()).slice(0, MOST);
}

/** What most people who speak the language of this device watch. */
const proposed = (): string[] =>
  navigator.language.slice(0, 2).toUpperCase() === "NL" ? ["FR", "BE", "NL"] : ["FR", "BE"];

const el = <E extends HTMLElement>(id: string): E => $<E>(`#${id}`)!;

// The look

interface Style {
  n: string;
  bg: string;
  tx: string;
  /**
   * A key of `THEMES`, or empty for a style without one, whose panel is then drawn white.
   */
  th: string;
  /**
   * Left out where the style has no accent: `wear` then keeps the user's own.
   */
  acc?: string;
}

/**
 * The place in this list is the `data-i` of the button, by which a click finds its style again.
 */
const STYLES: readonly Style[] = [
  { n: "Nuit", bg: "#0e1322", tx: "#e8ebf5", th: "nuit" },
  { n: "Noir intégral", bg: "#000000", tx: "#f2f2f2", th: "oled" },
  { n: "Cinéma", bg: "#07070a", tx: "#f5f1e6", th: "cinema" },
  { n: "Graphite", bg: "#121212", tx: "#ededeb", th: "graphite" },
  LIGHT[0],
];

const swatch = ({ n, bg, tx, th }: Style, i: number): Markup => {
  const panel = th ? THEMES[th]!.p2 : "#ffffff";
  // Compared by background alone, so two styles must not share one.
  const on = bg === S.bg;
  return html`<button type="button" data-i="${i}" class="${on && "on"}" aria-pressed="${String(on)}" style="--wbg:${bg};--wtx:${tx};--wp:${panel}"><span><i></i><i></i></span>${n}</button>`;
};

const drawStyles = (): void => draw(el("wizT"), html`${STYLES.map(swatch)}`);

/**
 * The name is taken out first, because `wear` copies everything it is given into the state.
 */
function choose({ n: _, ...colours }: Style): void {
  wear(colours);
  drawStyles();
}

// The dialog

const country = ({ tag, n }: Country<Group>, on: boolean): Markup =>
  html`<label><input type="checkbox" value="${tag}" ${on && html`checked`}><b>${NAMES[tag]}</b><small>${count(n)}</small></label>`;

/**
 * The confirming button has no text yet, as that depends on whether countries are asked. With
 * `method="dialog"` a submit closes the dialog by itself, unless the event is cancelled.
 */
const page = (): Markup => html`<dialog id="dWiz" aria-labelledby="wizH">
  <form method="dialog">
    <header><h2 id="wizH">Bienvenue sur Vyn TV</h2></header>
    <div class="body">
      <section id="wizC">
        <h3>Quels pays garder ?</h3>
        <p>Les catégories des autres pays seront masquées. Vous pourrez les réafficher à tout moment.</p>
        <div id="wizL"></div>
      </section>
      <section>
        <h3>Votre style</h3>
        <div id="wizT"></div>
      </section>
      <button type="button" id="wizPin" class="btn gh">${ic("lock", 16)}Définir un code parental</button>
    </div>
    <footer>
      <button type="button" id="wizSkip" class="btn gh" data-close>Passer</button>
      <button type="submit" id="wizOk" class="btn pri"></button>
    </footer>
  </form>
</dialog>`;

/** Hides the categories of the countries that weren't ticked. Those without a country stay. */
function keepOnly(all: readonly Country<Group>[]): void {
  const ticked = new Set($$<HTMLInputElement>(":checked", el("wizL")).map((box) => box.value));
  // Without a tick every country listed would go, so this counts as no answer.
  if (!ticked.size) return;
  const others = all.filter(({ tag }) => !ticked.has(tag)).flatMap(({ groups }) => groups);
  // What was hidden before stays hidden, and the set keeps an entry from being there twice.
  S.hg = [...new Set([...S.hg, ...others.map(({ type, name }) => `${type}|${name}`)])];
  // Counts names, not entries: a category that exists both live and as films is one for the user.
  // Five entries with one such pair give 4.
  const names = new Set(others.map(({ name }) => name)).size;
  sync.soon(2500);
  if (names)
    toast(
      `${names} catégorie${s(names)} masquée${s(names)} (récupérable${s(names)} dans Éditer › Restaurer)`,
      "ok",
      { ms: 6000 },
    );
}

export function run(): void {
  if ($("#dWiz")) return;
  const dialog = make<HTMLDialogElement>(page());
  // It has to be in the page before anything is filled in, since `el` searches the whole document.
  $("#dAsk")!.before(dialog);
  const all = countries();
  const asks = all.length >= FEW;
  const first = proposed();
  el("wizC").hidden = el("wizSkip").hidden = !asks;
  el("wizOk").textContent = asks ? "Valider" : "C'est parti";
  draw(el("wizL"), html`${all.map((c) => country(c, first.includes(c.tag)))}`);
  drawStyles();
  // Listens on the container, because each choice draws the buttons anew and would take their
  // listeners away.
  el("wizT").addEventListener("click", (e) => {
    const i = (e.target as Element).closest<HTMLElement>("[data-i]")?.dataset["i"];
    // The index is still text here, so "0", the first style, passes the test.
    if (i) choose(STYLES[Number(i)]!);
  });

  const pin = el("wizPin");
  pin.hidden = !!S.pin;
  pin.addEventListener("click", async () => {
    // The button goes once `setupPin` answers true, and stays when it answers nothing.
    pin.hidden = (await setupPin()) ?? false;
  });

  const shown = performance.now();
  $("form", dialog)!.addEventListener("submit", (e) => {
    // A cancelled submit leaves the dialog open: at 200 ms the press is ignored, at 600 ms it
    // counts. With fewer than three countries nothing gets hidden.
    if (performance.now() - shown < UNREAD) e.preventDefault();
    else if (asks) keepOnly(all);
  });
  // Runs after a submit as well as after leaving with the button or Escape, so the questions count
  // as answered either way. Removing the element lets `run` open another.
  dialog.addEventListener("close", () => {
    void setOpt("wizardDone", true);
    dialog.remove();
    shell.commit();
  });
  openDlg(dialog);
  // Comes after opening, as nothing in a closed dialog can take the focus. Enter then accepts what
  // is proposed.
  el("wizOk").focus();
}

export function init(ctx: Shell): void {
  shell = ctx;
}
