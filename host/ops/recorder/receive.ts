import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { causeOf, withStop } from "../../../web/js/lib/refusals";
import { explain } from "../../files";
import { askFolder, SILENT } from "../../keeper";
import { causeOfError, reason } from "../../net";
import type { Host } from "../../room";
import { hasRoom, lacksConnection } from "./account";
import type { Job, Source, Warn } from "./job";
import { Refusal } from "./refusal";
import { isFull, spare } from "./tape";
import type { makeTurns } from "./turns";

/** Pauses before the next attempt: one connection may only just have been let go, a long outage wants patience. */
const PAUSES = [300, 700, 1500, 3000, 5000, 10_000, 20_000];
/** The user is told when nothing came for so long. */
const QUIET = 30_000;
/** So long after its last byte the same is said of a download that rests between its tries. */
const DRY = 60_000;
/** When data has come for so long again, the next trouble is a new one. */
const WELL = 60_000;
/** A download that doesn't get on any more is given up. */
const GIVE_UP = 15 * 60_000;
const SILENCE = 15_000;
/** Who had a connection for so long didn't lack it any more. */
const STEADY = 10_000;
/** A server that breaks off sooner doesn't want to answer. Later, somebody else may have taken the connection. */
const AT_ONCE = 250;

/** The trouble is with the disk, and not with the provider. */
function ofDisk(e: unknown): boolean {
  const { path, code = "" } = e as NodeJS.ErrnoException;
  return !!path || isFull(e) || code === SILENT || /^E(IO|NODEV|ROFS|STALE)$/.test(code);
}

/** What went wrong, in the words for a disk or for a provider. */
export const refused = (e: unknown, dir: string): string => (ofDisk(e) ? explain(e, dir).message : reason(e));

/** The account refuses this title, and will do so the next time. */
const isDenied = (e: unknown): boolean =>
  e instanceof Refusal && ["denied", "missing"].includes(causeOf(e.status));

/** A recording gets too few connections. That is over when data has come for a while since the last trouble. */
export const isLacking = ({ lack, tape, failedAt = 0 }: Job): boolean =>
  !!lack && tape.at - failedAt < STEADY;

interface Around {
  host: Host;
  turns: ReturnType<typeof makeTurns>;
  warn: Warn;
}

/**
 * What ended a connection. On the disk's side: it takes no "large" files, is "full", or doesn't answer. On the provider's
 * side: the account has no connection left ("crowded") or refuses the title ("denied"), the stream broke off, maybe before
 * anything came ("cut"), or came to its own end, or there was none ("away").
 */
type Trouble = "large" | "full" | "disk" | "crowded" | "denied" | "cut" | "ended" | "away";

interface Failure {
  trouble: Trouble;
  why: unknown;
  /** When the connection was asked for, and whether anything came. */
  since: number;
  grew: boolean;
}

function troubleOf(why: unknown, came: "nothing" | "some" | "all"): Trouble {
  if ((why as NodeJS.ErrnoException).code === "EFBIG") return "large";
  if (isFull(why)) return "full";
  if (ofDisk(why)) return "disk";
  if (isDenied(why)) return "denied";
  if (came === "nothing" || why instanceof Refusal) return "away";
  return came === "all" ? "ended" : "cut";
}

/** Receives over one connection. True when all is there; nothing when the connection was left to others. */
async function tryOnce(
  job: Job,
  source: Source,
  met: () => void,
  host: Host,
): Promise<Failure | true | undefined> {
  const { tape, begun } = job;
  job.pause = new AbortController();
  const turn = AbortSignal.any([job.stop.signal, job.pause.signal]);
  const before = tape.size;
  let since = performance.now();
  let came: Parameters<typeof troubleOf>[1] = "nothing";
  let why: unknown;
  try {
    const dir = dirname(tape.file);
    await askFolder(dir, () => spare(dir));
    since = performance.now();
    const isComplete = await source.receive(turn, () => {
      came = "some";
      job.metAt = performance.now();
      met();
    });
    if (isComplete) return true;
    if (came !== "nothing") came = "all";
    why = new Error("le fournisseur a coupé le flux");
  } catch (e) {
    why = e;
  }
  const isCrowded = await lacksConnection(why, host, begun.url, turn);
  // Whoever had the connection may be back before a film's first byte. A channel that never comes is a dead one.
  const isCut = begun.vod && causeOfError(why) === "cut" && performance.now() - since > AT_ONCE;
  if (came === "nothing" && isCut && !(await hasRoom(host, begun.url, turn))) came = "some";
  if (turn.aborted) return;
  return {
    trouble: isCrowded ? "crowded" : troubleOf(why, came),
    why,
    since,
    grew: tape.size > before,
  };
}

/**
 * A download leaves its connection to others when it found none, or when its own kept breaking off: each time it may have
 * cut somebody off. It has failed at nothing, and waits for its turn.
 */
function givesWay(job: Job, { trouble, since }: Failure, { turns }: Around): boolean {
  if (trouble === "crowded") turns.leave(job);
  return (
    trouble === "crowded" || (trouble === "cut" && turns.backsOff(job, performance.now() - since < SILENCE))
  );
}

interface Setback extends Failure, Around {
  job: Job;
  /** `why` in words. */
  cause: string;
  /** What the user was told, until it is over. */
  warned: Set<"full" | "away">;
}

/** The job is over, or waits for its "turn". Without an answer it tries again after a pause. */
type Next = "over" | "turn" | undefined;

/** A recording that lacks a connection has others give way, or waits for an earlier one. */
async function claim({ job, trouble, since, turns, host }: Setback): Promise<Next> {
  const { begun, stop } = job;
  if (begun.vod) return;
  if (job.tape.at - since > STEADY) job.lack = undefined;
  const seems = (trouble === "cut" || trouble === "ended") && turns.isTaken(job);
  // Who zaps asks all the time, and so right before any break too.
  const lacks = seems && !(await hasRoom(host, begun.url, stop.signal));
  // Meanwhile it may be over, or wait for an earlier one.
  const isTaken = lacks && !stop.signal.aborted && !job.behind;
  if (trouble === "crowded" || isTaken) turns.claim(job, isTaken);
  job.failedAt = performance.now();
  return job.behind && "turn";
}

const NEXT: Record<Trouble, (at: Setback) => Next | Promise<Next>> = {
  large({ job, warn }) {
    const { vod, name } = job.begun;
    job.outgrown = true;
    if (vod)
      warn(
        `Ce disque ne prend aucun fichier de plus de 4 Go : choisissez un autre dossier pour « ${name} ».`,
      );
    return "over";
  },
  full({ job, warn, warned }) {
    if (!warned.has("full"))
      warn(`Disque plein : « ${job.begun.name} » attend que vous libériez de la place.`);
    warned.add("full");
    return undefined;
  },
  disk: () => undefined,
  denied(at) {
    const { job, cause, warn } = at;
    if (!job.begun.vod || job.tape.size) return claim(at);
    // It had to wait for its turn, in which it is refused as it would have been at once.
    warn(`« ${job.begun.name} » : ${withStop(cause)}`, true);
    job.told = true;
    return "over";
  },
  crowded: claim,
  cut: claim,
  ended: claim,
  away: claim,
};

/** Receives until the job is over. True for a download that is complete. */
export async function receive(
  job: Job,
  source: Source,
  met: (why?: unknown) => void,
  around: Around,
): Promise<boolean> {
  const { tape } = job;
  const { vod, name } = job.begun;
  const { signal } = job.stop;
  const { host, turns, warn } = around;
  const warned: Setback["warned"] = new Set();
  let failures = 0;
  /** When it last waited for others. */
  let rested = 0;
  const accept = () => {
    job.accepted = true;
    met();
  };
  const causeIn = (why: unknown) => refused(why, dirname(tape.file));
  const sayAway = (cause: string) => {
    if (!warned.has("away"))
      warn(
        `« ${name} » : ${withStop(cause)} ${vod ? "Le téléchargement" : "L'enregistrement"} reprend dès que possible.`,
      );
    warned.add("away");
  };
  while (!signal.aborted) {
    if (vod ? await turns.giveWay(job, accept) : await turns.takeTurn(job)) {
      rested = performance.now();
      continue;
    }
    const failure = await tryOnce(job, source, met, host);
    if (failure === true) return true;
    if (!failure) continue;
    if (vod && givesWay(job, failure, around)) {
      // Its server keeps hanging up. What rests for others has no such pause.
      if ((job.idle?.ms ?? 0) > DRY && performance.now() - tape.at > DRY) sayAway(causeIn(failure.why));
      rested = performance.now();
      job.pause = undefined;
      accept();
      continue;
    }

    const { trouble, why, since, grew } = failure;
    // Whoever took the connection from a download may do so again. Then it rests, and hasn't failed.
    const isFirst = trouble === "cut" && !failures;
    if (!job.accepted && !isFirst) {
      met(why);
      break;
    }
    if (grew) failures = 0;
    if (tape.at - since > WELL) warned.clear();
    const cause = causeIn(why);
    if (!failures) host.log(`Enregistrement de « ${name} » : ${cause}`);
    const next = await NEXT[trouble]({ ...failure, ...around, job, cause, warned });
    if (next === "over") break;
    if (next === "turn") continue;

    const quiet = performance.now() - Math.max(tape.at, rested);
    if (quiet > QUIET && trouble !== "full") sayAway(cause);
    if (vod && quiet > GIVE_UP) break;
    await sleep(PAUSES[Math.min(failures++, PAUSES.length - 1)], undefined, { signal }).catch(() => {});
  }
  return false;
}
