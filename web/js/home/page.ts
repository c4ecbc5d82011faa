/*
 * Turns the state of the home into one ordered list of keyed pieces, which the screen hands to
 * `patch`. `pieces` is the way in: without channels it gives only an explanation from `nothing`,
 * otherwise the whole page, each row nested as head, strip and cards. Buttons carry no handlers:
 * the word in `data-do` is looked up in the screen's `ACTS` on a click, so a new one needs its
 * entry there. Store and catalogue are read anew at each call.
 */
import { catalogue } from "../catalogue";
import { allOff, emptyBox } from "../emptystate";
import { refusalOf } from "../lib/refusals";
import type { Piece } from "../patch";
import { kids } from "../profiles";
import { opt, S } from "../store";
import { html, ic, type Markup } from "../util";
import { coming } from "./cards";
import { corner } from "./corner";
import { healthIssues, helpWith, silence } from "./health";
import { type Hero, heroPiece, SURPRISE } from "./hero";
import type { Row } from "./rows";

/* What stands on the home, from its top to its foot. */

const button = (act: string, icon: string, label: string, cls = "", more?: Markup | false): Markup =>
  html`<button type="button" class="btn ${cls}" data-do="${act}" ${more}>${ic(icon, 16)}<span>${label}</span></button>`;

const kidsBar = (): Markup =>
  html`<div class="home-note">${ic("star", 20)}<p><b>Mode Enfants</b><span>Seul le contenu jeunesse est affiché</span></p>${button("kidsoff", "x", "Quitter")}</div>`;

/**
 * False when there are no issues: `piece` then leaves the section out, and `pieces` passes the
 * same value on to `corner`.
 */
function health(): Markup | false {
  const issues = healthIssues();
  return (
    issues.length > 0 &&
    html`<section class="home-health"><h2>${ic("warn", 18)}À vérifier</h2><ul>${issues.map(
      ({ k, t, b, q }) =>
        html`<li><span>${t}</span><button type="button" class="btn" data-do="${q}">${b}</button><button type="button" class="home-x" data-do="aside" data-k="${k}" title="Masquer 7 jours" aria-label="Masquer">${ic("x", 16)}</button></li>`,
    )}</ul></section>`
  );
}

// Rows

/** Rows whose cards can be taken out one by one. */
const EDITABLE = ["cont", "live"] as const satisfies Row["id"][];
export type Editable = (typeof EDITABLE)[number];
/**
 * The cast is needed because `includes` on the literal tuple takes no plain string. A true result
 * lets the screen use the id as a key of `FORGET`.
 */
export const editable = (id: string): id is Editable => (EDITABLE as readonly string[]).includes(id);

/** The row that is being edited, with the cards chosen in it. */
export interface Edit {
  row: Editable;
  /**
   * Only its size is read here; the screen marks the chosen cards after patching.
   */
  chosen: ReadonlySet<string>;
}

/**
 * With 0 chosen, `!n` adds `disabled` to the removing button; from 1 on it doesn't.
 */
const editTools = (n: number): Markup[] => [
  html`<span>${n} sélectionné${n > 1 && "s"}</span>`,
  button("all", "check", "Tout sélectionner"),
  button("out", "trash", "Retirer", "dg", !n && html`disabled`),
  html`<button type="button" class="btn gh" data-do="stop">Annuler</button>`,
];

const tools = ({ id, all }: Row): (Markup | false | undefined)[] => [
  editable(id) && button("edit", "edit", "Modifier", "gh", html`title="Retirer des éléments de l'accueil"`),
  all && html`<button type="button" class="btn gh" data-do="more">Tout voir${ic("chev", 16)}</button>`,
  id === "queue" && button("evening", "play", "Lancer la soirée", "pri"),
  id === "queue" && button("clear", "x", "Vider", "gh"),
];

/**
 * The screen finds a row by `data-row` and a card by its position among its siblings, so the strip
 * must hold just the cards, in the order of `row.cards`. A row without cards gets placeholders and
 * no tools.
 */
const rowPiece = (row: Row, edit?: Edit): Piece => ({
  key: row.id,
  look: html`<section class="home-row" data-row="${row.id}"></section>`,
  parts: [
    {
      key: "head",
      look: html`<header><h2>${row.title}</h2>${edit?.row === row.id ? editTools(edit.chosen.size) : row.cards.length > 0 && tools(row)}</header>`,
    },
    {
      key: "strip",
      look: html`<div></div>`,
      parts: [
        {
          key: "cards",
          look: html`<div class="hscroll ${kids() && "home-kids"}"></div>`,
          parts: row.cards.length ? row.cards : coming(row.id),
        },
      ],
    },
  ],
});

// Nothing to show

function nothing(): Markup {
  // A source without the flag counts as on.
  const sources = S.srcs.filter((s) => s.on !== false);
  // An error counts only if it is later than `at`: with `at` 100, one of 200 is reported and one
  // of 50 is not.
  const down = sources.find((s) => s.err && s.err.at > s.at);
  if (down) {
    const { b, q } = helpWith(down);
    const text = refusalOf(down.err)
      ? "Votre fournisseur refuse ce compte : vérifiez sa date de fin et les identifiants. Rien n'est perdu, tout revient dès qu'il l'accepte."
      : `Le serveur de votre fournisseur est injoignable pour le moment (${down.err!.msg}). Rien n'est perdu : tout revient dès qu'il répond.`;
    return emptyBox("warn", silence(down), text, button(q, q === "src" ? "db" : "refresh", b, "pri"));
  }
  if (S.srcs.length && !sources.length) return allOff(button("src", "db", "Ouvrir Sources", "pri"));
  // Reached when there are channels but no rows. A failing source has already been reported above.
  if (S.ch.length)
    return emptyBox(
      "star",
      "Votre accueil se remplira tout seul",
      "Regardez des chaînes, ajoutez des favoris ou commencez un film.",
      catalogue.list("live").length
        ? button("channels", "tv", "Voir les chaînes")
        : button("titles", "film", "Voir les films et séries"),
    );
  // Sources are on, none has a later error, and there are no channels yet: they are awaited.
  if (sources.length)
    return html`<div class="empty"><i class="spin"></i><b>Vos chaînes, films et séries arrivent</b></div>`;
  return emptyBox(
    "plus",
    "Bienvenue sur Vyn TV",
    "Ajoutez votre abonnement (Xtream), une liste M3U ou un portail MAG pour commencer.",
    button("src", "plus", "Ajouter une source", "pri"),
  );
}

/**
 * Gives an empty list for a false look, so that spreading it adds nothing.
 */
const piece = (key: string, look: Markup | false): Piece[] => (look ? [{ key, look }] : []);

const FOOT = html`<footer class="home-foot">${button("rows", "sliders", "Personnaliser l'accueil")}</footer>`;

/** Everything on the page. */
export function pieces(hero: Hero | undefined, rows: readonly Row[], edit?: Edit): Piece[] {
  if (!S.ch.length) return piece("nothing", nothing());
  const titles = catalogue.list("film").length + catalogue.list("serie").length;
  // Worked out before the list, since the corner stands above this section but depends on it.
  const problems = health();
  return [
    ...piece("kids", opt("kidsMode") && kidsBar()),
    ...piece("corner", corner(!!hero && !problems)),
    ...piece("health", problems),
    ...(hero ? [heroPiece(hero)] : []),
    ...piece("surprise", !hero && titles > 0 && html`<div class="home-bar">${SURPRISE}</div>`),
    ...rows.map((row) => rowPiece(row, edit)),
    ...piece("nothing", !rows.length && nothing()),
    ...piece("foot", FOOT),
  ];
}
