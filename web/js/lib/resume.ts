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
