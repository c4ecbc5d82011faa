import { begun } from "../common/home/begun";
import { followedSeries } from "../common/home/followed";
import { HOUR, SECOND } from "../js/lib/units";
import { unasked } from "../js/store";
import type { CatalogItem } from "../js/types/catalog";
import { sleep } from "../js/util";
import { calm } from "./calm";
import { C } from "./ctx";
import { nameOf, opt, S, seriesInfo, setOpt } from "./data";
import { toast } from "./ui";

/* The series that the user follows: their new episodes, and those to come. */

/** So many are announced at a time. */
const MOST_TOLD = 2;
let toTell = 0;

const series = followedSeries({
  loved: () => S.fav,
  begun: () => begun(S.sp),
  marks: () => opt("newEp"),
  mark: (marks) => void setOpt("newEp", marks),
  async count(c) {
    const info = await seriesInfo(c, true);
    return info?.seasons.reduce((n, { eps }) => n + eps.length, 0) ?? 0;
  },
  async pause() {
    await sleep(2 * SECOND);
    await calm(SECOND);
  },
  announce: (c) => void (toTell-- > 0 && toast(`Nouvel épisode : ${nameOf(c)}`, "info", 6000)),
});
export const { newEpisodes, upcoming } = series;

/** The user has seen that there are new ones. */
export function seenNew({ id }: CatalogItem): void {
  const { [id]: mark, ...others } = opt("newEp");
  if (mark) void setOpt("newEp", others);
}

/** Has the provider count the episodes of favourite series, twice a day at most. */
export async function lookForNew(): Promise<void> {
  if (!opt("epAlerts") || Math.abs(Date.now() - opt("epAt")) < 12 * HOUR) return;
  void setOpt("epAt", Date.now());
  toTell = MOST_TOLD;
  const marks = opt("newEp");
  void setOpt("eps", await series.lookForNew(opt("eps")));
  // Their posters say so wherever they stand.
  if (opt("newEp") !== marks) C.changedSoon();
}

/** Follows them from now on. */
export function follow(): void {
  const [look, ahead] = [unasked(lookForNew), unasked(series.lookAhead)];
  setTimeout(look, 90 * SECOND);
  setInterval(look, HOUR);
  setTimeout(ahead, 30 * SECOND);
  setInterval(ahead, 6 * HOUR);
}
