import { allSilent, canTest, findDead } from "../../common/care/alive";
import { isShared } from "../../common/people/account";
import type { CatalogItem } from "../../js/types/catalog";
import { html, s } from "../../js/util";
import { here } from "../calm";
import { C } from "../ctx";
import { D, favs, groupNamed, liveUrls, nameOf, setHiddenItems } from "../data";
import { busy, choose, info, toast } from "../ui";

const POOLS = {
  fav: () => favs("live").slice(0, 80),
  all: () => D.live.slice(0, 300),
};

function hide(items: CatalogItem[], said: string): void {
  void setHiddenItems(items, true);
  toast(said, "ok");
}

/** Connections to providers that the recorder holds. */
export const recording = async (): Promise<number> =>
  (await globalThis.rec?.list?.().catch(() => []))?.length ?? 0;

/** "Repérer les chaînes mortes": tests channels until Back stops it. Nothing is hidden unless the user says so. */
export async function deadScan(): Promise<void> {
  if (!canTest()) return toast("Indisponible sur cet appareil", "warn");
  const pool = await choose<keyof typeof POOLS>("Repérer les chaînes mortes", [
    { l: "Mes chaînes favorites", v: "fav", icon: "star" },
    { l: "Toutes les chaînes (300 au plus)", v: "all", icon: "tv" },
  ]);
  if (!pool) return;
  const channels = POOLS[pool]();
  if (!channels.length) return toast("Aucune chaîne à vérifier", "warn");

  // The small picture beside the list has a connection too.
  C.previewStop(true);
  const stop = new AbortController();
  const stays = here();
  const wait = busy("Vérification des chaînes…", () => stop.abort());
  const found = await findDead(channels, {
    most: 2,
    pause: 0,
    ours: await recording(),
    address: (c) => liveUrls(c)[0],
    told: (done, dead) =>
      wait.set(
        `Vérification des chaînes… ${done} / ${channels.length}${dead.length ? ` · ${dead.length} sans réponse` : ""}`,
      ),
    stop,
  });
  wait.done();
  if (!stays()) return;
  if (!found)
    return info(
      "Vérification impossible pour l'instant",
      html`<p>Votre abonnement n'a plus de connexion libre. Arrêtez la lecture sur l'autre appareil, puis relancez la vérification.</p>`,
    );
  const { done, dead, lost } = found;
  if (allSilent(done, dead))
    return info(
      "Aucune chaîne ne répond",
      html`<p>Le problème vient du fournisseur ou de votre connexion, pas des chaînes.</p>`,
    );
  if (lost)
    await info(
      "Vérification interrompue",
      html`<p>La vérification s'est arrêtée : votre connexion ou votre fournisseur ne répond plus.</p>`,
    );
  if (!dead.length && lost) return;
  if (!dead.length)
    return done ? toast(done > 1 ? `Les ${done} chaînes répondent` : "La chaîne répond", "ok") : undefined;

  const n = dead.length;
  const silent = `${n} chaîne${s(n)} ne ${n > 1 ? "répondent" : "répond"} pas`;
  const choice = await choose<CatalogItem | "all" | "none">(silent, [
    {
      l: dead.length > 1 ? `Masquer les ${dead.length} chaînes` : "Masquer cette chaîne",
      d: `${isShared() ? "Sur tous vos appareils · " : ""}Réglages › Contenu › Éléments masqués pour les réafficher`,
      v: "all",
      icon: "eyeoff",
    },
    ...dead
      .slice(0, 40)
      .map((c) => ({ l: nameOf(c), own: true as const, d: groupNamed(c), v: c, icon: "x" })),
    { l: "Ne rien masquer", v: "none", icon: "check" },
  ]);
  if (choice === "all") hide(dead, `${n} chaîne${s(n)} masquée${s(n)}`);
  else if (choice && choice !== "none") hide([choice], `« ${nameOf(choice)} » masquée`);
}
