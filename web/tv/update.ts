import "../css/tv/diag.css";
import { notesFor, notesHtml, updNotesHtml } from "../common/care/notes";
import { fetchPackage, install, isHere, latest, lookAhead } from "../common/care/updates";
import { shortDay } from "../js/lib/locale";
import type { UpdateMode } from "../js/lib/updates";
import { MODES, nextStep, saidOf } from "../js/lib/updates";
import type { UpdateCheck, UpdateProgress } from "../js/types/updates";
import { html, ic } from "../js/util";
import { VERSION } from "../js/version";
import { isFree } from "./calm";
import { opt, setOpt } from "./data";
import { $, choose, info, Layer, Menu, popLayer, pushLayer, readOn, toast } from "./ui";

/* New versions on a television: what is offered, and how it is installed. */

/** Looks for a new version. `quiet`: nobody asked, and only one that is for the user is spoken of. */
export async function lookForUpdate(quiet = false): Promise<UpdateCheck | undefined> {
  const r = await latest();
  const step = nextStep(r, { quiet, skipped: opt("updSkip"), ahead: opt("updMode") === "auto" });
  if (step === "fetch") {
    const { ok } = await fetchPackage(r!, r!.latest);
    // The user may have looked for it himself meanwhile, or ignored it.
    if (!ok || onProgress || opt("updSkip") === r!.latest) return r;
  }
  if (step === "offer" || step === "fetch") {
    if (!quiet || isFree()) offer(r!);
    else setTimeout(lookSoon, AGAIN);
  } else if (!quiet) toast(saidOf(step, r), step === "failed" ? "err" : "ok", 6000);
  return r;
}

const day = (date: string | number): string => shortDay(new Date(date));

/** Told how far the download is, while the offer is open. */
let onProgress: ((p: UpdateProgress) => void) | undefined;

function offer(r: UpdateCheck): void {
  // The user looked for one while that went on by itself, or the panel did.
  if (onProgress) return;
  const { latest: version = "", current = VERSION, date, notes, dl } = r;
  const main = isHere(version) ? "Installer maintenant" : "Mettre à jour";
  const layer = new Layer(
    "dlg",
    html`<div class="box wide">
      <header><div><h2>Vyn TV ${version} est disponible</h2>
        <p class="sub">Version installée : ${current}${date && html` · publiée le ${day(date)}`}</p></div></header>
      <div class="txt">${notes && html`<h3>Nouveautés</h3>${updNotesHtml(notes)}`}</div>
      <div class="upd-bar" hidden><i><i></i></i><span></span></div>
      <div class="btns">
        ${dl && html`<div class="btn pri it" data-do="main">${ic("download", 30)}${main}</div>`}
        <div class="btn it" data-do="later">${ic("clock", 30)}Plus tard</div>
        <div class="btn it" data-do="skip">${ic("x", 30)}Ignorer cette version</div>
      </div>
    </div>`,
  );
  let busy = false;
  let left = false;
  const acts: Record<string, () => unknown> = {
    later: () => popLayer(layer),
    skip() {
      void setOpt("updSkip", version);
      popLayer(layer);
      toast(`Version ${version} ignorée (Réglages › Application pour l'installer quand même)`, "ok", 5000);
    },
    async main() {
      if (busy) return;
      busy = true;
      if ((await download(r, version)) && !left) await installNow(version);
      busy = false;
    },
  };
  const bar = $(".upd-bar", layer.el)!;
  onProgress = ({ pct = 0, tot }) => {
    bar.hidden = false;
    $("i > i", bar)!.style.width = `${pct}%`;
    $("span", bar)!.textContent = tot ? `Téléchargement : ${pct} %` : "Téléchargement…";
  };
  layer.hidden = () => {
    left = true;
    onProgress = undefined;
  };
  layer.onKey = readOn(layer);
  const buttons = $(".btns", layer.el)!;
  layer.zone("btns", new Menu(buttons, { dir: "h", ok: (_, el) => acts[el.dataset["do"]!]!() }));
  pushLayer(layer);
  layer.focus("btns");
}

async function download(r: UpdateCheck, version: string): Promise<boolean> {
  if (!isHere(version)) onProgress?.({});
  const { ok, error } = await fetchPackage(r, version);
  if (!ok) toast(`Téléchargement impossible : ${error || "erreur"}`, "err", 6000);
  return ok;
}

async function installNow(version: string): Promise<void> {
  const { ok, error, perm } = await install(version);
  if (ok) toast("Confirmez l'installation dans la fenêtre d'Android (OK sur « Installer »)", "ok", 9000);
  else toast(error || "Installation impossible", perm ? "warn" : "err", 9000);
}

const ABOUT: Record<UpdateMode, string> = {
  auto: "Vérifiée au lancement, téléchargée en arrière-plan, puis proposée",
  notify: "Proposée au lancement seulement si une nouvelle version existe",
  manual: "Jamais automatiquement",
};

/** How updates come here: the name of the way, and what it means. */
export const updateMode = (): { l: string; d: string } => ({
  l: MODES[opt("updMode")],
  d: ABOUT[opt("updMode")],
});

/** Has the user choose how updates come. */
export async function pickMode(): Promise<void> {
  const modes = Object.keys(MODES) as UpdateMode[];
  const mode = await choose(
    "Mises à jour",
    modes.map((v) => ({ l: MODES[v], d: ABOUT[v], v })),
    opt("updMode"),
  );
  if (!mode) return;
  void setOpt("updMode", mode);
  toast(`Mises à jour : ${MODES[mode]}`, "ok");
}

/** "Nouveautés de cette version". */
export const whatsNew = async (): Promise<void> =>
  info(`Nouveautés de la version ${VERSION}`, notesHtml(await notesFor(opt("lang")), 32));

const AGAIN = 30_000;

/** Looks when the viewer has a moment, for twenty minutes at most. */
function lookSoon(tries = 40): void {
  if (isFree()) void lookForUpdate(true);
  else if (tries) setTimeout(lookSoon, AGAIN, tries - 1);
}

/** Looks for new versions from now on. */
export function startUpdates(): void {
  globalThis.appx?.onUpdProgress?.((p) => onProgress?.(p));
  lookAhead(12_000, lookSoon);
}
