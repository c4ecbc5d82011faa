/*
 * Describes the catalogue's tabs as data: `items` yields the entries a tab lists, and `holds`
 * judges a single entry by itself. Both are functions, so the options, the index and the chosen
 * group are read at each call and not when the module loads. `init` has the view drawn again when
 * favourites change under the favourites tab.
 */
import { hear, tell } from "../changes";
import { sourceId } from "../lib/sources";
import { boot, opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { Tab } from "../types/feature";
import { ensureIdx, isRadio } from "./catalog";
import { favSetFor } from "./favs";
import { isLive, st } from "./state";

/* The tabs that list a part of the catalogue. */

function channels(): readonly CatalogItem[] {
  // With the option off, the index's own array goes out uncopied, so callers must not change it.
  const { live } = ensureIdx();
  return opt("radioTab") ? live.filter((c) => !c._r) : live;
}

function favourites(): readonly CatalogItem[] {
  const { off } = ensureIdx();
  // Going through `S.ch` keeps the catalogue's order, and an id that has no entry there simply
  // gives nothing.
  const ids = favSetFor(st.grp);
  return S.ch.filter((c) => ids.has(c.id) && !off.has(sourceId(c)));
}

export const tabs: readonly Tab[] = [
  {
    id: "live",
    label: "Chaînes",
    icon: "tv",
    list: {
      noun: ["chaîne", "chaînes"],
      none: "Aucune chaîne",
      type: "live",
      items: channels,
      // Makes the same cut as `channels`: a live radio passes only while `radioTab` is off.
      holds: (c) => isLive(c) && !(opt("radioTab") && isRadio(c)),
    },
  },
  {
    id: "radio",
    label: "Radio",
    icon: "radio",
    // Only the whole catalogue tells that there are none.
    when: () => opt("radioTab") && (boot.partial || ensureIdx().radioN > 0),
    list: {
      noun: ["radio", "radios"],
      none: "Aucune radio",
      type: "live",
      items: () => ensureIdx().radio,
      holds: isRadio,
    },
  },
  {
    id: "film",
    label: "Films",
    icon: "film",
    list: {
      noun: ["film", "films"],
      none: "Aucun film",
      type: "film",
      posters: true,
      items: () => ensureIdx().film,
      holds: (c) => c.type === "film",
    },
  },
  {
    id: "serie",
    label: "Séries",
    icon: "series",
    list: {
      noun: ["série", "séries"],
      none: "Aucune série",
      type: "serie",
      posters: true,
      items: () => ensureIdx().serie,
      holds: (c) => c.type === "serie",
    },
  },
  {
    id: "fav",
    label: "Favoris",
    icon: "star",
    list: {
      noun: ["favori", "favoris"],
      none: "Aucun favori",
      type: "live",
      items: favourites,
      // Accepts whatever it is given: only `favourites` looks at the ids.
      holds: () => true,
    },
  },
];

export function init(): void {
  // Whoever changes a favourite while he looks at them changes what he looks at.
  hear("fav", () => st.tab === "fav" && tell("view"));
}
