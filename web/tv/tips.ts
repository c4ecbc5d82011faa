import { opt, setOpt } from "../js/store";
import { depth, hush, toast } from "./ui";

/** First-use tips. Each is shown once. */
export const TIPS = {
  live: "Astuce : maintenez OK sur une chaîne pour son menu (favori, guide, enregistrer, regarder depuis le début…)",
  vod: "Astuce : maintenez OK sur une affiche pour l'ajouter à vos favoris, à « À voir plus tard » ou à « Ma soirée »",
  guide:
    "Astuce : la touche Guide de la télécommande ouvre le programme de toutes les chaînes, depuis n'importe quel écran",
  trailer: "Astuce : la touche Retour arrête la bande-annonce sans fermer la fiche",
};
export type TipId = keyof typeof TIPS;

/** Between two tips. */
const SPACING = 90_000;
let last = 0;
let shown: Node | null | undefined;

const seen = (id: TipId): boolean => !!opt("tipsSeen")[id];

/**
 * Shows a tip after `delay`, when that moment is a good one: nothing plays and nothing stands over the page. True
 * when it was planned; a tip that was dropped comes at a later occasion.
 */
export function tip(id: TipId, playing: () => boolean = () => false, delay = 1200): boolean {
  if (seen(id) || !opt("wizardDone") || opt("tipsOff")) return false;
  setTimeout(() => {
    const now = Date.now();
    // That one belongs to the title sheet, which is a layer.
    const covered = depth() > 1 && id !== "trailer";
    if (seen(id) || now - last < SPACING || playing() || covered || document.getElementById("saver")) return;
    last = now;
    void setOpt("tipsSeen", { ...opt("tipsSeen"), [id]: now });
    toast(TIPS[id], "info", 9000);
    shown = document.getElementById("toast")?.firstChild;
  }, delay);
  return true;
}

/** A tip gives way to what opens over the page. Another notice may have taken its place, and stays. */
export function dropTip(): void {
  if (shown?.isConnected) hush();
  shown = undefined;
}
