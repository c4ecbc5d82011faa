import { tell } from "../changes";
import { isLive } from "../lib/itemrules";
import { cleanName } from "../lib/names";
import { nameOrder } from "../lib/order";
import { TextMap } from "../lib/textmap";
import { inSlices } from "../pacing";
import { opt, S, save } from "../store";
import type { CatalogItem, ItemId, ItemMap } from "../types/catalog";
import type { EpisodeContext, TabId } from "../types/ctx";
import type { ResumePoint } from "../types/playback";

/** The open category: "*" for all, "@recent", a name, or "F:" with or without a list's id among the favourites. */
export type GroupId = string;
/** The two rows above the categories, which every tab has, whatever the provider tells. */
export const isFixed = (group: GroupId): boolean => group === "*" || group === "@recent";

const mapOf = (items: readonly CatalogItem[]): ItemMap => new TextMap(items.map((c) => [c.id, c]));

/** The same for a catalogue that is about to come, in slices. */
export async function mapAhead(items: readonly CatalogItem[]): Promise<ItemMap> {
  const byId = new TextMap<CatalogItem>([], items.length);
  await inSlices(items, (c) => byId.set(c.id, c));
  return byId;
}

/** The catalogue that the map of items was made from. A change of its items is always another list. */
let mapped: { of: readonly CatalogItem[]; byId: ItemMap } = { of: [], byId: new Map() };

/** What the shell has in hand. It lives as long as the page; every room writes its own part. */
export const st = {
  tab: "live" as TabId,
  grp: "*" as GroupId,
  /** The category last opened in each tab. */
  tgrp: {} as Record<TabId, GroupId>,
  /** What is typed in the search field. */
  q: "",
  /** Programmes that the guide has for it. */
  found: 0,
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
  curList: [] as readonly CatalogItem[],
  get byId(): ItemMap {
    if (mapped.of !== S.ch) mapped = { of: S.ch, byId: mapOf(S.ch) };
    return mapped.byId;
  },
  /** Raised when the items themselves were changed: what was worked out from them is stale. */
  chRev: 0,
  /** A source is being loaded. */
  loading: false,
  /** Provider connections taken by casting. */
  nCast: 0,
  /** Durations given by the provider, by playback address, in seconds. */
  durs: new Map<string, number>(),
};

let order: Intl.Collator | undefined;

export const col = (): Intl.Collator => (order ??= nameOrder());

export const SORTL = {
  o: "Ordre du fournisseur",
  n: "Ajoutés récemment",
  a: "A → Z",
  z: "Z → A",
} as const;
export const SORTS = { o: "Fournisseur", n: "Récents", a: "A → Z", z: "Z → A" } as const;

export { isLive };

/** Display name: the user's own, else the provider's, cleaned when the option says so. That of a replay was made here. */
export const name = (c: CatalogItem): string =>
  (Object.hasOwn(S.ren, c.id) && S.ren[c.id]) ||
  (opt("cleanNames") && !c.replay ? cleanName(c.name) : c.name);

/** What a resume point tells of an episode's series. The context may have moved on to the next one already. */
export function seriesOf(url: string, { epCtx }: Pick<typeof st, "epCtx"> = st): ResumePoint["m"] {
  const episode = epCtx?.list.find((e) => e.url === url);
  return epCtx && episode ? { id: epCtx.series.id, n: episode.name, logo: epCtx.series.logo } : undefined;
}

/** What the rules, and the statistics, go by: the series of an episode, the channel of a past programme. */
export function subject(c: CatalogItem, { epCtx, byId } = st): CatalogItem {
  if (epCtx && epCtx.list[epCtx.i]?.url === c.url) return epCtx.series;
  return (c.replay && byId.get(c.id.slice(0, c.id.lastIndexOf("@")))) || c;
}

/** Puts another catalogue in place, with the map of its items when there is one. */
export function setCatalogue(items: CatalogItem[], byId = mapOf(items)): void {
  S.ch = items;
  mapped = { of: items, byId };
  // What plays goes on, as the item that it is now.
  st.cur = st.cur && (byId.get(st.cur.id) ?? st.cur);
  st.prevCh = st.prevCh && (byId.get(st.prevCh.id) ?? st.prevCh);
  tell("catalogue");
}

/** What is shown of the catalogue changed: lists are worked out again. */
export const touch = (): void => tell("catalogue");

/** Items were changed in place: whatever was worked out from them is, too. */
export function chChanged(): void {
  st.chRev++;
  tell("catalogue");
}

/** What is shown of the catalogue changed, and is to be remembered. */
export function commit(): void {
  save();
  tell("catalogue");
}
