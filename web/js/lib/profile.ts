import type { Profile } from "../types/state";

/** The colours behind names and avatars, given out in turn. */
const COLORS = ["#ff8a3d", "#3da9ff", "#5ad17a", "#c45bff", "#ff5b7a", "#f5c542", "#2ed3c6"];

/** A profile that joins `others`, with their number. */
export const newProfile = (name: string, kids: boolean, others: number, now = Date.now()): Profile => ({
  id: `p${now.toString(36)}`,
  name,
  color: COLORS[others % COLORS.length]!,
  kids,
  kidsAt: now,
});

/** An avatar that is a picture of the user's own. Nothing else that a profile holds may become an address. */
export const isPicture = (av?: string): av is string =>
  /^data:image\/(?:jpeg|png|webp);base64,/.test(av ?? "");
