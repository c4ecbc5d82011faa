import { midnight } from "../../js/lib/guidegrid";
import { isLive } from "../../js/lib/itemrules";
import { shortDayName } from "../../js/lib/locale";
import { isSep } from "../../js/lib/names";
import { hold } from "../../js/lib/objects";
import { canReload } from "../../js/lib/sources";
import { finish } from "../../js/lib/steps";
import { inTurns } from "../../js/pacing";
import { boot } from "../../js/store";
import type { CatalogItem, ItemId, ItemType } from "../../js/types/catalog";
import type { ChannelProgramme, Programme } from "../../js/types/guide";
import { byText, draw, html, ic, type Markup, nameLine, posterColor } from "../../js/util";
import { bar, behind, hm, liveCard, logo, pct, posterCard, progImg } from "../cards";
import { C } from "../ctx";
import { D, imgSrc, lockHook, nameOf, opt, S, shownItems } from "../data";
import { long, ok } from "../press";
import { type RowSpec, working } from "../ui";

declare module "../ctx" {
  interface TvCtx {
    /** The titles of a genre among these, popular ones first. */
    genreTitles(genre: string, items: readonly CatalogItem[]): Promise<CatalogItem[]>;
  }
}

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

interface Named {
  c: CatalogItem;
  text: string;
}
const named = (a: Named, b: Named): number => SORT_C.compare(a.text, b.text);

/** Items sorted, or merged, between two stops. */
const RUN = 200;

function* merge(a: Named[], b: Named[]): Generator<void, Named[]> {
  const all: Named[] = [];
  for (let i = 0, j = 0; i < a.length || j < b.length; ) {
    if (all.length % RUN === RUN - 1) yield;
    const first = j >= b.length || (i < a.length && named(a[i]!, b[j]!) <= 0);
    all.push(first ? a[i++]! : b[j++]!);
  }
  return all;
}

/** A copy in alphabetical order. Each name is worked out once, and it stops now and then: long lists take a second. */
export function* byName(
  items: readonly CatalogItem[],
  name: (c: CatalogItem) => string,
  reverse = false,
): Generator<void, CatalogItem[]> {
  let runs: Named[][] = [];
  for (let i = 0; i < items.length; i += RUN) {
    const run = items.slice(i, i + RUN).map((c) => ({ c, text: name(c) }));
    runs.push(run.sort(named));
    yield;
  }
  while (runs.length > 1) {
    const longer: Named[][] = [];
    for (let i = 0; i < runs.length; i += 2) longer.push(yield* merge(runs[i]!, runs[i + 1] ?? []));
    runs = longer;
  }
  const list = (runs[0] ?? []).map(({ c }) => c);
  return reverse ? list.reverse() : list;
}

/** A longer list is sorted while the keys go on. */
const LONG = 3000;

interface Sorted {
  from: CatalogItem[];
  names: object;
  list?: CatalogItem[];
}

/** Large categories stay sorted for as long as their items and names, the order and the filter are the same. */
export class SortedLists {
  private readonly kept = new Map<string, Sorted>();
  /** The catalogue that they are of: nothing of an old one stays. */
  private of?: readonly CatalogItem[];

  /** `ready` is told when a list is there that `get` didn't have yet. */
  constructor(private readonly ready: () => void) {}

  get(
    key: string,
    from: CatalogItem[],
    sort: () => Generator<void, CatalogItem[]>,
  ): CatalogItem[] | undefined {
    const known = this.kept.get(key);
    if (this.of !== D.all) this.kept.clear();
    this.of = D.all;
    if (known?.from === from && known.names === S.ren) {
      this.kept.set(key, known);
      return known.list;
    }
    const sorted: Sorted = { from, names: S.ren };
    if (this.kept.size > 30) this.kept.clear();
    this.kept.set(key, sorted);
    if (from.length <= LONG) return (sorted.list = finish(sort()));
    // What was in order before the catalogue changed stays so meanwhile, as far as it may still be seen.
    if (known?.list) sorted.list = shownItems(known.list.map((c) => c.id));
    void working("Tri en cours…", async () => {
      sorted.list = await inTurns(sort());
      this.ready();
    });
    return sorted.list;
  }
}

/**
 * The place of the item `keep` in a list drawn anew; -1 when it has gone. When it was selected, at `i`, and has gone
 * alone, as one that was hidden, the selection stays where it was.
 */
export function placeOf(
  keep: ItemId | undefined,
  now: readonly CatalogItem[],
  before: readonly CatalogItem[],
  i: number,
): number {
  if (!keep) return -1;
  const found = now.findIndex((c) => c.id === keep);
  const alone = before[i]?.id === keep && Math.abs(before.length - now.length) < 2;
  return found < 0 && alone ? Math.min(i, now.length - 1) : found;
}

/** When a programme is on: "21:05", or with its day when that isn't today. */
function when({ s }: Programme): string {
  const now = Date.now();
  if (s <= now) return "en ce moment";
  if (s < midnight(now, 1)) return hm(s);
  return `${shortDayName(s)} ${new Date(s).getDate()} · ${hm(s)}`;
}

/** A programme to come, or on now, as a card of its channel. */
export function progCard({ c, p }: ChannelProgramme): Markup {
  const image = progImg(p);
  return html`<div class="card lc ${image && "hasp"}">${behind(image)}${logo(c)}
    <div class="cap"><b translate="no">${p.t}</b><small translate="no"><span class="nl">${nameLine(nameOf(c))}</span></small><small>${when(p)}</small>${
      p.s <= Date.now() && bar(pct(p))
    }</div></div>`;
}

/** Names a programme, also in a guide that was read anew. */
export const progKey = ({ c, p }: ChannelProgramme): string => `${c.id}|${p.s}`;

/** A wide button above the rows of a screen, in a box of class `sbar`. */
export const wideButton = (icon: string, title: Markup | string, text: string): Markup =>
  html`<div class="it">${ic(icon, 44)}<span><b>${title}</b><small>${text}</small></span></div>`;

/** Titles of a genre, popular ones first; none when they can't be had. */
export async function titlesOf(genre: string, items: readonly CatalogItem[]): Promise<CatalogItem[]> {
  try {
    return await C.genreTitles(genre, items);
  } catch {
    return [];
  }
}

/** A row of channels, films and series, which have one width where they stand together. Among its channels one zaps. */
export function itemRow(id: string, title: string, items: readonly CatalogItem[]): RowSpec<CatalogItem> {
  return {
    id,
    title,
    count: items.length,
    items,
    key: (c) => c.id,
    cls: new Set(items.map(isLive)).size > 1 ? "mix" : "",
    card: (c): Markup => (isLive(c) ? liveCard(c) : posterCard(c)),
    ok: (c) => ok({ c }, isLive(c) ? items.filter(isLive) : undefined),
    menu: (c) => long({ c }),
  };
}

/** Colours by logo; empty for a picture without one. */
const colours = new Map<string, string>();
let colouring: ReturnType<typeof setTimeout> | undefined;

/** Lights the top of a screen in the colour of the selected item, once the selection rests. */
export function ambiance(el?: HTMLElement | null, c?: CatalogItem | null, alpha = "66"): void {
  clearTimeout(colouring);
  colouring = undefined;
  const set = (colour = "") => {
    if (colour) el?.style.setProperty("--amb", `${colour}${alpha}`);
    else el?.style.removeProperty("--amb");
  };
  if (!el || !c?.logo || !opt("tvAmbiance")) return void set();
  const { logo: address } = c;
  if (colours.has(address)) return void set(colours.get(address));
  colouring = setTimeout(async () => {
    const mine = colouring;
    const colour = (await posterColor(imgSrc(address, 120)).catch(() => null)) ?? "";
    hold(colours, address, colour, 600);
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

/**
 * Whether lock and children's mode let through nothing of a type. Neither the short list of a start tells, nor the lists
 * while one has yet to come.
 */
export function isShut(type: ItemType): boolean {
  if (!lockHook.active() || boot.partial || D.groupsAll[type].length) return false;
  const on = S.srcs.filter((src) => src.on !== false);
  return (
    on.every((src) => src.at || !canReload(src)) &&
    on.some(({ id }) => D.counts.get(id)?.[type]) &&
    !D.full.some((c) => (c.type ?? "live") === type && !isSep(c))
  );
}

/** Where to go from a category that has nothing of this type to show. */
export function elsewhere(type: ItemType = "live"): string {
  if (!S.srcs.length) return "Ajoutez d'abord votre abonnement dans Réglages › Sources.";
  if (S.srcs.every((src) => src.on === false))
    return "Vos sources sont désactivées : activez-les dans Réglages › Sources.";
  if (!S.ch.length) return "Vos listes ne sont pas encore là : l'accueil dit pourquoi.";
  if (D.groupsAll[type].length && !D.groups[type].length)
    return "Toutes les catégories sont masquées : réaffichez-les dans Réglages › Contenu.";
  if (isShut(type)) {
    if (opt("kidsMode")) return "Il n'y a rien ici pour les enfants : quittez le Mode Enfants dans Profils.";
    return lockHook.child()
      ? "Tout est verrouillé ici pour ce profil enfant : choisissez-en un autre dans Profils."
      : "Tout est verrouillé ici : déverrouillez dans Profils, avec le code PIN.";
  }
  return "Choisissez une autre catégorie à gauche.";
}
