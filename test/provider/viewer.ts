import { DAY, HOUR } from "../../web/js/lib/units";
import { episodeId, FIRST, type Stock, sizes, stock } from "./catalogue";
import type { ProviderInfo } from "./types";

/*
 * Somebody who has watched the sample account for a while: what his device remembers of it. The demonstration begins
 * with that, because an empty home shows nothing of what it can do.
 */

/** Places in the provider's lists. */
const CHANNELS = [1, 22, 13, 33, 3, 45, 9, 11, 28, 56, 43, 7];
const LOVED = { live: [1, 3, 13, 22, 28, 33, 45], films: [224, 261, 318], series: [202, 215, 231] };
const LATER = { films: [8, 340, 233], series: [207] };
const TONIGHT = [213, 252];
/** Films and how much of each was seen; series with the episode and how much of it. */
const FILMS: [i: number, seen: number][] = [
  [205, 0.42],
  [216, 0.71],
  [40, 0.18],
  [257, 1],
  [290, 1],
];
const SERIES: [i: number, episode: number, seen: number][] = [
  [202, 3, 0.55],
  [215, 6, 1],
  [222, 1, 0.3],
];

const day = (t: number): string => {
  const d = new Date(t);
  return [d.getFullYear(), d.getMonth() + 1, d.getDate()].map((n) => String(n).padStart(2, "0")).join("-");
};

/** The state that such a device would have stored, but for its subscription. `entered` are more options. */
export function viewer(
  { account, length }: Pick<ProviderInfo, "account" | "length">,
  entered: object = {},
  now = Date.now(),
): object {
  const { h, u, p } = account;
  const { film, serie }: Stock = stock(sizes(), h);
  const live = (i: number) => `x${FIRST.live + i}`;
  const films = (list: readonly number[]) => list.map((i) => `v${FIRST.films + i}`);
  const series = (list: readonly number[]) => list.map((i) => `s${FIRST.series + i}`);

  const pos: Record<string, object> = {};
  for (const [n, [i, seen]] of FILMS.entries())
    pos[`${h}/movie/${u}/${p}/${FIRST.films + i}.${film(i).ext}`] = {
      t: Math.round(length * seen),
      d: length,
      at: now - (n + 1) * 20 * HOUR,
    };
  /** The same as the television notes it: where each series is. */
  const sp: Record<string, object> = {};
  for (const [n, [i, episode, seen]] of SERIES.entries()) {
    const id = episodeId(i, 1, episode);
    const url = `${h}/series/${u}/${p}/${id}.mkv`;
    const at = now - (n + 1) * 17 * HOUR;
    const series = `s${FIRST.series + i}`;
    const title = `${serie(i).title} S1E${episode}`;
    pos[url] = { t: Math.round(length * seen), d: length, at, m: { id: series, n: title } };
    sp[series] = { ep: { id: String(id), url, s: 1, n: episode, title: "" }, at };
  }
  const queue = films(TONIGHT);
  const newEp = { [`s${FIRST.series + 231}`]: now - DAY };

  return {
    fav: [...LOVED.live.map(live), ...films(LOVED.films), ...series(LOVED.series)],
    lists: [{ id: "later", name: "À voir plus tard", ids: [...films(LATER.films), ...series(LATER.series)] }],
    hist: CHANNELS.map((i, n) => ({ id: live(i), at: now - (n + 1) * 5 * HOUR })),
    tvh: CHANNELS.map(live),
    pos,
    sp,
    queue,
    newEp,
    stats: {
      ch: {},
      day: Object.fromEntries([55, 0, 126, 48, 92, 0, 73].map((min, n) => [day(now - n * DAY), min * 60])),
    },
    profiles: [{ id: "p0", name: "Camille", color: "#ff8a3d", kids: false }],
    o: {
      wizardDone: true,
      greetName: "Camille",
      ...{ lastId: live(1), lastAt: now - 5 * HOUR, tvLast: live(1) },
      ...{ queue, newEp },
      ...entered,
    },
  };
}
