import type { Source } from "../web/js/types/catalog";
import type { Programme } from "../web/js/types/guide";

/*
 * A small catalogue of two playlists that has all that a list may leave out or put together. Both faces are asked for
 * its channels, in every place that names them.
 */

const LISTS: Record<string, [category: string, ...channels: string[]][]> = {
  a: [
    ["Général", "#### GÉNÉRAL ####", "Une HD", "Une FHD", "Sourde", "Secrète"],
    ["Ciné", "Toile"],
    ["Allemagne", "Eins"],
    ["Infos", "Deux"],
  ],
  b: [
    ["Général", "Une SD", "Trois"],
    ["Ciné", "Rideau"],
    ["Allemagne", "Zwei"],
    ["Infos", "Quatre"],
  ],
};

export const [HIDDEN, LOCKED] = ["Allemagne", "Ciné"];
/** One that is hidden by itself, and one that is out of service: it is listed, and passed by. */
export const [SECRET, DEAD] = ["Secrète", "Sourde"];

/** What is listed, by category, while the lock is closed and once it is open. */
export const SEEN = {
  closed: { Général: ["Une FHD", DEAD, "Trois"], Infos: ["Deux", "Quatre"] },
  open: { Général: ["Une FHD", DEAD, "Trois"], [LOCKED]: ["Toile", "Rideau"], Infos: ["Deux", "Quatre"] },
} as const;
/** The same without categories: one playlist after the other. */
export const ALL = {
  closed: ["Une FHD", DEAD, "Deux", "Trois", "Quatre"],
  open: ["Une FHD", DEAD, "Toile", "Deux", "Trois", "Rideau", "Quatre"],
};

/** All versions of a channel have one guide. */
const guideId = (name: string): string => name.toLowerCase().replace(/ .*/, "");

/** The two playlists as sources that can be loaded again at any time. */
export const sources = (): Source[] =>
  Object.entries(LISTS).map(([id, categories]) => {
    const entries = categories.flatMap(([group, ...names]) =>
      names.map(
        (name) =>
          `#EXTINF:-1 tvg-id="${guideId(name)}" group-title="${group}",${name}\nhttp://${id}.test/live/${encodeURIComponent(name)}.ts\n`,
      ),
    );
    const url = URL.createObjectURL(new Blob(["#EXTM3U\n", ...entries]));
    return { id, kind: "m3u", name: id, at: 1, on: true, url };
  });

/** Each channel has something on now: guides leave out those without. */
export function guide(now = Date.now()): Record<string, Programme[]> {
  const names = Object.values(LISTS).flatMap((list) => list.flatMap(([, ...names]) => names));
  return Object.fromEntries(
    names.map((name) => [guideId(name), [{ s: now - 3_600_000, e: now + 3_600_000, t: `Sur ${name}` }]]),
  );
}
