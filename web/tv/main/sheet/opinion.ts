import { likeOf, SAID, setLike } from "../../../common/titles/recs";
import type { CatalogItem } from "../../../js/types/catalog";
import { titleOf } from "../../data";
import { type ChoiceItem, choose, toast } from "../../ui";

/** 1: the user likes it. -1: he wants no such titles. 0: he hasn't said. */
type Opinion = ReturnType<typeof likeOf>;

/** How the button of a title with an opinion reads. */
export const OPINIONS: Record<Opinion, string> = { 1: "J'aime", "-1": "Pas pour moi", 0: "Avis" };

/** Asks what the user thinks of a title. */
export async function likeAsk(c: CatalogItem): Promise<void> {
  const now = likeOf(c);
  const items: ChoiceItem<Opinion>[] = [
    { l: "👍  J'aime", d: "Plus de titres dans ce style", v: 1 },
    { l: "👎  Pas pour moi", d: "Il ne sera plus proposé", v: -1 },
  ];
  if (now) items.push({ l: "Retirer mon avis", icon: "x", v: 0 });
  const said = await choose(`Votre avis sur « ${titleOf(c)} »`, items, now || undefined);
  if (said === undefined) return;
  // To set what is set already would take it back.
  if (said !== now) setLike(c, said);
  toast(SAID[said], "ok", 2500);
}
