/* What the application and its detached player, each a page of its own, tell each other. */

const link = new BroadcastChannel("vyn-detached");

/** What the player says of itself: when its title was detached, and whether it plays. */
interface Beat {
  at: number;
  plays: boolean;
}

const BEAT = 5000;
let heard = 0;
/** When everything had to end. The window of a title from before that may only have begun to load. */
let ended = 0;
link.addEventListener("message", ({ data }: MessageEvent<Beat | "close">) => {
  if (data === "close") return;
  if (data.at <= ended) link.postMessage("close");
  else heard = data.plays ? Date.now() : 0;
});

/** The detached player has a picture. */
export const isDetached = (): boolean => Date.now() - heard < 2 * BEAT;

export function closeDetached(): void {
  heard = 0;
  ended = Date.now();
  link.postMessage("close");
}

/** For the detached player: it says whether it plays, and closes when the application wants it to. */
export function answerFor(v: HTMLVideoElement, detachedAt: () => number, close: () => void): void {
  link.addEventListener("message", ({ data }) => data === "close" && close());
  const tell = (plays = !v.paused) => link.postMessage({ at: detachedAt(), plays } satisfies Beat);
  for (const change of ["play", "pause"]) v.addEventListener(change, () => tell());
  setInterval(tell, BEAT);
  addEventListener("pagehide", () => tell(false));
  tell();
}
