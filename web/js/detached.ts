/* What the application and its detached player, each a page of its own, tell each other. */

/** The detached player was asked for then, plays, or doesn't any more. The application wants it to close. */
type Said = { asked: number } | "plays" | "rests" | "close";

const link = new BroadcastChannel("vyn-detached");
const say = (said: Said): void => link.postMessage(said);
const hear = (f: (said: Said) => void): void =>
  link.addEventListener("message", ({ data }: MessageEvent<Said>) => f(data));

const BEAT = 5000;
let heard = 0;
let closed = 0;

hear((said) => {
  if (said === "plays") heard = Date.now();
  else if (said === "rests") heard = 0;
  // It was still on its way when everything was ended.
  else if (said !== "close" && said.asked <= closed) say("close");
});

/** The detached player has a picture. */
export const isDetached = (): boolean => Date.now() - heard < 2 * BEAT;

export function closeDetached(): void {
  heard = 0;
  closed = Date.now();
  say("close");
}

/** For the detached player, asked for at `asked`: it says whether it plays, and closes when the application wants it to. */
export function answerFor(v: HTMLMediaElement, asked: number, close: () => void): void {
  const tell = () => say(v.paused ? "rests" : "plays");
  setInterval(() => !v.paused && tell(), BEAT);
  for (const change of ["playing", "pause"]) v.addEventListener(change, tell);
  addEventListener("pagehide", () => say("rests"));
  hear((said) => said === "close" && close());
  say({ asked });
}
