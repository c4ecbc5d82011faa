import "./countdown.css";
import { hear } from "./changes";
import { picture } from "./poster";
import { $, html, make } from "./util";

/* The card that says what follows, and starts it unless somebody minds. */

let timer: ReturnType<typeof setInterval> | undefined;

export function cancelCountdown(): void {
  clearInterval(timer);
  $("#next")?.remove();
}

export interface Following {
  label: string;
  /** Address of its picture. */
  logo?: string;
  secs?: number;
  run(): void;
}

/** Announces what follows over the player, and runs it after some seconds. Whatever plays before that ends it. */
export function countdown({ label, logo, secs = 8, run }: Following): void {
  cancelCountdown();
  const card = make(html`<section id="next" role="alertdialog" aria-label="À suivre" style="--secs:${secs}s">
    ${!!logo && picture(logo)}
    <small>À suivre <span>dans ${secs} s</span></small>
    <b>${label}</b>
    <footer><button type="button" class="btn pri">Lire maintenant</button><button type="button" class="btn">Annuler</button></footer>
    <i class="left"></i>
  </section>`);
  const go = () => {
    cancelCountdown();
    run();
  };
  let left = secs;
  timer = setInterval(() => {
    if (--left <= 0) return go();
    $("small > span", card)!.textContent = `dans ${left} s`;
  }, 1000);
  const [now, never] = card.querySelectorAll("button");
  now!.onclick = go;
  never!.onclick = cancelCountdown;
  $("#stage")!.append(card);
  now!.focus({ preventScroll: true });
}

hear("playing", cancelCountdown);
