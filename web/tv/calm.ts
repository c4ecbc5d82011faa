import { hear } from "../js/changes";
import { sleep } from "../js/util";
import { C } from "./ctx";
import { busy, depth, handsOff, top, whenIdle } from "./ui";

/** Resolves at a moment when the remote has rested for `ms` and no video plays. */
export async function calm(ms: number): Promise<void> {
  for (;;) {
    await whenIdle(ms);
    if (!C.isPlaying()) return;
    await new Promise<void>((done) => {
      const stop = hear("playing", () => {
        stop();
        done();
      });
    });
  }
}

/** Work that a clock asks for: one turn waits for calm, however often the clock strikes meanwhile. */
export function inCalm(ms: number, work: () => unknown): () => Promise<void> {
  let waits = false;
  return async () => {
    if (waits) return;
    waits = true;
    await calm(ms);
    waits = false;
    await work();
  };
}

/** A question that nobody asked for may open: no other one stands there, nothing plays, and no key would answer it. */
export const isFree = (): boolean => depth() === 1 && !C.isPlaying() && handsOff();

/** Resolves when one may. */
export async function freeMoment(): Promise<void> {
  while (!isFree()) await sleep(1000);
}

/** Tells later whether the viewer is still where he is now: what he asked for here may then open. */
export function here(): () => boolean {
  const under = top();
  return () => top() === under && !C.isPlaying();
}

/** What the viewer asked for and waits for; nothing when he has gone elsewhere meanwhile. */
export async function asked<T>(text: string, work: () => Promise<T>): Promise<T | undefined> {
  const stays = here();
  const wait = busy(text);
  const found = await work().finally(wait.done);
  return stays() ? found : undefined;
}

/** Nobody looks at the screens: the page is hidden, or the screensaver stands over it. */
export const atRest = (): boolean => document.hidden || !!document.getElementById("saver");
