/* What the application and its detached player, each a page of its own, tell each other. */

const link = new BroadcastChannel("vyn-detached");

const BEAT = 5000;
let heard = 0;
link.addEventListener("message", ({ data }) => {
  if (data === "plays") heard = Date.now();
});

/** The detached player has a picture. */
export const isDetached = (): boolean => Date.now() - heard < 2 * BEAT;

export function closeDetached(): void {
  heard = 0;
  link.postMessage("close");
}

/** For the detached player: it says that it plays, and closes when the application wants it to. */
export function answerFor(plays: () => boolean, close: () => void): void {
  setInterval(() => plays() && link.postMessage("plays"), BEAT);
  link.addEventListener("message", ({ data }) => data === "close" && close());
}
