import { sleep } from "../util";
import type { Player } from "./engine";
import { stopWorker } from "./streams";

/* How a stream ends, and how a title goes on with a new one. */

/** A refused connection costs more than this wait, which only a very busy device makes use of. */
const PATIENCE = 1000;

const quietly = (...steps: (() => unknown)[]) => {
  for (const step of steps)
    try {
      step();
    } catch {}
};

/**
 * Settles when the provider has seen that the last stream of this page is over. Many accounts allow one connection,
 * so the next one waits for it, whichever player had the last.
 */
let over: Promise<unknown> = Promise.resolve();
export const isOver = (): Promise<unknown> => over;

/** Lets go of the stream. The host engine's session stays, for a reload. */
export function teardown(p: Player): void {
  const { hls, mp, v } = p;
  const streamed = v.hasAttribute("src");
  p.jobs.stop("guard", "slow");
  p.gen++;
  p.kept?.drop();
  p.kept = p._live = null;
  p.hls = p.mp = null;
  if (hls) quietly(() => hls.destroy());
  if (mp)
    quietly(
      () => stopWorker(mp),
      () => mp.pause(),
      () => mp.unload(),
      () => mp.detachMediaElement(),
      () => mp.destroy(),
    );
  v.pause();
  v.removeAttribute("src");
  v.load();
  if (streamed) over = Promise.race([letGo(performance.now() - p._began), sleep(PATIENCE)]);
}

/**
 * Browsers close a connection in their own time, which is longer on a busy device. A request to the page's own
 * server takes the same way after it: once it is back, the end has gone out.
 */
async function letGo(age: number): Promise<void> {
  // The stream player's worker takes a moment to die, and a longer one when it had hardly begun.
  await sleep(age < 200 ? 60 : 20);
  await fetch(location.origin, { method: "HEAD" }).catch(() => {});
}

/** Starts again where the title stands, after `delay` ms. */
export function reload(p: Player, delay: number, manual: boolean): void {
  if (!p.item) return;
  const at = p.live ? null : p.time();
  if (p.live) freeze(p);
  teardown(p);
  p.jobs.stop("watch", "nudge");
  p._at = at;
  p._pend = null;
  if (manual) p.setState("loading");
  p.jobs.after(delay, "restart", () => p._start(p._at ?? 0));
}

/** Offers the last picture, so that a reconnection doesn't go through black. */
export function freeze(p: Player): void {
  const { v } = p;
  if (!v.videoWidth || v.readyState < 2) return;
  quietly(() => {
    const canvas = document.createElement("canvas");
    canvas.width = Math.min(960, v.videoWidth);
    canvas.height = Math.round((canvas.width * v.videoHeight) / v.videoWidth);
    canvas.getContext("2d")?.drawImage(v, 0, 0, canvas.width, canvas.height);
    p.emit("freeze", canvas);
  });
}
