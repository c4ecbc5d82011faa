/*
 * Two ways back, each with the same steps: get past `mayGoBack`, fetch the copies, have one
 * chosen, confirm, then restore behind a waiting message. `asked` gives undefined when the viewer
 * has moved elsewhere meanwhile, and the flow then ends without a word. A null answer is another
 * matter: it is reported as Google Drive not responding.
 */
import { longDay } from "../../js/lib/locale";
import { timeFr } from "../../js/util";
import { asked } from "../calm";
import { mayReturn } from "../profiles";
import { accountCode, boxCopies, boxRestore, driveCopies, restoreSnapshot, snapshots } from "../sync";
import { busy, type ChoiceItem, choose, confirm, toast } from "../ui";

/* Going back: to what the account held some days ago, or to all that a television remembered. */

const SILENT = "Google Drive ne répond pas : vérifiez la connexion à Internet, puis réessayez.";

const dayOf = (at: number | string): string => longDay(new Date(at));

/** Says that something takes time, and whether it worked. */
async function during(text: string, work: Promise<boolean>): Promise<boolean> {
  const wait = busy(text);
  // A rejection counts as false, so the waiting message is closed either way and callers need only
  // one failure text.
  const done = await work.catch(() => false);
  wait.done();
  return done;
}

async function mayGoBack(act: "versions" | "restore"): Promise<boolean> {
  // Three outcomes: a string goes on to `mayReturn`, null is told as silence of Drive, undefined
  // means that the viewer left and gets no message. The test on the type lets an empty string
  // through too.
  const pin = await asked("Chargement…", accountCode);
  if (pin === null) toast(SILENT, "err", 6000);
  return typeof pin === "string" && mayReturn(act, async () => pin);
}

/** Brings back an earlier version of the account. */
export async function versions(): Promise<void> {
  if (!(await mayGoBack("versions"))) return;
  const found = await asked("Chargement…", () => Promise.all([snapshots(), driveCopies()]));
  if (!found) return;
  const [days, weeks] = found;
  // The value tells the two origins apart: a day's copy is its number `at`, a weekly one is text,
  // so id `abc` becomes `d:abc`. Without an answer from Drive, the days are still offered.
  const choices: ChoiceItem<number | string>[] = [
    ...days.map(({ at }) => ({
      l: dayOf(at),
      d: `Copie du jour sur cette TV · ${timeFr(at)}`,
      icon: "clock",
      v: at,
    })),
    ...(weeks ?? []).map(({ id, createdTime }) => ({
      l: dayOf(createdTime),
      d: "Copie de la semaine sur Google Drive",
      icon: "upload",
      v: `d:${id}`,
    })),
  ];
  // An empty list has two meanings: with `weeks` missing Drive didn't answer, with `weeks` an
  // empty array there is no copy yet.
  if (!choices.length && !weeks) return toast(SILENT, "err", 6000);
  if (!choices.length)
    return toast("Aucune version précédente pour l'instant (une copie est gardée chaque jour)", "info");
  const chosen = await choose("Revenir à la version du…", choices);
  if (chosen === undefined) return;
  const sure = await confirm(
    "Revenir à cette version ?",
    "Favoris, listes, reprises, sources et réglages du compte reviennent à cet état, sur tous vos appareils.",
    "Revenir",
    "Annuler",
    true,
  );
  if (!sure) return;
  if (await during("Retour à cette version…", restoreSnapshot(chosen))) toast("Version rétablie", "ok");
  else toast("Impossible de rétablir cette version", "err");
}

/** Makes this television what another one was, or what it was itself. */
export async function boxes(): Promise<void> {
  if (!(await mayGoBack("restore"))) return;
  // Wrapped in an object, so that a missing answer from `boxCopies` isn't taken for the undefined
  // by which `asked` says that the viewer left.
  const found = await asked("Chargement…", async () => ({ copies: await boxCopies() }));
  if (!found) return;
  const { copies } = found;
  if (!copies) return toast(SILENT, "err", 6000);
  if (!copies.length)
    return toast(
      "Aucune sauvegarde de box sur Google Drive pour l'instant (une copie est faite chaque semaine)",
      "info",
    );
  // Sizes are in whole Ko and at least 1: 300 bytes round to 0 and show as 1, 2560 bytes show as
  // 3.
  const id = await choose(
    "Restaurer la box du…",
    copies.map(({ id, createdTime, size }) => ({
      l: dayOf(createdTime),
      d: `Sauvegarde complète · ${Math.max(1, Math.round(size / 1024))} Ko`,
      icon: "download",
      v: id,
    })),
  );
  if (!id) return;
  const sure = await confirm(
    "Restaurer cette sauvegarde ?",
    "Réglages, thèmes, profils, listes et sources de cette sauvegarde remplacent ceux de cette TV. L'application redémarre.",
    "Restaurer",
    "Annuler",
    true,
  );
  if (!sure) return;
  if (await during("Restauration…", boxRestore(id))) toast("Sauvegarde restaurée : redémarrage…", "ok");
  else toast("Impossible de lire cette sauvegarde", "err");
}
