import { tell } from "../../changes";
import { candidates } from "../../lib/epgassoc";
import { cleanName, normName } from "../../lib/names";
import { S, save } from "../../store";
import type { CatalogItem, ItemId } from "../../types/catalog";
import type { MenuItem, MenuPlace } from "../../types/ctx";
import { ask, pop, toast } from "../../ui";
import { forgetNow, guideMaps, guideNow } from "../epg";
import { name } from "../state";
import { refreshEPG } from "./run";

/* Links between channels and the guide, made by hand. */

function link(id: ItemId, key: string): void {
  // A new object: what was worked out from the old one is stale.
  const { [id]: _, ...others } = S.epgMap ?? {};
  S.epgMap = key ? { ...others, [id]: key } : others;
  forgetNow(id);
  save();
  tell("guide");
  toast(key ? "Programme associé" : "Association retirée", "ok");
  // The guide knows this channel by name only, because nobody wanted its programmes.
  if (key && !guideMaps().E[key]?.length) setTimeout(() => refreshEPG("sync"), 500);
}

/** Has the user choose the guide channel of a channel. */
export async function linkGuide(c: CatalogItem, place?: MenuPlace): Promise<void> {
  if (!Object.keys(guideMaps().E).length) return toast("Chargez d'abord le guide des programmes", "warn");
  const text = await ask({
    title: "Associer au guide",
    msg: "Nom de la chaîne dans le guide :",
    value: cleanName(name(c)),
    ok: "Chercher",
  });
  if (!text?.trim()) return;
  const { E, N } = guideMaps();
  const found = candidates(E, N, text, normName, guideNow());
  if (!found.length) return toast(`Aucune chaîne du guide ne correspond à « ${text} »`, "warn");
  const chosen = S.epgMap && Object.hasOwn(S.epgMap, c.id) ? S.epgMap[c.id] : undefined;
  const items: MenuItem[] = found.map(({ key, label, now }) => ({
    label: now ? `${label} · ${now}` : label,
    on: key === chosen,
    fn: () => link(c.id, key),
  }));
  if (chosen)
    items.push({ sep: true }, { label: "Retirer l'association", icon: "x", fn: () => link(c.id, "") });
  pop([{ hdr: `Guide pour « ${name(c)} »` }, ...items], place);
}
