import type { CatalogItem } from "../types/catalog";
import { kidsContent } from "./kids";
import { isAdultName } from "./names";

/** Most names hold nothing that the thorough test could find, which reads them without their accents. */
const SUSPECT = /adult|xxx|porn|r[oó]\u0301?ti|sex|18|playboy|hustler|brazzers|rated|nsfw/i;

/** True for a category or title whose name speaks of adult content. */
export const soundsAdult = (text: string): boolean => SUSPECT.test(text) && isAdultName(text);

/** True for what is for adults, wherever it stands: its provider has marked it, or its name says so. */
export const isAdult = (c: Pick<CatalogItem, "adult" | "name">): boolean => !!c.adult || soundsAdult(c.name);

/** What the one who watches doesn't get to see now. */
export interface Closed {
  /** Whether a category is locked. */
  group(name: string): boolean;
  /** What is for adults, also in categories that are open. */
  adult: boolean;
  /** All that isn't made for children. */
  grown: boolean;
}

/** Whether the one who watches may see an item, as far as locks go. */
export const maySee =
  ({ group, adult, grown }: Closed) =>
  (c: CatalogItem): boolean =>
    !group(c.group) && !(adult && isAdult(c)) && !(grown && !kidsContent(c));
