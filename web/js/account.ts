/*
 * Fills a dialog with one card for each source that isn't switched off. Cards are drawn at once
 * from what `source.info` already holds, then again when all servers have answered or failed.
 * `init` has to run first: it creates the dialog that `open` draws in and keeps the `apiGet` that
 * `ask` needs. Answers reach the cards by way of their source; a check tells only how the request
 * went.
 */
import "./account.css";
import { catalogue } from "./catalogue";
import { type Cell, type Check, summary } from "./lib/account";
import { count, s } from "./lib/locale";
import { srcLabel } from "./lib/sources";
import { xtBase, xtInfo } from "./lib/xtream";
import { S, save } from "./store";
import type { Source } from "./types/catalog";
import type { AccountAnswer, Offered } from "./types/ctx";
import { dlgHead, openDlg } from "./ui";
import { $, draw, html, ic, insert, type Markup } from "./util";

/* "Mon abonnement": what each provider says about its subscription, asked anew every time. */

type Shell = Pick<Offered, "apiGet">;

let shell: Shell;

export function init(ctx: Shell): void {
  shell = ctx;
  insert(
    $("#dAsk")!,
    "beforebegin",
    html`<dialog id="dAcc" aria-labelledby="accT">
      ${dlgHead("accT", "Mon abonnement")}
      <div class="body" id="accB"></div>
    </dialog>`,
  );
}

/** Servers that are silent may answer after the dialog was opened anew. */
let run = 0;

/** Draws the cards at once, and again when every server has answered or failed to. */
export async function open(): Promise<void> {
  // Two openings in a row get 1 and 2. When the servers of the first answer at last, 1 is no
  // longer `run`, so the result is saved but not drawn over the newer cards.
  const mine = ++run;
  const sources = S.srcs.filter((s) => s.on !== false);
  const counts = catalogue.srcCounts();
  const checks = new Map<Source, Check>();
  const paint = () =>
    draw(
      $("#accB")!,
      sources.length
        ? html`${sources.map((s) => card(s, checks.get(s), counts.get(s.id)))}<p class="note">Les informations viennent de votre fournisseur. Une connexion utilisée peut être celle de cet appareil.</p>`
        : html`<div class="empty">${ic("vcard")}<span>Aucune source. Ajoutez votre abonnement pour voir son état ici.</span></div>`,
    );
  paint();
  openDlg("#dAcc");
  // `ask` turns a failure into a check instead of rejecting, so one dead server can't keep the
  // others' answers from being saved and drawn.
  await Promise.all(sources.map(async (s) => checks.set(s, await ask(s))));
  save();
  if (mine === run) paint();
}

async function ask(source: Source): Promise<Check> {
  if (source.kind !== "xt") return { na: source.kind };
  const start = performance.now();
  try {
    const answer = (await shell.apiGet(xtBase(source), "j")) as AccountAnswer;
    xtInfo(source, answer);
    return { ms: Math.round(performance.now() - start) };
  } catch {
    return { err: true };
  }
}

const cell = (label: string, { t, d, cls }: Partial<Cell>): Markup =>
  html`<div class="${cls}"><dt>${label}</dt><dd>${t}</dd>${d && html`<dd>${d}</dd>`}</div>`;

/**
 * An `xt` source without a check is still waiting for its server. Other kinds get `na` at the
 * first drawing already, as nothing is asked for them.
 */
function card(
  source: Source,
  check: Check = source.kind === "xt" ? undefined : { na: source.kind },
  n = { live: 0, film: 0, serie: 0 },
): Markup {
  const about = summary(source.info, Date.now(), check);
  return html`<section class="acc">
    <h3><span translate="no">${srcLabel(source)}</span><span class="pill ${about.state.cls}">${about.state.t}</span></h3>
    <dl>
      ${cell("Expiration", about.exp)}
      ${cell("Connexions", about.conn)}
      ${cell("Serveur", about.srv)}
      ${cell("Contenu", { t: `${count(n.live)} chaîne${s(n.live)}`, d: `${count(n.film)} film${s(n.film)} · ${count(n.serie)} série${s(n.serie)}` })}
    </dl>
  </section>`;
}
