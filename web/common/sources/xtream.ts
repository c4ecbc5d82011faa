import { srcOf } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";

/** The Xtream account that an item came from. */
export function xtOf(c: CatalogItem): Source | undefined {
  const source = srcOf(c);
  return source?.kind === "xt" ? source : undefined;
}

/** The number that the account knows the item by. */
export const xid = (c: CatalogItem): string => String(c.x ?? /^(?:[^:]*:)?x(\d+)$/.exec(c.id)?.[1] ?? "");
