import "./update.css";
import { updNotesHtml } from "../common/care/notes";
import {
  canUpdate,
  fetchPackage,
  install,
  isHere,
  latest,
  lookAhead,
  previous,
  UPD,
} from "../common/care/updates";
import { locale, shortDay } from "./lib/locale";
import { nextStep, type Step, saidOf } from "./lib/updates";
import { playing } from "./playing";
import { opt, setOpt } from "./store";
import type { UpdateCheck, UpdateProgress } from "./types/updates";
import { ask, dlgHead, openDlg, toast } from "./ui";
import { $, draw, fmtBytes, html, ic, insert, type Markup } from "./util";
import { VERSION } from "./version";

/* New versions on a PC, a phone or a tablet: what is offered, and how it is installed. */

/** A PC installs a fetched version when it is closed; a phone asks its user each time. */
const onQuit = () => (globalThis.android ? undefined : globalThis.appx?.updOnQuit);
/** The version that is put off. */
let later = "";
/** The user waits for a download. */
let waits = false;
/** He watches or answers something. */
let busy = (): boolean => false;

const arm = async (on: boolean): Promise<boolean> => !!(await onQuit()?.(on).catch(() => false));

// Looking

/** Looks for a new version. `quiet`: nobody asked, and only one that is for the user is spoken of. */
export async function lookForUpdate(quiet = false): Promise<UpdateCheck | undefined> {
  const r = await latest();
  const ahead = !!onQuit() || opt("updMode") === "auto";
  const step = nextStep(r, { quiet, skipped: opt("updSkip"), ahead });
  if (step === "offer") (quiet ? offerSoon : offer)(r!);
  else if (step === "fetch") void fetchAhead(r!);
  else if (!quiet) toast(saidOf(step, r), KINDS[step]);
  return r;
}

const KINDS: { [S in Step]?: "err" | "ok" } = { failed: "err", held: "ok", current: "ok" };

/** Fetches a version before the user hears of it. */
async function fetchAhead(r: UpdateCheck): Promise<void> {
  const version = r.latest ?? "";
  // Meanwhile he may have asked for it, or ignored it, or want none by itself any more.
  const { ok } = await fetchPackage(r, version);
  if (!ok || waits || opt("updSkip") === version || opt("updMode") === "manual") return;
  if (!(await arm(true))) return offerSoon(r);
  if (later === version) return;
  later = version;
  toast(`Vyn TV ${version} est prête : elle s'installera quand vous fermerez l'application`, "ok", {
    ms: 12_000,
    action: { label: "Installer maintenant", fn: () => void installNow(version) },
  });
}

// Offering

const AGAIN = 30_000;
let soon: ReturnType<typeof setTimeout> | undefined;

/** Offers a version that is here already, once its user is free for it. */
function offerSoon(r: UpdateCheck): void {
  const writes = !!$("input:focus, textarea:focus");
  if ((busy() || writes) && !$("#dUpd[open]")) soon = setTimeout(offerSoon, AGAIN, r);
  else offer(r);
}

const day = (date: string | number): string => shortDay(new Date(date));

const facts = ({ current = VERSION, date, size }: UpdateCheck): Markup =>
  html`Version installée : ${current}${date && html` · publiée le ${day(date)}`}${size && html` · ${fmtBytes(size)}`}`;

/** Shows what a new version brings, and what can be done with it. */
function offer(r: UpdateCheck): void {
  clearTimeout(soon);
  const version = r.latest ?? "";
  if (!$("#dUpd"))
    insert($("#dAsk")!, "beforebegin", html`<dialog id="dUpd" aria-labelledby="updT"></dialog>`);
  const dialog = $<HTMLDialogElement>("#dUpd")!;
  const main = isHere(version)
    ? html`${ic("refresh")}Installer maintenant`
    : r.dl
      ? html`${ic("download")}Mettre à jour`
      : html`${ic("ext")}Voir la page de la version`;
  draw(
    dialog,
    html`${dlgHead("updT", `Vyn TV ${version} est disponible`)}
      <div class="body">
        <p class="upd-note">${facts(r)}</p>
        ${r.notes && html`<h3>Nouveautés</h3>${updNotesHtml(r.notes)}`}
        <div class="upd-bar" hidden><progress max="100"></progress><span></span></div>
      </div>
      <footer>
        <button type="button" class="btn gh" data-do="skip">Ignorer cette version</button>
        <button type="button" class="btn" data-do="later">Plus tard</button>
        <button type="button" class="btn pri" data-do="main">${main}</button>
      </footer>`,
  );
  const acts: Record<string, () => unknown> = {
    skip: () => skip(version),
    later: () => putOff(version),
    async main() {
      if (r.dl) return updateNow(r, version);
      dialog.close();
      await globalThis.appx?.openUrl?.(r.url ?? "").catch(() => {});
    },
  };
  dialog.onclick = (e) => {
    const what = (e.target as Element).closest<HTMLElement>("[data-do]")?.dataset["do"];
    if (what) void acts[what]!();
  };
  openDlg(dialog);
  $('[data-do="main"]', dialog)!.focus();
}

const close = (): void => $<HTMLDialogElement>("#dUpd")?.close();

function skip(version: string): void {
  void setOpt("updSkip", version);
  close();
  later = "";
  void arm(false);
  if (pane?.isConnected) updatePane(pane);
  toast(`Version ${version} ignorée (Réglages › Mises à jour pour l'installer quand même)`);
}

async function putOff(version: string): Promise<void> {
  close();
  later = version;
  if (isHere(version) && (await arm(true)))
    toast(`La version ${version} s'installera quand vous fermerez Vyn TV`, "info", { ms: 6000 });
}

/** Says how far the download is; nothing puts the buttons back. */
function progress(p?: UpdateProgress): void {
  const box = $(".upd-bar");
  if (!box) return;
  box.hidden = !p;
  for (const button of document.querySelectorAll<HTMLButtonElement>('#dUpd [data-do]:not([data-do="later"])'))
    button.disabled = !!p;
  const { pct = 0, got = 0, tot = 0 } = p ?? {};
  $<HTMLProgressElement>("progress", box)!.value = pct;
  const text = `Téléchargement : ${pct} % (${fmtBytes(got)} / ${fmtBytes(tot)})`;
  $("span", box)!.textContent = tot ? text : "Téléchargement…";
}

async function updateNow(r: UpdateCheck, version: string): Promise<void> {
  if (!isHere(version)) {
    waits = true;
    progress({});
    const { ok, error } = await fetchPackage(r, version);
    waits = false;
    progress();
    if (!ok) return toast(`Téléchargement impossible : ${error || "erreur"}`, "err");
    // Closed meanwhile, it waits for the end of the program, or for the next offer.
    if (!$("#dUpd[open]")) return putOff(version);
  }
  await installNow(version);
}

// Installing

async function installNow(version: string, back = false): Promise<void> {
  const { ok, error, perm } = await install(version, back);
  if (!ok) return toast(error || "Installation impossible", perm ? "warn" : "err", { ms: 9000 });
  if (globalThis.android)
    return toast("Confirmez l'installation dans la fenêtre d'Android", "ok", { ms: 8000 });
  close();
  const what = back ? `de la version ${version}` : "de la mise à jour";
  toast(`Installation ${what}… Vyn TV va redémarrer`, "ok", { ms: 8000 });
}

/** Puts the version before this one back in its place. */
async function goBack(): Promise<void> {
  const r = await previous();
  const { version = "", current = VERSION } = r;
  if (!r.ok) return toast(`Impossible de trouver la version précédente : ${r.error || "erreur"}`, "err");
  if (r.none) return toast("Aucune version précédente disponible");
  const yes = await ask({
    title: `Revenir à la version ${version} ?`,
    msg: `La version ${version} va être téléchargée puis installée à la place de la ${current}. Vos réglages, sources et favoris sont conservés (et sauvegardés avant).

Les mises à jour automatiques seront mises en pause pour la ${current}.`,
    ok: `Revenir à la ${version}`,
  });
  if (!yes) return;
  // It would be offered again at once.
  void setOpt("updSkip", current);
  toast(`Téléchargement de la version ${version}…`);
  const { ok, error } = await fetchPackage(r, version);
  if (!ok) return toast(`Téléchargement impossible : ${error || "erreur"}`, "err");
  await installNow(version, true);
}

// In the settings

const MODES: readonly [mode: "auto" | "notify" | "manual", label: string, about: () => string][] = [
  [
    "auto",
    "Automatique",
    () => "Vérifiée au lancement, téléchargée en arrière-plan, puis proposée à l'installation",
  ],
  [
    "notify",
    "Me prévenir",
    () =>
      globalThis.android
        ? "Vérifiée au lancement : proposée seulement si une nouvelle version existe"
        : "Vérifiée au lancement, téléchargée en arrière-plan puis proposée ; « Plus tard » = installée à la fermeture de Vyn TV",
  ],
  ["manual", "Manuelle", () => "Jamais automatiquement : bouton ci-dessous"],
];

const when = (at: number): string =>
  at ? new Date(at).toLocaleString(locale(), { dateStyle: "short", timeStyle: "short" }) : "jamais";

let pane: HTMLElement | undefined;

/** The pane of the settings: how updates come, what was found, and the buttons. */
export function updatePane(el: HTMLElement): void {
  if (!canUpdate()) return draw(el, html`<p class="upd-note">Disponible dans l'application installée.</p>`);
  pane = el;
  const { last } = UPD;
  const skipped = opt("updSkip");
  const button = (act: string, label: string, show: unknown): Markup | false =>
    !!show && html`<button type="button" class="btn" data-do="${act}">${label}</button>`;
  draw(
    el,
    html`<div class="upd-modes" role="radiogroup" aria-label="Mises à jour">${MODES.map(
      ([mode, label, about]) =>
        html`<label><input type="radio" name="updMode" value="${mode}" ${
          opt("updMode") === mode && html`checked`
        }><span><b>${label}</b><small>${about()}</small></span></label>`,
    )}</div>
    <p class="upd-note">Version installée : ${last?.current ?? VERSION} · dernière vérification : ${when(opt("updAt"))}${
      last?.ok && last.latest && html` · dernière version publiée : ${last.latest}`
    }${skipped && html` · version ignorée : ${skipped}`}</p>
    <div class="upd-acts">
      ${button("look", "Rechercher une mise à jour", true)}
      ${button("offer", `Installer la ${last?.latest}`, last?.newer)}
      ${button("unskip", "Ne plus ignorer", skipped)}
      ${button("back", "Revenir à la version précédente…", globalThis.appx?.updPrevious)}
    </div>`,
  );
  const acts: Record<string, () => unknown> = {
    look: () => lookForUpdate(),
    offer: () => offer(last!),
    unskip: () => setOpt("updSkip", ""),
    back: goBack,
  };
  el.onchange = (e) => {
    const { value } = e.target as HTMLInputElement;
    void setOpt("updMode", value as "auto");
    if (value !== "manual") return;
    // A version that is here already would install itself at the end.
    later = "";
    void arm(false);
  };
  el.onclick = async (e) => {
    const button = (e.target as Element).closest<HTMLButtonElement>("[data-do]");
    if (!button) return;
    button.disabled = true;
    await acts[button.dataset["do"]!]!();
    updatePane(el);
  };
}

/** Looks for new versions from now on. */
export function start(): void {
  busy = () => playing.now() || !!$("dialog[open]");
  // One that nobody waits for must not lock the buttons.
  globalThis.appx?.onUpdProgress?.((p) => waits && progress(p));
  lookAhead(9000, () => !busy() && lookForUpdate(true));
}
