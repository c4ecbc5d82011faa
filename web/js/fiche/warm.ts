import { ask, json } from "../../common/sources";
import { aboutOf } from "../../common/titles/about";
import { trailersPlay } from "../../common/titles/behind";
import { providerSheet } from "../../common/titles/infocache";
import { find, warmImages } from "../../common/titles/synopsis";
import { seekTrailers } from "../../common/titles/trailers";
import { tmdbIdle } from "../../common/titles/webservices";
import { catalogue } from "../catalogue";
import { backdropOf } from "../lib/fiche";
import { isLive } from "../lib/itemrules";
import { titleInfo } from "../lib/title";
import { isRow, type Row } from "../lib/told";
import type { TrailerList } from "../lib/trailer";
import { xtBase } from "../lib/xtream";
import { BOOT } from "../safemode";
import { opt, S, srcOf } from "../store";
import type { CatalogItem } from "../types/catalog";
import { backdropSrc } from "./band";

/* What a sheet will show is on its way before it opens: from the moment the pointer rests on a poster. */

/**
 * The provider's whole answer about a film or series; null when its source tells nothing of its titles. `anew`: asked
 * now, whatever is known, and failing when that fails.
 */
export async function providerTells(c: CatalogItem, anew = false): Promise<Row | null> {
  const source = srcOf(c);
  const [kind, what, id] =
    c.sid !== undefined ? (["s", "series", c.sid] as const) : (["v", "vod", c.vid] as const);
  if (source?.kind !== "xt" || id === undefined) return null;
  const url = `${xtBase(source)}&action=get_${what}_info&${what}_id=${encodeURIComponent(id)}`;
  return providerSheet(kind, c, source, () => ask(url, json), anew);
}

/** The facts in that answer. Null when there are none, for whatever reason. */
export async function infoOf(c: CatalogItem): Promise<Row | null> {
  const answer = await providerTells(c).catch(() => null);
  return isRow(answer?.["info"]) ? answer["info"] : null;
}

export interface Sought {
  tt: string;
  /** Empty when unknown. */
  yr: string;
  serie: boolean;
}

/** A title as it is shown, and looked up. */
export function titleYear(c: CatalogItem): Sought {
  const { title, year } = titleInfo(c.name);
  const own = Object.hasOwn(S.ren, c.id) && S.ren[c.id];
  return {
    tt: own || title || catalogue.name(c),
    yr: year,
    serie: c.sid !== undefined || c.type === "serie",
  };
}

/** The trailers of a title, the best first. The item helps with what its provider knows. It never rejects. */
export const trailersFor = (tt: string, yr: string, serie: boolean, c?: CatalogItem): Promise<TrailerList> =>
  seekTrailers({ title: tt, year: yr, serie, name: c?.name ?? tt, ...(c && { info: () => infoOf(c) }) });

const MOST = 600;
const warmed = new Set<string>();

/** Prepares the sheet of a film or series: its facts, and the picture behind them. */
export async function ficheWarm(c?: CatalogItem): Promise<void> {
  if (!c || warmed.has(c.id) || BOOT.safe) return;
  if (warmed.size >= MOST) warmed.clear();
  warmed.add(c.id);
  const info = await infoOf(c);
  warmImages([backdropOf(info)], backdropSrc);
  if (!S.tmdb || opt("tmdbMode") === "off") return;
  warmImages([(await find(c.name, await aboutOf(c, async () => info))).backdrop], backdropSrc);
}

// Where the pointer or the focus rests

const REST = 600;
const LONG_REST = 1000;
let at = "";
let timers: ReturnType<typeof setTimeout>[] = [];

function onRest({ target }: Event): void {
  const id = (target instanceof Element && target.closest<HTMLElement>("[data-id]")?.dataset["id"]) || "";
  if (id === at) return;
  at = id;
  for (const timer of timers) clearTimeout(timer);
  timers = [];
  if (!id) return;
  const later = (ms: number, work: (c: CatalogItem) => unknown) =>
    timers.push(
      setTimeout(() => {
        const c = catalogue.get(id);
        if (c && !isLive(c)) void work(c);
      }, ms),
    );
  later(REST, ficheWarm);
  if (!trailersPlay() || BOOT.safe) return;
  // Who waits for TMDB's pages goes first.
  later(LONG_REST, (c) => {
    const { tt, yr, serie } = titleYear(c);
    return tmdbIdle() && trailersFor(tt, yr, serie, c);
  });
}

export function watchRest(): void {
  addEventListener("mouseover", onRest, { passive: true });
  addEventListener("focusin", onRest);
}
