import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { causeOf, withStop } from "../../../web/js/lib/refusals";
import { explain } from "../../files";
import { askFolder, SILENT } from "../../keeper";
import { reason } from "../../net";
import type { Host } from "../../room";
import { lacksConnection } from "./account";
import type { Job, Source, Warn } from "./job";
import { Refusal } from "./refusal";
import { isFull, spare } from "./tape";
import type { makeTurns } from "./turns";

/** Pauses before the next attempt: one connection may only just have been let go, a long outage wants patience. */
const PAUSES = [300, 700, 1500, 3000, 5000, 10_000, 20_000];
/** The user is told when nothing came for so long. */
const QUIET = 30_000;
/** When data has come for so long again, the next trouble is a new one. */
const WELL = 60_000;
/** A download that doesn't get on any more is given up. */
const GIVE_UP = 15 * 60_000;
const SILENCE = 15_000;
/** Who had a connection for so long didn't lack it any more. */
const STEADY = 10_000;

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

/** Receives until the job is over. True for a download that is complete. */
export async function receive(
  job: Job,
  source: Source,
  met: (why?: unknown) => void,
  { host, turns, warn }: Around,
): Promise<boolean> {
  const { tape } = job;
  const { vod, name, url } = job.begun;
  const { signal } = job.stop;
  let failures = 0;
  /** What the user was told, until it is over. */
  const warned = { full: false, away: false };
  let rested = 0;
  const accept = () => {
    job.accepted = true;
    met();
  };
  while (!signal.aborted) {
    if (vod ? await turns.giveWay(job, accept) : await turns.takeTurn(job)) {
      rested = performance.now();
      continue;
    }
    job.pause = new AbortController();
    const turn = AbortSignal.any([signal, job.pause.signal]);
    const before = tape.size;
    const since = performance.now();
    let why: unknown;
    let open = false;
    /** The answer came to its own end. */
    let whole = false;
    const opened = () => {
      open = true;
      job.metAt = performance.now();
      met();
    };
    try {
      const dir = dirname(tape.file);
      await askFolder(dir, () => spare(dir));
      if (await source.receive(turn, opened)) return true;
      whole = true;
      why = new Error("le fournisseur a coupé le flux");
    } catch (e) {
      why = e;
    }
    const crowded = await lacksConnection(why, host, url, turn);
    if (signal.aborted) break;
    if (turn.aborted) continue;

    const now = performance.now();
    const soon = now - since < SILENCE && !ofDisk(why);
    const broke = open && !(why instanceof Refusal) && !ofDisk(why);
    if (vod && crowded) turns.leave(job);
    // Some servers send a film in pieces.
    if (vod && (crowded || (broke && !whole && turns.backsOff(job, soon)))) {
      rested = now;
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
      warn(`« ${name} » : ${withStop(cause)}`, true);
      job.told = true;
      break;
    }
    if (!vod && !ofDisk(why)) {
      if (tape.at - since > STEADY) job.lack = undefined;
      const taken = broke && turns.isTaken(job);
      if (crowded || taken) turns.claim(job, taken);
      job.failedAt = now;
      if (job.behind) continue;
    }
    const quiet = performance.now() - Math.max(tape.at, rested);
    if (isFull(why)) {
      if (!warned.full) warn(`Disque plein : « ${name} » attend que vous libériez de la place.`);
      warned.full = true;
    } else if (quiet > QUIET) {
      if (!warned.away)
        warn(
          `« ${name} » : ${withStop(cause)} ${vod ? "Le téléchargement" : "L'enregistrement"} reprend dès que possible.`,
        );
      warned.away = true;
    }
    if (vod && quiet > GIVE_UP) break;
    await sleep(PAUSES[Math.min(failures++, PAUSES.length - 1)], undefined, { signal }).catch(() => {});
  }
  return false;
}
