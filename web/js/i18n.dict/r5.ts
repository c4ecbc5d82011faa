import type { Entry } from "../lib/translate";

/* Home, details of titles, guide, recordings, search. */

export default [] satisfies readonly Entry[];
