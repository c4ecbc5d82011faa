import { tell } from "../../js/changes";
import { bare } from "../../js/lib/objects";
import { ALL } from "../../js/lib/syncmerge";
import { gestureAt, posChanged, setOpt, setOpts } from "../../js/store";
import type { ItemId } from "../../js/types/catalog";
import { C } from "../ctx";
import { D, itemKey, opt, S, watchedAt } from "../data";

/*
 * What the user takes out of his history is dated, with an account or without: at the first meeting the other devices
 * forget the same.
 */

function done(push: boolean): void {
  tell("history");
  if (push) C.syncSoon?.(1500);
}

/** Forgets where these addresses were left. */
export function forgetPos(urls: readonly string[], push = true): void {
  const series = S.sp ?? {};
  const gPosDel = bare(opt("gPosDel"));
  for (const url of urls) {
    const held = Object.hasOwn(S.pos, url) ? S.pos[url] : undefined;
    const p = typeof held === "object" ? held : undefined;
    gPosDel[url] = gestureAt(p?.at, gPosDel[url]);
    if (p?.sid && series[p.sid]?.ep?.url === url) delete series[p.sid];
    delete S.pos[url];
  }
  posChanged();
  void setOpt("gPosDel", gPosDel);
  done(push);
}

/** Forgets how far these series were watched. */
export function forgetSeries(ids: readonly ItemId[], push = true): void {
  const series = S.sp ?? {};
  const urls = new Set<string>();
  for (const [url, p] of Object.entries(S.pos)) {
    const id = typeof p === "object" ? (p.sid ?? p.m?.id) : undefined;
    if (id && ids.includes(id)) urls.add(url);
  }
  for (const id of ids) {
    const url = series[id]?.ep?.url;
    if (url) urls.add(url);
    delete series[id];
  }
  forgetPos([...urls], push);
}

/** Forgets that these channels were watched. */
export function forgetHist(ids: readonly ItemId[], push = true): void {
  const gHistDel = bare(opt("gHistDel"));
  const now = watchedAt();
  for (const id of ids) {
    const c = D.byId.get(id);
    const key = c ? itemKey(c) : S.ks?.[id];
    gHistDel[id] = now;
    if (key) gHistDel[key] = now;
  }
  S.tvh = (S.tvh ?? []).filter((id) => !ids.includes(id));
  const tvhT = { ...opt("tvhT") };
  for (const id of ids) delete tvhT[id];
  const tvLast = ids.includes(opt("tvLast")) ? (S.tvh[0] ?? "") : opt("tvLast");
  void setOpts({ tvhT, tvLast, gHistDel });
  done(push);
}

/** Forgets all that was watched. */
export function syncForgetAll(): void {
  forgetPos(Object.keys(S.pos), false);
  forgetHist([ALL, ...(S.tvh ?? [])], false);
}
