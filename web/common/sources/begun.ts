import { keepNewest } from "../../js/lib/cachegc";
import { after } from "../../js/lib/gestures";
import { bare } from "../../js/lib/objects";
import { DEL_MAX } from "../../js/lib/syncmerge";
import { TextMap } from "../../js/lib/textmap";
import { opt, posChanged, S } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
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
      if (!now.size) return;
      for (const d of records()) {
        const { pos = {}, o } = d;
        // A television has these marks among its options.
        const tv = !!o && opt("gDated");
        const posDel = bare<number>(tv ? o.gPosDel : d.posDel);
        const moved = [...now].flatMap(([from, to]) => {
          const p = Object.hasOwn(pos, from) ? pos[from] : undefined;
          if (!p) return [];
          delete pos[from];
          // The account has it there too, and would give it back at each load.
          posDel[from] = typeof p === "object" ? p.at : 0;
          return [{ p, to }];
        });
        // Only then: one may be where another was.
        for (const { p, to } of moved) {
          const at = typeof p === "object" ? p.at : 0;
          // The address may be one that it had before, or that another device has gone by since.
          const held = Object.hasOwn(pos, to) ? pos[to] : undefined;
          if (held === undefined || (typeof held === "object" && held && held.at < at))
            pos[to] = typeof p === "object" ? { ...p, at: after(at, posDel[to]) } : p;
        }
        keepNewest(posDel, DEL_MAX, (at) => at);
        if (tv) Object.assign(o, { gPosDel: posDel });
        else if (S.hidAt) d.posDel = posDel;
      }
      posChanged();
    },
  };
}
