import os from "node:os";
import { type Clock, makeClock } from "../web/js/lib/clock";

/** How long the machine runs, ms: it counts a standby, and nobody sets it. */
export const uptime = (): number => os.uptime() * 1000;

/** Grows by the time that the machine sleeps: the program's own clock stands still then. */
export const slept = (): number => uptime() - performance.now();

export const openClock = (): Clock => makeClock(uptime);
