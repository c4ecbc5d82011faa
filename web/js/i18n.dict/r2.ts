import type { Entry } from "../lib/translate";

/* Settings of playback, streams, channels and guide; the player, its tracks and subtitles. */

export default [] satisfies readonly Entry[];
