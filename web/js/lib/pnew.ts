import type { CatalogItem } from "../types/catalog";

/** How providers name their category of new releases. */
const NEW =
  /nouveaut|nouvelles? sorties?|derni[eè]res? sorties?|derniers? ajouts?|new releases?|\bnew\b|latest|recently added|r[eé]cemment ajout/i;

/** The provider's own category of new releases among items of one type; empty when there is none. */
export function newGroupOf(items: readonly CatalogItem[]): string {
  let last = "";
  for (const { group } of items) {
    // Catalogues come category by category.
    if (group !== last && NEW.test(group)) return group;
    last = group;
  }
  return "";
}

/** That category, with its first items in the provider's order. */
export function providerNew(
  items: readonly CatalogItem[],
  max = 30,
  keep: (c: CatalogItem) => boolean = () => true,
): { group: string; items: CatalogItem[] } {
  const group = newGroupOf(items);
  const found: CatalogItem[] = [];
  if (group)
    for (const c of items) {
      if (c.group !== group || !keep(c)) continue;
      if (found.push(c) >= max) break;
    }
  return { group, items: found };
}
