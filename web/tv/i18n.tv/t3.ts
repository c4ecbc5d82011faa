import type { Entry } from "../../js/lib/translate";

/* Sources and other flows of the settings; screens, title pages, categories. */

export default [] satisfies readonly Entry[];
