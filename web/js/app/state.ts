import { cleanName } from "../lib/names";
import {
  boot,
  curProfile,
  exportData,
  getPos,
  getTrk,
  opt,
  S,
  save,
  saveNow,
  setPos,
  setTrk,
  srcById,
  srcOf,
  switchProfile,
} from "../store";
import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import type { EpisodeContext, TabId } from "../types/ctx";
import type { ResumePoint } from "../types/playback";
import { ctx, provide } from "./ctx";

/** The open category: "*" for all, "@recent", a name, or "F:" with or without a list's id among the favourites. */
export type GroupId = string;

/** What the shell has in hand. It lives as long as the page; every room writes its own part. */
export const st = {
  tab: "live" as TabId,
  grp: "*" as GroupId,
  /** The category last opened in each tab. */
  tgrp: {} as Partial<Record<TabId, GroupId>>,
  /** What is typed in the search field. */
  q: "",
  /** The channel or film being played, or the last channel. */
  cur: null as CatalogItem | null,
  prevCh: null as CatalogItem | null,
  epCtx: null as EpisodeContext | null,
  /** Edit mode, with the categories and items ticked in it. */
  edit: false,
  selG: new Set<string>(),
  selC: new Set<ItemId>(),
  /** The trash. */
  tr: [] as CatalogItem[],
  /** Items as listed now, in display order. */
  curList: [] as CatalogItem[],
  byId: new Map<ItemId, CatalogItem>(),
  /** Raised when what is shown changes, and when the catalogue does: whatever was worked out before is stale. */
  rev: 0,
  chRev: 0,
  /** A source is being loaded. */
  loading: false,
  /** Provider connections taken by casting. */
  nCast: 0,
  /** Durations given by the provider, by playback address, in seconds. */
  durs: new Map<string, number>(),
};

/** Order of names in every list: French, "2" before "10", accents and punctuation aside. */
export const col = new Intl.Collator("fr", { numeric: true, sensitivity: "base", ignorePunctuation: true });

export const SORTL = {
  o: "Ordre du fournisseur",
  n: "Ajoutés récemment",
  a: "A → Z",
  z: "Z → A",
} as const;
export const SORTS = { o: "Fournisseur", n: "Récents", a: "A → Z", z: "Z → A" } as const;

export const isLive = (c: Pick<CatalogItem, "type">): boolean => !c.type || c.type === "live";

/** Display name: the user's own, else the provider's, cleaned when the option says so. */
export const name = (c: CatalogItem): string =>
  (Object.hasOwn(S.ren, c.id) && S.ren[c.id]) || (opt("cleanNames") ? cleanName(c.name) : c.name);

/** What a resume point tells of an episode's series. The context may have moved on to the next one already. */
export function seriesOf(url: string): ResumePoint["m"] {
  const { epCtx } = st;
  const episode = epCtx?.list.find((e) => e.url === url);
  return epCtx && episode ? { id: epCtx.series.id, n: episode.name, logo: epCtx.series.logo } : undefined;
}

/** The item type that a tab's categories belong to. */
export const tType = (): ItemType => (st.tab === "film" || st.tab === "serie" ? st.tab : "live");

/** Key of a category in the list of hidden ones. */
export const hgK = (group: string, type: string = tType()): string => `${type}|${group}`;

/** Names of the hidden categories of a type. */
export function hidSet(type: string = tType()): Set<string> {
  const from = `${type}|`;
  return new Set(S.hg.filter((k) => k.startsWith(from)).map((k) => k.slice(from.length)));
}

/** The catalogue that `st.byId` was made from. A change of its items is always another list. */
let mapped: CatalogItem[] | undefined;

/** Puts another catalogue in place, with the map of its items when there is one. */
export function setCatalogue(items: CatalogItem[], byId = new Map(items.map((c) => [c.id, c]))): void {
  S.ch = mapped = items;
  st.byId = byId;
  // What plays goes on, as the item that it is now.
  st.cur = st.cur && (byId.get(st.cur.id) ?? st.cur);
  st.prevCh = st.prevCh && (byId.get(st.prevCh.id) ?? st.prevCh);
  st.rev++;
  st.chRev++;
}

/** What is shown changed: lists are worked out again at their next use. */
export function touch(): void {
  st.rev++;
  if (mapped === S.ch) return;
  mapped = S.ch;
  st.byId = new Map(S.ch.map((c) => [c.id, c]));
}

/** The catalogue changed. */
export function chChanged(): void {
  st.chRev++;
}

export function commit(): void {
  touch();
  save();
  ctx.render();
}

provide({
  S,
  boot,
  opt,
  save,
  saveNow,
  getPos,
  setPos,
  getTrk,
  setTrk,
  curProfile,
  switchProfile,
  exportData,
  srcById,
  srcOf,
  get cur() {
    return st.cur;
  },
  get prevCh() {
    return st.prevCh;
  },
  get tab() {
    return st.tab;
  },
  get epCtx() {
    return st.epCtx;
  },
  get byId() {
    return st.byId;
  },
  DURS: st.durs,
  isLive,
  name,
  touch,
  chChanged,
  commit,
  curList: () => st.curList,
  byIdAll: () => S.ch,
  counts() {
    const n = { live: 0, film: 0, serie: 0 };
    for (const c of S.ch) n[c.type ?? "live"]++;
    return n;
  },
});
