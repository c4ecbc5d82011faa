/** The OAuth client of a build that brings its own. Without it, users enter theirs in the settings. */
export const GCFG = { clientId: "", clientSecret: "" };
