import type { Entry } from "../lib/translate";

/* Refusals, themes, genres and other words of both faces; updates, backups, profiles, recaps. */

export default [] satisfies readonly Entry[];
