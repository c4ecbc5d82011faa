import type { CatalogItem } from "../types/catalog";
import type { ChannelProgramme, Programme } from "../types/guide";

/** What each channel has on this evening, by start. Once a programme is over, the next one takes its place. */
export function tonight(
  channels: readonly CatalogItem[],
  programmesOf: (c: CatalogItem) => readonly Programme[],
  now = Date.now(),
): ChannelProgramme[] {
  const at = (hours: number, minutes: number) => new Date(now).setHours(hours, minutes, 0, 0);
  const [from, prime, to] = [at(20, 30), at(21, 5), at(23, 0)];
  if (now >= to) return [];
  return channels
    .flatMap((c) => {
      const evening = programmesOf(c).filter((p) => p.e > Math.max(now, from) && p.s < to);
      const p =
        evening.find((one) => one.s <= prime && one.e > prime) ??
        evening.find((one) => one.s >= from) ??
        evening[0];
      return p ? [{ c, p }] : [];
    })
    .sort((a, b) => a.p.s - b.p.s);
}
