import { count, s } from "./locale";
import { causeOf, sentence } from "./refusals";

const HOUR = 3_600_000;
const MINUTE = 60_000;

/** A guide younger than this is not loaded again unless something asks for it. */
export const MIN_AGE_H = 4;

export interface RefreshState {
  /** When the guide in memory was installed; 0 or nothing for never. */
  last?: number;
  now?: number;
  /** The user's interval. */
  intervalH?: number;
  /** The guide covers the channels. */
  hasData?: boolean;
  online?: boolean;
  playing?: boolean;
  cellular?: boolean;
  dataSaver?: boolean;
  /** Start of the last run, and how many runs failed in a row. */
  lastTry?: number;
  fails?: number;
  /** When the known programmes end; 0 when unknown. */
  endsAt?: number;
}

/** How long to leave the providers alone after this many failures. */
const pause = (fails = 0): number => (fails > 2 ? 30 : fails === 2 ? 5 : 2) * MINUTE;

/** True when the guide may be loaded by itself now. */
export function shouldAuto(o: RefreshState): boolean {
  const { last = 0, now = Date.now(), lastTry = 0, endsAt = 0 } = o;
  // A clock that was set back counts as age.
  const age = last ? Math.abs(now - last) : Number.POSITIVE_INFINITY;
  if (o.online === false) return false;
  if (o.playing && o.hasData && !(endsAt && endsAt <= now)) return false;
  if (o.cellular && o.dataSaver && o.hasData && age < 24 * HOUR) return false;
  if (lastTry > last && Math.abs(now - lastTry) < pause(o.fails)) return false;
  if (!o.hasData) return true;
  if (endsAt && endsAt - now < 12 * HOUR && age >= HOUR) return true;
  return age >= Math.max(MIN_AGE_H, o.intervalH || 0) * HOUR;
}

/** Why a guide could not be had, in a few words for the user. */
export function netError(error?: unknown, status?: number): string {
  if (status) return sentence(causeOf(status), "brief", status);
  const { name, message } = (error ?? {}) as Partial<Error>;
  return sentence(/timed?[- ]?out|abort/i.test(`${name} ${message}`) ? "late" : "unreached", "brief");
}

export interface RunResult {
  kept: number;
  errs: readonly string[];
  manual: boolean;
  /** Links asked. */
  total: number;
}

/** What to tell the user at the end of a run; nothing when the run was not theirs. */
export function summary({
  kept,
  errs,
  manual,
  total,
}: RunResult): { kind: "ok" | "err"; text: string } | null {
  if (!manual) return null;
  if (!kept) return { kind: "err", text: errs[0] ? `Guide indisponible : ${errs[0]}` : "Guide indisponible" };
  const n = errs.length;
  const lost = n ? ` · ${n} lien${s(n)} sur ${total} indisponible${s(n)}` : "";
  return { kind: "ok", text: `Guide mis à jour (${count(kept)} programme${s(kept)})${lost}` };
}
