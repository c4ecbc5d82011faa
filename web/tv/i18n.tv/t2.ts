import type { Entry } from "../../js/lib/translate";

/* The settings: appearance, playback, guide, content, application. */

export default [] satisfies readonly Entry[];
