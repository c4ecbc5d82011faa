import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "../../../web/js/lib/clock";
import { accountOf } from "../../../web/js/lib/streams";
import { MINUTE } from "../../../web/js/lib/units";
import type { Host } from "../../room";
import { askedSince, isWatched } from "../../viewers";
import type { End, Job, Warn } from "./job";
import type { Memory } from "./memory";

/** A recording that is refused or cut off again so soon has too few connections. A silent provider has other troubles. */
export const AGAIN = 20_000;
/** Where an older stream is dropped for a newer one, that happens within this time. */
const DROP = 1500;
/** What was seen more often than that doesn't count for more. */
const SURE = 5;
/** A viewer who was asked to make room is asked again after so long. */
const QUIET = 30_000;
/** Where too many are watching, the provider is asked again after so long. */
const PATIENCE = 20_000;
/** How long a provider may take to notice that a connection was let go. */
const NOTICE = 2000;
/** Beside what is watched, a page tries a recording by hand for 18 s, and then says itself what comes of it. */
const TRIAL = 20_000;
/** A download whose connection keeps breaking off rests for so long at most. */
const LONGEST = 5 * MINUTE;

interface Around {
  host: Host;
  memory: Memory;
  clock: Clock;
  /** The recordings that run, by their channel. */
  running: ReadonlyMap<string, Job>;
  warn: Warn;
}

/** Who has the connections of an account, which are fewer than those who want one. */
export function makeTurns({ host, memory, clock, running, warn }: Around) {
  /** What else runs from a job's account. */
  function beside(job: Job): Job[] {
    const account = accountOf(job.begun.url);
    return [...running.values()].filter((o) => o !== job && accountOf(o.begun.url) === account);
  }

  const lately = (at = Number.NEGATIVE_INFINITY): boolean => performance.now() - at < AGAIN;

  /**
   * A job's connection broke off. Answers who may have it now, a player by its title and a recording by its job: they
   * asked right before. Players of lists do so all the time, and so does what breaks off itself. It isn't them when the
   * connection outlasts most of their requests, or theirs the job's.
   */
  function lose(job: Job): unknown[] {
    const now = performance.now();
    const { metAt = 0 } = job;
    const by: unknown[] = [];
    for (const [who, times] of askedSince(job, ...job.accounts)) {
      const outlasted = job.beside.get(who) ?? 0;
      const theirs = beside(job)
        .find((o) => o === who)
        ?.beside.get(job);
      if (times.some((at) => at > metAt && now - at > DROP))
        job.beside.set(who, Math.min(SURE, outlasted + 1));
      else if (times.every((at) => now - at > DROP)) continue;
      else if (outlasted) job.beside.set(who, outlasted - 1);
      else if (!theirs) by.push(who);
    }
    job[by.length ? "takenAt" : "brokeAt"] = now;
    return by;
  }

  /**
   * A recording's connection broke off. True when others take it again and again: where an account has too many streams,
   * some providers drop an older one for each new one. Any other break is the provider's own trouble, for which nobody
   * has to give way.
   */
  function isTaken(job: Job): boolean {
    const { takenAt = 0, brokeAt = 0, metAt = 0 } = job;
    // Players that were cut off often come back after 15 s. Until the recording itself is back, that may take a while too.
    const again = takenAt > brokeAt && lately(Math.max(takenAt, metAt));
    return !!lose(job).length && again;
  }

  /** A download leaves its connection to whoever watches. */
  function leave(job: Job): void {
    job.crowded = true;
    job.idle = { until: performance.now() + PATIENCE };
  }

  /**
   * A download's connection broke off. True when it happens again and again, and the download rests: each time it may
   * have cut somebody off. On another device nobody sees him, so it rests longer each time.
   */
  function backsOff(job: Job, soon: boolean): boolean {
    const again = lately(job.takenAt) || lately(job.brokeAt) || !!job.idle?.ms;
    const by = lose(job);
    if (!soon) job.idle = undefined;
    if (!soon || !again) return false;
    const recording = beside(job).find((o) => !o.begun.vod && by.includes(o));
    if (recording) restDownloads(recording);
    else if (by.length) leave(job);
    else {
      const ms = Math.min(LONGEST, 2 * (job.idle?.ms ?? PATIENCE / 2));
      job.idle = { until: performance.now() + ms, ms };
    }
    return true;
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
   * A recording was refused a connection, or others take it again and again (`cut`). What matters less gives way, one
   * after the other as long as it doesn't help: downloads, another recording's margin, viewers. Of two recordings the
   * later one waits.
   */
  function claim(job: Job, cut: boolean): void {
    const now = performance.now();
    job.lack ??= { at: cut ? Number.NEGATIVE_INFINITY : now };
    if (restDownloads(job)) job.lack.at = now;
    if (now - job.lack.at < NOTICE) return;
    job.lack.at = now;

    // Where the older stream is cut off, the recordings do it to each other. One alone may have a bad server.
    const isRival = (o: Job) => !o.begun.vod && o.pause && (!cut || lately(o.takenAt));
    const others = beside(job).filter(isRival);
    const over = others.find(inMargin);
    if (over) return over.stop.abort("over" satisfies End);
    const isLate = ({ lack }: Job) => !lack?.asked || now - lack.asked > QUIET;
    // One by hand doesn't take what is watched away. But here they cut each other off, and neither is of any use.
    const mayAsk = ({ begun, since, accounts }: Job) =>
      begun.planned || (cut && now - since > TRIAL && accounts.some(isWatched));
    const first = [job, ...(cut ? others : [])].find((o) => mayAsk(o) && isLate(o));
    if (first) {
      first.lack = { at: now, asked: now };
      const { id, name, url, planned } = first.begun;
      return void host.emit("rec:crowded", { id, name, of: accountOf(url), byHand: !planned });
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
        jobs.length > 1
          ? `« ${job.begun.name} » attend la fin d'un autre enregistrement : l'abonnement n'a plus de connexion libre.`
          : `« ${job.begun.name} » attend la fin de l'enregistrement de « ${first} » : un seul flux à la fois.`,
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
      const watched = job.crowded && isWatched(accountOf(job.begun.url));
      // He has the connection, and leaves it with the player.
      if (watched) job.idle = undefined;
      const waits =
        first ||
        watched ||
        performance.now() < (job.idle?.until ?? 0) ||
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

  return { inMargin, isTaken, leave, backsOff, claim, takeTurn, giveWay };
}
