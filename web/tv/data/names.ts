import { pictureSrc } from "../../common/looks/pictures";
import { UNSORTED } from "../../js/lib/m3u";
import {
  cleanName,
  commonPrefix,
  oneSpace,
  posterBadges,
  qualBadges,
  readName,
  stripPrefix,
} from "../../js/lib/names";
import { asIs } from "../../js/lib/translate";
import { opt, S } from "../../js/store";
import type { CatalogItem, ItemType } from "../../js/types/catalog";
import { lite, lowMem } from "../theme";
import { type Category, D, typeOf } from "./catalog";

/** The name to show: the user's own, else the provider's without its tags. */
export function nameOf(c?: CatalogItem | null): string {
  if (!c) return "";
  return (Object.hasOwn(S.ren, c.id) && S.ren[c.id]) || cleanName(c.name) || c.name;
}

export const yearOf = (c: CatalogItem): string => readName(cleanName(c.name)).year;

/** The name without its year. "Blade Runner 2049 (2017)" keeps the one that belongs to the title. */
export const titleOf = (c: CatalogItem): string => oneSpace(readName(nameOf(c)).title);

function renamed(group: string): string | undefined {
  const names = opt("gGrenK");
  return (names && Object.hasOwn(names, group) && names[group]?.[0]) || undefined;
}

/** "|FR| Films" is "FR · Films". */
function legible(text: string): string {
  const name = text.replace(/^.*║\s*/s, "").trim();
  const [whole, bars, brackets] = /^(?:\|\s*([a-z]{2,4})\s*\||\[\s*([a-z]{2,4})\s*\])\s*/i.exec(name) ?? [""];
  const parts = [bars ?? brackets, name.slice(whole.length)];
  return parts.filter(Boolean).join(" · ") || UNSORTED;
}

/** A category as people read it. */
export const groupLabel = (group: string): string => legible(renamed(group) ?? group);

/** Such a label in a line of ours: only what has no category has words of ours there. */
export const groupAsIs = (label: string): string => (label === UNSORTED ? label : asIs(label));

/** The same for a line about an item, as the list of categories says it. */
export const groupNamed = (c: CatalogItem): string => groupAsIs(catLabel(typeOf(c), c.group));

const prefixes = new Map<ItemType, { of: Category[]; prefix: string }>();

/** The beginning that most categories of a type share. */
function prefixOf(type: ItemType): string {
  const of = D.groupsAll[type];
  let known = prefixes.get(type);
  if (known?.of !== of) {
    known = { of, prefix: commonPrefix(of.map((g) => g.name)) };
    prefixes.set(type, known);
  }
  return known.prefix;
}

/** A category in the list of its type, where what all names begin with says nothing. */
export function catLabel(type: ItemType, name: string): string {
  const own = renamed(name);
  if (own || !name || opt("catPrefix") || name.startsWith("@")) return legible(own ?? name);
  return legible(stripPrefix(name, prefixOf(type)));
}

export const badges = (c: CatalogItem): string[] =>
  (typeOf(c) === "live" ? qualBadges : posterBadges)(c.name, c.group);

let small: boolean | undefined;

function scale(): number {
  small ??= lowMem();
  return lite() ? 0.7 : small ? 0.85 : 1;
}

/** The way to a picture: through the host's own cache, which also makes it smaller, when there is one. */
export const imgSrc = (url?: string | null, width = 0): string =>
  pictureSrc(url, width, globalThis.VynAndroid && "/img", scale);
