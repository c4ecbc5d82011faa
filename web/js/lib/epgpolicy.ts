import type { Source } from "../types/catalog";
import type { WholeRun } from "../types/guide";
import { linkKey } from "./epg";
import { hash } from "./hash";
import { count, s } from "./locale";
import { causeOf, sentence } from "./refusals";
import { HOUR, MINUTE } from "./units";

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
  /** Start of the last run, and how many runs in a row failed, else lost a link. */
  lastTry?: number;
  fails?: number;
  /** When the known programmes end; 0 when unknown. */
  endsAt?: number;
  /** What `wholeSince` answers: the guide may cover little, there is no more. */
  whole?: number;
}

/** For which guides a run asks, and for whose channels. A source that was never loaded has none yet. */
export const askedFor = (urls: readonly string[], sources: readonly Source[]): string =>
  hash(JSON.stringify([urls.map(linkKey), sources.filter((s) => s.on !== false && s.at).map((s) => s.id)]));

/**
 * Whether a run brought all there is: every link answered, or one has been silent for hours. `lacking`: how many runs in
 * a row lost a link.
 */
export const broughtAll = (kept: number, lacking: number): boolean => !lacking || (kept > 0 && lacking > 5);

/** When such a run asked for the same; 0 without one, or when the guide is lost since. */
export const wholeSince = (run: WholeRun | undefined, by: string, hasGuide: boolean): number =>
  run?.by === by && (hasGuide || !run.kept) ? run.at : 0;

/** How long to leave the providers alone after this many failures in a row. */
export const pauseAfter = (fails = 0): number => (fails > 2 ? 30 : fails === 2 ? 5 : 2) * MINUTE;

/** True when the guide may be loaded by itself now. */
export function shouldAuto(o: RefreshState): boolean {
  const { now = Date.now(), lastTry = 0, endsAt = 0, whole = 0 } = o;
  const last = Math.max(o.last ?? 0, whole);
  const hasData = o.hasData || whole > 0;
  // A clock that was set back counts as age.
  const age = last ? Math.abs(now - last) : Number.POSITIVE_INFINITY;
  if (o.online === false) return false;
  if (o.playing && hasData && !(endsAt && endsAt <= now)) return false;
  if (o.cellular && o.dataSaver && hasData && age < 24 * HOUR) return false;
  const failed = lastTry > last || (!!o.fails && !hasData);
  if (failed && Math.abs(now - lastTry) < pauseAfter(o.fails)) return false;
  if (!hasData) return true;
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
