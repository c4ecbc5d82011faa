import { isSep } from "../lib/names";
import type { CatalogItem } from "../types/catalog";
import type { TabId } from "../types/ctx";
import type { Tab, TabList } from "../types/feature";
import type { Ctx } from "./ctx";
import { isLive, st } from "./state";

/** The tabs of all features, in the order of the tab bar. */
export const TABS: Tab<Ctx>[] = [];

let shown: Tab<Ctx> | undefined;

/** What the current tab lists; nothing when it has a screen of its own. */
export function listing(): TabList | undefined {
  if (shown?.id !== st.tab) shown = TABS.find((t) => t.id === st.tab);
  return shown?.list;
}

/** Posters in a grid over the whole page; rows beside the player elsewhere. */
export const gridMode = (): boolean => !!listing()?.posters;

/** Tells which items are title lines among the channels, and no rows, as things are now. */
export const separators = (): ((c: CatalogItem) => boolean) =>
  gridMode() || st.edit ? () => false : (c) => isLive(c) && isSep(c);

export const separates = (c: CatalogItem): boolean => separators()(c);

/** Whether a tab leaves room for the player beside it. */
export function hasPlayer(id: TabId): boolean {
  const list = TABS.find((t) => t.id === id)?.list;
  return !!list && !list.posters;
}

export const tabsOffered = (): Tab<Ctx>[] => TABS.filter((t) => t.when?.() !== false);

/** Whether a tab is offered now. */
export const tabOn = (id: TabId): boolean => tabsOffered().some((t) => t.id === id);
