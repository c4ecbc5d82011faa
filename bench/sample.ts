/*
 * Makes up a catalogue by arithmetic on each item's position, so the same counts give the same
 * items in every run. It also holds the small stopwatch that benches put around a drawing or a
 * search.
 */
import type { CatalogItem, ItemType } from "../web/js/types/catalog";

const pick = <T>(list: readonly T[], n: number): T => list[n % list.length]!;
const LANG = ["FR", "BE", "EN", "DE"];
const QUALITY = ["", " HD", " FHD", " 4K", " SD"];
const WORDS =
  "Canal Sport Cinéma Jeunesse Monde Planète Série Action Drame Rire Nuit Océan Voyage Étoile".split(" ");

/** Items as two providers send them, without keys: channels in 5 versions, films and series, 1,500 categories. */
export function sampleCatalogue(live = 15_000, films = 60_000, series = 25_000): CatalogItem[] {
  const make = (type: ItemType, count: number, groups: number): CatalogItem[] =>
    Array.from({ length: count }, (_, i) => {
      // The versions of a channel have its name and its place in the guide.
      const n = type === "live" ? Math.floor(i / 5) : i;
      // 14 words and a step of 7: the second word is one of two, so `n` = 1 gives "Sport Nuit".
      const title = `${pick(WORDS, n)} ${pick(WORDS, n * 7 + 3)}`;
      // Neighbours share a category: with 15,000 channels in 300 groups, each has 50, and channel
      // 120 is in group 2.
      const at = Math.floor((i * groups) / count);
      // Odd items belong to the second source, which their id shows too.
      const s = i % 2 ? "b" : undefined;
      const letter = { live: "x", film: "v", serie: "s" }[type];
      return {
        id: `${s ? "b:" : ""}${letter}${i}`,
        type,
        name:
          type === "live"
            ? `|${pick(LANG, at)}| ${title} ${n}${pick(QUALITY, i)}`
            : `${pick(LANG, i)} - ${title} ${i} (${1980 + (i % 45)})`,
        logo: "",
        group: `${pick(LANG, at)} | ${pick(WORDS, at).toUpperCase()} ${at}`,
        tvg: type === "live" && n % 3 ? `c${n}.fr` : "",
        num: type === "live" ? i + 1 : 0,
        ...(type === "live" ? { x: i } : type === "film" ? { vid: i } : { sid: i }),
        ...(s && { s }),
      };
    });
  return [...make("live", live, 300), ...make("film", films, 700), ...make("serie", series, 500)];
}

/**
 * Counts only what `f` does before it returns; a promise it gives isn't awaited.
 */
export const timed = (f: () => unknown): number => {
  const from = performance.now();
  f();
  return performance.now() - from;
};
