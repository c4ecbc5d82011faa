import type { CatalogItem } from "../types/catalog";
import { best } from "./best";
import { vodKeyOf } from "./names";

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

export interface NewRules {
  /** At most so many of the provider's own new releases, and of what came last where it has none. */
  own: number;
  newest: number;
  /** What counts as new there. Children get whatever is theirs. */
  isNew(c: CatalogItem): boolean;
}

/** Children get their own titles of the provider's category when there are at least so many. */
const FOR_KIDS = 8;
const NEWEST_FOR_KIDS = 30;
/** Items between two stops. */
const STEP = 200;

/**
 * What is new among items of one type, each title once: the provider's category of new releases, else what came last,
 * the newest first. `keep` answers the item to show, or nothing. It stops now and then.
 */
export function* newTitles(
  items: readonly CatalogItem[],
  keep: (c: CatalogItem) => CatalogItem | null | undefined,
  { own, newest, isNew }: NewRules,
  kids = false,
): Generator<void, { group: string; items: CatalogItem[] }> {
  const keyOf = (c: CatalogItem) => vodKeyOf(c) || c.id;
  const first = best<CatalogItem>(own, () => 0, keyOf);
  const last = best<CatalogItem>(
    kids ? NEWEST_FOR_KIDS : newest,
    (a, b) => (b.added ?? 0) - (a.added ?? 0),
    keyOf,
  );
  const fresh = (c: CatalogItem) => (kids || isNew(c) ? keep(c) : null);
  let group = "";
  let before = "";
  for (const [i, c] of items.entries()) {
    if (i % STEP === STEP - 1) yield;
    if (!group && c.group !== before) {
      before = c.group;
      if (NEW.test(before)) group = before;
    }
    if (group && c.group === group) first.add(c, keep);
    last.add(c, fresh);
  }
  const [releases, recent] = [first.items(), last.items()];
  const enough = releases.length >= (kids ? FOR_KIDS : 1);
  return { group, items: enough || !recent.length ? releases : recent };
}
