import { fill } from "../js/lib/objects";
import type { CatalogItem, ItemId, ItemType } from "../js/types/catalog";
import type { Programme } from "../js/types/guide";

/** What protects it, as things are now. */
export interface Lock {
  closed(): boolean;
  /** A child watches: he has no code to give. */
  child(): boolean;
  /** It isn't to be named anywhere. Also asked of what the catalogue doesn't hold. */
  hides(c: CatalogItem): boolean;
}

/**
 * What is asked of the catalogue wherever both faces do the same. Each fills it from its own index, which knows more:
 * categories, versions, numbers.
 */
export interface Catalogue {
  /** Another text whenever any answer but that of `programmes` may differ: for those, `timesTold("guide")` counts too. */
  readonly rev: string;
  /** Whatever the lock says. */
  get(id: ItemId): CatalogItem | undefined;
  /** The item, or the version that is shown in its place. Nothing when it is gone, hidden or locked. */
  shown(id: ItemId): CatalogItem | undefined;
  /** The item itself, also where lists show another version of it: what the user marked. Where it may not be shown, that. */
  marked(id: ItemId): CatalogItem | undefined;
  /**
   * Whether a lock keeps it from being proposed, even while it is open. On a PC that is whatever the lock is for, on a
   * television adult categories only.
   */
  locked(c: CatalogItem): boolean;
  readonly lock: Lock;
  /** As who watches reads it. */
  name(c: CatalogItem): string;
  /** In catalogue order. Some of them may not be shown. */
  list(type: ItemType): readonly CatalogItem[];
  /** In guide time. Don't write to the list: it may be that of other channels too. */
  programmes(c: CatalogItem): readonly Programme[];
}

/** Filled before anything is drawn. */
export const catalogue = {} as Catalogue;

/** For the shell of a face. */
export const fillCatalogue = (its: Catalogue): Catalogue => fill(catalogue, its);
