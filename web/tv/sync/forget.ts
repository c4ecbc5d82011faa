import { tell } from "../../js/changes";
import { bare } from "../../js/lib/bag";
import { posChanged, setOpt, setOpts } from "../../js/store";
import type { ItemId } from "../../js/types/catalog";
import type { SeriesMarks } from "../../js/types/series";
import { C } from "../ctx";
import { D, itemKey, opt, S } from "../data";

/*
 * What the user takes out of his history is dated, with an account or without: at the first meeting the other devices
 * forget the same.
 */

/** The marks with these keys dated now. */
const dated = (marks: Readonly<Record<string, number>>, keys: readonly string[]): Record<string, number> =>
  Object.assign(bare(marks), Object.fromEntries(keys.map((k) => [k, Date.now()])));

function done(push: boolean): void {
  tell("history");
  if (push) C.syncSoon?.(1500);
}

/** Forgets where these addresses were left. */
export function forgetPos(urls: readonly string[], push = true): void {
  const series = (S.sp ?? {}) as SeriesMarks;
  for (const url of urls) {
    const p = Object.hasOwn(S.pos, url) ? S.pos[url] : undefined;
    const sid = typeof p === "object" ? p.sid : undefined;
    if (sid && series[sid]?.ep?.url === url) delete series[sid];
    delete S.pos[url];
  }
  posChanged();
  void setOpt("gPosDel", dated(opt("gPosDel"), urls));
  done(push);
}

/** Forgets how far these series were watched. */
export function forgetSeries(ids: readonly ItemId[], push = true): void {
  const series = (S.sp ?? {}) as SeriesMarks;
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
  const keys = ids.flatMap((id) => {
    const c = D.byId.get(id);
    return c ? [id, itemKey(c)] : [id];
  });
  S.tvh = (S.tvh ?? []).filter((id) => !ids.includes(id));
  const tvhT = { ...opt("tvhT") };
  for (const id of ids) delete tvhT[id];
  const tvLast = ids.includes(opt("tvLast")) ? (S.tvh[0] ?? "") : opt("tvLast");
  void setOpts({ tvhT, tvLast, gHistDel: dated(opt("gHistDel"), keys) });
  done(push);
}

/** Forgets all that was watched. */
export function syncForgetAll(): void {
  forgetPos(Object.keys(S.pos), false);
  forgetHist(S.tvh ?? [], false);
}
