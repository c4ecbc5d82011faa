import type { ItemId } from "../types/catalog";
import type { ResumePoint } from "../types/playback";

/**
 * True for a position worth going on from: after the first `least` seconds, and before the end of what is worth
 * seeing, which `end` tells for the video's length.
 */
export const resumable = (
  p: ResumePoint | null | undefined,
  least: number,
  end: (length: number) => number,
): p is ResumePoint => !!p && p.t > least && !(p.d && p.t >= end(p.d));

/** A video with less left than this was seen to its end, s. */
export const LEFT = 30;

/** Where a film goes on, s: 0 when it was hardly begun, or is over. On a television `startOf` tells. */
export const resumeFrom = (p: ResumePoint | null | undefined): number =>
  resumable(p, 10, (length) => length - LEFT) ? p.t : 0;

/** A series without the mark of its source: that is another one once the account was added anew. */
export const bareId = (id: ItemId): string => id.replace(/^[a-z\d]{1,3}:/i, "");

/** The provider's number of the film at an address; empty for anything else. */
export const filmNumber = (url: string): string => /\/movie\/[^/]+\/[^/]+\/(\d+)\.\w+$/.exec(url)?.[1] ?? "";
