/*
 * Finds live channels that don't answer, and offers to hide them. The user picks a pool, a short
 * list is completed first, the preview is stopped, and findDead then runs until it ends or Back
 * aborts it. The silent channels it hands back lead to a last choice: hide all of them, a single
 * one or none. The count of running recordings is shared with the search for a fault.
 */
import { canTest, findDead } from "../../common/care/channelcheck";
import { isShared } from "../../common/people/account";
import type { CatalogItem } from "../../js/types/catalog";
import { html, s } from "../../js/util";
import { here } from "../calm";
import { C } from "../ctx";
import { D, favs, groupNamed, liveUrls, nameOf, setHiddenItems } from "../data";
import { busy, choose, info, toast } from "../ui";

/**
 * Functions, not lists: the channels are read when the pool is used, after loadFull has run.
 */
const POOLS = {
  fav: () => favs("live").slice(0, 80),
  all: () => D.live.slice(0, 300),
};

function hide(items: readonly CatalogItem[], said: string): void {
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
  // The short list of a start lacks most of them.
  if (D.quick) await D.loadFull?.();
  const channels = POOLS[pool]();
  if (!channels.length) return toast("Aucune chaîne à vérifier", "warn");

  // The small picture beside the list has a connection too.
  C.previewStop(true);
  const stop = new AbortController();
  // Taken before the long wait. If the user has left by the time it ends, no result is shown.
  const stays = here();
  const wait = busy("Vérification des chaînes…", () => stop.abort());
  const { done, dead, problem } = await findDead(channels, {
    most: 2,
    pause: 0,
    held: recording,
    // One address stands for the channel, the first of those it can be played from.
    address: (c) => liveUrls(c)[0],
    told: (n, dead) =>
      wait.set(
        `Vérification des chaînes… ${n} / ${channels.length}${dead.length ? ` · ${dead.length} sans réponse` : ""}`,
      ),
    stop,
  });
  wait.done();
  if (!stays()) return;
  if (problem) await info("Vérification des chaînes", html`<p>${problem}</p>`);
  if (!dead.length) {
    if (done && !problem) toast(done > 1 ? `Les ${done} chaînes répondent` : "La chaîne répond", "ok");
    return;
  }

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
  // A menu that was closed gives undefined and "none" is ruled out, so what remains below is a
  // channel.
  if (choice === "all") hide(dead, `${n} chaîne${s(n)} masquée${s(n)}`);
  else if (choice && choice !== "none") hide([choice], `« ${nameOf(choice)} » masquée`);
}
