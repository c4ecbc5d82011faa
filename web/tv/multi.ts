import { MOST, tooMany } from "../js/lib/mvitems";
import type { CatalogItem, ItemId } from "../js/types/catalog";
import { C } from "./ctx";
import { connLimit, D, mayShow, nameOf, opt, saveNow, setOpt, srcOf } from "./data";
import { isRecording, recordedWith } from "./rec";
import { confirm, toast } from "./ui";

/* Channels to watch side by side: the list is kept until its user changes it. */

/** As many as this device plays at once. */
export function mvMax(): number {
  const { lowMem, vdec = 0 } = globalThis.android?.env() ?? {};
  const most = lowMem ? 2 : MOST;
  return vdec >= 1 ? Math.min(vdec, most) : most;
}

export const multiOk = (): boolean => !!globalThis.appx?.mvOpen;
export const inMulti = (id: ItemId): boolean => opt("mvList").includes(id);

/** Those that the catalogue still has, and the lock lets through. */
const listed = (): CatalogItem[] =>
  opt("mvList").flatMap((id) => {
    const c = D.byId.get(id);
    return c && mayShow(c) ? c : [];
  });
export const multiCount = (): number => listed().length;

/** What a subscription allows, when its recordings and these channels need more streams; else 0. */
function exceeded(channels: readonly CatalogItem[]): number {
  for (const c of channels) {
    const most = connLimit([srcOf(c)]);
    const same = channels.filter((other) => srcOf(other) === srcOf(c) && !isRecording(other.id));
    if (most && same.length + recordedWith(c).length > most) return most;
  }
  return 0;
}

/** Asks before the pictures open. Once they do, a warning would come too late to be heeded. */
function askFirst(channels: readonly CatalogItem[]): Promise<boolean | undefined> {
  const allowed = exceeded(channels);
  return confirm(
    `Multi-écran : ${channels.length} chaînes`,
    allowed
      ? tooMany(allowed)
      : "Ouvrir maintenant ? (flèches : choisir la chaîne qui a le son · OK : plein écran · Retour : quitter)",
    "Ouvrir",
    "Plus tard",
  );
}

function keep(ids: readonly ItemId[]): void {
  void setOpt("mvList", [...ids]);
  saveNow();
}

export async function multiToggle(c: CatalogItem): Promise<void> {
  const ids = opt("mvList");
  if (inMulti(c.id)) {
    keep(ids.filter((id) => id !== c.id));
    return toast("Retirée du multi-écran");
  }
  const most = mvMax();
  if (most < 2)
    return toast(
      "Ce boîtier ne peut lire qu'une vidéo à la fois : multi-écran indisponible (il serait au ralenti)",
      "warn",
      7000,
    );
  keep([...ids.slice(-(most - 1)), c.id]);
  const channels = listed();
  if (channels.length < 2)
    return toast(`« ${nameOf(c)} » ajoutée au multi-écran : ajoutez une 2e chaîne`, "ok", 5000);
  if (await askFirst(channels)) await multiOpen(true);
}

/** `asked`: its user was asked, and told what may go wrong. */
export async function multiOpen(asked = false): Promise<void> {
  if (!multiOk()) return toast("Multi-écran indisponible", "warn");
  // The short list of a start lacks most channels.
  if (D.quick) await D.loadFull?.();
  const channels = listed();
  if (channels.length < 2)
    return toast(
      "Ajoutez au moins 2 chaînes (touche Menu sur une chaîne › Ajouter au multi-écran)",
      "info",
      6000,
    );
  if (!asked && exceeded(channels) && !(await askFirst(channels))) return;
  C.playMany?.(channels);
}

export function multiClear(): void {
  keep([]);
  toast("Multi-écran vidé");
}

/** Offers it in the menus of channels, where the host can show several. */
export function installMulti(): void {
  if (multiOk()) Object.assign(C, { inMulti, multiCount, multiToggle, multiOpen, multiClear });
}
