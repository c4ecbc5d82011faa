import { eo, fillGuide, guideNow, hasEpg, rawEpg } from "../../common/guide/programmes";
import { shiftList, shiftP } from "../lib/epg";
import { placeAt } from "../lib/epgtidy";
import { isSep } from "../lib/names";
import { asIs } from "../lib/translate";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Programme } from "../types/guide";
import { timeFr } from "../util";
import { ensureIdx, listed, versions } from "./catalog";
import { catLabel } from "./categories";
import { isLive } from "./state";

fillGuide({ byName: () => opt("epgMatch"), alike: versions, eager: true });

/** The channel's programmes, shown times. */
export const epgOf = (c: CatalogItem): Programme[] => shiftList(rawEpg(c), eo());

/** The first programme that starts after now: what to announce when nothing is on. */
export function nextUp(c: CatalogItem): Programme | null {
  const t = guideNow();
  const list = rawEpg(c);
  let i = placeAt(list, t);
  while (i < list.length && list[i]!.s <= t) i++;
  return shiftP(list[i] ?? null, eo());
}

/** The line under a channel's name. */
export function subOf(c: CatalogItem, now: Programme | null): string {
  if (now) return now.t;
  const next = isLive(c) ? nextUp(c) : null;
  return next ? `À suivre ${timeFr(next.s)} · ${asIs(next.t)}` : asIs(catLabel(c.group));
}

/** Tells which channels a guide is for, as far as the lists hold them. */
export function forGuide(): (c: CatalogItem) => boolean {
  const isShown = listed();
  return (c) => !c._r && !isSep(c) && isShown(c);
}

export const guideChannels = (): CatalogItem[] => ensureIdx().live.filter(forGuide());

/** How many of them have programmes. */
export const epgCount = (): number => guideChannels().filter(hasEpg).length;
