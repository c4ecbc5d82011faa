/*
 * Draws the panels of the settings that show more than one value: looks, parental code, figures,
 * keys, help, log and program details. Each function takes its element, works out the content from
 * the present state and hands it to update. Panels with buttons mark them with data-do, and a
 * single click handler on the element reads that key through pressed. Calling a function again is
 * how a panel catches up with a change.
 */
import { naming } from "../../common/people/named";
import { catalogue } from "../catalogue";
import { locale } from "../lib/locale";
import { ACCENTS, LIGHT, THEMES } from "../lib/themes";
import { getLog, type PlayerLogEntry } from "../player";
import * as Profiles from "../profiles";
import { S } from "../store";
import { toast } from "../ui";
import { $, count, html, ic, type Markup, update } from "../util";
import { VERSION } from "../version";
import { wear } from "../wear";
import { program } from "./facts";
import { HELP, KEYS } from "./words";

export { usage } from "./usage";

/* The parts of the settings that are no single control. Each draws itself into its element, again and again. */

/** The key of the button that was pressed in a panel. */
const pressed = (e: Event): string =>
  (e.target as Element).closest<HTMLElement>("[data-do]")?.dataset["do"] ?? "";

// Themes

interface Look {
  /**
   * The label on the button; it is taken out before the look is applied.
   */
  n: string;
  bg: string;
  tx: string;
  /** A light one brings its accent; the others keep the user's. */
  acc?: string;
  /**
   * The key of the theme, passed to wear together with the colours.
   */
  th: string;
}

/**
 * The position in this list is the key of the button, so drawing and clicking must use the same
 * list in the same order.
 */
const LOOKS: readonly Look[] = [
  ...Object.entries(THEMES).map(([th, { n, bg, tx }]) => ({ n, bg, tx, th })),
  ...LIGHT,
];

const current = (on: boolean): Markup | false => on && html`aria-current="true"`;

export function themes(at: HTMLElement): void {
  update(
    at,
    html`<div class="set-looks">${LOOKS.map(
      ({ n, bg, tx }, i) =>
        html`<button type="button" data-do="${i}" style="--b:${bg};--t:${tx}" ${current(bg === S.bg)}><i></i><span>${n}</span></button>`,
    )}</div>
    <div class="set-dots">${ACCENTS.map(
      ([color, name]) =>
        html`<button type="button" data-do="${color}" style="--b:${color}" title="${name}" aria-label="${name}" ${current(color === S.acc)}></button>`,
    )}</div>`,
  );
  // Assigned, not added: drawing again replaces the handler, where addEventListener would pile up
  // new ones.
  at.onclick = (e) => {
    const what = pressed(e);
    // A click beside the buttons gives an empty key. The first look is still let through, as "0"
    // is a filled string.
    if (!what) return;
    // The key is either a position or a colour. "2" finds the third look; a colour such as
    // "#ff8a3d" becomes NaN, finds none, and so changes the accent alone.
    const { n: _, ...look } = LOOKS[Number(what)] ?? { n: "", acc: what };
    wear(look);
  };
}

// The parental code

const PIN: Readonly<Record<string, () => unknown>> = {
  new: Profiles.setupPin,
  change: Profiles.changePin,
  remove: Profiles.removePin,
};

export function pin(at: HTMLElement): void {
  // Text and buttons are chosen together, so that changing or removing is offered only when there
  // is a code.
  const [text, buttons] = S.pin
    ? [
        "Un code est défini. Il protège les catégories verrouillées et le passage du profil enfant à un autre profil.",
        html`<button type="button" class="btn" data-do="change">Modifier</button><button type="button" class="btn set-dg" data-do="remove">Supprimer</button>`,
      ]
    : [
        "Aucun code défini. Créez-en un pour verrouiller des catégories et créer un profil enfant.",
        html`<button type="button" class="btn pri" data-do="new">Créer un code</button>`,
      ];
  update(
    at,
    html`<div class="set-row"><div><b>Code PIN</b><small>${text}</small></div><nav>${buttons}</nav></div>`,
  );
  // A click beside the buttons finds no entry in PIN and does nothing.
  at.onclick = (e) => void PIN[pressed(e)]?.();
}

// Figures

export function counts(at: HTMLElement): void {
  const { live, film, serie } = catalogue.counts();
  const isShown = catalogue.visibles(true);
  // An id the catalogue doesn't know gives an empty list and vanishes in flatMap. Of 10
  // favourites, 2 unknown and 1 not visible leave 7.
  const favs = S.fav.flatMap((id) => catalogue.get(id) ?? []).filter(isShown).length;
  const tiles: [string, number][] = [
    ["Sources", S.srcs.length],
    ["Chaînes", live],
    ["Films", film],
    ["Séries", serie],
    ["Favoris", favs],
    ["Chaînes avec guide", catalogue.epgCount()],
  ];
  update(
    at,
    html`<dl class="set-tiles">${tiles.map(([label, n]) => html`<div><dd>${count(n)}</dd><dt>${label}</dt></div>`)}</dl>`,
  );
}

// To be read

export const keys = (at: HTMLElement): void =>
  update(
    at,
    html`<dl class="set-keys">${KEYS.filter(([, , when]) => !when || when()).map(
      ([caps, does]) =>
        html`<div><dt>${caps.split(" / ").map((cap) => html`<kbd>${cap}</kbd>`)}</dt><dd>${does}</dd></div>`,
    )}</dl>`,
  );

/**
 * An entry without when is always there. The others are asked at each drawing, so the list follows
 * what holds at that moment.
 */
export const help = (at: HTMLElement): void =>
  update(
    at,
    html`${HELP.filter(({ when }) => !when || when()).map(
      ({ q, a }) =>
        html`<details class="set-qa"><summary>${q}${ic("down", 16)}</summary><p>${a}</p></details>`,
    )}`,
  );

/**
 * Limits only what is shown; copying takes the whole log.
 */
const LAST = 80;
/** What the closed lock hides isn't named here either. */
function lines(all: readonly PlayerLogEntry[]): string {
  // Built once from all the messages, then used as the test that drops entries.
  const names = naming(all.map(({ m }) => m));
  const entries = all.filter(({ m }) => !names(m));
  return entries.map(({ t, m }) => `[${new Date(t).toLocaleTimeString(locale())}] ${m}`).join("\n");
}

async function copyLog(): Promise<void> {
  // Both outcomes become a boolean, so a refused clipboard raises no error here and just leaves
  // out the toast.
  const copied = await navigator.clipboard.writeText(lines(getLog())).then(
    () => true,
    () => false,
  );
  if (copied) toast("Journal copié", "ok");
}

export function log(at: HTMLElement): void {
  // Cut first, filtered afterwards: if 5 of the last 80 entries are hidden, 75 are shown, without
  // older ones filling up.
  const said = lines(getLog().slice(-LAST));
  update(
    at,
    html`<div class="set-log" tabindex="0">${said ? html`<pre>${said}</pre>` : html`<p>Aucun évènement.</p>`}</div>
    <div class="set-row"><small>Les évènements de reconnexion et de récupération apparaissent ici.</small><button type="button" class="btn" data-do="copy">Copier</button></div>`,
  );
  at.onclick = (e) => void (pressed(e) && copyLog());
}

/**
 * Takes its picture from the one in .brand, which must be in the page by then. Until learn has an
 * answer from the host, program() is empty and the line holds the version alone.
 */
export const about = (at: HTMLElement): void =>
  update(
    at,
    html`<div class="set-about">
      <img src="${$<HTMLImageElement>(".brand img")!.src}" width="64" height="64" alt="">
      <b>Vyn TV</b>
      <small>Version ${[VERSION, ...program()].join(" · ")}</small>
      <p>Lecteur IPTV et VOD : chaînes en direct, films, séries, radio, guide des programmes, enregistrements, sous-titres, multi-vue et télécommande. Moteur audio intégré (ffmpeg) pour lire tous les codecs sans attente.</p>
    </div>`,
  );
