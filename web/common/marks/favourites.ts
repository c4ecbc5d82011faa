import { dateOf } from "../../js/lib/gestures";
import { itemKey } from "../../js/lib/sources";
import { gestureAt, S } from "../../js/store";
import type { ItemId } from "../../js/types/catalog";
import type { DatedMarks } from "../../js/types/state";
import { catalogue } from "../catalogue";

/** What names an item on every device, also one that the catalogue has lost. */
function nameOf(id: ItemId): string {
  const c = catalogue.get(id);
  return (c ? itemKey(c, S.srcs) : S.ks?.[id]) || id;
}

/**
 * Dates what is added to the favourites or taken out now: later than all that `marks` know of the same item, under
 * whatever id it had. The account keeps the latest gesture.
 */
export function dateFavs(...marks: (Readonly<DatedMarks> | undefined)[]): (id: ItemId) => number {
  const known = new Map<string, number>();
  for (const of of marks)
    for (const [id, at] of Object.entries(of ?? {})) {
      const name = nameOf(id);
      known.set(name, Math.max(known.get(name) ?? 0, dateOf(at)));
    }
  return (id) => gestureAt(known.get(nameOf(id)));
}
