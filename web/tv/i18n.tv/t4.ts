import type { Entry } from "../../js/lib/translate";

/* Profiles, recordings, upkeep, reminders, trailers, and the player. */

export default [] satisfies readonly Entry[];
