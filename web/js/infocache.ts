import { infoCache } from "./lib/infocache";
import { idbDel, idbGet, idbSetMany } from "./store";

export { sigOf } from "./lib/infocache";

/** What providers tell of films and series, kept on this device. */
export const cachedInfo = infoCache({ get: idbGet, put: idbSetMany, del: idbDel });
