import "./shortcuts.css";
import { opt, setOpt } from "./store";
import { dlgHead, lockShown, openDlg } from "./ui";
import { $, draw, html, type Markup, make } from "./util";

/* The keys that the user gave to the actions of the player, and the help that shows and changes them. */

interface Action {
  id: string;
  label: string;
  /** The key that the page knows it by. */
  key: string;
}

export const ACTIONS: readonly Action[] = [
  { id: "pp", label: "Lecture / pause", key: " " },
  { id: "fs", label: "Plein écran", key: "f" },
  { id: "mute", label: "Muet", key: "m" },
  { id: "subs", label: "Sous-titres", key: "c" },
  { id: "guide", label: "Guide des programmes", key: "g" },
  { id: "next", label: "Épisode suivant", key: "n" },
  { id: "info", label: "Informations", key: "i" },
  { id: "shot", label: "Capture d'écran", key: "s" },
  { id: "aspect", label: "Format de l'image", key: "z" },
  { id: "rec", label: "Reconnecter le flux", key: "r" },
];

/** Keys that stay what they are. */
const FIXED: readonly (readonly [keys: string, label: string])[] = [
  ["[  ]", "Son plus tôt / plus tard (films)"],
  ["← →", "Reculer / avancer"],
  ["↑ ↓", "Chaîne ou volume"],
  ["0-9", "Numéro de chaîne"],
  ["Retour arrière", "Chaîne précédente"],
  ["Ctrl+K", "Recherche globale"],
  ["Ctrl+,", "Réglages"],
  ["Ctrl+1…6", "Onglets"],
  ["Maj+G", "Grille horaire"],
  ["/", "Rechercher"],
  ["Échap", "Fermer / quitter"],
];

const isTyping = ({ target }: Event): boolean =>
  target instanceof Element && target.matches("input, textarea, select");

// The user's own keys

/** The action whose key is waited for. */
let asked: string | undefined;
/** Presses that stand for another one. */
const sent = new WeakSet<Event>();

/** A press that the page takes for a letter, a figure or a function key. */
const canStand = (key: string): boolean => [...key].length === 1 || /^F\d+$/.test(key);
/** On most keyboards some of these need another key first. */
const LEADS = new Set(["Shift", "AltGraph", "CapsLock"]);

function stop(e: KeyboardEvent): void {
  e.preventDefault();
  e.stopImmediatePropagation();
}

/** Sees each key before the rest of the page does. */
function onKey(e: KeyboardEvent): void {
  if (asked) {
    stop(e);
    if (LEADS.has(e.key)) return;
    const id = asked;
    asked = undefined;
    if (canStand(e.key)) void setOpt("keymap", { ...opt("keymap"), [id]: e.key });
    return renderHelp();
  }
  if (sent.has(e) || e.ctrlKey || e.altKey || e.metaKey || isTyping(e)) return;
  const [id] = Object.entries(opt("keymap")).find(([, key]) => key === e.key) ?? [];
  const action = ACTIONS.find((a) => a.id === id);
  if (!action || action.key === e.key) return;
  stop(e);
  const press = new KeyboardEvent("keydown", { key: action.key, bubbles: true, cancelable: true });
  sent.add(press);
  e.target!.dispatchEvent(press);
}

// The help

const shown = (key: string): string => (key === " " ? "Espace" : key.length === 1 ? key.toUpperCase() : key);

function line({ id, label, key }: Action): Markup {
  const keys = opt("keymap");
  const own = Object.hasOwn(keys, id) ? keys[id] : undefined;
  return html`<li data-id="${id}">
    <span>${label}</span>
    ${own && html`<button type="button" class="btn gh" data-act="reset">Rétablir</button>`}
    <button type="button" class="btn" data-act="change">${asked === id ? "Appuyez sur une touche…" : "Changer"}</button>
    <kbd>${shown(own ?? key)}</kbd>
  </li>`;
}

const dialog = (): HTMLDialogElement | null => $<HTMLDialogElement>("#dKeys");

/** Only the inner part: notices and menus can stand in an open dialog. */
function renderHelp(): void {
  draw(
    $(".body", dialog()!)!,
    html`<p>Cliquez sur « Changer » puis appuyez sur la touche voulue.</p>
      <ul>${ACTIONS.map(line)}</ul>
      <h3>Touches fixes</h3>
      <ul>${FIXED.map(([keys, label]) => html`<li><span>${label}</span><kbd>${keys}</kbd></li>`)}</ul>`,
  );
}

function onClick(e: Event): void {
  const act = (e.target as Element).closest<HTMLElement>("[data-act]");
  const id = act?.closest<HTMLElement>("li")?.dataset["id"];
  if (!act || !id) return;
  asked = act.dataset["act"] === "change" ? id : undefined;
  if (!asked) {
    const { [id]: _, ...others } = opt("keymap");
    void setOpt("keymap", others);
  }
  renderHelp();
}

/** Shows the keys of the player, each with the way to change it. */
export function openHelp(): void {
  if (!dialog()) {
    const el = make(html`<dialog id="dKeys" class="tall" aria-labelledby="keysT">
      ${dlgHead("keysT", "Raccourcis clavier")}
      <div class="body"></div>
    </dialog>`);
    el.addEventListener("click", onClick);
    el.addEventListener("close", () => (asked = undefined));
    // A question lies above every other dialog.
    $("#dAsk")!.before(el);
  }
  renderHelp();
  openDlg(dialog()!);
}

function onHelpKey(e: KeyboardEvent): void {
  if ((e.key !== "F1" && e.key !== "?") || e.ctrlKey || e.altKey || isTyping(e) || lockShown()) return;
  e.preventDefault();
  openHelp();
}

export function init(): void {
  addEventListener("keydown", onKey, true);
  addEventListener("keydown", onHelpKey);
}
