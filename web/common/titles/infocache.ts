import { infoCache, sheetIn, sigOf } from "../../js/lib/infocache";
import type { Row } from "../../js/lib/told";
import { idbDel, idbGet, idbSetMany } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";

export { sheetIn };

/** What providers tell of films and series, kept on this device. */
export const cachedInfo = infoCache({ get: idbGet, put: idbSetMany, del: idbDel });

/**
 * What the answers about a title are kept under. Its name is in it: providers number their titles anew, and what bore
 * this number before was another one.
 */
export const sheetKey = (c: CatalogItem, source: Source): string => `${c.id}:${sigOf(source)}:${c.name}`;

/**
 * A provider's whole answer about a film ("v") or series ("s"). `ask` gets it from the account, `anew` in any case: the
 * sheet opened next then shows what came.
 */
export function providerSheet(
  kind: "v" | "s",
  c: CatalogItem,
  source: Source,
  ask: () => Promise<unknown>,
  anew = false,
): Promise<Row | null> {
  const id = sheetKey(c, source);
  const sheet = async () => sheetIn(kind, await ask());
  return anew ? cachedInfo.anew(kind, id, sheet) : cachedInfo(kind, id, sheet);
}
