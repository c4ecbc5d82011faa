import "./countdown.css";
import { hear } from "./changes";
import { popOpen } from "./ui";
import { $, html, make, setText } from "./util";

/* The card that says what follows, and starts it unless somebody minds. */

export interface Following {
  label: string;
  /** Address of its picture. */
  logo?: string;
  secs?: number;
  run(): void;
  /** The user doesn't want it. */
  refuse?(): void;
}

let now: { go(): void; never(): void; timer: ReturnType<typeof setInterval> } | undefined;

export function cancelCountdown(): void {
  clearInterval(now?.timer);
  now = undefined;
  $("#next")?.remove();
}

/** Announces what follows over the player, and runs it after some seconds. Whatever plays before that ends it. */
export function countdown({ label, logo, secs = 8, run, refuse }: Following): void {
  cancelCountdown();
  const card = make(html`<section id="next" role="group" aria-label="À suivre" style="--secs:${secs}s">
    ${!!logo && html`<img src="${logo}" referrerpolicy="no-referrer" alt="">`}
    <small>À suivre <span>dans ${secs} s</span></small>
    <b role="status">${label}</b>
    <footer><button type="button" class="btn pri">Lire maintenant</button><button type="button" class="btn">Annuler</button></footer>
    <i class="left"></i>
  </section>`);
  const end = (then?: () => void) => () => {
    cancelCountdown();
    then?.();
  };
  const go = end(run);
  const never = end(refuse);
  let left = secs;
  const timer = setInterval(() => {
    if (--left <= 0) return go();
    setText($("small > span", card)!, `dans ${left} s`);
  }, 1000);
  now = { go, never, timer };
  const [yes, no] = card.querySelectorAll("button");
  yes!.onclick = go;
  no!.onclick = never;
  $("#stage")!.append(card);
}

/** The player keeps the focus and its keys. Only the two that its picture has no use for are the card's. */
function onKey(e: KeyboardEvent): void {
  const act = now && { Enter: now.go, Escape: now.never }[e.key];
  if (!act || e.defaultPrevented || popOpen() || $("dialog[open]")) return;
  if (e.key === "Enter" && (e.target as Element).closest("button, input")) return;
  e.preventDefault();
  e.stopImmediatePropagation();
  act();
}

addEventListener("keydown", onKey, true);
hear("playing", cancelCountdown);
