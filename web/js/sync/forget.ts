import { catalogue } from "../catalogue";
import { tell } from "../changes";
import { isLive } from "../lib/itemrules";
import { bare } from "../lib/objects";
import { ALL } from "../lib/syncmerge";
import { gestureAt, opt, posChanged, S, save, setOpts, watchedAt } from "../store";
import type { ItemId } from "../types/catalog";
import { soon } from "./folder";

/*
 * What the user takes out of what he watched. It is dated, without an account too: at the first synchronisation his
 * other devices forget the same.
 */

function changed(): void {
  save();
  tell("history");
  soon(1500);
}

/** Films and episodes are no longer begun, by their addresses. */
export function forgetPos(urls: readonly string[]): void {
  S.posDel = bare(S.posDel);
  for (const url of urls) {
    const p = S.pos[url];
    S.posDel[url] = gestureAt(typeof p === "object" && p.at, S.posDel[url]);
    delete S.pos[url];
  }
  posChanged();
  changed();
}

/** Items leave what was watched lately. */
export function forgetHist(ids: readonly ItemId[]): void {
  const gone = new Set(ids);
  const now = watchedAt();
  S.hist = S.hist.filter((h) => !gone.has(h.id));
  S.histDel = bare(S.histDel);
  for (const id of ids) {
    S.histDel[id] = now;
    const c = catalogue.get(id);
    if (c) S.histDel[catalogue.itemKey(c)] = now;
  }
  if (gone.has(ALL) || gone.has(opt("lastId") ?? "")) {
    const next = S.hist.find((h) => {
      const c = catalogue.get(h.id);
      return c && isLive(c);
    });
    // With its own date: under that of the forgotten one, it would be what was watched last everywhere.
    void setOpts({ lastId: next?.id ?? null, lastAt: next?.at || 0 });
  }
  changed();
}
