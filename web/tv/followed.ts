import { type UpcomingEpisode, upcomingList, upcomingRefresh } from "../common/titles/upcoming";
import { checkEpisodes, newlyMarked } from "../js/lib/newepisodes";
import { HOUR, SECOND } from "../js/lib/units";
import { unasked } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import { sleep } from "../js/util";
import { calm } from "./calm";
import { C } from "./ctx";
import { D, mayShow, nameOf, opt, S, seriesInfo, setOpt } from "./data";
import { find, shown } from "./home/offer";
import { toast } from "./ui";

/* The series that the user follows: their new episodes, and those to come. */

const MOST_ASKED = 25;
const MOST_FOLLOWED = 60;
/** So many are announced at a time. */
const MOST_TOLD = 2;

const isSeries = (c: CatalogItem): boolean => c.type === "serie";

/** The series with new episodes that who watches loves, the latest first: the marks are those of everybody here. */
export function newEpisodes(): CatalogItem[] {
  const loved = new Set(shown(S.fav).filter(isSeries));
  return shown(newlyMarked(opt("newEp"))).filter((c) => loved.has(c));
}

/** The user has seen that there are new ones. */
export function seenNew({ id }: CatalogItem): void {
  const { [id]: mark, ...others } = opt("newEp");
  if (mark) void setOpt("newEp", others);
}

/** Loved or begun. */
const followed = (): CatalogItem[] =>
  shown([...S.fav, ...Object.keys(S.sp ?? {})])
    .filter(isSeries)
    .slice(0, MOST_FOLLOWED);

/** Their next episodes, the nearest first. */
export const upcoming = (): UpcomingEpisode[] => upcomingList(followed());

/** Has the provider count the episodes of favourite series, twice a day at most. */
export async function lookForNew(): Promise<void> {
  if (!opt("epAlerts") || Math.abs(Date.now() - opt("epAt")) < 12 * HOUR) return;
  void setOpt("epAt", Date.now());
  let told = 0;
  const marks = opt("newEp");
  // The version that the home shows: it is the one that says so, and that is opened. A hidden series counts too.
  const loved = new Set(S.fav.flatMap((id) => find(id) ?? D.byId.get(id) ?? []));
  const counts = await checkEpisodes([...loved].filter(isSeries).slice(0, MOST_ASKED), {
    counts: opt("eps"),
    async count(c) {
      const info = await seriesInfo(c, true);
      return info?.seasons.reduce((n, { eps }) => n + eps.length, 0) ?? 0;
    },
    async pause() {
      await sleep(2 * SECOND);
      await calm(SECOND);
    },
    found(c) {
      void setOpt("newEp", { ...opt("newEp"), [c.id]: Date.now() });
      if (mayShow(c) && told++ < MOST_TOLD) toast(`Nouvel épisode : ${nameOf(c)}`, "info", 6000);
    },
  });
  void setOpt("eps", counts);
  // Their posters say so wherever they stand.
  if (opt("newEp") !== marks) C.changedSoon?.();
}

const lookAhead = () => upcomingRefresh(followed());

/** Follows them from now on. */
export function follow(): void {
  const [look, ahead] = [unasked(lookForNew), unasked(lookAhead)];
  setTimeout(look, 90 * SECOND);
  setInterval(look, HOUR);
  setTimeout(ahead, 30 * SECOND);
  setInterval(ahead, 6 * HOUR);
}
