import { tell } from "../../js/changes";
import { guideTime, shiftP, shownTime } from "../../js/lib/epg";
import { sportList } from "../../js/lib/sport";
import { upToDate } from "../../js/pacing";
import type { CatalogItem } from "../../js/types/catalog";
import type { ChannelProgramme, GuideOffset, Programme } from "../../js/types/guide";

export { startingNow } from "../../js/lib/sport";

type ProgrammesOf = (c: CatalogItem) => readonly Programme[];

const FRESH = 2 * 60_000;
const MOST = 16;
/** When the list was last due. */
let due = 0;

const listOf = upToDate(
  (
    channels: readonly CatalogItem[],
    programmesOf: ProgrammesOf,
    _guide: unknown,
    off: GuideOffset,
    _due: number,
  ) => sportList(channels, programmesOf, { now: guideTime(Date.now(), off) }),
  (now, before) => {
    if (now.length || before?.length) tell("home");
  },
);

/**
 * The matches that are on, then those to come. The list is made anew every two minutes, and when the channels or the
 * `guide` are others; until then it is the last one. `programmesOf` must be the same function each time, and has nothing
 * for a channel that isn't to be shown. What it has may be in guide time: `off` leads from there to shown time.
 */
export function sportNow(
  channels: readonly CatalogItem[],
  programmesOf: ProgrammesOf,
  guide: unknown,
  off: GuideOffset = 0,
): ChannelProgramme[] {
  const now = Date.now();
  if (Math.abs(now - due) > FRESH) due = now;
  const list = listOf(channels, programmesOf, guide, off, due) ?? [];
  return list
    .filter(({ p }) => shownTime(p.e, off) > now)
    .slice(0, MOST)
    .map(({ c, p }) => ({ c, p: shiftP(p, off) }));
}
