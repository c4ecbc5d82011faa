import { hear } from "../js/changes";
import { C } from "./ctx";
import { whenIdle } from "./ui";

/** Resolves at a moment when the remote has rested for `ms` and no video plays. */
export async function calm(ms: number): Promise<void> {
  for (;;) {
    await whenIdle(ms);
    if (!C.isPlaying?.()) return;
    await new Promise<void>((done) => {
      const stop = hear("playing", () => {
        stop();
        done();
      });
    });
  }
}

/** Nobody looks at the screens: the page is hidden, or the screensaver stands over it. */
export const atRest = (): boolean => document.hidden || !!document.getElementById("saver");
