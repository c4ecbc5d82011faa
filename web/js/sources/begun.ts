import { TextMap } from "../lib/textmap";
import { posChanged } from "../store";
import type { CatalogItem } from "../types/catalog";
import { records } from "./hidden";

/**
 * Collects titles that were begun and have another address now. `apply` has them go on where they were left. Those
 * with a provider's number are found again by that.
 */
export function addressChanges() {
  const begun = new TextMap(
    records().flatMap(({ pos = {} }) => Object.keys(pos).map((url) => [url, true] as const)),
  );
  const now = new Map<string, string>();
  return {
    see(c: CatalogItem, old: CatalogItem): void {
      if (c.url && old.url && c.url !== old.url && !c.vid && begun.has(old.url)) now.set(old.url, c.url);
    },
    apply(): void {
      for (const { pos = {} } of records())
        for (const [from, to] of now) {
          if (!Object.hasOwn(pos, from)) continue;
          pos[to] ??= pos[from]!;
          delete pos[from];
        }
      if (now.size) posChanged();
    },
  };
}
