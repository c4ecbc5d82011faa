import { epgCandidates, epgMapOf, guide, nowOf, tieToGuide } from "../../../common/guide/programmes";
import { cleanName } from "../../lib/names";
import type { CatalogItem } from "../../types/catalog";
import type { MenuItem, MenuPlace } from "../../types/ctx";
import { ask, pop, toast } from "../../ui";
import { name } from "../state";
import { refreshEPG } from "./run";

/* Links between channels and the guide, made by hand. */

function link(c: CatalogItem, key: string): void {
  if (tieToGuide(c, key)) setTimeout(refreshEPG, 500, "sync");
  toast(key ? "Programme associé" : "Association retirée", "ok");
}

/** Has the user choose the guide channel of a channel. */
export async function linkGuide(c: CatalogItem, place?: MenuPlace): Promise<void> {
  if (!Object.keys(guide.E).length) return toast("Chargez d'abord le guide des programmes", "warn");
  const text = await ask({
    title: "Associer au guide",
    msg: "Nom de la chaîne dans le guide :",
    value: cleanName(name(c)),
    ok: "Chercher",
  });
  if (!text?.trim()) return;
  const found = epgCandidates(text);
  const chosen = epgMapOf(c);
  if (!found.length) {
    toast(`Aucune chaîne du guide ne correspond à « ${text} »`, "warn");
    if (!chosen) return;
    // First the tie as it is: a key that is pressed twice takes nothing back.
    found.push({ key: chosen, label: name(c), now: nowOf(c)?.t ?? "" });
  }
  const items: MenuItem[] = found.map(({ key, label, now }) => ({
    label: now ? `${label} · ${now}` : label,
    on: key === chosen,
    fn: () => link(c, key),
  }));
  if (chosen) items.push({ sep: true }, { label: "Retirer l'association", icon: "x", fn: () => link(c, "") });
  pop([{ hdr: `Guide pour « ${name(c)} »` }, ...items], place);
}
