/*
 * Draws three panes of the settings: where a fault comes from, why channels cut, and the reports
 * kept after incidents. Each pane is drawn whole from the stored state, then its buttons are bound
 * by name through `onPress`; an action changes the state and has the pane drawn again. The module
 * remembers the elements of the last two, so that a new report or a change of profile can refresh
 * them while they are visible. What a closed lock hides is filtered out before drawing.
 */
import { dropReport } from "../../common/care/incidents";
import { findFault } from "../../common/care/troubleshoot";
import { naming } from "../../common/people/named";
import { catalogue } from "../catalogue";
import { hear, tell } from "../changes";
import { summarize } from "../lib/cuts";
import { type Advice, analyze } from "../lib/diag";
import type { Diagnosis } from "../lib/diagnose";
import { connections, playing } from "../playing";
import { share } from "../report";
import { BOOT } from "../safemode";
import { boot, opt, S, save, setOpt, setOpts, whenFull } from "../store";
import type { ItemId } from "../types/catalog";
import type { IncidentReport } from "../types/diagnosis";
import type { NetTestResult } from "../types/host";
import { toast } from "../ui";
import { $, $$, draw, dtFr, html, ic, type Markup, sleep } from "../util";
import { checkRow } from "./row";
import { shell } from "./shell";

/* Panes of the settings' section "Diagnostic". Each fills the element that it is given, and follows its own buttons. */

type Acts = Record<string, (about: string, button: HTMLButtonElement) => unknown>;

/** Calls what the pressed button names in `data-do`, with its `data-id`. */
function onPress(el: HTMLElement, acts: Acts): void {
  // Assigned rather than added: a pane calls this at every drawing, and added listeners would pile
  // up and run an action several times.
  el.onclick = (e) => {
    // The press may land on the icon inside the button, so the button is looked for upwards.
    const button = (e.target as Element).closest<HTMLButtonElement>("[data-do]");
    if (button) void acts[button.dataset["do"]!]?.(button.dataset["id"] ?? "", button);
  };
}

const button = (act: string, label: string, icon?: IconName, id = ""): Markup =>
  html`<button type="button" class="btn" data-do="${act}" data-id="${id}">${icon && ic(icon, 16)}${label}</button>`;

// "D'où vient le problème ?"

const answer = ({ verdict, items }: Diagnosis): Markup =>
  html`<p class="diag-verdict">${verdict}</p>
    <ul class="diag-list">${items.map(({ ok, t, d }) => checkRow({ ok, name: t, detail: d }))}</ul>
    <div class="diag-acts">${button("again", "Revérifier", "refresh")}</div>`;

export async function verdict(el: HTMLElement): Promise<void> {
  draw(el, html`<p class="diag-wait"><i class="spin"></i>Vérification de l'abonnement et du réseau…</p>`);
  // Gathered anew at each call, so "Revérifier" judges the connections and options as they are by
  // then.
  const found = await findFault({
    ours: connections.held(),
    safe: BOOT.safe,
    trial: true,
    hwOff: !opt("hw"),
  });
  draw(el, answer(found));
  onPress(el, { again: () => verdict(el) });
}

// "Pourquoi ça coupe ?"

const REASONS: Record<string, string> = {
  stall: "image figée",
  freeze: "image figée",
  starve: "tampon vide",
  eof: "flux coupé par le serveur",
  media: "erreur vidéo",
  video: "erreur vidéo",
  network: "réseau",
  online: "réseau",
  ts: "erreur .ts",
  start: "ne démarre pas",
  loop: "retour en arrière",
  saturé: "plus de connexion libre",
};

/** The most frequent one, in words. */
function reasonOf(reasons: Record<string, number>): string {
  // Sorted by count, highest first: { network: 2, stall: 5 } gives " · image figée". On a tie the
  // reason recorded first wins, and one without a translation is shown as it stands.
  const [first] = Object.entries(reasons).sort(([, a], [, b]) => b - a);
  return first ? ` · ${REASONS[first[0]] ?? first[0]}` : "";
}

/**
 * From the level of an advice to the `ok` of a row: `null` is the neutral state, neither good nor
 * bad.
 */
const LEVELS = { ok: true, warn: false, info: null } as const;

const advice = ({ id, level, title, why, fix }: Advice): Markup =>
  checkRow(
    { ok: LEVELS[level], name: title, detail: why },
    fix && html`<div class="diag-acts">${button("fix", fix.label, undefined, id)}</div>`,
  );

/** A locked channel isn't named here either. */
function isOpen(id: ItemId): boolean {
  // An id that the catalogue doesn't know counts as open; the pane then shows the bare id.
  const c = catalogue.get(id);
  return !c || !catalogue.hiddenByLock(c);
}

/** Where cuts are shown. */
let cutsAt: HTMLElement | undefined;

export function health(el: HTMLElement): void {
  cutsAt = el;
  const sum = summarize(S.fl);
  const found = analyze(sum, {
    prefetch: opt("prefetch"),
    stability: opt("stability"),
    infiniteRetry: opt("infiniteRetry"),
    xtFmt: opt("xtFmt"),
  });
  const aside = (id: string) => !!S.bad && Object.hasOwn(S.bad, id);
  // The lock is applied before the cut to eight, so hidden channels don't use up places in the
  // list.
  const worst = sum.chans.filter(({ id }) => isOpen(id)).slice(0, 8);
  // What is set aside plays no more and so cuts no more, but must stay here to be put back.
  const quiet = Object.keys(S.bad ?? {}).filter((id) => isOpen(id) && !worst.some((one) => one.id === id));
  // Channels without cuts join with a count of 0, which makes their row read "Mise de côté"
  // instead of a number.
  const unstable = [...worst, ...quiet.map((id) => ({ id, n: 0, r: {} }))].map(({ id, n, r }) => {
    const c = catalogue.get(id);
    const cuts = n ? html`${n} coupure${n > 1 && "s"}${reasonOf(r)}` : "Mise de côté";
    return html`<li><div><b translate="no">${c ? catalogue.name(c) : id}</b><span>${cuts}</span></div>${button(
      "aside",
      aside(id) ? "Remettre" : "Mettre de côté",
      undefined,
      id,
    )}</li>`;
  });
  draw(
    el,
    html`<p class="diag-note">Les coupures des 7 derniers jours sont analysées pour vous proposer des réglages adaptés. Aucune donnée ne quitte votre ordinateur.</p>
      <ul class="diag-list">${found.map(advice)}</ul>
      ${unstable.length > 0 && html`<h4 class="diag-h">Chaînes les plus instables</h4><ul class="diag-rows">${unstable}</ul>`}
      <div class="diag-acts">
        ${button("test", "Tester la chaîne en cours", "gauge")}
        ${sum.total > 0 && button("forget", "Effacer l'historique des coupures")}
      </div>
      <p class="diag-result" role="status"></p>`,
  );
  onPress(el, {
    async fix(id) {
      // Both `!` hold because `advice` draws this button only where there is a fix, and `found` is
      // the very list that was drawn.
      const refusal = await setOpts(found.find((a) => a.id === id)!.fix!.set);
      if (refusal && globalThis.appx) toast(`Échec : ${refusal}`, "err");
      else toast("Réglage appliqué", "ok");
      health(el);
    },
    aside(id) {
      // Made at first use and without a prototype, so no id can meet an inherited name.
      S.bad ??= Object.create(null) as NonNullable<typeof S.bad>;
      // This calls the function declared above, not the method itself: a method written this way
      // doesn't bind its own name.
      if (aside(id)) delete S.bad[id];
      else S.bad[id] = 1;
      shell.commit();
      health(el);
    },
    forget() {
      S.fl = {};
      save();
      health(el);
    },
    test: (_, pressed) => testStream($(".diag-result", el)!, pressed),
  });
}

const mbit = (kbps = 0): string => `${(kbps / 1000).toFixed(1)} Mb/s`;

/**
 * The order of the tests decides. 6000 kb/s with a weakest second of 1200 is irregular, as 1200 is
 * below 1500; 3000 with 1000 passes that test and is "correct". A missing minimum counts as 0,
 * hence as irregular.
 */
function pace({ kbps = 0, min = 0 }: NetTestResult): string {
  if (kbps < 1500) return "insuffisant pour de la HD : le flux va saccader";
  if (min < 0.25 * kbps) return "irrégulier : le débit chute par moments (cause probable des coupures)";
  return kbps < 4000 ? "correct pour la SD / HD légère" : "très bon";
}

function measured(r: NetTestResult): Markup {
  const { ok, error, status, ttfb = 0, kbps, min } = r;
  // No speed is judged after a failure. The HTTP status is added only if there is one.
  if (!ok)
    return html`Échec : <b>${error || "inconnu"}</b>${status && ` (HTTP ${status})`}. Le problème vient du fournisseur ou de l'adresse, pas de l'application.`;
  return html`Réponse en <b>${ttfb} ms</b> · débit moyen <b>${mbit(kbps)}</b> · seconde la plus faible <b>${mbit(min)}</b><br>Verdict : ${pace(r)}. ${
    ttfb > 2500 && "Le serveur met longtemps à répondre (démarrage lent des chaînes)."
  }`;
}

/** Providers take a moment to notice that a connection is free again. */
const BREATH = 1500;

/** Runs a stream test on the player's connection. Nothing comes back when the user plays something else meanwhile. */
async function onLoan(test: () => Promise<NetTestResult>): Promise<NetTestResult | undefined> {
  const { player } = playing;
  const { item } = player;
  // Compares the object itself: as soon as the player holds another item, the loan is over.
  const stays = () => player.item === item;
  const deaf = hear("playing", () => void (stays() || globalThis.appx?.netStop?.().catch(() => {})));
  // It keeps its place, and starts again once the test is over.
  player.reconnect();
  // Cancels the restart, so the player doesn't take the connection back while the test needs it.
  player.jobs.stop("restart");
  await sleep(BREATH);
  // The user may have switched during the pause. `test` must not reject, or the listener would
  // stay and the player wouldn't be started again; `testStream` turns errors into results for this
  // reason.
  const result = stays() ? await test() : undefined;
  deaf();
  // Whatever plays now is left alone, and the measurement is dropped.
  if (!stays()) return;
  player.reconnect();
  return result;
}

async function testStream(at: HTMLElement, pressed: HTMLButtonElement): Promise<void> {
  const url = playing.url();
  const { appx } = globalThis;
  // Only an address over HTTP can be measured; anything else counts as no channel.
  if (!url || !/^https?:/i.test(url)) return draw(at, html`Lancez d'abord une chaîne, puis revenez ici.`);
  if (!appx?.netTest) return draw(at, html`Disponible dans l'application Windows.`);
  draw(at, html`Test en cours (8 s)…`);
  pressed.disabled = true;
  const test = () =>
    appx.netTest!(url, 8).catch((e: Error): NetTestResult => ({ ok: false, bytes: 0, error: e.message }));
  // With a relay or a free connection the test runs beside the playback. Otherwise it would need
  // one connection too many, so the player lends its own.
  const free = playing.player.item?.relay || connections.free();
  const result = await (free ? test() : onLoan(test));
  pressed.disabled = false;
  // No result means that the user moved on: the waiting text is cleared.
  draw(at, result ? measured(result) : html``);
}

// "Rapports"

interface Row extends Pick<IncidentReport, "id" | "at" | "title" | "text"> {
  kind: IncidentReport["kind"] | "remote";
  from?: string;
}

/**
 * Reports of other devices get the kind "remote", whatever they were, because `forget` chooses by
 * it how to remove them.
 */
const all = (): Row[] => [
  ...(S.repIn ?? []).map((r): Row => ({ ...r, kind: "remote", from: r.devName })),
  ...(S.reports ?? []),
];

/** As far as the one who watches may read them: like the journal, they name nothing that the closed lock hides. */
function readable(rows: readonly Row[]): Row[] {
  const lines = ({ text }: Row) => text.split("\n");
  // One test is built from all titles and lines together. A title that it matches hides the whole
  // report; a matching line of text is only left out.
  const names = naming(rows.flatMap((r) => [r.title, ...lines(r)]));
  return rows.flatMap((r) => {
    const text = () => lines(r).filter((line) => !names(line));
    return names(r.title) ? [] : { ...r, text: text().join("\n") };
  });
}

/** Removes a report, here and for good: one of another device would come back with the next exchange. */
function forget({ id, kind }: Row): void {
  if (kind !== "remote") return dropReport(id);
  S.repIn = S.repIn?.filter((r) => r.id !== id);
  // The id is remembered so that the report stays away. Only the last 40 are kept: a 41st pushes
  // out the oldest.
  void setOpt("repHide", [...opt("repHide"), id].slice(-40));
  tell("reports");
}

const report = ({ id, at, kind, title, text, from }: Row, open: boolean): Markup =>
  html`<li data-id="${id}">${ic(kind === "crash" ? "warn" : "pulse", 18)}
    <details ${open && html`open`}>
      <summary><b>${title}${from && ` · ${from}`}</b><span>${dtFr(at)} · <i class="see">Voir</i><i class="shut">Refermer</i></span></summary>
      <pre tabindex="0">${text}</pre>
    </details>
    ${button("send", "Envoyer", "upload", id)}
    <button type="button" class="diag-x" data-do="drop" data-id="${id}" title="Supprimer" aria-label="Supprimer">${ic("trash", 17)}</button>
  </li>`;

/** Where they are shown: another one may come meanwhile. */
let list: HTMLElement | undefined;
hear("reports", () => list && reports(list));

export function reports(el: HTMLElement): void {
  list = el;
  // What the closed lock hides of them is known with the whole list.
  if (boot.partial) void whenFull().then(drawAgain);
  const rows = readable(all());
  // Read before drawing, which replaces the elements: a report that was unfolded would otherwise
  // close whenever another one arrives.
  const read = $$("details[open]", el).map((one) => one.parentElement!.dataset["id"]);
  // Looks in the filtered rows, so what is sent is the text as shown here, without the lines that
  // the lock hides.
  const row = (id: string) => rows.find((r) => r.id === id)!;
  draw(
    el,
    rows.length
      ? html`<p class="diag-note">Rangés ici sans fenêtre au démarrage. Sans action de votre part, chacun disparaît après 3 démarrages (ou 7 jours).</p>
        <ul class="diag-rows">${rows.map((r) => report(r, read.includes(r.id)))}</ul>
        <div class="diag-acts">${button("clear", "Tout supprimer", "trash")}</div>`
      : html`<p class="diag-note">Aucun rapport. Si Vyn TV se ferme tout seul ou qu'une chaîne coupe sans arrêt, un rapport est rangé ici, sans vous déranger. Ceux que vous laissez de côté disparaissent seuls après 3 démarrages.</p>`,
  );
  onPress(el, {
    async send(id) {
      const { title, text } = row(id);
      try {
        toast(await share(`Vyn TV – ${title}`, text), "ok");
      } catch {
        return toast("Envoi impossible", "err");
      }
      // Reached only after sharing has worked; a failure returns earlier and keeps the report.
      forget(row(id));
    },
    drop: (id) => forget(row(id)),
    // Removes only the rows drawn here: a report hidden by the lock stays. Redrawing meanwhile
    // does no harm, as `rows` belongs to this drawing.
    clear: () => rows.forEach(forget),
  });
}

// The lock may close while they are shown. When the settings are opened, all is drawn anew.
const isSeen = (el?: HTMLElement): el is HTMLElement =>
  !!el?.isConnected && !el.closest("dialog:not([open])");
/**
 * An element that has left the page or lies in a closed dialog is skipped.
 */
function drawAgain(): void {
  if (isSeen(cutsAt)) health(cutsAt);
  if (isSeen(list)) reports(list);
}
hear("profile", drawAgain);
