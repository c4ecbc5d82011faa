import type { MvItem } from "../types/playback";
import { s } from "./locale";

/** Channels side by side, on any device. */
export const MOST = 4;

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

/** For a subscription that allows fewer streams than there are pictures. */
export const tooMany = (allowed: number): string =>
  `Votre abonnement autorise ${allowed} connexion${s(allowed)} : certaines cases risquent de se couper`;

/** Which look a picture has, and why there is none yet, or none at all. */
export const standing = ({ s, msg }: { s: string; msg: string }) => ({
  wait: s !== "playing" && s !== "error",
  failed: s === "error",
  text: s === "error" || s === "reconnecting" ? msg : "",
});
