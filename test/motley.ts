import type { CatalogItem } from "../web/js/types/catalog";
import type { Programme } from "../web/js/types/guide";

/* Items of every kind in no order, the same at every run: whatever one of them shows, its neighbour may not. */

export const NOW = new Date("2026-12-24T20:47").getTime();
const HOUR = 3_600_000;

let seed = 7;
const dice = (n: number): number => (seed = (seed * 48_271) % 2_147_483_647) % n;
export const any = <T>(...of: T[]): T => of[dice(of.length)]!;

/** About one in `n`. */
export const some = (n: number, of: readonly CatalogItem[]): CatalogItem[] => of.filter(() => !dice(n));

const NAMES = ["TF1", "Où est passée la septième compagnie ?", "Radio Nova", "Canal+ Sport", "S.O.S. & Cie"];
const TITLES = [
  "Le journal",
  "Qui veut gagner ?",
  "Un titre qui ne tient sur aucune ligne, si longue soit-elle",
];

const picture = (i: number) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="${9 + i}"/>`)}`;

/** With and without marks, a picture, one that fails, and a rating. */
export const motley = (type: "live" | "film", n: number): CatalogItem[] =>
  Array.from({ length: n }, (_, i) => ({
    ...{ id: `${type}${i}`, type, tvg: `${i}`, group: "Tout", url: `http://tv.test/${type}${i}` },
    name: `${any(...NAMES)} ${i}${any("", "", " 4K", " FHD HEVC", " ?")}`,
    logo: any("", picture(i), picture(i), "data:image/png,broken"),
    rating: any(0, 7.5),
  }));

/** Of some channels the guide knows what is on, of others what follows, what is over, or nothing. */
export const guideOf = (channels: readonly CatalogItem[]): Record<string, Programme[]> =>
  Object.fromEntries(
    channels.map(({ tvg }) => {
      const from = NOW + any(-2.8, -2.5, -0.5, -0.2, 0.5) * HOUR;
      const list = Array.from({ length: dice(4) }, (_, k) => ({
        ...{ t: any(...TITLES), s: from + k * HOUR, e: from + (k + 1) * HOUR },
      }));
      return [tvg, list];
    }),
  );

/** Where titles were left: begun, half seen, seen. */
export const positions = (titles: readonly CatalogItem[]) =>
  Object.fromEntries(titles.map(({ url }) => [url!, { t: any(100, 3000, 5900), d: 6000, at: NOW }]));
