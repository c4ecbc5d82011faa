import os from "node:os";
import { type Clock, makeClock } from "../web/js/lib/clock";

/** How long the machine runs, ms: it counts a standby, and nobody sets it. */
export const uptime = (): number => os.uptime() * 1000;

const EVERY = 1000;
const LATE = 30_000;

/**
 * By how much timers came too late, ms. The program's own clock may run on while a Windows machine sleeps: nothing else
 * tells of it there.
 */
let late = 0;
if (process.platform === "win32") {
  let last = performance.now();
  setInterval(() => {
    const now = performance.now();
    if (now - last > LATE) late += now - last - EVERY;
    last = now;
  }, EVERY).unref();
}

/** Grows by the time that the machine sleeps; only that growth says anything. Elsewhere the program's own clock stands still then. */
export const slept = (): number => uptime() - performance.now() + late;

export const openClock = (): Clock => makeClock(uptime);
