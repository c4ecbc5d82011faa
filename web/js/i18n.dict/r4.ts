import type { Entry } from "../lib/translate";

/* Settings of start-up and appearance, what the settings do and answer, keyboard and gamepad. */

export default [] satisfies readonly Entry[];
