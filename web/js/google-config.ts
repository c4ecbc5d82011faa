/** The OAuth client of whoever builds the program with one: write it here. While it is empty, users enter theirs in the settings. */
export const GCFG = { clientId: "", clientSecret: "" };
