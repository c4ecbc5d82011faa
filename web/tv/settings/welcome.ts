import { html, ic, make } from "../../js/util";
import { Menu } from "../ui";
import { addFlow } from "./sources";
import { type Way, ways } from "./ways";

const wayOf = ({ icon, name, text }: Way) =>
  html`<div class="it">${ic(icon, 56)}<b>${name}</b><small>${text}</small></div>`;

/** For a television without a subscription: who we are, and large ways to add the first. */
export function welcome(): Menu {
  const el = make(html`<div class="welcome">
    <img src="${new URL("../../icon.svg", import.meta.url).href}" alt="">
    <h1>Bienvenue sur Vyn TV</h1>
    <p>Ajoutez votre abonnement pour commencer. Vous pourrez en ajouter d'autres plus tard dans Réglages › Sources.</p>
    <div class="ways">${ways().map(wayOf)}</div>
  </div>`);
  return new Menu(el, { dir: "h", scroll: false, ok: (i) => addFlow(ways()[i]!.kind) });
}
