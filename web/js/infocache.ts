import { infoCache, sheetIn, sigOf } from "./lib/infocache";
import type { Row } from "./lib/told";
import { idbDel, idbGet, idbSetMany } from "./store";
import type { CatalogItem, Source } from "./types/catalog";

export { sheetIn, sigOf };

/** What providers tell of films and series, kept on this device. */
export const cachedInfo = infoCache({ get: idbGet, put: idbSetMany, del: idbDel });

/** A provider's whole answer about a film ("v") or series ("s"). `ask` gets it from the account. */
export const providerSheet = (
  kind: "v" | "s",
  c: CatalogItem,
  source: Source,
  ask: () => Promise<unknown>,
): Promise<Row | null> =>
  cachedInfo(kind, `${c.id}:${sigOf(source)}`, async () => sheetIn(kind, await ask()), kind === "v");
