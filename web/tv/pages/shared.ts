import { cleanTitle, titleInfo } from "../../js/lib/title";
import type { CatalogItem } from "../../js/types/catalog";
import type { ChannelProgramme } from "../../js/types/guide";
import { byText, draw, html, type Markup, posterColor } from "../../js/util";
import { hm, logo } from "../cards";
import { imgSrc, nameOf, opt, S, titleOf } from "../data";

/** What the column of categories lists. Ids that begin with "@" are the screen's own entries. */
export interface CategoryEntry {
  id: string;
  name: string;
  icon?: string;
  items: CatalogItem[];
}

/** Genres to choose from: key, picture, label, colour. */
export const GENRE_TILES = [
  ["action", "💥", "Action", "#e0565b"],
  ["aventure", "🧭", "Aventure", "#e08a3c"],
  ["comedie", "😂", "Comédie", "#f5b437"],
  ["animation", "🎨", "Animation", "#ff7ab6"],
  ["famille", "👨‍👩‍👧", "Famille", "#3ecf8e"],
  ["policier", "🕵️", "Policier", "#4d6bff"],
  ["thriller", "🔪", "Thriller", "#8a5cff"],
  ["horreur", "👻", "Horreur", "#6b2f3a"],
  ["science-fiction", "🚀", "Science-fiction", "#22a6d3"],
  ["fantastique", "🐉", "Fantastique", "#a66cff"],
  ["drame", "🎭", "Drame", "#c45b7a"],
  ["romance", "💘", "Romance", "#ff5fa2"],
  ["documentaire", "🌍", "Documentaire", "#1fb5b0"],
  ["histoire", "🏛️", "Histoire", "#b08850"],
  ["guerre", "🎖️", "Guerre", "#6f7a52"],
  ["western", "🤠", "Western", "#c0703a"],
] as const;

/** Orders of films and series, then of channels, as the lists of categories name them. */
export const SORT_L: Record<string, string> = { o: "fournisseur", n: "récents", a: "A → Z", z: "Z → A" };
export const LSORT_L: Record<string, string> = {
  o: "fournisseur",
  num: "numéro",
  a: "A → Z",
  z: "Z → A",
  w: "les plus regardées",
};

export const SORT_C = { compare: byText };

/** A copy in alphabetical order. Each name is worked out once. */
export function byName(
  items: readonly CatalogItem[],
  name: (c: CatalogItem) => string,
  reverse = false,
): CatalogItem[] {
  const rows = items.map((c) => ({ c, text: name(c) }));
  rows.sort((a, b) => SORT_C.compare(a.text, b.text));
  if (reverse) rows.reverse();
  return rows.map(({ c }) => c);
}

/** Large categories stay sorted for as long as their items and names, the order and the filter are the same. */
export class SortedLists {
  private readonly kept = new Map<string, { from: CatalogItem[]; names: object; list: CatalogItem[] }>();

  get(key: string, from: CatalogItem[], sort: () => CatalogItem[]): CatalogItem[] {
    const known = this.kept.get(key);
    if (known?.from === from && known.names === S.ren) return known.list;
    const list = sort();
    if (this.kept.size > 30) this.kept.clear();
    this.kept.set(key, { from, names: S.ren, list });
    return list;
  }
}

let dayName: Intl.DateTimeFormat | undefined;
const day = (t: number): string => {
  dayName ??= new Intl.DateTimeFormat("fr-BE", { weekday: "short", day: "numeric" });
  return dayName.format(t);
};

/** A title as a sentence names it: "Parce que vous avez regardé « Dune »". */
export function becT(c: CatalogItem): string {
  const title = titleOf(c);
  return cleanTitle(titleInfo(title).title) || title;
}

/** A programme to come, or on now, as a card of its channel. */
export const progCard = ({ c, p }: ChannelProgramme): Markup => html`<div class="card lc">${logo(c)}
  <div class="cap"><b>${p.t}</b><small>${nameOf(c)} · ${
    p.s <= Date.now() ? "en ce moment" : `${day(p.s)} ${hm(p.s)}`
  }</small></div></div>`;

/** Colours by logo; empty for a picture without one. */
const colours = new Map<string, string>();
let colouring: ReturnType<typeof setTimeout> | undefined;

/** Lights the top of a screen in the colour of the selected item, once the selection rests. */
export function ambiance(el?: HTMLElement | null, c?: CatalogItem | null): void {
  clearTimeout(colouring);
  colouring = undefined;
  const set = (colour = "") => {
    if (colour) el?.style.setProperty("--amb", `${colour}66`);
    else el?.style.removeProperty("--amb");
  };
  if (!el || !c?.logo || !opt("tvAmbiance")) return void set();
  const { logo: address } = c;
  if (colours.has(address)) return void set(colours.get(address));
  colouring = setTimeout(async () => {
    const mine = colouring;
    const colour = (await posterColor(imgSrc(address, 120)).catch(() => null)) ?? "";
    colours.set(address, colour);
    if (colours.size > 600) colours.delete(colours.keys().next().value!);
    if (mine === colouring) set(colour);
  }, 350);
}

/** Puts the drawn title of a film in place of a heading's text, when that picture arrives. */
export function titleLogo(heading?: HTMLElement | null, address = "", alt = ""): void {
  if (!heading || !address) return;
  const img = new Image();
  img.alt = alt;
  img.onload = () => {
    if (!heading.isConnected) return;
    heading.classList.add("tlogo");
    draw(heading, html``);
    heading.append(img);
  };
  img.src = imgSrc(address, 500);
}

/** Where to go from a category that has nothing to show. */
export function elsewhere(): string {
  if (!S.srcs.length) return "Ajoutez d'abord votre abonnement dans Sources.";
  if (S.srcs.every((src) => src.on === false))
    return "Vos sources sont désactivées : activez-les dans Sources.";
  return "Choisissez une autre catégorie à gauche.";
}
