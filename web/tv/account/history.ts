/*
 * Shows what was watched lately in a loop: choosing a title opens a second question, to open it or
 * to remove it. After a removal the list is read afresh and opens near the same place. Leaving
 * either question, or opening the title, ends the loop.
 */
import { isLive } from "../../js/lib/itemrules";
import { longDay } from "../../js/lib/locale";
import type { CatalogItem } from "../../js/types/catalog";
import { lastWatched, titleOf } from "../data";
import { ok } from "../press";
import { forgetHist, forgetTitles } from "../sync";
import { choose, toast } from "../ui";

/* What was watched lately, to find it again or to have it forgotten. */

const MOST = 40;
/**
 * Keyed by `type`; an item without one is taken for a channel.
 */
const KINDS = {
  live: { l: "Chaîne", icon: "tv" },
  film: { l: "Film", icon: "film" },
  serie: { l: "Série", icon: "series" },
};

/** Takes it out of what was watched, on every device. */
function forget(c: CatalogItem): void {
  // Channels are forgotten by id, films and series as whole items.
  if (isLive(c)) forgetHist([c.id]);
  else forgetTitles([c]);
}

/** The history, until the user leaves it or opens something. */
export async function history(): Promise<void> {
  // `at` outlives each turn and holds the place of the last choice; the `at` inside `map` is
  // another one, the time of watching. With the last of 4 titles removed, 3 is cut to 2, the new
  // last place.
  for (let at = 0; ; ) {
    const list = lastWatched(MOST);
    if (!list.length) return toast("Rien dans l'historique pour l'instant", "info");
    const c = await choose(
      "Mon historique",
      list.map(({ c, at }) => {
        const { l, icon } = KINDS[c.type ?? "live"];
        return {
          l: titleOf(c),
          own: true as const,
          d: at ? `${l} · ${longDay(new Date(at))}` : l,
          icon,
          v: c,
        };
      }),
      undefined,
      { wide: true, at: Math.min(at, list.length - 1) },
    );
    if (!c) return;
    // Found by identity, which works because `v` carries the very object of this list.
    at = list.findIndex((entry) => entry.c === c);
    const act = await choose(
      titleOf(c),
      [
        { l: isLive(c) ? "Regarder" : "Voir la fiche", icon: "play", v: "go" },
        {
          l: "Retirer de l'historique",
          ...(!isLive(c) && { d: "Et de « Continuer à regarder »" }),
          icon: "trash",
          danger: true,
          v: "del",
        },
      ],
      undefined,
      { own: true },
    );
    if (act === "go") return void ok({ c });
    if (!act) return;
    forget(c);
    toast("Retiré de l'historique", "ok", 2000);
  }
}
