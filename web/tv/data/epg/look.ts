import {
  eo,
  fillGuide,
  findProgrammes,
  guideList,
  guideNow,
  misled,
  rawEpg,
} from "../../../common/guide/programmes";
import { xtOf } from "../../../common/sources";
import { guideTime, nameKey, shiftP, shownTime } from "../../../js/lib/epg";
import { placeAt } from "../../../js/lib/epgtidy";
import { finish } from "../../../js/lib/steps";
import { DAY } from "../../../js/lib/units";
import type { CatalogItem } from "../../../js/types/catalog";
import type { ChannelProgramme, Programme } from "../../../js/types/guide";
import { sleep } from "../../../js/util";
import { whenIdle } from "../../ui";
import { D } from "../catalog";

/* Parts of a channel's programmes, in shown time. */

/** Between two steps of heavy work: the page draws, and the remote has the right of way. */
export async function rest(): Promise<void> {
  await sleep(0);
  await whenIdle(300);
}

fillGuide({
  byName: () => true,
  alike: (c) => D.named.get(nameKey(c.name)) ?? [],
  eager: false,
  rest,
});

function shown(list: readonly Programme[]): Programme[] {
  const by = eo();
  return list.map((p) => shiftP(p, by));
}

/** Up to `n` programmes, from the current one on. */
export function epgOf(c: CatalogItem, n = 8): Programme[] {
  const list = rawEpg(c);
  const from = placeAt(list, guideNow());
  return shown(list.slice(from, from + n));
}

/** The programmes that have a part between two moments. */
export function epgRange(c: CatalogItem, from: number, to: number): Programme[] {
  const list = rawEpg(c);
  const [start, until] = [guideTime(from, eo()), guideTime(to, eo())];
  const first = placeAt(list, start);
  let end = first;
  while (end < list.length && list[end]!.s < until) end++;
  return shown(list.slice(first, end)).filter((p) => p.e > from);
}

/** What was on and can be seen again, the oldest first. */
export function pastOf(c: CatalogItem): Programme[] {
  if (!c.arch || !(c.cu || xtOf(c))) return [];
  const now = guideNow();
  // The guide keeps 5 days. Who doesn't say how many can be seen again is taken for one with 3.
  const since = now - Math.min(5, c.ad || 3) * DAY;
  // The provider's short guide, which fills gaps elsewhere, has no past.
  const list = misled(c) ? rawEpg(c) : (guideList(c) ?? []);
  return shown(list.filter((p) => p.e <= now && p.s >= since));
}

/**
 * When the programmes end that the guide has of the channel; 0 without any. The provider's short list always ends soon,
 * and no new guide makes it longer.
 */
export function epgEndOf(c: CatalogItem): number {
  const last = guideList(c)?.at(-1);
  return last ? shownTime(last.e, eo()) : 0;
}

/** Programmes of the next 7 days by their title, soonest first. */
export const epgSearch = (q: string, max = 40): ChannelProgramme[] =>
  finish(findProgrammes(D.live, q, { max }));
