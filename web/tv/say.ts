import { tellPlayer } from "../common/playing/hostplayer";
import { C } from "./ctx";
import { type ToastKind, toast } from "./ui";

/** Says something where the viewer looks: over the video that plays, else on the page. */
export function say(message: string, kind: ToastKind = "", ms = 3500): void {
  if (!C.isPlaying()) toast(message, kind, ms);
  else if (kind === "err" || !globalThis.__vynCinema)
    tellPlayer({ note: true, msg: message, long: ms > 6000 });
}
