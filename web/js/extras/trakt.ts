/*
 * Connects a Trakt account by a code shown in a dialog, imports the user's list from there, and
 * supplies what is needed to report what was seen. The protocol and the stored state are in the
 * common `trakt` module; here are the dialog, the toasts and the link to the catalogue.
 * `traktConnect` asks for a code, shows it, waits until it is typed and then runs a first import.
 * `traktInit`, exported as `start`, sets up the sending and the repeated import.
 */
import "./trakt.css";
import {
  askCode,
  codeTyped,
  hasApp,
  importList,
  importOften,
  isOwner,
  sendSeen,
  signOut,
  traktOn,
  whyNot,
} from "../../common/account/trakt";
import { catalogue } from "../catalogue";
import { sync } from "../devices";
import { openPage } from "../fiche";
import { type DeviceCode, seenOf } from "../lib/trakt";
import { boot, whenFull } from "../store";
import { dlgHead, openDlg, toast } from "../ui";
import { $, draw, html, ic, make, qrCode, s } from "../util";

/* Trakt on a PC, a phone or a tablet: the settings lead here. */

export { traktOn };

/** Shows the code until the dialog is closed. */
async function showCode({ user_code, verification_url }: DeviceCode): Promise<HTMLDialogElement> {
  // The QR code is awaited while the markup is built, so an earlier dialog stays open until the
  // new one is complete.
  const dialog = make<HTMLDialogElement>(html`<dialog id="dTrakt" aria-labelledby="traktT">
    ${dlgHead("traktT", "Connecter Trakt")}
    <div class="body">
      ${await qrCode(verification_url)}
      <ol>
        <li>Ouvrez <b>${verification_url.replace(/^https?:\/\//, "")}</b> (ou scannez le code)</li>
        <li>Tapez ce code :<output>${user_code}</output></li>
      </ol>
      <p role="status">En attente de validation…</p>
    </div>
    <footer><button type="button" class="btn pri" autofocus>${ic("ext", 16)}Ouvrir la page</button></footer>
  </dialog>`);
  // Who pressed twice has two codes: the last one counts.
  $<HTMLDialogElement>("#dTrakt")?.close();
  $("#dAsk")!.before(dialog);
  $("footer button", dialog)!.onclick = () => openPage(verification_url);
  // Each dialog is built anew, so a closed one must leave the page or its id would remain there
  // twice.
  dialog.addEventListener("close", () => dialog.remove());
  return openDlg(dialog);
}

/** Signs in: the user types a code on Trakt's page, and this device hears of it. */
export async function traktConnect(): Promise<void> {
  if (!hasApp())
    return toast(
      "Collez d'abord l'identifiant et le secret de votre application Trakt (trakt.tv › Settings › Your API Apps)",
      "warn",
      { ms: 9000 },
    );
  let dialog: HTMLDialogElement;
  let code: DeviceCode;
  try {
    code = await askCode();
    dialog = await showCode(code);
  } catch (e) {
    // There is no dialog to write in yet, so this failure goes to a toast.
    return toast((e as Error).message, "err");
  }
  // Looked up inside this dialog: an earlier one with the same id may still be in the page for a
  // moment.
  const say = (text: string) => {
    draw($("[role=status]", dialog)!, text);
  };
  try {
    // The callback tells the waiting that the dialog was closed, by the user or by a second press.
    // It then ends without a word.
    if (!(await codeTyped(code, () => !dialog.open))) return;
  } catch (e) {
    return say((e as Error).message);
  }
  say("Connecté ✔");
  toast("Trakt connecté : vos films et épisodes vus y seront ajoutés", "ok");
  setTimeout(() => dialog.close(), 1200);
  // Passed as asked for by hand, so that the user hears the result even when nothing was added.
  if (isOwner()) await traktImport(true);
}

export function traktOff(): void {
  signOut();
  toast("Trakt déconnecté", "ok");
}

/** Brings the user's list there into "watch later". By itself it speaks only when it found something. */
export async function traktImport(byHand: boolean): Promise<void> {
  if (!traktOn()) return void (byHand && toast("Connectez d'abord Trakt", "warn"));
  try {
    // At a start only a short list may be loaded. Compared with that, titles the user does have
    // would be counted as missing.
    if (boot.partial) await whenFull();
    const both = [...catalogue.list("film"), ...catalogue.list("serie")];
    const done = await importList(both, byHand, catalogue.visible);
    if (!done) return;
    const { added, missing } = done;
    if (added) sync.soon(2500);
    // By hand, « 0 titre » is an answer too; by itself, an import that adds nothing stays silent.
    if (!added && !byHand) return;
    toast(
      `Trakt : ${added} titre${s(added)} ajouté${s(added)} à « À voir plus tard »${missing ? ` · ${missing} absent${s(missing)} de vos listes` : ""}`,
      "ok",
    );
  } catch (e) {
    if (byHand) toast(whyNot(e), "err");
  }
}

function traktInit(): void {
  sendSeen(({ url, m }) => {
    // A film is recognised by its address. Anything else goes by the id and the name kept with its
    // position, as for an episode: `s1` and « Les Marées S02 E03 · Le port ».
    const film = catalogue.list("film").find((c) => c.url === url);
    return film ? seenOf(film) : seenOf(catalogue.get(m?.id ?? ""), m?.n);
  });
  importOften(15_000, () => traktImport(false));
}

export { traktInit as start };
