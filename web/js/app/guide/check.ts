import * as Check from "../../../common/guide/check";
import { HOUR } from "../../lib/units";
import { unasked } from "../../store";
import type { GuideCheck } from "../../types/guide";
import { isPlaying } from "../video";

/** The guide's check against the provider. Unless forced, it never runs during playback. */
export const epgVerify = async (force = false): Promise<GuideCheck | null> =>
  force || !isPlaying() ? Check.epgVerify(force) : null;

export function start(): void {
  const verify = unasked(() => void epgVerify().catch(() => {}));
  setTimeout(verify, 60_000);
  // An answer holds for 6 hours. Whoever watches something then is asked again soon.
  setInterval(verify, HOUR);
}
