import { mayFiles } from "../profiles";
import { S, save } from "../store";
import { ask, toast } from "../ui";
import { recorder } from "./shell";

const WHOLE = /^(?:\/|[a-z]:[\\/]|\\\\)/i;

/** Has the user choose a folder: in a window of the host, or by its path where the host has none. */
export async function askFolder(now: string): Promise<string | null> {
  const choose = recorder()?.dir;
  if (choose) return choose().catch(() => null);
  const msg = "Son chemin complet, par exemple /home/moi/Vidéos ou D:\\Vidéos";
  const dir = (await ask({ title: "Choisir un dossier", msg, value: now, ok: "Choisir" }))?.trim();
  if (dir && !WHOLE.test(dir)) toast("Écrivez le chemin complet du dossier", "warn");
  return dir && WHOLE.test(dir) ? dir : null;
}

/** Has him choose where recordings and downloads go. */
export async function chooseFolder(): Promise<void> {
  const dir = (await mayFiles()) && (await askFolder(S.rdir));
  if (!dir) return;
  S.rdir = dir;
  save();
  await globalThis.appx?.cfgSet?.({ recDir: dir }).catch(() => {});
}
