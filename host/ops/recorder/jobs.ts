import { createReadStream } from "node:fs";
import { open, rename, rm, stat } from "node:fs/promises";
import { dirname, extname, isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "../../../web/js/lib/clock";
import { causeOf } from "../../../web/js/lib/refusals";
import { accountOf } from "../../../web/js/lib/streams";
import { HOUR } from "../../../web/js/lib/units";
import type { EventName, HostEvents, HostOps } from "../../../web/js/types/host";
import type { RecordingStart, RunningRecording } from "../../../web/js/types/recording";
import { slept, uptime } from "../../clock";
import { explain, freeBytes } from "../../files";
import { askFolder, SILENT } from "../../keeper";
import { reason } from "../../net";
import type { Host } from "../../room";
import { isWatched } from "../../viewers";
import { makeChannel, makeIntake } from "./channel";
import { makeFilm } from "./film";
import { cleanTitle, type Library, titleAt } from "./library";
import type { Begun, Memory } from "./memory";
import { Refusal } from "./refusal";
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
  /** When its length is over, as `uptime` counts: the clock on the wall may be put right meanwhile. */
  ends: number;
  /** Whoever asked for it was told that it runs. */
  accepted: boolean;
  /** A recording for which the downloads of its account rest: it allows too few connections. */
  alone?: boolean;
  /** Ends its present connection. Absent while it waits for another one. */
  pause?: AbortController | undefined;
  /** When a download was last refused, for want of a connection. */
  crowded?: number;
  /** When its connection last broke off. */
  cutAt?: number;
  /** A recording lacks a connection. When something last gave way to it, and when viewers were asked to. */
  lack?: { at: number; asked?: number } | undefined;
  /** Earlier recordings of its account, which leave it no connection. `asks`: the provider may be asked meanwhile. */
  behind?: { jobs: Job[]; asks: boolean } | undefined;
  /** The user knows that it waits for them. */
  excused?: true;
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
/** Where too many are watching, the provider is asked again after so long. */
const PATIENCE = 20_000;
/** How long a provider may take to notice that a connection was let go. */
const NOTICE = 2000;
/** Who had a connection for so long didn't lack it any more. */
const STEADY = 10_000;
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

/** The account has no connection left. */
const isCrowded = (e: unknown): boolean => e instanceof Refusal && causeOf(e.status) === "crowded";
/** The account refuses this title, and will do so the next time. */
const isDenied = (e: unknown): boolean =>
  e instanceof Refusal && ["denied", "missing"].includes(causeOf(e.status));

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

  /** Receives until the job is over. True for a download that is complete. */
  async function receive(job: Job, source: Source, met: (why?: unknown) => void): Promise<boolean> {
    const { tape } = job;
    const { vod, name, url } = job.begun;
    const { signal } = job.stop;
    let failures = 0;
    /** What the user was told, until it is over. */
    const warned = { full: false, away: false };
    let refusedAt = Number.NEGATIVE_INFINITY;
    let rested = 0;
    const accept = () => {
      job.accepted = true;
      met();
    };
    while (!signal.aborted) {
      if (vod ? await giveWay(job, accept) : await takeTurn(job)) {
        rested = performance.now();
        continue;
      }
      job.pause = new AbortController();
      const turn = AbortSignal.any([signal, job.pause.signal]);
      const before = tape.size;
      const since = performance.now();
      let why: unknown;
      let open = false;
      const opened = () => {
        open = true;
        met();
      };
      try {
        const dir = dirname(tape.file);
        await askFolder(dir, () => spare(dir));
        if (await source.receive(turn, opened)) return true;
        why = new Error("le fournisseur a coupé le flux");
      } catch (e) {
        why = e;
      }
      if (signal.aborted) break;
      if (turn.aborted) continue;

      const now = performance.now();
      const soon = now - since < SILENCE && !ofDisk(why);
      const broke = open && !(why instanceof Refusal);
      const cut = soon && broke && !!job.cutAt && now - job.cutAt < AGAIN;
      if (broke) job.cutAt = now;
      if (vod && (isCrowded(why) || (cut && isWatched(accountOf(url))))) {
        job.crowded = rested = now;
        job.pause = undefined;
        accept();
        continue;
      }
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
      // It had to wait for its turn, in which it is refused as it would have been at once.
      if (vod && !tape.size && isDenied(why)) {
        warn(`« ${name} » : ${cause}.`);
        break;
      }
      if (!vod && !ofDisk(why)) {
        if (tape.at - since > STEADY) job.lack = undefined;
        if (isCrowded(why) || cut) claim(job, cut);
        else if (soon && now - refusedAt < AGAIN) restDownloads(job);
        refusedAt = now;
        if (job.behind) continue;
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
    { begun, tape, lost, accepted, outgrown }: Omit<Job, "ended" | "ends" | "slept">,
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
    const ends = uptime() + begun.until - Date.now();
    const state = { begun, tape, lost, accepted, slept: slept(), ends };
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
      const late = Math.max(0, begun.planned ? Date.now() - begun.until : uptime() - ends);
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
    let waits = false;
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
      job.crowded = performance.now();
      job.pause?.abort();
    },

    list: (): RunningRecording[] =>
      [...running.values()].map(({ begun: { id, file, start, vod, version }, tape, pause, lack }) => ({
        id,
        file,
        start,
        bytes: tape.size,
        ...(vod && { total: version.total, dl: true }),
        ...(!pause && { waits: true }),
        ...(lack && { lacks: true }),
      })),

    /** What a channel's recording receives, from a little while ago on. */
    follow(id: string, gone: AbortSignal): AsyncGenerator<Buffer> | undefined {
      const job = running.get(id);
      return job && !job.begun.vod ? job.tape.follow(LEAD, gone) : undefined;
    },

    /** Ends what is over: timers don't count while the machine sleeps. What was planned goes by the clock on the wall. */
    tick(): void {
      for (const [id, { at }] of past) if (performance.now() - at > OVERLAP) past.delete(id);
      void shares.tidy();
      for (const { begun, ends, stop } of running.values())
        if (!begun.vod && (begun.planned ? clock.over(begun.until) : uptime() >= ends))
          stop.abort("over" satisfies End);
      const wanted = new Set([...running.values()].flatMap((o) => o.behind?.jobs ?? []));
      for (const job of wanted) if (inMargin(job)) job.stop.abort("over" satisfies End);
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
