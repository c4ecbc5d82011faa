/*
 * Shows a new user a short series of tips in a small box, one at a time. start waits five seconds,
 * then tipsOnce decides whether to show them, drop them or try again later; the box keeps its own
 * place in the series until it is closed.
 */
import { opt, S, setOpt } from "../store";
import { $, draw, html, ic, make } from "../util";
import { curUrl } from "./video";

/* The first steps of a new user. */

interface Tip {
  icon: string;
  title: string;
  text: string;
}

const TIPS: Tip[] = [
  {
    icon: "search",
    title: "Rechercher partout",
    text: "Ctrl + K (ou la loupe) : chaînes, films, séries et émissions du guide, au même endroit.",
  },
  {
    icon: "star",
    title: "Vos chaînes",
    text: "L'étoile d'une chaîne la met dans « Vos chaînes ». Clic droit sur n'importe quoi : toutes les actions possibles.",
  },
  {
    icon: "back",
    title: "Chaîne précédente",
    text: "Pendant le direct, la touche Retour arrière (ou L) revient à la chaîne d'avant ; son nom s'affiche aussi sous la vidéo.",
  },
  {
    icon: "info",
    title: "Besoin d'aide ?",
    text: "Réglages › Aide répond aux questions courantes. « Réglages recommandés » remet les bons réglages en un clic.",
  },
];

/** Shows the first tips, once on each device and when nothing else goes on. */
function tipsOnce(): void {
  // Any of these gives up until the page is next started: an empty catalogue isn't checked again
  // later.
  if (navigator.webdriver || opt("tipsDone") || !S.ch.length || globalThis.android) return;
  if (curUrl() || $("dialog[open]")) {
    // Something plays or a dialog is open: all the conditions are tested again in a minute.
    setTimeout(tipsOnce, 60_000);
    return;
  }
  const box = make(html`<div id="tips" role="dialog" aria-label="Astuces"></div>`);
  let at = 0;
  const paint = () => {
    const { icon, title, text } = TIPS[at]!;
    draw(
      box,
      html`<span class="i">${ic(icon, 20)}</span><div><b>${title}</b><p>${text}</p>
        <footer><small>${at + 1} / ${TIPS.length}</small><button type="button" class="btn gh">Passer</button><button type="button" class="btn pri">${at + 1 < TIPS.length ? "Suivant" : "Compris"}</button></footer></div>`,
    );
  };
  box.addEventListener("click", (e) => {
    const button = (e.target as Element).closest("button");
    if (!button) return;
    // The count moves only for the main button. On the fourth tip it goes from 3 to 4, which is no
    // longer below 4, so the click falls through to the closing.
    if (button.classList.contains("pri") && ++at < TIPS.length) {
      paint();
      // The redraw may replace the button, so the focus is set again for those who use the
      // keyboard.
      $(".pri", box)!.focus();
      return;
    }
    // Marked on closing, whether finished or skipped: a page left before that shows the tips
    // again.
    void setOpt("tipsDone", Date.now());
    box.classList.remove("on");
    setTimeout(() => box.remove(), 300);
  });
  paint();
  document.body.append(box);
  // Added a frame after the insertion, so that a transition has a state to start from.
  requestAnimationFrame(() => box.classList.add("on"));
}

export function start(): void {
  setTimeout(tipsOnce, 5000);
}
