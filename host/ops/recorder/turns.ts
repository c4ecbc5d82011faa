import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "../../../web/js/lib/clock";
import { accountOf } from "../../../web/js/lib/streams";
import type { Host } from "../../room";
import { isWatched } from "../../viewers";
import type { End, Job } from "./job";
import type { Memory } from "./memory";

/** A recording that is refused or cut off again so soon has too few connections. A silent provider has other troubles. */
export const AGAIN = 20_000;
/** A viewer who was asked to make room is asked again after so long. */
const QUIET = 30_000;
/** Where too many are watching, the provider is asked again after so long. */
const PATIENCE = 20_000;
/** How long a provider may take to notice that a connection was let go. */
const NOTICE = 2000;

interface Around {
  host: Host;
  memory: Memory;
  clock: Clock;
  /** The recordings that run, by their channel. */
  running: ReadonlyMap<string, Job>;
  /** Tells the user, also when no page is open now. */
  warn(msg: string): void;
}

/** Who has the connections of an account, which are fewer than those who want one. */
export function makeTurns({ host, memory, clock, running, warn }: Around) {
  /** What else runs from a job's account. */
  function beside(job: Job): Job[] {
    const account = accountOf(job.begun.url);
    return [...running.values()].filter((o) => o !== job && accountOf(o.begun.url) === account);
  }

  const inMargin = ({ begun: { until, after } }: Job): boolean => !!after && clock.due(until - after);

  /** The downloads of this recording's account rest until it is over. True when one has let go of a connection. */
  function restDownloads(job: Job): boolean {
    const downloads = beside(job).filter((o) => o.begun.vod);
    job.alone ||= downloads.length > 0;
    for (const { pause } of downloads) pause?.abort();
    return downloads.some((o) => o.pause);
  }

  /**
   * A recording was refused a connection, or is `cut` off again and again. What matters less gives way, one after the
   * other as long as it doesn't help: downloads, another recording's margin, viewers. Of two recordings the later one
   * waits.
   */
  function claim(job: Job, cut: boolean): void {
    const now = performance.now();
    job.lack ??= { at: cut ? Number.NEGATIVE_INFINITY : now };
    if (restDownloads(job)) job.lack.at = now;
    if (now - job.lack.at < NOTICE) return;
    job.lack.at = now;

    // Where the older stream is cut off, the recordings do it to each other. One alone may have a bad server.
    const isRival = (o: Job) => !o.begun.vod && o.pause && (!cut || now - (o.cutAt ?? 0) < AGAIN);
    const others = beside(job).filter(isRival);
    const over = others.find(inMargin);
    if (over) return over.stop.abort("over" satisfies End);
    const isLate = ({ lack }: Job) => !lack?.asked || now - lack.asked > QUIET;
    const planned = [job, ...(cut ? others : [])].find((o) => o.begun.planned && isLate(o));
    if (planned) {
      planned.lack = { at: now, asked: now };
      const { id, name, url } = planned.begun;
      return void host.emit("rec:crowded", { id, name, of: accountOf(url) });
    }
    const [last, ...before] = [job, ...others].sort((a, b) => b.begun.start - a.begun.start);
    if (!before.length) return;
    last!.behind = { jobs: before, asks: !cut };
    last!.pause?.abort();
    last!.pause = undefined;
  }

  /** Settles when an earlier recording has left its connection to this one. True when it had to wait. */
  async function takeTurn(job: Job): Promise<boolean> {
    if (!job.behind) return false;
    const { jobs, asks } = job.behind;
    const { signal } = job.stop;
    const first = jobs.at(-1)!.begun.name;
    if (!job.excused)
      warn(
        `« ${job.begun.name} » attend la fin de l'enregistrement de « ${first} » : un seul flux à la fois.`,
      );
    job.excused = true;
    const isFree = () => jobs.some((o) => running.get(o.begun.id) !== o);
    // Another device may let go before. Where asking for that would cut somebody off, nobody asks.
    const late = asks ? performance.now() + PATIENCE : Number.POSITIVE_INFINITY;
    while (!signal.aborted && !isFree() && performance.now() < late)
      await sleep(1000, undefined, { signal }).catch(() => {});
    if (isFree()) job.lack = undefined;
    job.behind = undefined;
    return true;
  }

  /**
   * Settles when a download may ask for a connection: no recording needs it, those before it are there, and where there
   * is none for both, nobody watches. True when it had to wait: `accept` then tells whoever asked that it has begun.
   */
  async function giveWay(job: Job, accept: () => void): Promise<boolean> {
    const { signal } = job.stop;
    const place = (o: Job) => memory.begun.indexOf(o.begun);
    let told: Job | undefined;
    for (let waited = false; ; waited = true) {
      const others = beside(job);
      const first = others.find((o) => o.alone);
      const watched = job.crowded !== undefined && isWatched(accountOf(job.begun.url));
      // He has the connection, and leaves it with the player.
      if (watched) job.crowded = Number.NEGATIVE_INFINITY;
      const waits =
        first ||
        watched ||
        performance.now() - (job.crowded ?? Number.NEGATIVE_INFINITY) < PATIENCE ||
        others.some((o) => o.begun.vod && place(o) < place(job));
      if (!waits || signal.aborted) return waited;
      if (first && first !== told)
        warn(
          `« ${job.begun.name} » : le téléchargement reprendra après l'enregistrement de « ${first.begun.name} ».`,
        );
      told = first;
      job.pause = undefined;
      accept();
      await sleep(1000, undefined, { signal }).catch(() => {});
    }
  }

  return { inMargin, restDownloads, claim, takeTurn, giveWay };
}
