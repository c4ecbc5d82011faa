import type { CatalogItem } from "./types/catalog";
import type { TabId } from "./types/ctx";

/** Where the user is. `app/offer` fills it before anything is drawn. */
export const tabs = {} as {
  readonly current: TabId;
  /** Whether a tab is offered now. */
  has(tab: TabId): boolean;
  /** What the current one lists, in display order. */
  items(): readonly CatalogItem[];
};
