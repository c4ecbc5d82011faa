import { type Catalogue, catalogue as common } from "../common/catalogue";
import type { CatalogItem, ItemType } from "./types/catalog";
import type { Questions } from "./types/ctx";

/** The catalogue of the PC and phone face, whose lists know more than both faces ask. */
export interface OwnCatalogue extends Catalogue, Questions {
  /** Here it is all the same for a whole category. */
  locked(c: Pick<CatalogItem, "group">): boolean;
  /** `visible` for thousands of items at once, as things are now. `marked`: in whatever version the user chose. */
  visibles(marked?: boolean): (c: CatalogItem) => boolean;
  /** The same without what hidden categories hold. */
  listed(): (c: CatalogItem) => boolean;
  /** The versions of an item, the proposed one first. Empty when it is the only one. */
  versions(c: CatalogItem): readonly CatalogItem[];
  /** Tells which channels a guide is for, as far as the lists hold them. */
  forGuide(): (c: CatalogItem) => boolean;
  /** Settles once the guide that is on its way is there, or has failed; nothing when none is. */
  guideComing(): Promise<unknown> | undefined;
  /** The channel is out of service at the provider for now. */
  isDead(c: CatalogItem): boolean;
  /** How many items of each type every source has. */
  srcCounts(): Map<string, Record<ItemType, number>>;
}

/** How the features of this face ask. `app/offer` fills it before anything is drawn. */
export const catalogue = common as OwnCatalogue;
