import type { ItemId } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import { streamIn } from "./synckeys";
import { HOUR } from "./units";

/** What was watched no longer ago than this, ms, is offered to go on with. */
export const RECENT = 12 * HOUR;

type Point = Pick<ResumePoint, "t" | "d">;
type Seen = (p: Point | null | undefined) => boolean;
const measure =
  (test: (t: number, length: number) => boolean): Seen =>
  (p) =>
    !!p && p.d > 0 && test(p.t, p.d);

/**
 * Whether a video was seen to its end. People leave with the credits, and nobody knows where these begin: each use has a
 * measure of its own. Without a known length there is no end.
 */
export const seen = {
  /** For the history at Trakt, and for the seasons in a television's sheet. */
  counted: measure((t, length) => t >= length * 0.9),
  /** For the sign "Vu" on a poster, and for the episodes in a PC's sheet. */
  marked: measure((t, length) => t > length * 0.92),
  /** For what a television goes on with, and for the episodes in its sheet. */
  tv: measure((t, length) => t >= length * 0.94),
  /** For what a PC goes on with, and for the recordings of both. */
  pc: measure((t, length) => length - t <= 30),
};

/** Where a film goes on, s: 0 when no more than `least` was seen, or all. On a television `startOf` tells. */
export const resumeFrom = (p: ResumePoint | null | undefined, least = 10, isOver = seen.pc): number =>
  p && p.t > least && !isOver(p) ? p.t : 0;

/** A series without the mark of its source: that is another one once the account was added anew. */
export const bareId = (id: ItemId): string => id.replace(/^[a-z\d]{1,3}:/i, "");

/** The provider's number of the film at an address; empty for anything else. */
export const filmNumber = (url: string): string => /\/movie\/[^/]+\/[^/]+\/(\d+)\.\w+$/.exec(url)?.[1] ?? "";

const FILE = /^[a-z]+:\/\/[^?#]+\.(?:mkv|mp4|m4v|avi|mov|webm|ts|mpe?g)(?=\?)/i;

/** What names a file whose address has a query: each load, and each device, may get another token in it. */
export function fileAt(url = ""): string {
  const file = FILE.exec(url)?.[0];
  return file ? file + streamIn(url) : "";
}

/** The provider's id of the episode that plays at an Xtream address. */
export const epIdOf = (url: string): string =>
  /\/series\/[^/]+\/[^/]+\/([^./?]+)/.exec(String(url ?? ""))?.[1] ?? "";
