import type { Offer } from "../common/titles/recs";
import { told } from "./changes";
import { kidsContent } from "./lib/kids";
import type { CatalogItem, ItemId } from "./types/catalog";
import type { CatalogSlice, LaterSlice, ShellSlice } from "./types/ctx";

/* What the PC and phone face may show, and propose, to who watches now. */

type Shell = Pick<ShellSlice, "byId"> &
  Pick<CatalogSlice, "ensureIdx" | "visible"> &
  Pick<LaterSlice, "kids" | "lockActive">;

/** An item, or the version that is shown in its place. Nothing when it is gone, hidden or locked. */
export function shownAs({ byId, ensureIdx, visible }: Shell, id: ItemId): CatalogItem | undefined {
  const c = byId.get(id);
  if (!c || visible(c)) return c;
  const { dupOf, vdupOf } = ensureIdx();
  return (dupOf.get(c) ?? vdupOf.get(c))?.find((v) => visible(v));
}

/** What a lock is for is never proposed, not even while it is open. A child gets what is made for children. */
export function offerOf(shell: Shell): Offer {
  const { film, serie, lockSet, rev } = shell.ensureIdx();
  const kids = !!shell.kids?.();
  return {
    film,
    serie,
    find(id) {
      const c = shownAs(shell, id);
      return c && !lockSet.has(c.group) && (!kids || kidsContent(c)) ? c : undefined;
    },
    rev: [rev, told("profile"), told("hide"), kids, !!shell.lockActive?.()].join(),
    kids,
  };
}
