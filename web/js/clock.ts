import { makeClock } from "./lib/clock";

/** The page's clock. Its own time may stand still while the machine sleeps: whoever hears that it woke says so. */
export const clock = makeClock(() => performance.now());
