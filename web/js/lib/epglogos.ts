import type { CatalogItem } from "../types/catalog";

/** The address of a picture, when the text is one that a page may load; else nothing. */
export function iconUrl(text?: string | null): string {
  const url = (text ?? "").trim();
  return /^https?:\/\/\S+$/i.test(url) ? url : "";
}

/** A provider's logo. A relative address leads nowhere: without one, the guide's logo serves. */
export const ownLogo = (url: string): string =>
  url.startsWith("http") ? url : (/^\s*((?:https?|data):.*)/is.exec(url)?.[1] ?? "");

/**
 * Gives the guide's logo to the live channels that have none of their own. A logo lent earlier is replaced, one
 * from the provider stays. The answer counts the channels changed.
 */
export function applyLogos(
  items: readonly CatalogItem[],
  keyOf: (c: CatalogItem) => string,
  icons?: Record<string, string> | null,
): number {
  if (!icons) return 0;
  let changed = 0;
  for (const c of items) {
    if ((c.type && c.type !== "live") || (c.logo && !c._le)) continue;
    const key = keyOf(c);
    const logo = Object.hasOwn(icons, key) && icons[key];
    if (!logo || logo === c.logo) continue;
    c.logo = logo;
    c._le = 1;
    changed++;
  }
  return changed;
}
