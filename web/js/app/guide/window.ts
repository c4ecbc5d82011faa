/*
 * Builds the dialog where the user edits guide addresses and the refresh interval, and reports how
 * the guides fare. `init` inserts the markup and has to run first, since the other functions look
 * its elements up by id. The load buttons and the file input go through `attempt`, which locks the
 * controls, awaits the work and draws its text or error. Settings live in the shared store `S`:
 * the interval is saved as soon as it changes, the addresses only when a load is asked for with
 * them.
 */
import { asShown } from "../../i18n";
import { epgUrls, guideAccount, linkKey, redactUrl } from "../../lib/epg";
import { locale, s } from "../../lib/locale";
import { srcLabel } from "../../lib/sources";
import { asIs } from "../../lib/translate";
import { asks, mayDo } from "../../profiles";
import { opt, S, save } from "../../store";
import { dlgHead, openDlg } from "../../ui";
import { $, $$, count, draw, html, ic, insert } from "../../util";
import { epgCount } from "../epg";
import { fail } from "../sources";
import { loadEPG, loadGuides } from "./run";

/* The "Sources du guide" window: the user's own guide addresses, how often they load, and how they fare. */

const HOURS: [hours: number, label: string][] = [
  [0, "Désactivée"],
  [1, "Toutes les heures"],
  [2, "Toutes les 2 heures"],
  [4, "Toutes les 4 heures"],
  [6, "Toutes les 6 heures"],
  [12, "Toutes les 12 heures"],
  [24, "Une fois par jour"],
];

const el = (id: string): HTMLElement => $(`#${id}`)!;
const dialog = () => $<HTMLDialogElement>("#dEpg");
/** What a guide is called: as the account that it comes with, or by its address, as far as there is room for that. */
function called(link: string, max: number): string {
  const account = guideAccount(link, S.srcs);
  if (account) return asIs(srcLabel(account));
  return redactUrl(link)
    .replace(/^\w+:\/\//, "")
    .slice(0, max);
}

function status(): string {
  const bad = Object.entries(S.epgBad ?? {}).map(([key, why]) => `${called(key, 60)} (${asShown(why)})`);
  const served = epgUrls(S.eu, S.srcs).flatMap((url) => {
    // Counts are replaced by each run that brings programmes, so a link that failed in it has none
    // and gets no line.
    const cov = opt("epgCov")[linkKey(url)];
    if (!cov) return [];
    const useless = cov.n ? "" : " (aucune de vos chaînes : lien inutile ?)";
    return `\n• ${called(url, 50)} : ${cov.n} / ${cov.of} chaîne${s(cov.of)}${useless}`;
  });
  // With no failed link the second entry is the number 0, which the filter drops.
  return [
    S.elast
      ? `Dernière mise à jour : ${new Date(S.elast).toLocaleString(locale(), { dateStyle: "short", timeStyle: "short" })}`
      : "Guide jamais chargé.",
    bad.length && ` · ${bad.length > 1 ? "Liens" : "Lien"} en panne au dernier essai : ${bad.join(", ")}`,
    ...served,
  ]
    .filter(Boolean)
    .join("");
}

/** Says how the guide stands. */
export function epgStatus(): void {
  draw(el("es"), status());
}

export const guideOpen = (): boolean => dialog()!.open;

/** Runs one action of the window, which says how it went. `file`: no server has to do with it. */
async function attempt(work: () => Promise<string>, file = false): Promise<void> {
  // Includes the file input, so no second action can start from the window while one runs.
  const buttons = $$<HTMLButtonElement>(".btn, input", dialog()!);
  const message = el("em");
  message.className = "busy";
  draw(message, "Chargement…");
  for (const b of buttons) b.disabled = true;
  try {
    draw(message, await work());
    message.className = "ok";
  } catch (e) {
    message.className = "err";
    // A file's error is told as it is; the others go to the common wording for sources.
    if (file) draw(message, `Échec : ${(e as Error).message}.`);
    else fail(message, e);
  }
  // Reached after a failure too, as the catch above swallows it.
  for (const b of buttons) b.disabled = false;
}

async function load(): Promise<string> {
  const outcome = await loadGuides("manual");
  // Nothing was to be done, for instance without any address; `loadGuides` has told the user so
  // itself.
  if (!outcome) return "";
  // `errs` is empty when guides did arrive but hold nothing for the user's channels, hence the
  // fallback.
  if (!outcome.kept) throw new Error(outcome.errs[0] ?? "aucun programme pour vos chaînes");
  const n = epgCount();
  return `Guides chargés : ${count(n)} chaîne${s(n)} avec programme.`;
}

function loadTyped(): Promise<string> {
  // Saved before loading, so the addresses stay even if the load fails.
  S.eu = $<HTMLTextAreaElement>("#eu")!.value.trim();
  save();
  return load();
}

async function loadFile(input: HTMLInputElement): Promise<string> {
  // Taken before the input is cleared, which also empties its `files`.
  const file = input.files![0]!;
  // The same file can be chosen again.
  input.value = "";
  const n = await loadEPG(file);
  return `Guide chargé (${count(n)} programme${s(n)}).`;
}

async function open(): Promise<void> {
  // Many links hold the password of a subscription.
  if (S.eu && asks("sources") && !(await mayDo("sources"))) return;
  // Filled from the store at each opening: addresses typed but never loaded are dropped.
  $<HTMLTextAreaElement>("#eu")!.value = S.eu;
  $<HTMLSelectElement>("#ei")!.value = String(S.ei);
  el("en").hidden = !S.srcs.some((s) => s.on && s.kind === "xt");
  el("em").textContent = "";
  epgStatus();
  openDlg("#dEpg");
}

export function init(): void {
  insert(
    el("dAsk"),
    "beforebegin",
    html`<dialog id="dEpg" aria-labelledby="egT">
      ${dlgHead("egT", "Sources du guide")}
      <div class="body">
        <div class="state"><p id="es"></p><button type="button" id="eNow" class="btn">${ic("refresh", 16)}Mettre à jour</button></div>
        <p id="en" class="note">Les guides des comptes Xtream sont chargés automatiquement et fusionnés.</p>
        <label><span>Liens de guide XMLTV, un par ligne</span>
          <textarea id="eu" class="field" rows="4" placeholder="https://…/guide.xml.gz" autocomplete="off" spellcheck="false"></textarea>
        </label>
        <label><span>Mise à jour automatique</span>
          <select id="ei" class="field">${HOURS.map(([h, label]) => html`<option value="${h}">${label}</option>`)}</select>
        </label>
        <p id="em" role="status"></p>
      </div>
      <footer>
        <label class="btn gh">${ic("folder", 16)}Importer un fichier<input type="file" id="fE" class="sr" accept=".xml,.xmltv,.gz"></label>
        <button type="button" id="goE" class="btn pri">Charger le guide</button>
      </footer>
    </dialog>`,
  );
  // This button isn't part of the markup above and may be absent.
  $("#bEpg")?.addEventListener("click", open);
  el("goE").addEventListener("click", () => attempt(loadTyped));
  el("eNow").addEventListener("click", () => attempt(load));
  el("fE").addEventListener("change", (e) => attempt(() => loadFile(e.target as HTMLInputElement), true));
  // Loads nothing at once: the next automatic check reads the new interval.
  el("ei").addEventListener("change", (e) => {
    S.ei = Number((e.target as HTMLSelectElement).value);
    save();
  });
}
