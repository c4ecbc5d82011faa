import type { Entry } from "../lib/translate";

/* Diagnosis, checks, advice and reports. */

export default [] satisfies readonly Entry[];
