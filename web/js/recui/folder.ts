import { mayFiles } from "../profiles";
import { S, save } from "../store";
import { ask, toast } from "../ui";
import { recorder } from "./shell";

const WHOLE = /^(?:\/|[a-z]:[\\/]|\\\\)/i;

/** Has the user choose a folder: in a window of the host, or by its path where it has none, "" once he emptied it. */
export async function askFolder(now: string): Promise<string | null> {
  const choose = recorder()?.dir;
  if (choose) return (await choose().catch(() => null)) || null;
  const msg = "Son chemin complet, par exemple /home/moi/Vidéos ou D:\\Vidéos";
  const dir = (await ask({ title: "Choisir un dossier", msg, value: now, ok: "Choisir" }))?.trim() ?? null;
  if (!dir || WHOLE.test(dir)) return dir;
  toast("Écrivez le chemin complet du dossier", "warn");
  return null;
}

/** Has him choose where recordings and downloads go: without a folder of his own, into the host's. */
export async function chooseFolder(): Promise<void> {
  const dir = (await mayFiles()) && (await askFolder(S.rdir));
  // Where nothing stood, nothing was taken out: another page may have chosen the folder.
  if (typeof dir !== "string" || !(dir || S.rdir)) return;
  S.rdir = dir;
  save();
  await globalThis.appx?.cfgSet?.({ recDir: dir }).catch(() => {});
}
