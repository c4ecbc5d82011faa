import type { MvItem } from "../types/playback";

/**
 * The channels as the host's multiview can play them: the references of a portal become addresses. What the portal
 * doesn't answer stays as it is, and its place dark.
 */
export const playable = (
  items: readonly MvItem[],
  resolve: (url: string) => Promise<string> = async (url) => url,
): Promise<MvItem[]> => {
  const address = async (url: string) => (url.startsWith("stalker:") ? resolve(url).catch(() => url) : url);
  return Promise.all(
    items.map(async (item) => ({ ...item, url: await address(item.url), alt: await address(item.alt) })),
  );
};
