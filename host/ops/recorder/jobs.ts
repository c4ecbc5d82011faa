import { rm, stat, utimes } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "../../../web/js/lib/clock";
import { withStop } from "../../../web/js/lib/refusals";
import { accountOf } from "../../../web/js/lib/streams";
import { HOUR } from "../../../web/js/lib/units";
import type { EventName, HostEvents, HostOps } from "../../../web/js/types/host";
import type { RecordingStart, RunningRecording } from "../../../web/js/types/recording";
import { slept, uptime } from "../../clock";
import { explain } from "../../files";
import { askFolder } from "../../keeper";
import type { Host } from "../../room";
import { noteAsked } from "../../viewers";
import { type Past, prepare, reopen } from "./begin";
import { makeChannel, makeIntake } from "./channel";
import { makeFilm } from "./film";
import type { End, Job, Source, Warn } from "./job";
import type { Library } from "./library";
import type { Begun, Memory } from "./memory";
import { isLacking, receive, refused } from "./receive";
import { makeShares } from "./shares";
import { freeIn, isFull, spare, type Tape } from "./tape";
import { makeTurns } from "./turns";

export type Started = ReturnType<HostOps["rec:start"]>;

/** How long the first answer to a download is waited for. */
const FIRST = 12_000;
/** A recording without a schedule goes on when the host is back so soon. */
const BACK_SOON = 10 * 60_000;
const LONGEST = 24 * HOUR;
/** The next programme on a channel begins so soon after the one before. */
const OVERLAP = 30_000;
/** What two files of one recording have in common. */
const JOIN = 5000;
/** What a recording should find free on the disk. */
const ROOM = 300_000_000;
/** What players see of a running recording at first, ms. */
const LEAD = 8000;

export interface JobsOptions {
  host: Host;
  library: Library;
  memory: Memory;
  clock: Clock;
  /** The recordings that run, by their channel. */
  running: Map<string, Job>;
  /** An event that must reach the user, also when no page is open now. */
  tell<N extends EventName>(channel: N, data: HostEvents[N]): void;
  warn: Warn;
  /** The address behind one that only a page can resolve. */
  resolve(url: string, signal: AbortSignal): Promise<string>;
  /** A recording or download has ended: its channel is free for the next programme. */
  freed(): void;
}

export type Running = JobsOptions["running"];

const refusal = async (e: unknown, dir: string): Promise<Started> =>
  isFull(e) ? { ok: false, reason: "disk", free: await freeIn(dir) } : { ok: false, error: refused(e, dir) };

/** Whether a file was removed. Where its folder is missing too, or silent, its disk may only come later. */
function isGone(file: string): Promise<boolean> {
  const dir = dirname(file);
  const look = () =>
    stat(file).then(
      () => false,
      () => stat(dir).then(Boolean, () => false),
    );
  return askFolder(dir, look).catch(() => false);
}

/** Runs recordings and downloads until their end, whatever providers, disks and this program do meanwhile. */
export function makeJobs({ host, library, memory, clock, running, tell, warn, resolve, freed }: JobsOptions) {
  const starting = new Set<string>();
  let closed = false;
  /** Recordings that have just ended, by their channel. */
  const past = new Map<string, Past>();
  const shares = makeShares();
  const files = { library, memory, shares };
  const intake = makeIntake(host);
  const turns = makeTurns({ host, memory, clock, running, warn });

  function sourceOf(job: Job): Source {
    const { tape, begun, lost: idle } = job;
    const { version } = begun;
    const asks = (answer: Promise<unknown>): undefined => {
      noteAsked(job, answer, ...job.accounts);
    };
    const ask: Host["ask"] = (url, how) => {
      const answer = host.ask(url, how);
      asks(answer);
      return answer;
    };
    const address = async (signal: AbortSignal) => {
      const url = await resolve(begun.url, signal);
      job.accounts = [...new Set([accountOf(begun.url), accountOf(url)])];
      return url;
    };
    const common = { host: { ...host, ask }, intake, tape, asks, address };
    const lost = (ms: number) => void (job.lost += ms);
    const counted = () => void (job.slept = slept());
    if (!begun.vod) return makeChannel({ ...common, lost, idle, counted });
    const progress = (part: number) => void (version.total = Math.round(tape.size / part));
    const list = () => makeChannel({ ...common, lost: () => {}, film: { progress } });
    return makeFilm({ ...common, version, list });
  }

  /** Names the file, forgets what is over, and says how it ended. */
  async function finish(
    {
      begun,
      tape,
      lost,
      accepted,
      outgrown,
      told,
    }: Pick<Job, "begun" | "tape" | "lost" | "accepted" | "outgrown" | "told">,
    end: End,
    done = false,
  ) {
    const { id, name, vod = false } = begun;
    // A download that the user stops isn't wanted any more.
    const bytes = vod && end === "stopped" ? 0 : tape.size;
    if (bytes) begun.file = await library.settle(begun.file, !vod || done).catch(() => begun.file);
    else await askFolder(dirname(begun.file), () => rm(begun.file, { force: true })).catch(() => {});
    begun.rests = vod && !done && !outgrown && bytes > 0;
    if (!begun.rests) memory.begun = memory.begun.filter((b) => b !== begun);
    memory.save();
    running.delete(id);
    if (!accepted) return;
    if (bytes && !vod) {
      past.set(id, { file: begun.file, tape, at: performance.now() });
      // Before anybody hears that the channel is free.
      if (outgrown && end === "over" && Date.now() < begun.until) await goOn(begun, Date.now() - JOIN);
    }

    const minutes = Math.round(lost / 60_000);
    const failed = !bytes && end === "over";
    if (failed && !told)
      warn(
        vod ? `« ${name} » n'a pas pu être téléchargé.` : `Rien n'a pu être enregistré de « ${name} ».`,
        true,
      );
    else if (bytes && minutes && !vod)
      warn(`« ${name} » : il manque environ ${minutes} min d'image et de son.`);
    tell("rec:end", {
      id,
      file: begun.file,
      bytes,
      vod,
      ...(vod && { done, rests: begun.rests }),
      ...(failed && { told: true }),
    });
    void library.tidy();
  }

  /** `met` hears of the first good answer, or why there was none. */
  function launch(
    begun: Begun,
    tape: Tape,
    { lost = 0, accepted = true, met = (_why?: unknown) => {} } = {},
  ) {
    const ends = uptime() + begun.until - Date.now();
    const state = { begun, tape, lost, accepted, slept: slept(), ends };
    const own = { since: performance.now(), accounts: [], beside: new Map() };
    const job: Job = { ...state, ...own, stop: new AbortController(), ended: Promise.resolve() };
    running.set(begun.id, job);
    job.ended = (async () => {
      const source = sourceOf(job);
      const done = await receive(job, source, met, { host, turns, warn });
      // What is held back comes after what found no place: the next file has both.
      if (!job.outgrown) await source.end().catch(() => {});
      await tape.close().catch(() => {});
      const end: End = job.stop.signal.reason ?? "over";
      if (end === "closed") return;
      // It may have woken long after the recording's end.
      const late = Math.max(0, begun.planned ? Date.now() - begun.until : uptime() - ends);
      job.lost += Math.max(0, slept() - job.slept - late);
      await finish(job, end, done);
      freed();
    })().catch((e) => host.log(`Enregistrement : ${e.message}`));
    return job;
  }

  /** `planned`: the end of a schedule's time, for which the recorder tries whatever happens. */
  async function start(o: RecordingStart, planned?: number): Promise<Started> {
    const { id, vod } = o;
    const now = running.get(id);
    if (now && vod) return { ok: true, file: now.begun.file };
    if (now || starting.has(id)) return { ok: false, error: "déjà en cours" };
    let waits = false;
    const chosen = o.dir && isAbsolute(o.dir) ? o.dir : undefined;
    const dir = chosen ?? library.folder();
    starting.add(id);
    try {
      if (!planned) await askFolder(dir, () => spare(dir, vod ? 0 : ROOM));
      const until = planned ?? Date.now() + Math.min(o.ms || LONGEST, LONGEST);
      const before = o.from ? past.get(id) : undefined;
      const [begun, tape] = await prepare(files, o, dir, until, before).catch((e) => {
        if (!planned || dir === library.usual) throw e;
        warn(`${refused(e, dir)} « ${o.name} » est enregistré dans ${library.usual}.`);
        return prepare(files, o, library.usual, until, before);
      });
      begun.planned = !!planned;
      // The library shows what is recorded from now on.
      if (chosen && chosen !== library.folder())
        await host.setConfig({ recDir: chosen }).catch((e) => host.log(e.message));
      if (!vod) launch(begun, tape, { lost: before ? performance.now() - before.tape.at : 0 });
      else {
        let met = (_why?: unknown): void => {};
        const answer = new Promise<unknown>((done) => {
          met = done;
        });
        const job = launch(begun, tape, { accepted: false, met });
        const stopped = job.ended.then(() => job.stop.signal.aborted && new Error("arrêté"));
        const why = await Promise.race([answer, sleep(FIRST), stopped]);
        if (why) {
          await job.ended;
          return refusal(why, dir);
        }
        job.accepted = true;
        waits = !job.pause;
      }
      memory.save();
      return { ok: true, file: begun.file, ...(waits && { waits }) };
    } catch (e) {
      return refusal(e, dir);
    } finally {
      starting.delete(id);
    }
  }

  /** Records what is left of its time into a new file. `from`: when that should have begun. */
  async function goOn({ id, url, name, until, planned, after }: Begun, from?: number): Promise<void> {
    const rest = { id, url, name, from, after, ms: until - Date.now() };
    const answer = await start(rest, planned ? until : undefined);
    if (!answer.ok)
      warn(
        `La suite de « ${name} » n'a pas pu être enregistrée : ${withStop(answer.error ?? "disque plein")}`,
      );
  }

  /** What seemed over at the start. The clock may have been wrong, so it is looked at again. */
  const unsure: Begun[] = [];

  /** Goes on with a recording or download of an earlier run, or brings it to its end. */
  async function takeUp(begun: Begun): Promise<void> {
    try {
      const { tape, came, away } = await reopen(begun);
      // Its channel may be recorded anew by now.
      if (closed || !memory.begun.includes(begun)) return await tape.close();
      const due = begun.vod || (Date.now() < begun.until && (begun.planned || away < BACK_SOON));
      if (due) return void launch(begun, tape, { lost: begun.vod ? 0 : away });
      await tape.close();
      if (!clock.over(0)) {
        // To close it counts as something that came.
        await utimes(begun.file, came / 1000, came / 1000).catch(() => {});
        return void unsure.push(begun);
      }
      const missing = begun.planned ? begun.until - Date.now() + away : 0;
      const job = { begun, tape, stop: new AbortController(), lost: missing, accepted: true };
      await finish(job, "over");
    } catch (e) {
      if (closed) return;
      warn(`« ${begun.name} » : ${explain(e, dirname(begun.file)).message}`);
      begun.rests = !!begun.vod;
      if (!begun.rests) memory.begun = memory.begun.filter((b) => b !== begun);
      if (begun.planned && Date.now() < begun.until) await goOn(begun);
    }
  }

  return {
    start,

    /** A planned recording waits for the one that runs on its channel. `from`: when it should have begun. */
    share(id: string, from: number): void {
      const job = running.get(id);
      if (job && !job.begun.vod) shares.begin(id, job.tape, clock.look() - from);
    },

    /** Settles when the file is complete. */
    async stop(id: string): Promise<void> {
      const job = running.get(id);
      job?.stop.abort("stopped" satisfies End);
      await job?.ended;
    },

    /** A download leaves its connection to whoever is about to watch. */
    rest(id: string): void {
      const job = running.get(id);
      if (!job?.begun.vod) return;
      turns.leave(job);
      job.pause?.abort();
    },

    list: (): RunningRecording[] =>
      [...running.values()].map((job) => {
        const { id, file, start, vod, version } = job.begun;
        return {
          id,
          file,
          start,
          bytes: job.tape.size,
          ...(vod && { total: version.total, dl: true }),
          ...(!job.pause && { waits: true }),
          ...(isLacking(job) && { lacks: true }),
        };
      }),

    /** What a channel's recording receives, from a little while ago on. */
    follow(id: string, gone: AbortSignal): AsyncGenerator<Buffer> | undefined {
      const job = running.get(id);
      return job && !job.begun.vod ? job.tape.follow(job.tape.since(LEAD), gone) : undefined;
    },

    /** Ends what is over: timers don't count while the machine sleeps. What was planned goes by the clock on the wall. */
    tick(): void {
      for (const [id, { at }] of past) if (performance.now() - at > OVERLAP) past.delete(id);
      void shares.tidy();
      for (const { begun, ends, stop } of running.values())
        if (!begun.vod && (begun.planned ? clock.over(begun.until) : uptime() >= ends))
          stop.abort("over" satisfies End);
      const wanted = new Set([...running.values()].flatMap((o) => o.behind?.jobs ?? []));
      for (const job of wanted) if (turns.inMargin(job)) job.stop.abort("over" satisfies End);
      if (unsure.length && clock.over(0)) for (const begun of unsure.splice(0)) void takeUp(begun);
    },

    /** Goes on with what ran when the host ended, or brings it to its end. */
    async resume(): Promise<void> {
      // A drive that keeps one of them waiting doesn't hold up the others.
      await Promise.all(memory.begun.filter((b) => !b.rests).map(takeUp));
      for (const begun of memory.begun.filter((b) => b.rests))
        if (await isGone(begun.file)) memory.begun = memory.begun.filter((b) => b !== begun);
    },

    /** Settles when everything received is in its file. */
    async close(): Promise<void> {
      closed = true;
      const jobs = [...running.values()];
      for (const { stop } of jobs) stop.abort("closed" satisfies End);
      await Promise.all([shares.tidy(true), ...jobs.map((j) => j.ended)]);
    },
  };
}
