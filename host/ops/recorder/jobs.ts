import { createReadStream } from "node:fs";
import { open, rename, rm, stat } from "node:fs/promises";
import { dirname, extname, isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "../../../web/js/lib/clock";
import { parseRef } from "../../../web/js/lib/stalker";
import type { EventName, HostEvents, HostOps } from "../../../web/js/types/host";
import type { RecordingStart, RunningRecording } from "../../../web/js/types/recording";
import { slept } from "../../clock";
import { explain, freeBytes } from "../../files";
import { askFolder, SILENT } from "../../keeper";
import { reason } from "../../net";
import type { Host } from "../../room";
import { makeChannel, makeIntake } from "./channel";
import { makeFilm } from "./film";
import { cleanTitle, type Library, titleAt } from "./library";
import type { Begun, Memory } from "./memory";
import { makeShares } from "./shares";
import { isFull, makeTape, spare, type Tape } from "./tape";

/** Where a recording gets its data from. */
export interface Source {
  /** Receives until the provider breaks off. True when there is nothing more to come. `met`: it answers well. */
  receive(signal: AbortSignal, met: () => void): Promise<boolean>;
  /** Writes what was still held back. */
  end(): Promise<void>;
}

interface Past {
  file: string;
  tape: Tape;
  at: number;
}

/** Ended by the user, at its time, or with the host, which goes on with it at its next start. */
type End = "stopped" | "over" | "closed";

interface Job {
  begun: Begun;
  tape: Tape;
  stop: AbortController;
  /** ms of the stream that never came. */
  lost: number;
  /** What `slept` said when `lost` was complete. */
  slept: number;
  /** Whoever asked for it was told that it runs. */
  accepted: boolean;
  /** A recording for which the downloads from its server rest: the account allows too few connections. */
  alone?: boolean;
  /** Ends a download's present connection. */
  pause?: AbortController;
  /** The disk takes no larger file: 4 GB are the most on many sticks. */
  outgrown?: boolean;
  ended: Promise<void>;
}

export type Started = ReturnType<HostOps["rec:start"]>;

/** Pauses before the next attempt: one connection may only just have been let go, a long outage wants patience. */
const PAUSES = [300, 700, 1500, 3000, 5000, 10_000, 20_000];
/** The user is told when nothing came for so long. */
const QUIET = 30_000;
/** When data has come for so long again, the next trouble is a new one. */
const WELL = 60_000;
/** A download that doesn't get on any more is given up. */
const GIVE_UP = 15 * 60_000;
/** A recording that is refused or cut off again so soon has too few connections. A silent provider has other troubles. */
const AGAIN = 20_000;
const SILENCE = 15_000;
/** How long the first answer to a download is waited for. */
const FIRST = 12_000;
/** A recording without a schedule goes on when the host is back so soon. */
const BACK_SOON = 10 * 60_000;
const LONGEST = 24 * 3_600_000;
/** The next programme on a channel begins so soon after the one before. */
const OVERLAP = 30_000;
/** What two files of one recording have in common. */
const JOIN = 5000;
/** What a recording should find free on the disk. */
const ROOM = 300_000_000;
/** What players see of a running recording at first, ms. */
const LEAD = 8000;
const FILM = /^\.(mp4|m4v|mkv|webm|avi|mov|mpe?g|ts|flv|wmv)$/i;

export interface JobsOptions {
  host: Host;
  library: Library;
  memory: Memory;
  clock: Clock;
  /** The recordings that run, by their channel. */
  running: Map<string, Job>;
  /** An event that must reach the user, also when no page is open now. */
  tell<N extends EventName>(channel: N, data: HostEvents[N]): void;
  /** The address behind one that only a page can resolve. */
  resolve(url: string, signal: AbortSignal): Promise<string>;
  /** A recording or download has ended: its channel is free for the next programme. */
  freed(): void;
}

export type Running = JobsOptions["running"];

/** Bytes that can still be written in a folder that may not answer; -1 when nobody can tell. */
export const freeIn = (dir: string): Promise<number> =>
  askFolder(dir, () => freeBytes(dir)).then(
    (free) => free ?? -1,
    () => -1,
  );

/** The trouble is with the disk, and not with the provider. */
function ofDisk(e: unknown): boolean {
  const { path, code = "" } = e as NodeJS.ErrnoException;
  return !!path || isFull(e) || code === SILENT || /^E(IO|NODEV|ROFS|STALE)$/.test(code);
}

/** What went wrong, in the words for a disk or for a provider. */
const refused = (e: unknown, dir: string): string => (ofDisk(e) ? explain(e, dir).message : reason(e));

const serverOf = ({ begun: { url } }: Job): string => {
  const at = parseRef(url)?.url ?? url;
  return URL.canParse(at) ? new URL(at).host : at;
};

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
export function makeJobs({ host, library, memory, clock, running, tell, resolve, freed }: JobsOptions) {
  const starting = new Set<string>();
  let closed = false;
  /** Recordings that have just ended, by their channel. */
  const past = new Map<string, Past>();
  const shares = makeShares();
  const intake = makeIntake(host);
  const warn = (msg: string) => tell("rec:warn", { msg });

  function sourceOf(job: Job): Source {
    const { tape, begun, lost: idle } = job;
    const { version } = begun;
    const common = { host, intake, tape, address: (signal: AbortSignal) => resolve(begun.url, signal) };
    const lost = (ms: number) => void (job.lost += ms);
    const counted = () => void (job.slept = slept());
    if (!begun.vod) return makeChannel({ ...common, lost, idle, counted });
    const progress = (part: number) => void (version.total = Math.round(tape.size / part));
    const list = () => makeChannel({ ...common, lost: () => {}, film: { progress } });
    return makeFilm({ ...common, version, list });
  }

  /** The downloads from this recording's server rest until it is over. */
  function claim(job: Job): void {
    const others = [...running.values()].filter((o) => o.begun.vod && serverOf(o) === serverOf(job));
    job.alone ||= others.length > 0;
    for (const { pause } of others) pause?.abort();
  }

  /** Settles when no recording needs this download's connection. True when one did. */
  async function giveWay(job: Job): Promise<boolean> {
    const { signal } = job.stop;
    const first = [...running.values()].find((o) => o.alone && serverOf(o) === serverOf(job));
    if (!first || signal.aborted) return false;
    warn(
      `« ${job.begun.name} » : le téléchargement reprendra après l'enregistrement de « ${first.begun.name} ».`,
    );
    await Promise.race([first.ended, new Promise((done) => signal.addEventListener("abort", done))]);
    await giveWay(job);
    return true;
  }

  /** Receives until the job is over. True for a download that is complete. */
  async function receive(job: Job, source: Source, met: (why?: unknown) => void): Promise<boolean> {
    const { tape, begun } = job;
    const { vod, name } = begun;
    const { signal } = job.stop;
    let failures = 0;
    /** What the user was told, until it is over. */
    const warned = { full: false, away: false };
    let refusedAt = Number.NEGATIVE_INFINITY;
    let rested = 0;
    while (!signal.aborted) {
      if (vod && (await giveWay(job))) {
        rested = performance.now();
        continue;
      }
      job.pause = new AbortController();
      const turn = AbortSignal.any([signal, job.pause.signal]);
      const before = tape.size;
      const since = performance.now();
      let why: unknown;
      try {
        const dir = dirname(tape.file);
        await askFolder(dir, () => spare(dir));
        if (await source.receive(turn, met)) return true;
        why = new Error("le fournisseur a coupé le flux");
      } catch (e) {
        why = e;
      }
      if (signal.aborted) break;
      if (turn.aborted) continue;
      met(why);
      if (!job.accepted) break;
      if (tape.size > before) failures = 0;
      if (tape.at - since > WELL) warned.full = warned.away = false;
      const cause = refused(why, dirname(tape.file));
      if (!failures) host.log(`Enregistrement de « ${name} » : ${cause}`);
      if ((why as NodeJS.ErrnoException).code === "EFBIG") {
        job.outgrown = true;
        if (vod)
          warn(
            `Ce disque ne prend aucun fichier de plus de 4 Go : choisissez un autre dossier pour « ${name} ».`,
          );
        break;
      }
      if (!vod && !ofDisk(why)) {
        const now = performance.now();
        if (now - refusedAt < AGAIN && now - since < SILENCE) claim(job);
        refusedAt = now;
      }
      const quiet = performance.now() - Math.max(tape.at, rested);
      if (isFull(why)) {
        if (!warned.full) warn(`Disque plein : « ${name} » attend que vous libériez de la place.`);
        warned.full = true;
      } else if (quiet > QUIET) {
        if (!warned.away)
          warn(
            `« ${name} » : ${cause}. ${vod ? "Le téléchargement" : "L'enregistrement"} reprend dès que possible.`,
          );
        warned.away = true;
      }
      if (vod && quiet > GIVE_UP) break;
      await sleep(PAUSES[Math.min(failures++, PAUSES.length - 1)], undefined, { signal }).catch(() => {});
    }
    return false;
  }

  /** Names the file, forgets what is over, and says how it ended. */
  async function finish(
    { begun, tape, lost, accepted, outgrown }: Omit<Job, "ended" | "slept">,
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
    if (!bytes && end === "over") warn(`Rien n'a pu être enregistré de « ${name} ».`);
    else if (bytes && minutes && !vod)
      warn(`« ${name} » : il manque environ ${minutes} min d'image et de son.`);
    tell("rec:end", { id, file: begun.file, bytes, vod, ...(vod && { done, rests: begun.rests }) });
    void library.tidy();
  }

  /** `met` hears of the first good answer, or why there was none. */
  function launch(
    begun: Begun,
    tape: Tape,
    { lost = 0, accepted = true, met = (_why?: unknown) => {} } = {},
  ) {
    const state = { begun, tape, lost, accepted, slept: slept() };
    const job: Job = { ...state, stop: new AbortController(), ended: Promise.resolve() };
    running.set(begun.id, job);
    job.ended = (async () => {
      const source = sourceOf(job);
      const done = await receive(job, source, met);
      // What is held back comes after what found no place: the next file has both.
      if (!job.outgrown) await source.end().catch(() => {});
      await tape.close().catch(() => {});
      const end: End = job.stop.signal.reason ?? "over";
      if (end === "closed") return;
      // It may have woken long after the recording's end.
      const late = Math.max(0, Date.now() - begun.until);
      job.lost += Math.max(0, slept() - job.slept - late);
      await finish(job, end, done);
      freed();
    })().catch((e) => host.log(`Enregistrement : ${e.message}`));
    return job;
  }

  /** Opens the file of an earlier run after its last whole packet. */
  async function reopen({ file, vod }: Begun): Promise<{ tape: Tape; away: number }> {
    const reach = async () => ({ ...(await stat(file)), handle: await open(file, "r+") });
    const { size, mtimeMs, handle } = await askFolder(dirname(file), reach, (late) => late.handle.close());
    const whole = vod ? size : size - (size % 188);
    return { tape: makeTape(file, handle, whole), away: Math.max(0, Date.now() - mtimeMs) };
  }

  /** Its file, with what it has in common with the recording `before` it on the channel. */
  async function prepare(
    o: RecordingStart,
    dir: string,
    until: number,
    before?: Past,
  ): Promise<[Begun, Tape]> {
    const rests = memory.begun.find((b) => b.id === o.id && b.rests);
    const again = rests && (await reopen(rests).catch(() => undefined));
    if (rests && again) return [Object.assign(rests, { url: o.url, rests: false }), again.tape];
    const start = Date.now();
    const { pathname } = URL.canParse(o.url) ? new URL(o.url) : { pathname: "" };
    const ending = FILM.test(extname(pathname)) ? extname(pathname).toLowerCase() : ".mp4";
    const [file, handle] = o.vod
      ? await library.create(cleanTitle(o.name), ending, dir)
      : await library.create(titleAt(o.name, start), ".ts", dir);
    const begun = { ...o, file, start, until, version: { total: 0 } };
    memory.begun = [...memory.begun.filter((b) => b.id !== o.id), begun];
    const shared = before && (await shares.take(o.id, before.tape));
    if (shared) {
      await handle.close();
      await rename(shared, file).catch(() => rm(shared, { force: true }));
      const { tape } = await reopen(begun);
      if (tape.size) return [begun, tape];
      await tape.close();
    }
    const tape = makeTape(file, shared ? await open(file, "r+") : handle);
    if (o.from && before) {
      const parts = createReadStream(before.file, { start: before.tape.since(start - o.from) });
      for await (const part of parts as AsyncIterable<Buffer>) await tape.write(part);
    }
    return [begun, tape];
  }

  /** `planned`: the end of a schedule's time, for which the recorder tries whatever happens. */
  async function start(o: RecordingStart, planned?: number): Promise<Started> {
    const { id, vod } = o;
    const now = running.get(id);
    if (now && vod) return { ok: true, file: now.begun.file };
    if (now || starting.has(id)) return { ok: false, error: "déjà en cours" };
    const chosen = o.dir && isAbsolute(o.dir) ? o.dir : undefined;
    const dir = chosen ?? library.folder();
    starting.add(id);
    try {
      if (!planned) await askFolder(dir, () => spare(dir, vod ? 0 : ROOM));
      const until = planned ?? Date.now() + Math.min(o.ms || LONGEST, LONGEST);
      const before = o.from ? past.get(id) : undefined;
      const [begun, tape] = await prepare(o, dir, until, before).catch((e) => {
        if (!planned || dir === library.usual) throw e;
        warn(`${refused(e, dir)} « ${o.name} » est enregistré dans ${library.usual}.`);
        return prepare(o, library.usual, until, before);
      });
      begun.planned = !!planned;
      // The library shows what is recorded from now on.
      if (chosen && chosen !== library.folder())
        await host.setConfig({ recDir: chosen }).catch((e) => host.log(e.message));
      if (!vod) launch(begun, tape, { lost: before ? performance.now() - before.tape.at : 0 });
      else {
        let met = (_why?: unknown) => {};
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
      }
      memory.save();
      return { ok: true, file: begun.file };
    } catch (e) {
      return refusal(e, dir);
    } finally {
      starting.delete(id);
    }
  }

  /** Records what is left of its time into a new file. `from`: when that should have begun. */
  async function goOn({ id, url, name, until, planned }: Begun, from?: number): Promise<void> {
    const rest = { id, url, name, from, ms: until - Date.now() };
    const answer = await start(rest, planned ? until : undefined);
    if (!answer.ok) warn(`« ${name} » n'a pas pu être enregistré : ${answer.error ?? "disque plein"}.`);
  }

  /** What seemed over at the start. The clock may have been wrong, so it is looked at again. */
  const unsure: Begun[] = [];

  /** Goes on with a recording or download of an earlier run, or brings it to its end. */
  async function takeUp(begun: Begun): Promise<void> {
    try {
      const { tape, away } = await reopen(begun);
      // Its channel may be recorded anew by now.
      if (closed || !memory.begun.includes(begun)) return await tape.close();
      const due = begun.vod || (Date.now() < begun.until && (begun.planned || away < BACK_SOON));
      if (due) return void launch(begun, tape, { lost: begun.vod ? 0 : away });
      await tape.close();
      if (!clock.over(0)) return void unsure.push(begun);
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
      if (job && !job.begun.vod) shares.begin(id, job.tape, Date.now() - from);
    },

    /** Settles when the file is complete. */
    async stop(id: string): Promise<void> {
      const job = running.get(id);
      job?.stop.abort("stopped" satisfies End);
      await job?.ended;
    },

    list: (): RunningRecording[] =>
      [...running.values()].map(({ begun: { id, file, start, vod, version }, tape }) => ({
        id,
        file,
        start,
        bytes: tape.size,
        ...(vod && { total: version.total, dl: true }),
      })),

    /** What a channel's recording receives, from a little while ago on. */
    follow(id: string, gone: AbortSignal): AsyncGenerator<Buffer> | undefined {
      const job = running.get(id);
      return job && !job.begun.vod ? job.tape.follow(LEAD, gone) : undefined;
    },

    /** Ends what is over by the clock on the wall: timers don't count while the machine sleeps. */
    tick(): void {
      for (const [id, { at }] of past) if (performance.now() - at > OVERLAP) past.delete(id);
      void shares.tidy();
      for (const { begun, stop } of running.values())
        if (!begun.vod && (begun.planned ? clock.over : clock.due)(begun.until))
          stop.abort("over" satisfies End);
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
