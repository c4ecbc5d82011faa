import { told } from "../../js/changes";
import { opt, setOpt } from "../../js/store";
import type { Picture } from "../../js/types/playback";
import type { RunningRecording } from "../../js/types/recording";

/** Whether a recording has its stream. Where the older of two is cut off, it has a little of it again and again. */
export const hasStream = (recording?: RunningRecording): boolean =>
  !!recording && recording.bytes > 0 && !recording.lacks;

/**
 * A recording begins beside what is watched now. The answered function learns from both whether the provider lets this
 * device have two streams; it answers nothing when that is still open.
 */
export function tryDual(source: string): (records: boolean, picture: Picture) => boolean | undefined {
  const since = told("playing");
  return (records, picture) => {
    // Another title may still be loading. With neither stream it is the network.
    if (told("playing") !== since || picture === "open" || (picture === "cut" && !records)) return undefined;
    const both = records && picture === "plays";
    void setOpt("dualOk", { ...opt("dualOk"), [source]: both });
    return both;
  };
}
