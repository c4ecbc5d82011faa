import { isSep } from "../lib/names";
import { titleInfo, titleKey } from "../lib/title";
import { filterVod, type VodFilter } from "../lib/vod";
import { opt, S, save, setOpt } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { MenuItem } from "../types/ctx";
import { pop, toast } from "../ui";
import { byName, learnNames } from "./alphabet";
import { ctx, provide } from "./ctx";
import { hidSet, isLive, name, SORTL, st } from "./state";

declare module "./ctx" {
  interface Core {
    /** The items of the current tab and category as the user searches them. */
    list(): CatalogItem[];
    /** The "Récemment regardé" category of the current tab. */
    recentList(): CatalogItem[];
    sortMenu(anchor: Element): void;
    /** Simplified titles whose original title holds a text. */
    origHits?(text: string): ReadonlySet<string>;
  }
}

export const quickFilter = (): VodFilter | null => (S.flt as VodFilter | null | undefined) ?? null;

function recentList(): CatalogItem[] {
  return S.hist
    .map((h) => st.byId.get(h.id))
    .filter(
      (c): c is CatalogItem =>
        !!c && !(isLive(c) && isSep(c)) && (st.tab === "fav" || ctx.inTab(c, st.tab)) && ctx.visible(c),
    );
}

function pick(): CatalogItem[] {
  const pool = ctx.pool();
  if (st.tab === "fav") return pool.filter(ctx.visible);
  if (st.grp !== "*") return pool.filter((c) => c.group === st.grp && ctx.visible(c));
  const hidden = hidSet();
  return pool.filter((c) => !hidden.has(c.group) && ctx.visible(c));
}

/** The user's own order: that of the main favourites, then what is in other lists only. */
function byFavourite(items: CatalogItem[]): CatalogItem[] {
  const place = new Map(S.fav.map((id, i) => [id, i]));
  const of = (c: CatalogItem) => place.get(c.id) ?? place.size;
  return items.sort((a, b) => of(a) - of(b));
}

const added = (c: CatalogItem): number => c.added || 0;

/** Newest first, those of the same moment by name. */
function byAge(items: CatalogItem[]): CatalogItem[] {
  const n = items.length;
  const latest = 2 ** 33;
  const age = (c: CatalogItem) => latest - Math.max(0, Math.min(latest, Math.floor(added(c) / 1000)));
  // By seconds as plain numbers first: what is left for the comparisons is in order already.
  const keys = new Float64Array(items.map((c, i) => age(c) * n + i)).sort();
  const sorted: CatalogItem[] = [];
  for (const k of keys) sorted.push(items[k % n]!);
  sorted.sort((a, b) => added(b) - added(a));

  for (let from = 0, to = 1; from < n; from = to++) {
    const moment = added(sorted[from]!);
    while (to < n && added(sorted[to]!) === moment) to++;
    if (to - from < 2) continue;
    for (const c of byName(sorted.slice(from, to))) sorted[from++] = c;
  }
  return sorted;
}

function inOrder(items: CatalogItem[]): CatalogItem[] {
  if (S.sort === "a") return byName(items);
  if (S.sort === "z") return byName(items, true);
  if (S.sort === "n") return byAge(items);
  return st.tab === "fav" ? byFavourite(items) : items;
}

/** Lists made since the view last changed, by what else they depend on, with the ids that they were picked by. */
const made = new Map<string, { by: unknown; items: CatalogItem[] }>();
let madeFor = "";
let learntFor = -1;

/** The items of the current tab and category, in order. The same list until something changes: don't write to it. */
function base(): CatalogItem[] {
  const revision = `${st.rev}|${st.chRev}`;
  if (madeFor !== revision) made.clear();
  madeFor = revision;
  if (learntFor !== st.chRev) {
    learntFor = st.chRev;
    void learnNames();
  }
  const filter = quickFilter();
  const lock = `${ctx.lockActive?.() ? "L" : "U"}${S.prof}${S.pin && "p"}`;
  const key = JSON.stringify([st.tab, st.grp, S.sort, st.edit, lock, filter]);
  const recent = st.grp === "@recent";
  const by = recent ? S.hist : st.tab === "fav" && ctx.favAll();
  const known = made.get(key);
  if (known?.by === by) return known.items;
  let items = recent ? recentList() : inOrder(pick());
  if (st.tab === "film" || st.tab === "serie") items = filterVod(items, filter);
  if (made.size > 11) made.delete(made.keys().next().value!);
  made.set(key, { by, items });
  return items;
}

let lowered: { of?: CatalogItem[]; names: string[] } = { names: [] };

function list(): CatalogItem[] {
  const items = base();
  const text = st.q.trim().toLowerCase();
  if (!text) return items;
  if (lowered.of !== items) lowered = { of: items, names: items.map((c) => name(c).toLowerCase()) };
  const { names } = lowered;
  const titles = ctx.origHits?.(text);
  if (!titles?.size) return items.filter((_, i) => names[i]!.includes(text));
  return items.filter(
    (c, i) => names[i]!.includes(text) || (!isLive(c) && titles.has(titleKey(titleInfo(c.name).title))),
  );
}

// The sort menu

const POSTERS = [
  { label: "Grandes", width: 180, from: 170 },
  { label: "Normales", width: 150, from: 130 },
  { label: "Petites", width: 110, from: 0 },
];

/** Orders are part of what a list is remembered by: nothing else has to be worked out again. */
function changeOrder(change: () => void): void {
  change();
  save();
  ctx.Sync?.soon(2500);
  ctx.render();
}

function posterEntries(): MenuItem[] {
  const now = opt("poster");
  const narrow = document.body.classList.contains("narrow");
  const ticked = POSTERS.find((p) => now >= p.from);
  return POSTERS.map((p) => ({
    label: p.from || !narrow ? p.label : "Petites (3 par ligne)",
    icon: "film",
    on: p === ticked,
    fn() {
      void setOpt("poster", p.width);
    },
  }));
}

function sortMenu(anchor: Element): void {
  const fav = st.tab === "fav";
  const vod = st.tab === "film" || st.tab === "serie";
  const own = S.ord.length > 0;
  const items = (["o", "n", "a", "z"] as const).map((sort) => ({
    label: fav && sort === "o" ? "Votre ordre (clic droit › Monter / Descendre)" : SORTL[sort],
    icon: { o: "list", n: "clock", a: "sort", z: "sort" }[sort],
    on: S.sort === sort,
    fn: () => changeOrder(() => (S.sort = sort)),
  }));
  const categories = (["o", "a"] as const).map((sort) => ({
    label: sort === "a" ? "A → Z" : own ? "Votre ordre (Éditer)" : "Ordre du fournisseur",
    icon: sort === "a" ? "sort" : "list",
    on: (S.gsort === "a") === (sort === "a"),
    fn: () => changeOrder(() => (S.gsort = sort)),
  }));
  const restore = {
    label: "Rétablir l'ordre du fournisseur",
    icon: "refresh",
    fn() {
      changeOrder(() => {
        S.ord = [];
        S.gsort = "o";
      });
      toast("Catégories remises dans l'ordre du fournisseur", "ok");
    },
  };
  pop(
    [
      { hdr: fav ? "Trier les favoris" : vod ? "Trier les films et séries" : "Trier les chaînes" },
      ...items,
      ...(fav ? [] : [{ sep: true as const }, { hdr: "Ordre des catégories" }, ...categories]),
      ...(!fav && own ? [restore] : []),
      ...(vod ? [{ sep: true as const }, { hdr: "Taille des affiches" }, ...posterEntries()] : []),
    ],
    { anchor },
  );
}

provide({ list, recentList, sortMenu });
