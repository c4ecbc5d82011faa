import { html, ic, type Markup } from "./util";

/* What stands where a list has nothing to show. */

export const emptyBox = (
  icon: string,
  title: string,
  text: string,
  act: Markup | false | undefined,
): Markup => html`<div class="empty">${ic(icon, 40)}<b>${title}</b><p>${text}</p>${act}</div>`;

/** Every source is switched off. */
export const allOff = (act: Markup): Markup =>
  emptyBox(
    "eyeoff",
    "Toutes vos sources sont désactivées",
    "Réactivez-en une dans Sources pour retrouver vos chaînes, films et séries.",
    act,
  );
